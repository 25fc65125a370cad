/*
 * Turns the bitmaps of a metafile into PDF images. DIB::Read checks a header with its bits and
 * returns a view that owns neither, so the record's memory has to outlive it. DIBImages::Create
 * then chooses the form: JPEG and PNG data is embedded, palette bitmaps keep their indices,
 * stencils become image masks and the rest is decoded to RGB, with a mask attached at the end.
 * Finished images are kept under a digest, so that a bitmap drawn repeatedly is stored once, and
 * those that are unpacked share one budget of bytes.
 */
#include "EMF2PDF/Bitmaps.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "Common/Crypto/MD5.h"
#include "Common/Numbers.h"
#include "Common/Pixels/BMPBuffer.h"
#include "EMF2PDF/ClipRegion.h"
#include "EMF2PDF/RecordReader.h"
#include "Filters/FilterReader.h"
#include "Image/BMPImage.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Image/ImageEncoding.h"
#include "SDF/Array.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::EMF {

namespace {

constexpr std::uint32_t s_rgb = 0, s_bit_fields = 3, s_jpeg = 4, s_png = 5;
// The size of a BITMAPINFOHEADER, and of the three 32-bit color masks that can follow it.
constexpr std::size_t s_info_size = 40, s_masks_size = 12;

ColorSpace MakePaletteSpace(SDF::SDFDoc& doc, std::span<const std::uint8_t> palette) {
  SDF::Obj* const space = doc.CreateIndirectArray(4);
  space->PushBackName("Indexed");
  space->PushBackName("DeviceRGB");
  // PDF wants the highest index and not the count: 768 bytes are 256 colors and give 255. The
  // palette must not be empty, or the subtraction wraps around; CreateIndexed checks that.
  const std::size_t last_color = palette.size() / 3 - 1;
  space->PushBackNumber(static_cast<double>(last_color));
  space->PushBackString(palette);
  return ColorSpace(space);
}

std::vector<std::uint8_t> DecodeToRGB(const DIB& dib, const PixelRect& part) {
  std::vector<std::uint8_t> file = Common::CreateBMPBuffer(dib.GetInfo(), dib.GetBits());
  // A BMP file header has 14 bytes, and the height is 8 bytes into the info header after it.
  constexpr std::size_t height_position = 22;
  // DIB::Read may have cut the height, so the header must say the same before it is decoded. With
  // 100 rows cut to 10, this writes 10, or -10 when the top row comes first.
  const auto height = static_cast<std::uint32_t>(dib.IsBottomUp() ? dib.GetHeight() : -dib.GetHeight());
  for (int i = 0; i < 4; ++i) file[height_position + i] = static_cast<std::uint8_t>(height >> 8 * i);
  const Img::BMPImage image(std::make_shared<const std::vector<std::uint8_t>>(std::move(file)), false);
  std::vector<std::uint8_t> rows;
  Filters::FilterReader(*image.GetImageData()).ReadAll(rows);
  // The copying below relies on all rows being there and would otherwise read past the end.
  FLX_CHECK(rows.size() >= std::size_t{3} * dib.GetWidth() * dib.GetHeight(), "Decode failed");
  std::vector<std::uint8_t> samples;
  samples.reserve(std::size_t{3} * part.width * part.height);
  for (int y = part.y; y < part.y + part.height; ++y) {
    // Decoded rows have 3 bytes per pixel and no padding: at a width of 100, a part that begins at
    // x 5 has its row 2 start at 3 * (2 * 100 + 5) = 615. The part has to lie within the bitmap.
    const auto start = rows.begin() + 3 * (static_cast<std::ptrdiff_t>(y) * dib.GetWidth() + part.x);
    samples.insert(samples.end(), start, start + std::ptrdiff_t{3} * part.width);
  }
  return samples;
}

// Rows of a PDF image end on a whole byte, so 10 pixels of 1 bit take 2 bytes. In a DIB they take
// 4.
std::size_t CountRowBytes(int width, unsigned bits) { return (std::size_t{bits} * width + 7) / 8; }

}  // namespace

std::optional<DIB> DIB::Read(std::span<const std::uint8_t> info, std::span<const std::uint8_t> bits,
                             std::uint32_t max_row_count) {
  if (info.size() < s_info_size || bits.empty() || max_row_count == 0) return std::nullopt;
  DIB dib;
  dib.m_info = info;
  dib.m_bits = bits;
  RecordReader header(info, 0);
  const std::uint32_t header_size = header.ReadUInt32();
  dib.m_width = header.ReadInt32();
  const std::int32_t height = header.ReadInt32();
  header.Skip(2);
  dib.m_bit_count = header.ReadUInt16();
  dib.m_compression = header.ReadUInt32();
  // INT32_MIN has no positive counterpart, so std::abs below couldn't handle it.
  if (header_size < s_info_size || dib.m_width <= 0 || height == 0 || height == INT32_MIN)
    return std::nullopt;
  // The sign says just which row comes first. It is kept apart, and m_height is positive from here
  // on.
  dib.m_is_bottom_up = height > 0;
  dib.m_height = static_cast<int>(std::min<std::uint32_t>(std::abs(height), max_row_count));
  // Indexed rows are later read straight from the bits through GetRow, so all of them must be
  // there. Other kinds go through the decoder, and CreateRGB compares the size itself before it
  // reads alpha.
  if (dib.IsIndexed()) {
    const std::uint64_t row_size = (std::uint64_t{dib.m_bit_count} * dib.m_width + 31) / 32 * 4;
    if (row_size * dib.m_height > bits.size()) return std::nullopt;
  }
  return dib;
}

bool DIB::IsImageFile() const { return m_compression == s_jpeg || m_compression == s_png; }

bool DIB::IsGray() const {
  const std::vector<std::uint8_t> palette = GetPalette();
  for (std::size_t i = 0; i < palette.size(); i += 3) {
    if (palette[i] != palette[i + 1] || palette[i] != palette[i + 2]) return false;
  }
  // Without a palette there is nothing to judge by, and the answer is no.
  return !palette.empty();
}

// Run-length encoded bitmaps have a palette too, but their rows can't be addressed by position, so
// they don't count and are decoded to RGB.
bool DIB::IsIndexed() const {
  return m_compression == s_rgb && (m_bit_count == 1 || m_bit_count == 4 || m_bit_count == 8);
}

std::vector<std::uint8_t> DIB::GetPalette() const {
  RecordReader header(m_info, 0);
  const std::uint32_t header_size = header.ReadUInt32();
  // With the 4 bytes just read this leads to offset 32, where the number of used colors is.
  header.Skip(28);
  const std::uint32_t used_count = header.ReadUInt32();
  const std::uint32_t full_count = m_bit_count <= 8 ? 1U << m_bit_count : 0;
  // A count of 0 stands for the full table, 16 colors at 4 bits. Larger counts are cut to that,
  // and above 8 bits there are no entries.
  const std::uint32_t count = used_count == 0 ? full_count : std::min(used_count, full_count);
  // Larger headers have the masks inside them, so they come between header and palette just after
  // the 40 byte one.
  const std::size_t masks_size =
      header_size == s_info_size && m_compression == s_bit_fields ? s_masks_size : 0;
  RecordReader entries(m_info, header_size + masks_size);
  std::vector<std::uint8_t> palette;
  // A table that ends early gives a shorter palette instead of a failure. Entries are stored as
  // blue, green, red and a spare byte.
  for (std::uint32_t i = 0; i < count && entries.GetSizeLeft() >= 3; ++i) {
    const std::uint8_t blue = entries.ReadByte(), green = entries.ReadByte(), red = entries.ReadByte();
    entries.Skip(1);
    palette.insert(palette.end(), {red, green, blue});
  }
  return palette;
}

std::span<const std::uint8_t> DIB::GetRow(int y) const {
  const std::size_t size = (std::size_t{m_bit_count} * m_width + 31) / 32 * 4;
  // y counts from the top. In a bottom-up bitmap of 10 rows, row 0 is the last one stored.
  return m_bits.subspan(size * (m_is_bottom_up ? m_height - 1 - y : y), size);
}

std::uint32_t DIB::GetIndex(std::span<const std::uint8_t> row, int x) const {
  const std::size_t bit = std::size_t{m_bit_count} * x;
  // The leftmost pixel is in the highest bits. At 4 bits, x 3 begins at bit 12, so it is in byte 1
  // with a shift of 0, the lower half.
  return row[bit / 8] >> (8 - m_bit_count - bit % 8) & ((1U << m_bit_count) - 1);
}

void DIBImages::TakeBytes(const DIB& dib) {
  // Counts 3 bytes per pixel whatever the depth, as that is what decoding takes. Both sides are
  // below 2^31, so the product fits into 64 bits.
  const std::uint64_t size = std::uint64_t{3} * dib.GetWidth() * dib.GetHeight();
  FLX_CHECK_AS(LimitException, size <= m_bytes_left, "The bitmaps of the picture are too large");
  m_bytes_left -= size;
}

Image DIBImages::Create(const DIB& dib, const PixelRect& part, const Options& options) {
  // The key is made of the contents and not of addresses, so equal bitmaps from different records
  // share an image. An option that is added and changes the result has to go in here too.
  std::vector<std::uint8_t> key(dib.GetInfo().begin(), dib.GetInfo().end());
  key.insert(key.end(), dib.GetBits().begin(), dib.GetBits().end());
  for (const int number :
       {part.x, part.y, part.width, part.height, int{options.has_alpha}, int{options.is_stencil}}) {
    for (int shift = 0; shift < 32; shift += 8) key.push_back(static_cast<std::uint8_t>(number >> shift));
  }
  if (options.mask) key.insert(key.end(), options.mask->GetBits().begin(), options.mask->GetBits().end());
  if (options.color_key) key.insert(key.end(), options.color_key->begin(), options.color_key->end());
  if (options.two_colors) {
    for (const ColorPt& color : *options.two_colors) {
      for (int i = 0; i < 3; ++i) key.push_back(Common::ToRoundedByte(color[i]));
    }
  }
  Digest digest;
  Common::MD5Digest(key.data(), static_cast<std::int32_t>(std::min<std::size_t>(key.size(), INT32_MAX)),
                    digest.data());
  // A known image costs nothing of the byte budget.
  if (const auto known = m_images.find(digest); known != m_images.end()) return known->second;

  Image image;
  if (dib.IsImageFile()) {
    // The data is embedded whole, so the part has no effect here.
    image = Image::Create(m_doc, dib.GetBits());
  } else if (options.is_stencil) {
    image = CreateStencil(dib, part, false);
  } else {
    TakeBytes(dib);
    // The color key is compared with RGB samples, so a palette bitmap that has one is decoded as
    // well.
    image = dib.IsIndexed() && !options.color_key ? CreateIndexed(dib, part, options)
                                                  : CreateRGB(dib, part, options);
  }
  // A mask of 1 bit shows the image where it is white; a deeper one sets how opaque each pixel is.
  // The same part is cut from it as from the bitmap.
  if (options.mask && options.mask->GetBitCount() == 1) {
    image.SetMask(CreateStencil(*options.mask, part, true));
  } else if (options.mask) {
    image.SetSoftMask(CreateSoftMask(*options.mask, part));
  }
  // Stored once the mask is attached, so a later hit returns the image complete.
  m_images.emplace(digest, image);
  return image;
}

Image DIBImages::CreateIndexed(const DIB& dib, const PixelRect& part, const Options& options) {
  const unsigned bits = dib.GetBitCount();
  const std::size_t row_size = CountRowBytes(part.width, bits);
  std::vector<std::uint8_t> samples(row_size * part.height);
  for (int y = 0; y < part.height; ++y) {
    const std::span<const std::uint8_t> row = dib.GetRow(part.y + y);
    std::uint8_t* const target = samples.data() + row_size * y;
    // A part that begins on a whole byte, such as x 2 at 4 bits, is copied row by row. Otherwise
    // each pixel has to be shifted into its new place.
    if (part.x * bits % 8 == 0) {
      std::copy_n(row.begin() + part.x * bits / 8, row_size, target);
      continue;
    }
    for (int x = 0; x < part.width; ++x) {
      const std::size_t bit = std::size_t{bits} * x;
      // The samples start as zeros, so the bits can be added. At 4 bits and part.x 1, the first
      // pixel moves from the lower half of its byte to the upper.
      target[bit / 8] |= static_cast<std::uint8_t>(dib.GetIndex(row, part.x + x) << (8 - bits - bit % 8));
    }
  }
  std::vector<std::uint8_t> palette = dib.GetPalette();
  if (options.two_colors) {
    palette.clear();
    for (const ColorPt& color : *options.two_colors) {
      for (int i = 0; i < 3; ++i) palette.push_back(Common::ToRoundedByte(color[i]));
    }
  }
  FLX_CHECK(!palette.empty(), "Bad bitmap header");
  const SDF::Array hints = MakeQuickFlateHints();
  return Image::Create(m_doc, samples, part.width, part.height, static_cast<int>(bits),
                       MakePaletteSpace(m_doc, palette), &hints);
}

Image DIBImages::CreateRGB(const DIB& dib, const PixelRect& part, const Options& options) {
  std::vector<std::uint8_t> samples = DecodeToRGB(dib, part);
  std::vector<std::uint8_t> alpha;
  // Bits that are too short for 4 bytes per pixel leave the image opaque, as GetRow would reach
  // past their end.
  if (options.has_alpha && dib.GetBitCount() == 32 &&
      dib.GetBits().size() >= std::size_t{4} * dib.GetWidth() * dib.GetHeight()) {
    alpha.reserve(samples.size() / 3);
    for (int y = part.y; y < part.y + part.height; ++y) {
      const std::span<const std::uint8_t> row = dib.GetRow(y);
      for (int x = part.x; x < part.x + part.width; ++x) alpha.push_back(row[std::size_t{4} * x + 3]);
    }
    // The colors come multiplied by their alpha, while a soft mask is applied to plain ones, so
    // this divides it out with rounding: 64 at alpha 128 becomes (64 * 255 + 64) / 128 = 128.
    // Samples above their alpha are cut to 255, and alpha 0 is skipped because it can't be divided
    // by.
    for (std::size_t i = 0; i < samples.size(); ++i) {
      if (const unsigned a = alpha[i / 3]) {
        samples[i] = static_cast<std::uint8_t>(std::min(255U, (samples[i] * 255U + a / 2) / a));
      }
    }
  }
  const SDF::Array hints = MakeQuickFlateHints();
  Image image =
      Image::Create(m_doc, samples, part.width, part.height, 8, ColorSpace::CreateDeviceRGB(), &hints);
  if (!alpha.empty())
    image.SetSoftMask(Image::CreateGrayImage(m_doc, alpha, part.width, part.height, 8, &hints));
  if (options.color_key) {
    SDF::Array key;
    // A PDF color key is a lowest and a highest value for each component. Giving the sample twice
    // matches exactly that color.
    for (const std::uint8_t sample : *options.color_key) {
      key.PushBackNumber(sample);
      key.PushBackNumber(sample);
    }
    image.SetMask(&key);
  }
  return image;
}

// With paints_white false the black pixels are painted, as for a stencil of its own; with true the
// white ones are, as for a mask.
Image DIBImages::CreateStencil(const DIB& dib, const PixelRect& part, bool paints_white) {
  TakeBytes(dib);
  const std::vector<std::uint8_t> palette = dib.GetPalette();
  FLX_CHECK(dib.GetBitCount() == 1 && dib.IsIndexed() && palette.size() >= 3, "Decode failed");
  // The green byte decides: a color counts as white unless it is 0. An index 1 without a palette
  // entry counts as black.
  const bool is_zero_white = palette[1] != 0;
  const bool is_one_white = palette.size() >= 6 && palette[4] != 0;
  const std::size_t row_size = CountRowBytes(part.width, 1);
  // Begins with all bits set, so nothing is painted until a bit is cleared below.
  std::vector<std::uint8_t> samples(row_size * part.height, 0xFF);
  for (int y = 0; y < part.height; ++y) {
    const std::span<const std::uint8_t> row = dib.GetRow(part.y + y);
    for (int x = 0; x < part.width; ++x) {
      const bool is_white = dib.GetIndex(row, part.x + x) != 0 ? is_one_white : is_zero_white;
      // A stencil paints where its bits are 0.
      if (is_white == paints_white)
        samples[row_size * y + x / 8] &= static_cast<std::uint8_t>(~(0x80 >> x % 8));
    }
  }
  const SDF::Array hints = MakeQuickFlateHints();
  return Image::CreateImageMask(m_doc, samples, part.width, part.height, &hints);
}

Image DIBImages::CreateSoftMask(const DIB& dib, const PixelRect& part) {
  TakeBytes(dib);
  const std::vector<std::uint8_t> samples = DecodeToRGB(dib, part);
  std::vector<std::uint8_t> grays(samples.size() / 3);
  // Takes the first of the three samples, which is the gray value when the mask has gray colors.
  for (std::size_t i = 0; i < grays.size(); ++i) grays[i] = samples[3 * i];
  const SDF::Array hints = MakeQuickFlateHints();
  return Image::CreateGrayImage(m_doc, grays, part.width, part.height, 8, &hints);
}

}  // namespace flx::PDF::EMF
