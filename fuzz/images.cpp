// Imports an image file, puts it into a document and exports it again.
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Image/Image.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Files/ImageImport.h"
#include "SDF/DocImpl.h"
#include "StreamInput.h"

namespace {

void PassThroughDocument(const flx::Img::Image& raster) {
  flx::SDF::SDFDoc doc;
  doc.GetImpl().EnableDiskCaching(false);
  const flx::PDF::Image image = flx::PDF::CreateFromRasterImage(doc, raster, nullptr);
  // Both exports write to this one filter in turn, and what they wrote is not looked at.
  flx::Filters::MemoryFilter file(0, false);
  flx::Filters::FilterWriter writer(file);
  ExportImage(image, &writer, 300);
  flx::PDF::PNGExportOptions options;
  options.with_masks = true;
  ExportImageAsPNGToFilter(image, writer, options);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    const auto image = flx::Img::Image::Create(
        std::make_unique<flx::Filters::ExtBufInputFilter>(std::span<const std::uint8_t>(input, size)));
    if (!image || !image->IsValid()) return 0;
    // Every valid image is decoded, up to the limit in ReadAll, but only those of at most 65536
    // pixels, such as 256 by 256, go through a document. That product is taken in 64 bits, so that
    // large sides cannot wrap round to a small number.
    flx::ReadAll(*image->GetImageData());
    // Larger ones only take longer.
    if (std::uint64_t{image->m_width} * image->m_height <= 1 << 16) PassThroughDocument(*image);
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
