/*
 * Checks the library that opens and keeps faces, the tables a face reads, and the shaper that
 * turns text into placed glyphs. A library hands out plain pointers to faces it keeps, and a face
 * supplies the shaper with its font. Sizes are in 64ths of a point, so at 72 dots per inch a size
 * of 64 n gives n pixels to the em. The shaping tests choose sizes that make one pixel equal one
 * font unit, which lets them expect the font's own measures.
 */
#include "FontSupport/FreeTypeFace.h"

#include <gmock/gmock.h>

#include "FontSupport/TestFonts.h"

namespace flx::FT {
namespace {

using PDF::GetFailure;
using PDF::SmallTrueType;
using testing::ElementsAre;

TEST(FreeTypeLibrary, KeepsAFaceForEachSizeAndResolution) {
  const std::string font = SmallTrueType{.char_maps = {{3, 1, {{'A', 2}}}}}.Build();
  FreeTypeLibrary library;
  FreeTypeFace* const face = library.GetFaceFromMemory(BytesOf(font), 12, 720);
  EXPECT_EQ(library.GetFaceFromMemory(BytesOf(font), 12, 720), face);
  // Written one after the other, 12 and 720 give the same digits as 127 and 20. The two requests
  // must still get different faces.
  EXPECT_NE(library.GetFaceFromMemory(BytesOf(font), 127, 20), face);

  EXPECT_FALSE(library.FindCachedFace("Sans", 640, 72));
  // A missing file gives null, while bytes that are no font throw, as
  // FreeTypeFace.RefusesWhatItCannotUse shows.
  EXPECT_FALSE(library.GetFaceFromFile("/no/such/file", "Sans", 640, 72));
  FreeTypeFace* const named = library.GetFaceFromFile(s_liberation_sans, "Sans", 640, 72);
  EXPECT_EQ(library.FindCachedFace("Sans", 640, 72), named);
  // Nobody has asked for size 1280 yet. Once a name is known, the library can supply it at other
  // sizes too.
  EXPECT_EQ(library.FindCachedFace("Sans", 1280, 72)->GetPostScriptName(), "LiberationSans");
}

TEST(FreeTypeLibrary, OpensTheFacesOfInstalledCollections) {
  const char* const path = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
  FreeTypeLibrary library;
  FreeTypeFace* const face = library.GetInstalledFace(path, 1, 64000, 72);
  EXPECT_EQ(face->GetPostScriptName(), "NotoSansCJKkr-Regular");
  EXPECT_EQ(library.GetInstalledFace(path, 1, 64000, 72), face);
  EXPECT_NE(library.GetInstalledFace(path, 0, 64000, 72), face);
  EXPECT_FALSE(library.GetInstalledFace("/no/such/file", 0, 64000, 72));
  std::string_view text = "漢";
  std::vector<ShapedGlyph> glyphs;
  TextShaper().Shape(text, glyphs, *face->GetShaperFont(), 1.0 / 64, {}, {}, 0);
  // 64000 / 64 gives 1,000 pixels to the em, and this character is one em wide.
  EXPECT_EQ(glyphs.at(0).advance, 1000);
}

TEST(FreeTypeFace, RefusesWhatItCannotUse) {
  const std::string mac_only = SmallTrueType{.char_maps = {{1, 0, {{'A', 2}}}}}.Build();
  FreeTypeLibrary library;
  const auto open = [&](std::span<const std::uint8_t> font) {
    return GetFailure([&] { library.GetFaceFromMemory(font, 640, 72); });
  };
  EXPECT_EQ(open({}), "Error loading font file ");
  EXPECT_EQ(open(BytesOf("no font")), "Error loading font file ");
  // This font opens, but its only map is Mac Roman, which is not enough for a face.
  EXPECT_EQ(open(BytesOf(mac_only)), "Unable to select UC2 or symbol Charmap");
  EXPECT_THROW(library.GetFaceFromFile(s_liberation_sans, "Sans", 640, 72)->LoadGlyph(60000),
               FreeTypeException);
}

TEST(FreeTypeFace, ReadsItsTables) {
  FreeTypeLibrary library;
  const FreeTypeFace& face = *library.GetFaceFromFile(s_liberation_sans, "Sans", 0, 72);
  // The font's subscript sizes, 1434 and 1331 units, are divided by its 2,048 units to the em.
  // They need no pixel size, so the face is opened with size 0.
  EXPECT_EQ(face.GetSubscriptScale(), std::pair(1434.0 / 2048, 1331.0 / 2048));
  EXPECT_FALSE(face.IsBoxFont());

  // The table of glyph names makes room for a table of names.
  std::string description;
  for (const char c : std::string("folivex box font"))
    description += PDF::Words({static_cast<std::size_t>(c)});
  // The header of 6 bytes and one record of 12 put the text at 18. The record is for platform 3,
  // encoding 1, language 0x409 and name 10, the description, whose letters take 2 bytes each.
  const std::string names = PDF::Words({0, 1, 18, 3, 1, 0x409, 10, description.size(), 0}) + description;
  std::string font = SmallTrueType{.char_maps = {{3, 1, {{'A', 2}}}}}.Build();
  // The new record is as long as the old one, so the file keeps its size until the names are
  // appended. The size read before that is therefore the offset of the new table.
  font.replace(font.find("post"), 16, "name" + PDF::Words({0, 0, 0, font.size(), 0, names.size()})) += names;
  const FreeTypeFace box_face(library, BytesOf(font), 0, 72);
  EXPECT_TRUE(box_face.IsBoxFont());
  EXPECT_EQ(box_face.GetPostScriptName(), "");
  EXPECT_EQ(box_face.GetSuperscriptScale(), std::pair(1.0, 1.0));
}

// One pixel for each unit of DejaVu Sans, so that a scale of 1/64 gives the font's own measures.
class Shaping : public testing::Test {
protected:
  std::vector<ShapedGlyph> Shape(std::string_view text, std::uint64_t features = 0) {
    // The vector starts with one stale entry, so that a call which fails to clear it is noticed.
    std::vector<ShapedGlyph> glyphs(1);
    m_shaper.Shape(text, glyphs, *mp_face->GetShaperFont(), 1.0 / 64, {1000, 50}, {10, 0}, features);
    return glyphs;
  }

  // Must be declared before the face, whose initializer uses it.
  FreeTypeLibrary m_library;
  FreeTypeFace* mp_face = m_library.GetFaceFromFile(s_dejavu_sans, "DejaVu", 2048 * 64, 72);
  TextShaper m_shaper;
};

TEST_F(Shaping, KernsUnlessToldNotTo) {
  // A feature's bit in the upper 32 bits turns it off, even if the lower bit is set too. With no
  // bits set, kerning and ligatures are on.
  constexpr std::uint64_t kern = TextShaper::e_kern;
  // An A is 1,401 units wide, and the spacing of 10 makes that 1,411. Without kerning V therefore
  // starts at 1000 + 1411.
  EXPECT_THAT(Shape("AV", kern | kern << 32),
              ElementsAre(ShapedGlyph{1000, 50, 36, 1411, 'A', 1}, ShapedGlyph{2411, 50, 57, 1411, 'V', 1}));
  EXPECT_EQ(Shape("AV")[1].x, 2411 - 131);
  mp_face->SetResolution(144);
  // Twice the resolution doubles the glyph but not the spacing: 2 * 1401 + 10.
  EXPECT_EQ(Shape("A")[0].advance, 2812);
}

TEST_F(Shaping, ListsEachCharacterOfALigature) {
  const std::vector<ShapedGlyph> glyphs = Shape("fiä");
  ASSERT_EQ(glyphs.size(), 3);
  EXPECT_EQ(glyphs[0].byte_count, 2);
  // The i has no glyph of its own. It repeats the place and advance of the ligature and has 0
  // bytes, because the first entry already counts both letters.
  EXPECT_EQ(glyphs[1], (ShapedGlyph{1000, 50, 0, glyphs[0].advance, 'i', 0}));
  EXPECT_EQ(glyphs[2].code_point, U'ä');
  EXPECT_EQ(Shape("fi", std::uint64_t{TextShaper::e_liga} << 32)[1].byte_count, 1);
}

TEST_F(Shaping, GivesALetterAndItsAccentACharacterEach) {
  const std::vector<ShapedGlyph> glyphs = Shape("x\u0302y");
  ASSERT_EQ(glyphs.size(), 3);
  EXPECT_EQ(glyphs[0].code_point, 'x');
  EXPECT_EQ(glyphs[0].byte_count, 1);
  EXPECT_EQ(glyphs[1].code_point, 0x302);
  EXPECT_EQ(glyphs[1].byte_count, 2);
  EXPECT_TRUE(IsCombiningMark(0x302));
  EXPECT_FALSE(IsCombiningMark('x'));
  EXPECT_TRUE(IsIgnorable(0xAD));
}

TEST_F(Shaping, StaysInsideTheContext) {
  const std::string_view text = "abcdefg";
  // The context is "abcd". Text that runs over its end is cut there, and text that starts behind
  // it gives no glyphs.
  m_shaper.SetContext(text.substr(0, 4));
  const auto character = [](char32_t c) { return testing::Field(&ShapedGlyph::code_point, c); };
  EXPECT_THAT(Shape(text.substr(1, 2)), ElementsAre(character('b'), character('c')));
  EXPECT_THAT(Shape(text.substr(3)), ElementsAre(character('d')));
  EXPECT_THAT(Shape(text.substr(5)), ElementsAre());
}

TEST_F(Shaping, GoesOnAfterMalformedText) {
  // A broken sequence inside the text throws, but one cut off at the end does not. The same shaper
  // has to work again after the exception.
  EXPECT_THROW(Shape("a\xC3z"), Common::Exception);
  EXPECT_EQ(Shape("b").size(), 1);
  EXPECT_EQ(Shape("b\xE2\x82").front().code_point, 'b');
  EXPECT_THAT(Shape(""), ElementsAre());
}

// The vowel stands before the consonant that it follows. Glyph g advances by 100 g + 1,000.
TEST(SyllableShaping, JoinsLettersThatChangeTheirOrder) {
  constexpr char32_t ka = 0x915, vowel_i = 0x93F;
  const std::string font = SmallTrueType{.char_maps = {{3, 1, {{'A', 2}, {ka, 3}, {vowel_i, 4}}}}}.Build();
  FreeTypeLibrary library;
  FreeTypeFace& face = *library.GetFaceFromMemory(BytesOf(font), 2000 * 64, 72);
  std::string_view text = "A\u0915\u093F\u0915A";
  std::vector<ShapedGlyph> glyphs;
  TextShaper().Shape(text, glyphs, *face.GetShaperFont(), 1. / 64, {}, {}, 0);
  constexpr std::uint32_t syllable = 8;  // behind the glyphs of the font
  // The syllable is 1400 + 1300 = 2,700 wide and stands for two characters of 3 bytes. The vowel
  // gets an entry with glyph 0 and no bytes, and the next ka starts at 1200 + 2700.
  EXPECT_THAT(glyphs,
              ElementsAre(ShapedGlyph{0, 0, 2, 1200, 'A', 1}, ShapedGlyph{1200, 0, syllable, 2700, ka, 6},
                          ShapedGlyph{1200, 0, 0, 2700, vowel_i, 0}, ShapedGlyph{3900, 0, 3, 1300, ka, 3},
                          ShapedGlyph{5200, 0, 2, 1200, 'A', 1}));
  ASSERT_TRUE(face.FindSyllable(syllable));
  // The vowel, glyph 4, is drawn first, and the consonant is moved right by the vowel's advance of
  // 1,400.
  EXPECT_THAT(face.FindSyllable(syllable)->parts, ElementsAre(Syllable::Part{4}, Syllable::Part{3, 1400}));
  EXPECT_FALSE(face.FindSyllable(3));
}

TEST(SymbolShaping, TakesAGlyphForEachByte) {
  const std::string font = SmallTrueType{.char_maps = {{3, 0, {{0xF041, 2}, {0xF0E4, 3}}}}}.Build();
  FreeTypeLibrary library;
  // E4 alone is not valid UTF-8. With a symbol map a byte is looked up at 0xF000 plus its value,
  // so it finds 0xF0E4, while the result reports the plain byte.
  std::string_view text = "A\xE4";
  std::vector<ShapedGlyph> glyphs;
  TextShaper().Shape(text, glyphs, *library.GetFaceFromMemory(BytesOf(font), 2000, 72)->GetShaperFont(), 0.5,
                     {7, 8}, {10, 0}, 0);
  EXPECT_THAT(glyphs, ElementsAre(ShapedGlyph{7, 8, 2, 610, 'A', 1}, ShapedGlyph{612, 8, 3, 660, 0xE4, 1}));
}

}  // namespace
}  // namespace flx::FT
