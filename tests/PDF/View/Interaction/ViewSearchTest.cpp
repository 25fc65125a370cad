/*
 * Sends search requests to a view and checks the reports that come back through its callback.
 * Reports turns them into a short string under a mutex, since they may arrive on another thread,
 * and Take waits until enough have come. The fixture connects the two, so a test mostly compares
 * Find with a list such as "1.0 1.1 ". Where the order of events matters, a test holds the
 * document's lock so that no search can begin before it is ready.
 */
#include "PDF/View/Interaction/ViewSearch.h"

#include <cmath>
#include <future>

#include <gtest/gtest.h>

#include "PDF/View/TextPages.h"
#include "PDF/View/TiledDoc.h"

namespace flx::PDF {
namespace {

// Collects the reports of a view's searches. It must outlive the view.
class Reports {
public:
  // The callback has no captures, so this object travels as the untyped pointer and is cast back.
  void Listen(PDFViewImpl& view) {
    view.SetFindTextProc([](bool found, PageSelection match,
                            void* self) { static_cast<Reports*>(self)->Add(found, std::move(match)); },
                         this);
  }
  // Waits for so many, and gives all there are: a match as "page.line ", and "- " for none.
  std::string Take(std::size_t count) {
    std::unique_lock lock(m_mutex);
    // With a count of 0 this does not wait, so the caller sees just what has been reported by
    // then.
    m_changed.wait(lock, [&] { return m_count >= count; });
    m_count = 0;
    return std::exchange(m_list, {});
  }

  PageSelection last;
  std::function<void()> on_report;

private:
  void Add(bool found, PageSelection match) {
    // Taken out before it runs, so it runs for one report only. It is called after the mutex is
    // released and the report is counted, so an action that throws loses no report.
    const std::function<void()> action = std::exchange(on_report, {});
    {
      const std::lock_guard lock(m_mutex);
      // Lines are 12 units apart from 253 down: a quad centred at 241 gives (253 - 241) / 12 = 1.
      // It is called for a match only, as without quads at() would throw.
      const auto get_line = [&] { return std::lround((253 - GetQuadCenter(match.quads.at(0)).y) / 12); };
      m_list += found ? std::to_string(match.page) + '.' + std::to_string(get_line()) + ' ' : "- ";
      last = std::move(match);
      ++m_count;
      m_changed.notify_all();
    }
    if (action) action();
  }

  std::mutex m_mutex;
  std::condition_variable m_changed;
  std::string m_list;
  std::size_t m_count = 0;
};

// Reports is declared before the document and its view, so it is destroyed after them and late
// reports still find it.
class ViewSearchThreads : public testing::Test {
protected:
  ViewSearchThreads() { reports.Listen(view); }

  // Does not wait for the reports; Find does.
  void Ask(const char16_t* pattern, int times = 1, bool up = false) {
    while (times-- > 0) view.FindText(UString(pattern), false, false, up, false);
  }
  std::string Find(const char16_t* pattern, int times = 1, bool up = false) {
    Ask(pattern, times, up);
    return reports.Take(times);
  }

  Reports reports;
  ShownDoc shown{MakeTextPages({{"a cat", "Cats nap"}, {"no"}, {"the red", "fox and cat"}, {"cat"}})};
  PDFViewImpl& view = shown.view;
};

TEST_F(ViewSearchThreads, StepsThroughTheDocumentAndAroundItsEnd) {
  EXPECT_EQ(Find(u"cat", 5), "1.0 1.1 3.1 4.0 1.0 ");
  // The last match was 1.0, so going up passes the start of the document and comes to page 4.
  EXPECT_EQ(Find(u"cat", 2, true), "4.0 3.1 ");
  // Above the last match, so all the way round.
  EXPECT_EQ(Find(u"red fox"), "3.0 ");
  // The match runs from "the red" into the next line, which gives a quad per line and a space in
  // the text. The report names the line of the first quad.
  EXPECT_EQ(reports.last.quads.size(), 2U);
  EXPECT_EQ(reports.last.text, u"red fox");
}

TEST_F(ViewSearchThreads, HeedsItsOptions) {
  const struct {
    const char16_t* pattern;
    bool match_case, whole_words, is_regex;
    const char* reports;
  } cases[] = {
      {u"Cat", true, false, false, "1.1 1.1 "}, {u"cat", false, true, false, "1.0 3.1 "},
      {u"f.x", false, false, true, "3.1 3.1 "}, {u"f.x", false, false, false, "- - "},
      {u"(", false, false, true, "- - "},       {u"", false, false, false, "- - "},
  };
  for (const auto& c : cases) {
    // Makes the next case start from the top. From the 1.1 of the first case, "cat" as a whole
    // word would go on to 3.1 and not to 1.0.
    view.UpdatePageLayout();
    for (int i = 0; i < 2; ++i)
      view.FindText(UString(c.pattern), c.match_case, c.whole_words, false, c.is_regex);
    EXPECT_EQ(reports.Take(2), c.reports);
  }
  EXPECT_EQ(Find(u"cat"), "1.0 ");
  EXPECT_EQ(Find(u""), "- ");
}

TEST_F(ViewSearchThreads, StartsWhereTheReaderIs) {
  view.SetCurrentPage(2);
  EXPECT_EQ(Find(u"cat"), "3.1 ");
  view.SetSelection(reports.last);
  view.SetCurrentPage(2);
  // The reader went back to page 2, so the match on page 3 comes again instead of 4.0.
  EXPECT_EQ(Find(u"cat"), "3.1 ");

  // After a search in vain it starts at the top, unless the reader moves.
  EXPECT_EQ(Find(u"dog"), "- ");
  EXPECT_EQ(Find(u"cat"), "1.0 ");
  EXPECT_EQ(Find(u"dog"), "- ");
  view.SetCurrentPage(3);
  EXPECT_EQ(Find(u"cat"), "3.1 ");
}

TEST_F(ViewSearchThreads, GoesOnWhenAMatchLeavesAnotherPageCurrent) {
  view.SetPageSpacing(0, 0, 0, 0);
  view.OnSize(204, 800);
  for (const char* const match : {"1.0 ", "1.1 ", "3.1 ", "4.0 ", "1.0 "}) {
    // Selecting a match scrolls to it, which can leave another page current. The next search must
    // go on from the match, not from that page.
    EXPECT_EQ(Find(u"cat"), match);
    view.SetSelection(reports.last);
  }
}

TEST_F(ViewSearchThreads, GoesOnAfterAnAnnotationButNotInTextThatIsGone) {
  SDF::Obj* const page = shown.doc.GetPage(1).GetSDFObj();
  EXPECT_EQ(Find(u"cat"), "1.0 ");
  {
    const DocLock lock = view.LockDoc();
    page->PutArray("Annots");
  }
  // The page's dictionary has changed but its text has not, so the search goes on from 1.0 instead
  // of starting over.
  EXPECT_EQ(Find(u"cat"), "1.1 ");
  {
    const DocLock lock = view.LockDoc();
    page->Put("Contents", shown.doc.GetPage(2).GetContents());
  }
  // Page 1 now has the text of page 2, "no". Words kept from before the edit would still give
  // "Cats nap".
  EXPECT_EQ(Find(u"nap"), "- ");
}

TEST_F(ViewSearchThreads, TakesRequestsFromAnotherThread) {
  auto asking = std::async(std::launch::async, [&] {
    for (int i = 0; i < 200; ++i) {
      const std::string report = Find(u"fox");
      // Whether a document is open at that moment depends on timing, so both answers are right.
      // What counts is that one comes for each request.
      EXPECT_TRUE(report == "3.1 " || report == "- ") << report;
    }
  });
  for (int i = 0; asking.wait_for(std::chrono::seconds(0)) != std::future_status::ready; ++i) {
    view.PushViewState();
    view.SetCurrentPage(1 + i % 4);
    view.SetRightToLeftLanguage(i % 3 == 0);
    view.PopViewState(i % 2 == 0);
    // Every fifth round closes the document and sets it again at once; the round after that sets
    // it over itself.
    if (i % 5 == 0) view.CloseDoc();
    if (i % 5 < 2) view.SetDoc(shown.doc);
  }
}

TEST_F(ViewSearchThreads, BringsAMatchIntoATiledView) {
  TiledDoc tiled(MakeTextPages({{"a cat"}, {"no"}, {"the red", "fox"}}), e_single_page);
  reports.Listen(tiled.view);
  tiled.view.FindText(UString(u"fox"), false, false, false, false);
  EXPECT_EQ(reports.Take(1), "3.1 ");
  EXPECT_TRUE(tiled.view.SetSelection(reports.last));
  EXPECT_EQ(tiled.view.GetCurrentPage(), 3);
  EXPECT_EQ(tiled.view.GetSelection(3).text, u"fox");
  // Tiles have no marks.
  tiled.DrawAll();
  EXPECT_TRUE(tiled.LooksFresh());
}

TEST_F(ViewSearchThreads, ReportsEachRequestOnceHoweverItEnds) {
  const std::function<void(PDFViewImpl&)> endings[] = {
      [](PDFViewImpl& other) { other.LockDoc(); },
      [](PDFViewImpl& other) { other.CloseDoc(); },
      [&](PDFViewImpl& other) { other.SetDoc(shown.doc); },
      nullptr,
  };
  for (const auto& end : endings) {
    auto other = std::make_unique<PDFViewImpl>();
    reports.Listen(*other);
    other->SetDoc(shown.doc);
    // The first waits for this, and the others for the first.
    const DocLock lock(&shown.doc.GetSDFDoc(), true);
    for (int i = 0; i < 3; ++i) other->FindText(UString(u"cat"), false, false, false, false);
    // An empty function stands for destroying the view.
    end ? end(*other) : other.reset();
    // Take(0) does not wait, so the three reports must have come by the time the ending returned.
    EXPECT_EQ(reports.Take(0), "- - - ");
  }
  view.CloseDoc();
  EXPECT_EQ(Find(u"cat"), "- ");
}

TEST_F(ViewSearchThreads, CancelsAlsoWhatHasNotBegun) {
  {
    const DocLock lock = view.LockDoc();
    Ask(u"cat");
    Ask(u"cat");
    // The lock is still held, so neither request has begun.
    view.CancelFindText();
  }
  EXPECT_EQ(reports.Take(2), "- - ");
  EXPECT_EQ(Find(u"cat"), "1.0 ");

  // Whether the cancel hits or not, no later search misses its text.
  for (int i = 0; i < 50; ++i) {
    Ask(u"fox");
    // More tries in later rounds let the cancel fall at different moments of the search.
    for (int tries = 0; tries < i; ++tries, std::this_thread::yield()) view.CancelFindText();
    const std::string report = reports.Take(1);
    EXPECT_TRUE(report == "3.1 " || report == "- ") << report;
    EXPECT_EQ(Find(u"fox"), "3.1 ");
  }
}

TEST_F(ViewSearchThreads, SurvivesACallbackThatLocksAndThrows) {
  reports.on_report = [&] {
    view.LockDoc();
    throw std::runtime_error("the app's own");
  };
  {
    // Keeps the first search from running until both are asked.
    const DocLock lock = view.LockDoc();
    Ask(u"cat", 2);
  }
  // The first match is reported before the callback acts. The lock it takes then ends the second
  // request without a match.
  EXPECT_EQ(reports.Take(2), "1.0 - ");
  EXPECT_EQ(Find(u"fox"), "3.1 ");
}

}  // namespace
}  // namespace flx::PDF
