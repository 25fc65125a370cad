/*
 * Builds small OpenType fonts from outlines and loads most of them with FreeType, to check glyph
 * order, character lookup, scaling and the dropping of contours. Glyphs are numbered from 1 in the
 * order they are added, with glyph 0 in front, and the tests count on that. One test needs no
 * reader and sums up the bytes of the file instead.
 */
#include "PDF/Font/Creation/OpenTypeCreator.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <gtest/gtest.h>

#include "PDF/Base/PathData.h"
#include "PDF/Font/Creation/FontSource.h"
#include "PDF/Font/GlyphOutline.h"

namespace flx::CFF {
namespace {

using PDF::GlyphOutline;

constexpr PDF::Fnt::FontMaker s_maker = {"", "", ""};

// A box from the baseline up.
GlyphOutline Box(double size) {
  // Y points down in these outlines, so -size lies above the baseline.
  return {{PDF::e_moveto, PDF::e_lineto, PDF::e_lineto, PDF::e_lineto, PDF::e_closepath},
          {0, 0, size, 0, size, -size, 0, -size}};
}

TEST(OpenTypeCreator, WritesFontsThatProgramsRead) {
  // Outlines in an unusual unit are scaled.
  const struct { int source_units, units; } cases[] = {{1000, 1000}, {2048, 2048}, {100, 1000}};
  for (const auto& c : cases) {
    OpenTypeCreator creator(c.source_units);
    // With 100 units to the em, this box of 25 is scaled by ten to 250, a quarter of the 1000
    // units written.
    creator.AddGlyph(u'A', 0.5 * c.source_units, Box(0.25 * c.source_units));
    // This second A still takes number 2, so the next glyph is number 3.
    creator.AddGlyph(u'A', 10, {});
    creator.AddGlyph(0xE001, 10, Box(10));
    // More than the format has names for.
    for (int i = 0; i < 500; ++i) creator.AddGlyph(0, -5, {});
    const std::vector<std::uint8_t> file = creator.WriteFont("Small-Regular", "Small");
    const PDF::Fnt::FontSource font(s_maker, file);
    FT_FaceRec_* const face = font.GetFace();
    EXPECT_EQ(face->units_per_EM, c.units);
    // Glyph 0, the three glyphs above and the 500 from the loop.
    EXPECT_EQ(face->num_glyphs, 504);
    EXPECT_EQ(FT_Get_Char_Index(face, 'A'), 1u) << "the first glyph of a character wins";
    EXPECT_EQ(FT_Get_Char_Index(face, 0xE001), 3u);
    EXPECT_EQ(FT_Get_Char_Index(face, 'B'), 0u);
    ASSERT_EQ(FT_Load_Glyph(face, 1, FT_LOAD_NO_SCALE), 0);
    EXPECT_EQ(face->glyph->metrics.horiAdvance, c.units / 2);
    EXPECT_EQ(face->glyph->metrics.height, c.units / 4);
    EXPECT_EQ(face->glyph->metrics.horiBearingY, c.units / 4);
  }
}

TEST(OpenTypeCreator, SumsUpToTheMagicNumber) {
  OpenTypeCreator creator(1000);
  creator.AddGlyph(u'x', 500, Box(300));
  const std::vector<std::uint8_t> file = creator.WriteFont("X-Regular", "X");
  std::uint32_t sum = 0;
  // Adds up big-endian words of 32 bits and lets the sum wrap: byte 0 is shifted by 24 and byte 3
  // by 0.
  for (std::size_t i = 0; i < file.size(); ++i) sum += std::uint32_t{file[i]} << (24 - 8 * (i % 4));
  // A font file holds an adjustment in its head table that brings the sum of the whole file to
  // this value.
  EXPECT_EQ(sum, 0xB1B0AFBAu);
}

TEST(OpenTypeCreator, DropsTheSmallestContours) {
  // With 6 as the second argument, one of the two boxes of four points has to go: the box of 10 is
  // dropped and that of 500 stays.
  OpenTypeCreator creator(1000, 6);
  GlyphOutline outline = Box(10);
  const GlyphOutline large = Box(500);
  outline.operators.insert(outline.operators.end(), large.operators.begin(), large.operators.end());
  outline.points.insert(outline.points.end(), large.points.begin(), large.points.end());
  creator.AddGlyph(u'x', 500, outline);
  const std::vector<std::uint8_t> file = creator.WriteFont("X-Regular", "X");
  const PDF::Fnt::FontSource font(s_maker, file);
  ASSERT_EQ(FT_Load_Glyph(font.GetFace(), 1, FT_LOAD_NO_SCALE), 0);
  EXPECT_EQ(font.GetFace()->glyph->outline.n_contours, 1);
  EXPECT_EQ(font.GetFace()->glyph->metrics.width, 500);
}

}  // namespace
}  // namespace flx::CFF
