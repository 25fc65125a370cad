/*
 * Tests Separation and DeviceN spaces, which send their inks through a tint function into an
 * alternate space and convert from there. MakeSeparation and MakeDeviceN build the documents, the
 * latter with a function domain that matches the number of inks. The tests also cover special ink
 * names, the maps between inks and CMYK channels, and functions or colours whose sizes do not
 * match the space.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Color/Conversions.h"
#include "PDF/Color/DeviceN.h"
#include "PDF/Function/Function.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

// Exponent 1 makes the tint linear from C0 to C1: tint 0.5 gives 0, 0.5, 0.25, 0.
constexpr const char* s_tint_to_cmyk =
    "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0 0] /C1 [0 1 0.5 0] >>";

SmallDoc MakeSeparation(const std::string& name) {
  // The name goes into the PDF source as it is, so the caller has to write a space as #20.
  return SmallDoc("[/Separation /" + name + " /DeviceCMYK " + s_tint_to_cmyk + "]");
}

TEST(Separation, ConvertsThroughTheAlternate) {
  SmallDoc doc = MakeSeparation("Spot");
  const ColorSpace spot(doc.GetObj());
  EXPECT_EQ(ToCMYK(spot, {0.5}), Numbers({0, 0.5, 0.25, 0}));
  EXPECT_EQ(ToRGB(spot, {0.5}), ToRGB(ColorSpace::CreateDeviceCMYK(), {0, 0.5, 0.25, 0}));
  EXPECT_EQ(ToGray(spot, {0}), 1);
  // Half yellow is 127.5 and is cut to 127.
  EXPECT_EQ(RowToCMYK(spot, {0, 255}), Bytes({0, 0, 0, 0, 0, 255, 127, 0}));
  EXPECT_EQ(RowToRGB(spot, {0}), Bytes({255, 255, 255}));
  EXPECT_EQ(spot.GetTintFunction().GetType(), Function::e_exponential);
  EXPECT_EQ(spot.GetAlternateColorSpace().GetType(), ColorSpace::e_device_cmyk);
  // The tint function yields four values, which an RGB alternate could not take, so the call
  // changes nothing.
  spot.SetAlternateColorSpace(ColorSpace::CreateDeviceRGB());
  EXPECT_EQ(spot.GetAlternateColorSpace().GetType(), ColorSpace::e_device_cmyk) << "another component count";
}

TEST(Separation, AllMarksEveryInk) {
  // The tint function is bypassed here; it would give magenta and yellow only. Instead each ink
  // gets the tint, and gray and RGB are 1 - 0.3 = 0.7.
  SmallDoc doc = MakeSeparation("All");
  const ColorSpace all(doc.GetObj());
  EXPECT_TRUE(all.IsAll());
  EXPECT_EQ(ToGray(all, {0.3}), 0.7);
  EXPECT_EQ(ToRGB(all, {0.3}), Numbers({0.7, 0.7, 0.7}));
  EXPECT_EQ(ToCMYK(all, {0.3}), Numbers({0.3, 0.3, 0.3, 0.3}));
  EXPECT_EQ(RowToRGB(all, {255}), Bytes({0, 0, 0}));
  EXPECT_EQ(RowToCMYK(all, {255}), Bytes({255, 255, 255, 255}));
}

TEST(Separation, TellsProcessColors) {
  SmallDoc magenta_doc = MakeSeparation("Magenta"), spot_doc = MakeSeparation("PANTONE#20185#20C");
  SmallDoc none_doc = MakeSeparation("None");
  const ColorSpace magenta(magenta_doc.GetObj()), spot(spot_doc.GetObj()), none(none_doc.GetObj());
  // The first map has an entry for each CMYK channel, the second an entry for each ink of the
  // space. Both are null for an ink that is no process colour.
  EXPECT_THAT(std::vector(magenta.GetCmykChannelMap(), magenta.GetCmykChannelMap() + 4),
              ElementsAre(0, 1, 0, 0));
  EXPECT_EQ(*magenta.GetChannelCmykMap(), 1);
  EXPECT_EQ(spot.GetCmykChannelMap(), nullptr);
  EXPECT_EQ(spot.GetChannelCmykMap(), nullptr);
  EXPECT_TRUE(none.IsNone());
  EXPECT_EQ(ToCMYK(none, {1}), Numbers({0, 1, 0.5, 0})) << "tinted like any ink";
}

// Builds a DeviceN space whose second ink alone is visible, as gray.
SmallDoc MakeDeviceN(const std::string& names, const std::string& program,
                     const std::string& attributes = "") {
  // Counts one input per slash, so names must contain no slash except the one that starts each
  // ink. An empty list gives an empty domain.
  std::string domain;
  for (const char c : names) {
    if (c == '/') domain += "0 1 ";
  }
  SmallDoc doc("[/DeviceN [" + names + "] /DeviceGray 3 0 R " + attributes + "]");
  doc.AddStream(3, "/FunctionType 4 /Range [0 1] /Domain [" + domain + "]", program);
  return doc;
}

TEST(DeviceN, ConvertsThroughTheAlternate) {
  // The program drops Cyan, swaps and drops Black, and returns 1 - Spot: 0.25 gives 0.75.
  SmallDoc doc = MakeDeviceN("/Black /Spot /Cyan", "{ pop exch pop 1 exch sub }");
  const ColorSpace space(doc.GetObj());
  EXPECT_EQ(space.GetComponentNum(), 3);
  EXPECT_EQ(ToGray(space, {0.9, 0.25, 0.9}), 0.75);
  // The first two pixels differ only in an ink that the function drops, so both are white. The
  // tenth byte is an unfinished pixel.
  EXPECT_EQ(RowToRGB(space, {9, 0, 9, 8, 0, 9, 9, 255, 9, 9}),
            Bytes({255, 255, 255, 255, 255, 255, 0, 0, 0}));
  EXPECT_EQ(RowToCMYK(space, {9, 255, 9}), Bytes({0, 0, 0, 255}));
  // Indexed by CMYK channel and counted from 1, with 0 for no ink: Cyan is the third ink and Black
  // the first.
  const std::int32_t* const cmyk = space.GetCmykChannelMap();
  EXPECT_THAT(std::vector(cmyk, cmyk + 4), ElementsAre(3, 0, 0, 1));
  // Indexed by ink and counted from 0, with -1 for no channel: Black is channel 3, Spot has none
  // and Cyan is channel 0.
  const std::int32_t* const channels = space.GetChannelCmykMap();
  EXPECT_THAT(std::vector(channels, channels + 3), ElementsAre(3, -1, 0));
  // These two belong to Separation; a DeviceN space throws instead of answering false or empty.
  EXPECT_THROW(space.IsAll(), Common::Exception);
  EXPECT_THROW(space.GetTintFunction(), Common::Exception);
}

TEST(DeviceN, StartsWithFullInks) {
  SmallDoc doc = MakeDeviceN("/A /B /C /D /E", "{ pop pop pop pop }");
  // Starts without a size, so InitColor has to make room for five components.
  ColorPt color;
  ColorSpace(doc.GetObj()).InitColor(color);
  EXPECT_EQ(GetComponents(color, 5), Numbers(5, 1.0));
}

TEST(DeviceN, TellsWhetherAllInksAreNone) {
  const struct {
    const char* names;
    bool is_none;
  } cases[] = {{"/None /None", true}, {"/None /Cyan", false}, {"", false}};
  // An empty list of inks must not count as all None, although no ink contradicts it.
  for (const auto& c : cases) {
    SmallDoc doc = MakeDeviceN(c.names, "{}");
    EXPECT_EQ(ColorSpace(doc.GetObj()).IsNone(), c.is_none) << c.names;
  }
}

TEST(DeviceN, ReadsItsAttributes) {
  SmallDoc doc = MakeDeviceN("/Orange", "{}",
                             "<< /Colorants << /Orange 5 >> /Process << /ColorSpace /DeviceGray "
                             "/Components [/Orange] >> >>");
  // Built as the implementation class itself, whose attribute queries are tested here without a
  // ColorSpace handle.
  const Color::DeviceN space(doc.GetObj());
  EXPECT_TRUE(space.GetColorantsDict());
  EXPECT_TRUE(space.IsProcessColorant("Orange"));
  // Black is a process colorant although /Components does not list it.
  EXPECT_TRUE(space.IsProcessColorant("Black"));
  EXPECT_FALSE(space.IsProcessColorant("Green"));
  // /Process has no /ColorSpace here, so its /Components are not used and Orange is no process
  // colorant.
  SmallDoc incomplete_doc = MakeDeviceN("/Orange", "{}", "<< /Process << /Components [/Orange] >> >>");
  const Color::DeviceN incomplete(incomplete_doc.GetObj());
  EXPECT_FALSE(incomplete.GetColorantsDict());
  EXPECT_FALSE(incomplete.IsProcessColorant("Orange"));
}

std::string Repeat(int count, const std::string& text) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

TEST(DeviceNHostile, LimitsTheInks) {
  // 32 inks are the limit. They all have the same name, which is accepted.
  SmallDoc doc = MakeDeviceN(Repeat(32, "/Ink "), "{}"), too_many = MakeDeviceN(Repeat(33, "/Ink "), "{}");
  EXPECT_EQ(ColorSpace(doc.GetObj()).GetComponentNum(), 32);
  try {
    ColorSpace space(too_many.GetObj());
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Corrupt DeviceN ColorSpace - too many channels");
  }
}

// The function's counts are none of the colour spaces'.
TEST(DeviceNHostile, TintFunctionOfAnotherSize) {
  const struct {
    const char *name, *domain, *range;
  } cases[] = {
      {"more inputs", "0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1", "0 1"},
      {"more outputs", "0 1", "0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1"},
      {"no outputs", "0 1", ""},
  };
  for (const auto& c : cases) {
    for (const char* const space :
         {"[/Separation /Spot /DeviceCMYK 3 0 R]", "[/DeviceN [/A /B] /DeviceGray 3 0 R]"}) {
      SmallDoc doc(space);
      doc.AddStream(3, std::string("/FunctionType 4 /Domain [") + c.domain + "] /Range [" + c.range + "]",
                    "{ }");
      const ColorSpace color_space(doc.GetObj());
      // The results are not compared; the conversions only have to finish. Eight inputs or outputs
      // exceed what either space supplies or takes, so buffers sized by the space alone would be
      // too small.
      RowToRGB(color_space, Bytes(200, 99));
      ToCMYK(color_space, {0.5, 0.5});
    }
  }
}

TEST(DeviceNHostile, MissingComponentsAreZero) {
  // The tint is that of the last ink.
  SmallDoc doc = MakeDeviceN("/A /B /C /D /E /F", "{ 6 1 roll pop pop pop pop pop }");
  ColorPt gray;
  // The colour has four components but the space has six inks. The roll brings F to the bottom and
  // the pops leave it alone, so the result shows that a missing component is read as 0.
  ColorSpace(doc.GetObj()).Convert2Gray(ColorPt(1, 1, 1, 1), gray);
  EXPECT_EQ(gray[0], 0);
}

}  // namespace
}  // namespace flx::PDF
