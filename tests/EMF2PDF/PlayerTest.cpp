/*
 * Checks the conversion of metafiles by playing short sequences of records and looking at single
 * pixels of the drawn page. Small helpers each give the bytes of one or two records, which the
 * tests join with plus signs in the order of playing, since later records depend on the state that
 * earlier ones leave. ExpectPixels runs a table of such sequences and requires that no record was
 * skipped. The later tests turn to bad headers, EMF+ comments, damaged records and files that
 * would cost too much.
 */
#include <gmock/gmock.h>

#include <random>

#include "Common/MessageOf.h"
#include "EMF2PDF/DrawnMetafile.h"

namespace flx::PDF::EMF {
namespace {

using testing::HasSubstr;

// The high bit marks stock objects, which exist without being created and take no slot. As 64-bit
// numbers they stay positive, and Little writes their low four bytes.
constexpr std::int64_t s_null_brush = 0x80000005, s_null_pen = 0x80000008, s_black_brush = 0x80000004;
// Colours have red in the lowest byte. The other numbers are the raster operations for copying,
// AND, OR, and XOR with the brush.
constexpr std::int64_t s_red = 0x0000FF, s_blue = 0xFF0000, s_copy = 0x00CC0020, s_and = 0x008800C6,
                       s_paint = 0x00EE0086, s_pattern_invert = 0x005A0049;

std::string Select(std::int64_t object) { return Record(e_emr_selectobject, {object}); }
std::string Brush(std::int64_t index, std::int64_t color, int style = 0, int hatch = 0) {
  return Record(e_emr_createbrushindirect, {index, style, color, hatch});
}
std::string Pen(std::int64_t index, std::int64_t color, int width, int style = 0) {
  return Record(e_emr_createpen, {index, style, width, 0, color});
}
// Without an outline the right and bottom edges don't belong to the area: a box from 10 to 20
// colours the pixels 10 to 19.
std::string Box(int left, int top, int right, int bottom) {
  return Record(e_emr_rectangle, {left, top, right, bottom});
}
std::string Line(int x1, int y1, int x2, int y2) {
  return Record(e_emr_movetoex, {x1, y1}) + Record(e_emr_lineto, {x2, y2});
}
std::string Clip(int left, int top, int right, int bottom) {
  return Record(e_emr_intersectcliprect, {left, top, right, bottom});
}

struct Pixel {
  int x, y;
  RGB color;
};

struct DrawingCase {
  const char* name;
  std::string records;
  std::vector<Pixel> pixels;
};

// A skipped record fails the case even if its pixels happen to be right, so a record that isn't
// understood can't go unnoticed.
void ExpectPixels(const std::vector<DrawingCase>& cases) {
  for (const DrawingCase& c : cases) {
    DrawnMetafile drawing(MakeEMF(c.records));
    EXPECT_EQ(drawing.skipped_count, 0U) << c.name;
    for (const Pixel& pixel : c.pixels)
      EXPECT_EQ(drawing.At(pixel.x, pixel.y), pixel.color) << c.name << " at " << pixel.x << ' ' << pixel.y;
  }
}

// What most cases start with: areas are red, and have no outline.
const std::string s_red_areas = Brush(1, s_red) + Select(1) + Select(s_null_pen);

TEST(MetafileShapes, AreWhereTheRecordsSay) {
  const std::string pie_box = Little({0, 10, 40, 30});
  // The turned ellipse uses a matrix of floats given by their bits: x becomes 40 - y and y becomes
  // x, so the flat ellipse stands upright around 30,20. In the polygon cases both squares run in
  // the same direction. The alternating fill mode therefore leaves a hole, and the winding mode
  // fills it. In the region the two rectangles overlap at 15,15, which must stay filled.
  ExpectPixels({
      {"box",
       s_red_areas + Box(10, 5, 20, 15),
       {{9, 10, white}, {10, 5, red}, {19, 14, red}, {20, 15, white}}},
      {"ellipse",
       s_red_areas + Record(e_emr_ellipse, {0, 0, 40, 20}),
       {{20, 1, red}, {2, 2, white}, {20, 22, white}}},
      {"turned ellipse",
       s_red_areas + Record(e_emr_setworldtransform, {0, 0x3F800000, 0xBF800000, 0, 0x42200000, 0}) +
           Record(e_emr_ellipse, {0, 0, 40, 20}),
       {{30, 2, red}, {30, 38, red}, {5, 20, white}}},
      // From the upper right to the upper left, against the clock.
      {"slice of a flat pie",
       s_red_areas + Record(e_emr_pie, {0, 10, 40, 30, 40, 10, 0, 10}),
       {{20, 12, red}, {10, 13, red}, {3, 19, white}, {20, 25, white}}},
      {"slice the other way",
       s_red_areas + Record(e_emr_setarcdirection, {2}) + Record(e_emr_pie, {0, 10, 40, 30, 40, 10, 0, 10}),
       {{20, 12, white}, {20, 25, red}}},
      {"equal radials",
       s_red_areas + Record(e_emr_chord, {0, 0, 40, 40, 40, 20, 40, 20}),
       {{20, 20, red}, {5, 20, red}}},
      {"round corners",
       s_red_areas + Record(e_emr_roundrect, {0, 0, 40, 40, 20, 20}),
       {{1, 1, white}, {20, 1, red}, {38, 38, white}}},
      {"hole by the fill mode",
       s_red_areas + Record(e_emr_polypolygon16, {0, 0, 0, 0, 2, 8, 4, 4},
                            Little({0, 0, 40, 0, 40, 40, 0, 40, 10, 10, 30, 10, 30, 30, 10, 30}, 2)),
       {{5, 5, red}, {20, 20, white}}},
      {"no hole",
       s_red_areas + Record(e_emr_setpolyfillmode, {2}) +
           Record(e_emr_polypolygon16, {0, 0, 0, 0, 2, 8, 4, 4},
                  Little({0, 0, 40, 0, 40, 40, 0, 40, 10, 10, 30, 10, 30, 30, 10, 30}, 2)),
       {{5, 5, red}, {20, 20, red}}},
      {"path",
       s_red_areas + Record(e_emr_beginpath, {}) + Box(0, 0, 20, 20) + Line(20, 20, 40, 20) +
           Record(e_emr_lineto, {40, 40}) + Record(e_emr_closefigure, {}) + Record(e_emr_endpath, {}) +
           Record(e_emr_fillpath, {0, 0, 0, 0}),
       {{10, 10, red}, {35, 25, red}, {25, 35, white}}},
      {"region",
       s_red_areas +
           Record(e_emr_paintrgn, {0, 0, 0, 0, 64, 32, 1, 2, 32, 0, 0, 0, 0, 0, 0, 20, 20, 10, 10, 30, 30}),
       {{5, 5, red}, {15, 15, red}, {25, 25, red}, {25, 5, white}}},
  });
}

TEST(MetafilePens, AreAsWideAsTheyAreMappedButNeverTooThin) {
  // Mode 8 lets both axes scale freely, and 20 logical units on 40 device units double everything.
  // A line of width 4 at y = 10 then covers the rows from 16 to 24, although its pen was created
  // before the mapping was set.
  const std::string twice = Record(e_emr_setmapmode, {8}) + Record(e_emr_setwindowextex, {20, 20}) +
                            Record(e_emr_setviewportextex, {40, 40});
  // The deleted pen stays in use because it was selected before: the blue pen that takes over slot
  // 1 must not change the line.
  ExpectPixels({
      {"made before the mapping",
       Pen(1, s_red, 4) + Select(1) + twice + Line(0, 10, 20, 10),
       {{20, 17, red}, {20, 22, red}, {20, 14, white}}},
      {"selected, then deleted",
       Pen(1, s_red, 8) + Select(1) + Record(e_emr_deleteobject, {1}) + Pen(1, s_blue, 8) +
           Line(0, 20, 40, 20),
       {{20, 20, red}}},
      {"none",
       Select(s_null_pen) + Select(s_null_brush) + Box(5, 5, 35, 35),
       {{5, 5, white}, {20, 20, white}}},
      // Dashes of three widths, and gaps of one that round caps don't fill.
      {"wide dashes",
       Pen(1, s_red, 4, 1) + Select(1) + Line(4, 20, 40, 20),
       {{10, 20, red}, {20, 20, white}, {26, 20, red}}},
  });
  // A pixel of the device is a point here, of which three quarters are enough.
  EXPECT_THAT(DrawnMetafile(MakeEMF(Line(0, 20, 40, 20))).GetContent(), HasSubstr("0.75 w"));
}

// Most cases fill the whole picture after clipping, so any pixel that stays white was clipped
// away.
TEST(MetafileClips, HoldUntilTheyAreRestored) {
  const std::string all = Box(0, 0, 40, 40), save = Record(e_emr_savedc, {}),
                    restore = Record(e_emr_restoredc, {-1});
  // The region has a header of 32 bytes and one rectangle of 16, which makes the size of 48. Mode
  // 5 replaces the current clip, while Clip can only make it smaller.
  const auto region = [](int mode, std::initializer_list<std::int64_t> rect) {
    return Record(e_emr_extselectcliprgn, {48, mode, 32, 1, 1, 16, 0, 0, 0, 0}, Little(rect));
  };
  // Two clips that don't meet leave nothing to draw on until the saved state returns. A meta
  // region, in contrast, can't be widened again: the clip up to x = 20 was moved into it, so
  // replacing the clip by 10 to 40 leaves 10 to 20.
  ExpectPixels({
      {"rectangle",
       s_red_areas + Clip(10, 10, 20, 20) + all,
       {{9, 15, white}, {15, 15, red}, {25, 15, white}}},
      {"grows again",
       s_red_areas + Clip(0, 0, 9, 9) + save + region(5, {20, 20, 30, 30}) + all,
       {{5, 5, white}, {25, 25, red}}},
      {"empty, and restored",
       s_red_areas + save + Clip(0, 0, 9, 9) + Clip(20, 20, 30, 30) + all + restore + Box(5, 5, 10, 10),
       {{7, 7, red}, {25, 25, white}, {2, 2, white}}},
      {"hole",
       s_red_areas + Record(e_emr_excludecliprect, {10, 10, 30, 30}) + all,
       {{5, 5, red}, {20, 20, white}}},
      {"moved",
       s_red_areas + Clip(0, 0, 10, 10) + Record(e_emr_offsetcliprgn, {20, 0}) + all,
       {{5, 5, white}, {25, 5, red}, {25, 15, white}}},
      {"path",
       s_red_areas + Record(e_emr_beginpath, {}) + Record(e_emr_ellipse, {0, 0, 40, 40}) +
           Record(e_emr_endpath, {}) + Record(e_emr_selectclippath, {5}) + all,
       {{2, 2, white}, {20, 20, red}}},
      {"meta region",
       s_red_areas + Clip(0, 0, 20, 40) + Record(e_emr_setmetargn, {}) + region(5, {10, 0, 40, 40}) + all,
       {{5, 5, white}, {15, 5, red}, {25, 5, white}}},
  });
}

// In mode 2 y runs upwards, so a box down to -20 covers the rows 0 to 19. A unit is a tenth of a
// millimetre there, which is a pixel of this device. The scaled window shrinks from 40 by 40 to 20
// by 10 on a viewport of 40 by 40, so a box of 5 by 5 grows to 10 by 20.
TEST(MetafileMapping, TakesLogicalUnitsToTheFrame) {
  ExpectPixels({
      {"tenths of a millimetre, upwards",
       s_red_areas + Record(e_emr_setmapmode, {2}) + Box(0, 0, 10, -20),
       {{5, 15, red}, {15, 5, white}, {5, 25, white}}},
      {"the world stays",
       s_red_areas + Record(e_emr_setworldtransform, {0x3F800000, 0, 0, 0x3F800000, 0x41A00000, 0}) +
           Record(e_emr_setmapmode, {1}) + Box(0, 0, 10, 10),
       {{5, 5, white}, {25, 5, red}}},
      {"scaled window",
       s_red_areas + Record(e_emr_setmapmode, {8}) + Record(e_emr_setwindowextex, {40, 40}) +
           Record(e_emr_setviewportextex, {40, 40}) + Record(e_emr_scalewindowextex, {1, 2, 1, 4}) +
           Box(0, 0, 5, 5),
       {{9, 19, red}, {11, 5, white}}},
      {"an extent of 0",
       s_red_areas + Record(e_emr_setmapmode, {8}) + Record(e_emr_setwindowextex, {0, 0}) + Box(0, 0, 10, 10),
       {{5, 5, red}}},
  });
  // All that this picture draws lies above its frame: a record that turns the axis is missing.
  std::string picture = MakeEMF(s_red_areas + Record(e_emr_setmapmode, {8}) + Box(0, 0, 40, -10));
  // Bytes 8 to 23 are the bounds in the header. They now say that the drawing lies between y = -39
  // and 0, above the frame, and the converter is expected to flip the axis: rows -10 to 0 appear
  // as 0 to 10.
  picture.replace(8, 16, Little({0, -39, 39, 0}));
  DrawnMetafile drawing(picture);
  EXPECT_EQ(drawing.At(20, 5), red);
  EXPECT_EQ(drawing.At(20, 15), white);
}

// 2 by 2 pixels from the top: red and blue, then green and white.
std::string MakeBitmap() {
  // Rows are stored from the bottom, so the lower one comes first. Two pixels of three bytes are
  // padded to eight, and the explicit length keeps the zero bytes.
  return Little({40, 2, 2, 0x180001, 0, 16, 0, 0, 0, 0}) +
         std::string("\0\xFF\0\xFF\xFF\xFF\0\0\0\0\xFF\xFF\0\0\0\0", 16);
}

// Target and source are given as x, y, width and height. The info size covers the 40 bytes of the
// bitmap header and four for each colour of the palette, and the pixels start right after it. A
// wrong value makes the record point outside itself, which one of the tests below uses.
std::string Stretch(std::int64_t operation, std::initializer_list<std::int64_t> target,
                    std::initializer_list<std::int64_t> source, const std::string& bitmap,
                    int info_size = 40) {
  const std::vector<std::int64_t> t(target), s(source);
  return Record(e_emr_stretchdibits,
                {0, 0, 0, 0, t[0], t[1], s[0], s[1], s[2], s[3], 80, info_size, 80 + info_size,
                 static_cast<std::int64_t>(bitmap.size()) - info_size, 0, operation, t[2], t[3]},
                bitmap);
}

// Eight pixels a row, of which the left half is black.
std::string MakeMask() {
  // With one bit per pixel, 0x0F gives four pixels of the first colour, black, and four of the
  // second, white. Each row is padded to four bytes.
  std::string mask = Little({40, 8, 8, 0x10001, 0, 32, 0, 0, 0, 0, 0, 0xFFFFFF});
  for (int row = 0; row < 8; ++row) mask.append("\x0F\0\0\0", 4);
  return mask;
}

// The same in runs of 8 bits, with half clear pixels before the white ones.
std::string MakeSoftMask() {
  // The runs of a row are pairs of count and colour index, 4 + 2 + 2 pixels, closed by two zeros.
  // Eight rows of 8 bytes and the end mark of 2 make the 66 bytes in the header.
  std::string mask = Little({40, 8, 8, 0x80001, 1, 66, 0, 0, 3, 0, 0xFFFFFF, 0x808080, 0});
  for (int row = 0; row < 8; ++row) mask.append("\4\2\2\1\2\0\0\0", 8);
  return mask + std::string("\0\1", 2);
}

TEST(MetafileBitmaps, FillTheirTargets) {
  // A row of eight pixels takes 24 bytes and needs no padding, so 64 pixels give exactly 192
  // bytes.
  std::string picture = Little({40, 8, 8, 0x180001, 0, 192, 0, 0, 0, 0});
  for (int i = 0; i < 64; ++i) picture.append("\0\0\xFF", 3);
  // This record has no bitmap and combines the page with the selected brush. Red on white gives
  // cyan. The AND with the mask turns the left half black and leaves the right half cyan, and the
  // second inversion then makes them red and white.
  const std::string invert = Record(
      e_emr_bitblt, {0, 0, 0, 0, 0, 0, 40, 40, s_pattern_invert, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  // The colour is already multiplied by its alpha of 0x80, about a half. On white this gives full
  // red, and 127 for green and blue.
  std::string translucent = Little({40, 1, 1, 0x200001, 0, 4, 0, 0, 0, 0}) + std::string("\0\0\x80\x80", 4);
  // A mask painted just before a picture decides where the picture shows: not at all where the
  // mask is black, half where it is grey, and fully where it is white. In the last two records the
  // bitmap starts at 108, after 25 fields, and its pixels 40 bytes later at 148. The transparent
  // colour is red, so the upper left quarter stays white.
  ExpectPixels({
      {"whole",
       Stretch(s_copy, {0, 0, 40, 40}, {0, 0, 2, 2}, MakeBitmap()),
       {{5, 5, red}, {35, 5, blue}, {5, 35, green}, {35, 35, white}}},
      {"mirrored",
       Stretch(s_copy, {40, 0, -40, 40}, {0, 0, 2, 2}, MakeBitmap()),
       {{5, 5, blue}, {35, 5, red}}},
      // The source counts from the bottom.
      {"cut", Stretch(s_copy, {0, 0, 40, 40}, {0, 1, 1, 1}, MakeBitmap()), {{5, 5, red}, {35, 35, red}}},
      {"mask, then picture",
       Stretch(s_paint, {0, 0, 40, 40}, {0, 0, 8, 8}, MakeMask(), 48) +
           Stretch(s_and, {0, 0, 40, 40}, {0, 0, 8, 8}, picture),
       {{5, 20, white}, {35, 20, red}}},
      {"soft mask, then picture",
       Stretch(s_paint, {0, 0, 40, 40}, {0, 0, 8, 8}, MakeSoftMask(), 52) +
           Stretch(s_and, {0, 0, 40, 40}, {0, 0, 8, 8}, picture),
       {{5, 20, white}, {25, 20, {255, 127, 127}}, {35, 20, red}}},
      {"through inversion",
       s_red_areas + invert + Stretch(s_and, {0, 0, 40, 40}, {0, 0, 8, 8}, MakeMask(), 48) + invert,
       {{5, 20, red}, {35, 20, white}}},
      {"alpha",
       Record(e_emr_alphablend,
              {0, 0, 0, 0, 0, 0, 40, 40, 0x01FF0000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 108, 40, 148, 4, 1, 1},
              translucent),
       {{20, 20, {255, 127, 127}}}},
      {"transparent colour",
       Record(e_emr_transparentblt,
              {0, 0, 0, 0, 0, 0, 40, 40, s_red, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 108, 40, 148, 16, 2, 2},
              MakeBitmap()),
       {{5, 5, white}, {35, 5, blue}}},
  });
}

TEST(MetafileBrushes, HaveTheirPatterns) {
  // The fourth row of each eight is the line.
  const std::string hatch = Brush(1, s_red, 2, 0) + Select(1) + Select(s_null_pen);
  // Operation 4 paints the inverse of the brush, so red becomes cyan, and operation 11 leaves the
  // page alone.
  ExpectPixels({
      {"operation", s_red_areas + Record(e_emr_setrop2, {4}) + Box(0, 0, 40, 40), {{20, 20, {0, 255, 255}}}},
      {"nothing", s_red_areas + Record(e_emr_setrop2, {11}) + Box(0, 0, 40, 40), {{20, 20, white}}},
      {"of the system", Select(s_black_brush) + Select(s_null_pen) + Box(0, 0, 40, 40), {{20, 20, black}}},
  });
  // Goes down one column and adds up how red each row is, from 0 for white to 1 for red. Rows that
  // are only partly covered count in part, so it doesn't matter how a line falls on the pixels.
  const auto count_red = [](const std::string& records) {
    DrawnMetafile drawing(MakeEMF(records));
    double sum = 0;
    for (int y = 0; y < 40; ++y) sum += 1 - drawing.At(20, y).green / 255.0;
    return sum;
  };
  // A line in every eight of the 40 rows makes five.
  EXPECT_NEAR(count_red(hatch + Box(0, 0, 40, 40)), 5, 1);
  // On an opaque background, the gaps get its colour.
  EXPECT_NEAR(
      count_red(hatch + Record(e_emr_setbkmode, {2}) + Record(e_emr_setbkcolor, {s_red}) + Box(0, 0, 40, 40)),
      40, 0.5);
}

TEST(MetafileHeader, MustBeThere) {
  // The second string is copied before the first is damaged, so each has a single fault.
  std::string bad_signature = MakeEMF(""), bad_version = bad_signature;
  bad_signature[40] = 'x';
  bad_version[44] = 1;
  const struct {
    const char* name;
    std::string data;
    const char* message;
  } cases[] = {
      {"nothing", "", "EMR_HEADER Signature field is not 0x464D4520 (' FME')"},
      {"text", std::string(200, 'a'), "EMR_HEADER Signature field is not 0x464D4520 (' FME')"},
      {"signature", bad_signature, "EMR_HEADER Signature field is not 0x464D4520 (' FME')"},
      {"version", bad_version, "EMR_HEADER Version field is not 0x00010000"},
      {"cut off", MakeEMF("").substr(0, 80), "The header of the metafile is cut off"},
  };
  for (const auto& c : cases) {
    PDFDoc doc;
    const Page page = doc.PageCreate(Rect(0, 0, 40, 40));
    EMF2PDF converter(doc.GetSDFDoc());
    EMFConvertParams params;
    EXPECT_EQ(MessageOf([&] {
                converter.Convert(page, {reinterpret_cast<const std::uint8_t*>(c.data.data()), c.data.size()},
                                  params);
              }),
              c.message)
        << c.name;
    // A failed conversion must not leave a transparency group behind on the page.
    EXPECT_EQ(page.GetSDFObj()->FindObj("Group"), nullptr) << c.name;
  }
}

// With nothing but EMF+ drawings the conversion is refused, whatever the header claims. With
// ordinary records beside them it goes on, and drawings count as unread only if the header doesn't
// say that those records repeat all.
TEST(Metafile, NoticesDrawingsOfTheNewerKind) {
  // A comment with the header, which says whether the other records repeat all, and a filled rectangle.
  const auto comment = [](int repeats) {
    // The type takes the lower half of its field and the flags the upper, so shifting by 16 sets
    // the flag for repeating.
    constexpr int header = 0x4001, fill_rects = 0x400A;
    return Record(e_emr_gdicomment, {44, 0x2B464D45, header | repeats << 16, 16, 4, 0, fill_rects, 12, 0, 0});
  };
  EXPECT_EQ(MessageOf([&] { DrawnMetafile(MakeEMF(comment(0))); }),
            "The metafile has only EMF+ drawings, which can't be converted");
  EXPECT_EQ(MessageOf([&] { DrawnMetafile(MakeEMF(comment(1))); }),
            "The metafile has only EMF+ drawings, which can't be converted");
  const std::string box = Box(0, 0, 20, 20);
  EXPECT_TRUE(DrawnMetafile(MakeEMF(comment(0) + box)).has_unread_drawings);
  EXPECT_FALSE(DrawnMetafile(MakeEMF(comment(1) + box)).has_unread_drawings);
}

// Each record has one fault, such as a count, an offset or an index that leads outside. It must be
// skipped as a whole: the box after it still appears in red, which shows that brush, clip and
// mapping were left as they were.
TEST(MetafileHostile, ADamagedRecordCostsOnlyItself) {
  const std::string box = Box(0, 0, 20, 20);
  const struct {
    const char* name;
    std::string record;
  } cases[] = {
      {"points beyond the record", Record(e_emr_polygon, {0, 0, 0, 0, 0x7FFFFFFF, 1, 1})},
      {"polygons beyond the record", Record(e_emr_polypolygon16, {0, 0, 0, 0, -1, -1, 1, 1})},
      {"half a curve", Record(e_emr_polydraw, {0, 0, 0, 0, 1, 1, 1}, "\4")},
      {"unknown mode", Record(e_emr_setmapmode, {9})},
      {"matrix that isn't finite", Record(e_emr_setworldtransform, {0x7F800000, 0, 0, 0, 0, 0})},
      {"index of no slot", Brush(0x7FFFFFFF, 0)},
      {"rectangles beyond the region", Record(e_emr_extselectcliprgn, {32, 5, 32, 1, -1, 0, 0, 0, 0, 0})},
      {"bitmap beyond the record", Stretch(s_copy, {0, 0, 9, 9}, {0, 0, 9, 9}, MakeBitmap(), 4000)},
      {"brush without a bitmap", Record(e_emr_createdibpatternbrushpt, {2, 0, 32, 40, 72, 0})},
      {"text beyond the record",
       Record(e_emr_exttextoutw, {0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 76, 0, 0, 0, 0, 0, 76})},
      {"nothing in it", Record(e_emr_lineto, {})},
  };
  for (const auto& c : cases) {
    // The brush is selected before the damaged record and the box comes after it, so a change of
    // state by half a record would show.
    DrawnMetafile drawing(MakeEMF(s_red_areas + c.record + box));
    EXPECT_EQ(drawing.skipped_count, 1U) << c.name;
    EXPECT_EQ(drawing.At(10, 10), red) << c.name;
  }
}

TEST(MetafileHostile, SurvivesDamage) {
  // The sound files use fonts, text, paths, clips and bitmaps, so that the damage reaches many
  // different readers.
  const std::string sound =
      MakeEMF(SelectFont(-10) + Text(0, 0, "text", {5, 5, 5, 5}) + s_red_areas + Clip(0, 0, 30, 30) +
              Record(e_emr_beginpath, {}) + Record(e_emr_ellipse, {0, 0, 40, 20}) +
              Record(e_emr_endpath, {}) + Record(e_emr_selectclippath, {3}) +
              Stretch(s_copy, {0, 0, 40, 40}, {0, 0, 2, 2}, MakeBitmap()) + Box(0, 0, 40, 40));
  const std::string short_kind = MakeWMF(
      ShortRecord(0x2FB, {-10, 0, 0, 0, 400, 0, 0, 0, 0}, "Arial") + ShortRecord(0x12D, {0}) +
      ShortRecord(0x521, {4}, "text" + Little({5, 5}, 2)) + ShortRecord(0x538, {1, 3, 0, 0, 9, 9, 0, 9}));
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  // Every third round takes the 16-bit kind. One to four bytes change each time, a third of them
  // on average to 0xFF, which makes for large or negative numbers. Damage starts at 88, behind the
  // header of an EMF file, since a broken header would end most rounds at once.
  for (int i = 0; i < 600; ++i) {
    std::string data = i % 3 == 0 ? short_kind : sound;
    for (unsigned count = 1 + random() % 4; count > 0; --count)
      data[88 + random() % (data.size() - 88)] = static_cast<char>(random() % 3 == 0 ? 0xFF : random());
    // Every tenth file is also cut at a random place, often in the middle of a record.
    if (i % 10 == 0) data.resize(88 + random() % (data.size() - 88));
    // Exceptions of the library are a proper answer to damage. Others leave the test and fail it.
    try {
      DrawnMetafile drawing(data);
    } catch (const Common::Exception&) {
      // It may cost too much, or be no metafile any more.
    }
  }
}

// The header claims 3.6 billion pixels while the record holds four bytes for them. The size has to
// be judged by what it would unpack to, not by the length of the data.
TEST(MetafileHostile, EndsWhatCostsTooMuch) {
  // 60,000 pixels a side, in a few bytes of run lengths.
  const std::string huge =
      Little({40, 60000, 60000, 0x80001, 1, 4, 0, 0, 1, 0, 0}) + std::string("\0\0\0\1", 4);
  // The info size is 44 because the palette has one colour. With a wrong value the record would
  // merely be skipped as damaged, and the limit wouldn't be reached.
  EXPECT_THAT(MessageOf([&] {
                DrawnMetafile(MakeEMF(Stretch(s_copy, {0, 0, 9, 9}, {0, 0, 60000, 60000}, huge, 44)));
              }),
              HasSubstr("too large"));
}

}  // namespace
}  // namespace flx::PDF::EMF
