/*
 * Turns pictures, metafiles and XPS packages into pages at the end of a PDF document. Pictures and
 * metafiles are drawn here on a new page, which joins the document only once its content is
 * written, while the XPS converter makes its pages itself. Both ways of handing in an XPS package
 * meet in AppendPackage. What gets lost on the way goes to the report, if the caller gave one.
 */
#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Convert/Convert.h"
#include "Convert/Extensions.h"
#include "EMF2PDF/EMF2PDF.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/ImageEncoding.h"
#include "SDF/Values.h"
#include "XML/XMLCallbackParser.h"
#include "XPS/Package.h"
#include "XPS2PDF/XPS2PDFConverter.h"

namespace flx::PDF {
namespace {

// Whole points, but not one less for a rounding error.
double ToPageSide(double length) { return std::max(std::floor(length + 1e-6), 3.0); }

// The page has the picture's proportions. It is as high as Letter, or as wide for a wide picture.
Rect ChoosePageSize(double width, double height) {
  // A picture of 400 x 200 gets a page of 612 x 306, one of 300 x 600 gets 396 x 792. For 3000 x
  // 10 the height would be 2.04, which ToPageSide raises to 3.
  constexpr double letter_width = 612, letter_height = 792;
  if (width > height) return {0, 0, letter_width, ToPageSide(letter_width * height / width)};
  return {0, 0, ToPageSide(letter_height * width / height), letter_height};
}

// How the samples come to stand upright in the unit square, by the number that cameras and scanners give.
Common::Matrix2D GetUprightMatrix(double orientation) {
  // Each matrix maps the unit square onto itself. The sixth takes (x, y) to (y, 1 - x), a quarter
  // turn clockwise.
  const Common::Matrix2D matrices[] = {{1, 0, 0, 1, 0, 0},  {-1, 0, 0, 1, 1, 0},  {-1, 0, 0, -1, 1, 1},
                                       {1, 0, 0, -1, 0, 1}, {0, -1, -1, 0, 1, 1}, {0, -1, 1, 0, 0, 1},
                                       {0, 1, 1, 0, 0, 0},  {0, 1, -1, 0, 1, 0}};
  // The range is tested before the cast, so a number outside 1 to 8 leaves the samples as they
  // are.
  return matrices[orientation >= 1 && orientation <= 8 ? static_cast<int>(orientation) - 1 : 0];
}

void AppendPage(PDFDoc& doc, const Image& image, double width, double height) {
  const auto upright = GetUprightMatrix(SDF::AsNumber(image.GetSDFObj()->FindObj("Orientation")).value_or(1));
  // Only the quarter turns have no m_a. Their sides must change places before the page is chosen:
  // 4000 x 3000 with orientation 6 counts as 3000 x 4000 and gets a page of 594 x 792.
  if (upright.m_a == 0) std::swap(width, height);
  const Rect box = ChoosePageSize(width, height);
  const Page page = doc.PageCreate(box);
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(page);
  // The samples are turned within the unit square and then stretched to the page, because the
  // offsets of 1 in the upright matrices are whole sides of that square.
  writer.WritePlacedElement(
      builder.CreateImage(image, Common::Matrix2D(box.x2, 0, 0, box.y2, 0, 0) * upright));
  writer.End();
  doc.PagePushBack(page);
}

XPS2PDFConverter::ErrorCallback ReportMessage(const Convert::Report& report) {
  if (!report) return {};
  // The callback holds a reference to the report, so it must not outlive it. In AppendPackage the
  // converter that gets it is gone at the end of the statement.
  return [&report](const Common::Exception& error) { report(error.GetMessage()); };
}

// Whether an XFDF file holds more than links, which the pages have too.
class CommentFinder final : public XML::XMLCallbackParser {
public:
  using XMLCallbackParser::XMLCallbackParser;
  bool has_comments = false;

private:
  void StartElement(const char* name, const char* const*) override {
    const std::string_view element = name;
    // The depth is tested before it grows. At the start of annots it is 0, at an annotation 1, and
    // at anything inside that at least 2, so parts of a link don't pass for comments.
    has_comments |= element == "field" || (m_depth_in_list == 1 && element != "link");
    if (m_depth_in_list > 0 || element == "annots") ++m_depth_in_list;
  }
  void EndElement(const char*) override {
    // Every end tag within the list counts back, which brings the depth to 0 again at the end of
    // annots.
    if (m_depth_in_list > 0) --m_depth_in_list;
  }
  void CharacterData(std::string_view) override {}

  // 1 for the annotations themselves.
  int m_depth_in_list = 0;
};

// Web packages keep what lies on the pages in a part of its own.
void WarnOfComments(xps::Package& package, const Convert::Report& report) {
  // Without a report the part isn't even looked for, as nobody would hear the result.
  auto comments = report ? package.GetPart("/Annots.xfdf") : nullptr;
  if (!comments) return;
  CommentFinder finder(std::move(comments));
  try {
    finder.ParseImpl();
  } catch (const Common::Exception&) {
    // What came before the damage counts.
  }
  if (finder.has_comments) report("Comments and form fields were left out");
}

void AppendPackage(PDFDoc& doc, xps::Package& package, const Convert::Report& report) {
  XPS2PDFConverter(doc.GetSDFDoc(), ReportMessage(report)).ConvertPackage(package);
  WarnOfComments(package, report);
}

}  // namespace

void Convert::ImageToPdf(const UString& extension, const UString& path, PDFDoc& doc) {
  const SDF::Array hints = MakeQuickFlateHints();
  std::vector<Image> images;
  if (HasExtension(extension, {".tif", ".tiff"}))
    images = Image::CreateImagesFromMultipageTIFF(doc.GetSDFDoc(), path, &hints);
  for (const Image& image : images) {
    // Each side is divided by its own resolution, so that scans with different resolutions across
    // and down keep their proportions. Only the ratio matters, as ChoosePageSize scales the
    // result.
    AppendPage(doc, image, image.GetImageWidth() / image.GetHRes(), image.GetImageHeight() / image.GetVRes());
  }
  if (!images.empty()) return;
  // Whatever the name says.
  const Image image = Image::Create(doc.GetSDFDoc(), path, &hints);
  // Here the pixels count as square, whatever resolution the picture states.
  AppendPage(doc, image, image.GetImageWidth(), image.GetImageHeight());
}

void Convert::MetafileToPdf(PDFDoc& doc, const UString& path, const Report& report) {
  Filters::StdFile file(path, Filters::StdFile::e_read_mode);
  std::vector<std::uint8_t> metafile;
  Filters::FilterReader(file).ReadAll(metafile);
  const Page page = doc.PageCreate(Rect(0, 0, 612, 792));
  EMF::EMF2PDF converter(doc.GetSDFDoc());
  EMF::EMFConvertParams params;
  params.m_target = page.GetBox(Page::e_crop);
  // The page isn't in the document yet, so a conversion that throws adds no page to it.
  SDF::Obj* const form = converter.Convert(page, metafile, params);
  for (const std::string& message : converter.DescribeLosses()) {
    if (report) report(message);
  }
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(page);
  writer.WritePlacedElement(builder.CreateForm(form));
  writer.End();
  doc.PagePushBack(page);
}

void Convert::XpsToPdf(PDFDoc& doc, const UString& path, const Report& report) {
  xps::Package package(std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode));
  AppendPackage(doc, package, report);
}

void Convert::XpsToPdf(PDFDoc& doc, std::span<const std::uint8_t> package, const Report& report) {
  // The package owns its stream, so the bytes are copied into one and the caller's buffer is
  // needed only during this call.
  auto stream = std::make_unique<Filters::MemoryFilter>(package.size(), true);
  std::copy(package.begin(), package.end(), stream->Begin());
  xps::Package xps_package(std::move(stream));
  AppendPackage(doc, xps_package, report);
}

}  // namespace flx::PDF
