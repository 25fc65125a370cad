/*
 * Converts tiny images with and without a colour key to RGBA and CMYKA and compares the bytes that
 * come out. A SmallImage holds the samples and the image entries, among them /Decode and then the
 * key as its last strings; Convert reads the converter to its end, and ConvertError returns the
 * failure as text.
 */
#include <gtest/gtest.h>

#include "CMS/CMSBase.h"
#include "PDF/Image/Convert/Image2CMYKA.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/Image/SmallImage.h"

namespace flx::PDF {
namespace {

constexpr std::string_view s_palette = "[/Indexed /DeviceRGB 3 <010203 040506 070809 0A0B0C>]";

TEST(Image2RGBA, MakesColorsTransparent) {
  // The key is compared with the stored samples, before /Decode: 1, 2, 3 match [1 1 2 2 3 3]
  // although they come out as 254, 253, 252. Both ends belong to a range, so gray 10 and 20 are
  // transparent, and one component outside, like 249, keeps a pixel opaque. A key with too few
  // numbers is ignored, a palette index past the end means the last entry, and a pixel cut off by
  // the end of the data is dropped.
  const struct {
    SmallImage image;
    ByteVector rgba;
    // With the colour of transparent pixels set to 0.
    ByteVector zeroed;
  } cases[] = {
      {{"no mask", 1, 1, 8, "/DeviceRGB", {1, 2, 3}}, {1, 2, 3, 255}, {1, 2, 3, 255}},
      {{"RGB", 2, 1, 8, "/DeviceRGB", {250, 255, 252, 249, 255, 255}, "", "[250 255 250 255 250 255]"},
       {250, 255, 252, 0, 249, 255, 255, 255},
       {0, 0, 0, 0, 249, 255, 255, 255}},
      {{"short mask", 1, 1, 8, "/DeviceRGB", {0, 0, 0}, "", "[0 0 0 0]"}, {0, 0, 0, 255}, {0, 0, 0, 255}},
      {{"gray", 4, 1, 8, "/DeviceGray", {9, 10, 20, 21}, "", "[10 20]"},
       {9, 9, 9, 255, 10, 10, 10, 0, 20, 20, 20, 0, 21, 21, 21, 255},
       {9, 9, 9, 255, 0, 0, 0, 0, 0, 0, 0, 0, 21, 21, 21, 255}},
      {{"palette", 3, 1, 8, s_palette, {1, 0, 77}, "", "[1 1]"},
       {4, 5, 6, 0, 1, 2, 3, 255, 10, 11, 12, 255},
       {0, 0, 0, 0, 1, 2, 3, 255, 10, 11, 12, 255}},
      {{"inverted", 1, 1, 8, "/DeviceRGB", {1, 2, 3}, "[1 0 1 0 1 0]", "[1 1 2 2 3 3]"},
       {254, 253, 252, 0},
       {0, 0, 0, 0}},
      {{"4-bit RGB", 1, 1, 4, "/DeviceRGB", {0x12, 0x30}, "", "[1 1 2 2 3 3]"},
       {17, 34, 51, 0},
       {0, 0, 0, 0}},
      {{"16-bit RGB", 1, 1, 16, "/DeviceRGB", {1, 0, 2, 0, 3, 0}, "", "[256 256 512 512 768 768]"},
       {1, 2, 3, 0},
       {0, 0, 0, 0}},
      {{"cut", 2, 1, 8, "/DeviceRGB", {1, 2, 3, 4}}, {1, 2, 3, 255}, {1, 2, 3, 255}},
  };
  const auto swapped = [](ByteVector pixels) {
    for (std::size_t i = 0; i < pixels.size(); i += 4) std::swap(pixels[i], pixels[i + 2]);
    return pixels;
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Convert<Image2RGBA>(c.image), c.rgba) << c.image.name;
    // The second argument clears the colour of transparent pixels; the third, below, puts blue
    // first.
    EXPECT_EQ(Convert<Image2RGBA>(c.image, true), c.zeroed) << c.image.name;
    EXPECT_EQ(Convert<Image2RGBA>(c.image, false, true), swapped(c.rgba)) << c.image.name;
  }
}

TEST(Image2RGBA, ConvertsOtherColors) {
  EXPECT_EQ(Convert<Image2RGBA>({"", 2, 1, 8, "/DeviceCMYK", {0, 0, 0, 0, 255, 255, 255, 255}}),
            (ByteVector{255, 255, 255, 255, 0, 0, 0, 255}));
  // Lab green has a negative a.
  const std::string_view lab = "[/Lab << /WhitePoint [0.9505 1 1.089] /Range [-100 100 -100 100] >>]";
  // The middle byte, 0, stands for a = -100, while 128 puts b close to 0.
  const ByteVector green = Convert<Image2RGBA>({"", 1, 1, 8, lab, {128, 0, 128}});
  EXPECT_LT(green[0], green[1]);
}

TEST(Image2CMYKA, MakesColorsTransparent) {
  // A CMYK pixel inside the key loses its colour as well, while one converted from another space
  // keeps it: black stays 255, 255, 255, 255 with alpha 0.
  const struct {
    SmallImage image;
    ByteVector cmyka;
  } cases[] = {
      {{"copied", 2, 1, 8, "/DeviceCMYK", {0, 0, 0, 0, 1, 2, 3, 4}, "", "[0 0 0 0 0 0 0 0]"},
       {0, 0, 0, 0, 0, 1, 2, 3, 4, 255}},
      {{"copied with colour", 1, 1, 8, "/DeviceCMYK", {1, 2, 3, 4}, "", "[0 9 0 9 0 9 0 9]"},
       {0, 0, 0, 0, 0}},
      {{"converted", 2, 1, 8, "/DeviceRGB", {0, 0, 0, 255, 255, 255}, "", "[0 0 0 0 0 0]"},
       {255, 255, 255, 255, 0, 0, 0, 0, 0, 255}},
      {{"table", 2, 1, 1, "/DeviceGray", {0x40}, "", "[0 0]"}, {255, 255, 255, 255, 0, 0, 0, 0, 0, 255}},
  };
  for (const auto& c : cases) EXPECT_EQ(Convert<Image2CMYKA>(c.image), c.cmyka) << c.image.name;
}

TEST(AlphaConverterHostile, ReportsBadImages) {
  EXPECT_EQ(ConvertError<Image2RGBA>({"", 1, 1, 8, "/Pattern", {0}}), "flx::PDF::Image2RGBA::Init: Bad cs");
  EXPECT_EQ(ConvertError<Image2CMYKA>({"", 1, 1, 8, s_palette, {0}, "[0 300]"}),
            "flx::PDF::Image2CMYKA::Init: Invalid image decode array");
  EXPECT_EQ(ConvertError<Image2RGBA>({"", 1, 1, 8, "/DeviceRGB", {0, 0, 0}, "[0 1]"}),
            "flx::SDF::Array::GetAt: Array::GetAt - Index is out of range");
  // Samples of 0 bits yield no pixels, so the output is empty and nothing is thrown.
  EXPECT_EQ(Convert<Image2RGBA>({"", 1, 1, 0, "/DeviceRGB", {1}, "", "[0 1 0 1 0 1]"}), ByteVector());
}

}  // namespace
}  // namespace flx::PDF
