// Converts a Word document. An input that isn't a package holds the texts of its parts, with form feeds
// between them: the document, then styles, numbering, settings, theme and a header.
#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Stream/ContentHandler.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"

using namespace flx;

namespace {

// A ZIP archive starts with "PK" and is read as it is. Anything else is cut into texts, from which
// a small package is built.
std::unique_ptr<OOXML::DocxFile> Open(std::span<const std::uint8_t> data) {
  if (data.size() > 1 && data[0] == 'P' && data[1] == 'K')
    return std::make_unique<OOXML::DocxFile>(std::make_unique<Filters::ExtBufInputFilter>(data));
  std::string_view rest(reinterpret_cast<const char*>(data.data()), data.size());
  const auto next_text = [&] {
    const std::string_view text = rest.substr(0, rest.find('\f'));
    // Skips the form feed too, if there is one. With "a\fb" left, two bytes go, then the last one;
    // after that each text is empty.
    rest.remove_prefix(std::min(text.size() + 1, rest.size()));
    return std::string(text);
  };
  OOXML::Parts parts = {{"word/document.xml", next_text()}};
  OOXML::Parts related;
  // The texts are taken in this order even when they are empty. An empty one adds neither a part
  // nor a relationship, so the converter also meets documents without styles or settings.
  for (const char* const name : {"styles.xml", "numbering.xml", "settings.xml", "theme.xml", "header1.xml"})
    if (const std::string text = next_text(); !text.empty())
      parts["word/" + std::string(name)] = related[name] = text;
  // These names have no folder, because targets are relative to that of the document part.
  parts["word/_rels/document.xml.rels"] = OOXML::Relationships(related);
  parts["_rels/.rels"] =
      "<Relationships><Relationship Type='/officeDocument' Target='word/document.xml'/></Relationships>";
  return OOXML::MakePackageOfParts(parts);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    const auto package = Open({data, size});
    Layout::RunInfo run_info;
    OOXML::Word2FlowConverter converter(*package, run_info);
    converter.SetDefaultPageShape();
    // The flow document must be complete before it is paginated.
    while (converter.BuildNextItem()) {
    }
    // Takes the pages and drops them: only the layout is of interest.
    Layout::NullContentStream nowhere;
    converter.GetFlowDocument().Paginate(converter.GetPaginationDescription(), nowhere, run_info);
  } catch (const Common::Exception&) {
  }
  return 0;
}
