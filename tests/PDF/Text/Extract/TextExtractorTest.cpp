/*
 * Turns small content streams into text and compares the text, lines, words, boxes, styles and
 * exports with exact expectations. A TextPage holds the content; its Extract() runs page.extractor
 * over the page and returns the text, after which the extractor can be asked for lines, words and
 * quads. A test that needs its own font adds object 5, which the content selects as /F, and one
 * that needs a form or an image adds object 6, drawn as /X, both before extraction. The tests at
 * the end feed loops, overflows and huge heaps of text, and expect an end or an exception.
 */
#include "PDF/Text/Extract/TextExtractor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <future>
#include <numbers>
#include <utility>

#include "Common/Exception.h"
#include "PDF/Text/Extract/TextOutput.h"
#include "PDF/Text/TextPage.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;

// Compares edge by edge, so a failure names the edge that is off. Callers also pack two points
// into a Rect, as x1, y1 and x2, y2, to compare both ends of a baseline.
void ExpectNear(const Rect& box, const Rect& expected, double tolerance = 1e-6) {
  EXPECT_NEAR(box.x1, expected.x1, tolerance);
  EXPECT_NEAR(box.y1, expected.y1, tolerance);
  EXPECT_NEAR(box.x2, expected.x2, tolerance);
  EXPECT_NEAR(box.y2, expected.y2, tolerance);
}

// "a" and "b" are boxes of 0.5 by 0.7 of the font size, times the scale.
TextPage MakeType3Page(const std::string& content, const std::string& scale = "0.001") {
  TextPage page(content);
  // The FontBBox is all zeros and so gives no size; what is left are the widths and the glyph
  // procedures. At size 10 with the scale 0.001, a width of 500 becomes 5 units.
  page.Add(5,
           "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [" + scale + " 0 0 " + scale +
               " 0 0] /FirstChar 97 /LastChar 98 /Widths [500 500] /Encoding << /Differences [97 /a /b] >> "
               "/CharProcs << /a 9 0 R /b 9 0 R >> >>");
  // The fill of 900 by 900 is larger than the clip of 400 by 700, so a height of 0.7 proves that
  // the clip is respected. The box is 0.5 wide and not 0.4 because the advance of 500 reaches
  // beyond the ink.
  page.AddStream(9, "", "500 0 d0 0 0 400 700 re W n 0 0 900 900 re f");
  return page;
}

// A text object for each letter.
std::string Spell(double x, double y, const std::string& text) {
  std::string content;
  // std::exchange hands At the old x and stores the next one. Six units are the advance of a
  // letter at size 10 here, so the letters touch and can only be joined by position: "To" from 75
  // puts T at 75 and o at 81.
  for (const char letter : text) content += At(std::exchange(x, x + 6), y, {letter});
  return content;
}

// Each letter is turned by 15 degrees more than the one before.
std::string Bend(double x, double y, const std::string& text) {
  std::string content;
  double angle = 1;
  for (const char letter : text) {
    const std::string cosine = std::to_string(std::cos(angle));
    // The operands are cosine, sine, negative sine, cosine and the position, which turns the
    // letter about its own starting point without scaling it.
    content += "BT " + cosine + ' ' + std::to_string(std::sin(angle)) + ' ' +
               std::to_string(-std::sin(angle)) + ' ' + cosine + ' ' + std::to_string(x) + ' ' +
               std::to_string(y) + " Tm (" + letter + ") Tj ET ";
    // The pen moves along the baseline of the letter just drawn, so this has to come before the
    // angle changes. From (300, 300) at 1 radian, the second letter starts near (303.24, 305.05).
    x += 6 * std::cos(angle);
    y += 6 * std::sin(angle);
    angle -= std::numbers::pi / 12;
  }
  return content;
}

TEST(TextExtractor, FindsWordsAndLines) {
  // A number in a TJ array moves the pen back by thousandths of the font size. In the kerning case
  // -100 opens a gap of a tenth of the size, which stays within "kern", and -300 opens three
  // tenths, which ends the word. Letter spacing is weighed as well: "TITLE" set with 3 Tc remains
  // one word, while "123" set with 12 Tc falls into three.
  const struct {
    const char* name;
    // Repeated text is dropped if it says the same in nearly the same place: "bold" at 9 and again
    // at 9.3 comes out once, and so does a shadow that is off by 1.5 both ways. "for 1250" and
    // "for 1260" share a spot but differ in a digit, so both stay, on lines of their own.
    std::string content;
    // Every line of the text ends with a line break, and a page without text gives an empty
    // string. Tables are read down their columns, so Name, Ann, Sum, 12 is right where the rows
    // would give Name, Sum, Ann, 12.
    const char* text;
    // Without flags, duplicates are dropped, ligatures are split into letters, and invisible or
    // clipped text is kept. Cases that set a flag mostly repeat the content of a neighbour to show
    // the other outcome.
    std::uint32_t flags = 0;
  } cases[] = {
      {"nothing", "0 0 9 9 re f", ""},
      {"blanks", At(9, 700, " one  two three "), "one two three\n"},
      {"kerning and a gap", "BT 9 700 Td [(k) 30 (er) -100 (n) -300 (gap)] TJ ET", "kern gap\n"},
      {"blank without a gap", "BT 9 700 Td [(a ) 600 (b)] TJ ET", "a b\n"},
      {"spaced pair", "BT 9 700 Td (invoke) Tj 4 Tc (da) Tj 0 Tc -4 0 Td 56 0 Td (s) Tj ET", "invoked as\n"},
      {"tight space", "BT 9 700 Td [(VM) -170 (WOULD)] TJ ET", "VM WOULD\n"},
      {"slanted by the matrix", "BT 1 0 0.3 1 9 700 Tm [(of) -200 (the)] TJ ET", "of the\n"},
      {"spacing taken back", "BT 3 Tc 9 700 Td [(o) 300 (n7R) 300 (e)] TJ ET", "on 7 Re\n"},
      {"words stretched to the width of a column",
       At(9, 700, "as wide as this one") + "BT 9 688 Td [(far) -3300 ( ) -3300 (away)] TJ ET",
       "as wide as this one\nfar away\n"},
      {"cells that end elsewhere than the text above",
       At(9, 700, "not as wide as this") + "BT 9 688 Td [(one) -4000 ( ) -4000 (1250)] TJ ET",
       "not as wide as this\none\n1250\n"},
      {"spaced letters", "3 Tc " + At(9, 700, "TITLE"), "TITLE\n"},
      {"spaced columns", "12 Tc " + At(9, 700, "123"), "1 2 3\n"},
      {"spaced letters in any order",
       At(39, 700, "l") + At(69, 700, "n") + At(9, 700, "Q") + At(49, 700, "l") + At(29, 700, "i") +
           At(59, 700, "o") + At(19, 700, "u"),
       "Q u i l l o n\n"},
      {"drawn backwards", At(40, 700, "two") + At(16, 700, "one"), "one two\n"},
      {"a sentence below a table whose last cell is empty",
       At(9, 700, "Name") + At(59, 700, "Sum") + At(9, 676, "Ann") + At(59, 676, "12") + At(9, 652, "Ben") +
           At(9, 628, "A sentence as wide as the table"),
       "Name\nAnn\nBen\nSum\n12\nA sentence as wide as the table\n"},
      {"a heading below a table",
       At(9, 700, "Name") + At(59, 700, "Sum") + At(9, 676, "Ann") + At(59, 676, "12") + "/C 14 Tf " +
           At(9, 648, "Next") + "/C 10 Tf " + At(9, 628, "Text as wide as the table"),
       "Name\nAnn\nSum\n12\nNext\nText as wide as the table\n"},
      {"a heading in a column",
       At(9, 700, "Name") + At(59, 700, "Sum") + At(9, 676, "Ann") + At(59, 676, "12") + "/C 14 Tf " +
           At(9, 648, "Next") + "/C 10 Tf " + At(9, 628, "Text") + At(59, 628, "13"),
       "Name\nAnn\nNext\nText\nSum\n12\n13\n"},
      {"a list of contents in the first of two columns",
       At(9, 724, "Contents") + At(9, 700, "Aims") + At(79, 700, "1") + At(9, 676, "Ways") +
           At(79, 676, "2") + "/F1 18 Tf " + At(9, 652, "Aims") + "/F1 12 Tf " +
           At(9, 637, "A sentence as wide as it") + At(200, 724, "Other column"),
       "Contents\nAims\nWays\n1\n2\nAims\nA sentence as wide as it\nOther column\n"},
      {"lines out of order", At(9, 600, "c") + At(9, 700, "a") + At(9, 650, "b"), "a\nb\nc\n"},
      {"word drawn into a gap",
       At(9, 700, "value") + At(55, 700, "grows") + At(300, 9, "end") + At(44, 700, "x"),
       "value x grows\nend\n"},
      {"a word that was drawn later, in a paragraph",
       At(9, 700, "one two") + At(75, 700, "four") + At(9, 688, "next line") + At(57, 700, "at"),
       "one two at four\nnext line\n"},
      {"pieces from the right",
       At(81, 700, "end") + At(51, 700, "1234") + At(9, 700, "middle") + At(9, 688, "next"),
       "middle 1234 end\nnext\n"},
      {"raised between words", At(9, 700, "the 24") + At(58, 700, "century") + "/C 6 Tf " + At(46, 704, "th"),
       "the 24th century\n"},
      {"a blank that stands elsewhere", At(9, 700, "a ") + At(33, 700, "th") + At(21, 700, "16"), "a 16th\n"},
      {"a large initial",
       "/C 25 Tf " + At(9, 688, "T") + "/C 10 Tf " + At(26, 700, "he first line") + At(26, 688, "and more"),
       "The first line\nand more\n"},
      {"an initial that is a word",
       "/C 25 Tf " + At(9, 688, "A") + "/C 10 Tf " + At(32, 700, "first line") + At(26, 688, "and more"),
       "A first line\nand more\n"},
      {"a large letter that stands on no line",
       "/C 30 Tf " + At(9, 686, "T") + "/C 10 Tf " + At(29, 700, "the first line") + At(29, 690, "and more"),
       "T\nthe first line\nand more\n"},
      {"superscript", "BT 9 700 Td (x) Tj 4 Ts /C 7 Tf (2) Tj ET", "x2\n"},
      {"a small one within a line", "BT 9 700 Td (one) Tj 4 Ts /C 5.8 Tf (2) Tj 0 Ts /C 10 Tf ( two) Tj ET",
       "one2 two\n"},
      {"printed twice", At(9, 700, "bold") + At(9.3, 700, "bold"), "bold\n"},
      {"kept twice", At(9, 700, "bold") + At(9.3, 700, "bold"), "bold\nbold\n",
       TextExtractor::e_keep_duplicates},
      {"with a shadow", At(10.5, 698.5, "bold") + At(9, 700, "bold"), "bold\n"},
      {"a cell that runs on under the next one", At(9, 700, "a very long name") + At(63, 700, "1250"),
       "a very long name\n1250\n"},
      {"spelled twice", Spell(9, 700, "bold") + At(9, 688, "next") + Spell(9.3, 700.1, "bold"),
       "bold\nnext\n"},
      {"spelled twice and kept", Spell(9, 700, "bold") + Spell(9.3, 700, "bold"), "bold\nbold\n",
       TextExtractor::e_keep_duplicates},
      {"each letter twice", At(9, 700, "b") + At(9.3, 700, "b") + At(15, 700, "e") + At(15.3, 700, "e"),
       "be\n"},
      {"copied with a ligature",
       At(9, 700, "f") + At(12, 700, "i") + At(18, 700, "rst") + At(9.3, 700, "\\256") + At(18.3, 700, "rst"),
       "first\n"},
      {"another price printed over", At(9, 700, "for 1250") + At(9, 700, "for 1260"), "for 1250\nfor 1260\n"},
      {"part of a line, then all of it",
       At(51, 700, "second third") + At(9, 700, "first, second third, last"), "first, second third, last\n"},
      {"two letters, then all around them",
       Spell(75, 700, "To") + At(9, 700, "Citer Wav") + At(63, 700, "e To end"), "Citer Wave To end\n"},
      {"crossing near the end", Spell(9, 700, "bills 133, 132") + Spell(69, 700, "26406276"),
       "bills 133, 132\n26406276\n"},
      {"crossing with an equal digit", Spell(9, 700, "bills 133, 132, 139") + Spell(57, 700, "26406276"),
       "bills 133, 132, 139\n26406276\n"},
      {"punctuation", At(9, 700, "a,b"), "a , b\n", TextExtractor::e_split_punctuation},
      {"ligature", At(9, 700, "\\256rst"), "first\n"},
      {"kept ligature", At(9, 700, "\\256rst"), "ﬁrst\n", TextExtractor::e_keep_ligatures},
      {"invisible", "3 Tr " + At(9, 700, "scan"), "scan\n"},
      {"dropped invisible", "3 Tr " + At(9, 700, "scan"), "", TextExtractor::e_drop_invisible},
      {"off the page", At(585, 700, "cut off") + At(9, 900, "gone"), "cut\n"},
      {"far off", "BT -1" + std::string(308, '0') + " 700 Td (gone) Tj ET " + At(9, 700, "a"), "a\n"},
      {"clipped", "q 0 0 9 9 re W n " + At(9, 700, "a") + "Q " + At(9, 600, "b"), "a\nb\n"},
      {"dropped clipped", "q 0 0 9 9 re W n " + At(9, 700, "a") + "Q " + At(9, 600, "b"), "b\n",
       TextExtractor::e_drop_hidden},
      {"turned", "BT 0 1 -1 0 99 99 Tm (one) Tj 24 0 Td (two) Tj -24 -12 Td (three) Tj ET",
       "one two\nthree\n"},
      {"on a curve", Bend(300, 300, "city of"), "city of\n"},
      {"classes in their order", "BT 0 1 -1 0 99 99 Tm (up) Tj ET " + At(9, 700, "flat"), "up\nflat\n"},
      {"negative size", "BT /C -10 Tf 300 300 Td [(one) -600 (two)] TJ ET", "one two\n"},
      {"flaws", "/C 0 Tf " + At(9, 750, "a") + "/C 10 Tf /None Do /None cs ) " + At(9, 700, "b"), "b\n"},
      {"outside a text object", "9 700 Td (stray) Tj", "stray\n"},
  };
  // Each case has a page of its own, so no state carries over from one to the next. The name is
  // printed on failure, as the content is hard to tell apart.
  for (const auto& c : cases) EXPECT_EQ(TextPage(c.content).Extract(c.flags), c.text) << c.name;
}

// An italic f leans out beyond its advance, so the gap between the outlines is narrower than the 2
// units that -200 opens at size 10. Measured from the ink, the blank between the words could be
// lost.
TEST(TextExtractor, MeasuresSpacesFromTheAdvanceOfSlantedLetters) {
  TextPage page("BT /F 10 Tf 9 700 Td [(of) -200 (the)] TJ ET");
  EXPECT_EQ(page.Add(5, "<< /Subtype /Type1 /BaseFont /Times-Italic >>").Extract(), "of the\n");
}

TEST(TextExtractor, ReadsColumnByColumn) {
  // At 6 units a letter, the 40 characters of the heading reach from 9 to 249, across the gap
  // between the columns, which lies between 87 and 130. The heading must not keep the columns
  // below from being told apart.
  std::string content = At(9, 750, "A heading that spans both of the columns");
  // The right piece of each row is drawn before the left one, so neither the order of drawing nor
  // reading across the rows gives the expected text.
  for (int row = 0; row < 3; ++row)
    content += At(130, 700 - 12 * row, "right column " + std::to_string(row)) +
               At(9, 700 - 12 * row, "left column " + std::to_string(row));
  TextPage page(content);
  EXPECT_EQ(page.Extract(),
            "A heading that spans both of the columns\nleft column 0\nleft column 1\nleft column 2\n"
            "right column 0\nright column 1\nright column 2\n");
  std::vector<int> flows, paragraphs;
  for (auto line = page.extractor.GetFirstLine(); line.IsValid(); line = line.NextLine()) {
    flows.push_back(line.GetFlowId());
    paragraphs.push_back(line.GetParaId());
  }
  // Flows are numbered from 1 and paragraphs from 0. Paragraph numbers run on over the flows
  // instead of starting again in each.
  EXPECT_THAT(flows, ElementsAre(1, 2, 2, 2, 3, 3, 3));
  EXPECT_THAT(paragraphs, ElementsAre(0, 1, 1, 1, 2, 2, 2));
}

TEST(TextExtractor, ALineThatFollowsCloselyTakesItsPredecessorAlong) {
  // The baselines are 20 and then 12 apart. The second line is closer to the third than to the
  // first, so it opens paragraph 1 instead of staying in paragraph 0.
  TextPage page(At(9, 700, "aaa") + At(9, 680, "bbb") + At(9, 668, "ccc"));
  page.Extract();
  const auto line = page.extractor.GetFirstLine();
  EXPECT_EQ(line.GetParaId(), 0);
  EXPECT_EQ(line.NextLine().GetParaId(), 1);
}

TEST(TextExtractor, KeepsTheOrderOfLinesPrintedManyTimes) {
  // The lines are printed four times over in the same places. Dropping the copies must leave one
  // of each line, in the order from top to bottom.
  const std::string lines = At(9, 700, "first") + At(9, 688, "second") + At(9, 676, "third");
  EXPECT_EQ(TextPage(lines + lines + lines + lines).Extract(), "first\nsecond\nthird\n");
}

TEST(TextExtractor, ReadsVerticalWritingFromTheRight) {
  // The move by -12 counts from the start of the line at (300, 700), not from the pen, so the
  // second column stands at x = 288, left of the first, and is read after it.
  TextPage page("BT /F 10 Tf 300 700 Td <4E00> Tj <4E8C> Tj -12 0 Td <4E094E00> Tj ET");
  page.Add(
      5,
      "<< /Type /Font /Subtype /Type0 /Encoding /UniJIS-UCS2-V /DescendantFonts [<< /Subtype /CIDFontType0 "
      "/BaseFont /Unknown /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) >> >>] >>");
  EXPECT_EQ(page.Extract(), "一二\n三一\n");
  const auto line = page.extractor.GetFirstLine();
  EXPECT_FALSE(line.IsAxisAligned());
  // Writing that runs down the page has an angle of 270 degrees. The first two corners of the quad
  // lie at the start and the end of the line: two letters of 10 units lead from 700 down to 680.
  EXPECT_NEAR(line.GetAngle(), 270, 1e-6);
  EXPECT_NEAR(line.GetQuad()[0].y, 700, 1e-6);
  EXPECT_NEAR(line.GetQuad()[1].y, 680, 1e-6);
}

TEST(TextExtractor, ReadsColumnsOfEastAsianLettersWithAHorizontalFont) {
  const struct {
    const char* name;
    // The distance between the baselines of a column, at font size 10. With 10 the letters touch
    // and are read downwards, the right column first. With 15 they are too far apart for that, and
    // each letter becomes a line, the left column first.
    int distance;
    const char* text;
  } cases[] = {
      {"touching", 10, "猫犬\n犬猫\n"},
      {"lines of one letter", 15, "犬\n猫\n猫\n犬\n"},
  };
  for (const auto& c : cases) {
    std::string content = "/F 10 Tf ";
    // The two columns hold the same letters in opposite order, so the expected text shows which
    // column was read first and in which direction.
    content += At(300, 700, "a") + At(300, 700 - c.distance, "b");
    content += At(285, 700, "b") + At(285, 700 - c.distance, "a");
    EXPECT_EQ(TextPage(content).MapCodes("<61> <732B> <62> <72AC>").Extract(), c.text) << c.name;
  }
}

TEST(TextExtractor, ReadsFromTheRightAndGivesPageCoordinates) {
  TextPage page("/F 10 Tf " + At(100, 700, "ab cd"));
  // One code stands for a surrogate pair and another for two Hebrew letters. When the direction
  // changes, the pair has to stay whole, while the two letters swap their places.
  page.MapCodes("<61> <05D0> <62> <D835DC00> <63> <05D205D3> <64> <05D4>");
  EXPECT_EQ(page.Extract(), "א𝐀 דגה\n");
  // The direction has to be set before the page is extracted again, since the earlier result was
  // laid out from left to right.
  page.extractor.SetRightToLeft(true);
  page.Extract();
  UString text;
  page.extractor.GetAsText(text);
  EXPECT_EQ(text.ConvertToUtf8(), "הגד 𝐀א\n");
  const Rect box = page.extractor.GetFirstLine().FirstWord().GetBBox();
  // "ab" takes 100 to 112 and the blank 112 to 118. Read from the right, "cd" is the first word,
  // and its box is still given in page coordinates, from 118 to 130.
  EXPECT_NEAR(box.x1, 118, 1e-6);
  EXPECT_NEAR(box.x2, 130, 0.1);
}

TEST(TextExtractor, JoinsLettersThatAreDrawnFromRightToLeft) {
  // Each letter stands 6 units to the left of the one before, blank included. By default the text
  // follows the positions from left to right; with e_logical_order it follows the reading, which
  // here is also the order of drawing.
  TextPage page("/F 10 Tf " + At(100, 700, "a") + At(94, 700, "b") + At(88, 700, " ") + At(82, 700, "b") +
                At(76, 700, "c"));
  page.MapCodes("<61> <05D0> <62> <05D1> <63> <05D2>");
  EXPECT_EQ(page.Extract(), "גב בא\n");
  EXPECT_EQ(page.Extract(TextExtractor::e_logical_order), "אב בג\n");
}

TEST(TextExtractor, GivesMixedLinesAsTheyAreRead) {
  const struct {
    std::string content;
    const char* text;
  } cases[] = {
      // Pieces of a line come in the order of reading, and each of them from left to right.
      {At(99, 700, "cb a") + At(63, 700, "12:30") + At(45, 700, "XY") + At(9, 700, "\\(a b\\)") +
           At(9, 688, "c"),
       "א בג 12:30 XY (ב א)\nג\n"},
      // Here the text has the typed brackets, and there those that are seen.
      {At(99, 700, "cb a") + At(9, 688, "\\)a b\\("), "א בג\n(ב א)\n"},
      {At(9, 700, "IN THE ba TEXT"), "IN THE אב TEXT\n"},
      // Behind an Arabic letter, the groups of a number run from the right.
      {At(9, 700, "345-12 dd"), "دد 12-345\n"},
      {At(9, 700, "12-345 aa"), "אא 12-345\n"},
      // So do the columns of a page, if most of its text is read from the right.
      {At(9, 700, "cc") + At(9, 688, "aa") + At(99, 700, "aa") + At(99, 688, "bb"), "אא\nבב\nגג\nאא\n"},
      {At(9, 700, "ONE") + At(9, 688, "TWO") + At(99, 700, "aa") + At(99, 688, "bb"), "ONE\nTWO\nאא\nבב\n"},
  };
  for (const auto& c : cases) {
    TextPage page("/F 10 Tf " + c.content);
    // The codes a, b and c become Hebrew letters and d an Arabic one. The difference matters for
    // numbers: "12-345" beside a keeps its groups as drawn, while beside d the same text comes
    // from "345-12". The string "cb a" is read from its right end as a, blank, b, c.
    page.MapCodes("<61> <05D0> <62> <05D1> <63> <05D2> <64> <062F>");
    EXPECT_EQ(page.Extract(TextExtractor::e_logical_order), c.text);
  }
}

// A text object at (9, 700) whose marked content says that of the glyphs.
std::string Tell(const std::string& glyphs, const std::string& hex, const std::string& rest = "") {
  // FEFF marks the string as UTF-16 with the high byte first, so hex needs four digits for each
  // unit, and eight for a surrogate pair. The glyphs in rest come after EMC, in the same text
  // object but outside the replacement text.
  return "BT 9 700 Td /Span << /ActualText <FEFF" + hex + "> >> BDC " + glyphs + " EMC " + rest + " ET ";
}

TEST(TextExtractor, AsksTheMarkedContentForWhatGlyphsDoNotTell) {
  const struct {
    const char* name;
    std::string content;
    const char* text;
  } cases[] = {
      {"a private sign", Tell("(p) Tj", "002D", "(239) Tj"), "-239\n"},
      {"one among others", Tell("(12p45) Tj", "00310032003300340035"), "12345\n"},
      {"a character of its own", Tell("(A) Tj", "0042"), "A\n"},
      {"more letters than glyphs", Tell("(pA) Tj", "00660066D835DC000041"), "ff𝐀A\n"},
      {"fewer letters than glyphs", Tell("[(p) 20 (q)] TJ", "0938", "(A) Tj"), "सA\n"},
      {"letters that are drawn in turns", Tell("(hi) Tj", "09390915093F"), "हकि\n"},
      {"words", Tell("(p) Tj", "006F006600200074006F"), "of to\n"},
      {"nothing", Tell("(p) Tj", "", "(A) Tj"), "A\n"},
      {"from the right", Tell("(p) Tj", "05D005D1"), "בא\n"},
      {"inside another", "/Span << /ActualText (x) >> BDC " + Tell("(p) Tj", "0079") + "EMC ", "x\n"},
      {"never ended", "/Span << /ActualText (x) >> BDC " + At(9, 700, "p"), "x\n"},
      {"in a form", "/X Do " + At(9, 600, "p"), "x\n\uE000\n"},
  };
  for (const auto& c : cases) {
    TextPage page("/F 10 Tf " + c.content);
    // p maps to a private character and q to the replacement character, so neither tells what it
    // means, and the marked content is asked. A glyph with a meaning of its own keeps it: A stays
    // A although its ActualText says B.
    page.MapCodes("<70> <E000> <71> <FFFD> <68> <0939> <69> <0915>");
    // The form starts with an EMC that has nothing of its own to end, and leaves its BDC open.
    // Neither may reach the page: the p drawn after the form still comes out as the private
    // character, not as x. Outer marks win over inner ones, as the case with x around y shows.
    page.AddStream(6, "/Subtype /Form /BBox [0 0 600 800]",
                   "EMC /F 10 Tf /Span << /ActualText (x) >> BDC " + At(9, 700, "p"));
    EXPECT_EQ(page.Extract(), c.text) << c.name;
  }
}

TEST(TextExtractor, CoversAllGlyphsOfALetter) {
  TextPage page("/F 10 Tf " + Tell("[(p) 20 (q)] TJ", "0938"));
  page.MapCodes("<70> <E000> <71> <FFFD>");
  page.Extract();
  const Rect box = page.extractor.GetFirstLine().FirstWord().GetBBox();
  // Two glyphs make one letter, so its box has to hold both. The first runs from 9 to 15, the 20
  // in the array takes back 0.2, and the second runs from 14.8 to 20.8.
  EXPECT_NEAR(box.x1, 9, 0.1);
  EXPECT_NEAR(box.x2, 20.8, 0.1);
}

TEST(TextExtractor, KeepsCharactersWithoutWidthInTheirWord) {
  TextPage page("/F 10 Tf " + At(9, 700, "a\\001b \\001c"));
  page.Add(5,
           "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /FirstChar 1 /Widths [0] /ToUnicode 8 0 R >>");
  page.AddStream(8, "", "1 beginbfchar <01> <200C> endbfchar");
  // The character without width is kept between a and b, without splitting the word. The one that
  // stands before c, at the start of a word, is dropped.
  EXPECT_EQ(page.Extract(), "a\u200Cb c\n");
}

TEST(TextExtractor, KeepsTextWithoutOutlines) {
  TextPage page("/F 10 Tf " + At(9, 700, "\\001\\002a\\003"));
  // The codes map to X, half of a surrogate pair, a no-break space and Y. The lone half becomes
  // the replacement character, so that the result is valid text, and the no-break space separates
  // words like a plain blank.
  page.MapCodes("<01> <0058> <02> <D800> <61> <00A0> <03> <0059>");
  EXPECT_EQ(page.Extract(), "X\uFFFD Y\n");
}

TEST(TextExtractor, MeasuresType3Glyphs) {
  TextPage page = MakeType3Page("/F 10 Tf " + At(100, 200, "ab"));
  EXPECT_EQ(page.Extract(), "ab\n");
  // Two advances of 5 give the width of 10, and the clip in the glyph procedure gives the height
  // of 7.
  ExpectNear(page.extractor.GetFirstLine().GetBBox(), {100, 200, 110, 207});

  // A matrix of 0.1 with a font size of 0.1 draws glyphs as large as before: 500 * 0.1 * 0.1 is
  // again 5 units. The style reports the 0.1 that was set, not the size seen on the page.
  TextPage scaled = MakeType3Page("/F 0.1 Tf " + At(100, 200, "ab") + At(100, 188, "ba"), "0.1");
  EXPECT_EQ(scaled.Extract(), "ab\nba\n");
  EXPECT_EQ(scaled.extractor.GetFirstLine().GetParaId(), 1);
  EXPECT_DOUBLE_EQ(scaled.extractor.GetFirstLine().GetStyle().GetFontSize(), 0.1);
}

TEST(TextExtractor, GivesQuadsAlongTheText) {
  TextPage page = MakeType3Page("BT /F 10 Tf 0 1 -1 0 100 200 Tm (ab) Tj ET");
  page.Extract();
  const auto line = page.extractor.GetFirstLine();
  EXPECT_NEAR(line.GetAngle(), 90, 1e-6);
  // Turned by 90 degrees, the text runs up from (100, 200) and its letters rise to the left. Two
  // advances of 5 give y from 200 to 210, and the height of 7 gives x from 93 to 100.
  ExpectNear(line.FirstWord().GetBBox(), {93, 200, 100, 210});
  const QuadPoint quad = line.FirstWord().GetGlyphQuad(1);
  // The first two corners of a glyph's quad are the start and the end of its baseline. The second
  // glyph therefore goes from (100, 205) to (100, 210).
  ExpectNear({quad[0].x, quad[0].y, quad[1].x, quad[1].y}, {100, 205, 100, 210});
}

TEST(TextExtractor, NumbersTheBytesOfAllStrings) {
  TextPage page("BT 0 0 0 0 0 0 Tm (12) Tj ET /X Do " + At(9, 700, "\\256t a"));
  page.AddStream(6, "/Subtype /Form /BBox [0 0 1 1]", At(99, 99, "345"));
  EXPECT_EQ(page.Extract(), "fit a\n");
  const auto data = page.extractor.GetData();
  const std::span offsets = data->GetContentOffsets();
  // Bytes are counted over all strings shown, even those that give no text: "12" has 0 and 1, and
  // "345" in the form 2 to 4. The ligature is byte 5, which both f and i get, t is 6 and a is 8.
  // The blank between the words and the line break carry the two marks at the top of the range
  // instead of an offset.
  EXPECT_THAT(std::vector(offsets.begin(), offsets.end()), ElementsAre(5, 5, 6, 0xFFFFFFFF, 8, 0xFFFFFFFE));
  const auto word = page.extractor.GetFirstLine().FirstWord();
  // The word has three letters but two glyphs, and glyph indexes count the latter, so 2 is already
  // out of range.
  EXPECT_EQ(word.CountGlyphs(), 2);
  EXPECT_EQ(word.GetGlyphText(0), u"fi");
  EXPECT_NEAR(word.GetGlyphQuad(1)[0].x, 15, 1e-6);
  EXPECT_THROW(word.GetGlyphQuad(2), Common::Exception);

  // Beginning with an empty page clears the extractor, but data that was fetched earlier keeps its
  // text.
  page.extractor.Begin(Page());
  EXPECT_EQ(page.extractor.CountLines(), 0);
  EXPECT_EQ(data->GetText(), u"fit a\n");
}

TEST(TextExtractor, DropsWhatOpaqueImagesCover) {
  // The image covers 0 to 200 by 680 to 730, and with it the word at (9, 700). It hides the word
  // only if it is drawn later and has no mask. The mask alone is enough to keep the word: the only
  // sample, the byte of "x", is 120 and lies outside the masked range of 0 to 0.
  const std::string image = "q 200 0 0 50 0 680 cm /X Do Q ", text = At(9, 700, "under");
  const struct {
    std::string content;
    const char* image_entries;
    const char* text;
  } cases[] = {{text + image + At(9, 9, "beside"), "", "beside\n"},
               {image + text, "", "under\n"},
               {text + image, "/Mask [0 0]", "under\n"}};
  for (const auto& c : cases) {
    TextPage page(c.content);
    page.AddStream(
        6,
        std::string("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray ") +
            c.image_entries,
        "x");
    EXPECT_EQ(page.Extract(TextExtractor::e_drop_hidden), c.text);
  }
}

TEST(TextExtractor, KeepsToTheCropBoxAndTheClip) {
  TextPage page(At(9, 700, "a") + At(9, 400, "b") + At(9, 100, "c"), "/CropBox [0 200 600 800]");
  EXPECT_EQ(page.Extract(), "a\nb\n");
  // A clip narrows the crop box and does not replace it. The first one holds b and c, but c at 100
  // lies below the crop box, which leaves one word; the second holds just c, which leaves none.
  for (const auto& [clip, count] : {std::pair(Rect(0, 0, 99, 500), 1), std::pair(Rect(0, 0, 99, 150), 0)}) {
    page.extractor.Begin(page.GetPage(), &clip);
    EXPECT_EQ(page.extractor.CountWords(), count);
  }
  // A media box without any area must not cause all text to be dropped as off the page.
  EXPECT_EQ(TextPage(At(9, 700, "a"), "/MediaBox [0 0 0 0]").Extract(), "a\n");
}

TEST(TextExtractor, TellsStyles) {
  TextPage page("BT 2 0 0 2 9 700 Tm 1 0 0.5 rg /F 6 Tf (ab) Tj 0 g /C 6 Tf (c d) Tj /C 6.002 Tf ( e) Tj ET");
  page.Add(5,
           "<< /Type /Font /Subtype /Type1 /BaseFont /ABCDEF+Arial,Bold /FirstChar 97 /Widths [600 600] >>");
  // The third letter has another font than the first two, which must not split the word.
  EXPECT_EQ(page.Extract(), "abc d e\n");
  const auto line = page.extractor.GetFirstLine();
  const auto style = line.FirstWord().GetStyle();
  EXPECT_EQ(style.GetFontName(), UString(u"Arial"));
  EXPECT_EQ(style.GetWeight(), 700);
  // The font size includes the text matrix: 6 scaled by 2 gives 12. The prefix before the plus
  // sign is cut from the name, ",Bold" turns into the weight 700, and a colour of 0.5 becomes 127,
  // as 127.5 is cut and not rounded up.
  EXPECT_EQ(style.GetFontSize(), 12);
  EXPECT_THAT(style.GetColor(), ElementsAre(255, 0, 127));
  EXPECT_TRUE(line.GetStyle().IsSame(line.FirstWord().StyleOfChar(2)));
  // The last word is set at 6.002 instead of 6, a difference too small to count as another style.
  EXPECT_TRUE(line.GetStyle().IsSame(line.WordAt(2).GetStyle()));
  EXPECT_EQ(line.GetStyle().GetWeight(), 400);
  EXPECT_THROW(TextExtractor::Style().GetFontSize(), Common::Exception);
}

TEST(TextExtractor, HasNothingBeforeItsFirstPage) {
  const TextExtractor extractor;
  UString text(u"old");
  // The old text has to go even though there is nothing to write, or a caller would take it for
  // the result.
  extractor.GetAsText(text);
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_EQ(extractor.CountWords(), 0);
  EXPECT_FALSE(extractor.GetFirstLine().IsValid());
  EXPECT_THROW(extractor.CountLines(), std::out_of_range);
  EXPECT_THROW(extractor.GetAsXML(text), Common::Exception);
}

// A word split by a hyphen is joined on the first line, and what follows it stays on the next one.
// If nothing follows, as after "ple", no empty line is left. A dash behind a blank joins nothing
// and does not count as a hyphen end.
TEST(TextExtractor, JoinsHyphenatedWords) {
  const struct {
    const char *first, *second, *text;
    bool has_hyphen_end;
  } cases[] = {{"an exam-", "ple more", "an example\nmore\nend of it\n", true},
               {"an exam-", "ple", "an example\nend of it\n", true},
               {"a dash -", "stays", "a dash -\nstays\nend of it\n", false}};
  for (const auto& c : cases) {
    TextPage page(At(9, 700, c.first) + At(9, 688, c.second) + At(9, 676, "end of it"));
    page.Extract();
    UString text;
    page.extractor.GetAsText(text);
    EXPECT_EQ(text.ConvertToUtf8(), c.text);
    EXPECT_EQ(page.extractor.GetFirstLine().HasHyphenEnd(), c.has_hyphen_end);
  }
}

TEST(TextExtractor, WritesXML) {
  TextPage page("/F 10 Tf BT 100 200 Td (a) Tj 10 0 Td (a) Tj 10 0 Td 1 0 0 rg (b) Tj ET", "/Rotate 90");
  // The matrix does not scale, so the widths and the procedure are in units of the font size: .5
  // and .725 at size 10 give the 5 by 7.25 of the word boxes. Advances of 5 at starts 10 apart
  // leave gaps of 5, which make three words.
  page.Add(5,
           "<< /Type /Font /Subtype /Type3 /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /Widths "
           "[.5 .5] "
           "/Encoding << /Differences [97 /less /eacute] >> /CharProcs << /less 9 0 R /eacute 9 0 R >> >>");
  page.AddStream(9, "", ".5 0 d0 0 0 .5 .725 re f").Extract();
  const std::string start =
      "<Page num=\"1\" crop_box=\"0, 0, 600, 800\" media_box=\"0, 0, 600, 800\" rotate=\"90\">\n"
      "<Flow id=\"1\">\n<Para id=\"0\">\n";
  const std::string end = "</Line>\n</Para>\n</Flow>\n</Page>\n";
  UString xml;
  page.extractor.GetAsXML(xml);
  EXPECT_EQ(xml.ConvertToUtf8(),
            "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n" + start + "<Line>\n&lt; &lt; é" + end);
  // With these flags, boxes are written as x, y, width and height: the line from 100 to 125 has a
  // width of 25. A word states its style only where it differs from that of its line, here the red
  // one. The é becomes a character reference.
  page.extractor.GetAsXML(xml, 15);
  EXPECT_EQ(xml.ConvertToUtf8(),
            "<?xml version=\"1.0\" encoding=\"utf-16\" ?>\n" + start +
                "<Line box=\"100, 200, 25, 7.25\" style=\"font-family:; font-size:10; color: "
                "#000000;\">\n"
                "<Word box=\"100, 200, 5, 7.25\">&lt;</Word>\n<Word box=\"110, 200, 5, 7.25\">&lt;</Word>\n"
                "<Word box=\"120, 200, 5, 7.25\" style=\"font-family:; font-size:10; color: #FF0000;\">"
                "&#xE9;</Word>\n" +
                end);
}

TEST(TextExtractor, EscapesTheNamesOfFonts) {
  TextPage page("/F 10 Tf " + At(9, 700, "a"));
  page.Add(5, "<< /Subtype /Type1 /BaseFont /#E9#22 /FontDescriptor << /Flags 34 >> >>").Extract();
  const auto style = page.extractor.GetFirstLine().GetStyle();
  // The name holds an é and a quote, which would end the attribute that the style is written into.
  // The quote is therefore escaped in both forms, the é only when the second argument is true.
  EXPECT_EQ(DescribeStyle(style, true),
            "font-family:&#xE9;&quot;; font-size:10; sans-serif; color: #000000;");
  EXPECT_THAT(DescribeStyle(style, false), testing::StartsWith("font-family:é&quot;;"));
}

TEST(TextExtractor, ExportsMappedRecords) {
  TextPage page = MakeType3Page("/F 10 Tf " + At(100, 200, "ab") + "BT 0 1 -1 0 10 20 Tm (a) Tj ET");
  page.Extract();
  std::vector<double> numbers;
  page.extractor.GetData()->ExportTransformed(numbers, {2, 0, 0, 1, 0, 1});
  // The matrix doubles x and adds 1 to y. The leading 2 matches the two lines, and the second
  // number of each line is the length of its record: 1 + 11 + 21 gives the 33 numbers. The flat
  // line has a plain box, 200 to 220 by 201 to 208, while the turned one starts with a negative
  // number and gives four corners, the first of them (10, 20) mapped to (20, 21).
  const std::vector<double> expected = {2,   1,  11, 200, 201, 220, 208, 2, 0,  2, 200,
                                        220, -1, 21, 20,  21,  20,  26,  6, 26, 6, 21,
                                        1,   3,  1,  20,  21,  20,  26,  6, 26, 6, 21};
  EXPECT_THAT(numbers, testing::Pointwise(testing::DoubleNear(1e-6), expected));
}

TEST(TextExtractor, ThreadsShareADocument) {
  TextPage page(At(9, 700, "The quick brown fox"));
  const Page handle = page.GetPage();
  // Declared after the page and the handle that the threads refer to, so it is destroyed first,
  // and the futures of std::async wait for their threads when destroyed.
  std::vector<std::future<std::u16string>> results;
  for (int i = 0; i < 8; ++i) {
    // The launch policy forces real threads; by default, the calls might be put off until get()
    // and run one after another. Each has its own extractor, and just the page is shared.
    results.push_back(std::async(std::launch::async, [&] {
      TextExtractor extractor;
      extractor.Begin(handle);
      return extractor.GetData()->GetText();
    }));
  }
  for (auto& result : results) EXPECT_EQ(result.get(), u"The quick brown fox\n");
}

TEST(TextExtractor, StopsWhenCancelled) {
  TextPage page(At(9, 700, "a"));
  const std::atomic<bool> cancel = true;
  // The flag is already set when the work begins. Cancelling does not throw; it leaves a result
  // without words.
  page.extractor.Begin(page.GetPage(), nullptr, 0, &cancel);
  EXPECT_EQ(page.extractor.CountWords(), 0);
}

// Thirty forms, each of which draws the next twice.
TextPage MakeFormBomb(const std::string& innermost) {
  TextPage page("/X Do " + At(9, 700, "after"));
  // The first form is object 6, the others are 11 to 39, and each refers to the next number, up to
  // the innermost at 40. Doubling thirty times would draw that one 2^30 times, over a billion.
  for (int i = 0; i < 30; ++i)
    page.AddStream(i == 0 ? 6 : 10 + i,
                   "/Subtype /Form /Resources << /XObject << /N " + std::to_string(11 + i) + " 0 R >> >>",
                   "/N Do /N Do");
  page.AddStream(40, "/Subtype /Form", innermost);
  return page;
}

TEST(TextExtractorHostile, EndsFormsThatMultiply) {
  // Without text in the innermost form, the extractor gives up on the forms and still reads the
  // rest of the page. With 5000 letters in each copy it throws, even though they lie above the
  // page.
  EXPECT_EQ(MakeFormBomb("0 0 9 9 re f").Extract(), "after\n");
  EXPECT_THROW(MakeFormBomb(At(9, 900, std::string(5000, 'a'))).Extract(), Common::Exception);
}

TEST(TextExtractorHostile, GoesOnAfterLoopsAndOverflows) {
  std::string overflow = "q ";
  // Forty factors of 1e9 would make 1e360, more than a double can hold. The text drawn under that
  // matrix is lost, but Q brings back the old one, so b is found.
  for (int i = 0; i < 40; ++i) overflow += "1000000000 1 0 1000000000 0 0 cm ";
  TextPage page("/X Do " + overflow + At(0, 0, "lost") + "Q " + At(9, 600, "b"));
  // The form draws itself before its own text. The loop is cut, and a comes out once.
  page.AddStream(6, "/Subtype /Form", "/X Do " + At(9, 700, "a"));
  EXPECT_EQ(page.Extract(), "a\nb\n");
}

TEST(TextExtractorHostile, KeepsAllTextOfAHeapThatItCannotLayOut) {
  std::string content;
  // The numbers run from 10000 to 29999, all in one place. No two are equal, so none may be
  // dropped as a duplicate, and the count has to be exact.
  for (int i = 0; i < 20000; ++i) content += At(9, 700, std::to_string(10000 + i));
  TextPage page(content);
  page.Extract();
  EXPECT_EQ(page.extractor.CountWords(), 20000);
}

}  // namespace
}  // namespace flx::PDF
