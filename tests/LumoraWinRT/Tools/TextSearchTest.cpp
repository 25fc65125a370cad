/*
 * Checks text search and the highlights it yields. A search is set up by Begin, and each Run then
 * reports one step through a result code and four objects that it fills: page, matched text,
 * surrounding text and highlights. Highlights are a list of their own that can be merged, saved,
 * loaded and copied, and they need a Begin with a document before they can be walked. The last
 * test closes the document under both and then gives them another one.
 */
#include <folivex/Common/Boxes.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Tools/TextSearch.h>
#include <folivex/Runtime/Async.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/TextPages.h"

namespace folivex::PDF {
namespace {

using Modes = TextSearchModes;
using Result = TextSearchResultCode;

// Holds the objects that Run fills. They start with 7 and "old", so a value that Run left alone
// can be told from one that it wrote.
struct TextSearchTest : LibraryTest {
  Result Run() { return search->Run(page, text, around, highlights); }

  // Members would otherwise live until the fixture is destroyed, which is after TearDown. They are
  // released here so that they are gone before the base class cleans up.
  void TearDown() override {
    search = nullptr;
    page = nullptr;
    text = around = nullptr;
    highlights = nullptr;
    LibraryTest::TearDown();
  }

  Ref<TextSearch> search = TextSearch::New();
  Ref<Common::Int32Ref> page = Common::Int32Ref::New(7);
  Ref<Common::StringRef> text = Common::StringRef::New("old"), around = Common::StringRef::New("old");
  Ref<Highlights> highlights = Highlights::New();
};
using TextSearchHostile = TextSearchTest;

Ref<PDFDoc> MakeThreePages() {
  return MakeTextPages({"BT /F1 10 Tf 20 150 Td (Here one cat sat) Tj ET",
                        "BT /F1 10 Tf 20 150 Td (no dog) Tj ET",
                        "BT /F1 10 Tf 20 150 Td (the Cat left) Tj ET"});
}

TEST_F(TextSearchTest, FindsOneMatchAfterTheOther) {
  EXPECT_EQ(search->GetMode(), Modes::CaseSensitive | Modes::WholeWord);
  EXPECT_EQ(search->GetCurrentPage(), -1);
  // Without a Begin there is nothing to run, and that is a failure rather than a result code.
  EXPECT_EQ(GetFailure([&] { Run(); }) >> 16, 0xA0BCu);

  const Ref<PDFDoc> doc = MakeThreePages();
  const struct {
    const char* name;
    const char* pattern;
    int start, end;
  } refused[] = {{"no pattern", "", 0, 0},
                 {"half a range", "cat", 0, 3},
                 {"backwards", "cat", 3, 2},
                 {"too far", "cat", 1, 4},
                 {"bad expression", "(", 0, 0}};
  // Begin answers false to bad input instead of failing. The range 0 to 0 stands for the whole
  // document, but 0 to 3 is refused, and 4 lies past the last of three pages. A lone "(" is bad
  // because the pattern is read as an expression.
  for (const auto& c : refused)
    EXPECT_FALSE(search->Begin(doc, c.pattern, Modes::RegularExpression, c.start, c.end)) << c.name;

  // CaseSensitive is left out, so "cat" also finds "Cat" on page 3. PageStop makes Run return at
  // the end of a page as well.
  const Modes modes = Modes::WholeWord | Modes::PageStop | Modes::MatchHighlights | Modes::AmbientString;
  ASSERT_TRUE(search->Begin(doc, "cat", modes, 0, 0));
  ASSERT_EQ(Run(), Result::Found);
  EXPECT_EQ(page->GetValue(), 1);
  EXPECT_EQ(text->GetValue(), "cat");
  // One word on either side comes along, so "Here" is missing.
  EXPECT_EQ(around->GetValue(), "one cat sat");

  EXPECT_FALSE(highlights->HasNext());
  EXPECT_TRUE(highlights->GetCurrentQuads().empty());
  // Before this call the highlights have nothing to walk, even though Run has filled them.
  highlights->Begin(doc);
  ASSERT_TRUE(highlights->HasNext());
  EXPECT_EQ(highlights->GetCurrentPageNumber(), 1);
  const std::vector<double> quads = highlights->GetCurrentQuads();
  ASSERT_EQ(quads.size(), 8u);
  // "Here one " is 9 glyphs of width 6, so the match starts at 20 + 54 = 74 and ends 18 further
  // on, at 92.
  EXPECT_DOUBLE_EQ(quads[0], 74);
  EXPECT_DOUBLE_EQ(quads[2], 92);
  highlights->Next();
  EXPECT_FALSE(highlights->HasNext());

  // At the end of a page the page number is set to 0, but the text keeps the last match.
  EXPECT_EQ(Run(), Result::Page);
  EXPECT_EQ(page->GetValue(), 0);
  EXPECT_EQ(text->GetValue(), "cat");
  EXPECT_EQ(Run(), Result::Page);
  EXPECT_EQ(search->GetCurrentPage(), 2);
  ASSERT_EQ(Run(), Result::Found);
  EXPECT_EQ(page->GetValue(), 3);
  EXPECT_EQ(text->GetValue(), "Cat");
  EXPECT_EQ(Run(), Result::Page);
  // Done can be asked for repeatedly, and the current page is 0 from then on.
  EXPECT_EQ(Run(), Result::Done);
  EXPECT_EQ(Run(), Result::Done);
  EXPECT_EQ(search->GetCurrentPage(), 0);
}

TEST_F(TextSearchTest, HighlightsTravel) {
  const Ref<PDFDoc> doc = MakeThreePages();
  // Without PageStop the matches follow each other directly. With it, the loop below would stop at
  // the end of page 1 and miss page 3.
  search->Begin(doc, "cat", Modes::MatchHighlights, 0, 0);
  const Ref<Highlights> all = Highlights::New();
  while (Run() == Result::Found) all->Add(highlights);
  // Adding a list to itself must neither hang nor double the entries: the walk below still meets
  // pages 1 and 3 once, with one quad each.
  all->Add(all);

  const Ref<Filters::MemoryFilter> file = Filters::MemoryFilter::New(0, false);
  all->SaveAsync(file)->Get();
  // The filter is created for writing and has to be switched before it can be read. Afterwards,
  // saving to it fails.
  file->SetAsInputFilter();
  const Ref<Highlights> loaded = Highlights::New();
  loaded->LoadAsync(file)->Get();
  EXPECT_NE(GetFailure([&] { loaded->SaveAsync(file)->Get(); }), S_OK);

  loaded->Begin(doc);
  // The copy takes the entries but not the walk that was begun, so it needs its own Begin.
  const Ref<Highlights> copy = Highlights::New(loaded);
  EXPECT_FALSE(copy->HasNext());
  copy->Begin(doc);
  for (const int expected : {1, 3}) {
    EXPECT_EQ(copy->GetCurrentPageNumber(), expected);
    EXPECT_EQ(copy->GetCurrentQuads().size(), 8u);
    copy->Next();
  }
  EXPECT_EQ(copy->GetCurrentPageNumber(), 0);
  loaded->Clear();
  EXPECT_FALSE(loaded->HasNext());
}

TEST_F(TextSearchHostile, EndsWithItsDocument) {
  const Ref<PDFDoc> doc = MakeThreePages(), other_doc = MakeThreePages();
  search->Begin(doc, "cat", Modes::MatchHighlights, 0, 0);
  Run();
  highlights->Begin(doc);
  doc->Close();
  EXPECT_EQ(GetFailure([&] { Run(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { highlights->GetCurrentQuads(); }), RO_E_CLOSED);
  // The page number is still known, while the quads need the open document.
  EXPECT_EQ(highlights->GetCurrentPageNumber(), 1);
  // The same highlights can be walked in another document, and the search can begin anew there.
  // Dispose, in contrast, ends the search.
  highlights->Begin(other_doc);
  EXPECT_EQ(highlights->GetCurrentQuads().size(), 8u);
  EXPECT_TRUE(search->Begin(other_doc, "dog", Modes::WholeWord, 2, 2));
  EXPECT_EQ(Run(), Result::Found);
  search->Dispose();
  EXPECT_EQ(GetFailure([&] { Run(); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::PDF
