/*
 * Checks redaction by search: Redactor finds a text or an expression in pages, annotations,
 * structure and other objects and removes it. The tests build a document with PagesDoc or
 * DrawnPage, run RedactText or RedactTexts and look at the count of hits, at the text that GetText
 * still reads from the pages and at the saved bytes. Two kinds of failure matter: a hit that stays
 * somewhere, and harm to what lies around it. Many tables therefore mix cases that must be found
 * with near misses that expect a count of 0 and an unchanged text. Most tests from s_fonts on
 * share the word in s_secret and the call in RedactQuillon.
 */
#include <algorithm>
#include <cmath>
#include <set>
#include <string_view>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/PageText.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Edit/Redact/SavedBytes.h"
#include "PDF/Font/SmallFonts.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// With a little room between the letters.
std::string SetOnCurve(std::string_view letters) {
  // The step is an angle in radians. A distance of 12 along the circle, divided by its radius,
  // puts the letters 12 points apart, which is more than the capitals of "HUNTER" take at size 12.
  constexpr double radius = 300, step = 12 / radius;
  std::string content;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const double x = std::sin(i * step), y = std::cos(i * step);
    // The first four numbers turn the letter clockwise by its angle, the other two place it. At i
    // = 0 this is the unturned matrix at (20, 300 - 200 = 100), the usual start of the text in
    // these tests, and the centre of the circle is at (20, -200).
    for (const double number : {y, -x, x, y, 20 + radius * x, radius * y - 200})
      content += std::to_string(number) + ' ';
    // Tm replaces the text matrix, so each letter stands where it is told to, whatever the one
    // before has advanced.
    content += std::string("Tm (") + letters[i] + ") Tj ";
  }
  return content;
}

// A reader goes by the place of letters on the page, not by their order or strings in the content.
// The cases split words by spacing, lines, columns, cells, order and /ActualText, and set beside
// them neighbours that merely happen to spell the pattern, which must stay.
TEST(RedactText, FindsWhatReadersSee) {
  // Distances in TJ are thousandths of the font size, so -150 moves the next letter 1.8 points to
  // the right and -500 moves it by 6, more than the 3.3 of a blank. That is why the first still
  // counts as one word and the second as a gap between words, which "Theo" must not bridge in "the
  // open door".
  const struct {
    const char* name;
    // The content runs inside of one BT and ET that start at (20, 100), so a case that draws a
    // path closes the text first and opens it again. In rest the parts on both sides of a removed
    // word are in lines of their own, as the gap between them is wide: "a\nb\n".
    std::string content, pattern, rest;
    // Counts occurrences, not glyphs or copies. A word drawn twice half a point apart to look bold
    // is one hit, and both copies go. The four narrow letters in each of two places are eight hits
    // for "l". Zero marks texts that must not be joined, such as digits of separate cells.
    std::size_t hit_count = 1;
  } cases[] = {
      {"letters set apart", "[(a Q)-150(u)-150(i)-150(l)-150(l)-150(o)-150(n b)] TJ", "Quillon", "a\nb\n"},
      {"words set close", "[(a John)-150(Smith b)] TJ", "John Smith", "a\nb\n"},
      {"a short name set apart", "[(T)-150(h)-150(e)-150(o)] TJ 0 -20 Td (the open door) Tj", "Theo",
       "the open door\n"},
      {"distances in place of blanks", "[(the)-500(open)-500(door)] TJ", "Theo", "the open door\n", 0},
      {"part of a word has /ActualText", "(a Qui) Tj /Span << /ActualText (ll) >> BDC (#) Tj EMC (on b) Tj",
       "Quillon", "a\nb\n"},
      {"the next part too",
       "(Q) Tj /Span << /ActualText (ui) >> BDC (#) Tj EMC /Span << /ActualText (llo) >> BDC (#) Tj EMC "
       "(n b) Tj",
       "Quillon", "b\n"},
      {"a picture of its first letter",
       "/Span << /ActualText (Q) >> BDC ET 20 100 9 9 re f BT /F 12 Tf 30 100 Td EMC (uillon b) Tj",
       "Quillon", "b\n"},
      {"a bold look of two copies", "(a Quillon b) Tj .5 0 Td (a Quillon b) Tj", "Quillon", "a\nb\n"},
      {"narrow letters side by side", "(a llll b) Tj /F 6 Tf 0 -40 Td (llll) Tj", "l", "a b\n", 8},
      {"a blank without a width", "[(a Quil) 278 ( lon b)] TJ", "Quillon", "a\nb\n"},
      {"a blank beside it is the /ActualText of a clip",
       "(a Quillon) Tj /Span << /ActualText ( ) >> BDC ET 0 0 300 200 re W n BT /F 12 Tf 90 100 Td EMC (b) "
       "Tj",
       "Quillon", "a\nb\n"},
      {"a form that the file doesn't have", "/Nowhere Do (a Quillon b) Tj", "Quillon", "a\nb\n"},
      {"/ActualText of nothing", "(a) Tj /Span << /ActualText (Quillon) >> BDC EMC", "Quillon", "a\n"},
      {"/ActualText of a point", "(a) Tj /Span << /ActualText (Quillon) >> DP", "Quillon", "a\n"},
      {"a line end", "(a Quil-) Tj 0 -20 Td (lon b) Tj", "Quillon", "a\nb\n"},
      {"a name over lines, above another word", "(a) Tj 0 -14 Td (Maximilian) Tj 0 -14 Td (Li went b) Tj",
       "Maximilian Li", "a\nwent b\n"},
      {"letters in any order", "(a) Tj 30 0 Td (n) Tj -15 0 Td (u) Tj 6 0 Td (illo) Tj -15 0 Td (Q) Tj",
       "Quillon", "a\n"},
      {"letters from the right", "80 0 Td [(n)1112(o)778(l)444(l)444(i)778(u)1334(Q)] TJ", "Quillon", ""},
      {"letters on a curve", SetOnCurve("HUNTER"), "Hunter", ""},
      {"letters without a width", "(a) Tj 0 Tz (Quillon) Tj", "Quillon", "a\n"},
      {"the next column", "(a John) Tj 200 0 Td (b) Tj -200 -14 Td (c) Tj 200 0 Td (Smith d) Tj",
       "John Smith", "a John\nc\nb\nSmith d\n", 0},
      {"two words", "(to meet, and realize) Tj 0 -14 Td (these) Tj 0 -14 Td (and) Tj 0 -14 Td (reasons) Tj",
       "Andrea", "to meet, and realize\nthese\nand\nreasons\n", 0},
      {"cells below each other",
       "(12.03.2026) Tj 100 0 Td (20) Tj 80 0 Td (47) Tj -180 -14 Td (13.03.2026) Tj 100 0 Td (26) Tj 80 0 "
       "Td "
       "(11) Tj",
       "4711", "12.03.2026\n13.03.2026\n20\n26\n47\n11\n", 0},
      {"groups of digits below each other",
       "(Pens) Tj 100 0 Td (123) Tj -100 -14 Td (Cups) Tj 100 0 Td (456) Tj", "123456",
       "Pens\nCups\n123\n456\n", 0},
      {"names below each other", "(James) Tj 100 0 Td (Rome) Tj -100 -14 Td (Martin) Tj 100 0 Td (Oslo) Tj",
       "James Martin", "Rome\nOslo\n"},
      {"long names below each other",
       "(Olga K. James) Tj 160 0 Td (Rome) Tj -160 -14 Td (Martin de Boer) Tj 160 0 Td (Oslo) Tj",
       "James Martin", "Olga K.\nde Boer\nRome\nOslo\n"},
      {"a name over two lines of the first of two columns",
       "(we have seen James) Tj 140 0 Td (what the others) Tj -140 -14 Td (Martin at home) Tj 140 0 Td (said "
       "of "
       "him) Tj",
       "James Martin", "we have seen\nat home\nwhat the others\nsaid of him\n"},
      {"a number over two lines of a column that is close to the next one",
       "(we have all seen 12500) Tj 140 0 Td (what) Tj -140 -14 Td (10517 was at home) Tj 140 0 Td (the) Tj "
       "-140 -14 Td (and he said so) Tj 140 0 Td (others) Tj -140 -14 Td (who came by train) Tj 140 0 Td "
       "(said) Tj "
       "-140 -14 Td (that day) Tj 140 0 Td (of him) Tj",
       "1250010517",
       "we have all seen\nwas at home\nand he said so\nwho came by train\nthat "
       "day\nwhat\nthe\nothers\nsaid\nof him\n"},
      {"a name that fills its cell",
       "(James) Tj 0 -14 Td (Martin) Tj 50 14 Td (Rome) Tj -50 -42 Td (Ann) Tj 50 0 Td (Oslo) Tj",
       "James Martin", "Rome\nAnn\nOslo\n"},
      {"a list of numbers", "(The numbers of today) Tj 0 -20 Td (123) Tj 0 -14 Td (456) Tj", "123456",
       "The numbers of today\n123\n456\n", 0},
      {"a number that fills its cell",
       "(Tom called today) Tj 0 -20 Td (Tom) Tj 50 0 Td (0170) Tj 0 -14 Td (1234567) Tj", "01701234567",
       "Tom called today\nTom\n"},
      {"a number in a narrow cell",
       "(Tom) Tj 40 0 Td (DE12500105) Tj 0 -14 Td (1706484898) Tj 80 14 Td (in Rome) Tj 0 -14 Td (and Oslo) "
       "Tj "
       "-120 -14 Td (Ann is the last of the long list) Tj",
       "DE125001051706484898", "Tom\nin Rome\nand Oslo\nAnn is the last of the long list\n"},
      {"a number over three lines of a cell",
       "(Tom) Tj 40 0 Td (DE1250) Tj 0 -14 Td (010517) Tj 0 -14 Td (064848) Tj 60 28 Td (Rome) Tj -100 -42 "
       "Td (Ann "
       "is the last of the long list) Tj",
       "DE1250010517064848", "Tom\nRome\nAnn is the last of the long list\n"},
      {"a word that is wider than its cell",
       "(a Zika) Tj 50 0 Td (3) Tj -50 -14 Td (Chikung) Tj 0 -14 Td (unya) Tj 50 7 Td (12) Tj", "Chikungunya",
       "a Zika 3\n12\n"},
      {"two words of which one is wider", "(empty) Tj 0 -14 Td (page) Tj", "typage", "empty\npage\n", 0},
      {"items of a list",
       "(*) Tj 18 0 Td (who saw us and James) Tj -18 -14 Td (*) Tj 18 0 Td (Martin Smith) Tj", "James Martin",
       "* who saw us and James\n* Martin Smith\n", 0},
      {"a number with a date and an amount between",
       "(Power DE12500105) Tj 130 0 Td (02.12.) Tj 60 0 Td (84.20) Tj -190 -14 Td (1706484898 June) Tj 0 -14 "
       "Td "
       "(Rent) Tj 130 0 Td (05.12.) Tj 60 0 Td (91.00) Tj",
       "DE125001051706484898", "Power\n02.12.\nJune\nRent\n05.12.\n84.20\n91.00\n"},
      {"the same below a wide heading",
       "/F 6 Tf (Account statement of the month of May, page 3 of 4) Tj 0 -15 Td (City Power GB55549) Tj 79 "
       "0 Td "
       "(12.04.) Tj 29 0 Td (88.10) Tj -108 -7.2 Td (5578875) Tj 0 -7.2 Td (Rent of A.) Tj 79 0 Td (12.04.) "
       "Tj 29 0 Td "
       "(88.10) Tj",
       "GB555495578875",
       "Account statement of the month of May, page 3 of 4\nCity Power\n12.04.\nRent of "
       "A.\n12.04.\n88.10\n88.10\n"},
      {"a number beside an amount at the right edge of its column",
       "(Power DE12500105) Tj 200 0 Td (84.20) Tj -200 -14 Td (17064 June) Tj 0 -14 Td (Rent of May) Tj "
       "193 "
       "0 Td (191.00) Tj",
       "DE1250010517064", "Power\n84.20\nJune\nRent of May\n191.00\n"},
      {"columns one after the other",
       "(201) Tj 0 -14 Td (202) Tj 0 -14 Td (203) Tj 35 28 Td (Ann) Tj 0 -14 Td (Bob) Tj 0 -14 Td (Eve) "
       "Tj",
       "201202", "201\n202\n203\nAnn\nBob\nEve\n", 0},
      {"a number that goes on in the next line", "(Call 07700) Tj 0 -14 Td (900123 now) Tj", "07700900123",
       "Call\nnow\n"},
      {"a line end between the letters of a number", "(Call GB77N) Tj 0 -14 Td (WBK66914 now) Tj",
       "GB77NWBK66914", "Call\nnow\n"},
      {"an address that ends before its line", "(to x@y.de) Tj 0 -14 Td (and tell us more) Tj", "Dean",
       "to x@y.de\nand tell us more\n", 0},
      {"an address with the words of a name", "(a john.smith@x.org b) Tj 0 -14 Td (john.jones@x.org) Tj",
       "John Smith", "a\n@x.org b\njohn.jones@x.org\n"},
      {"an address that fills its line", "(Write to x@quil) Tj 0 -14 Td (lon.de soon) Tj", "Quillon",
       "Write to x@\n.de soon\n"},
  };
  for (const auto& c : cases) {
    // Helvetica is one of the standard fonts, so its widths are known without an entry in the
    // file, and some cases are built on them. From the right, 1112 goes back over the "n" just
    // drawn and over the "o" to come, each 556 wide, so that the "o" ends where the "n" starts.
    PDFDoc doc =
        PagesDoc()
            .AddPage("BT /F 12 Tf 20 100 Td " + c.content + " ET")
            .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
    // The overlay is off, as GetText could otherwise read more than what the redaction left.
    const Redactor::TextResult result = Redactor::RedactText(doc, UString(c.pattern, UString::e_utf8),
                                                             {.m_appearance = {.m_overlay = false}});
    EXPECT_EQ(result.m_hit_count, c.hit_count) << c.name;
    // Compares the whole text, so it fails for a letter that stayed and for a neighbour that went,
    // even if the count is right.
    EXPECT_EQ(GetText(doc.GetPage(1)), c.rest) << c.name;
  }
}

// The last line of one page and the first of the next have to be joined, although footers, headers
// and page numbers stand between them. An end in the middle of a word takes a hyphen to be joined,
// so "Quil" and "lon" without one stay as they are.
TEST(RedactText, FindsWhatAPageBreakDivides) {
  // Writes each text 15 points below the one before, from y = 180 on. An empty text leaves a wider
  // gap, which sets a footer or header apart from the body. Blanks at the start of a text move its
  // number to the right.
  const auto lines = [](const std::vector<std::string>& texts) {
    std::string content = "BT /F 12 Tf 20 180 Td ";
    for (const std::string& text : texts) content += "(" + text + ") Tj 0 -15 Td ";
    return content + "ET";
  };
  const struct {
    const char* name;
    std::vector<std::string> first, second;
    // Without regard to the hit count, both pages are compared in full. Among the rows below each
    // other, one "Martha" and one "Miller" stay, since the pattern takes the last row of the first
    // page and the first of the second.
    std::string pattern, first_rest, second_rest;
    // The expression that ends in \w* expects two, although a single word goes: "Quil" fits it on
    // its own page, and "Quillon" fits it over the break.
    std::size_t hit_count = 1;
    bool is_expression = false;
  } cases[] = {
      {"between a footer and a header",
       {"a Quil-", "", "3"},
       {"Report", "", "lon b"},
       "Quillon",
       "a\n3\n",
       "Report\nb\n"},
      {"two words",
       {"a John", "", "note", "3"},
       {"4", "", "Smith b"},
       "John Smith",
       "a\nnote\n3\n",
       "4\nb\n"},
      {"a page number close to the text",
       {"a line of John", "          3"},
       {"          4", "Smith b"},
       "John Smith",
       "a line of\n3\n",
       "4\nb\n"},
      {"nothing between them", {"a Quil-"}, {"lon b"}, "Quillon", "a\n", "b\n"},
      {"a word that has no hyphen", {"a Quil", "3"}, {"lon b"}, "Quillon", "a Quil\n3\n", "lon b\n", 0},
      {"the middle of a page",
       {"a full line that ends with John", "and another one below", "and one more below"},
       {"Smith b"},
       "John Smith",
       "a full line that ends with John\nand another one below\nand one more below\n",
       "Smith b\n",
       0},
      {"rows below each other",
       {"Martha", "Martha"},
       {"Miller", "Miller"},
       "Martha Miller",
       "Martha\n",
       "Miller\n"},
      {"short words", {"a the", "3"}, {"4", "odd b"}, "Theo", "a the\n3\n", "4\nodd b\n", 0},
      {"an expression", {"a Quil-"}, {"4", "lon b"}, "quil\\w*", "a\n", "4\nb\n", 2, true},
      {"one that fits more", {"a Quillon b"}, {"c d"}, "quil.*", "a\n", "c d\n", 1, true},
      {"a long text", {"a one", "two"}, {"three", "four b"}, "one two three four", "a\n", "b\n"},
  };
  // The empty page between the two must not stop the search from going on to page 3.
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(lines(c.first))
            .AddPage("")
            .AddPage(lines(c.second))
            .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
    const Redactor::TextResult result =
        Redactor::RedactText(doc, UString(c.pattern, UString::e_utf8),
                             {.m_is_expression = c.is_expression, .m_appearance = {.m_overlay = false}});
    EXPECT_EQ(result.m_hit_count, c.hit_count) << c.name;
    EXPECT_EQ(GetText(doc.GetPage(1)), c.first_rest) << c.name;
    EXPECT_EQ(GetText(doc.GetPage(3)), c.second_rest) << c.name;
  }
}

// In a table, a value goes on in its own column on the next page, not in whatever comes first
// there. The headings are repeated at the top of both pages and have to be passed over.
TEST(RedactText, FindsWhatAPageBreakDividesInACell) {
  // Each cell opens its own text object, so x and y are places on the page and don't add up from
  // cell to cell.
  const auto cell = [](int x, int y, const std::string& text) {
    return "BT /F 12 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
  };
  const std::string headings = cell(20, 180, "Name") + cell(80, 180, "Account") + cell(190, 180, "Town");
  const struct {
    // The number in the second case is 93937245138, 24372686344 and 2325 in a row, of which the
    // last two are two lines of the same cell on page 2. "Martha Miller" must stay whole: Miller
    // is under Town, while Martha is under Name.
    const char *pattern, *first_rest, *second_rest;
  } cases[] = {
      {"Martha Quillon", "Name\nAccount\nTown\n93937245138 27.12.\n",
       "Name\nAccount\n24372686344\n2325\nTown\nMiller\n"},
      {"93937245138243726863442325", "Name\nAccount\nTown\nMartha\n27.12.\n",
       "Name\nQuillon\nAccount\nTown\nMiller\n"},
      {"Martha Miller", "Name\nAccount\nTown\nMartha\n93937245138 27.12.\n",
       "Name\nQuillon\nAccount\n24372686344\n2325\nTown\nMiller\n"},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(headings + cell(20, 30, "Martha") + cell(80, 30, "93937245138") +
                     cell(160, 30, "27.12."))
            .AddPage(headings + cell(80, 160, "24372686344") + cell(190, 160, "Miller") +
                     cell(20, 145, "Quillon") + cell(100, 145, "2325"))
            .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
    Redactor::RedactText(doc, UString(c.pattern, UString::e_utf8), {.m_appearance = {.m_overlay = false}});
    EXPECT_EQ(GetText(doc.GetPage(1)), c.first_rest) << c.pattern;
    EXPECT_EQ(GetText(doc.GetPage(2)), c.second_rest) << c.pattern;
  }
}

TEST(RedactText, FindsSpacedOutDigitsOverAPageBreak) {
  // The extra distance of 5 between characters is wider than a blank of this font, which is 3.3 at
  // size 12. The digits must still be read as one number, and the two halves joined without a
  // hyphen.
  PDFDoc doc =
      PagesDoc()
          .AddPage("BT /F 12 Tf 5 Tc 20 30 Td (a 93937245) Tj ET")
          .AddPage("BT /F 12 Tf 5 Tc 20 180 Td (24372686 b) Tj ET")
          .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
  Redactor::RedactText(doc, UString(u"9393724524372686"), {.m_appearance = {.m_overlay = false}});
  EXPECT_EQ(GetText(doc.GetPage(1)), "a\n");
  EXPECT_EQ(GetText(doc.GetPage(2)), "b\n");
}

// The layout takes them for rows.
TEST(RedactText, FindsWhatAPageBreakDividesInVerticalLines) {
  // Writes letters from the top down, 14 points apart by TL and T*. The columns at x = 60 and 40
  // are read from right to left, so "Quil" ends the first page at the foot of its left column, and
  // "lon" starts the second at the head of its right one.
  const auto column = [](int x, std::string_view letters) {
    std::string content = "BT /F 12 Tf 14 TL 1 0 0 1 " + std::to_string(x) + " 180 Tm ";
    // The inner list appends the letter and then the characters of ") Tj T* ", which draw it and
    // go to the next line.
    for (const char letter : letters) (content += "(") += {letter, ')', ' ', 'T', 'j', ' ', 'T', '*', ' '};
    return content + "ET ";
  };
  PDFDoc doc =
      PagesDoc()
          .AddPage(column(60, "abcdefg") + column(40, "hijQuil"))
          .AddPage(column(60, "lonabcd") + column(40, "efghijk"))
          .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
  Redactor::RedactText(doc, UString(u"Quillon"), {.m_appearance = {.m_overlay = false}});
  // The letter i isn't looked for here, since the "hij" above the hit has one that stays. On the
  // other page the rest runs from a to k and shares no letter with "lon".
  EXPECT_THAT(GetText(doc.GetPage(1)), Not(testing::ContainsRegex("[Qul]")));
  EXPECT_THAT(GetText(doc.GetPage(2)), Not(testing::ContainsRegex("[lon]")));
}

// A text of the structure stands for the marked content that its element holds, here two pieces
// that each draw a "#". It has to be put once in the place of both, which gives "a Qui", "ll" and
// "on b".
TEST(RedactText, PutsTheTextsOfTheStructureInTheirPlaces) {
  const std::string parts =
      "(a Qui) Tj /Span << /MCID 0 >> BDC (#) Tj EMC /Span << /MCID 1 >> BDC (#) Tj EMC (on b) Tj";
  // The text may be an /ActualText or an /E, and the content may be named by number or through an
  // /MCR. In the third element the inner text has to win over that of its parent, or the line
  // would read "a Quiotheron b".
  for (const char* const element :
       {"/ActualText (ll) /K [0 1]", "/E (ll) /K [0 << /Type /MCR /Pg 10 0 R /MCID 1 >>]",
        "/ActualText (other) /K << /S /Span /ActualText (ll) /P 100 0 R /K [0 1] >>"}) {
    PDFDoc doc =
        PagesDoc()
            .AddPage("BT /F 12 Tf 20 100 Td " + parts + " ET")
            .Add(100, "<< /S /P /P 101 0 R /Pg 10 0 R " + std::string(element) + " >>")
            .Add(101, "<< /Type /StructTreeRoot /K 100 0 R >>")
            .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>",
                  "/StructTreeRoot 101 0 R");
    EXPECT_EQ(
        Redactor::RedactText(doc, UString(u"Quillon"), {.m_appearance = {.m_overlay = false}}).m_hit_count,
        1U)
        << element;
    EXPECT_EQ(GetText(doc.GetPage(1)), "a\nb\n") << element;
    // The text of the element spells a part of the hit, so it has to leave the file along with the
    // glyphs.
    EXPECT_THAT(SaveAndDecode(doc), Not(HasSubstr("(ll)"))) << element;
  }
}

TEST(RedactText, FindsWhatAGlyphSaysInTwoScripts) {
  // The code for H maps to three Hebrew letters, a blank and an h. The hit "habibi" thus starts
  // inside of what a single glyph says, next to a script that runs the other way. A glyph can't be
  // split, so all of it goes.
  PDFDoc doc = PagesDoc()
                   .AddPage("BT /F 12 Tf 20 100 Td (Habibi b) Tj ET")
                   .AddStream(100, "",
                              "1 begincodespacerange <00> <FF> endcodespacerange "
                              "1 beginbfchar <48> <05E905DC05D500200068> endbfchar")
                   .Open(
                       "/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica "
                       "/ToUnicode 100 0 R >> >> >>");
  EXPECT_EQ(Redactor::RedactText(doc, UString(u"habibi"), {.m_appearance = {.m_overlay = false}}).m_hit_count,
            1U);
  EXPECT_EQ(GetText(doc.GetPage(1)), "b\n");
}

// The letter d is mapped to an Arabic one, which makes these lines run from the right while their
// numbers still run from the left. The first line then ends at its left edge, with "SA03 8000",
// and the second starts at its right edge, with "6080 1016", so the account is whole in reading
// order.
TEST(RedactText, FindsNumbersInLinesFromTheRight) {
  const struct {
    const char* name;
    std::string content;
    const char* pattern;
    const char* text;
  } cases[] = {
      {"an account that goes on in the next line",
       "(SA03 8000 ddd dddd ddd) Tj 0 -14 Td (d ddd ddddd 6080 1016) Tj", "SA03 8000 6080 1016",
       "ddd dddd ddd\nd ddd ddddd\n"},
      {"a phone alone in a cell", "(972-54-771+) Tj 100 0 Td (ddd) Tj", "+972-54-771", "ddd\n"},
      {"one before a foreign word", "(info 771-054 ddd ddd) Tj", "054-771", "info\nddd ddd\n"},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("BT /F 12 Tf 20 100 Td " + c.content + " ET")
                     .AddStream(100, "",
                                "1 begincodespacerange <00> <FF> endcodespacerange "
                                "1 beginbfchar <64> <062F> endbfchar")
                     .Open(
                         "/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica "
                         "/ToUnicode 100 0 R >> >> >>");
    Redactor::RedactText(doc, UString(std::string(c.pattern), UString::e_utf8),
                         {.m_appearance = {.m_overlay = false}});
    std::string text = GetText(doc.GetPage(1));
    // The Arabic letter takes two bytes in UTF-8, hence the length of 2. Turning it back into a d
    // keeps the expected texts readable.
    for (std::size_t at; (at = text.find("د")) != text.npos;) text.replace(at, 2, "d");
    EXPECT_EQ(text, c.text) << c.name;
  }
}

// The font /T is object 110, which exists in the tests that add it and is a dangling reference in
// the others.
const std::string s_fonts =
    "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> /T 110 0 R >> ";
// At size 12, "a " takes 10 points, so the hit reaches from about x = 30 to 67 on the baseline y =
// 100. Tests that look at single pixels or edges rely on these places.
const std::string s_secret = "BT /F 12 Tf 20 100 Td (a Quillon b) Tj ET ";

// The search used by the tests below, without an overlay, so that what a page shows afterwards
// comes from its old content.
Redactor::TextResult RedactQuillon(PDFDoc& doc) {
  return Redactor::RedactText(doc, UString(u"Quillon"), {.m_appearance = {.m_overlay = false}});
}

// The page shows them, and nothing else in the file tells what they are. The line above stays, although the
// font claims its room.
TEST(RedactText, FindsLettersThatOnlyTheFontProgramKnows) {
  SmallTrueType program;
  // The codes in the content are glyph numbers, and this table is the one place that ties them to
  // letters: 2 is the a, 3 the Q and so on. The text 2, 3, 4, 5, 6, 6 therefore reads "aQuill".
  program.char_maps = {{3, 1, {{'a', 2}, {'Q', 3}, {'u', 4}, {'i', 5}, {'l', 6}, {'b', 7}}}};
  std::string bytes = program.Build();
  const std::string ascent = "\x06\x40", many_lines = "\x1F\x40";
  // Finds the ascent by the descent that follows it and raises it from 1600 to 8000. The new value
  // has the same two bytes of length, so the places of the other tables in the program stay right.
  bytes.replace(bytes.find(ascent + "\xFE\x70"), ascent.size(), many_lines);
  // A /ToUnicode that merely names Identity-H tells no letters, so it must not keep the search
  // from asking the font program.
  for (const char* const text : {"", "/ToUnicode /Identity-H"}) {
    PDFDoc doc = PagesDoc()
                     .AddPage("BT /F 12 Tf 20 100 Td <000200030004000500060006> Tj 20 20 Td <0007> Tj ET")
                     .Add(100,
                          "<< /Type /Font /Subtype /Type0 /BaseFont /S /Encoding /Identity-H "
                          "/DescendantFonts [101 0 R] " +
                              std::string(text) + " >>")
                     .Add(101,
                          "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /S /CIDToGIDMap /Identity /DW 600 "
                          "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> "
                          "/FontDescriptor << /FontName /S /Flags 4 /FontFile2 "
                          "102 0 R >> >>")
                     .AddStream(102, "", bytes)
                     .Open("/Resources << /Font << /F 100 0 R >> >>");
    EXPECT_EQ(
        Redactor::RedactText(doc, UString(u"Quill"), {.m_appearance = {.m_overlay = false}}).m_hit_count, 1U)
        << text;
    // The glyphs 2 and 7, the "a" before the hit and the "b" in the line above, must still be
    // drawn. They are written as strings with octal escapes.
    EXPECT_THAT(GetContentText(doc.GetPage(1).GetContents()),
                testing::AllOf(HasSubstr("(\\000\\002)"), HasSubstr("(\\000\\007)")));
  }
}

TEST(RedactText, TakesNoCodesOfASubsetForItsLetters) {
  SmallTrueType program;
  // The font program knows the glyphs as 1 and 2, while /ToUnicode says that they are a and b. The
  // latter is what a reader can copy, so it has to win.
  program.char_maps = {{1, 0, {{'1', 2}, {'2', 3}}}};
  PDFDoc doc =
      PagesDoc()
          .AddPage("BT /F 12 Tf 20 100 Td (12) Tj ET")
          .Add(100,
               "<< /Type /Font /Subtype /TrueType /BaseFont /S /FirstChar 49 /LastChar 50 /Widths [600 "
               "600] /FontDescriptor << /FontName /S /Flags 4 /FontFile2 102 0 R >> /ToUnicode 101 0 R >>")
          .AddStream(101, "", "2 beginbfchar <31> <0061> <32> <0062> endbfchar")
          .AddStream(102, "", program.Build())
          .Open("/Resources << /Font << /F 100 0 R >> >>");
  // The search for "12" comes first and must leave the text alone, since the second one works on
  // the same document and needs it.
  for (const auto& [text, count] : {std::pair(u"12", 0U), {u"ab", 1U}})
    EXPECT_EQ(Redactor::RedactText(doc, UString(text), {}).m_hit_count, count);
}

// Some fonts claim the height of a page.
TEST(RedactText, DrawsNoBoxThatIsFarHigherThanItsLetters) {
  // At size 5 both fonts claim 45 points above and below the baseline: 9000 thousandths of the
  // size in the first, 9 units of a matrix of 1 in the second. A box of that height would black
  // out the page.
  for (const std::string font : {"/Subtype /Type1 /BaseFont /X /FontDescriptor << /Flags 32 /Ascent 9000 "
                                 "/Descent -9000 >> /FirstChar 81 "
                                 "/LastChar 81 /Widths [500]",
                                 "/Subtype /Type3 /FontBBox [0 -9 1 9] /FontMatrix [1 0 0 1 0 0] /CharProcs "
                                 "<< >> /Encoding << /Differences "
                                 "[81 /Q] >> /FirstChar 81 /LastChar 81 /Widths [.5]"}) {
    // Mode 3 draws no letters, so a black pixel can come from the box alone. Three glyphs of 2.5
    // points reach from x = 10 to 17.5, with the point at 14 among them.
    DrawnPage page("BT 3 Tr /F 5 Tf 10 20 Td (QQQ) Tj ET", "/Font << /F << /Type /Font " + font + " >> >>");
    const Redactor::Appearance black_boxes{.m_positive_color = ColorPt(0, 0, 0), .m_border = false};
    EXPECT_EQ(Redactor::RedactText(page.GetDoc(), UString(u"QQQ"), {.m_appearance = black_boxes}).m_hit_count,
              1U);
    // The box must cover the room of the letters just above the baseline at 20, but end before 11
    // points above it and 8 below it.
    EXPECT_EQ(page.At(14, 21), black) << font;
    EXPECT_EQ(page.At(14, 31), white) << font;
    EXPECT_EQ(page.At(14, 12), white) << font;
  }
}

// What they cover would show.
TEST(RedactText, KeepsAnnotationsThatLieOnAHit) {
  // The rectangle of the annotation covers the hit on the page, yet the hit isn't in the
  // annotation itself. It has to stay for each of these kinds, be it a mark or a field.
  for (const std::string kind : {"/Square", "/Highlight", "/Widget /FT /Tx /T (one)"}) {
    PDFDoc doc = PagesDoc()
                     .AddPage(s_secret, "/Annots [100 0 R]")
                     .Add(100, "<< /Type /Annot /Subtype " + kind + " /Rect [20 96 200 110] >>")
                     .Open("/Resources << " + s_fonts + " >>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << kind;
    EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 1U) << kind;
  }
}

// A small box cuts a long value off, but a format may hide the hit in what is drawn.
TEST(RedactText, KeepsWhatAFieldShowsBeforeItsHit) {
  // The first field draws "Long be" and "fore", which is the start of the value and ends before
  // the hit, so its looks tell nothing and may stay. In the second the Q is drawn already. In the
  // third the 3 from behind the hit is drawn, so the box didn't just cut the value off.
  const struct {
    std::string value, drawn;
    bool stays;
  } cases[] = {
      {"Long before Quillon", "(Long be) Tj 0 -20 Td (fore) Tj", true},
      {"Long before Quillon", "(Long before Q) Tj", false},
      {"12 Quillon 3", "(12-3) Tj", false},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage("", "/Annots [100 0 R]")
            .Add(100, "<< /Type /Annot /Subtype /Widget /FT /Tx /T (one) /Rect [0 0 99 99] /V (" + c.value +
                          ") /AP << /N 101 0 R >> >>")
            .AddStream(101, "/Subtype /Form /BBox [0 0 99 99]", "BT /F 12 Tf 9 50 Td " + c.drawn + " ET")
            .Open("/Resources << " + s_fonts + " >>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << c.drawn;
    const SDF::Obj* const looks = doc.GetPage(1).GetAnnot(0)->FindObj("AP")->FindObj("N");
    // A Tj that is left in the appearance means that its text was kept. The value itself counts as
    // a hit in all three cases.
    EXPECT_EQ(GetContentText(looks).find("Tj") != std::string::npos, c.stays) << c.drawn;
  }
}

TEST(RedactText, KeepsBackgroundsWhole) {
  // The filled area reaches from y = 95 to 115 behind the whole line. It must come back with the
  // same numbers, not cut around the word.
  PDFDoc doc = PagesDoc().AddPage("0 95 300 20 re f " + s_secret).Open("/Resources << " + s_fonts + " >>");
  EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U);
  EXPECT_THAT(GetContentText(doc.GetPage(1).GetContents()), StartsWith("0 95 300 20  re|f|"));
}

// Its letters go alone, but for what a scan shows in their place.
TEST(RedactText, KeepsTheTextBelowAWatermark) {
  const std::string lines =
      "BT /F 12 Tf 15 TL 20 130 Td (all of the lines) Tj T* (below it) Tj T* (stay) Tj ET ";
  // The matrix turns the text by 45 degrees, so the box around the whole word covers a good part
  // of the lines. Removing by that box would take them too, hence the letters have to be handled
  // one by one.
  const std::string mark = "BT /F 40 Tf .7 .7 -.7 .7 20 90 Tm (Quillon) Tj ET ";
  const struct {
    const char* name;
    std::string content, rest;
    // Set for the scan alone: its pixels under the mark may show the word, so they have to change
    // there.
    bool changes_image = false;
  } cases[] = {
      {"over the text", lines + mark, "all of the lines\nbelow it\nstay\n"},
      {"below it, in a form", "/X Do " + lines, "all of the lines\nbelow it\nstay\n"},
      {"large and straight", lines + "BT /F 60 Tf 10 95 Td (Quillon) Tj ET",
       "all of the lines\nbelow it\nstay\n"},
      {"below a scan", lines + mark + "q 300 0 0 200 0 0 cm /I Do Q", "", true},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(c.content)
            .AddStream(100, "/Subtype /Form /BBox [0 0 300 200]", mark)
            .AddStream(101, "/Subtype /Image /Width 3 /Height 2 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                       "aaaaaa")
            .Open("/Resources << " + s_fonts + "/XObject << /X 100 0 R /I 101 0 R >> >>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << c.name;
    // With the scan, rest is empty and fits whatever text is left, so the check of the image below
    // decides that case.
    EXPECT_THAT(GetText(doc.GetPage(1)), HasSubstr(c.rest)) << c.name;
    EXPECT_EQ(GetContentText(doc.GetSDFDoc().GetObj(101)) != "aaaaaa", c.changes_image) << c.name;
  }
}

// Two pages draw the same, and one of them has the hit.
TEST(RedactText, KeepsWhatLiesAroundAHitOnOtherPages) {
  // The edge passes through the hit.
  const std::string area = "0 0 300 104 re f", form = "/Subtype /Form /BBox [0 0 300 200] ";
  const struct {
    std::string content;
    // Number of the object that both pages draw. Page 1 has no hit and must look as before, so
    // this object must keep its data, and page 2 has to get a changed copy.
    int shared;
    std::string data;
  } cases[] = {
      {"/X Do ", 100, area},
      {"/Outer Do ", 100, area},
      {"q 300 0 0 200 0 0 cm /I Do Q ", 101, "abcd"},
      {"/Pattern cs /P scn 0 0 300 200 re f ", 102, area},
      {"/G gs " + area + " ", 103, area},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(c.content)
            .AddPage(c.content + s_secret)
            .AddStream(100, form, area)
            .AddStream(101, "/Subtype /Image /Width 2 /Height 2 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                       "abcd")
            .AddStream(102,
                       "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 300 200] /XStep 300 "
                       "/YStep 200",
                       area)
            .AddStream(103, form + "/Group << /S /Transparency >>", area)
            .AddStream(104, form + "/Resources << /XObject << /X 100 0 R >> >>", "/X Do")
            .Open("/Resources << " + s_fonts +
                  "/XObject << /X 100 0 R /I 101 0 R /Outer 104 0 R >> /Pattern << /P 102 0 R >> "
                  "/ExtGState << /G << /SMask << /S /Alpha /G 103 0 R >> >> >> >>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << c.content;
    EXPECT_EQ(GetText(doc.GetPage(2)), "a\nb\n") << c.content;
    EXPECT_EQ(GetContentText(doc.GetSDFDoc().GetObj(c.shared)), c.data) << c.content;
    // A copy has lost what lay under the hit.
    const SDF::Obj* const resources = doc.GetPage(2).GetSDFObj()->FindObj("Resources");
    // Numbers above 104 belong to objects that were made by the redaction, as 104 is the highest
    // one added here. The names on page 2 must lead to such a copy. A category that its resources
    // don't have is passed over, as in the case with the soft mask.
    for (const char* const category : {"XObject", "Pattern"}) {
      const SDF::Obj* const names = resources->FindObj(category);
      EXPECT_TRUE(!names || names->DictBegin().Value()->GetObjNum() > 104) << c.content;
    }
  }
}

// Not every page can have a copy of its own.
TEST(RedactText, CopiesASharedImageForAFewPagesOnly) {
  const struct {
    // How far the word moves up from page to page. With 20 the hits lie apart, at y = 5, 25 and so
    // on up to 165. With 1 they lie within 8 points and overlap.
    int distance;
    bool keeps_image;
  } cases[] = {{20, true}, {1, false}};
  for (const auto& c : cases) {
    constexpr int page_count = 9;
    PagesDoc pages;
    for (int i = 0; i < page_count; ++i) {
      pages.AddPage("q 300 0 0 200 0 0 cm /I Do Q BT /F 12 Tf 20 " + std::to_string(5 + c.distance * i) +
                    " Td (Quillon) Tj ET");
    }
    PDFDoc doc =
        pages
            .AddStream(101, "/Subtype /Image /Width 2 /Height 2 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                       "abcd")
            .Open("/Resources << " + s_fonts + "/XObject << /I 101 0 R >> >>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 9U);
    // Collects object numbers, so pages that share an image count once.
    std::set<std::uint32_t> images;
    for (int i = 1; i <= page_count; ++i)
      images.insert(doc.GetPage(i)
                        .GetSDFObj()
                        ->FindObj("Resources")
                        ->FindObj("XObject")
                        ->DictBegin()
                        .Value()
                        ->GetObjNum());
    // Both numbers are below the nine pages, so some pages have to share. Object 101 is among the
    // six images in the first case, and is gone from the pages in the second.
    EXPECT_EQ(images.size(), c.keeps_image ? 6U : 5U);
    // What no page shows as a whole has lost what they have all lost.
    EXPECT_EQ(images.contains(101), c.keeps_image);
  }
}

// If the hit is inside of the shared form, a copy for one page would leave the word in the
// original. The form is changed in place, so both pages still refer to object 100. The hit counts
// once for each page that shows it.
TEST(RedactText, ChangesWhatHoldsTheHitForAll) {
  PDFDoc doc = PagesDoc()
                   .AddPage("/X Do")
                   .AddPage("/X Do")
                   .AddStream(100, "/Subtype /Form /BBox [0 0 300 200]", s_secret)
                   .Open("/Resources << " + s_fonts + "/XObject << /X 100 0 R >> >>");
  EXPECT_EQ(RedactQuillon(doc).m_hit_count, 2U);
  for (const int page : {1, 2}) {
    EXPECT_EQ(GetText(doc.GetPage(page)), "a\nb\n");
    const SDF::Obj* const forms = doc.GetPage(page).GetSDFObj()->FindObj("Resources")->FindObj("XObject");
    EXPECT_EQ(forms->DictBegin().Value()->GetObjNum(), 100U);
  }
}

// A page with the image /I, which has a pixel for each point. All of them are 'a'.
PDFDoc MakeScan(const std::string& content) {
  return PagesDoc()
      .AddPage(content)
      .AddStream(101, "/Subtype /Image /Width 300 /Height 200 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                 std::string(std::size_t{300} * 200, 'a'))
      .Open("/Resources << " + s_fonts + "/XObject << /I 101 0 R >> >>");
}

// The pixels of a line, counted from the lower edge.
std::string GetScanRow(const PDFDoc& doc, std::size_t y) {
  const std::string pixels = GetContentText(doc.GetSDFDoc().GetObj(101));
  EXPECT_EQ(pixels.size(), 300U * 200);
  return pixels.substr((199 - y) * 300, 300);
}

const std::string s_scan = "q 300 0 0 200 0 0 cm /I Do Q ";

// The tail of a scanned Q may reach below that of the font.
TEST(RedactText, TakesTheEdgesOfScannedLettersToo) {
  PDFDoc doc = MakeScan(s_scan + "3 Tr " + s_secret);
  EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U);
  // The x of 50 is in the middle of the hit. Two points below the baseline the pixel must be gone,
  // six points below it must stay, and so must the foot of the "a" at x = 22.
  EXPECT_NE(GetScanRow(doc, 98).at(50), 'a');
  EXPECT_EQ(GetScanRow(doc, 94).at(50), 'a');
  EXPECT_EQ(GetScanRow(doc, 100).at(22), 'a');
}

// Programs stretch each word together with its blank over the width of the printed one.
TEST(RedactText, TakesAllOfAScannedWord) {
  // The glyphs of the word end at about 57 and its blank at about 61, while the "b" starts at 68.
  // The printed word may fill that room, so the pixels from 20 to 65 have to go.
  const std::string text = "BT /F 12 Tf 20 100 Td (Quillon ) Tj 48 0 Td (b) Tj ET ";
  // The text can be invisible above the scan or lie hidden below it. Both are common ways to make
  // a scan searchable.
  for (const std::string& content : {s_scan + "3 Tr " + text, text + s_scan}) {
    PDFDoc doc = MakeScan(content);
    RedactQuillon(doc);
    const std::string row = GetScanRow(doc, 104);
    EXPECT_EQ(row.substr(20, 46).find('a'), std::string::npos) << content;
    EXPECT_EQ(row.at(68), 'a') << content;
  }
}

// Where the font is as high as the printed capitals.
TEST(RedactText, TakesTheTopsOfScannedLettersToo) {
  // Capitals of this font reach about 10 points above the baseline at size 14. The pixel at 113 is
  // above that and must still go, while the one at 118 must stay.
  PDFDoc doc = MakeScan(s_scan + "BT 3 Tr /F 14 Tf 143 Tz 20 100 Td (Quillon b) Tj ET");
  EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U);
  EXPECT_NE(GetScanRow(doc, 113).at(50), 'a');
  EXPECT_EQ(GetScanRow(doc, 118).at(50), 'a');
}

// It must not look at all letters for each hit.
TEST(RedactTextHostile, TakesTenThousandWordsOfAScan) {
  // The font size of .5 and the step of .9 fit 200 rows on the page, the last of them at y = 199 -
  // 199 * .9 = 19.9. With 50 words in a row this makes 10000 hits, each of which lies on the scan.
  std::string row = "(", content = "q 300 0 0 200 0 0 cm /I Do Q BT 3 Tr /F .5 Tf 10 199 Td ";
  for (int i = 0; i < 50; ++i) row += "Quillon ";
  for (int i = 0; i < 200; ++i) content += row + ") Tj 0 -.9 Td ";
  PDFDoc doc = PagesDoc()
                   .AddPage(content + "ET")
                   .AddStream(101,
                              "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 "
                              "/ColorSpace /DeviceGray",
                              "a")
                   .Open("/Resources << " + s_fonts + "/XObject << /I 101 0 R >> >>");
  EXPECT_EQ(RedactQuillon(doc).m_hit_count, 10000U);
  EXPECT_EQ(GetText(doc.GetPage(1)), "");
}

TEST(RedactText, KeepsWhatIsSaidOfOtherContent) {
  // The hit lies in two nested marked contents with texts of their own. Those texts may repeat
  // what was removed, so they have to go, while the first and the last content hold no hit and
  // keep theirs.
  PDFDoc doc = PagesDoc()
                   .AddPage(
                       "/Span << /ActualText (Kathmandu) /Lang (ne) >> BDC 0 0 1 1 re f EMC "
                       "/Sect /P BDC /Span << /ActualText (other) /MCID 3 >> BDC " +
                       s_secret + "EMC 0 0 2 2 re f EMC /Span /P BDC 0 0 3 3 re f EMC")
                   .Open("/Resources << " + s_fonts + "/Properties << /P << /Alt (figure) >> >> >>");
  RedactQuillon(doc);
  const std::string content = GetContentText(doc.GetPage(1).GetContents());
  // /Sect loses its properties and becomes a plain BMC. The inner /Span loses its /ActualText but
  // keeps /MCID 3, without which the structure could no longer find its content.
  EXPECT_THAT(content, StartsWith("/Span <</ActualText(Kathmandu)/Lang(ne)>> BDC|0 0 1 1  re|f|EMC|"
                                  "/Sect BMC|/Span <</MCID 3>> BDC|"));
  // The same /P is used here for a content without a hit, so its /Alt must stay. Removing it from
  // the shared resource would have taken it from both.
  EXPECT_THAT(content, EndsWith("/Span <</Alt(figure)>> BDC|0 0 3 3  re|f|EMC|"));
}

// A pattern repeats its hit all over the page, and shows it elsewhere than in its first place.
TEST(RedactText, ReachesThePaints) {
  const std::string lines = "BT /F 12 Tf 2 4 Td (Quillon) Tj 50 0 Td (abc) Tj ET";
  const std::string resources = "/Resources << " + s_fonts + ">> ";
  // The rectangle at (210, 110) lies in the tile that is moved by (200, 100), where the word
  // starts at x = 202, so it shows letters whose first place is (2, 4). In the third case the clip
  // hides the pattern entirely, and in the fourth the word in the mask is far from what is
  // painted. It has to go from the file nevertheless.
  for (const char* const content :
       {"/Pattern cs /P scn 0 0 300 200 re f", "/Pattern cs /P scn 210 110 20 10 re f",
        "0 0 1 1 re W n /Pattern cs /P scn 210 110 20 10 re f", "/G gs 210 110 20 10 re f"}) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(content)
            .AddStream(102,
                       "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 100 20] /XStep 100 /YStep 20 " +
                           resources,
                       lines)
            .AddStream(103, "/Subtype /Form /BBox [0 0 300 200] /Group << /S /Transparency >> " + resources,
                       lines)
            .Open(
                "/Resources << /Pattern << /P 102 0 R >> /ExtGState << /G << /SMask << /S /Alpha /G 103 0 R "
                ">> >> >> >>");
    // The pattern shows its word in up to thirty tiles, but it is written once and counts once.
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << content;
    const std::string file = SaveAndDecode(doc);
    EXPECT_THAT(file, Not(HasSubstr("Quillon"))) << content;
    EXPECT_THAT(file, HasSubstr("abc")) << content;
  }
}

// A font that is no longer needed spells what it was needed for.
TEST(RedactText, RemovesSubsetsThatNothingUses) {
  // The prefix of six capitals and a plus marks a font that holds just the glyphs in use. The
  // made-up entry /Quilon has the letters of the hit in the order of their first use, as the names
  // in such a font would.
  const std::string subset = "/Type /Font /Subtype /Type1 /BaseFont /ABCDEF+Bold /Note ";
  PDFDoc doc = PagesDoc()
                   .AddPage("BT /A 12 Tf 20 100 Td (Quillon) Tj /B 12 Tf ( Quillon b) Tj ET")
                   .AddPage("BT /B 12 Tf 20 100 Td (c) Tj ET")
                   .Add(100, "<< " + subset + "/Quilon >>")
                   .Add(101, "<< " + subset + "/Other >>")
                   .Open("/Resources << /Font << /A 100 0 R /B 101 0 R >> >>");
  RedactQuillon(doc);
  const std::string file = SaveAndDecode(doc);
  EXPECT_THAT(file, Not(HasSubstr("Quilon")));
  // Font B drew a hit as well, but also the "b" behind it and the "c" on page 2, so it has to
  // stay.
  EXPECT_THAT(file, HasSubstr("Other"));
  EXPECT_EQ(GetText(doc.GetPage(2)), "c\n");
}

// Programs that number letters as they come spell the first words of a document in these lists.
TEST(RedactText, RemovesLettersFromTheListsOfFonts) {
  // The codes are numbered by first use: 1 to 5 spell Smith and 6 is the b. Fonts A and B share
  // this encoding, while /ToUnicode belongs to A alone.
  const std::string font = "<< /Type /Font /Subtype /Type1 /BaseFont /Own /Encoding 102 0 R";
  PDFDoc doc =
      PagesDoc()
          .AddPage("BT /A 12 Tf 20 100 Td <0102030405> Tj 0 -20 Td <020706> Tj /B 12 Tf 0 -20 Td <03> Tj ET")
          .Add(100, font + " /ToUnicode 103 0 R >>")
          .Add(101, font + " >>")
          .Add(102, "<< /Type /Encoding /Differences [1 /S /m /i /t /h /b] >>")
          .AddStream(103, "",
                     "1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfrange <01> <05> "
                     "[<0053> <006D> <0069> <0074> <0068>] <06> <06> <0062> endbfrange "
                     "2 beginbfchar <07> <0000> <07> <0020> endbfchar")
          .Open("/Resources << /Font << /A 100 0 R /B 101 0 R >> >>");
  Redactor::RedactText(doc, UString(u"Smith"), {.m_appearance = {.m_overlay = false}});
  const SDF::Obj& names = *doc.GetSDFDoc().GetObj(100)->FindObj("Encoding")->FindObj("Differences");
  std::string kept;
  // The loop starts at 1, as the first entry of /Differences is the code at which the names begin.
  for (std::size_t i = 1; i < names.Size(); ++i) kept += names.GetAt(i)->GetName() + std::string(" ");
  // Font A still draws the codes 2 and 6 elsewhere, so m and b stay. The others become .notdef
  // instead of being cut out, which would move the names behind them to other codes.
  EXPECT_EQ(kept, ".notdef m .notdef .notdef .notdef b ");
  // The code 7 is listed twice, and the entry that makes it a blank has to survive.
  EXPECT_THAT(SaveAndDecode(doc), testing::AllOf(Not(HasSubstr("<0074>")), HasSubstr("<07> <0020>")));
  // The "i" is drawn in font B, which still needs the name that A has lost. It can be read here
  // only if B keeps its own view of the encoding.
  EXPECT_EQ(GetText(doc.GetPage(1)), "m b\ni\n");
}

TEST(RedactText, KeepsOnlyWhatItCouldDecode) {
  // Our decoder ends behind the first block, where another might go on.
  const std::string data("\x78\x9C\x00\x01\x00\xFE\xFFq\x07SECRET", 15);
  PDFDoc doc = PagesDoc()
                   .AddPage("/X Do")
                   .AddStream(100, "/Subtype /Form /Filter /FlateDecode", data)
                   .Open("/Resources << /XObject << /X 100 0 R >> >>");
  RedactQuillon(doc);
  EXPECT_THAT(SaveAndDecode(doc), Not(HasSubstr("SECRET")));
}

TEST(RedactText, RemovesWhatOnlyTheCodeHas) {
  // None of these draws a letter: a comment, an unknown operator, a Tj with a number for its
  // operand, and names of a graphics state and of marks.
  for (const std::string code : {"% Quillon", "(Quillon) unknown", "(Quillon) 5 Tj", "/Quillon gs",
                                 "/Quillon BMC EMC", "/Quillon MP"}) {
    for (const bool is_in_form : {false, true}) {
      // The state belongs in the resources of whichever content uses it, the page or the form, so
      // that its name has to go from there too.
      const std::string content = "0 0 1 1 re f " + code, state = "/ExtGState << /Quillon << /CA 1 >> >> ";
      PDFDoc doc =
          PagesDoc()
              .AddPage(is_in_form ? "/X Do" : content)
              .AddStream(100,
                         "/Subtype /Form /BBox [0 0 9 9] /Resources << " + (is_in_form ? state : "") + ">>",
                         is_in_form ? content : "")
              .Open("/Resources << " + (is_in_form ? "" : state) + "/XObject << /X 100 0 R >> >>");
      // Nothing is shown, so there is no hit to count, yet the word must be gone from the file. A
      // caller can't take a count of 0 as a sign that nothing was changed.
      EXPECT_EQ(RedactQuillon(doc).m_hit_count, 0U);
      const std::string file = SaveAndDecode(doc);
      EXPECT_THAT(file, Not(HasSubstr("Quillon"))) << code << is_in_form;
      EXPECT_THAT(file, HasSubstr("0 0 1 1  re")) << code << is_in_form;
    }
  }
}

TEST(RedactText, ReachesWhatNoPageShows) {
  // This page is object 100 and is not one of those made by AddPage. It draws the stream 101,
  // which holds the word.
  const std::string page = "<< /Type /Page /Parent 2 0 R /Contents 101 0 R >>";
  const struct {
    const char* name;
    // Written as objects 100 and 101. The word "null" stands for cases that need no object 100.
    std::string first, second, catalog;
  } cases[] = {
      {"a page that a bookmark leads to", page, s_secret,
       "/Outlines << /First << /Dest [100 0 R /Fit] >> >>"},
      {"a template", page, s_secret, "/Names << /Templates << /Names [(t) 100 0 R] >> >>"},
      {"a form that nothing draws", "null", s_secret, ""},
      {"what a program keeps", "null", "", "/PieceInfo << /App << /Private [(Quillon)] >> >>"},
      {"attributes of the structure",
       "<< /S /P /P 1 0 R /ID (Quillon) /A << /O /Table /Summary (Quillon) >> >>", "",
       "/StructTreeRoot << /K 100 0 R >>"},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage("")
            .Add(100, c.first)
            .AddStream(101, "/Subtype /Form /BBox [0 0 300 200] /Resources << " + s_fonts + ">>", c.second)
            .Open("/Resources << " + s_fonts + "/XObject << /X 101 0 R >> >>", c.catalog);
    // At least one, as the structure has the word in two entries.
    EXPECT_GE(RedactQuillon(doc).m_hit_count, 1U) << c.name;
    EXPECT_THAT(SaveAndDecode(doc), Not(HasSubstr("Quillon"))) << c.name;
  }
  // The glyph "a" of the Type 3 font draws the whole word. The second content doesn't use the font
  // at all, and the word has to go from its procedure all the same.
  for (const char* const content : {"BT /T 20 Tf 20 100 Td (a) Tj ET", ""}) {
    PDFDoc doc = PagesDoc()
                     .AddPage(content)
                     .AddType3Font(110, "BT /F .2 Tf (Quillon) Tj ET",
                                   "/FirstChar 97 /Widths [1] /Resources << " + s_fonts + ">>")
                     .Open("/Resources << " + s_fonts + ">>");
    EXPECT_EQ(RedactQuillon(doc).m_hit_count, 1U) << content;
    EXPECT_THAT(SaveAndDecode(doc), Not(HasSubstr("Quillon"))) << content;
  }
}

TEST(RedactText, LeavesNothingToCheckAGuessBy) {
  PDFDoc doc = PagesDoc()
                   .AddPage(s_secret, "/Annots [null 100 0 R]")
                   .Add(100, "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /LumoraReplaced (print) >>")
                   .Open("/Resources << " + s_fonts + ">>");
  RedactQuillon(doc);
  // The annotation has no hit and stays, but its /LumoraReplaced entry must be gone after the
  // redaction.
  EXPECT_THAT(SaveAndDecode(doc), AllOf(HasSubstr("/Text"), Not(HasSubstr("(print)"))));
}

TEST(RedactText, ReadsMarkupAsItIsShown) {
  const struct {
    // Rich text is searched as it reads once its tags are gone and its entities are decoded, so a
    // hit may run across <b> or CDATA. Addresses in tags and comments are searched as well, while
    // /Contents is plain text in which "<Quillon>" is no tag.
    const char *entries, *pattern;
    // The last case expects 0: its expression fits the tags, styles and versions that programs
    // write around a text, and these are not what someone wrote.
    std::size_t hit_count;
    bool is_expression = false;
  } cases[] = {
      {"/RC (<p>Zo&euml; M&#xFC;<b>l</b>ler</p>)", "Zoë Müller", 1},
      {"/RC (<p>&#X20BB7;&#37326;</p>)", "𠮷野", 1},
      {"/RC (<p>Quil<a title=\"x > y\">l</a><!-- > --><![CDATA[on]]></p>)", "Quillon", 1},
      {"/RC (<a href=\"https://example.com/Quillon\">x</a>)", "Quillon", 1},
      {"/RC (<!-- Quillon -->)", "Quillon", 1},
      {"/Contents (a\\000Quillon)", "Quillon", 1},
      {"/Contents (<Quillon>)", "Quillon", 1},
      {"/V 123456789", "^\\d{9}$", 1, true},
      {"/Contents (x) /RC (<?xml version=\"1.0\"?><body xmlns=\"http://www.w3.org/1999/xhtml\" "
       "xfa:APIVersion=\"Acrobat:7.0.0\" style=\"text-align:left\"><p dir=\"ltr\"><span>x</span></p></body>)",
       "(span|left|Acrobat|1999|ltr|1\\.0)", 0, true},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage("", "/Annots [100 0 R]")
            .Add(100, "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] " + std::string(c.entries) + " >>")
            .Open();
    EXPECT_EQ(
        Redactor::RedactText(doc, UString(c.pattern, UString::e_utf8), {.m_is_expression = c.is_expression})
            .m_hit_count,
        c.hit_count)
        << c.entries;
    EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 1U) << c.entries;
    const UString pattern(c.pattern, UString::e_utf8);
    // A second search must find nothing, which shows that the first one removed its hits from the
    // markup and that the mask doesn't fit the pattern again.
    EXPECT_EQ(Redactor::RedactText(doc, pattern, {.m_is_expression = c.is_expression}).m_hit_count, 0U)
        << c.entries;
  }
}

// If the texts were removed one after the other, "Ann" would be gone before "Ann Quillon" is
// looked for, and "Quillon" would stay. Hits are therefore collected for all texts first, and
// those that overlap are removed as one piece.
TEST(RedactText, LooksForAllTextsBeforeAnyGoes) {
  const struct {
    const char* name;
    std::string text, rest;
    std::vector<std::string> patterns;
    // Hits in one place. The page and the note hold the same text, so the result has twice as
    // many. A text that is given twice counts once.
    std::size_t hit_count = 2;
    // Texts of the list that were found nowhere, so that a caller can tell a misspelt one from one
    // that was removed.
    std::vector<UString> missing = {};
  } cases[] = {
      {"one is part of the other", "a Ann Quillon b", "a b", {"Ann", "Ann Quillon"}},
      {"they overlap", "a Ann Quillon Lane b", "a b", {"Ann Quillon", "Quillon Lane"}},
      {"one is given twice", "a Quillon b", "a b", {"Quillon", "Quillon"}, 1},
      {"one is missing", "a Quillon b", "a b", {"Ann", "Quillon"}, 1, {UString(u"Ann")}},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("BT /F 12 Tf 20 100 Td (" + c.text + ") Tj ET", "/Annots [100 0 R]")
                     .Add(100, "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /Contents (" + c.text + ") >>")
                     .Open("/Resources << " + s_fonts + ">>");
    std::vector<UString> patterns;
    for (const std::string& pattern : c.patterns) patterns.emplace_back(pattern, UString::e_utf8);
    const Redactor::TextResult result = Redactor::RedactTexts(doc, patterns, {});
    EXPECT_EQ(result.m_hit_count, 2 * c.hit_count) << c.name;
    EXPECT_EQ(result.m_missing, c.missing) << c.name;
    std::string text = GetText(doc.GetPage(1));
    // GetText puts the parts on both sides of the gap in lines of their own, and the blanks make
    // them comparable with rest.
    std::replace(text.begin(), text.end(), '\n', ' ');
    EXPECT_EQ(text, c.rest + ' ') << c.name;
    // Overlapping hits leave a single mask, not one for each text.
    EXPECT_THAT(SaveAndDecode(doc), HasSubstr("(a *** b)")) << c.name;
  }
}

// Searching can't see into pictures or foreign formats, so the result lists them for someone to
// look at. A picture counts if it fills the page and no text tells what it shows: the few letters
// of a stamp don't, the invisible text of the second case does.
TEST(RedactText, TellsWhatItCannotRead) {
  const std::string image = "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                    scan = "q 612 0 0 792 0 0 cm /I Do Q ", stamp = "BT /F 9 Tf 9 9 Td (No. 7) Tj ET ";
  const struct {
    std::string content, attachment;
    // The picture of 100 by 100 points is too small to be reported. The attachment of plain text
    // can be read, but one that begins like a zip file can't.
    std::vector<std::string> unread;
  } cases[] = {
      {scan + stamp, "plain", {"the picture on page 1"}},
      {scan + "BT 3 Tr /F 9 Tf 9 9 Td (what it says) Tj ET", "plain\r\n", {}},
      {"q 100 0 0 100 0 0 cm /I Do Q", std::string("PK\3\4", 4), {"the attachment a.zip"}},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage(c.content)
                     .AddStream(100, image, "x")
                     .AddStream(101, "/Type /EmbeddedFile", c.attachment)
                     .Add(102, "<< /Type /Filespec /F (a.zip) /EF << /F 101 0 R >> >>")
                     .Open("/Resources << /XObject << /I 100 0 R >> " + s_fonts + ">>",
                           "/Names << /EmbeddedFiles << /Names [(a) 102 0 R] >> >>");
    EXPECT_EQ(RedactQuillon(doc).m_unread, c.unread) << c.content;
  }
}

// Some places are reported instead of changed, since names of destinations or layers may be
// referred to from elsewhere. The result maps a description of the place to the texts found there.
TEST(RedactText, TellsWhereTheTextStillIs) {
  const struct {
    const char *catalog, *place;
  } cases[] = {
      {"/Lang (Quillon)", "the entry /Lang"},
      {"/Own 100 0 R", "the entry /Own"},
      {"/OpenAction << /S /JavaScript /JS (alert\\('Quillon'\\)) >>", "scripts"},
      {"/Names << /Dests << /Names [(Quillon) [10 0 R /Fit]] >> >>", "the names of destinations"},
      {"/Dests << /Quillon [10 0 R /Fit] >>", "the names of destinations"},
      {"/OCProperties << /OCGs [<< /Type /OCG /Name (Quillon) >>] >>", "the names of layers"},
      {"/PageLabels << /Nums [0 << /P (Quillon ) >>] >>", "page labels"},
      {"/Threads [<< /I << /Title (Quillon) >> >>]", "the titles of articles"},
  };
  for (const auto& c : cases) {
    // Object 100 matters for the case with /Own, where the word is in a stream that an unknown
    // entry of the catalog refers to.
    PDFDoc doc = PagesDoc().AddPage("").AddStream(100, "", "a Quillon b").Open("", c.catalog);
    EXPECT_THAT(RedactQuillon(doc).m_others,
                ElementsAre(testing::Pair(c.place, ElementsAre(UString(u"Quillon")))))
        << c.catalog;
  }
}

}  // namespace
}  // namespace flx::PDF
