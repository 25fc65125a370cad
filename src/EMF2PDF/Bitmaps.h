#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "PDF/Base/ColorPt.h"
#include "PDF/Image/Image.h"

namespace flx::PDF::EMF {

// Pixels of a bitmap, counted from its top left corner.
struct PixelRect {
  int x = 0, y = 0, width = 0, height = 0;
};

// A device-independent bitmap inside of a record.
class DIB {
public:
  // None for a header that makes no sense, and for bits that are cut off. Some records hold fewer rows than
  // the header says.
  static std::optional<DIB> Read(std::span<const std::uint8_t> info, std::span<const std::uint8_t> bits,
                                 std::uint32_t max_row_count = UINT32_MAX);

  int GetWidth() const { return m_width; }
  int GetHeight() const { return m_height; }
  bool IsBottomUp() const { return m_is_bottom_up; }
  std::uint16_t GetBitCount() const { return m_bit_count; }
  // Whether the bits are a JPEG or PNG file.
  bool IsImageFile() const;
  // Whether it has a palette of nothing but grays.
  bool IsGray() const;
  // Whether the samples are numbers of colours.
  bool IsIndexed() const;
  std::span<const std::uint8_t> GetInfo() const { return m_info; }
  std::span<const std::uint8_t> GetBits() const { return m_bits; }
  // Red, green and blue of each entry.
  std::vector<std::uint8_t> GetPalette() const;
  // From the top.
  std::span<const std::uint8_t> GetRow(int y) const;
  std::uint32_t GetIndex(std::span<const std::uint8_t> row, int x) const;

private:
  std::span<const std::uint8_t> m_info, m_bits;
  int m_width = 0, m_height = 0;
  bool m_is_bottom_up = true;
  std::uint16_t m_bit_count = 0;
  std::uint32_t m_compression = 0;
};

// Makes images of bitmaps, and equal ones only once.
class DIBImages {
public:
  struct Options {
    // The fourth byte of each pixel is its alpha, and the others are multiplied by it.
    bool has_alpha = false;
    // Red, green and blue of what is transparent.
    std::optional<std::array<std::uint8_t, 3>> color_key;
    // In place of the bitmap's own, for 0 and 1.
    std::optional<std::array<ColorPt, 2>> two_colors;
    // A stencil of its black pixels, which are painted in one colour, in place of an image.
    bool is_stencil = false;
    // Only what is white in this bitmap of the same size is painted. Grays are half clear.
    std::optional<DIB> mask;
  };

  // The data size is that of the picture.
  DIBImages(SDF::SDFDoc& doc, std::size_t data_size) : m_doc(doc), m_bytes_left(1'000'000'000 + data_size) {}

  // An image file is always taken as a whole.
  Image Create(const DIB& dib, const PixelRect& part, const Options& options);

private:
  using Digest = std::array<std::uint8_t, 16>;

  void TakeBytes(const DIB& dib);
  Image CreateStencil(const DIB& dib, const PixelRect& part, bool paints_white);
  Image CreateSoftMask(const DIB& dib, const PixelRect& part);
  Image CreateIndexed(const DIB& dib, const PixelRect& part, const Options& options);
  Image CreateRGB(const DIB& dib, const PixelRect& part, const Options& options);

  SDF::SDFDoc& m_doc;
  std::uint64_t m_bytes_left;
  std::map<Digest, Image> m_images;
};

}  // namespace flx::PDF::EMF
