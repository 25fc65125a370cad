/*
 * Checks that text in an EMF picture reaches the PDF form drawn from it: as characters that can be
 * read back, as ink in the right place, and as a message where a font is missing. A test joins
 * records as strings, MakeEMF makes a picture of them, and DrawnMetafile draws it for the
 * assertions. Records act in order, so a font or an alignment has to come before the text that
 * needs it.
 */
#include <gmock/gmock.h>

#include "EMF2PDF/DrawnMetafile.h"

namespace flx::PDF::EMF {
namespace {

using testing::HasSubstr;

// The alignment record takes s_baseline, s_update and s_right, a text record takes s_opaque and
// s_clipped. So s_right and s_opaque can both be 2.
constexpr int s_baseline = 24, s_update = 1, s_right = 2, s_opaque = 2, s_clipped = 4;

std::string Align(int flags) { return Record(e_emr_settextalign, {flags}); }

// The character set of the font, the fourth argument of SelectFont, decides how bytes are read:
// under 128 the two bytes \x93\xFA are one letter and bring two advances.
TEST(MetafileText, CanBeReadBack) {
  const struct {
    const char* name;
    std::string records;
    const char* text;
  } cases[] = {
      {"bytes", SelectFont(-8) + Text(0, 0, "caf\xE9"), "café\n"},
      {"Cyrillic bytes", SelectFont(-8, 0, u"Arial", 204) + Text(0, 0, "\xCC\xE8\xF0"), "Мир\n"},
      {"two bytes a letter", SelectFont(-8, 0, u"Arial", 128) + Text(0, 0, "\x93\xFA", {4, 4}), "日\n"},
      {"advances", SelectFont(-8) + Text(0, 0, "word", {6, 4, 3, 4}), "word\n"},
      {"Symbol", SelectFont(-8, 0, u"Symbol", 2) + Text(0, 0, "ab"), "αβ\n"},
      {"glyph indices", SelectFont(-8) + GlyphText(0, 0, {68, 69, 3, 70}), "ab c\n"},
      {"no font selected", Text(0, 0, "stock"), "stock\n"},
      {"pieces of a line",
       SelectFont(-8) + Align(s_update | s_baseline) + Record(e_emr_movetoex, {0, 20}) + Text(0, 0, "one") +
           Text(0, 0, "two"),
       "onetwo\n"},
      {"Wingdings", SelectFont(-8, 0, u"Wingdings", 2) + Text(0, 0, "\xFC\xFE"), "✓☑\n"},
      {"MT Extra", SelectFont(-8, 0, u"MT Extra", 2) + Text(0, 0, "LMO&h"), "⋯⋮⋱˙ℏ\n"},
      {"a font that isn't there", SelectFont(-8, 0, u"No Such Symbols", 2) + Text(0, 0, "ab"), ""},
  };
  for (const auto& c : cases) {
    DrawnMetafile drawing(MakeEMF(c.records));
    EXPECT_EQ(drawing.GetText(), c.text) << c.name;
    // Text that is left out for want of a font doesn't make its record a skipped one, as the last
    // row shows.
    EXPECT_EQ(drawing.skipped_count, 0U) << c.name;
  }
}

// A message is due when a visible sign can't be drawn. Wingdings' \xFC stands for ✓, which other
// fonts can show, and blanks leave no gap, so neither brings one.
TEST(MetafileText, TellsWhatHasNoFont) {
  const struct {
    const char* name;
    std::string records;
    std::vector<std::string> messages;
  } cases[] = {
      {"letters", SelectFont(-8) + Text(0, 0, "caf\xE9"), {}},
      {"symbols that others have", SelectFont(-8, 0, u"Wingdings", 2) + Text(0, 0, "\xFC"), {}},
      {"nothing but space", SelectFont(-8, 0, u"No Such Symbols", 2) + Text(0, 0, "  "), {}},
      {"a sign that only MT Extra has",
       SelectFont(-8, 0, u"MT Extra", 2) + Text(0, 0, "L (r"),
       {"Text was left out, since the font MT Extra isn't installed"}},
      {"symbols",
       SelectFont(-8, 0, u"No Such Symbols", 2) + Text(0, 0, "ab"),
       {"Text was left out, since the font No Such Symbols isn't installed"}},
      {"glyphs that each font has elsewhere",
       SelectFont(-8) + GlyphText(0, 0, {68, 675}),
       {"Text was left out, since the font Arial isn't installed"}},
      {"glyphs that its stand-ins have too", SelectFont(-8) + GlyphText(0, 0, {68, 3}), {}},
  };
  for (const auto& c : cases) EXPECT_EQ(DrawnMetafile(MakeEMF(c.records)).missing_text, c.messages) << c.name;
}

// Where the ink of a picture lies.
Rect FindInk(DrawnMetafile& drawing) {
  // The box starts inside out, so the first dark pixel sets all four sides: (12, 16) alone gives
  // {12, 16, 13, 17}.
  Rect box(40, 40, 0, 0);
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 40; ++x) {
      if (drawing.At(x, y).green < 128) {
        box = Rect(std::min<double>(box.x1, x), std::min<double>(box.y1, y), std::max<double>(box.x2, x + 1),
                   std::max<double>(box.y2, y + 1));
      }
    }
  }
  return box;
}

// "H" is 0.72 em high, and its stems begin 0.08 em from either side. The line of Arial is 1.12 em high, and
// 0.91 of them lie above the baseline.
TEST(MetafileText, StandsWhereTheRecordsSay) {
  // Mode 8 lets each axis have its own scale, and a window height of -40 on a viewport height of
  // 40 turns y round: the point (10, -30) lands on pixel (10, 30).
  const std::string upside_down = Record(e_emr_setmapmode, {8}) + Record(e_emr_setwindowextex, {40, -40}) +
                                  Record(e_emr_setviewportextex, {40, 40});
  const struct {
    const char* name;
    std::string records;
    // With an em of 20, an H at (10, 30) on the baseline has its top at 30 - 14.4 = 15.6 and its
    // left stem at 10 + 1.6 = 11.6. Without s_baseline the point is the top of the line, so the
    // baseline lies at 10 + 0.91 * 20 = 28.2. A positive height is that of the whole line: 22 /
    // 1.12 makes an em of 19.6.
    Rect ink;
  } cases[] = {
      {"on the baseline", SelectFont(-20) + Align(s_baseline) + Text(10, 30, "H"), {12, 16, 23, 30}},
      {"below the point", SelectFont(-20) + Text(10, 10, "H"), {12, 14, 23, 28}},
      {"left of the point",
       SelectFont(-20) + Align(s_baseline | s_right) + Text(30, 30, "H"),
       {17, 16, 28, 30}},
      {"height of the line", SelectFont(22) + Align(s_baseline) + Text(10, 30, "H"), {12, 16, 23, 30}},
      {"upwards", SelectFont(-20, 900) + Align(s_baseline) + Text(30, 30, "H"), {16, 17, 30, 28}},
      {"upright in a mirrored window",
       upside_down + SelectFont(-20) + Align(s_baseline) + Text(10, -30, "H"),
       {12, 16, 23, 30}},
      {"upwards there too",
       upside_down + SelectFont(-20, 2700) + Align(s_baseline) + Text(30, -30, "H"),
       {16, 17, 30, 28}},
      {"clipped",
       SelectFont(-20) + Align(s_baseline) + Text(10, 30, "H", {}, s_clipped, {0, 20, 40, 40}),
       {12, 20, 23, 30}},
      {"only a rectangle",
       Record(e_emr_setbkcolor, {0}) + Text(0, 0, "", {}, s_opaque, {5, 5, 15, 15}),
       {5, 5, 15, 15}},
      {"as a path",
       SelectFont(-20) + Align(s_baseline) + Record(e_emr_selectobject, {0x80000004}) +
           Record(e_emr_beginpath, {}) + Text(10, 30, "H") + Record(e_emr_endpath, {}) +
           Record(e_emr_fillpath, {0, 0, 0, 0}),
       {12, 16, 23, 30}},
  };
  for (const auto& c : cases) {
    DrawnMetafile drawing(MakeEMF(c.records));
    const Rect ink = FindInk(drawing);
    EXPECT_NEAR(ink.x1, c.ink.x1, 1) << c.name;
    EXPECT_NEAR(ink.y1, c.ink.y1, 1) << c.name;
    EXPECT_NEAR(ink.x2, c.ink.x2, 1) << c.name;
    EXPECT_NEAR(ink.y2, c.ink.y2, 1) << c.name;
  }
}

// Each font is sought among the installed ones, and a record that names another takes some bytes only.
TEST(MetafileTextHostile, SeeksFontsOnlySoOften) {
  std::string records;
  for (int i = 0; i < 1500; ++i) {
    const std::string number = std::to_string(i);
    records += SelectFont(-8, 0, u"Font " + std::u16string(number.begin(), number.end())) + Text(0, 0, "a");
  }
  DrawnMetafile drawing(MakeEMF(records));
  EXPECT_EQ(drawing.skipped_count, 0U);
  // The text asks for 1500 names, so this fails if each of them gets a font entry of its own.
  EXPECT_LE(drawing.form->FindObj("Resources")->FindObj("Font")->Size(), 1100U);
}

}  // namespace
}  // namespace flx::PDF::EMF
