/*
 * Checks the text extractor on pages whose content is spelled out in the tests, so that the
 * expected words, positions and colours can be worked out by hand. An extractor is filled by Begin
 * and then read as text or XML, or walked from lines to words to styles. The parts taken from it
 * stay tied to the document they came from. The last two tests close that document, or erase a
 * font, to see which calls still answer and which fail.
 */
#include <vector>

#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/TextExtractor.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"
#include "LumoraWinRT/TextPages.h"

namespace folivex::PDF {
namespace {

using TextExtractorTest = LibraryTest;
using TextExtractorHostile = LibraryTest;

// The baselines lie 12 apart, at 150, 138 and 126. The second line turns red and ends in a hyphen,
// which the colour and hyphen checks rely on.
constexpr auto s_three_lines =
    "BT /F1 10 Tf 20 150 Td (One fine day) Tj 0 -12 Td 1 0 0 rg (two re-) Tj 0 -12 Td (turned.) Tj ET";

TEST_F(TextExtractorTest, WalksLinesAndWords) {
  const Ref<PDFDoc> doc = MakeTextPages({s_three_lines});
  const Ref<TextExtractor> extractor = TextExtractor::New();
  extractor->Begin(doc->GetPage(1));
  EXPECT_EQ(extractor->GetAsText(), "One fine day\ntwo returned.\n");
  // With false the hyphen and the line break stay, while the call above joins "re-" and "turned."
  // into one word.
  EXPECT_EQ(extractor->GetAsText(false), "One fine day\ntwo re-\nturned.\n");
  EXPECT_NE(extractor->GetAsXML(TextExtractor::e_xml_words).ToUtf8().find("<Word"), std::string::npos);
  EXPECT_EQ(extractor->GetNumLines(), 3);
  // Joining doesn't affect the count: 3 words, 2 words and 1 word make 6, with "re-" and "turned."
  // counted separately.
  EXPECT_EQ(extractor->GetWordCount(), 6);

  std::vector<String> words;
  Ref<TextExtractorLine> line = extractor->GetFirstLine();
  // The walk ends at an invalid line or word, not at a null reference, so IsValid has to be the
  // loop condition.
  for (int number = 1; line->IsValid(); line = line->GetNextLine()) {
    EXPECT_EQ(line->GetCurrentNum(), number++);
    for (Ref<TextExtractorWord> word = line->GetFirstWord(); word->IsValid(); word = word->GetNextWord())
      words.push_back(word->GetString());
  }
  EXPECT_EQ(words, (std::vector<String>{"One", "fine", "day", "two", "re-", "turned."}));

  line = extractor->GetFirstLine();
  EXPECT_TRUE(line->IsSimpleLine());
  EXPECT_EQ(line->GetNumWords(), 3);
  EXPECT_EQ(line->GetFlowID(), 1);
  EXPECT_FALSE(line->EndsWithHyphen());
  EXPECT_TRUE(line->GetNextLine()->EndsWithHyphen());
  EXPECT_TRUE(line->Equals(extractor->GetFirstLine()));
  EXPECT_FALSE(line->Equals(line->GetNextLine()));
  EXPECT_FALSE(line->Equals(line->GetFirstWord()));
  EXPECT_FALSE(line->Equals(nullptr));

  // GetWord counts from 0 but GetCurrentNum from 1, so the word at index 1 says it is number 2.
  const Ref<TextExtractorWord> fine = line->GetWord(1);
  EXPECT_EQ(fine->GetCurrentNum(), 2);
  EXPECT_EQ(fine->GetStringLen(), 4);
  EXPECT_EQ(fine->GetNumGlyphs(), 4);
  // A Courier glyph is 0.6 of the font size wide, which is 6 at size 10. "One " moves the start
  // from 20 to 20 + 4 * 6 = 44, and the four glyphs of "fine" end at 68.
  EXPECT_DOUBLE_EQ(fine->GetBBox()->GetX1(), 44);
  EXPECT_DOUBLE_EQ(fine->GetBBox()->GetX2(), 68);
  // A negative index is taken as the first word, whereas one past the end gives an invalid word.
  EXPECT_TRUE(line->GetWord(-5)->Equals(line->GetFirstWord()));
  EXPECT_FALSE(line->GetWord(3)->IsValid());

  const Ref<TextExtractorStyle> black = fine->GetStyle(), red = line->GetNextLine()->GetStyle();
  EXPECT_EQ(black->GetFontName(), "Courier");
  EXPECT_EQ(black->GetFontSize(), 10);
  EXPECT_EQ(black->GetWeight(), 400);
  EXPECT_FALSE(black->IsItalic());
  EXPECT_EQ(black->GetFont()->GetObjNum(), 3u);
  EXPECT_EQ(black->GetColor(), (Color{0, 0, 0, 0}));
  EXPECT_EQ(red->GetColor(), (Color{0, 255, 0, 0}));
  EXPECT_TRUE(black->Equals(fine->GetCharStyle(2)));
  EXPECT_FALSE(black->Equals(red));
  // Assign overwrites the style object itself, so the two that differed a line earlier now compare
  // equal.
  red->Assign(black);
  EXPECT_TRUE(black->Equals(red));
}

TEST_F(TextExtractorTest, TakesOnlyWhatLiesInside) {
  const Ref<PDFDoc> doc = MakeTextPages({s_three_lines});
  const Ref<Page> page = doc->GetPage(1);
  const Ref<TextExtractor> extractor = TextExtractor::New();
  // From 145 to 200 the rectangle holds the baseline at 150 but not the ones at 138 and 126.
  extractor->Begin(page, Rect::New(0, 145, 300, 200));
  EXPECT_EQ(extractor->GetAsText(), "One fine day\n");
  extractor->Begin(page, Rect::New(400, 400, 500, 500));
  EXPECT_EQ(extractor->GetNumLines(), 0);
  // Takes the whole page again, because the Begin before it left the extractor with no lines.
  extractor->Begin(page);
  const Ref<SDF::Obj> dict = page->GetSDFObj()->PutDict("Note");
  dict->PutName("Subtype", "Square");
  // The box is one unit narrower at both ends than "fine", which runs from 44 to 68. The word
  // still comes back whole, with a space after it.
  dict->PutRect("Rect", 45, 145, 67, 160);
  EXPECT_EQ(extractor->GetTextUnderAnnot(Annot::New(dict)), "fine ");
}

TEST_F(TextExtractorTest, EmptyPartsAnswerNothing) {
  const Ref<TextExtractor> extractor = TextExtractor::New();
  EXPECT_EQ(extractor->GetWordCount(), 0);
  EXPECT_EQ(extractor->GetNumLines(), 0);
  EXPECT_EQ(extractor->GetAsText(), "");
  // A line from an extractor that hasn't begun and a line made on its own must behave alike. Their
  // words and styles are empty objects too, so calls can be chained without null checks.
  for (const Ref<TextExtractorLine>& line : {extractor->GetFirstLine(), TextExtractorLine::New()}) {
    EXPECT_FALSE(line->IsValid());
    EXPECT_EQ(line->GetNumWords(), 0);
    EXPECT_EQ(line->GetCurrentNum(), 0);
    EXPECT_EQ(ToText(line->GetBBox()), "0 0 0 0");
    EXPECT_FALSE(line->GetNextLine()->IsValid());
    EXPECT_FALSE(line->GetStyle()->Equals(nullptr));
    EXPECT_EQ(line->GetFirstWord()->GetNextWord()->GetString(), "");
    // An empty style has no font to hand out, so this is a failure and not an empty answer. Just
    // the upper 16 bits of the code are compared.
    EXPECT_EQ(GetFailure([&] { line->GetFirstWord()->GetCharStyle(0)->GetFont(); }) >> 16, 0xA0BCu);
  }
}

// What was found outlives the next extraction, but not the document or the font.
TEST_F(TextExtractorHostile, PartsKeepTheirText) {
  const Ref<TextExtractor> extractor = TextExtractor::New();
  Ref<PDFDoc> doc = MakeTextPages({s_three_lines, "BT /F1 10 Tf 20 150 Td (Other) Tj ET"});
  extractor->Begin(doc->GetPage(1));
  const Ref<TextExtractorLine> line = extractor->GetFirstLine();
  const Ref<TextExtractorWord> word = line->GetFirstWord();
  const Ref<TextExtractorStyle> style = word->GetStyle();
  extractor->Begin(doc->GetPage(2));
  EXPECT_EQ(extractor->GetAsText(), "Other\n");
  // The extractor has moved on to page 2, yet the word still finds its neighbour on page 1.
  EXPECT_EQ(word->GetNextWord()->GetString(), "fine");
  EXPECT_FALSE(line->Equals(extractor->GetFirstLine()));

  const Ref<PDFDoc> other_doc = MakeTextPages({"BT /F1 10 Tf 20 150 Td (Third) Tj ET"});
  doc->Close();
  // Closing the document makes its words, its styles and the extractor itself fail with the same
  // code.
  EXPECT_EQ(GetFailure([&] { word->GetString(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { style->GetFontSize(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { extractor->GetWordCount(); }), RO_E_CLOSED);
  // A new Begin brings the extractor back to use after its document was closed, and Assign does
  // the same for the old word. After Dispose, Begin fails.
  extractor->Begin(other_doc->GetPage(1));
  EXPECT_EQ(extractor->GetFirstLine()->GetFirstWord()->GetString(), "Third");
  word->Assign(extractor->GetFirstLine()->GetFirstWord());
  EXPECT_EQ(word->GetString(), "Third");
  extractor->Dispose();
  EXPECT_EQ(GetFailure([&] { extractor->Begin(other_doc->GetPage(1)); }), RO_E_CLOSED);
}

TEST_F(TextExtractorHostile, ErasedFontsFail) {
  const Ref<PDFDoc> doc = MakeTextPages({s_three_lines});
  const Ref<Page> page = doc->GetPage(1);
  // The page gets a font dictionary of its own, so that the test can erase the font while the
  // document stays open.
  const Ref<SDF::Obj> fonts = page->GetSDFObj()->PutDict("Resources")->PutDict("Font");
  const Ref<SDF::Obj> font = fonts->PutDict("F1");
  font->PutName("Subtype", "Type1");
  font->PutName("BaseFont", "Courier-Bold");
  const Ref<TextExtractor> extractor = TextExtractor::New();
  extractor->Begin(page);
  const Ref<TextExtractorWord> word = extractor->GetFirstLine()->GetFirstWord();
  EXPECT_EQ(word->GetStyle()->GetFontName(), "Courier-Bold");
  fonts->Erase("F1");
  // The word's text doesn't need the font any more, but the style looks it up on demand and
  // therefore fails.
  EXPECT_EQ(word->GetString(), "One");
  EXPECT_EQ(GetFailure([&] { word->GetStyle()->GetFont(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { word->GetStyle()->GetFontName(); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::PDF
