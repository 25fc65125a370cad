/*
 * Tests indexed spaces, which use a pixel as an index into a table of colours in a base space.
 * Single colours and rows are looked up separately and differ when the index lies beyond the
 * palette, so both are covered. The rest deals with tables in strings and streams, replacing the
 * base, and tables or bases that must be refused.
 */
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Color/Conversions.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

TEST(Indexed, LooksColorsUp) {
  // The highest index 1 means two entries of three bytes; the surplus AA is ignored.
  SmallDoc doc("[/Indexed /DeviceRGB 1 <FF0000 00FF00 AA>]");
  const ColorSpace indexed(doc.GetObj());
  EXPECT_EQ(indexed.GetHighVal(), 1);
  EXPECT_EQ(indexed.GetBaseCompNum(), 3);
  EXPECT_EQ(indexed.GetBaseColorSpace().GetType(), ColorSpace::e_device_rgb);
  EXPECT_EQ(indexed.GetLookupTable()[4], 255);
  // Indexes are rounded: 0.4 gives entry 0 and 0.5 gives entry 1.
  EXPECT_EQ(ToRGB(indexed, {0.4}), Numbers({1, 0, 0}));
  EXPECT_EQ(ToRGB(indexed, {0.5}), Numbers({0, 1, 0}));
  // 256.2 becomes 256, which wraps to entry 0 in eight bits. Index 2 does not wrap and lies beyond
  // the palette, so it gives zeros.
  EXPECT_EQ(ToRGB(indexed, {256.2}), Numbers({1, 0, 0}));
  EXPECT_EQ(ToRGB(indexed, {2}), Numbers({0, 0, 0}));
  EXPECT_EQ(ToGray(indexed, {0}), 0.299);
  ColorPt color(0.3);
  indexed.GetBaseColor(2, color);
  EXPECT_EQ(color, ColorPt(0.3)) << "beyond the palette";
}

TEST(Indexed, RowsRepeatThePreviousPixelBeyondThePalette) {
  SmallDoc doc("[/Indexed /DeviceRGB 1 <FF0000 00FF00>]");
  const ColorSpace indexed(doc.GetObj());
  // The first 9 has no pixel before it and gives zeros; the second repeats the red of entry 0.
  EXPECT_EQ(RowToRGB(indexed, {9, 0, 9, 1}), Bytes({0, 0, 0, 255, 0, 0, 255, 0, 0, 0, 255, 0}));
  // The start value is zero bytes in the output space, which in CMYK means no ink, not black.
  EXPECT_EQ(RowToCMYK(indexed, {9, 0}), Bytes({0, 0, 0, 0, 0, 255, 255, 0}));
}

TEST(Indexed, ScalesToTheRangesOfTheBase) {
  // Each byte is spread over its component's range: FF gives L 100, 00 gives the lower end -10,
  // and FF gives the upper end 51.
  SmallDoc doc("[/Indexed [/Lab << /WhitePoint [0.95 1 1.09] /Range [-10 10 0 51] >>] 0 <FF00FF>]");
  ColorPt color;
  ColorSpace(doc.GetObj()).GetBaseColor(0, color);
  EXPECT_EQ(GetComponents(color, 3), Numbers({100, -10, 51}));
}

TEST(Indexed, TableMayBeAStream) {
  SmallDoc doc("[/Indexed /DeviceRGB 1 3 0 R]");
  // Two entries need 6 bytes. A stream that is too short is filled up with zeros, whereas a string
  // that is too short is refused, as tested below.
  doc.AddStream(3, "", "\xff\xff\xff\xff\xff");
  EXPECT_EQ(ToRGB(ColorSpace(doc.GetObj()), {1}), Numbers({1, 1, 0})) << "one byte short";
}

TEST(Indexed, TakesOnlyABaseThatFits) {
  SmallDoc doc("[/Indexed /DeviceRGB 0 <FFFFFF>]");
  doc.Add(3, "[/CalRGB << /WhitePoint [0.95 1 1.09] >>]");
  const ColorSpace indexed(doc.GetObj());
  // Four components do not fit a table of three-byte entries, so the call has no effect and raises
  // no error.
  indexed.SetBaseColorSpace(ColorSpace::CreateDeviceCMYK());
  EXPECT_EQ(indexed.GetBaseColorSpace().GetType(), ColorSpace::e_device_rgb);
  indexed.SetBaseColorSpace(ColorSpace(doc.GetObj(3)));
  EXPECT_EQ(indexed.GetBaseColorSpace().GetType(), ColorSpace::e_cal_rgb);
}

TEST(IndexedHostile, RefusesWrongTables) {
  const struct {
    const char *space, *message;
  } cases[] = {
      {"[/Indexed /DeviceRGB 256 <00>]", "Indexed hival can be no greater than 255"},
      {"[/Indexed /DeviceRGB -99999999999 <00>]", "Indexed hival can't be negative"},
      {"[/Indexed /DeviceRGB 1 <0102030405>]", "Lookup table string too short for Indexed ColorSpace"},
      {"[/Indexed 2 0 R 1 <000000000000>]", "Unknown color space."},
      {"[/Indexed /DeviceRGB 1]", "Array::GetAt - Index is out of range"},
  };
  // The text is object 2, so the case with 2 0 R as base refers to itself.
  for (const auto& c : cases) {
    SmallDoc doc(c.space);
    try {
      ColorSpace indexed(doc.GetObj());
      ADD_FAILURE() << c.space;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message) << c.space;
    }
  }
  // 255 is the highest index allowed, and even an empty stream will do as its table.
  SmallDoc full("[/Indexed /DeviceGray 255 3 0 R]");
  full.AddStream(3, "", "");
  EXPECT_EQ(ColorSpace(full.GetObj()).GetHighVal(), 255);
}

// Colours beyond the palette still have as many components as the base reads.
TEST(IndexedHostile, BaseWithManyComponents) {
  // Six FF bytes make six inks of 1, and 6 / 6 gives white. Index 200 has no entry, so the base
  // must find six zeros, which give black.
  SmallDoc doc("[/Indexed [/DeviceN [/A /B /C /D /E /F] /DeviceGray 3 0 R] 0 <FFFFFFFFFFFF>]");
  doc.AddStream(3, "/FunctionType 4 /Domain [0 1 0 1 0 1 0 1 0 1 0 1] /Range [0 1]",
                "{ add add add add add 6 div }");
  const ColorSpace indexed(doc.GetObj());
  EXPECT_EQ(ToRGB(indexed, {0}), Numbers({1, 1, 1}));
  EXPECT_EQ(ToRGB(indexed, {200}), Numbers({0, 0, 0}));
}

}  // namespace
}  // namespace flx::PDF
