/*
 * Checks the conversion of WMF pictures to EMF by its outcome: whether data is recognised, which
 * colour some pixels have, and which text can be read back. The helpers build single records,
 * MakeWMF puts them behind a header, and DrawnMetafile draws the result. Objects have no names in
 * a WMF, so the order in which records create and delete them decides which slot a later Select
 * means.
 */
#include "EMF2PDF/WMF2EMF.h"

#include <gtest/gtest.h>

#include "EMF2PDF/DrawnMetafile.h"

namespace flx::PDF::EMF {
namespace {

constexpr int s_window_origin = 0x20B, s_window_extent = 0x20C, s_rectangle = 0x41B, s_select = 0x12D,
              s_delete = 0x1F0, s_create_pen = 0x2FA, s_create_brush = 0x2FC, s_create_font = 0x2FB,
              s_create_palette = 0xF7, s_text = 0x521, s_extended_text = 0xA32, s_arc_pie = 0x81A;

std::string Select(int slot) { return ShortRecord(s_select, {slot}); }
// The colour is split over two words, with red in the low byte of the first and blue in the
// second, so Brush(0xFF, 0) is red and Brush(0, 0) black.
std::string Brush(int red, int blue) { return ShortRecord(s_create_brush, {0, red, blue, 0}); }
// Coordinates come last one first.
std::string Box(int left, int top, int right, int bottom) {
  return ShortRecord(s_rectangle, {bottom, right, top, left});
}
// Style 5 is the pen that draws nothing. Without it the boxes would get outlines, which could
// colour pixels next to them.
const std::string s_no_pen = ShortRecord(s_create_pen, {5, 0, 0, 0, 0});

TEST(WMF, IsToldByItsHeader) {
  std::string other = MakeWMF("", false);
  // Without the leading box, byte 2 begins the size of the header, which is 9 words in a WMF. One
  // wrong byte there must be enough to refuse the data.
  other[2] = 8;
  const struct {
    std::string data;
    bool is_wmf;
  } cases[] = {
      {MakeWMF(""), true}, {MakeWMF("", false), true}, {other, false}, {"", false}, {MakeEMF(""), false}};
  for (const auto& c : cases)
    EXPECT_EQ(WMF2EMF({reinterpret_cast<const std::uint8_t*>(c.data.data()), c.data.size()}).IsWMF(),
              c.is_wmf);
}

TEST(WMF, LooksAsItsRecordsSay) {
  // The pen takes slot 0 and the brush slot 1, as the first free slot is used. Rows that create
  // more objects count on from there.
  const std::string areas = s_no_pen + Brush(0xFF, 0) + Select(0) + Select(1);
  const struct {
    const char* name;
    std::string data;
    // Pixels are those of a picture 40 wide and high. A window of 80 halves the box of 20, so x =
    // 5 is red and 15 is white. With neither header box nor window, the drawing's own bounds are
    // taken: 100 to 140 becomes 0 to 40. The upside-down window has its origin at y = 40 and a
    // height of -40, so y from 0 to 10 lands on rows 30 to 40.
    struct {
      int x, y;
      RGB color;
    } pixels[3];
  } cases[] = {
      {"box of the header",
       MakeWMF(areas + Box(0, 0, 20, 20)),
       {{10, 10, red}, {30, 10, white}, {10, 30, white}}},
      {"window in place of it",
       MakeWMF(ShortRecord(s_window_extent, {80, 80}) + areas + Box(0, 0, 20, 20), false),
       {{5, 5, red}, {15, 5, white}, {5, 15, white}}},
      {"neither",
       MakeWMF(areas + Box(100, 100, 120, 120) + Box(130, 130, 140, 140), false),
       {{10, 10, red}, {35, 35, red}, {35, 5, white}}},
      {"upside down",
       MakeWMF(ShortRecord(s_window_origin, {40, 0}) + ShortRecord(s_window_extent, {-40, 40}) + areas +
               Box(0, 0, 20, 10)),
       {{10, 35, red}, {10, 5, white}, {30, 35, white}}},
      // From the right end to the left one, over the top.
      {"slice in a mirrored window",
       MakeWMF(ShortRecord(s_window_origin, {40, 0}) + ShortRecord(s_window_extent, {-40, 40}) + areas +
               ShortRecord(s_arc_pie, {20, 0, 20, 40, 0, 40, 40, 0})),
       {{20, 10, red}, {20, 30, white}, {2, 2, white}}},
      // The palette takes slot 2, so the blue brush is in slot 3, and the next in the one that was freed.
      {"slots",
       MakeWMF(areas + ShortRecord(s_create_palette, {0x300, 1, 0, 0}) + Brush(0, 0xFF) + Select(3) +
               Box(0, 0, 20, 20) + ShortRecord(s_delete, {2}) + Brush(0, 0) + Select(2) +
               Box(20, 20, 40, 40)),
       {{10, 10, blue}, {30, 30, black}, {30, 10, white}}},
      {"nothing after a damaged record is lost",
       MakeWMF(areas + ShortRecord(0x324, {99, 1, 1}) + Box(0, 0, 20, 20)),
       {{10, 10, red}, {30, 10, white}, {10, 30, white}}},
  };
  for (const auto& c : cases) {
    DrawnMetafile drawing(c.data);
    for (const auto& pixel : c.pixels)
      EXPECT_EQ(drawing.At(pixel.x, pixel.y), pixel.color) << c.name << ' ' << pixel.x << ' ' << pixel.y;
  }
}

TEST(WMF, KeepsItsText) {
  const std::string font = ShortRecord(s_create_font, {-8, 0, 0, 0, 400, 0, 0, 0, 0}, "Arial") + Select(0);
  const struct {
    const char* name;
    // The plain text has 3 letters and a filling byte, since its position must begin on a whole
    // word; the count of 3 keeps that byte out of the text. Option 4 puts a rectangle between the
    // count and the letters.
    std::string records;
    const char* text;
  } cases[] = {
      {"plain, of odd length", ShortRecord(s_text, {3}, std::string("abc\0", 4) + Little({9, 1}, 2)),
       "abc\n"},
      {"with advances", ShortRecord(s_extended_text, {9, 1, 2, 0}, "ab" + Little({4, 4}, 2)), "ab\n"},
      {"without room for them", ShortRecord(s_extended_text, {9, 1, 2, 0}, "ab"), "ab\n"},
      {"with a rectangle", ShortRecord(s_extended_text, {9, 1, 2, 4, 0, 0, 40, 40}, "ab"), "ab\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(DrawnMetafile(MakeWMF(font + c.records)).GetText(), c.text) << c.name;
}

}  // namespace
}  // namespace flx::PDF::EMF
