#include <algorithm>
#include <cmath>

#include "Convert/Convert.h"
#include "Convert/Extensions.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Image/Image.h"
#include "SDF/Array.h"

namespace flx::PDF {
namespace {

// The largest page within Letter that has the picture's proportions.
Rect ChoosePageSize(double width, double height) {
  constexpr double letter_width = 612, letter_height = 792, least_side = 3;
  const double ratio = width / height;
  if (ratio > 1) return {0, 0, letter_width, std::max(std::floor(letter_width / ratio), least_side)};
  return {0, 0, std::max(std::floor(letter_height * ratio), least_side), letter_height};
}

void AppendPage(PDFDoc& doc, const Image& image, double width, double height) {
  const Rect box = ChoosePageSize(width, height);
  const Page page = doc.PageCreate(box);
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(page);
  writer.WritePlacedElement(builder.CreateImage(image, 0, 0, box.x2, box.y2));
  writer.End();
  doc.PagePushBack(page);
}

}  // namespace

void Convert::ImageToPdf(const UString& extension, const UString& path, PDFDoc& doc) {
  // The best level takes many times as long for a few percent.
  SDF::Array hints;
  hints.PushBackName("Flate");
  hints.PushBackName("Level");
  hints.PushBackNumber(6);
  std::vector<Image> images;
  if (HasExtension(extension, {".tif", ".tiff"}))
    images = Image::CreateImagesFromMultipageTIFF(doc.GetSDFDoc(), path, &hints);
  for (const Image& image : images) {
    AppendPage(doc, image, image.GetImageWidth() / image.GetHRes(), image.GetImageHeight() / image.GetVRes());
  }
  if (!images.empty()) return;
  // Whatever the name says.
  const Image image = Image::Create(doc.GetSDFDoc(), path, &hints);
  AppendPage(doc, image, image.GetImageWidth(), image.GetImageHeight());
}

}  // namespace flx::PDF
