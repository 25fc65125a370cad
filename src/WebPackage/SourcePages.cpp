/*
 * Carries the pages of an existing package into a new one, followed by the fonts and images they
 * refer to. Begin has to come first, as it sets the sink and the context's source. WritePage
 * copies the markup element by element and, where that is too heavy for viewers, puts a picture of
 * the page in its place. Resource names wait in the context until WriteNextResource takes them one
 * by one. Damaged elements, fonts and images are reported and bridged, while lack of memory ends
 * the work. If no page could be read, writing the last one throws the first failure.
 */
#include "WebPackage/SourcePages.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "FDF/FDFDoc.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/PNGCompress.h"
#include "Image/Image.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Files/ImageImport.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF2XPS/Package/FontParts.h"
#include "PDF2XPS/Package/ImageParts.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PackageParts.h"
#include "PDF2XPS/Package/PartSink.h"
#include "PDF2XPS/Paint/Outline.h"
#include "PDF2XPS/Paint/Pictures.h"
#include "SDF/Array.h"
#include "WebPackage/FontInfoPart.h"
#include "WebPackage/PartText.h"
#include "WebPackage/TextData.h"
#include "WebPackage/WebOptions.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Canvas.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/FixedPage.h"
#include "XPS/Package.h"
#include "XPS/URI.h"
#include "XPS2PDF/XPS2PDFConverter.h"
#include "ZIP/OPC.h"

namespace flx::webpackage {
namespace {

using Filters::FilterWriter;
using Context = xps::PackageWriterContext;

constexpr double s_units_per_inch = 96;
// In pixels, the limit for each side of a rendered page.
constexpr int s_longest_side = 32768;
// 8.5 by 11 inches at 96 units per inch.
constexpr double s_default_width = 816, s_default_height = 1056;

std::vector<std::uint8_t> CopyData(const Filters::MemoryFilter& file) {
  const auto data = file.GetData();
  return {data.begin(), data.end()};
}

// Collects the output in memory, so that if the writer throws, nothing has reached the real
// destination.
template <class Write>
std::vector<std::uint8_t> WriteToMemory(Write&& write) {
  Filters::MemoryFilter file(65536, false);
  FilterWriter writer(file);
  write(writer);
  // The writer may still hold bytes that the file hasn't got, so this must come before the copy.
  writer.FlushAll();
  return CopyData(file);
}

bool IsLength(double value) { return value > 0 && std::isfinite(value); }

}  // namespace

SourcePages::SourcePages(xps::Package& package, const WebOptions& options)
    : m_package(package), m_options(options) {
  if (options.report)
    package.SetErrorCallback(
        [report = options.report](const Common::Exception& error) { report(error.GetMessage()); });
  // The pages of all documents form one list, and a page's number is its index plus 1. With
  // documents of 3 and 2 pages, the second document begins at page 4. Each entry keeps its
  // document's name for links that consist of a fragment only.
  for (const xps::FixedDocument& document : package.GetSequence().GetDocuments()) {
    for (const xps::PageContent& page : document.GetPages())
      m_entries.push_back({page, document.GetPartName()});
  }
}

SourcePages::~SourcePages() = default;

DocumentParts SourcePages::Begin(pdf2xps::PartSink& sink) {
  mp_sink = &sink;
  m_context.mp_source_package = &m_package;
  m_context.mp_color_writer = &m_colors;
  return DocumentParts(m_package, m_context);
}

// --- Pages

void SourcePages::WritePage(std::uint32_t number) {
  m_context.m_page_number = number;
  // Set anew for each page, since a request for a picture from the page before would otherwise
  // still stand.
  m_context.m_settings.m_page_render_mode = pdf2xps::s_as_markup;
  const std::string name = m_context.m_pages_folder + std::to_string(number) + ".xaml";
  const std::uint64_t count = WriteMarkup(m_entries[number - 1], mp_sink->PartBegin(name));
  mp_sink->PartEnd();
  // Element writers ask for a picture where viewers are too slow with the markup.
  const bool needs_picture =
      count > m_options.element_limit || m_context.m_settings.m_page_render_mode != pdf2xps::s_as_markup;
  // The count must exceed the limit: with a limit of 1000, page markup of 1000 elements stays and
  // 1001 asks for a picture. Where rendering isn't allowed, the markup stays however heavy it is.
  if (needs_picture && m_options.allows_rendering) {
    // The finished markup is withdrawn, because the picture page takes the same part name. The
    // resources that only this markup had asked for needn't be written either.
    mp_sink->DiscardPart();
    m_context.ForgetPendingParts();
    WriteRenderedPage(number, name);
  }
  m_context.NotifyPartWritten(name, number);
  // Relies on the pages being written in order, so that the last number comes last. One readable
  // page is enough for success. Otherwise each page has failed to open, and the first of these
  // errors is there to be thrown.
  if (number == m_entries.size() && !m_has_readable_page) std::rethrow_exception(m_first_failure);
}

// Leaves a closed page in the output even if the source is damaged. The result counts the elements
// read, including the ends of canvases and those that failed to write.
std::uint64_t SourcePages::WriteMarkup(const Entry& entry, FilterWriter& output) {
  output.WriteString(s_declaration);
  std::uint64_t count = 0;
  int open_canvases = 0;
  std::optional<xps::FixedPageReader> reader;
  try {
    reader.emplace(m_package, entry.content);
    m_has_readable_page = true;
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    m_package.ReportError(error);
    // Kept for WritePage, which throws it if no page turns out to be readable.
    if (!m_first_failure) m_first_failure = std::current_exception();
    // Each side is replaced on its own. The blank page that results keeps the numbers of the pages
    // behind it, and with them the links, correct.
    const auto or_default = [](double length, double other) { return IsLength(length) ? length : other; };
    xps::FixedPage(or_default(entry.content.width, s_default_width),
                   or_default(entry.content.height, s_default_height), {})
        .Write(m_context, output);
  }
  if (reader) {
    reader->GetPage().Write(m_context, output);
    // Null ends the loop below, both at the regular end and at damage that can't be skipped.
    const auto get_next = [&]() -> xps::Element* {
      try {
        return reader->GetNextSkippingErrors();
      } catch (const Common::BadAllocException&) {
        throw;
      } catch (const Common::Exception& error) {
        // The part is damaged from here on. What came before stays.
        m_package.ReportError(error);
        return nullptr;
      }
    };
    while (xps::Element* const element = get_next()) {
      // Tracks the depth, so that canvases cut off by damage can be closed. After two starts and
      // one end, one is still open, and one end is added behind the loop.
      if (element->GetType() == xps::Element::e_canvas) ++open_canvases;
      if (element->GetType() == xps::Element::e_end) --open_canvases;
      // Has to come before the element is written, as it changes the link in the element itself.
      AdaptLink(*element, entry);
      WriteElement(*element, output);
      ++count;
    }
  }
  for (; open_canvases > 0; --open_canvases) xps::CanvasEnd().Write(m_context, output);
  output.WriteString("</FixedPage>");
  return count;
}

// An element that fails midway would break the whole page.
void SourcePages::WriteElement(xps::Element& element, FilterWriter& output) {
  try {
    // Goes through memory first, so that of a failing element nothing gets into the page.
    output.WriteBuffer(WriteToMemory([&](FilterWriter& writer) { element.Write(m_context, writer); }));
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    m_package.ReportError(error);
    // The children and the end of the canvas still follow. Without a start to match, that end
    // would close an outer element, so a plain canvas takes its place.
    if (element.GetType() == xps::Element::e_canvas) xps::Canvas().Write(m_context, output);
  }
}

// The parts have other names in this package, and there is one document, so links lead to page numbers.
void SourcePages::AdaptLink(xps::Element& element, const Entry& entry) const {
  const std::string &uri = element.GetNavigateUri(), &fragment = element.GetNavigateUriFragment();
  // Elements without a link and links with a scheme, such as web addresses, stay as they are.
  if ((uri.empty() && fragment.empty()) || xps::HasScheme(uri)) return;
  // A fragment alone points into the page's own document. A relative URI is resolved against the
  // part the page was read from.
  const int number = m_package.FindLinkTarget(
      uri.empty() ? entry.document_name : xps::ResolvePartName(entry.content.source, uri), fragment);
  // A link to the seventh page gets an empty URI and the fragment "7". If the target isn't found,
  // both are empty and the link is gone.
  element.SetNavigateUri({}, number > 0 ? std::to_string(number) : std::string());
}

void SourcePages::WriteRenderedPage(std::uint32_t number, const std::string& part_name) {
  const PDF::Page page = GetPage(number);
  const PDF::Rect box = page.GetBox(PDF::Page::e_media);
  const double width = (box.x2 - box.x1) * pdf2xps::s_units_per_point;
  const double height = (box.y2 - box.y1) * pdf2xps::s_units_per_point;
  // A width of 816 units at 144 dpi gives 816 * 144 / 96 = 1224 pixels. Rounding up and the lower
  // limit of 1 keep tiny pages from having no pixels. The upper limit applies to each side
  // separately, so a very long page may lose its proportions in the bitmap; the path still has the
  // right size.
  const auto to_pixels = [&](double length) {
    return std::clamp(Common::SaturatedInteger<int>(std::ceil(length * m_options.dpi / s_units_per_inch)), 1,
                      s_longest_side);
  };
  PDF::PDFDraw draw;
  draw.SetImageSize(to_pixels(width), to_pixels(height), false);
  const PDF::PDFDraw::Bitmap bitmap = draw.GetBitmap(page, PDF::PDFDraw::e_rgb);
  // The picture is compressed before a part begins, so a failure up to here leaves no part
  // half-written.
  const std::vector<std::uint8_t> file = WriteToMemory([&](FilterWriter& writer) {
    // Widened before the multiplication: at the largest size, 32768 rows of at least 3 * 32768
    // bytes are more than a 32-bit int holds.
    const std::size_t size = static_cast<std::size_t>(bitmap.stride) * bitmap.height;
    Filters::ExtBufInputFilter pixels(std::span<const std::uint8_t>(bitmap.pixels, size));
    Filters::FilterReader reader(pixels);
    if (m_options.prefers_jpeg)
      return Filters::JPEG::JPEGCompress(*writer.GetFilter(), reader, bitmap.height, bitmap.width,
                                         bitmap.stride, 1, pdf2xps::s_page_quality, s_units_per_inch, true);
    Filters::PNG::PNGCompress(writer, reader, bitmap.height, bitmap.width, bitmap.stride, 2, 8, {},
                              s_units_per_inch);
  });

  // Its name is final, and no part of the source.
  m_context.mp_source_package = nullptr;
  // Runs on an exception too, so that later pages and resources find the source again.
  const Common::ScopeExit restore([this] { m_context.mp_source_package = &m_package; });
  const std::string image_name =
      m_context.NewPartName(m_options.prefers_jpeg ? Context::e_jpeg_image : Context::e_png_image);
  const PDF::Rect area(0, 0, width, height);
  xps::Path path;
  path.SetPathData(pdf2xps::MakeGeometry(area));
  // The brush and the path share one area, so the picture covers the whole page.
  path.SetFill(pdf2xps::MakeBrush({image_name, area, bitmap.width, bitmap.height}));
  FilterWriter& output = mp_sink->PartBegin(part_name);
  output.WriteString(s_declaration);
  xps::FixedPage(width, height, {}).Write(m_context, output);
  path.Write(m_context, output);
  output.WriteString("</FixedPage>");
  mp_sink->PartEnd();
  // Written right here and not by WriteNextResource, which reads its data from the source package,
  // where this image doesn't exist.
  mp_sink->PartBegin(image_name).WriteBuffer(file);
  mp_sink->PartEnd();
}

// Keeps the last converted page, so that a picture and then the text of the same page need only
// one conversion.
PDF::Page SourcePages::GetPage(std::uint32_t number) {
  if (m_drawn_number != number) {
    // Page numbers begin with 1, so 0 matches none. If the conversion throws, the next call starts
    // again and doesn't take the unfinished document for the page.
    m_drawn_number = 0;
    mp_drawn = std::make_unique<PDF::PDFDoc>();
    XPS2PDFConverter converter(mp_drawn->GetSDFDoc());
    converter.SetPackage(m_package);
    mp_drawn->PagePushBack(converter.ConvertPage(m_entries[number - 1].content, static_cast<int>(number)));
    converter.WriteTexts();
    m_drawn_number = number;
  }
  // The document holds just the one converted page, whatever its number in the package.
  return mp_drawn->GetPage(1);
}

// --- Resources

bool SourcePages::WriteNextResource() {
  if (m_context.m_pending_names.empty()) return false;
  // A copy, because the next line removes the original from the queue.
  const std::string source_name = m_context.m_pending_names.front();
  m_context.m_pending_names.pop_front();
  // A waiting name must already have its part name, as the result is used without a test.
  const std::string name = *m_context.FindPartName(source_name);
  // Read completely before the part begins. If this throws, no part is open and the name is
  // already off the queue, so another call goes on with the next one.
  const std::vector<std::uint8_t> data = ReadResource(source_name, name);
  mp_sink->PartBegin(name).WriteBuffer(data);
  mp_sink->PartEnd();
  return true;
}

std::vector<std::uint8_t> SourcePages::ReadResource(const std::string& source_name,
                                                    const std::string& part_name) {
  std::string input_name, profile_name;
  // The key may combine an image with a color profile. Without a profile the second name is empty,
  // and null is passed on below.
  Context::SplitCompositeKey(source_name, input_name, profile_name);
  const auto input_part = m_package.GetPart(input_name);
  FLX_CHECK(input_part.get(), "Part is not valid " + part_name);
  // The name in the new package decides, not the one in the source.
  if (m_context.ClassifyPartName(part_name) == Context::e_font) return ReadFont(input_name, part_name);
  const auto profile = profile_name.empty() ? nullptr : m_package.GetPart(profile_name);
  return ReadImage(input_name, *input_part, profile.get());
}

// The part's name is the key that disguises it.
std::vector<std::uint8_t> SourcePages::ReadFont(const std::string& source_name,
                                                const std::string& part_name) {
  // Stays empty if the font can't be read. The part is written all the same, so the reference in
  // the page still leads somewhere.
  std::vector<std::uint8_t> font;
  try {
    font = m_package.ReadFont(source_name);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    // Viewers take another font then.
    m_package.ReportError(error);
  }
  if (part_name.ends_with(".odttf")) {
    // The key is the file name without folder and extension: "Fonts/ABC.odttf" gives "ABC".
    // Without a slash, rfind returns npos, and adding 1 wraps to 0, the start of the name.
    const std::size_t start = part_name.rfind('/') + 1;
    // The disguise is an XOR with the key, so the same operation applies and removes it.
    opc::DeobfuscateFont(font, part_name.substr(start, part_name.rfind('.') - start));
  }
  return font;
}

// Viewers of web packages know JPEG and PNG files.
std::vector<std::uint8_t> SourcePages::ReadImage(const std::string& source_name, Filters::Filter& input,
                                                 Filters::Filter* profile) {
  std::vector<std::uint8_t> file;
  Filters::FilterReader(input).ReadAll(file);
  // JPEG files pass through byte for byte, so no quality is lost. The profile isn't applied to
  // them.
  if (m_context.GetImageKind(source_name) == Context::e_jpeg_image) return file;
  // Only a workspace: images have to live in a document before they can be exported.
  PDF::PDFDoc doc;
  SDF::Array hints;
  hints.PushBackName("RAW");
  PDF::PNGExportOptions options;
  // The substitute at the end needs this as well, since its pixel is hidden by a mask alone.
  options.with_masks = true;
  try {
    const auto raster = Img::Image::Create(std::make_unique<Filters::ExtBufInputFilter>(file), profile);
    // Turns a missing result into an exception, so that it takes the same way as a decoding error.
    FLX_CHECK(raster, "Image " + source_name + " could not be loaded");
    // What the markup shows of an image counts in its own resolution.
    if (raster->m_has_unit) options.dpi = raster->m_xres;
    const PDF::Image image = PDF::CreateFromRasterImage(doc.GetSDFDoc(), *raster, &hints);
    return WriteToMemory([&](FilterWriter& writer) { ExportImageAsPNGToFilter(image, writer, options); });
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    m_package.ReportError(error);
  }
  // The page refers to it, so there has to be a picture: one pixel that can't be seen.
  const std::uint8_t black = 0, clear = 0;
  PDF::Image image = PDF::Image::CreateGrayImage(doc.GetSDFDoc(), {&black, 1}, 1, 1, 8, &hints);
  // A soft mask value of 0 means fully transparent, which hides the black pixel.
  image.SetSoftMask(PDF::Image::CreateGrayImage(doc.GetSDFDoc(), {&clear, 1}, 1, 1, 8, &hints));
  return WriteToMemory([&](FilterWriter& writer) { ExportImageAsPNGToFilter(image, writer, options); });
}

// --- What further parts hold

std::string SourcePages::MakeText(std::uint32_t page_number) {
  // Only the compatible form needs the page converted, so the empty part costs no conversion.
  return m_options.is_compatible ? MakeCompatibleTextPart(GetPage(page_number)) : TextData::MakeEmptyPart();
}

// An empty FDF document gives a well-formed part without annotations.
std::string SourcePages::MakeAnnotations() { return FDF::FDFDoc().SaveAsXFDF(); }

// Takes the fonts from the context as it is now, so it belongs behind the pages that use them.
std::string SourcePages::MakeFontInfo() { return MakeFontInfoPart(pdf2xps::FontParts(m_context)); }

}  // namespace flx::webpackage
