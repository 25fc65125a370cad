/*
 * Tests what holds for colour spaces whatever their type: reading type and component count from a
 * bare object, refusing objects that are no colour space, and sharing one implementation between
 * handles. Most cases parse a few objects with SmallDoc, wrap one in a ColorSpace handle and check
 * the answer or the exception. One test lets several threads convert while bases and the global
 * colour engine change underneath them. Pattern spaces come last, since they have a base but
 * convert no colours.
 */
#include "PDF/Color/ColorSpace.h"

#include <gtest/gtest.h>

#include <thread>

#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Common/MessageOf.h"
#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Color/Conversions.h"
#include "PDF/Function/Function.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Color::ColorSpaceImpl;

TEST(ColorSpace, TellsTypeAndComponentCountWithoutBuilding) {
  const struct {
    const char* text;
    ColorSpace::Type type;
    int components;
  } cases[] = {
      {"/DeviceGray", ColorSpace::e_device_gray, 1},
      {"/G", ColorSpace::e_device_gray, 1},
      {"/RGB", ColorSpace::e_device_rgb, 3},
      {"/CMYK", ColorSpace::e_device_cmyk, 4},
      {"[/DeviceRGB]", ColorSpace::e_device_rgb, 3},
      {"[/I /DeviceRGB 0 <000000>]", ColorSpace::e_indexed, 1},
      {"[/CalGray << >>]", ColorSpace::e_cal_gray, 1},
      {"[/CalRGB << >>]", ColorSpace::e_cal_rgb, 3},
      {"[/Lab << >>]", ColorSpace::e_lab, 3},
      {"[/ICCBased 3 0 R]", ColorSpace::e_icc, 3},
      {"[/Separation /Spot /DeviceGray 4 0 R]", ColorSpace::e_separation, 1},
      {"[/DeviceN [/A /B /C /D /E] /DeviceGray 4 0 R]", ColorSpace::e_device_n, 5},
      {"/Pattern", ColorSpace::e_pattern, 0},
      {"[/Pattern /DeviceCMYK]", ColorSpace::e_pattern, 4},
      {"/CalCMYK", ColorSpace::e_null, 0},
  };
  for (const auto& c : cases) {
    SmallDoc doc(c.text);
    // The /ICCBased case reads its count from this stream: 3.9 is cut to 3, not rounded to 4.
    doc.AddStream(3, "/N 3.9", "");
    // Both queries read the raw object, so cases with an empty dictionary or with the tint
    // function 4 0 R, which is never added, still get an answer.
    const SDF::Obj* const obj = doc.GetObj();
    EXPECT_EQ(ColorSpaceImpl::GetTypeOfObj(obj), c.type) << c.text;
    EXPECT_EQ(ColorSpaceImpl::GetComponentNum(c.type, obj), c.components) << c.text;
  }
  EXPECT_EQ(ColorSpaceImpl::GetTypeOfObj(nullptr), ColorSpace::e_null);
  // A profile stream without the enclosing array counts as ICC too, and its /N is read directly.
  SmallDoc profile;
  profile.AddStream(3, "/N 4", "");
  EXPECT_EQ(ColorSpaceImpl::GetTypeOfObj(profile.GetObj(3)), ColorSpace::e_icc);
  EXPECT_EQ(ColorSpaceImpl::GetComponentNum(ColorSpace::e_icc, profile.GetObj(3)), 4);
}

TEST(ColorSpace, RefusesWhatIsNone) {
  const struct {
    const char *text, *message;
  } cases[] = {
      {"/CalCMYK", "Unknown color space."},
      {"[/Pattern 2 0 R]", "Unknown color space."},
      {"[]", "Array::GetAt - Index is out of range"},
  };
  // The text becomes object 2, so [/Pattern 2 0 R] is its own base. It has to end in an exception,
  // not in endless recursion.
  for (const auto& c : cases) {
    SmallDoc doc(c.text);
    EXPECT_EQ(MessageOf([&] { ColorSpace space(doc.GetObj()); }), c.message) << c.text;
  }
  SmallDoc pattern("[/Pattern /Pattern]");
  EXPECT_EQ(MessageOf([&] { ColorSpaceImpl::GetComponentNum(ColorSpace::e_pattern, pattern.GetObj()); }),
            "Invalid base color space for the Pattern.");
  // A dictionary that would do as a function is still no colour space.
  SmallDoc dictionary("<< /FunctionType 2 /Domain [0 1] /N 1 >>");
  EXPECT_THROW(ColorSpace space(dictionary.GetObj()), Common::Exception);
}

TEST(ColorSpace, EmptyHandleNamesTheRefusedMethod) {
  const ColorSpace empty(nullptr);
  EXPECT_FALSE(empty);
  EXPECT_EQ(empty.GetSDFObj(), nullptr);
  // Caught by hand because the condition and the qualified function name are checked besides the
  // message. FAIL() keeps the test from passing when nothing is thrown.
  try {
    empty.GetType();
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "NULL ColorSpace");
    EXPECT_EQ(e.GetCondition(), "mp_impl");
    EXPECT_EQ(e.GetFunction(), "flx::PDF::ColorSpace::GetType");
  }
}

TEST(ColorSpace, HandlesOfOneObjectShareTheColorSpace) {
  SmallDoc doc("[/Pattern /DeviceRGB]");
  const ColorSpace first(doc.GetObj()), second(doc.GetObj());
  // Equal pointers mean that the second handle found the implementation made for the first, so
  // state kept there is common to both.
  EXPECT_EQ(first.Get(), second.Get());
  EXPECT_EQ(first.GetSDFObj()->GetDirect(), doc.GetObj()->GetDirect());
  EXPECT_EQ(ColorSpace::CreateDeviceRGB().GetSDFObj(), nullptr);
}

TEST(ColorSpace, RefusesOperationsOfOtherTypes) {
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  EXPECT_EQ(MessageOf([&] { rgb.GetHighVal(); }),
            "GetHighVal() can't be applied to this type of color space.");
  EXPECT_EQ(MessageOf([&] { rgb.GetTintFunction(); }),
            "GetTintFunction() can't be applied to this type of color space.");
  // These getters report an empty result where the two above throw, so callers have to test what
  // they get.
  EXPECT_FALSE(rgb.GetBaseColorSpace());
  EXPECT_FALSE(rgb.GetAlternateColorSpace());
  EXPECT_EQ(rgb.GetCmykChannelMap(), nullptr);
}

// Profiles, channel maps and bases are made or exchanged while other threads convert.
TEST(ColorSpace, ThreadsShareOneColorSpace) {
  SmallDoc doc;
  doc.Add(2, "[/Indexed [/Lab << /WhitePoint [0.95 1 1.09] >>] 0 <8090A0>]");
  doc.Add(3, "[/CalRGB << /WhitePoint [0.95 1 1.09] >>]");
  doc.Add(4, "[/Separation /Cyan 3 0 R << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] /C1 [0 1 1] >>]");
  // Fetched once before the threads start, so that none of them makes the first call.
  doc.GetDoc();
  // Conversions start with an engine installed, until thread 0 takes it away at the end of its
  // first round.
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&doc, i] {
      for (int round = 0; round < 50; ++round) {
        const ColorSpace indexed(doc.GetObj(2)), rgb(doc.GetObj(3)), cyan(doc.GetObj(4));
        // Both bases have three components like the Lab one they replace, so either is accepted.
        // Which one a conversion meets depends on timing, hence only the size is checked: one
        // pixel gives 3 bytes.
        indexed.SetBaseColorSpace(i % 2 == 0 ? rgb : ColorSpace::CreateDeviceRGB());
        EXPECT_EQ(RowToRGB(indexed, {0}).size(), 3U);
        EXPECT_EQ(RowToCMYK(cyan, {0, 255}).size(), 8U);
        EXPECT_EQ(*cyan.GetCmykChannelMap(), 1);
        if (i == 0) CMS::CMSBase::Install(nullptr);
      }
    });
  }
  // The threads hold a reference to doc, so they must end before it goes out of scope.
  for (std::thread& thread : threads) thread.join();
}

TEST(Pattern, HasABaseButNoColors) {
  SmallDoc doc("[/Pattern /DeviceRGB]");
  const ColorSpace pattern(doc.GetObj());
  // The handle answers 0 even with a base, whereas the static GetComponentNum gives the base's
  // count, as for [/Pattern /DeviceCMYK] above.
  EXPECT_EQ(pattern.GetComponentNum(), 0);
  EXPECT_EQ(pattern.GetBaseColorSpace().GetType(), ColorSpace::e_device_rgb);
  EXPECT_FALSE(ColorSpace::CreatePattern().GetBaseColorSpace());
  // Conversion must leave the output alone; the preset values would reveal a write.
  ColorPt color(0.3, 0.4);
  pattern.Convert2RGB(ColorPt(1), color);
  EXPECT_EQ(color, ColorPt(0.3, 0.4));
  // One component replaces three here: a pattern has no table or function that the new base would
  // have to fit.
  pattern.SetBaseColorSpace(ColorSpace::CreateDeviceGray());
  EXPECT_EQ(pattern.GetBaseColorSpace().GetType(), ColorSpace::e_device_gray);
}

}  // namespace
}  // namespace flx::PDF
