/*
 * Checks how bracketed markers, text regions and images on a page are exchanged, using pages built
 * from short content strings. A test loads a replacer with AddMarker or a region call, runs
 * Process on a page and reads the page back as text, glyph boxes, content or pixels. Expected
 * coordinates follow from a fixed glyph width, so a changed layout rule shows up as a different
 * number. Settings and the styles found stay in the replacer from one Process call to the next,
 * and some tests rely on that.
 */
#include "PDF/Edit/Replace/ContentReplacer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/PageText.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

// Glyphs of size 10 are 6 wide.
const std::string s_resources =
    "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> /XObject << /X 100 0 R >> >>";

ContentReplacer MakeReplacer() {
  ContentReplacer replacer;
  replacer.AddMarker(UString(u"NAME"), UString(u"Al"));
  replacer.AddMarker(UString(u"A B"), UString(u"a longer text"));
  // An empty value removes the marker with its brackets and leaves its neighbours: "a [NONE]. b"
  // becomes "a . b".
  replacer.AddMarker(UString(u"NONE"), UString());
  // Letters that run from right to left, then digits that run from left to right. Read from the
  // left, the filled text is 12, U+05D1, U+05D0.
  replacer.AddMarker(UString(u"HEBREW"), UString(u"\u05D0\u05D1 12"));
  return replacer;
}

// From the left.
void ExpectFirstLine(const PDFDoc& doc, double start, double end, const char* name) {
  // Reads the page anew after Process, so the numbers come from the rewritten content.
  TextExtractor extractor;
  extractor.Begin(doc.GetPage(1));
  const Rect line = extractor.GetFirstLine().GetBBox();
  EXPECT_NEAR(line.x1, start, 0.1) << name;
  EXPECT_NEAR(line.x2, end, 0.1) << name;
}

TEST(ContentReplacer, FillsMarkersAndClosesTheLineUp) {
  // Keys that differ in case or by one character stay as they are, and a marker may be split over
  // the strings of a TJ. Glyphs under the all-zero matrix don't appear in the text read back. In
  // the last row the line break stands for the blank in "A B": the value goes where the marker
  // starts, and "now" stays on the second line.
  const struct {
    const char *content, *text;
  } cases[] = {
      {"(Hi [NAME], bye) Tj", "Hi Al, bye\n"},
      {"([A B], [NAME]. end) Tj", "a longer text, Al. end\n"},
      {"[([NA) -5 (ME]) -5 (, bye)] TJ", "Al, bye\n"},
      {"(a [NONE]. b) Tj", "a . b\n"},
      {"(a [HEBREW])Tj", "a 12 \u05D1\u05D0\n"},
      {"([name] [NAME-] [NAME ] [OTHER]) Tj", "[name] [NAME-] [NAME ] [OTHER]\n"},
      {"0 2 -2 0 300 100 Tm ([NAME], up) Tj", "Al, up\n"},
      {"-1 0 0 -1 300 100 Tm ([NAME], back) Tj", "Al, back\n"},
      {"0 0 0 0 0 0 Tm (unseen) Tj 1 0 0 1 9 9 Tm (x [NAME]) Tj", "x Al\n"},
      {"(see [A) Tj 0 -12 Td (B] now) Tj", "see a longer text\nnow\n"},
  };
  for (const auto& c : cases) {
    // Rows with a Tm of their own override this Td, because Tm sets the text matrix outright.
    PDFDoc doc =
        PagesDoc().AddPage(std::string("BT /F 10 Tf 100 700 Td ") + c.content + " ET").Open(s_resources);
    MakeReplacer().Process(doc.GetPage(1));
    EXPECT_EQ(GetText(doc.GetPage(1)), c.text);
  }
}

TEST(ContentReplacer, KeepsLinesOnThePage) {
  // The marker has 5 glyphs and is 30 wide, its value 13 and 78. From 570 the line would end at
  // 648; moved back by 48 it starts at 522 and still ends at 600. The turned line moves along its
  // own direction, from y 740 to 692.
  const struct {
    const char* content;
    Common::Point start;
    // The last line starts at 30, and a move by 48 would put that at -18. It stays where it is and
    // is counted instead.
    std::size_t overfull_line_count;
  } cases[] = {
      {"400 700 Td ([A B]) Tj", {400, 700}, 0},
      // The new text is 48 longer.
      {"570 700 Td ([A B]) Tj", {522, 700}, 0},
      {"0 1 -1 0 100 740 Tm ([A B]) Tj", {100, 692}, 0},
      {"558 700 Td (x [A B]) Tj", {510, 700}, 0},
      {"30 700 Td (as wide as the page, from its left edge to where the marker at its right ends: xxx xxx [A "
       "B]) "
       "Tj",
       {30, 700},
       1},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc().AddPage(std::string("BT /F 10 Tf ") + c.content + " ET").Open(s_resources);
    // A new replacer for each row, so that the count can't include the line of an earlier row.
    ContentReplacer replacer = MakeReplacer();
    replacer.Process(doc.GetPage(1));
    EXPECT_EQ(replacer.CountOverfullLines(), c.overfull_line_count) << c.content;
    TextExtractor extractor;
    extractor.Begin(doc.GetPage(1));
    // The foot of a letter is below its line.
    EXPECT_LT(Common::Length(extractor.GetData()->GetCharQuad(0)[0] - c.start), 3) << c.content;
  }
}

TEST(ContentReplacer, MovesOnlyTheTextOfTheMarker) {
  // [NAME] is 36 wide and "Al" 12, so text that belongs to the line moves left by 24: from 142 to
  // 118, or from 140 to 116 with the gap of 4 kept. A gap of 9 made by Td, from 136 to 145, makes
  // a cell, and "next" stays. The same gap made by a number inside one TJ moves along, from 145 to
  // 121.
  const struct {
    const char* content;
    // Of the word behind the marker.
    double start;
    // The value of [A B] ends at 178. It runs into a cell at 145, which makes the line overfull,
    // but not into one at 190.
    std::size_t overfull_line_count;
  } cases[] = {
      {"([NAME] next) Tj", 118, 0},
      {"([NAME]) Tj 40 0 Td (next) Tj", 116, 0},
      // Behind two blanks that are drawn, and in smaller letters behind one that isn't.
      {"([NAME]  ) Tj (next) Tj", 124, 0},
      {"([NAME]) Tj 42 0 Td /F 4 Tf (next) Tj", 118, 0},
      // A cell.
      {"([NAME]) Tj 45 0 Td (next) Tj", 145, 0},
      {"([A B]) Tj 45 0 Td (next) Tj", 145, 1},
      {"([A B]) Tj 90 0 Td (next) Tj", 190, 0},
      // A justified line, as programs write it that widen the blanks with numbers.
      {"[([NAME]) -900 (next)] TJ", 121, 0},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc().AddPage(std::string("BT /F 10 Tf 100 700 Td ") + c.content + " ET").Open(s_resources);
    ContentReplacer replacer = MakeReplacer();
    EXPECT_EQ(replacer.Process(doc.GetPage(1)), 1U) << c.content;
    EXPECT_EQ(replacer.CountOverfullLines(), c.overfull_line_count) << c.content;
    TextExtractor extractor;
    extractor.Begin(doc.GetPage(1));
    const std::size_t next = extractor.GetData()->GetText().find(u"next");
    // Ends the test here, since npos must not reach GetCharQuad as an index. The quads are
    // numbered like the characters of GetText.
    ASSERT_NE(next, std::u16string::npos) << c.content;
    EXPECT_NEAR(extractor.GetData()->GetCharQuad(next)[0].x, c.start, 0.1) << c.content;
  }
}

// A to F are letters of Hebrew, Thai and Arabic.
std::string MakeOtherFonts() {
  std::string widths;
  // One width for each code from 32 to 127, to match /FirstChar 32, so these glyphs too are 6 wide
  // at size 10. /Differences starts at 65, which is the letter A.
  for (int code = 32; code < 128; ++code) widths += "600 ";
  return "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier /FirstChar 32 /Widths [" + widths +
         "] /Encoding << /Differences [65 /uni05D0 /uni05D1 /uni0E2D /uni0E31 /uni0E48 /uniFEDF] >> >> >> >>";
}

TEST(ContentReplacer, KeepsLinesFromTheRightOnThePage) {
  // The line has 10 glyphs and runs from 100 to 160. Its right end stays while the marker grows
  // from 24 to 60, so it starts at 64. From 20 it would start at -16; there it keeps its left end
  // and runs to 116.
  const struct {
    const char* content;
    double start, end;
    // In the last row the x at 90 to 96 blocks the way to the right, so the line does start at
    // -16. Its first three glyphs end at 2, where the text that is read begins.
    std::size_t overfull_line_count;
  } cases[] = {
      // The new text is 36 longer.
      {"100 700 Td (BA [BA] BB) Tj", 64, 160, 0},
      {"20 700 Td (BA [BA] BB) Tj", 20, 116, 0},
      // Text on both sides. What lies outside the page isn't read.
      {"20 700 Td (BA [BA] BB) Tj 70 0 Td (x) Tj", 2, 96, 1},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc().AddPage(std::string("BT /F 10 Tf ") + c.content + " ET").Open(MakeOtherFonts());
    ContentReplacer replacer;
    // The key is in reading order, with U+05D0 first, while the content draws the same letters
    // from left to right as BA.
    replacer.AddMarker(UString(u"\u05D0\u05D1"), UString(u"XXXXXXXXXX"));
    EXPECT_EQ(replacer.Process(doc.GetPage(1)), 1U) << c.content;
    EXPECT_EQ(replacer.CountOverfullLines(), c.overfull_line_count) << c.content;
    ExpectFirstLine(doc, c.start, c.end, c.content);
  }
}

TEST(ContentReplacer, ReadsMarkersOfOtherScripts) {
  // X is 6 wide, so a marker of four glyphs shrinks by 18. The Hebrew line keeps its right end and
  // runs from 118 to 160; the Thai one keeps its left end and runs from 100 to 142. The Arabic
  // marker has three glyphs, so that line starts 12 further right, at 112.
  const struct {
    const char *content, *marker;
    // Of the line's first and last letter, from the left.
    double start, end;
  } cases[] = {
      {"(BA [BA] BB) Tj", "\u05D0\u05D1", 118, 160},
      {"(CD [CD] CC) Tj", "\u0E2D\u0E31", 100, 142},
      // Marks in another order, a blank that isn't typed, a letter in the shape that it has in a word.
      {"(CD [CED ] CC) Tj", "\u0E2D\u0E31\u0E48", 100, 142},
      {"(BA [F] BB) Tj", "\u0644", 112, 154},
      // Letters that cross each other are read as two lines.
      {"([CC) Tj 18 0 Td (D) Tj -4 0 Td (D] CC) Tj", "\u0E2D\u0E2D\u0E31\u0E31", 100, 124},
  };
  // In the last row the second D is drawn at 114, left of the first at 118. The marker is still
  // found whole: X ends at 106, and the three glyphs behind it end at 124.
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc().AddPage(std::string("BT /F 10 Tf 100 700 Td ") + c.content + " ET").Open(MakeOtherFonts());
    ContentReplacer replacer;
    replacer.AddMarker(UString(c.marker, UString::e_utf8), UString(u"X"));
    EXPECT_EQ(replacer.Process(doc.GetPage(1)), 1U) << c.content;
    ExpectFirstLine(doc, c.start, c.end, c.content);
  }
}

TEST(ContentReplacer, ChangesACopyOfASharedForm) {
  PDFDoc doc = PagesDoc()
                   .AddPage("1 0 0 1 10 0 cm /Span << /ActualText (old) /Lang (en) >> BDC /X Do EMC")
                   .AddPage("/X Do")
                   .AddStream(100, "/Subtype /Form /BBox [0 0 200 200] /Matrix [2 0 0 2 0 0]",
                              "BT /F 10 Tf 5 5 Td ([NAME]) Tj ET")
                   .Open(s_resources);
  MakeReplacer().Process(doc.GetPage(1));
  // Both pages draw object 100, so a change made in the form itself would show here.
  EXPECT_EQ(GetText(doc.GetPage(2)), "[NAME]\n");
  // /ActualText stands in for the drawn glyphs and would go on saying "old", so it has to go;
  // /Lang still holds and stays.
  EXPECT_THAT(GetContentText(doc.GetPage(1).GetContents()), testing::HasSubstr("/Span <</Lang(en)>> BDC"));
  TextExtractor extractor;
  extractor.Begin(doc.GetPage(1));
  EXPECT_EQ(extractor.GetFirstLine().FirstWord().GetText(), u"Al");
  // The text starts at 5 in the form, doubled by /Matrix and moved 10 by cm: 5 * 2 + 10 = 20.
  EXPECT_NEAR(extractor.GetFirstLine().GetBBox().x1, 20, 0.01);
}

TEST(ContentReplacer, DelimitersOnlyTrimTheKey) {
  PDFDoc doc = PagesDoc().AddPage("BT /F 10 Tf 9 9 Td ([xNAMEx]) Tj ET").Open(s_resources);
  ContentReplacer replacer = MakeReplacer();
  // The marker with its brackets has 8 characters, so 13 can't be cut from its front. The call
  // below must leave the marker in place for the second one.
  replacer.SetMarkerDelimiters(UString(u"much too long"), UString());
  EXPECT_THROW(replacer.Process(doc.GetPage(1)), std::out_of_range);
  // Two characters go at either end, "[x" and "x]", which leaves NAME. The braces aren't compared
  // with the page, where there are none.
  replacer.SetMarkerDelimiters(UString(u"{{"), UString(u"}}"));
  replacer.Process(doc.GetPage(1));
  EXPECT_EQ(GetText(doc.GetPage(1)), "Al\n");
}

TEST(ContentReplacer, SetsTheTextOfARegionInTheStyleItFound) {
  // Size 5 under a matrix that doubles it shows as 10. "old" runs from 142 to 160, inside the
  // region that starts at 140; the marker ends at 136, outside it.
  PDFDoc doc = PagesDoc()
                   .AddPage("1 0 0 rg BT /F 5 Tf 2 0 0 2 100 700 Tm ([NAME] old) Tj ET")
                   .AddPage("")
                   .Open(s_resources);
  ContentReplacer replacer = MakeReplacer();
  replacer.AddTextRegion({140, 690, 200, 712}, UString(u"new"));
  replacer.AddTextRegion({0, 0, 99, 99}, UString(u"unused"));
  replacer.Process(doc.GetPage(1));
  EXPECT_THAT(GetText(doc.GetPage(1)), testing::MatchesRegex("Al\\snew\n"));

  doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  // This page has no text to take a style from, so "new" appears in the one that its region met on
  // page 1, even after a save. The other region met no text there and sets nothing, which leaves
  // one word.
  replacer.Process(doc.GetPage(2));
  TextExtractor extractor;
  extractor.Begin(doc.GetPage(2));
  ASSERT_EQ(extractor.CountWords(), 1);
  const TextExtractor::Style style = extractor.GetFirstLine().GetStyle();
  EXPECT_NEAR(style.GetFontSize(), 10, 1e-3);
  EXPECT_THAT(style.GetColor(), testing::ElementsAre(255, 0, 0));
}

TEST(ContentReplacer, ExchangesTheImageThatFitsBest) {
  const std::string pixel =
      "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB /Filter /ASCIIHexDecode";
  // The first image covers x from 0 to 20. The second cm moves by 1 in units already scaled by 20,
  // so the second image covers 20 to 40.
  DrawnPage page("20 0 0 40 0 0 cm /X Do 1 0 0 1 1 0 cm /X Do", "/XObject << /X 5 0 R >>");
  page.AddStream(5, pixel, "FF0000>").AddStream(6, pixel, "0000FF>");
  ContentReplacer replacer;
  replacer.AddImageRegion({15, 0, 40, 40}, page.GetDoc().GetSDFDoc().GetObj(6));
  replacer.Process(page.GetPage());
  // This point lies in the region but in the first image, of which the region covers just 5 of 20.
  // Both are drawn from the same /X, so the exchange must touch one use and not the object.
  EXPECT_EQ(page.At(18, 20), red);
  EXPECT_EQ(page.At(38, 20), blue);
}

TEST(ContentReplacerHostile, LeavesAPageThatItCannotRead) {
  // The marker stands before the Do that fails, so a replacer that wrote as it went would leave
  // the page half changed.
  const char* const content = "BT /F 10 Tf 9 9 Td ([NAME]) Tj ET /Missing Do";
  PDFDoc doc = PagesDoc().AddPage(content).Open(s_resources);
  EXPECT_THROW(MakeReplacer().Process(doc.GetPage(1)), Common::Exception);
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), content);
}

}  // namespace
}  // namespace flx::PDF
