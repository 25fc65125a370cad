/*
 * Turns a text file into PDF pages. The options are read and checked before the file is opened,
 * then the encoding is detected, and then the whole text goes as one paragraph into a flow
 * document, which is paginated straight into the PDF. Unicode text is streamed from the file in
 * bites; XML in another encoding is read into memory first.
 */
#include "Convert/Text2PDF.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Common/Exception.h"
#include "Convert/Extensions.h"
#include "Convert/SDFOptions.h"
#include "Filters/Codecs/UTFEncodingFilter.h"
#include "Filters/IO/StdFile.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/StandardFontProvider.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/ToPDF/FlowToPDFStream.h"
#include "PDF/PDFDoc.h"
#include "XML/XMLText.h"

namespace flx::PDF {
namespace {

constexpr double s_points_per_inch = 72;
constexpr double s_max_bytes_per_bite = 1 << 24;

// Unknown when the file is no text.
TextEncoding DetectEncoding(Filters::Filter& file) {
  Filters::UTFEncodingFilter detector(file);
  try {
    // Runs on until the detector returns 0, so that bytes which are no text can still raise the
    // exception further into the file.
    while (detector.DetectEncoding() != 0) {
    }
  } catch (const Common::Exception&) {
    return TextEncoding::e_unknown;
  }
  return detector.GetEncoding();
}

Layout::SimpleSectionDescription DescribePages(const TextOptionReader& options) {
  Layout::SimpleSectionDescription pages;
  // The default page of 8.5 by 11 inches becomes 612 by 792 points, and its margins of 1.25 become
  // 90 each, which leaves 432 by 612 for text.
  pages.SetPageSize(options.page_width * s_points_per_inch, options.page_height * s_points_per_inch);
  pages.SetMargins(options.margin_left * s_points_per_inch, options.margin_top * s_points_per_inch,
                   options.margin_right * s_points_per_inch, options.margin_bottom * s_points_per_inch);
  return pages;
}

// The text comes from add_text(paragraph).
template <class AddText>
void TextToPdf(PDFDoc& doc, const TextOptionReader& options, const Convert::Report& report,
               AddText add_text) {
  const bool is_source = options.use_source_code_formatting;
  const char* const font_name = is_source ? "Courier" : "Times Roman";
  Layout::SimpleFlowDocument document;
  // Registered under the name that the style asks for below; the two have to match for the
  // embedded font to be used.
  document.AddEmbeddedFont(font_name,
                           Layout::GetStandardFontProgram(is_source ? Font::e_courier : Font::e_times_roman));
  Layout::SimpleParagraphStyle& style = document.DefaultParagraphStyle();
  style.TextStyle().SetFontFace(font_name).SetPointSize(options.font_size);
  style.SetLineHeightMultiplier(options.line_height_multiplier);
  if (is_source) style.SetSpacesPerTab(4).SetLineBreakingRule(3);
  add_text(document.AddParagraph());

  Layout::RunInfo run_info;
  FlowToPDFStream writer(doc, &run_info);
  document.Paginate(DescribePages(options), writer, run_info);

  const Layout::RunInfoSink& sink = run_info.GetSink();
  // Messages are passed on after pagination is over. An empty report ends the loop at once.
  for (std::size_t i = 0; report && i < sink.GetMessageCount(); ++i) report(sink.GetMessageText(i));
}

}  // namespace

TextOptionReader::TextOptionReader(const SDFOptionsBase& options) {
  const auto read_number = [&](const char* key, double& value) {
    const KeyValuePair option = options.Get(key);
    // A missing key leaves the default that the member was declared with.
    if (option.m_val_type == KeyValuePair::kJsonNull) return;
    value = option.GetDouble();
    // Zero passes here because a margin may be 0; read_size rules it out for the others. NaN and
    // infinity fail.
    FLX_CHECK(std::isfinite(value) && value >= 0, std::string(key) + " must be a positive number");
  };
  const auto read_size = [&](const char* key, double& value) {
    read_number(key, value);
    FLX_CHECK(value > 0, std::string(key) + " must be a positive number");
  };
  read_size("FontSize", font_size);
  read_size("LineHeightMultiplier", line_height_multiplier);
  read_size("PageWidth", page_width);
  read_size("PageHeight", page_height);
  read_number("MarginLeft", margin_left);
  read_number("MarginRight", margin_right);
  read_number("MarginTop", margin_top);
  read_number("MarginBottom", margin_bottom);
  // Checked after all lengths are read, because defaults count as well: a PageWidth of 2 fails
  // with the default margins, which take 2.5.
  FLX_CHECK(margin_left + margin_right < page_width, "MarginLeft and MarginRight leave no room for text");
  FLX_CHECK(margin_top + margin_bottom < page_height, "MarginTop and MarginBottom leave no room for text");

  if (const KeyValuePair option = options.Get("UseSourceCodeFormatting");
      option.m_val_type != KeyValuePair::kJsonNull)
    use_source_code_formatting = option.GetBool();
  // The result lies between 1024 and 16777216: 100 becomes 1024. It is cut while still a double,
  // so the cast can't go out of range.
  if (const KeyValuePair option = options.Get("BytesPerBite"); option.m_val_type != KeyValuePair::kJsonNull) {
    option.GetUInt();  // for its failure
    // Also cuts what is no number.
    bytes_per_bite =
        static_cast<std::uint32_t>(std::fmin(std::fmax(option.m_number, 1024), s_max_bytes_per_bite));
  }
}

bool IsTextExtension(const UString& extension) {
  return Convert::HasExtension(extension, {".txt", ".plaintext"}) || IsSourceCodeExtension(extension);
}

bool IsSourceCodeExtension(const UString& extension) {
  return Convert::HasExtension(extension, {".xml", ".cpp", ".hpp", ".monotext"});
}

bool TextFileToPdf(PDFDoc& doc, const UString& path, const SDF::Obj* options, const Convert::Report& report) {
  const TextOptionReader reader{SDFOptionsBase(options)};
  auto file = std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode);
  // An empty file has nothing to detect or lay out, and becomes one blank page of the chosen size.
  if (Filters::SeekableFilterLength(*file) == 0) {
    doc.PagePushBack(doc.PageCreate(
        {0, 0, reader.page_width * s_points_per_inch, reader.page_height * s_points_per_inch}));
    return true;
  }
  const TextEncoding encoding = DetectEncoding(*file);
  // Detection has moved the position, and both ways of reading below need the file from its start.
  file->Seek(0, Filters::Filter::e_begin);
  if (encoding != TextEncoding::e_unknown) {
    TextToPdf(doc, reader, report, [&](Layout::SimpleParagraph& paragraph) {
      // The file may be moved away because TextToPdf calls this once and the function returns
      // right after it.
      paragraph.AddStreamTextRun(std::move(file), encoding, reader.bytes_per_bite);
    });
    return true;
  }
  // Old XML files name the encoding that they are in.
  if (!Convert::HasExtension(Convert::GetExtension(path), {".xml"})) return false;
  const std::optional<std::string> markup = XML::ReadMarkup(*file);
  if (!markup) return false;
  // The markup is in memory by now, so neither an encoding nor a bite size is needed.
  TextToPdf(doc, reader, report, [&](Layout::SimpleParagraph& paragraph) { paragraph.AddTextRun(*markup); });
  return true;
}

}  // namespace flx::PDF
