#include "PDF/Annots/Drawing/TextInBox.h"

#include <gtest/gtest.h>

#include "PDF/Annots/Operators.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/SmallDoc.h"
#include "SDF/Dict.h"

namespace flx::PDF {
namespace {

using Pieces = std::vector<std::u16string_view>;

// Each letter of Courier is 0.6 sizes wide.
struct TextInBox : testing::Test {
  TextInBox() { writer.Begin(doc.GetDoc()); }
  // Without the choice of the font.
  std::string End() {
    std::string content = GetOperators(writer.End());
    // Turns "/F0 10 Tf (ab) Tj" into "(ab) Tj". Just the first choice is cut out, so a second one
    // would show up in the comparison. Without a string after the name, the rest of the content
    // goes.
    if (const std::size_t name = content.find('/'); name != content.npos)
      content.erase(name, content.find('(') - name);
    return content;
  }

  SmallDoc doc;
  const Font font = Font::CreateStandardType1Font(doc.GetDoc(), Font::e_courier);
  ElementBuilder builder;
  ElementWriter writer;
};

TEST(TextTokens, EndWhereLinesMay) {
  const std::pair<std::u16string_view, Pieces> cases[] = {
      {u"Hello, world.", {u"Hello, ", u"world."}},
      {u"a.b", {u"a.", u"b"}},
      {u"  x", {u"  ", u"x"}},
      {u"a\n\nb", {u"a\n", u"\n", u"b"}},
      {u"a,\r\nb\rc", {u"a,\r\n", u"b\r", u"c"}},
  };
  for (const auto& [text, tokens] : cases)
    EXPECT_TRUE(SplitTextIntoTokens(text, false) == tokens) << text.size();
  // With true, a space is a token of its own instead of staying with the word before it. The two
  // code units of U+1F600 stay together, and a line end still joins the token before it.
  EXPECT_TRUE(SplitTextIntoTokens(u"a \U0001F600\r\n", true) == (Pieces{u"a", u" ", u"\U0001F600\r\n"}));
  // A consonant without a vowel joins the next.
  EXPECT_TRUE(SplitTextIntoTokens(u"\u0915\u093F\u0915\u094D\u0937\u093E\u0924", true) ==
              (Pieces{u"\u0915\u093F", u"\u0915\u094D\u0937\u093E", u"\u0924"}));
}

TEST_F(TextInBox, MeasuresTheWidestLine) {
  // The middle line is the widest: three characters, with the surrogate pair counted once, make 3
  // * 6 = 18. Three lines make 36, and an empty text still counts as one line of 12.
  const Rect block = MeasureTextBlock(font, 10, UString(u"a\r\n\u20ACb\U0001F600\rc"), false);
  EXPECT_TRUE(block.IsEqual(Rect(0, 0, 18, 36))) << block.x2 << ' ' << block.y2;
  EXPECT_TRUE(MeasureTextBlock(font, 10, UString(), false).IsEqual(Rect(0, 0, 0, 12)));
  EXPECT_EQ(Annots::TextEncoder(font, false).Encode(u"\u20AC\t\u03A9\u00E9"), "\x80 ?\xE9");
}

TEST_F(TextInBox, SetsLines) {
  // With 2 kept free on both sides, a box of 40 holds 36 / 6 = 6 letters, so "aa bb " fills the
  // first line and a longer word is cut. The first baseline is 12 below the top, at 30 - 12 = 18.
  // One at -1 is still used, one at -2 isn't. Aligned right, two letters start at 40 - 2 - 12 =
  // 26; on a page turned by 90 the box is 30 wide, which gives 16.
  const struct {
    Rect box;
    const char16_t* text;
    int quadding, rotation;
    const char* content;
    const char16_t* overflow;
  } cases[] = {
      {{0, 0, 40, 30},
       u" aa bb cc\r\ndd ee",
       0,
       0,
       "1 0 0 1 2 18 Tm (aa bb ) Tj 1 0 0 1 2 6 Tm (cc) Tj",
       u"dd ee"},
      {{0, 0, 40, 23}, u"a\rb\nc", 0, 0, "1 0 0 1 2 11 Tm (a) Tj 1 0 0 1 2 -1 Tm (b) Tj", u"c"},
      {{0, 0, 40, 12}, u"a bcdefghi j", 0, 0, "1 0 0 1 2 0 Tm (a bcde) Tj", u"fghi j"},
      {{0, 0, 5, 30}, u"a", 0, 0, "", u"a"},
      {{0, 0, 40, 10}, u"a", 0, 0, "", u"a"},
      {{0, 0, 40, 30}, u"ab", 1, 0, "1 0 0 1 14 18 Tm (ab) Tj", u""},
      {{0, 0, 40, 30}, u"ab", 3, 0, "1 0 0 1 0 18 Tm (ab) Tj", u""},
      {{0, 0, 40, 30}, u"ab", 2, 0, "1 0 0 1 26 18 Tm (ab) Tj", u""},
      // Hebrew, for which the font has no code, runs from the right.
      {{0, 0, 40, 30}, u"\u05D0c", 0, 0, "1 0 0 1 2 18 Tm (c?) Tj", u""},
      {{0, 0, 40, 30}, u"ab", 2, 90, "0 1 -1 0 12 16 Tm (ab) Tj", u""},
      {{0, 0, 40, 30}, u"ab", 2, 180, "-1 0 0 -1 14 12 Tm (ab) Tj", u""},
      {{0, 0, 40, 30}, u"ab", 2, 270, "0 -1 1 0 28 14 Tm (ab) Tj", u""},
  };
  for (const auto& c : cases) {
    SDF::Dict page;
    page.PutNumber(SDF::e_Rotate, c.rotation);
    writer.Begin(doc.GetDoc());
    EXPECT_EQ(LayoutTextInBox(c.box, UString(c.text), font, 10, c.quadding, writer, builder, false, nullptr,
                              true, &page),
              UString(c.overflow));
    EXPECT_EQ(End(), c.content);
  }
}

// Other programs leave no room around their text.
TEST_F(TextInBox, ShrinksTextRatherThanLoseIt) {
  const struct {
    // The text is 30 wide at size 10 and needs 34 with its margins. At 31 the margins shrink too,
    // and they are what shows the smaller size here, as End removes the size itself. A height of 5
    // is too little for any text.
    double width, height;
    const char* content;
  } cases[] = {
      {34, 14, "1 0 0 1 2 2 Tm (aa bb) Tj"},
      {34, 12, "1 0 0 1 2 2 Tm (aa bb) Tj"},
      {31, 12, "1 0 0 1 1.80784 1.80784 Tm (aa bb) Tj"},
      {34, 5, ""},
  };
  for (const auto& c : cases) {
    writer.Begin(doc.GetDoc());
    WriteTextInBox({0, 0, c.width, c.height}, UString(u"aa bb"), font, 10, 0, writer, builder, false);
    EXPECT_EQ(End(), c.content) << c.width;
  }
}

TEST_F(TextInBox, TellsWhatIsLeftOfTheBox) {
  Rect rest(1, 2, 3, 4);
  LayoutTextInBox({0, 0, 40, 50}, UString(), font, 10, 0, writer, builder, false, &rest);
  EXPECT_EQ(rest.y2, 4);
  LayoutTextInBox({0, 0, 40, 50}, UString(u"a\nb"), font, 10, 0, writer, builder, false, &rest, false);
  // The baselines are at 38 and 26, and the rest of the box starts one line further down, at 14.
  // Empty text left the rectangle as it was. The last argument, false, keeps the text from being
  // written.
  EXPECT_TRUE(rest.IsEqual(Rect(0, 0, 40, 14)));
  EXPECT_EQ(End(), "");
}

TEST_F(TextInBox, FitsTheSize) {
  const struct {
    // Room isn't the only limit: with a height of 99, a start of 20 still gives 18. A height of 5
    // doesn't push the size below 8, and a start of 8.5 is kept.
    double height, start, size;
  } cases[] = {{99, 40, 26}, {99, 20, 18}, {99, 19, 16},  {15, 20, 12},
               {5, 20, 8},   {99, 9, 8},   {99, 8.5, 8.5}};
  for (const auto& c : cases)
    EXPECT_EQ(FitFontSize({0, 0, 200, c.height}, UString(u"a"), font, c.start, false), c.size) << c.start;

  const Annots::TextEncoder encoder(font, false);
  EXPECT_NEAR(ShrinkFontSize(encoder, UString(u"a"), 19.8, UprightBox({0, 0, 200, 20}, Page::e_0)), 14.555,
              0.001);
  // A box without an extent gives 0, which the caller has to expect as a size.
  EXPECT_EQ(ShrinkFontSize(encoder, UString(u"a"), 19.8, UprightBox({0, 0, 0, 20}, Page::e_90)), 0);
}

}  // namespace
}  // namespace flx::PDF
