/*
 * Compares the output of Image2DeviceN, which keeps the components of the image's own colour
 * space, with that of Image2CMYK, which brings the same kinds of image to four inks. Both read a
 * SmallImage to the end through Convert.
 */
#include "PDF/Image/Convert/Image2DeviceN.h"

#include <gtest/gtest.h>

#include "PDF/Image/Convert/Image2CMYK.h"
#include "PDF/Image/SmallImage.h"

namespace flx::PDF {
namespace {

constexpr std::string_view s_five_inks = "[/DeviceN [/A /B /C /D /E] /DeviceRGB 6 0 R]";

TEST(Image2DeviceN, DeliversTheComponentsOfTheImage) {
  // Palettes are replaced by the colours of their base space, and samples of fewer than 8 bits are
  // spread over the byte: 4-bit 1 becomes 17. A colour key adds an alpha byte, so gray 7 and 8
  // with key [7 7] give 0, 0 and 8, 255. The output ends with the data: 6 bytes, although 9 by 9
  // pixels are claimed.
  const struct {
    SmallImage image;
    ByteVector out;
  } cases[] = {
      {{"spot colour", 2, 1, 8, "[/Separation /Spot /DeviceRGB 5 0 R]", {1, 200}}, {1, 200}},
      {{"five inks", 1, 2, 8, s_five_inks, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {{"palette", 2, 1, 1, "[/Indexed /DeviceRGB 1 <010203 040506>]", {0x40}}, {1, 2, 3, 4, 5, 6}},
      {{"palette with mask", 2, 1, 8, "[/Indexed /DeviceRGB 1 <010203 040506>]", {0, 1}, "", "[1 1]"},
       {1, 2, 3, 255, 0, 0, 0, 0}},
      {{"mask", 2, 1, 1, "", {0x40}, "", "", true}, {0, 255}},
      {{"inverted mask", 2, 1, 1, "", {0x40}, "[1 0]", "", true}, {255, 0}},
      {{"4-bit gray", 2, 1, 4, "/DeviceGray", {0x1F}}, {17, 255}},
      {{"gray with mask", 2, 1, 8, "/DeviceGray", {7, 8}, "", "[7 7]"}, {0, 0, 8, 255}},
      {{"short", 9, 9, 8, "/DeviceRGB", {1, 2, 3, 4, 5, 6}}, {1, 2, 3, 4, 5, 6}},
  };
  for (const auto& c : cases) EXPECT_EQ(Convert<Image2DeviceN>(c.image), c.out) << c.image.name;
  // A pattern has no components to deliver, neither by itself nor as the base of a palette.
  for (const std::string_view space : {"/Pattern", "[/Indexed /Pattern 1 <>]"}) {
    EXPECT_EQ(ConvertError<Image2DeviceN>({"", 1, 1, 8, space, {0}}),
              "flx::PDF::Image2DeviceN::Init: Bad cs");
  }
}

TEST(Image2CMYK, ConvertsEveryKind) {
  // Black from RGB or gray becomes black ink alone, 0, 0, 0, 255.
  const struct {
    SmallImage image;
    ByteVector cmyk;
  } cases[] = {
      {{"CMYK", 1, 2, 8, "/DeviceCMYK", {1, 2, 3, 4, 5, 6, 7, 8}}, {1, 2, 3, 4, 5, 6, 7, 8}},
      {{"RGB", 2, 1, 8, "/DeviceRGB", {255, 255, 255, 0, 0, 0}}, {0, 0, 0, 0, 0, 0, 0, 255}},
      {{"gray", 2, 1, 1, "/DeviceGray", {0x40}}, {0, 0, 0, 255, 0, 0, 0, 0}},
      {{"palette", 2, 1, 8, "[/Indexed /DeviceCMYK 1 <01020304 05060708>]", {1, 0}},
       {5, 6, 7, 8, 1, 2, 3, 4}},
  };
  for (const auto& c : cases) EXPECT_EQ(Convert<Image2CMYK>(c.image), c.cmyk) << c.image.name;
  EXPECT_EQ(ConvertError<Image2CMYK>({"", 1, 1, 8, "/DeviceRGB", {0, 0, 0}, "[0 1]"}),
            "flx::SDF::Array::GetAt: Array::GetAt - Index is out of range");
}

}  // namespace
}  // namespace flx::PDF
