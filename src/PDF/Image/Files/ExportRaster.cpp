/*
 * Chains filters that turn the samples of an image into the rows of a PNG file. A step takes the
 * filter out of the raster, wraps it in another and puts that back, so the components and the
 * depth must change together with the data. Steps that compute rows themselves pull their input
 * through RowSource, which only goes forward. PalettizeRGBRaster differs: it has to see every
 * colour before it can choose the depth.
 */
#include "PDF/Image/Files/ExportRaster.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Pixels/Samples.h"
#include "Filters/FilterReader.h"
#include "Filters/Raster/PNGCompress.h"
#include "Filters/RowMaker.h"
#include "Image/PixelBuffer.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/Image/Convert/ImageByteNormalizer.h"
#include "PDF/Image/Convert/PDFImageDecode.h"
#include "PDF/Image/Image.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

using Row = std::span<std::uint8_t>;

// Reads the rows of a raster from top to bottom, and as often as asked.
class RowSource {
public:
  // The raster is declared before the reader and the row, as both are built from it.
  explicit RowSource(ExportRaster raster)
      : m_raster(std::move(raster)), m_reader(*m_raster.data), m_row(m_raster.RowSize()) {}
  const ExportRaster* operator->() const { return &m_raster; }

  // Shorter, or empty, where the data end.
  std::span<const std::uint8_t> GetRow(std::uint64_t y) {
    // Rows must be asked for in rising order. The same row again costs no read, and skipped rows
    // are read and dropped. An earlier row can't be had: the one held now would be returned.
    for (; m_next_row <= y; ++m_next_row) m_size = m_reader.Read(m_row);
    return std::span(m_row).first(m_size);
  }

private:
  ExportRaster m_raster;
  Filters::FilterReader m_reader;
  std::vector<std::uint8_t> m_row;
  std::size_t m_size = 0;
  std::uint64_t m_next_row = 0;
};

// A raster whose rows come from fill(y, row).
template <class Fill>
ExportRaster MakeRaster(int width, int height, int components, int bpc, Fill fill) {
  ExportRaster raster(width, height, components, bpc, nullptr);
  raster.data = Filters::MakeRows("ExportRaster", raster.RowSize(), height, std::move(fill));
  return raster;
}

// Copies the nearest pixel of `in`, which has `in_width` when it is whole, to each pixel of an RGBA row.
template <class Copy>
void StretchRow(std::span<const std::uint8_t> in, std::size_t in_width, std::size_t in_pixel_size, Row out,
                Copy copy) {
  const std::size_t out_width = out.size() / 4;
  std::size_t offset = 0, rest = 0;
  for (std::size_t x = 0; x < out_width && offset + in_pixel_size <= in.size(); ++x) {
    copy(&in[offset], &out[4 * x]);
    // 2 pixels stretched to 4 are read as 0, 0, 1, 1. The input moves on by one pixel at most, so
    // the output must not be narrower than it.
    if (rest += in_width; rest >= out_width) {
      rest -= out_width;
      offset += in_pixel_size;
    }
  }
}

// Numbers the first 256 colours that it is shown.
class ColorTable {
public:
  ColorTable() { m_colors.fill(s_no_color); }

  // None for a colour too many.
  std::optional<std::uint8_t> GetIndex(const std::uint8_t* rgb) {
    const std::uint32_t color = rgb[0] << 16 | rgb[1] << 8 | rgb[2];
    // Runs of one colour skip the search. At first the slot is empty, and no colour of 24 bits
    // equals the marker for that.
    if (m_colors[m_slot] == color) return m_indexes[m_slot];
    // The top 10 bits of the product are a slot from 0 to 1023. At most 256 slots are ever taken,
    // so the search below meets an empty one.
    m_slot = color * 0x9E3779B1U >> 22;
    while (m_colors[m_slot] != color && m_colors[m_slot] != s_no_color) m_slot = (m_slot + 1) % s_slot_count;
    if (m_colors[m_slot] == s_no_color) {
      if (Size() == 256) return std::nullopt;
      m_colors[m_slot] = color;
      m_indexes[m_slot] = static_cast<std::uint8_t>(Size());
      m_palette.insert(m_palette.end(), rgb, rgb + 3);
    }
    return m_indexes[m_slot];
  }
  std::size_t Size() const { return m_palette.size() / 3; }
  const Palette& GetPalette() const { return m_palette; }

private:
  static constexpr std::size_t s_slot_count = 1024;
  static constexpr std::uint32_t s_no_color = 0xFFFFFFFF;

  std::array<std::uint32_t, s_slot_count> m_colors;
  std::array<std::uint8_t, s_slot_count> m_indexes{};
  // That of the pixel before.
  std::size_t m_slot = 0;
  Palette m_palette;
};

bool HasFractions(const SDF::Obj& decode) {
  for (std::size_t i = 0; i < decode.Size(); ++i) {
    const double number = decode.GetAt(i)->GetNumber();
    if (number != 0 && !Common::AlmostEqual(number, 1)) return true;
  }
  return false;
}

}  // namespace

ExportRaster::ExportRaster(int raster_width, int raster_height, int component_count, int bits,
                           std::unique_ptr<Filters::Filter> samples)
    : width(raster_width),
      height(raster_height),
      components(component_count),
      bpc(bits),
      data(std::move(samples)) {
  // Reckoned in double, as the product of the integers could overflow. The limit also keeps
  // RowSize within an int.
  const double size = std::ceil(1.0 * width * components * bpc / 8) * height;
  FLX_CHECK(std::min({width, height, components, bpc}) > 0 && size <= 0x7FFFFFFF, "Invalid Arguments");
}

ExportRaster::ExportRaster(const ImageBase& image)
    : ExportRaster(image.GetImageWidth(), image.GetImageHeight(),
                   image.IsImageMask() ? 1 : image.GetComponentNum(), image.GetBitsPerComponent(),
                   image.GetImageData()) {}

ExportRaster ExportRaster::FromMask(SDF::Obj* mask) {
  const Image image(mask);
  ExportRaster raster(image.GetImageWidth(), image.GetImageHeight(), 1, image.GetBitsPerComponent(),
                      image.GetImageData());
  // ComposeMaskAlphaRGBA steps through a mask byte by byte, so samples of one bit are widened even
  // without a /Decode array.
  ApplyDecodeToRaster(raster, image.GetDecodeArray(), true);
  return raster;
}

bool ChangesSamples(const SDF::Obj* decode, int components) {
  const auto count = 2 * static_cast<std::size_t>(components);
  // An array that is malformed or too short is ignored. For one component, [0 1] changes nothing
  // and [1 0] inverts.
  if (!decode || !decode->IsArray() || decode->Size() % 2 != 0 || decode->Size() < count) return false;
  for (std::size_t i = 0; i < count; ++i) {
    if (decode->GetAt(i)->GetNumber() != static_cast<double>(i % 2)) return true;
  }
  return false;
}

bool ApplyDecodeToRaster(ExportRaster& raster, const SDF::Obj* decode, bool normalize) {
  const bool has_decode = ChangesSamples(decode, raster.components);
  normalize = normalize || (has_decode && HasFractions(*decode));
  // The normalizer goes beneath the decoder, which then works on bytes: a half has no place in one
  // bit.
  if (normalize && raster.bpc != 8) {
    raster = ExportRaster(raster.width, raster.height, raster.components, 8,
                          std::make_unique<ImageByteNormalizer>(std::move(raster.data), raster.width,
                                                                raster.components, raster.bpc, true));
  }
  if (has_decode) {
    raster.data = std::make_unique<PDFImageDecode>(std::move(raster.data), raster.width, raster.components,
                                                   raster.bpc, decode);
  }
  // Also true when the samples were bytes before.
  return normalize;
}

ExportRaster ConvertRasterToRGB(const ImageBase& image) {
  ExportRaster raster(image.GetImageWidth(), image.GetImageHeight(), 3, 8, nullptr);
  raster.data = std::make_unique<Image2RGB>(image);
  return raster;
}

Palette PalettizeRGBRaster(ExportRaster& raster) {
  Img::PixelBuffer pixels;
  const bool has_memory = pixels.Allocate(std::int64_t{raster.RowSize()} * raster.height);
  FLX_CHECK(has_memory, "Invalid Arguments");
  const Row bytes = pixels.Bytes();
  Filters::FilterReader(*raster.data).Read(bytes);
  // The reader has used up the source, so the raster reads from the buffer from now on. With too
  // many colours it is left like this.
  raster.data = pixels.CreateFilter();

  ColorTable table;
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    if (!table.GetIndex(&bytes[i])) return {};
  }
  // 3 colours take 4 bits, and their palette is filled up with black to 16 entries, or 48 bytes.
  const int bits = table.Size() <= 2 ? 1 : table.Size() <= 16 ? 4 : 8;
  Palette palette = table.GetPalette();
  palette.resize(std::size_t{3} << bits);
  const std::size_t width = raster.width;
  // Rows may be asked for after this function has returned, hence the copies of the table and the
  // pixels. The loop above has entered all colours, so each lookup finds its index.
  raster = MakeRaster(raster.width, raster.height, 1, bits, [=](std::uint64_t y, Row out) mutable {
    const std::uint8_t* const in = &pixels.Bytes()[3 * width * y];
    for (std::size_t x = 0; x < width; ++x)
      Common::WriteSample(out.data(), x, bits, *table.GetIndex(in + 3 * x));
  });
  return palette;
}

void LuminosityToAlpha(ExportRaster& raster, int components) {
  // Read before the raster is moved from.
  const int width = raster.width, height = raster.height;
  auto fill = [source = RowSource(std::move(raster)), components](std::uint64_t y, Row out) mutable {
    const std::span<const std::uint8_t> in = source.GetRow(y);
    const std::size_t pixel_size = source->components;
    for (std::size_t x = 0; x < in.size() / pixel_size; ++x) {
      const std::uint8_t* const pixel = &in[x * pixel_size];
      // Only the last byte of each pixel is written, so black relies on a row that arrives zeroed.
      // Adding 128 rounds: pure red gives 77, not 76.
      out[(x + 1) * components - 1] =
          pixel_size == 1 ? pixel[0] : (77 * pixel[0] + 150 * pixel[1] + 29 * pixel[2] + 128) >> 8;
    }
  };
  raster = MakeRaster(width, height, components, 8, std::move(fill));
}

ExportRaster ImageLuminosityToGrayAlpha(const ImageBase& image, int components) {
  ExportRaster raster = ConvertRasterToRGB(image);
  LuminosityToAlpha(raster, components);
  return raster;
}

ExportRaster ComposeMaskAlphaRGBA(const ImageBase& image) {
  ExportRaster colors(image.GetImageWidth(), image.GetImageHeight(), 4, 8, nullptr);
  colors.data = std::make_unique<Image2RGBA>(image);
  SDF::Obj* const soft_mask = image.GetSoftMask();
  const bool is_soft = soft_mask && soft_mask->IsStream();
  SDF::Obj* const mask_obj = is_soft ? soft_mask : image.GetMask();
  // The converter has applied an array of transparent colours.
  if (!mask_obj || !mask_obj->IsStream()) return colors;

  ExportRaster alphas = ExportRaster::FromMask(mask_obj);
  // StretchRow can only widen, so each side takes the larger size.
  const int width = std::max(colors.width, alphas.width), height = std::max(colors.height, alphas.height);
  // A stencil paints where it is 0.
  const std::uint8_t inversion = is_soft ? 0 : 255;
  auto fill = [base = RowSource(std::move(colors)), mask = RowSource(std::move(alphas)), height, inversion](
                  std::uint64_t y, Row out) mutable {
    // The row numbers never fall, as RowSource requires: 2 rows stretched to 4 are read as 0, 0,
    // 1, 1.
    StretchRow(base.GetRow(y * base->height / height), base->width, 4, out,
               [](const std::uint8_t* color, std::uint8_t* pixel) { std::copy_n(color, 4, pixel); });
    // Comes second, because copying the colours overwrites the alpha. A stencil's 0 becomes 255,
    // which is opaque; a soft mask keeps its values. Past the end of a short mask row the alpha of
    // the colours stays.
    StretchRow(mask.GetRow(y * mask->height / height), mask->width, 1, out,
               [=](const std::uint8_t* alpha, std::uint8_t* pixel) { pixel[3] = *alpha ^ inversion; });
  };
  return MakeRaster(width, height, 4, 8, std::move(fill));
}

void WritePNG(ExportRaster raster, Filters::FilterWriter& writer, double dpi,
              std::span<const std::uint8_t> palette, std::span<const std::uint8_t> alphas) {
  // 1 to 4 components give 0 to 3, the numbering that PNGCompress takes. It isn't that of the PNG
  // format, where a palette is 3 and RGBA is 6.
  const int color_mode = palette.empty() ? raster.components - 1 : 4;
  Filters::FilterReader reader(*raster.data);
  Filters::PNG::PNGCompress(writer, reader, raster.height, raster.width, raster.RowSize(), color_mode,
                            raster.bpc, palette, dpi, alphas);
}

}  // namespace flx::PDF
