/*
 * Converts images of many colour spaces and sample sizes to RGB and compares the bytes, with
 * Image2Gray checked against the same table. Most inputs are SmallImage records; one test goes
 * through real image objects of a document, once as ImageSource and once as Image. The hostile
 * tests separate images that are refused with an error from those that just end early.
 */
#include "PDF/Image/Convert/Image2RGB.h"

#include <gtest/gtest.h>

#include "PDF/Image/Image.h"
#include "PDF/Image/SmallImage.h"

namespace flx::PDF {
namespace {

constexpr std::string_view s_palette = "[/Indexed /DeviceRGB 3 <010203 040506 070809 0A0B0C>]";
constexpr std::string_view s_spot = "[/Separation /Spot /DeviceRGB 5 0 R]";

TEST(Image2RGB, ConvertsEveryKind) {
  // Each row starts on a new byte: 0xA0 and 0x40 are the rows 1 0 1 and 0 1 0, and the last four
  // bits of 0x3F are padding. 16-bit samples keep their high byte. Decoded values are cut: with [0
  // 2] gray 200 becomes 400, thus 255. For palettes /Decode yields the index, so with [15 0] the
  // samples F, E and 0 pick 0, 1 and 15, and 15 falls back to the last entry, 3. The spot tint 51
  // is 0.2, a fifth of the way from white to 127, 0, 0.
  const struct {
    SmallImage image;
    ByteVector rgb;
  } cases[] = {
      {{"1-bit gray", 3, 2, 1, "/DeviceGray", {0xA0, 0x40}},
       {255, 255, 255, 0, 0, 0, 255, 255, 255, 0, 0, 0, 255, 255, 255, 0, 0, 0}},
      {{"mask", 2, 1, 1, "", {0x40}, "", "", true}, {0, 0, 0, 255, 255, 255}},
      {{"inverted mask", 2, 1, 1, "", {0x40}, "[1 0]", "", true}, {255, 255, 255, 0, 0, 0}},
      {{"4-bit gray", 2, 1, 4, "/DeviceGray", {0x1F}}, {17, 17, 17, 255, 255, 255}},
      {{"8-bit gray", 2, 1, 8, "/DeviceGray", {7, 200}}, {7, 7, 7, 200, 200, 200}},
      {{"16-bit gray", 2, 1, 16, "/DeviceGray", {7, 99, 200, 99}}, {7, 7, 7, 200, 200, 200}},
      {{"gray, Decode [0 2]", 2, 1, 8, "/DeviceGray", {50, 200}, "[0 2]"}, {100, 100, 100, 255, 255, 255}},
      {{"RGB", 1, 2, 8, "/DeviceRGB", {1, 2, 3, 4, 5, 6}}, {1, 2, 3, 4, 5, 6}},
      {{"RGB, Decode [0 1]", 1, 1, 8, "/DeviceRGB", {1, 2, 3}, "[0 1 0 1 0 1]"}, {1, 2, 3}},
      {{"RGB, Decode [1 0]", 1, 1, 8, "/DeviceRGB", {1, 2, 3}, "[1 0 1 0 1 0]"}, {254, 253, 252}},
      {{"RGB, short Decode", 1, 1, 8, "/DeviceRGB", {1, 2, 0}, "[1 0]"}, {254, 255, 0}},
      {{"4-bit RGB", 1, 2, 4, "/DeviceRGB", {0x12, 0x3F, 0x45, 0x6F}}, {17, 34, 51, 68, 85, 102}},
      {{"white CMYK", 1, 1, 8, "/DeviceCMYK", {0, 0, 0, 0}}, {255, 255, 255}},
      {{"8-bit palette", 2, 2, 8, s_palette, {0, 3, 2, 200}}, {1, 2, 3, 10, 11, 12, 7, 8, 9, 10, 11, 12}},
      {{"palette, Decode [0 255]", 2, 1, 8, s_palette, {0, 1}, "[0 255]"}, {1, 2, 3, 4, 5, 6}},
      {{"4-bit palette, Decode [15 0]", 3, 1, 4, s_palette, {0xFE, 0x00}, "[15 0]"},
       {1, 2, 3, 4, 5, 6, 10, 11, 12}},
      {{"1-bit palette, Decode [1 2]", 2, 1, 1, s_palette, {0x40}, "[1 2]"}, {4, 5, 6, 7, 8, 9}},
      {{"spot colour", 3, 1, 8, s_spot, {0, 255, 51}}, {255, 255, 255, 127, 0, 0, 229, 204, 204}},
      {{"16-bit spot colour", 2, 1, 16, s_spot, {0, 9, 255, 9}}, {255, 255, 255, 127, 0, 0}},
      {{"no image data", 2, 1, 8, "/DeviceGray", {}}, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Convert<Image2RGB>(c.image), c.rgb) << c.image.name;
    ByteVector gray;
    // Image2Gray is expected to give the first of the three components, for coloured images too:
    // the palette colour 1, 2, 3 becomes 1.
    for (std::size_t i = 0; i < c.rgb.size(); i += 3) gray.push_back(c.rgb[i]);
    EXPECT_EQ(Convert<Image2Gray>(c.image), gray) << c.image.name;
  }
}

// Black and two colours of the same lightness. With /Decode the a and b of Lab must keep their sign.
TEST(Image2RGB, ConvertsLab) {
  const std::string_view lab = "[/Lab << /WhitePoint [0.9505 1 1.089] /Range [-100 100 -100 100] >>]";
  const ByteVector data = {0, 128, 128, 128, 0, 128, 128, 255, 128};
  const ByteVector plain = Convert<Image2RGB>({"", 3, 1, 8, lab, data});
  // This /Decode spells out the ranges that apply without one, so both results must agree up to
  // rounding. If the bytes for a and b lost their sign on the way, green and red would shift.
  const ByteVector decoded = Convert<Image2RGB>({"", 3, 1, 8, lab, data, "[0 100 -100 100 -100 100]"});
  ASSERT_EQ(decoded.size(), 9U);
  for (std::size_t i = 0; i < 9; ++i) EXPECT_NEAR(decoded[i], plain[i], 2) << i;
  EXPECT_LT(decoded[3], decoded[4]);  // green
  EXPECT_GT(decoded[6], decoded[7]);  // red
}

TEST(Image2RGB, DeliversLargeImagesWhole) {
  constexpr int width = 97, height = 101;
  for (const std::string_view space : {"/DeviceGray", "/DeviceRGB", "/DeviceCMYK"}) {
    const std::size_t components = space == "/DeviceGray" ? 1 : space == "/DeviceRGB" ? 3 : 4;
    // Sized for the full height, so the second conversion below has one row of samples left over.
    const ByteVector data(components * width * height, 0);
    EXPECT_EQ(Convert<Image2RGB>({"", width, height, 8, space, data}).size(), 3U * width * height);
    // What follows the image isn't part of it.
    EXPECT_EQ(Convert<Image2RGB>({"", width, height - 1, 8, space, data}).size(), 3U * width * (height - 1));
  }
}

TEST(Image2RGB, TakesImagesOfDocuments) {
  SmallDoc doc;
  doc.AddStream(
      2, "/Type /XObject /Subtype /Image /Width 2 /Height 1 /ColorSpace /DeviceRGB /BitsPerComponent 8",
      "abcdef");
  doc.AddStream(3, "/Type /XObject /Subtype /Image /Height 1 /ColorSpace /DeviceRGB /BitsPerComponent 8",
                "abcdef");
  const ByteVector expected = {'a', 'b', 'c', 'd', 'e', 'f'};
  Image2RGB from_object(ImageSource(doc.GetObj(2)));
  EXPECT_EQ(Filters::ReadAll(from_object), expected);
  Image2RGB from_image(Image(doc.GetObj(2)));
  EXPECT_EQ(Filters::ReadAll(from_image), expected);
  // ImageSource itself throws for the missing /Width, before there is a converter.
  try {
    ImageSource source(doc.GetObj(3));
    ADD_FAILURE();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "The dictionary does not contain required key: Width");
  }
}

TEST(Image2RGBHostile, ReportsBadImages) {
  // Palette indices from /Decode must fit a byte. An index that does but lies past the last entry,
  // such as 15 in the table above, is no error.
  const struct {
    SmallImage image;
    const char* error;
  } cases[] = {
      {{"no colour space", 1, 1, 8, "", {0}}, "flx::PDF::Image2RGB::Init: Bad cs"},
      {{"no components", 1, 1, 8, "/Pattern", {0}}, "flx::PDF::Image2RGB::Init: Bad cs"},
      {{"Decode beyond bytes", 1, 1, 8, s_palette, {0}, "[0 300]"},
       "flx::PDF::Image2RGB::Init: Invalid image decode array"},
      {{"negative Decode", 1, 1, 8, s_palette, {0}, "[-1 3]"},
       "flx::PDF::Image2RGB::Init: Invalid image decode array"},
  };
  for (const auto& c : cases) EXPECT_EQ(ConvertError<Image2RGB>(c.image), c.error) << c.image.name;
}

TEST(Image2RGBHostile, EndsWithTheData) {
  // None of these yields a whole pixel, or even a size to fill, so the output is empty and nothing
  // is thrown.
  const SmallImage empty[] = {
      {"0 bits", 1, 1, 0, "/DeviceGray", {1}},
      {"31 bits", 1, 1, 31, s_spot, {1}},
      {"3 bits", 1, 1, 3, s_palette, {1}},
      {"negative width", -1, 1, 8, "/DeviceRGB", {1, 2, 3}},
      {"no height", 1, 0, 8, "/DeviceRGB", {1, 2, 3}},
  };
  for (const SmallImage& image : empty) EXPECT_EQ(Convert<Image2RGB>(image), ByteVector()) << image.name;
  // A few samples of a picture that claims all the memory there is.
  const ByteVector rgb = Convert<Image2RGB>({"", 0x7FFFFFFF, 0x7FFFFFFF, 8, "/DeviceRGB", {9, 8, 7, 6}});
  // The size claimed comes to more than 10^19 bytes. The output may go past the four samples
  // given, with zeros to complete the second pixel, but has to stop within 4096 bytes.
  ASSERT_GE(rgb.size(), 6U);
  EXPECT_LE(rgb.size(), 4096U);
  EXPECT_EQ(ByteVector(rgb.begin(), rgb.begin() + 6), (ByteVector{9, 8, 7, 6, 0, 0}));
}

}  // namespace
}  // namespace flx::PDF
