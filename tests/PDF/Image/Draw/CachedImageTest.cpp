/*
 * Checks what a CachedImage records about an image, how it lays out and chooses its reduced
 * levels, and how its pixels are converted. ImageDoc supplies images from PDF syntax where flags,
 * formats and converters matter, while MakeRecord fills in the sizes by hand for the arithmetic on
 * levels. A level n is the image halved n times with sizes rounded up, and m_first_level to
 * m_last_level are the ones stored. The last tests cover locking, sample sizes and the rows per
 * slice.
 */
#include "PDF/Image/Draw/CachedImage.h"

#include <gtest/gtest.h>

#include "PDF/Image/Draw/SliceRows.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/SmallImage.h"

namespace flx::PDF {
namespace {

using Range = CachedImage::LevelRange;

// A document with an image as object 2 and what its entries may refer to: 3 is a stencil mask, 4 a
// soft mask, and 5 and 6 turn one or three tints into RGB.
class ImageDoc {
public:
  // With /Width 4 and /Height 2 unless the entries say otherwise.
  explicit ImageDoc(std::string entries, std::string_view data = "") {
    // Looks for /Width alone, so entries that give a width must give the height as well.
    if (entries.find("/Width") == std::string::npos) entries += " /Width 4 /Height 2";
    m_doc.AddStream(2, "/Subtype /Image " + entries, data);
    m_doc.AddStream(3, "/Subtype /Image /Width 8 /Height 1 /ImageMask true", "\x55");
    m_doc.AddStream(4, "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                    "\1\2");
    m_doc.AddStream(5, "/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", "{dup dup}");
    m_doc.AddStream(6, "/FunctionType 4 /Domain [0 1 0 1 0 1] /Range [0 1 0 1 0 1]", "{}");
  }
  Image GetImage() { return Image(m_doc.GetObj()); }

private:
  SmallDoc m_doc;
};

TEST(CachedImage, DescribesImages) {
  using C = CachedImage;
  // Three output components lead to BGR and four to CMYK; one is unsupported for RGB and gets no
  // converter. A colour key adds an alpha channel, and for 1-bit gray it also drops e_one_bit,
  // since the pixels become BGRA. A soft mask takes precedence over /Mask. With keep_spots the
  // channels are the inks of the image, while the same spot colour without it becomes CMYK.
  const struct {
    const char* entries;
    std::uint32_t out_comp_num;
    bool keep_spots;
    std::uint32_t flags, channels;
    int format;
  } cases[] = {
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8", 3, false, 0, 3, C::e_bgr},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8", 4, false, 0, 4, C::e_cmyk},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8", 1, false, 0, 1, C::e_unsupported},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask [0 0 0 0 0 0]", 3, false, C::e_color_key, 4,
       C::e_bgra},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask [0 0 0 0 0 0]", 4, false, C::e_color_key, 5,
       C::e_cmyka},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1 /Interpolate true", 3, false,
       C::e_gray | C::e_one_bit | C::e_interpolate, 1, C::e_one_channel},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1 /Mask [0 0]", 3, false, C::e_gray | C::e_color_key, 4,
       C::e_bgra},
      {"/ColorSpace [/Indexed /DeviceGray 1 <00FF>] /BitsPerComponent 1", 3, false,
       C::e_gray | C::e_one_bit | C::e_indexed, 1, C::e_one_channel},
      {"/ImageMask true", 3, false, C::e_one_bit | C::e_image_mask, 1, C::e_one_channel},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask 3 0 R", 3, false, C::e_has_mask, 3, C::e_bgr},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8 /SMask 4 0 R /Mask 3 0 R", 3, false, C::e_has_soft_mask, 3,
       C::e_bgr},
      {"/ColorSpace [/Separation /Spot /DeviceRGB 5 0 R] /BitsPerComponent 8", 4, true, C::e_keep_spots, 1,
       C::e_spots},
      {"/ColorSpace [/Separation /Spot /DeviceRGB 5 0 R] /BitsPerComponent 8", 4, false, 0, 4, C::e_cmyk},
      {"/ColorSpace [/Separation /None /DeviceRGB 5 0 R] /BitsPerComponent 8", 3, false, C::e_paints_nothing,
       3, C::e_bgr},
      {"/ColorSpace [/DeviceN [/A /B /C] /DeviceRGB 6 0 R] /BitsPerComponent 8", 4, true, C::e_keep_spots, 3,
       C::e_spots},
      {"/ColorSpace [/DeviceN [/A /B /C] /DeviceRGB 6 0 R] /BitsPerComponent 8 /Mask [0 0 0 0 0 0]", 4, true,
       C::e_keep_spots | C::e_color_key, 4, C::e_spots_alpha},
  };
  for (const auto& c : cases) {
    ImageDoc doc(c.entries);
    const CachedImage image(doc.GetImage(), c.out_comp_num, false, c.keep_spots);
    EXPECT_EQ(image.m_flags, c.flags) << c.entries;
    EXPECT_EQ(image.m_channels, c.channels) << c.entries;
    EXPECT_EQ(image.GetPixelFormat(), c.format) << c.entries;
    EXPECT_EQ(image.m_width, 4U);
    EXPECT_EQ(image.m_height, 2U);
    EXPECT_EQ(image.CreateConverter(nullptr) == nullptr, c.format == C::e_unsupported) << c.entries;
  }
}

TEST(CachedImage, DescribesMasks) {
  ImageDoc with_soft_mask("/ColorSpace /DeviceRGB /BitsPerComponent 8 /SMask 4 0 R");
  // The third argument asks for the mask of the image, so the size and the data are those of
  // object 4.
  const CachedImage soft_mask(with_soft_mask.GetImage(), 3, true);
  EXPECT_EQ(soft_mask.m_flags, CachedImage::e_gray | CachedImage::e_soft_mask);
  EXPECT_EQ(soft_mask.m_width, 2U);
  EXPECT_EQ(Filters::ReadAll(*soft_mask.m_data), (ByteVector{1, 2}));

  ImageDoc with_mask("/ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask 3 0 R");
  CachedImage mask(with_mask.GetImage(), 3, true);
  EXPECT_EQ(mask.m_flags, CachedImage::e_one_bit | CachedImage::e_image_mask);
  mask.ReopenImageData();
  // The converter gets data of its own, which leaves m_data2 unread for the check below.
  const auto rows = mask.CreateConverter(Image(mask.m_image_obj).GetImageData());
  EXPECT_EQ(Filters::ReadAll(*rows), (ByteVector{0, 255, 0, 255, 0, 255, 0, 255}));
  EXPECT_EQ(Filters::ReadAll(*mask.m_data2), ByteVector{0x55});
  mask.ReleaseSources();
  EXPECT_FALSE(mask.m_cs || mask.m_data || mask.m_data2);

  ImageDoc without("/ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask [0 0 0 0 0 0]");
  // A colour key is no image, so there is no mask to describe.
  EXPECT_THROW(CachedImage(without.GetImage(), 3, true), Common::Exception);
}

TEST(CachedImage, ConvertsPixels) {
  ImageDoc doc("/Width 1 /Height 2 /ColorSpace /DeviceRGB /BitsPerComponent 8 /Mask [4 4 5 5 6 6]");
  // The key matches the second pixel. The formats with alpha clear it to four zeros, and those
  // without keep its colour.
  const CachedImage image(doc.GetImage(), 3);
  const ByteVector rgb = {1, 2, 3, 4, 5, 6};
  const struct {
    CachedImage::PixelFormat format;
    ByteVector pixels;
  } cases[] = {
      {CachedImage::e_rgb, rgb},
      {CachedImage::e_rgba, {1, 2, 3, 255, 0, 0, 0, 0}},
      {CachedImage::e_bgr, {3, 2, 1, 6, 5, 4}},
      {CachedImage::e_bgra, {3, 2, 1, 255, 0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    const auto converter = image.CreateConverter(c.format, Filters::Source(rgb));
    EXPECT_EQ(Filters::ReadAll(*converter), c.pixels) << c.format;
  }
}

// A record without a document or pixels, enough for the calculations of sizes and levels.
CachedImage MakeRecord(std::uint32_t width, std::uint32_t height, std::uint32_t channels,
                       std::uint32_t flags = 0) {
  CachedImage image;
  image.m_width = width;
  image.m_height = height;
  image.m_channels = image.m_comp_num = channels;
  image.m_raw_bits_per_comp = flags & CachedImage::e_one_bit ? 1 : 8;
  image.m_flags = flags;
  return image;
}

TEST(CachedImage, ChoosesMipLevels) {
  const Common::Matrix2D page(600, 0, 0, 600, 0, 0);
  const struct {
    std::uint32_t width, height, channels;
    Range levels;
  } cases[] = {
      // In the largest one, level 1 is beyond 100 MiB, and so are two slices for level 10.
      {2000, 20, 3, {0, 0}},     {1000, 1000, 3, {0, 5}}, {10, 10, 3, {0, 0}},
      {20000, 20000, 3, {2, 9}}, {0, 0, 3, {0, 0}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(MakeRecord(c.width, c.height, c.channels).ChooseMipLevels(page), c.levels) << c.width;
  // The largest images there can be end up within the budget too.
  const CachedImage huge = MakeRecord(0x7FFFFFFF, 0x7FFFFFFF, 5);
  const Range levels = huge.ChooseMipLevels(page);
  // The level sizes need arithmetic wider than 32 bits, as the full image has about 2 * 10^19
  // bytes.
  EXPECT_LE(huge.GetLevelSize(levels.first), 100U << 20);

  const CachedImage image = MakeRecord(1000, 1000, 3);
  // 1000 pixels on 250 units are a reduction by 4, thus level 2, with level 3 as its neighbour.
  // Enlarged images and a matrix of zeros start at level 0, and tiny ones stop at level 5, the
  // last that the page allows. At 20000 units level 0 would do for the last image, but the memory
  // budget raises it to 2.
  EXPECT_EQ(image.ChooseMipLevelsForMatrix({250, 0, 0, 250, 0, 0}), Range(2, 3));
  EXPECT_EQ(image.ChooseMipLevelsForMatrix({4000, 0, 0, 4000, 0, 0}), Range(0, 1));
  EXPECT_EQ(image.ChooseMipLevelsForMatrix({0, 0, 0, 0, 0, 0}), Range(0, 1));
  EXPECT_EQ(image.ChooseMipLevelsForMatrix({0.001, 0, 0, 0.001, 0, 0}), Range(5, 5));
  EXPECT_EQ(MakeRecord(20000, 20000, 3).ChooseMipLevelsForMatrix({20000, 0, 0, 20000, 0, 0}), Range(2, 2));
}

TEST(CachedImage, LaysOutLevels) {
  // Level 1 is 11 by 5 and level 2 is 6 by 3 pixels. Rows are padded to multiples of 16 bytes, so
  // 63, 33 and 18 become 64, 48 and 32.
  CachedImage image = MakeRecord(21, 9, 3);
  image.m_first_level = 1;
  image.m_last_level = 2;
  // Rows of 63, 33 and 18 bytes.
  EXPECT_EQ(image.GetLevelSize(0), 64U * 9);
  EXPECT_EQ(image.GetLevelSize(1), 48U * 5);
  EXPECT_EQ(image.GetLevelSize(1, 3), 48U * 2);
  EXPECT_EQ(image.GetMipLevelsSize(2, 4), 48U * 5 + 32U);
  EXPECT_EQ(image.GetTotalSize(), 48U * 5 + 32U * 3);

  ByteVector pixels(image.GetTotalSize());
  EXPECT_EQ(image.GetLevel(1, 0, 9, {}).data, nullptr);
  image.m_pixels = pixels.data();
  // The rows are given in those of the full image: 3 to 6.5 are 1.5 to 3.25 on level 1, widened to
  // the whole rows 1 to 3. Level 1 is stored first, so the data starts one stride of 48 into the
  // buffer.
  const CachedImage::LevelView view = image.GetLevel(1, 3, 6.5, {1, 0, 0, 1, 10, 20});
  EXPECT_EQ(view.first_row, 1U);
  EXPECT_EQ(view.row_count, 3U);
  EXPECT_EQ(view.width, 11U);
  EXPECT_EQ(view.level_height, 5U);
  EXPECT_EQ(view.stride, 48U);
  EXPECT_EQ(view.data, pixels.data() + 48);
  double x = 3, y = 1;
  // The matrix counts from the first row of the view: x is 3 * 2 + 10 = 16, and y is (1 + 1) * 2 +
  // 20 = 24.
  view.matrix.Map(x, y);
  EXPECT_EQ(x, 16);
  EXPECT_EQ(y, 24);
  // Level 0 isn't stored here, so the view has its measures but no data.
  EXPECT_EQ(image.GetLevel(0, 0, 9, {}).data, nullptr);
  EXPECT_EQ(image.GetLevel(0, 0, 9, {}).row_count, 9U);
  // Ranges beyond the image or with the end before the start are empty; 1e300 must be cut before
  // it becomes an integer.
  for (const auto& [first, end] : {std::pair(100.0, 200.0), {5.0, 2.0}, {-9.0, -3.0}, {1e300, 1e301}}) {
    EXPECT_EQ(image.GetLevel(1, first, end, {}).row_count, 0U);
    EXPECT_EQ(image.GetLevel(1, first, end, {}).data, nullptr);
  }

  // Level 0 packs 130 bits into 17 bytes, padded to 32. Reduced levels hold averages and need a
  // byte per pixel: 65, padded to 80.
  const CachedImage bits = MakeRecord(130, 4, 1, CachedImage::e_one_bit);
  EXPECT_EQ(bits.GetLevelSize(0), 32U * 4);
  EXPECT_EQ(bits.GetLevelSize(1), 80U * 2);
  EXPECT_EQ(bits.GetLevel(0, 0, 4, {}).depth, 1);
  EXPECT_EQ(bits.GetLevel(1, 0, 4, {}).depth, 8);
}

TEST(CachedImage, ExpandsBitsToGrayLevels) {
  const struct {
    const char* entries;
    int value_of_1, value_of_0;
  } cases[] = {
      {"/ImageMask true", 0, 255},
      {"/ImageMask true /Decode [1 0]", 255, 0},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1", 255, 0},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1 /Decode [0.2 2]", 255, 51},
      {"/ColorSpace [/Indexed /DeviceGray 1 <1122>] /BitsPerComponent 1", 0x22, 0x11},
      {"/ColorSpace [/Indexed /DeviceGray 1 <1122>] /BitsPerComponent 1 /Decode [900 -900]", 0x11, 0x22},
  };
  for (const auto& c : cases) {
    ImageDoc doc(c.entries);
    const auto table = CachedImage(doc.GetImage(), 3).GetMaskGrayLevels();
    ASSERT_EQ(table.Size(), 4096U);
    // The table has 16 bytes for each byte value, the eight gray levels twice over. Offset 0x810
    // is the entry of 0x81, whose first and last bits are 1. /Decode [0.2 2] gives 51 for 0 and is
    // cut to 255 for 1; [900 -900] is cut to the palette indices 1 and 0.
    const std::uint8_t* const entry = table.Data() + 0x810;
    for (int i = 0; i < 16; ++i)
      EXPECT_EQ(entry[i], i % 8 == 0 || i % 8 == 7 ? c.value_of_1 : c.value_of_0) << c.entries;
  }
}

TEST(CachedImage, MakesAPlaceholder) {
  CachedImageHandle handle = CachedImage::CreatePlaceholder(4);
  // The placeholder comes back locked, and the handle holds the lock until Unlock.
  EXPECT_FALSE(handle->m_mutex->try_lock());
  EXPECT_EQ(handle->m_flags, CachedImage::e_gray | CachedImage::e_complete);
  EXPECT_EQ(*handle->GetLevel(0, 0, 1, {}).data, 0);
  handle.Unlock();
  // The copy shares the mutex, so the lock that the second handle takes shows on it too.
  const CachedImage copy = *handle.Get();
  const CachedImageHandle borrowed(*handle.Get());
  EXPECT_FALSE(copy.m_mutex->try_lock());
}

TEST(CachedImage, MeasuresSamples) {
  // The larger of the two sample sides counts: 100 / 10 = 10 against 50 / 10 = 5. For the rotated
  // square both sides are 50 long, which gives 5 and 2.
  EXPECT_EQ(GetQuadSampleSize({{{0, 0}, {100, 0}, {100, 50}, {0, 50}}}, 10, 10), 10);
  EXPECT_DOUBLE_EQ(GetQuadSampleSize({{{0, 0}, {30, 40}, {-10, 70}, {-40, 30}}}, 10, 25), 5);
  double x = 10, y = 20;
  // Sample rows run downwards while the image's unit square has its origin at the bottom: column
  // 10 of 20 is 0.5 * 100 + 3 = 53, and row 20, the lower edge, is y = 4.
  GetImageSampleMatrix(20, 20, {100, 0, 0, 50, 3, 4}).Map(x, y);
  EXPECT_EQ(x, 53);
  EXPECT_EQ(y, 4);
}

TEST(SliceRows, FollowsTheSizeAndTheScale) {
  using parallel_pipeline::GetRowsPerSlice;
  const Common::Matrix2D page(1000, 0, 0, 1000, 0, 0), thumbnail(10, 0, 0, 10, 0, 0);
  EXPECT_EQ(GetRowsPerSlice(20000, 100, 0, 16384, page, 128), 100U);          // little more than a slice
  // 16384 bytes hold 16 rows of 1000 bytes each.
  EXPECT_EQ(GetRowsPerSlice(1000000, 1000, 2, 16384, page, 128), 16U);        // 62 slices of 16 rows
  EXPECT_EQ(GetRowsPerSlice(1000000, 1000, 2, 16384, thumbnail, 128), 256U);  // a pixel has 100 rows
  // An image without rows or bytes gets 0 instead of a division by zero.
  EXPECT_EQ(GetRowsPerSlice(0, 0, 2, 0, thumbnail, 128), 0U);
}

}  // namespace
}  // namespace flx::PDF
