/*
 * Builds small BMP files byte by byte and compares the decoded samples with pixels written out by
 * hand. A Bitmap describes both sides: MakeBMP turns its header values, colors and data into a
 * file, and the test checks the import against its pixels. The hostile tests use the same builder,
 * and separate damage that still gives a picture, with black where data is lacking, from damage
 * that must be refused.
 */
#include "Image/BMPImage.h"

#include <gtest/gtest.h>

#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

struct Bitmap {
  const char* name;
  int width, height;
  // Coding 0 is plain, 1 and 2 are runs of 8-bit and 4-bit pixels, 3 adds color masks and 6 adds
  // masks with alpha.
  std::uint32_t bits, compression;
  // Follows the header: masks or the palette, blue first.
  ByteVector colors;
  // Rows are filled up to 4 bytes and run from the bottom, or from the top if the height is
  // negative.
  ByteVector data;
  // Expected samples, top row first and red first. Tests that expect an error leave them out.
  ByteVector pixels{};
};

ByteVector MakeBMP(const Bitmap& bitmap, bool has_core_header = false) {
  ByteVector file = {'B', 'M'};
  // The old header has 12 bytes, with width and height in 2 bytes each and no coding.
  const std::uint32_t header_size = has_core_header ? 12 : 40;
  const auto offset = static_cast<std::uint32_t>(14 + header_size + bitmap.colors.size());
  AppendLittle(file, offset + static_cast<std::uint32_t>(bitmap.data.size()), 4);
  AppendLittle(file, 0, 4);
  AppendLittle(file, offset, 4);
  AppendLittle(file, header_size, 4);
  AppendLittle(file, static_cast<std::uint32_t>(bitmap.width), has_core_header ? 2 : 4);
  AppendLittle(file, static_cast<std::uint32_t>(bitmap.height), has_core_header ? 2 : 4);
  AppendLittle(file, 1, 2);
  AppendLittle(file, bitmap.bits, 2);
  if (!has_core_header) {
    AppendLittle(file, bitmap.compression, 4);
    // These zeros fill the header up to 40 bytes. They include the number of colors, so the file
    // does not say that its palette has just three entries.
    file.insert(file.end(), 20, 0);
  }
  file.insert(file.end(), bitmap.colors.begin(), bitmap.colors.end());
  file.insert(file.end(), bitmap.data.begin(), bitmap.data.end());
  return file;
}

const ByteVector s_palette = {3, 2, 1, 0, 6, 5, 4, 0, 9, 8, 7, 0};  // 1 2 3, 4 5 6, 7 8 9

// Little-endian masks for red, green, blue and alpha: red is 0x00FF0000, alpha 0xFF000000.
const ByteVector s_alpha_masks = {0, 0, 0xFF, 0, 0, 0xFF, 0, 0, 0xFF, 0, 0, 0, 0, 0, 0, 0xFF};

TEST(BMPImage, DecodesEveryKind) {
  // In the 5-5-5 case, 0x021F has green 16 and blue 31, and 16 * 255 / 31 gives 131. In the RLE8
  // case the pair 0, 0 ends the bottom row, then 0, 2, 1, 0 moves one pixel right, so the first
  // and last pixels of the top row stay black. Pixels that run over the right edge into the
  // padding are dropped.
  const Bitmap cases[] = {
      {"1 bit, from the bottom",
       3,
       2,
       1,
       0,
       s_palette,
       {0b10100000, 0, 0, 0, 0b01000000, 0, 0, 0},
       {1, 2, 3, 4, 5, 6, 1, 2, 3, 4, 5, 6, 1, 2, 3, 4, 5, 6}},
      {"4 bits, from the top",
       3,
       -2,
       4,
       0,
       s_palette,
       {0x01, 0x20, 0, 0, 0x21, 0, 0, 0},
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 7, 8, 9, 4, 5, 6, 1, 2, 3}},
      {"8 bits, one beyond the palette", 2, 1, 8, 0, s_palette, {2, 9, 0, 0}, {7, 8, 9, 0, 0, 0}},
      {"16 bits, 5-5-5", 2, 1, 16, 0, {}, {0x00, 0x7C, 0x1F, 0x02}, {255, 0, 0, 0, 131, 255}},
      {"16 bits, 5-6-5",
       2,
       1,
       16,
       3,
       {0, 0xF8, 0, 0, 0xE0, 7, 0, 0, 0x1F, 0, 0, 0},
       {0xE0, 0x07, 0x00, 0xF8},
       {0, 255, 0, 255, 0, 0}},
      {"24 bits", 1, 2, 24, 0, {}, {3, 2, 1, 0, 6, 5, 4, 0}, {4, 5, 6, 1, 2, 3}},
      {"32 bits", 2, 1, 32, 0, {}, {3, 2, 1, 99, 6, 5, 4, 0}, {1, 2, 3, 4, 5, 6}},
      {"32 bits with masks",
       1,
       1,
       32,
       3,
       {0, 0, 0, 0xFF, 0, 0, 0xFF, 0, 0, 0xFF, 0, 0},
       {99, 3, 2, 1},
       {1, 2, 3}},
      {"32 bits with an alpha",
       2,
       1,
       32,
       6,
       s_alpha_masks,
       {3, 2, 1, 99, 6, 5, 4, 0},
       {1, 2, 3, 99, 4, 5, 6, 0}},
      {"an alpha that the program left at 0", 1, 1, 32, 6, s_alpha_masks, {3, 2, 1, 0}, {1, 2, 3}},
      // Runs, a row by itself, a move, and pixels that nothing sets.
      {"RLE8", 4, 2, 8, 1, s_palette, {1, 0, 0, 3, 1, 2, 1, 0, 0, 0, 0, 2, 1, 0, 2, 2, 0, 1}, {0, 0, 0, 7, 8,
                                                                                               9, 7, 8, 9, 0,
                                                                                               0, 0, 1, 2, 3,
                                                                                               4, 5, 6, 7, 8,
                                                                                               9, 4, 5, 6}},
      {"a run over the padding", 1, 2, 8, 1, s_palette, {4, 1, 0, 0, 4, 2}, {7, 8, 9, 4, 5, 6}},
      {"pixels in the padding", 2, 1, 8, 1, s_palette, {0, 3, 1, 2, 0, 0, 1, 0}, {4, 5, 6, 7, 8, 9}},
      {"RLE4",
       4,
       1,
       4,
       2,
       s_palette,
       {1, 0x20, 0, 3, 0x01, 0x20, 0, 1},
       {7, 8, 9, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
  };
  for (const Bitmap& c : cases) {
    const auto image = Import(MakeBMP(c));
    EXPECT_EQ(image->GetImageType(), Image::e_bmp);
    EXPECT_EQ(image->m_width, static_cast<std::uint32_t>(c.width));
    EXPECT_EQ(image->m_height, static_cast<std::uint32_t>(std::abs(c.height)));
    EXPECT_EQ(Samples(*image), c.pixels) << c.name;
  }
  // A palette of the old kind has 3 bytes for each color, without the fourth.
  const Bitmap old = {"OS/2", 2, 1, 4, 0, {3, 2, 1, 6, 5, 4}, {0x10, 0, 0, 0}};
  EXPECT_EQ(Samples(*Import(MakeBMP(old, true))), (ByteVector{4, 5, 6, 1, 2, 3}));
}

TEST(BMPImageHostile, CutPicturesAreBlackWhereTheyEnd) {
  // A row takes 6 bytes and 2 of padding, so 12 of the 24 bytes are there. The bottom row is
  // complete, the middle one has one pixel, and the lone byte 1 after it does not make another.
  const Bitmap cut = {"", 2, 3, 24, 0, {}, {3, 2, 1, 6, 5, 4, 0, 0, 9, 8, 7, 1}};
  EXPECT_EQ(Samples(*Import(MakeBMP(cut))),
            (ByteVector{0, 0, 0, 0, 0, 0, 7, 8, 9, 0, 0, 0, 1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(Samples(*Import(MakeBMP({"", 2, 1, 8, 1, s_palette, {1, 1}}))), (ByteVector{4, 5, 6, 0, 0, 0}));
}

TEST(BMPImageHostile, DamagedFiles) {
  const ByteVector file = MakeBMP({"", 2, 1, 24, 0, {}, {3, 2, 1, 6, 5, 4, 0, 0}});
  // The headers take 54 bytes, so the longest cut keeps them whole and has no pixel data at all.
  // With fewer than 2 bytes the signature itself would be cut.
  for (std::ptrdiff_t size = 2; size <= 54; ++size)
    EXPECT_EQ(ImportError({file.begin(), file.begin() + size}), "BMP decoding failed!") << size;
  // The smallest height has no positive counterpart in an int. The last two cases leave the
  // picture by its rows, which is refused, unlike pixels that only run over the right edge.
  const Bitmap cases[] = {
      {"no width", 0, 1, 24, 0, {}, {0}},
      {"negative width", -1, 1, 24, 0, {}, {0}},
      {"no height", 1, 0, 24, 0, {}, {0}},
      {"smallest height", 1, std::numeric_limits<int>::min(), 24, 0, {}, {0}},
      {"huge", 0x7FFFFFFF, 0x7FFFFFFF, 1, 0, {}, {0}},
      {"far more pixels than data", 16000, 16000, 8, 1, {}, {0, 1}},
      {"unknown depth", 1, 1, 7, 0, {}, {0}},
      {"unknown coding", 1, 1, 8, 4, {}, {0}},
      {"a run past the picture", 2, 1, 8, 1, {}, {0, 0, 1, 0}},
      {"a move past the picture", 2, 1, 8, 1, {}, {0, 2, 0, 2}},
  };
  for (const Bitmap& c : cases) EXPECT_EQ(ImportError(MakeBMP(c)), "BMP decoding failed!") << c.name;
}

}  // namespace
}  // namespace flx::Img
