/*
 * Checks how fonts with single-byte codes turn a code into a glyph name, a width, text and a
 * glyph. The name comes from the dictionary's encoding, a default for the kind of font or the
 * font's program, and text, glyphs and standard widths are sought through it, with fallbacks where
 * it leads nowhere. The cases in the tables build documents of their own, so none depends on
 * another. Type 3 fonts come last, with content streams in place of a program.
 */
#include "PDF/Font/Kinds/SimpleFont.h"

#include <gtest/gtest.h>

#include "PDF/Font/SmallFonts.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

TEST(SimpleFont, NamesItsCodes) {
  // A number in Differences sets the next code, and a name takes that code and moves it on by one.
  // Other objects don't move it, so y still gets code 2. A negative start loses its sign, -65
  // becoming 65. Codes past 255 are dropped: the second name after 255 must not wrap round to 0.
  // ZapfDingbats keeps its own names even under WinAnsiEncoding.
  const struct {
    const char* entries;
    int code;
    const char* name;
  } cases[] = {
      {"", 39, "quoteright"},
      {"/Subtype /TrueType", 39, "quotesingle"},
      {"/Encoding /MacRomanEncoding", 128, "Adieresis"},
      {"/Encoding << /BaseEncoding /WinAnsiEncoding /Differences [1 /x /y] >>", 128, "Euro"},
      {"/Encoding << /Differences [1 /x (passed over) /y] >>", 2, "y"},
      {"/Encoding << /Differences [-65 /x] >>", 65, "x"},
      {"/Encoding << /Differences [255 /x /y 300 /z] >>", 0, nullptr},
      {"/Subtype /Type3 /CharProcs << >>", 65, nullptr},
      {"/Subtype /Type3 /CharProcs << >> /Encoding << /Differences [] >>", 65, "A"},
      {"/BaseFont /ZapfDingbats /Encoding /WinAnsiEncoding", 33, "a1"},
      {"/Subtype /TrueType /BaseFont /Symbol", 97, "alpha"},
      {"/FontDescriptor << /FontFile 1 0 R >>", 39, "quoteright"},
  };
  for (const auto& c : cases)
    EXPECT_STREQ(FontDoc(c.entries).GetFont().GetEncoding()[c.code], c.name) << c.entries;
}

TEST(SimpleFont, GivesWidths) {
  const std::string listed = "/FontDescriptor << /MissingWidth 9 >> /Widths [10 20.5 /x 40] ";
  // With FirstChar 32, the entry 20.5 is for code 33. MissingWidth 9 answers for 34, whose entry
  // is no number, for 36, past the end of the array, and for 35 when LastChar is 33. With
  // FirstChar -1, the second entry falls on code 0. Code 256 isn't a single byte and gives 0, not
  // 9.
  const struct {
    std::string entries;
    std::uint32_t code;
    double width;
  } cases[] = {
      {listed + "/FirstChar 32 /LastChar 126", 33, 20.5},
      {listed + "/FirstChar 32 /LastChar 126", 34, 9},
      {listed + "/FirstChar 32 /LastChar 126", 36, 9},
      {listed + "/FirstChar 32 /LastChar 33", 35, 9},
      {listed + "/FirstChar -1", 0, 20.5},
      {listed + "/FirstChar 255 /LastChar 4000000000", 255, 10},
      {listed, 256, 0},
      {"/BaseFont /Helvetica", 65, 667},
      {"/BaseFont /Arial", 9, 278},
  };
  for (const auto& c : cases)
    EXPECT_EQ(FontDoc(c.entries).GetFont().GetWidth(c.code), c.width) << c.entries << c.code;
  EXPECT_EQ(FontDoc(listed).GetFont().GetMaxWidth(), 40);
}

TEST(SimpleFont, MeasuresItsGlyphsWithoutWidths) {
  FontDoc doc("/Subtype /TrueType /FontDescriptor 3 0 R", 4,
              SmallTrueType{.char_maps = {{1, 0, {{'A', 2}}}}}.Build());
  EXPECT_EQ(doc.GetFont().GetWidth('A'), 600);
  FontDoc missing("/BaseFont /NowhereToBeFound");
  // A font that can't be found still gets a proportional substitute.
  EXPECT_GT(missing.GetFont().GetWidth('W'), missing.GetFont().GetWidth('i'));
}

TEST(SimpleFont, ReadsTextFromGlyphNames) {
  // The last name is that of code 1.
  const std::pair<std::string, std::u16string> cases[] = {
      {"1 /A.sc", u"A"},
      {"1 /uni20AC", u"\u20AC"},
      {"1 /u20AC.alt", u"\u20AC"},
      {"1 /u1D400", u"\U0001D400"},
      {"1 /f_f_i", u"\uFB03"},
      {"1 /f_t", u"ft"},
      {"1 /T_h", u"Th"},
      {"1 /T_nothing", u"?\uE001"},
      {"1 /zerooldstyle", u"0"},
      {"1 /g42", u"H"},
      {"1 /c41", u"A"},
      {"1 /a65", u"A"},
      {"1 /66", u"f"},
      {"2 /long 1 /c66", u"B"},
      {"0 /a1 /c66", u"B"},
      {"1 /radicalbig", u"?\uE001"},
      {"", u"?\uE001"},
  };
  // A suffix after a dot is dropped, and parts joined by underscores are read one by one, where
  // one unknown part spoils the whole, as in T_nothing. Numbers in names need interpreting: c41
  // alone is hexadecimal, 0x41 or A, but c66 beside long or a1, names of another length, is
  // decimal 66 or B. Failing that, the text is a question mark and 0xE000 plus the code.
  for (const auto& [differences, text] : cases)
    EXPECT_EQ(GetText(FontDoc("/Encoding << /Differences [" + differences + "] >>").GetFont(), 1), text)
        << differences;
  EXPECT_EQ(GetText(FontDoc("/Subtype /TrueType /Encoding << /Differences [65 /g7] >>").GetFont(), 65), u"A");
  EXPECT_EQ(GetText(FontDoc("/Encoding << /Differences [1 /a_b_c] >>").GetFont(), 1, 2), u"ab");
  EXPECT_EQ(GetText(FontDoc("/BaseFont /ZapfDingbats").GetFont(), 33), u"\u2701");
  EXPECT_EQ(GetText(FontDoc("").GetFont(), 300), u"?\uFFFD");

  std::uint32_t code = 0;
  EXPECT_TRUE(FontDoc("/Encoding /WinAnsiEncoding").GetFont().GetImpl()->MapFromUnicode(u'\u20AC', code));
  EXPECT_EQ(code, 128u);
}

TEST(SimpleFont, PrefersToUnicode) {
  FontDoc doc("/ToUnicode 3 0 R /Encoding << /Differences [200 /c41] >>");
  doc.AddStream(3, "2 beginbfchar <41> <00780079> <42> <F730> endbfchar");
  const Font font = doc.GetFont();
  EXPECT_EQ(GetText(font, 'A'), u"xy");
  EXPECT_EQ(GetText(font, 'B'), u"0");
  EXPECT_EQ(GetText(font, 39), u"\u2019");
  // The name c41 isn't read as a number here; the code itself is the text, and 200 is 0xC8.
  EXPECT_EQ(GetText(font, 200), u"\u00C8");
  char16_t unit = 0;
  int count = 0;
  // The false leaves the ToUnicode map aside, so the encoding answers with A in place of xy.
  EXPECT_TRUE(font.MapToUnicode('A', &unit, 1, count, false));
  EXPECT_EQ(unit, u'A');
}

TEST(Type1Font, TakesTheEncodingOfItsProgram) {
  SDF::SDFDoc doc;
  SDF::Obj* const dict = doc.AddObj(
      Font::CreateStandardType1Font(doc, Font::e_times_roman, true).GetSDFObj()->GetDirect()->Clone());
  // Takes the encoding, the known name and the widths out of a copy, so that the answers below
  // have to come from the embedded program.
  dict->Erase("Encoding");
  dict->PutName("BaseFont", "Renamed");
  dict->Erase("Widths");
  const Font font(dict);
  EXPECT_TRUE(font.IsCFF());
  EXPECT_STREQ(font.GetEncoding()['A'], "A");
  EXPECT_EQ(font.GetWidth('A'), 722);
  GlyphOutline by_code, by_name;
  EXPECT_TRUE(font.GetGlyphPath('A', by_code, true) && font.GetGlyphPath("A", by_name, true));
  EXPECT_EQ(by_code.points, by_name.points);
  EXPECT_EQ(GetGlyph(font, 1), 0);
  EXPECT_EQ(GetFailure([&] { GetGlyph(font, 300); }), "Invalid charcode");
}

TEST(Type1Font, AsksAProgramWithoutNamesByCharacter) {
  FontDoc doc("/FontDescriptor 3 0 R /Encoding /WinAnsiEncoding", 32,
              SmallTrueType{.char_maps = {{3, 1, {{0x20AC, 2}}}}}.Build());
  // Code 128 becomes Euro, then U+20AC, and the program's map turns that into glyph 2.
  EXPECT_EQ(GetGlyph(doc.GetFont(), 128), 2);
}

TEST(TrueTypeFont, FindsGlyphs) {
  using Map = SmallTrueType::CharMap;
  // Each has the code 0xC4, which is "Adieresis" for Windows and "florin" for the Macintosh, in another
  // place.
  const Map unicode{3, 1, {{0xC4, 2}, {0x192, 3}, {0x2026, 7}}}, mac{1, 0, {{0x80, 4}, {0xC4, 5}}};
  // Symbol maps keep their codes from 0xF000 up, so 0xF0C4 stands for 0xC4.
  const Map symbol{3, 0, {{0xF0C4, 6}}}, other{3, 2, {{0xC4, 7}}};
  const auto differences = [](const std::string& name) {
    return "/Encoding << /Differences [196 /" + name + "] >>";
  };
  // Names start with glyph 1, so "far" belongs to glyphs 101 and 300, and the last one must win.
  std::vector<std::string> many_names(300, "other");
  many_names[100] = many_names[299] = "far";
  constexpr int symbolic = 4, plain = 32;
  // The glyph tells which route was taken through the maps: 2 is the character Adieresis, 3
  // florin, 4 the Macintosh code of Adieresis, 5 the plain code in that map and 6 the symbol map.
  // Euro is missing, so the plain code 0xC4 is tried and gives 2. U+22EF is missing too, and
  // U+2026 stands in for it and gives 7.
  const struct {
    const char* name;
    std::string entries;
    int flags;
    SmallTrueType program;
    int glyph;
  } cases[] = {
      {"by character", "/Encoding /WinAnsiEncoding", plain, {.char_maps = {mac, symbol, unicode}}, 2},
      {"by Macintosh code", "/Encoding /WinAnsiEncoding", plain, {.char_maps = {mac, symbol}}, 4},
      {"Macintosh encoding", "/Encoding /MacRomanEncoding", plain, {.char_maps = {mac, unicode}}, 5},
      {"Macintosh encoding without its map",
       "/Encoding /MacRomanEncoding",
       plain,
       {.char_maps = {unicode}},
       3},
      {"symbolic", "/Encoding /WinAnsiEncoding", symbolic, {.char_maps = {mac, symbol, unicode}}, 6},
      {"no encoding", "", plain, {.char_maps = {mac, symbol}}, 6},
      {"no encoding, by code", "", plain, {.char_maps = {mac}}, 5},
      {"only a symbol map", "/Encoding /WinAnsiEncoding", plain, {.char_maps = {symbol}}, 6},
      {"only an unknown map", "/Encoding /WinAnsiEncoding", plain, {.char_maps = {other}}, 7},
      {"missing character, by code", differences("Euro"), plain, {.char_maps = {unicode}}, 2},
      {"midline ellipsis", differences("uni22EF"), plain, {.char_maps = {unicode}}, 7},
      {"name without character",
       differences("weird"),
       plain,
       {.char_maps = {unicode}, .names = {"x", "y", "weird"}},
       3},
      {"variant", differences("florin.alt"), plain, {.char_maps = {unicode}, .names = {"florin.alt"}}, 1},
      {"missing variant", differences("florin.alt"), plain, {.char_maps = {unicode}}, 3},
      {"by code, whatever the names", "", symbolic, {.char_maps = {mac}, .names = {"Adieresis"}}, 5},
      {"no map", "", plain, {.names = {"x", "y", "z", "Adieresis"}}, 4},
      {"last of a name", differences("far"), plain, {301, {{1, 0, {}}}, many_names}, 300},
  };
  for (const auto& c : cases) {
    FontDoc doc("/Subtype /TrueType /FontDescriptor 3 0 R " + c.entries, c.flags, c.program.Build());
    EXPECT_EQ(GetGlyph(doc.GetFont(), 0xC4), c.glyph) << c.name;
    EXPECT_EQ(GetGlyph(doc.GetFont(), 256), -1);
  }
}

TEST(TrueTypeFont, HasTextWithoutAnEncoding) {
  FontDoc doc("/Subtype /TrueType /FontDescriptor 3 0 R", 4,
              SmallTrueType{.char_maps = {{1, 0, {}}}}.Build());
  // Without an encoding the code is read as a Macintosh one, where 0x80 is Adieresis.
  EXPECT_EQ(GetText(doc.GetFont(), 0x80), u"\u00C4");
}

TEST(Type3Font, HasGlyphStreams) {
  FontDoc doc(
      "/Subtype /Type3 /Name /T /CharProcs << /x1y 3 0 R >> /Encoding << /Differences [65 /x1y /y] >> "
      "/FontBBox [10 20 0 0] /FontMatrix [2 0 0 3 0 0] /FirstChar 65 /Widths [7]");
  doc.AddStream(3, "0 0 d0");
  const Font font = doc.GetFont();
  EXPECT_STREQ(font.GetName(), "T");
  EXPECT_TRUE(font.GetType3GlyphStream(65)->IsEqual(doc.GetDoc().GetObj(3)));
  // Code 66 is named y, which CharProcs lacks, and code 1 has no name; both give null, not an
  // exception.
  EXPECT_EQ(font.GetType3GlyphStream(66), nullptr);
  EXPECT_EQ(font.GetType3GlyphStream(1), nullptr);
  EXPECT_EQ(font.GetType3FontMatrix().m_d, 3);
  EXPECT_EQ(font.GetBBox().y2, 20);
  EXPECT_EQ(font.GetWidth(65), 7);
  EXPECT_EQ(GetText(font, 65), u"?A");
  EXPECT_EQ(GetText(font, 1), u"?\uE001");
  // A Type 3 font counts as embedded, and code 1 as visible although it has no stream.
  EXPECT_TRUE(font.IsEmbedded() && font.IsVisible(1));
  EXPECT_EQ(GetFailure([&] { font.GetType3GlyphStream(300); }), "Invalid charcode");
  EXPECT_EQ(GetFailure([&] { font.GetUnitsPerEm(); }), "GetUnitsPerEm() can't be applied to Type3 font.");
}

}  // namespace
}  // namespace flx::PDF
