/*
 * Searches small documents built in memory and checks hits, their places on the page, and the
 * annotations made from them. A TextSearch is set up by Begin; every Run then gives the next hit,
 * the end of a page if PageStop is set, or the end of the search. Step packs one Run into a short
 * string, and FindAll repeats it until "done". Hits found with CollectHighlights carry Highlights,
 * which can be saved, loaded, turned into quads for a document, or drawn as annotations. Linkifier
 * finds addresses in the same kind of page.
 */
#include "PDF/Text/Search/TextSearch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Annots/Interactive/Link.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/TestDoc.h"
#include "PDF/Text/Search/HighlightAnnots.h"
#include "PDF/Text/Search/Linkifier.h"
#include "PDF/Text/TextPage.h"
#include "Platform/Scratch.h"

namespace flx::PDF {
namespace {

using enum TextSearch::Mode;
using testing::ElementsAre;
using Texts = std::vector<std::string>;

UString U(const std::string& text) { return UString(text, UString::e_utf8); }

std::string Lines(const Texts& lines) {
  std::string content;
  for (const std::string& line : lines) content += At(100, 700 - 12.0 * (&line - lines.data()), line);
  return content;
}

// Runs once: "2:hit" for a hit on page 2, "2|" for its end.
std::string Step(TextSearch& search) {
  int page = 0;
  UString hit, context;
  Highlights highlights;
  const TextSearch::ResultCode code = search.Run(page, hit, context, highlights);
  if (code == TextSearch::Found)
    return std::to_string(page) + ':' + (search.GetMode() & Context ? context : hit).ConvertToUtf8();
  return code == TextSearch::Page   ? std::to_string(page) + '|'
         : code == TextSearch::Done ? "done"
                                    : "cancelled";
}

Texts FindAll(const PDFDoc& doc, const std::string& pattern, std::uint32_t mode) {
  TextSearch search;
  // Begin reports a bad pattern by returning false, and Run on an instance that was never set up
  // throws.
  EXPECT_TRUE(search.Begin(doc, U(pattern), mode));
  Texts steps;
  for (std::string step; (step = Step(search)) != "done";) steps.push_back(step);
  return steps;
}

TEST(TextSearchHostile, EndsWithThePagesThatAreThere) {
  const PDFDoc doc = MakeDoc({"<< /Pages 2 0 R >>", "<< /Type /Pages /Count 2147483647 /Kids [3 0 R] >>",
                              "<< /Type /Page /Parent 2 0 R >>"});
  TextSearch search;
  // The page tree claims 2147483647 pages but has one. PageStop makes the page ends visible, so a
  // search that believed the count would show "2|" next.
  ASSERT_TRUE(search.Begin(doc, U("a"), PageStop));
  EXPECT_EQ(Step(search), "1|");
  EXPECT_EQ(Step(search), "done");

  // A claim that could be true is believed.
  const PDFDoc other_doc = MakeDoc({"<< /Pages 2 0 R >>", "<< /Type /Pages /Count 5 /Kids [3 0 R] >>",
                                    "<< /Type /Page /Parent 2 0 R >>", "4", "5", "6", "7"});
  // Seven objects could hold the five claimed pages. The search still has to reach its end without
  // a hit and without throwing.
  EXPECT_EQ(FindAll(other_doc, "a", 0), Texts());
}

// One page too many for the extractor is passed over, but a file can have thousands.
TEST(TextSearchHostile, GivesUpOnADocumentOfOverfullPages) {
  const std::string text = "(" + std::string(600'000, 'a') + ") Tj ";
  PagesDoc pages;
  // Page 2 holds a lone b, the other four 1,200,000 letters apiece.
  for (int page = 1; page <= 5; ++page)
    pages.AddPage("BT /F 1 Tf 9 9 Td " + (page == 2 ? std::string("(b) Tj") : text + text) + " ET");
  const PDFDoc doc =
      pages.Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Courier >> >> >>");
  TextSearch search;
  ASSERT_TRUE(search.Begin(doc, U("b"), 0));
  EXPECT_EQ(Step(search), "2:b");
  // Page 1 was passed over on the way to the hit. Pages 3 to 5 are too many, and the search
  // throws, so that "done" can't be mistaken for a full search.
  EXPECT_THROW(Step(search), Common::Exception);
}

TEST(TextSearch, FindsHebrewInEitherOrder) {
  TextPage page("/F 10 Tf " + At(9, 700, "abc") + At(9, 600, "cba"));
  page.MapCodes("<61> <05D0> <62> <05D1> <63> <05D2>");
  TextSearch search;
  ASSERT_TRUE(search.Begin(page.GetDoc(), U("אבג"), CollectHighlights));
  // The codes a, b and c stand for alef, bet and gimel, so the upper line runs from left to right
  // and the lower one as Hebrew is set. Both give the same box: three glyphs of 6 units from x 9
  // to 27.
  for (const double y : {700.0, 600.0}) {
    int number = 0;
    UString hit, context;
    Highlights places;
    ASSERT_EQ(search.Run(number, hit, context, places), TextSearch::Found);
    std::vector<HighlightQuad> quads;
    places.GetQuadRecords(page.GetDoc(), quads);
    ASSERT_EQ(quads.size(), 1);
    EXPECT_NEAR(GetQuadBBox(quads[0].quad).x1, 9, 1);
    EXPECT_NEAR(GetQuadBBox(quads[0].quad).x2, 27, 1);
    EXPECT_NEAR(GetQuadBBox(quads[0].quad).y1, y, 4);
  }
  EXPECT_EQ(Step(search), "done");
}

TEST(TextSearch, MatchesWhatIsPrinted) {
  const struct {
    Texts lines;
    const char* pattern;
    std::uint32_t mode;
    // The hit is the text as printed, so example comes back as exam-ple with the hyphen and
    // without the line end. Blanks in a row count as one, straight quotes find curly ones, and the
    // empty matches that x* allows are no hits.
    Texts hits;
  } cases[] = {
      {{"an exam-", "ple"}, "example", 0, {"1:exam-ple"}},
      {{"well-known exam-", "ple"}, "well-known example", 0, {"1:well-known exam-ple"}},
      {{"e-mail email"}, "email", 0, {"1:email"}},
      {{"e-mail email"}, "e-mail", 0, {"1:e-mail"}},
      {{"use", "-v -", "w"}, "use -v - w", 0, {"1:use -v - w"}},
      {{"a-b a--"}, "--", 0, {"1:--"}},
      {{"pre- and pre"}, "pre-", 0, {"1:pre-"}},
      {{"exam-"}, "exam", WholeWord, {"1:exam"}},
      {{"concatenate cat. (cat) x-cat"}, "cat", WholeWord, {"1:cat", "1:cat", "1:cat"}},
      {{"aaa aa"}, "aa", WholeWord, {"1:aa"}},
      {{"two", "words"}, "two   words", 0, {"1:two words"}},
      {{"\\252it\\047s\\272"}, "\"it's\"", 0, {"1:“it’s”"}},
      {{"\\341on AEON"}, "æon", 0, {"1:Æon"}},
      {{"Word word"}, "word", CaseSensitive, {"1:word"}},
      {{"aaa b-1.x"}, "^a|[\\w-.]{5}", RegularExpression, {"1:a", "1:b-1.x"}},
      {{"ab \\341"}, "x*|æ", RegularExpression, {"1:Æ"}},
      {{"one two three a b c d e f g h i j k"}, "ree", Context, {"1:two three a b c d e f g h i"}},
  };
  for (const auto& c : cases) {
    TextPage page(Lines(c.lines));
    EXPECT_EQ(FindAll(page.GetDoc(), c.pattern, c.mode), c.hits) << c.pattern;
    // Searching upward has to give the same hits in reverse, so "aaa aa" can't yield a match that
    // the way down doesn't have.
    EXPECT_EQ(FindAll(page.GetDoc(), c.pattern, c.mode | SearchUp), Texts(c.hits.rbegin(), c.hits.rend()))
        << c.pattern;
  }
}

PDFDoc ThreePages() {
  const auto text = [](const std::string& words) { return "/F 10 Tf " + At(100, 100, words); };
  return PagesDoc().AddPage(text("a1 a2")).AddPage("").AddPage(text("a3")).Open();
}

TEST(TextSearch, FindsWordsAcrossLinesWithoutBlanks) {
  TextPage page("/F 10 Tf " + At(100, 700, "ab") + At(100, 688, "cd"));
  // The map turns the two lines into 秘密 and 情報, which belong together without a blank, while for
  // WholeWord the line end still closes the word 秘密.
  page.Add(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /ToUnicode 8 0 R >>")
      .AddStream(8, "", "4 beginbfchar <61> <79D8> <62> <5BC6> <63> <60C5> <64> <5831> endbfchar");
  for (const char* const pattern : {"秘密情報", "秘密 情報", "密情"})
    EXPECT_EQ(FindAll(page.GetDoc(), pattern, 0).size(), 1) << pattern;
  EXPECT_EQ(FindAll(page.GetDoc(), "秘密", WholeWord), Texts({"1:秘密"}));
}

TEST(TextSearch, StopsAtEachPageOnce) {
  // The end of a page comes after its hits in either direction, and the blank page 2 has one as
  // well.
  EXPECT_THAT(FindAll(ThreePages(), "a.", RegularExpression | PageStop),
              ElementsAre("1:a1", "1:a2", "1|", "2|", "3:a3", "3|"));
  EXPECT_THAT(FindAll(ThreePages(), "a.", RegularExpression | PageStop | SearchUp),
              ElementsAre("3:a3", "3|", "2|", "1:a2", "1:a1", "1|"));
}

TEST(TextSearch, TurnsRoundAndWraps) {
  const PDFDoc doc = ThreePages();
  TextSearch search;
  search.Begin(doc, U("a."), RegularExpression);
  search.SetWrap(true);
  search.SetCurrentPage(3);
  EXPECT_EQ(Step(search), "3:a3");
  // Page 3 is the last, so wrapping leads on to page 1.
  EXPECT_EQ(Step(search), "1:a1");
  EXPECT_EQ(Step(search), "1:a2");
  search.SetMode(RegularExpression | SearchUp);
  // The last hit was a2, so turning round gives a1 and not a2 again.
  EXPECT_EQ(Step(search), "1:a1");
  search.SetMode(0);
  search.SetPattern(U("A"));
  EXPECT_EQ(Step(search), "1:a");
  search.SetPattern(U("absent"));
  // Wrapping is still on; a pattern without a hit must end after one round instead of circling for
  // good.
  EXPECT_EQ(Step(search), "done");
}

TEST(TextSearch, RefusesWhatItCannotDo) {
  const PDFDoc doc = ThreePages();
  TextSearch search;
  // Refused are an empty pattern, a broken expression, page 0, a range that runs backwards, and an
  // end behind the third page.
  EXPECT_FALSE(search.Begin(doc, U(""), 0) || search.Begin(doc, U("("), RegularExpression) ||
               search.Begin(doc, U("a"), 0, 0, 2) || search.Begin(doc, U("a"), 0, 3, 2) ||
               search.Begin(doc, U("a"), 0, 1, 4));
  EXPECT_THAT([&] { Step(search); },
              testing::ThrowsMessage<Common::Exception>("The instance hasn't been initialized yet."));
  ASSERT_TRUE(search.Begin(doc, U("a"), RegularExpression));
  const std::atomic<bool> stop = true;
  search.SetCancelFlag(&stop);
  EXPECT_EQ(Step(search), "cancelled");
  // A failed SetPattern doesn't fall back to the old pattern. The next Run throws, although the
  // raised flag would otherwise cancel it.
  EXPECT_FALSE(search.SetPattern(U("(")));
  EXPECT_THAT([&] { Step(search); },
              testing::ThrowsMessage<Common::Exception>("No regular expression is available."));
}

TEST(TextSearchHostile, AnEndlessExpressionIsAnErrorAndNoMiss) {
  TextPage page(Lines({std::string(60, 'a') + " b"}));
  TextSearch search;
  // Nested repeats can split 60 letters in a vast number of ways before they fail at the blank.
  // Giving up must not look like "not found", and the Run after it goes on behind the page.
  search.Begin(page.GetDoc(), U("(a+)+b"), RegularExpression);
  EXPECT_THROW(Step(search), Common::Exception);
  EXPECT_EQ(Step(search), "done");
}

Highlights FindPlace(const PDFDoc& doc, const std::string& pattern) {
  TextSearch search;
  search.Begin(doc, U(pattern), CollectHighlights);
  int page = 0;
  UString hit, context;
  Highlights highlights;
  EXPECT_EQ(search.Run(page, hit, context, highlights), TextSearch::Found);
  return highlights;
}

TEST(Highlights, LieOnTheirTextAlsoAfterSaving) {
  // The first line is drawn out of order, and has a ligature.
  TextPage page(At(136, 700, "word") + At(100, 700, "a \\256rst") + At(100, 688, "and more"));
  const Scratch scratch;
  const UString path = U(scratch.Path("hits"));
  Highlights found = FindPlace(page.GetDoc(), "firstword and"), loaded;
  found.Save(path);
  // Positions count glyphs in drawing order, from 0: word is 0 to 3, the a and its blank 4 and 5,
  // first is 6 to 9 because its ligature counts once, and the second line starts at 10. The page
  // number starts at 0 too.
  EXPECT_EQ(scratch.Read("hits"),
            "<XML>\n<Body units=characters version=2>\n<Highlight>\n<loc pg=0 pos=0 len=4>\n<loc pg=0 pos=6 "
            "len=4>\n"
            "<loc pg=0 pos=10 len=3>\n</Highlight>\n</Body>\n</XML>");
  loaded.Load(path);
  for (Highlights* highlights : {&found, &loaded}) {
    std::vector<int> starts;
    for (highlights->Begin(page.GetDoc()); highlights->HasCurrent(); highlights->Next()) {
      for (const QuadPoint& quad : highlights->GetCurrentQuads())
        starts.push_back(std::lround(quad[0].x / 6 - 100 / 6.0));
    }
    EXPECT_THAT(starts, ElementsAre(6, 2, 0));
  }

  std::vector<HighlightQuad> records;
  FindPlace(page.GetDoc(), "and more").GetQuadRecords(page.GetDoc(), records);
  EXPECT_THAT(records, ElementsAre(testing::Field(&HighlightQuad::text, u"and more")));
  AddHighlightAnnotations(page.GetDoc(), FindPlace(page.GetDoc(), "word and"));
  // The hit spans two lines and gets one annotation for each.
  EXPECT_EQ(page.GetPage().GetNumAnnots(), 2u);
}

TEST(Highlights, LoadsTextInPlaceOfAFile) {
  Highlights highlights;
  highlights.Load(
      U("<Highlight><loc len= 99999999999 pg=2><loc pos=1><loc pg=2 len=99999999999></Highlight><loc pg=5>"));
  // One entry is left of four: pg=2 is page 3, a lacking pos counts as 0, and the length is cut to
  // 2147483646. The loc without a page and the one outside Highlight add nothing.
  EXPECT_THAT(highlights.GetEntries(), ElementsAre(Highlights::Entry{3, 0, 2147483646}));
  EXPECT_THAT([&] { highlights.Load(U("<Body units=pixels>")); },
              testing::ThrowsMessage<Common::Exception>("units must be 'characters'"));
  EXPECT_THROW(highlights.Load(U("/no/such/file")), Common::Exception);
  EXPECT_THROW(highlights.Save(U("/no/such/file")), Common::Exception);
}

TEST(Linkifier, LinksAddressesThatHaveNoLink) {
  TextPage page(Lines({"See www.a.org/x, (http://b.org/y_(z)).", "Write to me@c.org.", "ftp.d.org"}),
                "/Annots [<< /Subtype /Link /Rect [0 660 600 686] >>]");
  const Linkifier links(page.GetDoc());
  EXPECT_EQ(links.GetLinkAt(page.GetPage().GetSDFObj(), 130, 702).uri, "www.a.org/x");
  EXPECT_FALSE(links.GetLinkAt(page.GetPage().GetSDFObj(), 105, 702).found);
  links.CreateLinkAnnots();
  Texts targets;
  // The loop leaves out the last annotation, the page's own link, which has no action to read.
  // That link covers the third line, so ftp.d.org gets no second one; the new links stand in front
  // of it, the latest first.
  for (std::size_t i = 0; i + 1 < page.GetPage().GetNumAnnots(); ++i) {
    UString target;
    Annots::Link(page.GetPage().GetAnnot(i)).GetAction().GetSDFObj()->FindObj("URI")->GetAsPDFText(target);
    targets.push_back(target.ConvertToUtf8());
  }
  EXPECT_THAT(targets, ElementsAre("mailto:me@c.org", "http://b.org/y_(z)", "http://www.a.org/x"));
}

}  // namespace
}  // namespace flx::PDF
