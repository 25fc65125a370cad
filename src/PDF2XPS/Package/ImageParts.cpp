/*
 * Encodes images as JPEG, PNG or TIFF parts and lets repeats share one part. An image with an
 * object is known by that object, its variant and colour; a stencil without one by a digest of its
 * samples, and other images by a digest of the encoded file. New files pass through Store, which
 * names them and puts them at the back of the queue. TakePending takes them from the front, while
 * DropPending removes them from the back.
 */
#include "PDF2XPS/Package/ImageParts.h"

#include "Common/Crypto/SHA2.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/PNGCompress.h"
#include "Image/JPEGImage.h"
#include "PDF/Image/Draw/RasterRows.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "SDF/Obj.h"

namespace flx::pdf2xps {
namespace {

using xps::PackageWriterContext;

// View boxes count in units of 1/96 inch.
constexpr double s_dpi = 96;

PackageWriterContext::PartKind GetPartKind(PDF::ExportFormat format) {
  if (format == PDF::ExportFormat::e_jpeg) return PackageWriterContext::e_jpeg_image;
  return format == PDF::ExportFormat::e_tiff ? PackageWriterContext::e_tiff_image
                                             : PackageWriterContext::e_png_image;
}

using Digest = std::array<std::uint8_t, 32>;

Digest GetDigest(std::span<const std::uint8_t> data) {
  Common::SHA256Context hash;
  Common::SHA256Init(hash);
  Common::SHA256Update(hash, data.data(), data.size());
  Digest digest;
  Common::SHA256Final(hash, digest.data());
  return digest;
}

// Of all that tells two stencils apart.
Digest GetStencilDigest(const PDF::ImageBase& image, const RGB& color) {
  const std::unique_ptr<Filters::Filter> samples = image.GetImageData();
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*samples).ReadAll(bytes);
  const SDF::Obj* const decode = image.GetDecodeArray();
  // In a stencil, a Decode array of [1 0] swaps painted and unpainted samples, so its first number
  // tells enough.
  const bool is_inverted = decode && decode->IsArray() && decode->Size() > 0 &&
                           decode->GetAt(0)->IsNumber() && decode->GetAt(0)->GetNumber() != 0;
  // The colour counts because it is passed to the encoder and becomes part of the file.
  bytes.insert(bytes.end(), {color[0], color[1], color[2], is_inverted});
  // The sides are needed because stencils of 16 x 8 and 8 x 16 both have 16 bytes of samples. Each
  // side adds four bytes, the lowest first: 300 becomes 44, 1, 0, 0.
  for (const std::int32_t side : {image.GetImageWidth(), image.GetImageHeight()}) {
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<std::uint8_t>(side >> shift));
  }
  return GetDigest(bytes);
}

}  // namespace

ImageParts::Entry ImageParts::Add(const PDF::ImageBase& image, const SDF::Obj* object, Variant variant,
                                  const RGB& color) {
  if (object) {
    // One object may be shown plain, with its masks or as a stencil in several colours, and each
    // of these needs a file of its own.
    const auto [known, is_new] = m_images.try_emplace({object, variant, color});
    if (is_new) known->second = Encode(image, variant, color);
    return known->second;
  }
  // Bitmap fonts draw the same few stencils again and again, and encoding one takes longer than this.
  if (image.IsImageMask()) {
    const auto [known, is_new] = m_inline_images.try_emplace(GetStencilDigest(image, color));
    if (is_new) known->second = Encode(image, variant, color);
    return known->second;
  }
  const Entry entry = Encode(image, variant, color);
  // Its colour space is gone before another one is compared, so the result has to tell.
  const auto [known, is_new] = m_inline_images.try_emplace(GetDigest(m_pending.back().data), entry);
  // Encode has just put this file at the back of the queue, so nothing else is removed. The entry
  // found earlier stands, and the new part name stays unused.
  if (!is_new) m_pending.pop_back();
  return known->second;
}

ImageParts::Entry ImageParts::Encode(const PDF::ImageBase& image, Variant variant, const RGB& color) {
  Filters::MemoryFilter file(65536, false);
  Filters::FilterWriter writer(file);
  PackageWriterContext::PartKind kind = PackageWriterContext::e_png_image;
  // Web packages have nothing but JPEG and PNG images.
  if (variant == e_opaque &&
      (m_context.IsXpsLayout() || PDF::ExportImage(image, nullptr) == PDF::ExportFormat::e_jpeg)) {
    // For XPS the exporter's choice of format is taken as it comes. Otherwise this is reached when
    // the call without a writer has answered JPEG.
    kind = GetPartKind(PDF::ExportImage(image, &writer, s_dpi));
  } else {
    PDF::PNGExportOptions options;
    options.dpi = s_dpi;
    options.with_masks = variant == e_with_masks;
    options.luminosity_as_alpha = variant == e_as_alpha;
    options.mask_as_transparency = variant == e_stencil;
    if (variant == e_stencil) options.mask_color = color;
    m_context.IsXpsLayout() ? PDF::ExportImageAsPNG(image, writer, options)
                            : PDF::ExportImageAsPNGToFilter(image, writer, options);
  }
  int width = image.GetImageWidth(), height = image.GetImageHeight();
  if (kind == PackageWriterContext::e_jpeg_image) {
    // The size has to be that of the file, and the header of a JPEG can tell another one than the
    // image's dictionary.
    const Img::JPEGFrame frame = Img::ReadJPEGFrame(file.GetData());
    width = frame.width;
    height = frame.height;
  }
  return {Store(file.GetData(), kind), width, height};
}

std::string ImageParts::AddPixels(std::vector<std::uint8_t>& pixels, int width, int height, int pixel_size) {
  Filters::ExtBufInputFilter source(pixels);
  Filters::FilterReader reader(source);
  Filters::MemoryFilter file(65536, false);
  Filters::FilterWriter writer(file);
  // Rows have no padding: a width of 10 at four bytes a pixel makes 40. Four bytes are RGBA, of
  // which three are passed as colour components; other sizes count as one component.
  Filters::PNG::PNGCompress(writer, reader, height, width, width * pixel_size, pixel_size == 4 ? 3 : 1, 8, {},
                            s_dpi);
  writer.FlushAll();
  return Store(file.GetData(), PackageWriterContext::e_png_image);
}

std::string ImageParts::AddPage(std::vector<std::uint8_t>& pixels, int width, int height) {
  if (!m_context.m_settings.m_prefers_jpeg) {
    // PNG stores colours that aren't multiplied by alpha. The caller's pixels are changed in
    // place, here and in the JPEG case.
    PDF::UnpremultiplyBGRAToRGBA(pixels.data(), height, std::size_t{4} * width);
    return AddPixels(pixels, width, height, 4);
  }
  PDF::BGRAToRGBRows(pixels.data(), width, height);
  Filters::ExtBufInputFilter source(pixels);
  Filters::FilterReader reader(source);
  Filters::MemoryFilter file(65536, false);
  // JPEG has no alpha, so three bytes a pixel are left, in rows padded to a multiple of four: a
  // width of 5 has 15 bytes, and (15 + 3) / 4 * 4 = 16.
  Filters::JPEG::JPEGCompress(file, reader, height, width, (width * 3 + 3) / 4 * 4, 1, s_page_quality, s_dpi,
                              true);
  return Store(file.GetData(), PackageWriterContext::e_jpeg_image);
}

std::string ImageParts::Store(std::span<const std::uint8_t> data, PackageWriterContext::PartKind kind) {
  // The bytes are copied, because the callers' buffers end with their calls.
  m_pending.push_back({m_context.NewPartName(kind), {data.begin(), data.end()}});
  return m_pending.back().name;
}

std::optional<ImageParts::Part> ImageParts::TakePending() {
  if (m_pending.empty()) return std::nullopt;
  // The maps keep their entry, so later uses of the image still get the name of a part that has
  // been taken.
  Part part = std::move(m_pending.front());
  m_pending.pop_front();
  return part;
}

// The count is how many stay: with five waiting and a count of 3, the last two go. Their entries
// must go as well, or a later use would be given the name of a part that is never written. Parts
// already taken aren't affected.
void ImageParts::DropPending(std::size_t count) {
  std::set<std::string> dropped;
  for (; m_pending.size() > count; m_pending.pop_back()) dropped.insert(m_pending.back().name);
  const auto is_dropped = [&](const auto& known) { return dropped.contains(known.second.part_name); };
  std::erase_if(m_images, is_dropped);
  std::erase_if(m_inline_images, is_dropped);
}

}  // namespace flx::pdf2xps
