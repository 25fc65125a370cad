/*
 * Checks how a text style leads to a font, and how that font shapes text and measures lines.
 * LayoutFonts gives a LayoutFont for a style; its ShapeText returns the glyphs in one row, divided
 * into pieces of one face each. Many expected names and widths depend on the installed fonts.
 * Sizes are often chosen so that a layout unit equals a unit of the font: at 40 units to the
 * point, 51.2 points are 2,048 and 25 points are 1,000.
 */
#include "Layout/Fonts/LayoutFonts.h"

#include <cstdlib>
#include <fstream>
#include <iterator>

#include <gmock/gmock.h>

#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeFace.h"
#include "FontSupport/TestFonts.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/StandardFontProvider.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {
namespace {

using testing::ElementsAre;

SimpleTextStyle MakeStyle(std::string_view family, double size = 12) {
  return SimpleTextStyle().SetFontFace(family).SetPointSize(size);
}

// The face's name before the characters that it shows, for each piece; "?" for what no face has.
std::string Describe(const ShapedText& text) {
  std::string description;
  // What is left of the glyphs. Each piece takes its count from the front, and nothing may remain
  // after the last one.
  std::span<const ShapedGlyph> glyphs = text.glyphs;
  for (const ShapedText::Piece& piece : text.pieces) {
    description += piece.face->GetPostScriptName() + ':';
    for (const ShapedGlyph& glyph : glyphs.first(piece.glyph_count)) {
      // Glyph 0 means a missing character only if it stands for bytes of the text.
      const bool is_missing = glyph.glyph_index == 0 && glyph.byte_count > 0;
      description += is_missing ? "?" : glyph.code_point < 128 ? std::string(1, glyph.code_point) : "*";
    }
    description += ' ';
    glyphs = glyphs.subspan(piece.glyph_count);
  }
  EXPECT_TRUE(glyphs.empty());
  return description;
}

TEST(LayoutFonts, FindsFontsOfTheSameWidths) {
  const struct {
    const char* family;
    bool bold, italic;
    const char* found;
  } cases[] = {
      {"Calibri", false, false, "Carlito"},
      {"Calibri Light", false, true, "Carlito-Italic"},
      {"Cambria", true, false, "Caladea-Bold"},
      {"Arial", true, true, "LiberationSans-BoldItalic"},
      {"Times New Roman", false, false, "LiberationSerif"},
      {"Courier New", false, false, "LiberationMono"},
      {"Consolas", false, false, "LiberationMono"},
      {"No Such Font", false, false, "LiberationSans"},
  };
  RunInfo run_info;
  LayoutFonts fonts(nullptr, &run_info);
  for (const auto& c : cases) {
    const SimpleTextStyle style = MakeStyle(c.family, 10.5).SetBold(c.bold).SetItalic(c.italic);
    EXPECT_EQ(fonts.GetFont(style)->GetFace()->GetPostScriptName(), c.found) << c.family;
    // An equal style has to give the very same font, even if the style is a copy.
    EXPECT_EQ(fonts.GetFont(style), fonts.GetFont(SimpleTextStyle(style)));
  }
  // The message names the font that was asked for, not the Liberation Sans that was found.
  EXPECT_THAT(std::string(run_info.GetSink().GetOutput()),
              testing::HasSubstr("found Arial Bold Italic 10.5pt using the SystemFontProvider"));
}

TEST(LayoutFonts, TakesWhatAFontLacksFromAnother) {
  LayoutFonts fonts;
  // Text is split only where the face changes: two Chinese characters make three pieces of one
  // word. What no font has stays with the first font and shows as "?".
  const struct {
    const char *text, *shown;
  } cases[] = {
      {"abc", "LiberationSans:abc "},
      {"\u0416\u2022", "LiberationSans:** "},
      {"a\u6F22\u5B57b", "LiberationSans:a NotoSansCJKjp-Regular:** LiberationSans:b "},
      // The mark stays with its letter, and the hyphen has a lookalike.
      {"x\u0302-\u2011", "LiberationSans:x*-* "},
      {"\u00AD\U000F1234", "LiberationSans:*? "},
      {"a\xFF\xC3", "LiberationSans:a DejaVuSans:** "},
  };
  for (const auto& c : cases) {
    const std::string_view text = c.text;
    const ShapedText shaped = fonts.GetFont(MakeStyle("Arial"))->ShapeText(text);
    EXPECT_EQ(Describe(shaped), c.shown);
    // The byte counts have to add up to the whole text, even for broken UTF-8 such as a lone \xFF
    // or a \xC3 that is cut off. Otherwise places in the glyphs couldn't be traced back to the
    // text.
    std::size_t byte_count = 0;
    for (const ShapedGlyph& glyph : shaped.glyphs) byte_count += glyph.byte_count;
    EXPECT_EQ(byte_count, text.size()) << c.shown;
  }
}

// Liberation Sans has 2,048 units to the em: "a" and the digits have 1139, "V" and "A" 1366. Kerning brings
// these two 152 units closer.
TEST(LayoutFonts, MeasuresText) {
  LayoutFonts fonts;
  const SimpleTextStyle style = MakeStyle("Arial", 51.2);  // one layout unit for each of the font's
  const auto get_width = [&](const SimpleTextStyle& style, std::string_view text) {
    return fonts.GetFont(style)->ShapeText(text).width;
  };
  EXPECT_EQ(get_width(style, "a1"), 2 * 1139);
  // Without a request for kerning the pair keeps its full width.
  EXPECT_EQ(get_width(style, "AV"), 2 * 1366);
  EXPECT_EQ(get_width(SimpleTextStyle(style).SetKerning(true), "AV"), 2 * 1366 - 152);
  // The spacing follows each character, the last one too, which makes 2 * 100.
  EXPECT_EQ(get_width(SimpleTextStyle(style).SetSpacingAdjust(100), "a1"), 2 * 1139 + 200);
  EXPECT_EQ(get_width(style, ""), 0);
  // The control characters and the soft hyphen take no room, so just the "a" counts.
  EXPECT_EQ(get_width(style, "a\x01\u0090\u00AD"), 1139);
  // At 1 point an "a" is 1139 * 40 / 2048 = 22.246 units wide. Rounded one by one, 100,000 of them
  // would come to 2,200,000, far outside the tolerance.
  const std::string long_word(100000, 'a');
  EXPECT_NEAR(get_width(MakeStyle("Arial", 1), long_word), 2224609, 50);

  // The words that are remembered are given up now and then.
  for (int i = 0; i < 50000; ++i) EXPECT_EQ(get_width(style, std::to_string(100000 + i)), 6 * 1139);

  const ShapedText shaped = fonts.GetFont(MakeStyle("Arial", 51.2))->ShapeText("1a");
  // Place, glyph, advance, character and byte count: the second glyph begins at 1139, where the
  // first one ends.
  EXPECT_THAT(shaped.glyphs, ElementsAre(ShapedGlyph{0, 0, shaped.glyphs[0].glyph_index, 1139, '1', 1},
                                         ShapedGlyph{1139, 0, shaped.glyphs[1].glyph_index, 1139, 'a', 1}));
}

TEST(LayoutFonts, ShowsChineseCharactersAsTheirLanguageDoes) {
  SimpleFlowDocument document;
  // This language decides where a style names none, or one such as "en-US" that says nothing about
  // Chinese characters.
  document.DefaultParagraphStyle().TextStyle().SetFontFace("Arial").SetEastAsianLanguage(
      FontSupport::FindEastAsianLanguage("zh-CN"));
  LayoutFonts fonts(&document);
  const struct {
    const char *language, *shown;
  } cases[] = {{"", "NotoSansCJKsc-Regular:** "},        {"en-US", "NotoSansCJKsc-Regular:** "},
               {"zh-Hans", "NotoSansCJKsc-Regular:** "}, {"zh-Hant", "NotoSansCJKtc-Regular:** "},
               {"zh-TW", "NotoSansCJKtc-Regular:** "},   {"zh-HK", "NotoSansCJKhk-Regular:** "},
               {"ko-KR", "NotoSansCJKkr-Regular:** "},   {"ja", "NotoSansCJKjp-Regular:** "}};
  for (const auto& c : cases) {
    const SimpleTextStyle style =
        MakeStyle("Arial").SetEastAsianLanguage(FontSupport::FindEastAsianLanguage(c.language));
    EXPECT_EQ(Describe(fonts.GetFont(style)->ShapeText("\u6F22\u5B57")), c.shown) << c.language;
    // The language must not change the font of Latin letters.
    EXPECT_EQ(Describe(fonts.GetFont(style)->ShapeText("a")), "LiberationSans:a ");
  }
  // Its serifs say nothing of theirs.
  EXPECT_EQ(Describe(fonts.GetFont(MakeStyle("Times New Roman"))->ShapeText("\u6F22")),
            "NotoSansCJKsc-Regular:* ");
  // Serifs for these characters have to be asked for by themselves.
  EXPECT_EQ(Describe(fonts.GetFont(MakeStyle("Arial").SetEastAsianSerifs(true))->ShapeText("\u6F22")),
            "NotoSerifCJKsc-Regular:* ");
}

TEST(LayoutFonts, PlacesMarksWhereTheirLetterBeginsOnTheLeft) {
  LayoutFonts fonts;
  // The fonts draw a shadda before a vowel, wherever it stands in the text.
  for (const char* const text :
       {"\u0645\u064E\u0651\u062F", "\u0645\u0651\u064E\u062F", "\u05E9\u05B8\u05C1\u05DD"}) {
    const std::span<const ShapedGlyph> glyphs = fonts.GetFont(MakeStyle("Arial"))->ShapeText(text).glyphs;
    ASSERT_EQ(glyphs.size(), 4) << text;
    // Glyph 0 is the first letter, 1 and 2 are its marks and 3 is the next letter. The marks sit
    // at the start of their letter and have no advance, so glyph 3 follows directly on glyph 0,
    // give or take a unit of rounding.
    for (const ShapedGlyph& mark : glyphs.subspan(1, 2)) {
      EXPECT_EQ(mark.x, 0) << text;
      EXPECT_EQ(mark.advance, 0) << text;
    }
    // Both marks have to be drawn, not one of them twice.
    EXPECT_NE(glyphs[1].glyph_index, glyphs[2].glyph_index) << text;
    EXPECT_NEAR(glyphs[3].x, glyphs[0].advance, 1) << text;
  }
}

TEST(LayoutFonts, JoinsLigaturesOnlyOnRequest) {
  LayoutFonts fonts;
  const auto count_glyphs = [&](const SimpleTextStyle& style) {
    int count = 0;
    // Glyph 0 draws nothing here and isn't counted, so a ligature comes to one even if the list
    // keeps a place for the second letter.
    for (const ShapedGlyph& glyph : fonts.GetFont(style)->ShapeText("fi").glyphs)
      count += glyph.glyph_index != 0;
    return count;
  };
  EXPECT_EQ(count_glyphs(MakeStyle("DejaVu Sans")), 2);
  EXPECT_EQ(count_glyphs(MakeStyle("DejaVu Sans").SetStandardLigatures(true)), 1);
}

// Liberation Sans asks for 1854 units above the baseline, 434 below it and a gap of 67, which goes above.
TEST(LayoutFonts, GivesTheHeightOfLines) {
  LayoutFonts fonts;
  const LineMetrics& metrics = fonts.GetFont(MakeStyle("Arial", 51.2))->GetLineMetrics();
  EXPECT_EQ(metrics.ascent, 1854 + 67);
  EXPECT_EQ(metrics.descent, 434);
  EXPECT_EQ(metrics.line_gap, 0);
  // The face's own values leave out the gap that was added to the ascent above.
  EXPECT_EQ(metrics.face_ascent, 1854);
  EXPECT_EQ(metrics.face_descent, 434);

  // Caladea has 1050 for Windows, but asks for its own 900 of 1000.
  const LineMetrics& own = fonts.GetFont(MakeStyle("Cambria", 25))->GetLineMetrics();
  EXPECT_EQ(own.ascent, 900);
  EXPECT_EQ(own.descent, 250);
  EXPECT_EQ(own.line_gap, 0);

  // Whatever is installed in their place.
  for (const char* const family : {"Georgia", "Times", "helvetica", "Helvetica;Arial"}) {
    const LineMetrics& asked = fonts.GetFont(MakeStyle(family, 25))->GetLineMetrics();
    // Only the sum is compared, within 7 units for an em of 1,000, because the fonts that stand in
    // may divide it differently.
    EXPECT_NEAR(asked.ascent + asked.descent + asked.line_gap, 1143, 7) << family;
  }
}

// Liberation Sans with other heights for Windows.
SimpleFlowDocument::FontData MakeFont(std::uint16_t ascent, std::uint16_t descent) {
  std::ifstream file(s_liberation_sans, std::ios::binary);
  std::string font(std::istreambuf_iterator<char>(file), {});
  // An entry in the font's table directory has a tag of 4 bytes, a checksum of 4 and then the
  // table's offset, highest byte first. The first "OS/2" in the file is taken to be that tag.
  const std::span<const std::uint8_t> entry = BytesOf(font).subspan(font.find("OS/2") + 8, 4);
  const std::size_t table = entry[0] << 24 | entry[1] << 16 | entry[2] << 8 | entry[3];
  // The ascent and descent for Windows lie next to each other, 74 bytes into this table, and are
  // replaced in place so that no offset changes.
  font.replace(table + 74, 4, PDF::Words({ascent, descent}));
  return std::make_shared<const std::vector<std::uint8_t>>(font.begin(), font.end());
}

TEST(LayoutFonts, HasNoGapWhereTheHeightsForWindowsHoldIt) {
  // The font asks for 2288 units and a gap of 67.
  const struct {
    std::uint16_t ascent, descent;
    // The larger of 2288 + 67 = 2355 and the sum of both heights. 1884 + 434 = 2318 is filled up
    // with 37 units, while 1884 + 534 = 2418 already exceeds it and gets no gap.
    int height;
  } cases[] = {{1854, 434, 2355}, {1884, 434, 2355}, {1884, 534, 2418}, {1800, 434, 2355}};
  for (const auto& c : cases) {
    SimpleFlowDocument document;
    document.AddEmbeddedFont("Own", MakeFont(c.ascent, c.descent));
    LayoutFonts fonts(&document);
    const LineMetrics& metrics = fonts.GetFont(MakeStyle("Own", 51.2))->GetLineMetrics();
    EXPECT_EQ(metrics.ascent + metrics.descent + metrics.line_gap, c.height) << c.ascent;
    // What is filled up never goes below the baseline.
    EXPECT_EQ(metrics.descent, c.descent);
  }
}

TEST(LayoutFonts, MakesScriptsSmallerAndMovesThem) {
  LayoutFonts fonts;
  const SimpleTextStyle normal = MakeStyle("Times New Roman", 11);
  const FT::FreeTypeFace& face = *fonts.GetFont(normal)->GetFace();
  // Width and height in 64ths of a point: 11 * 64 = 704.
  EXPECT_EQ(ActualPointSize(normal, face), std::pair(704u, 704u));
  const SimpleTextStyle raised = SimpleTextStyle(normal).SetSuperScript(true).SetPointSize(12);
  // Of 2,048 units: 1434 wide, 1331 high.
  EXPECT_EQ(ActualPointSize(raised, face), std::pair(538u, 499u));
  // Values of y grow downwards: a superscript is negative, a subscript positive.
  EXPECT_EQ(fonts.GetFont(raised)->ShapeText("2").glyphs[0].y, -147);
  EXPECT_GT(fonts.GetFont(SimpleTextStyle(normal).SetSubScript(true))->ShapeText("2").glyphs[0].y, 0);
  // Huge sizes are held at 1638 points, 1638 * 64 = 104832.
  EXPECT_EQ(ActualPointSize(MakeStyle("Arial", 1e9), face), std::pair(104832u, 104832u));
}

TEST(LayoutFonts, RaisesTextAndItsLine) {
  LayoutFonts fonts;
  const SimpleTextStyle normal = MakeStyle("Arial", 10);
  const LineMetrics line = fonts.GetFont(normal)->GetLineMetrics();
  LayoutFont& raised = *fonts.GetFont(SimpleTextStyle(normal).SetRise(80));
  EXPECT_EQ(raised.ShapeText("2").glyphs[0].y, -80);
  // The line grows just on the side to which the text moves. The other side keeps its height, as
  // the lowered text below shows in reverse.
  EXPECT_EQ(raised.GetLineMetrics().ascent, line.ascent + 80);
  EXPECT_EQ(raised.GetLineMetrics().descent, line.descent);
  LayoutFont& lowered = *fonts.GetFont(SimpleTextStyle(normal).SetRise(-80));
  EXPECT_EQ(lowered.ShapeText("2").glyphs[0].y, 80);
  EXPECT_EQ(lowered.GetLineMetrics().ascent, line.ascent);
  EXPECT_EQ(lowered.GetLineMetrics().descent, line.descent + 80);
}

TEST(LayoutFonts, TellsWhichFontTookThePlaceOfAnother) {
  // Choosing a replacement isn't enough for a message: the font has to be used for text that shows
  // it, which a space doesn't. An empty message means that there was none at all.
  const struct {
    const char *family, *text, *message;
  } cases[] = {
      {"No Such Font", "a", "No Such Font isn't installed, and Liberation Sans takes its place"},
      {"No Such Font", " ", ""},
      {"No Such Font", "\u2610", ""},
      {"Liberation Sans", "a", ""},
      // These two have the same widths.
      {"Arial", "a", ""},
      {"Calibri", "a", ""},
      {"Calibri Light", "a", ""},
  };
  for (const auto& c : cases) {
    RunInfo run_info;
    LayoutFonts fonts(nullptr, &run_info);
    // Regular and bold both fall back to the same family, and the message must still come once.
    for (const bool is_bold : {false, true})
      fonts.GetFont(MakeStyle(c.family).SetBold(is_bold))->ShapeText(c.text);
    std::string messages;
    for (std::size_t i = 0; i < run_info.GetSink().GetMessageCount(); ++i)
      messages += run_info.GetSink().GetMessageText(i);
    EXPECT_EQ(messages, c.message) << c.family;
  }
}

TEST(LayoutFonts, MakesSmallCapitalsSmallerButNotTheirLine) {
  LayoutFonts fonts;
  const SimpleTextStyle normal = MakeStyle("Arial", 10);
  const SimpleTextStyle small = SimpleTextStyle(normal).SetAllCaps(true).SetSmallCaps(true);
  const FT::FreeTypeFace& face = *fonts.GetFont(normal)->GetFace();
  // Four fifths of the size: 10 * 64 = 640 becomes 512.
  EXPECT_EQ(ActualPointSize(small, face), std::pair(512u, 512u));
  // The line keeps the height of full size, so lines with and without small capitals stay equally
  // far apart.
  EXPECT_EQ(fonts.GetFont(small)->GetLineMetrics().ascent, fonts.GetFont(normal)->GetLineMetrics().ascent);
}

TEST(LayoutFonts, PrefersTheFontsOfTheDocument) {
  SimpleFlowDocument document;
  // A Times program under the name of Arial: the widths further down then prove that the
  // document's font was taken and not an installed one.
  document.AddEmbeddedFont("Arial", GetStandardFontProgram(PDF::Font::e_times_roman));
  // Nine bytes that are no font at all.
  document.AddEmbeddedFont("Courier New", std::make_shared<const std::vector<std::uint8_t>>(9, 'x'));
  document.DefaultParagraphStyle().TextStyle().SetFontFace("Arial");
  LayoutFonts fonts(&document);
  const SimpleTextStyle no_family = SimpleTextStyle().SetPointSize(25);  // an em of 1,000 units
  // A style without a family takes the one of the document's default paragraph style.
  EXPECT_EQ(fonts.GetFont(no_family), fonts.GetFont(MakeStyle("Arial", 25)));
  // The program has no tables, only about 230 characters. An "m" takes 778 thousandths, an "i" 278.
  const ShapedText shaped = fonts.GetFont(no_family)->ShapeText("mi\u00A0\u0416");
  // The Cyrillic letter isn't in the program and makes the second piece, from a font that does
  // have it.
  EXPECT_EQ(shaped.pieces.size(), 2);
  EXPECT_EQ(shaped.glyphs[1].x, 778);
  EXPECT_EQ(shaped.glyphs[2].x, 778 + 278);
  EXPECT_NE(shaped.glyphs[3].glyph_index, 0);
  // A damaged font is passed over.
  EXPECT_EQ(fonts.GetFont(MakeStyle("Courier New"))->GetFace()->GetPostScriptName(), "LiberationMono");
}

TEST(LayoutFonts, KeepsALetterAndItsMarkTogether) {
  LayoutFonts fonts;
  // The font has the "y" with this mark in one piece, but neither the mark nor such an "x".
  const ShapedText shaped = fonts.GetFont(MakeStyle("Calibri"))->ShapeText("y\u0302x\u0302");
  // The "x" moves to the other font together with its mark, although Carlito has an "x". Split up,
  // the mark could not be placed on its letter.
  ASSERT_EQ(shaped.pieces.size(), 2);
  EXPECT_EQ(Describe(shaped).substr(0, 11), "Carlito:y* ");
  // Which font takes over is left open, as long as it lacks nothing.
  EXPECT_EQ(Describe(shaped).find('?'), std::string::npos);
}

// For settings that hold to the end of the process.
void LayOutWithoutInstalledFonts() {
  // Fontconfig reads this when it starts, so it has to be set before the fonts are made.
  setenv("FONTCONFIG_FILE", "/dev/null", 1);
  LayoutFonts fonts;
  const ShapedText shaped = fonts.GetFont(MakeStyle("Georgia", 25))->ShapeText("mi");
  // An em of 1,000 units, and the widths of Times.
  EXPECT_EQ(shaped.width, 778 + 278);
}

TEST(LayoutFonts, WorkWithoutInstalledFonts) {
  // This style runs the test in a newly started process, where fontconfig hasn't been set up by
  // other tests. The changed environment ends with it.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // A failed EXPECT doesn't stop the child process, so its result is handed over as the exit code:
  // 0 if nothing failed.
  EXPECT_EXIT((LayOutWithoutInstalledFonts(), std::exit(testing::Test::HasFailure())),
              testing::ExitedWithCode(0), "");
}

TEST(StandardFontProvider, AnswersEachRequest) {
  // An unknown or empty family still gets an answer, at worst Helvetica, and the style selects the
  // variant: italic gives the oblique one.
  const struct {
    const char* family;
    std::uint32_t style;
    PDF::Font::StandardType1Font type;
  } cases[] = {
      {"Georgia", 0, PDF::Font::e_times_roman},
      {"MS Sans Serif", FontSupport::FontRequest::e_italic, PDF::Font::e_helvetica_oblique},
      {"Courier New", FontSupport::FontRequest::e_bold, PDF::Font::e_courier_bold},
      {"", 0, PDF::Font::e_helvetica},
  };
  FT::FreeTypeLibrary library;
  for (const auto& c : cases) {
    FontSupport::FontRequest request;
    request.AssignName(c.family);
    request.SetStyle(c.style);
    EXPECT_EQ(FindSimilarStandardFont(request), c.type) << c.family;
    EXPECT_TRUE(StandardFontProvider(library).FindFont(request, 640, 72));
  }
}

}  // namespace
}  // namespace flx::Layout
