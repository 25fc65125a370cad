/*
 * Executes PDF actions in a view and checks where it lands, at what zoom, and what is drawn
 * afterwards. MakeActionDoc puts the action under test into a small document as object 100, and
 * ActionView shows that document and executes the object. Destinations are checked by asking which
 * page point is at the view's top left corner, in units of page 3. Further tests cover actions
 * that change the document, that fail or lead nowhere, and the stack of saved view states.
 */
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Navigation/Action.h"
#include "PDF/View/TiledDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Common::Point;

// Six pages of 400 by 600 units, cropped away from the origin. Page 3 is object 14. Only it has content: a
// box of 100 by 200 units, and a layer and an annotation within that. The action is object 100.
PDFDoc MakeActionDoc(const std::string& action, int rotation = 0) {
  // The grey box covers 150 to 250 across and 300 to 500 up, which is what the FitB kinds fit. The
  // layer's square and the annotation are black and lie side by side at its top.
  PagesDoc doc;
  for (int page = 1; page <= 6; ++page) {
    doc.AddPage(page == 3 ? "0.5 g 150 300 100 200 re f /OC /L BDC 0 g 150 480 20 20 re f EMC" : "",
                "/CropBox [50 100 450 700] /Rotate " + std::to_string(rotation) +
                    (page == 3 ? " /Annots [102 0 R]" : ""));
  }
  doc.Add(100, action).Add(101, "<< /Type /OCG /Name (L) >>");
  doc.Add(102, "<< /Subtype /Square /Rect [180 480 200 500] /AP << /N 103 0 R >> >>")
      .AddForm(103, "0 0 1 1 re f");
  return doc.Open("/Resources << /Properties << /L 101 0 R >> >>",
                  "/Dests << /there [14 0 R /XYZ 200 400 2] >> /OCProperties << /OCGs [101 0 R] /D << >> >>");
}

// In a view of 124 by 160 pixels.
struct ActionView : ShownDoc {
  explicit ActionView(const std::string& action, int rotation = 0)
      : ShownDoc(MakeActionDoc(action, rotation), 124, 160) {}

  void Execute() { view.ExecuteAction(Action(doc.GetSDFDoc().GetObj(100))); }
  // Takes a point in units of page 3, which must be in sight.
  RGB GetColor(Point on_page_3) const {
    const Point point = view.ConvPagePtToScreenPt(on_page_3, 3);
    return GetPicture().At(static_cast<int>(point.x), static_cast<int>(point.y));
  }
};

// Whether the point of page 3 is at the view's top left corner, or as near to it as the view can scroll.
testing::AssertionResult IsAtCorner(const PDFViewImpl& view, Point on_page_3) {
  // Outside the continuous modes the grid holds only the current page or pair, so landing on
  // another page shows here first.
  if (!view.GetViewport().GetLayout().layout.IsPageInGrid(3))
    return testing::AssertionFailure() << "not shown";
  const auto [x, y] = view.ConvPagePtToScreenPt(on_page_3, 3);
  const bool at_right = view.GetHScrollPos() + view.GetViewWidth() > view.GetLayoutWidth() - 0.01;
  const bool at_foot = view.GetVScrollPos() + view.GetViewHeight() > view.GetLayoutHeight() - 0.01;
  // The point may be right of the corner or below it only if the view is scrolled as far as it can
  // go in that direction.
  if (x > -0.01 && y > -0.01 && (x < 0.01 || at_right) && (y < 0.01 || at_foot))
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << "at " << x << ", " << y;
}

std::string GoTo(const std::string& dest) { return "<< /S /GoTo /D " + dest + " >>"; }

// The zoom follows from the sizes. FitH gives 100 / 400 upright and 100 / 600 on its side. FitR
// has a box of 31 by 20 units and uses the whole view: the smaller of 124 / 31 and 160 / 20 is 4.
// FitB has 100 by 200 units, so 160 / 200 = 0.8 upright and 124 / 200 = 0.62 on its side. The
// second XYZ row points outside the crop box and lands on its corner.
TEST(ViewActions, LandsOnEveryKindOfDestinationInEveryModeAndRotation) {
  // A fitted page has 100 by 140 pixels.
  const struct {
    const char* dest;
    PageViewMode view_mode;
    // Upright and on its side, in one column.
    double zoom[2];
    // By quarter turns.
    Point corner[4];
  } cases[] = {
      {"/XYZ 200 400 2", e_free_zoom, {2, 2}, {{200, 400}, {200, 400}, {200, 400}, {200, 400}}},
      {"/XYZ 0 792 2", e_free_zoom, {2, 2}, {{50, 700}, {50, 700}, {50, 700}, {50, 700}}},
      {"/FitH 400", e_fit_width, {1 / 4.0, 1 / 6.0}, {{50, 400}, {50, 400}, {450, 400}, {450, 400}}},
      {"/FitV 200", e_fit_height, {140 / 600.0, 0.35}, {{200, 700}, {200, 100}, {200, 100}, {200, 700}}},
      {"/FitR 231 420 200 400",
       e_free_zoom,
       {4, 160 / 31.0},
       {{200, 420}, {200, 400}, {231, 400}, {231, 420}}},
      {"/FitB", e_free_zoom, {0.8, 0.62}, {{150, 500}, {150, 300}, {250, 300}, {250, 500}}},
      {"/FitBH 400", e_free_zoom, {1.24, 0.62}, {{150, 400}, {150, 400}, {250, 400}, {250, 400}}},
      {"/FitBV 200", e_free_zoom, {0.8, 1.6}, {{200, 500}, {200, 300}, {200, 300}, {200, 500}}},
  };
  for (const auto& c : cases) {
    const auto check = [&](PDFViewImpl& view, int page_turns) {
      // Four turns in each of six modes. Step 9, for example, is mode 1 + 9 / 4 = 3, turned once.
      for (int step = 0; step < 24; ++step, view.RotateClockwise()) {
        const auto mode = static_cast<PagePresentationMode>(1 + step / 4);
        const int turns = (page_turns + step) % 4;
        SCOPED_TRACE(testing::Message()
                     << c.dest << ", mode " << mode << ", turns " << page_turns << '+' << step % 4);
        view.SetPagePresentationMode(mode);
        // Leaves page 3 and the last zoom behind, so that a step cannot pass on what the one
        // before it left.
        view.SetCurrentPage(6);
        view.SetZoom(1);
        view.ExecuteAction(Action(view.GetDoc()->GetSDFDoc().GetObj(100)));
        EXPECT_TRUE(IsAtCorner(view, c.corner[turns]));
        EXPECT_EQ(view.GetPageViewMode(), c.view_mode);
        // Fitting the width counts both pages of a pair, so the zoom for a single column does not
        // apply.
        if (c.view_mode == e_fit_width && IsFacing(mode)) continue;
        EXPECT_NEAR(view.GetZoom(), c.zoom[turns % 2], 1e-6);
      }
    };
    const std::string action = GoTo("[14 0 R " + std::string(c.dest) + "]");
    ActionView upright(action), turned(action, 90);
    check(upright.view, 0);
    check(turned.view, 1);
    // The three documents have pages turned by 0, 90 and 180 degrees. Turns of page and view add
    // up, so one table serves them all.
    TiledDoc tiled(MakeActionDoc(action, 180), e_single_page, 124, 160);
    tiled.view.SetPageSpacing(10, 10, 10, 10);
    check(tiled.view, 2);
  }
}

TEST(ViewActions, FitsThePageThatItGoesTo) {
  // Page 3 is object 2 * 3 + 1 = 7. It is narrow and tall among pages of 200 by 300 units, so a
  // zoom that fits another page would not fit it. Its action is a bare destination array.
  ShownDoc shown(6, [](int page) { return page == 3 ? "/MediaBox [0 0 100 760] /Go [7 0 R /Fit]" : ""; });
  for (int mode = e_single_page; mode <= e_facing_continuous_cover; ++mode) {
    shown.view.SetPagePresentationMode(static_cast<PagePresentationMode>(mode));
    shown.view.SetZoom(3);
    // Even modes start at page 3 itself and odd ones at page 1.
    shown.view.ShowPagePoint(mode % 2 == 0 ? 3 : 1, 50, 50);
    shown.view.ExecuteAction(Action(shown.doc.GetPage(3).GetSDFObj()->FindObj("Go")));
    const Rect page = Rect(0, 0, 100, 760).Transform(shown.view.GetPageToScreenMatrix(3));
    EXPECT_TRUE(Rect(0, 0, 224, 400).ContainsRect(page)) << mode;
    // Being inside the view is not enough: a page that is much too small would be that as well.
    EXPECT_GT(page.y2 - page.y1, 350) << mode;
  }
}

TEST(ViewActions, KeepsWhatADestinationLeavesOpen) {
  // From (120, 650) of page 1, at zoom 3.
  const struct {
    const char* dest;
    Point corner;
    double zoom;
  } cases[] = {
      {"[14 0 R /XYZ null 400 null]", {120, 400}, 3}, {"[14 0 R /XYZ 200 null 0]", {200, 650}, 3},
      {"[14 0 R /XYZ null null 2]", {120, 650}, 2},   {"[14 0 R /XYZ 200 400 0.001]", {200, 400}, 3},
      {"[14 0 R /FitBH null]", {150, 650}, 1.24},     {"[14 0 R /FitR 200 400 200 400]", {200, 400}, 3},
      {"[2 /XYZ 200 400 9999]", {200, 400}, 500},     {"/there", {200, 400}, 2},
  };
  for (const auto& c : cases) {
    ActionView shown(GoTo(c.dest));
    shown.view.SetZoom(3);
    shown.view.ShowPagePoint(1, 120, 650);
    shown.Execute();
    EXPECT_TRUE(IsAtCorner(shown.view, c.corner)) << c.dest;
    EXPECT_NEAR(shown.view.GetZoom(), c.zoom, 1e-6) << c.dest;
  }
}

TEST(ViewActions, GoesToTheTopOfAPage) {
  // From page 2, whose top is a margin away from the view's.
  const struct {
    std::string action;
    int page;
  } cases[] = {
      {GoTo("[14 0 R /XYZ null null null]"), 3},
      {GoTo("[14 0 R /XYZ 0 0 0]"), 3},
      {GoTo("[14 0 R /FitH]"), 3},
      {GoTo("[14 0 R /FitR 1 2 null 4]"), 3},
      {"<< /S /Named /N /PrevPage >>", 1},
      {"<< /S /Named /N /NextPage >>", 3},
      {"<< /S /Named /N /FirstPage >>", 1},
      {"<< /S /Named /N /LastPage >>", 6},
  };
  for (const auto& c : cases) {
    ActionView shown(c.action);
    shown.view.SetCurrentPage(2);
    shown.Execute();
    EXPECT_EQ(shown.view.GetCurrentPage(), c.page) << c.action;
    // The page's top left corner must be at the top of the view or at most about 10 pixels below
    // it.
    EXPECT_NEAR(shown.view.ConvPagePtToScreenPt({50, 700}, c.page).y, 5, 5.01) << c.action;
  }
}

TEST(ViewActions, FitsTheMediaBoxOfAnEmptyPage) {
  ActionView shown(GoTo("[12 0 R /FitB]"));
  shown.Execute();
  // The view's 160 pixels are fitted to 792 units, the height of the media box, and not to the 600
  // of the crop box.
  EXPECT_NEAR(shown.view.GetZoom(), 160 / 792.0, 1e-6);
}

TEST(ViewActionsHostile, IgnoresWhatLeadsNowhere) {
  for (const std::string& action : std::vector<std::string>{
           GoTo("[99 0 R /Fit]"), GoTo("[9 /Fit]"), GoTo("[101 0 R /Fit]"), GoTo("[14 0 R]"),
           GoTo("/missing"), GoTo("<< /D 7 >>"), "<< /S /GoTo >>", "<< /S 7 >>", "null",
           "<< /S /Named /N /nextpage >>", "<< /S /Named /N (NextPage) >>", "<< /S /JavaScript /JS (1) >>",
           "<< /S /SubmitForm >>", "<< /S /GoToR /D [2 /Fit] /F (other.pdf) >>"}) {
    ActionView shown(action);
    shown.Execute();
    shown.view.ExecuteAction(Action());
    // A drawing that was still to come would otherwise escape the next check.
    shown.view.WaitForRendering();
    // No pass means that the view neither moved nor took the document for changed.
    EXPECT_TRUE(shown.log.TakePasses().empty()) << action;
  }
}

TEST(ViewActions, ShowsWhatAnActionChanges) {
  const struct {
    const char* action;
    // Both points are black before the action. Where something is hidden, the grey box shows
    // through: 0.5 of 255 gives 128.
    Point gone, kept;
  } cases[] = {
      {"<< /S /Hide /T 102 0 R >>", {190, 490}, {160, 490}},
      {"<< /S /SetOCGState /State [/OFF 101 0 R] >>", {160, 490}, {190, 490}},
  };
  for (const auto& c : cases) {
    ActionView shown(c.action);
    shown.view.SetCurrentPage(3);
    EXPECT_EQ(shown.GetColor(c.gone), (RGB{0, 0, 0})) << c.action;
    shown.Execute();
    EXPECT_EQ(shown.GetColor(c.gone), (RGB{128, 128, 128})) << c.action;
    EXPECT_EQ(shown.GetColor(c.kept), (RGB{0, 0, 0})) << c.action;
  }
}

TEST(ViewActions, DropsTheTilesOutOfSightToo) {
  TiledDoc tiled(MakeActionDoc("<< /S /Hide /T 102 0 R >>"), e_single_page);
  // Enough for the tiles of page 3 to be kept while page 2 is shown. They still have the
  // annotation and must not come back.
  tiled.view.SetMemoryBudget(1e8);
  tiled.view.SetCurrentPage(3);
  tiled.DrawAll();
  tiled.view.SetCurrentPage(2);
  tiled.view.ExecuteAction(Action(tiled.doc.GetSDFDoc().GetObj(100)));
  tiled.view.SetCurrentPage(3);
  tiled.DrawAll();
  EXPECT_TRUE(tiled.LooksFresh());
}

TEST(ViewActions, DrawsAgainAfterAChangeThatFailed) {
  ActionView shown("<< /S /ImportData /F (missing.fdf) >>");
  EXPECT_THROW(shown.Execute(), Common::Exception);
  shown.view.WaitForRendering();
  // One pass is expected although the action threw, since it may have changed something before it
  // failed.
  EXPECT_EQ(shown.log.TakePasses(), std::vector<bool>{false});
}

TEST(ViewActions, LeavesAddressesToTheApp) {
  ActionView shown("<< /S /URI /URI (https://example.org) >>");
  bool is_handled = true;
  // The app's answer is read through the pointer at each call, so changing is_handled below
  // changes the answer.
  shown.view.SetActionProc([](const Action&, void* answer) { return *static_cast<bool*>(answer); },
                           &is_handled);
  shown.Execute();
  is_handled = false;
  // The app declined, and the view reports that by throwing.
  EXPECT_THROW(shown.Execute(), Common::Exception);
}

TEST(ViewActions, RestoresOrDropsASavedState) {
  ShownDoc shown(6);
  PDFViewImpl& view = shown.view;
  view.ShowPagePoint(2, 50, 200);
  const Picture before = shown.GetPicture();
  view.PushViewState();
  view.SetPagePresentationMode(e_facing);
  view.SetDrawPageBorders(false);
  view.PushViewState();
  view.SetZoom(3);
  view.SetCurrentPage(5);
  // Drops the state with facing pages without applying it, so the zoom stays at 3.
  view.PopViewState(false);
  EXPECT_EQ(view.GetZoom(), 3);
  view.PopViewState(true);
  // The stack is empty by now, and popping again must change nothing.
  view.PopViewState(true);
  EXPECT_EQ(view.GetCurrentPage(), 2);
  view.Update();
  EXPECT_TRUE(LookAlike(shown.GetPicture(), before));

  // Neither the window's size nor a document comes back.
  view.PushViewState();
  view.OnSize(424, 100);
  view.PopViewState(true);
  // The new width stays, although the state was saved at another size.
  EXPECT_EQ(view.GetViewWidth(), 424);
  view.PushViewState();
  view.CloseDoc();
  view.PopViewState(true);
  // The state was saved while a document was open, but restoring it does not open that document
  // again.
  EXPECT_EQ(view.GetDoc(), nullptr);
}

}  // namespace
}  // namespace flx::PDF
