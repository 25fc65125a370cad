// Brings pictures out of documents: images.
#include <cstdio>
#include <filesystem>
#include <set>
#include <stdexcept>

#include "Commands.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "SDF/SDFDoc.h"

namespace fs = std::filesystem;
using flx::PDF::Element;
using flx::PDF::Image;
using flx::PDF::NestedContent;
using flx::PDF::PDFDoc;

namespace {

// In a format that loses nothing. Returns its extension.
const char* Export(const Element& image, flx::Filters::FilterWriter& writer) {
  // A JPEG or JPEG 2000 file has to be left as it is to lose nothing, and then its masks would be
  // missing. So an image with a mask goes on to PNG, whatever it is stored as.
  const bool has_masks = image.GetMask() || image.GetSoftMask();
  if (!has_masks && IsStoredAsImageFile(image)) {
    if (Image(image.GetXObject()).GetCompressionKind() == Image::e_dct) {
      ExportImage(image, &writer);
      return ".jpg";
    }
    const auto data = image.GetXObject()->GetDecodedStream(true);
    flx::Filters::FilterReader reader(*data);
    writer.WriteFilter(reader);
    // Write takes the bytes from the memory behind the writer as soon as this returns, so none may
    // wait in the writer.
    writer.FlushAll();
    return ".jp2";
  }
  // PNG has no colours of four components such as CMYK; TIFF has.
  if (!has_masks && image.GetComponentNum() == 4) {
    ExportImageAsTIFF(image, writer);
    return ".tif";
  }
  flx::PDF::PNGExportOptions options;
  options.with_masks = true;
  ExportImageAsPNG(image, writer, options);
  return ".png";
}

// Writes each image once, under the number of the first page that draws it.
class ImageCollector {
public:
  explicit ImageCollector(fs::path folder) : m_folder(std::move(folder)) {}
  int GetFailureCount() const { return m_failure_count; }
  bool HasFound() const { return m_has_found; }

  void VisitPage(const flx::PDF::Page& page, int page_number) {
    m_page_name = "page" + std::to_string(page_number);
    // Numbers start again on each page, but m_seen stays: an image on pages 1 and 3 is written for
    // page 1 alone.
    m_image_count = 0;
    m_reader.Begin(page);
    VisitContent();
  }

private:
  // Runs for a page and, through Visit, for the content nested in it. Each run ends what was begun
  // on the shared reader just before, so the outer loop goes on where it was.
  void VisitContent() {
    while (const Element* const element = NextSkippingErrors(m_reader)) {
      try {
        Visit(*element);
      } catch (const flx::Common::Exception& e) {
        // One bad image doesn't stop the others. ExportImages turns the count into an error after
        // the last page.
        ++m_failure_count;
        Complain(m_page_name + ": " + ToSentence(e.GetCause()));
      }
    }
    m_reader.End();
  }

  void Visit(const Element& element) {
    // Inline images have no object of their own to recognize, so each one is written.
    const Element::Type type = element.GetType();
    if (type == Element::e_inline_image || (type == Element::e_image && IsNew(element.GetXObject())))
      Write(element);
    ForEachNested(m_reader, element, [&](const NestedContent& nested) {
      // What masks and glyphs draw are no pictures to users.
      const bool may_show_images =
          nested.GetKind() == NestedContent::e_form || nested.GetKind() == NestedContent::e_pattern;
      // The order matters: a stream met first as a mask or glyph isn't marked as seen, and can
      // still be visited as a form. IsNew also ends the descent into forms that contain
      // themselves.
      if (!may_show_images || !IsNew(&nested.GetStream())) return;
      nested.Begin();
      VisitContent();
    });
  }

  void Write(const Element& image) {
    // Collected in memory because Export tells the extension only when it is done. If it throws,
    // no partial file is left.
    flx::Filters::MemoryFilter file(65536, false);
    flx::Filters::FilterWriter writer(file);
    m_has_found = true;
    const std::string name = m_page_name + "-" + std::to_string(++m_image_count) + Export(image, writer);
    WriteFile(FindFreePath(m_folder, name), file.GetData());
  }

  // GetDirect makes references to one object compare equal. The set holds bare pointers, so the
  // document must outlive the collector.
  bool IsNew(const flx::SDF::Obj* obj) { return m_seen.insert(obj->GetDirect()).second; }

  const fs::path m_folder;
  flx::PDF::ElementReader m_reader;
  std::set<const flx::SDF::Obj*> m_seen;
  std::string m_page_name;
  int m_image_count = 0, m_failure_count = 0;
  bool m_has_found = false;
};

}  // namespace

void ExportImages(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  ImageCollector collector(arguments.operands[1]);
  int page_number = 0;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
    collector.VisitPage(*page, ++page_number);
  if (const int count = collector.GetFailureCount())
    throw std::runtime_error(std::to_string(count) + (count == 1 ? " image" : " images") +
                             " can't be exported");
  if (!collector.HasFound()) std::fputs("The pages draw no images\n", stderr);
  MakeFolder(arguments.operands[1]);
}
