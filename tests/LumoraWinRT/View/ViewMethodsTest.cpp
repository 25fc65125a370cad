// What apps ask of a control through its public header.
#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/TextSearch.h>

#include <thread>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/View/ShownControl.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/View/WebViewer.h"

namespace folivex::PDF {

namespace {

using std::chrono::milliseconds;

// Calls the control's public methods as an app would and checks what they return, which events
// they raise and what is then on the screen. Most tests fill a ShownControl from MakeRichDoc,
// whose coordinates they count on, change something, let the view rest and then read values or
// compare pictures. ToScreen links the two sides by turning a point of a page into a place in the
// view. Work that goes on beside the calls, such as drawing, thumbnails and links, needs the
// host's clock to run before its results can be seen. The later tests take the document or the
// control away while it works, or never give it one.
struct ViewMethods : LibraryTest {};
using ViewMethodsHostile = ViewMethods;

// One mode that scrolls through all pages and one that shows a pair at a time.
constexpr int s_modes[] = {PDFViewCtrl::e_single_continuous, PDFViewCtrl::e_facing};

// Turned pages of 200 by 300 units away from the origin, with text, a red annotation, a green layer, ink
// that overprints and a field.
Ref<PDFDoc> MakeRichDoc(int page_count = 3) {
  // The crop box starts at 50 40, so page coordinates in the tests are not distances from the
  // page's corner. Turned by 90 degrees, a line of text runs down the screen.
  flx::PDF::PagesDoc doc;
  for (int page = 1; page <= page_count; ++page) {
    const std::string number = std::to_string(page);
    // Tests count on these numbers. Text starts at x 60 with baselines at 312 and 300, and a
    // Courier letter of size 10 is 6 units wide. The green square spans 100 to 140 both ways. The
    // last two squares overlap from x 70 to 80, where yellow over cyan turns green only if
    // overprint is simulated.
    doc.AddPage("BT /C 10 Tf 60 312 Td (Some words of page " + number + ") Tj 0 -12 Td (www.example.com/" +
                    number +
                    " and more) Tj ET /OC /L BDC 0 1 0 rg 100 100 40 40 re f EMC "
                    "0.3 w 60 200.3 m 240 215.7 l S "
                    "/O gs 1 0 0 0 k 60 60 20 20 re f 0 0 1 0 k 70 60 20 20 re f",
                "/CropBox [50 40 250 340] /Rotate 90 /Annots [102 0 R 104 0 R]");
  }
  doc.Add(101, "<< /Type /OCG /Name (Green) >>");
  // The form paints a unit square, which is stretched to the /Rect: red from 180 to 220 across and
  // 100 to 140 up. All pages share this annotation and the field.
  doc.Add(102, "<< /Type /Annot /Subtype /Square /Rect [180 100 220 140] /AP << /N 103 0 R >> >>");
  doc.AddForm(103, "1 0 0 rg 0 0 1 1 re f");
  // The field has no appearance stream, so highlighting is what makes it show.
  doc.Add(104, "<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /Rect [70 240 200 260] >>");
  // The names O, L and C must match those that the page content uses. Without /L the green square
  // would belong to no layer, and without /O nothing would overprint.
  const flx::SDF::PDFFile& file = doc.Finish(
      "/Resources << /ExtGState << /O << /op true /OPM 1 >> >> /Properties << /L 101 0 R >> /Font << /C << "
      "/Type /Font /Subtype /Type1 "
      "/BaseFont /Courier >> >> >>",
      "/OCProperties << /OCGs [101 0 R] /D << >> >> /AcroForm << /Fields [104 0 R] >>");
  return PDFDoc::New(file.Bytes());
}

// The view's place for a point of the page.
std::pair<double, double> ToScreen(PDFViewCtrl& control, double x, double y, int page) {
  // The conversion overwrites both boxes. Its results are view units, so tests at scale 1.5
  // multiply them by 1.5 to find the pixel.
  const auto screen_x = Common::DoubleRef::New(x), screen_y = Common::DoubleRef::New(y);
  control.ConvertPageToScreen(screen_x, screen_y, page);
  return {screen_x->GetValue(), screen_y->GetValue()};
}

TEST_F(ViewMethods, LeaveAFreshPicture) {
  // Each call must return true and leave the picture that a single pass would draw. Methods that
  // return nothing get their true from the comma operator.
  const struct {
    const char* name;
    std::function<bool(PDFViewCtrl&)> call;
  } cases[] = {
      {"the zoom", [](PDFViewCtrl& control) { return control.SetZoom(1.7); }},
      {"the zoom at a point", [](PDFViewCtrl& control) { return control.SetZoomAtPoint(40, 50, 2.2); }},
      {"a rectangle of a far page",
       [](PDFViewCtrl& control) { return control.ZoomToPageRect(7, Rect::New(50, 60, 150, 200)); }},
      {"the last page", [](PDFViewCtrl& control) { return control.GotoLastPage(); }},
      {"the first page", [](PDFViewCtrl& control) { return control.GotoFirstPage(); }},
      {"the next page", [](PDFViewCtrl& control) { return control.GotoNextPage(); }},
      {"the previous page", [](PDFViewCtrl& control) { return control.GotoPreviousPage(); }},
      {"the rotation", [](PDFViewCtrl& control) { return control.RotateCounterClockwise(), true; }},
      {"the layout", [](PDFViewCtrl& control) { return control.UpdatePageLayout(), true; }},
      {"the vertical position", [](PDFViewCtrl& control) { return control.SetVScrollPosition(70), true; }},
      {"the horizontal position", [](PDFViewCtrl& control) { return control.SetHScrollPosition(30), true; }},
      {"the alignment", [](PDFViewCtrl& control) { return control.SetHorizontalAlign(-1), true; }},
      {"the vertical alignment", [](PDFViewCtrl& control) { return control.SetVerticalAlign(1), true; }},
      {"the spacing", [](PDFViewCtrl& control) { return control.SetPageSpacing(9, 3, 4, 5), true; }},
      {"the reading direction",
       [](PDFViewCtrl& control) { return control.SetRightToLeftLanguage(true), true; }},
      {"a redrawn part",
       [](PDFViewCtrl& control) { return control.UpdateRect(Rect::New(200, 90, 10, 20)), true; }},
      {"everything redrawn", [](PDFViewCtrl& control) { return control.Update(true), true; }},
      {"what is in sight redrawn", [](PDFViewCtrl& control) { return control.Update(), true; }},
      {"a cancelled pass",
       [](PDFViewCtrl& control) {
         // The pass is cancelled before a frame could run, so RefreshView has to ask for it again.
         control.Update(true);
         control.CancelRendering();
         control.RefreshView();
         return true;
       }},
      {"a pause",
       [](PDFViewCtrl& control) {
         // The page changes while nothing may be drawn, so resuming must draw page 6 and not what
         // was wanted before the pause.
         control.SuspendRendering();
         control.SetCurrentPage(6);
         control.ResumeRendering();
         return true;
       }},
      {"a lock",
       [](PDFViewCtrl& control) {
         // No update follows the unlock, so drawing has to go on by itself.
         control.LockDoc(true);
         control.UnlockDoc();
         return true;
       }},
      {"a document that was away",
       [](PDFViewCtrl& control) {
         // This reference is needed for the way back, as GetDoc gives null once the document is
         // detached.
         const Ref<PDFDoc> doc = control.GetDoc();
         control.DetachDocument();
         control.ReattachDocument(doc);
         return true;
       }},
      {"thumbnails",
       [](PDFViewCtrl& control) { return control.SetupThumbnails(false, false, false, 0, 0, 0), true; }},
  };
  for (const int mode : s_modes) {
    for (const auto& [name, call] : cases) {
      SCOPED_TRACE(std::string(name) + " in mode " + std::to_string(mode));
      const ShownControl shown(ShownControl::MakeDoc(9, flx::PDF::GetOddEntries), 450, 330, 1.5);
      shown.control->SetPagePresentationMode(mode);
      ASSERT_TRUE(shown.Rest());
      // From page 4 of 9 there is a page on either side, so the calls for the next, previous,
      // first and last page all have somewhere to go. The second rest makes sure that they start
      // from a finished picture.
      shown.control->SetCurrentPage(4);
      ASSERT_TRUE(shown.Rest());
      EXPECT_TRUE(call(*shown.control));
      EXPECT_TRUE(shown.LooksFresh());
    }
  }
}

// Each case asks for page 6 right after the mode was set, before a frame has shown the new mode.
// The wish must not be lost when the pages are laid out.
TEST_F(ViewMethods, HoldBeforeAnotherModeIsOnDisplay) {
  const struct {
    const char* name;
    std::function<void(PDFViewCtrl&)> go;
  } cases[] = {
      {"page", [](PDFViewCtrl& control) { control.SetCurrentPage(6); }},
      {"page and zoom",
       [](PDFViewCtrl& control) {
         control.SetCurrentPage(6);
         control.SetZoom(2);
       }},
      {"last page",
       [](PDFViewCtrl& control) {
         // The last of 7 pages is 7, so going back one gives the 6 that all cases expect. The
         // second step has to count from the wish of the first, not from the page on display.
         control.GotoLastPage();
         control.GotoPreviousPage();
       }},
      {"rectangle", [](PDFViewCtrl& control) { control.ZoomToPageRect(6, Rect::New(50, 60, 150, 200)); }},
      {"action",
       [](PDFViewCtrl& control) {
         // Creating a destination adds an object to the document, which needs the write lock while
         // the view may be drawing.
         control.LockDoc(true);
         const auto action = Action::CreateGoto(Destination::CreateFit(control.GetDoc()->GetPage(6)));
         control.UnlockDoc();
         control.ExecuteAction(action);
       }},
      {"selection",
       [](PDFViewCtrl& control) {
         // The points lie in the first text line of page 6, just above its baseline at 312.
         // Selecting alone does not go there, so the selection is handed back to the control.
         control.SelectByPages(60, 315, 6, 200, 315, 6);
         EXPECT_TRUE(control.SelectBySelection(control.GetSelection()));
       }},
  };
  for (const auto& [name, go] : cases) {
    SCOPED_TRACE(name);
    const ShownControl shown(MakeRichDoc(7), 450, 330, 1.5);
    EXPECT_TRUE(shown.Rest());
    shown.control->SetPagePresentationMode(PDFViewCtrl::e_single_page);
    go(*shown.control);
    EXPECT_TRUE(shown.LooksFresh());
    EXPECT_EQ(shown.control->GetCurrentPage(), 6);
  }
}

TEST_F(ViewMethods, ChangeHowPagesLook) {
  // is_visible says whether the setting changes the picture of this document at all. An unknown
  // overprint value belongs to the ones that must change nothing.
  const struct {
    const char* name;
    bool is_visible;
    std::function<void(PDFViewCtrl&)> set;
  } cases[] = {
      {"anti-aliasing", true, [](PDFViewCtrl& control) { control.SetAntiAliasing(false); }},
      {"path hinting", false, [](PDFViewCtrl& control) { control.SetPathHinting(true); }},
      {"thin lines", true, [](PDFViewCtrl& control) { control.SetThinLineAdjustment(false, false); }},
      {"gamma", true, [](PDFViewCtrl& control) { control.SetGamma(3); }},
      {"overprint", true, [](PDFViewCtrl& control) { control.SetOverprint(1); }},
      {"no such overprint", false, [](PDFViewCtrl& control) { control.SetOverprint(3); }},
      {"smoothing", false, [](PDFViewCtrl& control) { control.SetImageSmoothing(false); }},
      {"caching", false, [](PDFViewCtrl& control) { control.SetCaching(false); }},
      {"annotations", true, [](PDFViewCtrl& control) { control.SetDrawAnnotations(false); }},
      {"fields", true, [](PDFViewCtrl& control) { control.SetHighlightFields(true); }},
      {"inverted colours", true, [](PDFViewCtrl& control) { control.SetPostProcessMode(1); }},
      {"borders", true, [](PDFViewCtrl& control) { control.SetPageBorderVisibility(true); }},
      {"backdrop", true, [](PDFViewCtrl& control) { control.SetPageBackdropMode(true); }},
      {"paper", true,
       [](PDFViewCtrl& control) {
         control.SetPageColor({0, 250, 240, 130});
       }},
      {"background", true,
       [](PDFViewCtrl& control) {
         control.SetBackgroundColor({255, 1, 2, 3});
       }},
      {"little memory", false, [](PDFViewCtrl& control) { control.SetTileMemoryBudget(8); }},
  };
  for (const int mode : s_modes) {
    // Sets the value either before there is a document or after its pages were drawn, on a new
    // control each time so that no setting leaks into the next case. Both ways must give the same
    // picture.
    const auto get_picture = [&](const std::function<void(PDFViewCtrl&)>& set, bool is_first) {
      const ShownControl shown(nullptr, 450, 330, 1.5);
      shown.control->SetPagePresentationMode(mode);
      if (is_first) set(*shown.control);
      shown.control->SetDoc(MakeRichDoc());
      EXPECT_TRUE(shown.Rest());
      if (!is_first) set(*shown.control);
      EXPECT_TRUE(shown.Rest());
      return shown.GetPicture();
    };
    const Picture plain = get_picture([](PDFViewCtrl&) {}, true);
    for (const auto& [name, is_visible, set] : cases) {
      SCOPED_TRACE(std::string(name) + " in mode " + std::to_string(mode));
      const Picture picture = get_picture(set, false);
      EXPECT_TRUE(LookAlike(picture, get_picture(set, true)));
      // Compares with the untouched picture in both directions: a visible setting that does
      // nothing fails just like an invisible one that changes something.
      EXPECT_EQ(static_cast<bool>(LookAlike(picture, plain)), !is_visible);
    }
  }
}

TEST_F(ViewMethods, ShowLayersAsTheAppWants) {
  const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  // Looks at the middle of the green square on page 1. It rests first, since a changed layer shows
  // only after the page was drawn again.
  const auto is_green = [&] {
    EXPECT_TRUE(shown.Rest());
    const auto [x, y] = ToScreen(control, 120, 120, 1);
    return shown.GetPicture().At(static_cast<int>(x * 1.5), static_cast<int>(y * 1.5)) ==
           flx::PDF::RGB{0, 255, 0};
  };
  EXPECT_TRUE(is_green());
  const Ref<PDFDoc> doc = control.GetDoc();
  const auto context = OCG::Context::New(doc->GetOCGConfig());
  context->SetAllStates(false);
  control.SetOCGContext(context);
  EXPECT_FALSE(is_green());
  // The view has a copy.
  context->SetAllStates(true);
  EXPECT_FALSE(is_green());
  // This one belongs to the view, unlike the context that was passed in. A change to it shows once
  // the pages are drawn anew.
  const auto shown_context = control.GetOCGContext();
  shown_context->SetAllStates(true);
  control.Update(true);
  EXPECT_TRUE(is_green());

  // Taking the context away closes it, so the reference kept above fails from here on instead of
  // changing layers that nobody shows.
  control.SetOCGContext(nullptr);
  EXPECT_EQ(GetFailure([&] { shown_context->SetAllStates(true); }), RO_E_CLOSED);
  const Ref<PDFDoc> other_doc = MakeRichDoc();
  // Layers are objects of one document, so a context made from another is refused.
  EXPECT_EQ(GetFailure([&] { control.SetOCGContext(OCG::Context::New(other_doc->GetOCGConfig())); }),
            E_INVALIDARG);
}

TEST_F(ViewMethods, TellWhatLiesWhere) {
  for (const int mode : s_modes) {
    SCOPED_TRACE(mode);
    const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
    PDFViewCtrl& control = *shown.control;
    control.SetPagePresentationMode(mode);
    control.SetLinkifyEnabled(true);
    ASSERT_TRUE(shown.Rest());
    EXPECT_TRUE(control.SetZoom(1.25));
    EXPECT_TRUE(control.SetCurrentPage(2));
    ASSERT_TRUE(shown.Rest());

    // In the red annotation, near its edge.
    const auto [x, y] = ToScreen(control, 184, 120, 2);
    EXPECT_EQ(shown.GetPicture().At(static_cast<int>(x * 1.5), static_cast<int>(y * 1.5)),
              (flx::PDF::RGB{255, 0, 0}));
    EXPECT_EQ(control.GetPageAtScreenPoint(x, y), 2);
    const int column = static_cast<int>(x), row = static_cast<int>(y);
    const Ref<IAnnot> annot = control.GetAnnotationAt(column, row);
    ASSERT_NE(annot, nullptr);
    EXPECT_EQ(annot->GetType(), AnnotType::e_Square);
    // On the turned page, down the screen means along x. 60 units at zoom 1.25 are 48 page units,
    // so this looks at x 232, well past the edge at 220 and beyond the tolerance of 1.
    EXPECT_EQ(control.GetAnnotationAtWithTolerance(column, row + 60, 1, 1), nullptr);

    const auto a = Common::DoubleRef::New(x), b = Common::DoubleRef::New(y);
    const auto expect_point = [&](double expected_x, double expected_y) {
      EXPECT_NEAR(a->GetValue(), expected_x, 1e-6);
      EXPECT_NEAR(b->GetValue(), expected_y, 1e-6);
    };
    // The same two boxes go through all conversions, each one working on the result of the last,
    // so an error in any step shows at the end.
    control.ConvertScreenToPage(a, b, 2);
    expect_point(184, 120);
    control.ConvertPageToCanvas(a, b, 2);
    control.ConvertCanvasToScreen(a, b);
    expect_point(x, y);
    control.ConvertScreenToCanvas(a, b);
    // There is no such page.
    control.ConvertCanvasToPage(a, b, 0);
    expect_point(184, 120);
    // The matrix leads to pixels, not view units, hence the factor of 1.5.
    control.GetDeviceTransform(2)->Mult(a, b);
    EXPECT_NEAR(a->GetValue(), x * 1.5, 0.01);
    EXPECT_NEAR(b->GetValue(), y * 1.5, 0.01);

    // The address starts at x 60 on the baseline at 300, so 90 by 303 lies within it. Links are
    // found in the background, which is why the question is repeated until there is an answer.
    const auto [link_x, link_y] = ToScreen(control, 90, 303, 2);
    Ref<PDFViewCtrlLinkInfo> link;
    ASSERT_TRUE(shown.host->RunUntil([&] {
      link = control.GetLinkAt(static_cast<int>(link_x), static_cast<int>(link_y));
      return link != nullptr;
    }));
    EXPECT_EQ(link->GetURL(), "www.example.com/2");
    // 17 characters of 6 units, on a page that is turned.
    EXPECT_NEAR(link->GetRect()->Height(), 17 * 6 * control.GetZoom(), 6);
    EXPECT_TRUE(link->GetRect()->Contains(link_x, link_y));
    EXPECT_EQ(control.GetLinkAt(column, row), nullptr);

    const Ref<Xaml::Canvas> overlay = control.GetOverlayCanvas();
    const auto mark = Xaml::Rectangle::New();
    mark->SetWidth(20);
    mark->SetHeight(20);
    mark->SetFill(Xaml::SolidColorBrush::New({255, 0, 0, 255}));
    overlay->Append(mark);
    a->SetValue(184);
    b->SetValue(120);
    control.ConvertPageToScreen(a, b, 2);
    // The place of the root's corner in the control's coordinates. Subtracting it turns the
    // control's point into one of the root, which the overlay can then convert to its own.
    const Xaml::Point origin = control.GetPointFromRoot({0, 0});
    const Xaml::Point place = overlay->GetPointFromRoot({a->GetValue() - origin.x, b->GetValue() - origin.y});
    mark->SetCanvasLeft(place.x);
    mark->SetCanvasTop(place.y);
    shown.host->Advance(milliseconds(20));
    const auto get_color = [&](double distance) {
      return shown.GetPicture().At(static_cast<int>((a->GetValue() + distance) * 1.5),
                                   static_cast<int>((b->GetValue() + distance) * 1.5));
    };
    // The mark's corner must lie on the point: 2 units inwards is blue and 2 units outwards is
    // not.
    EXPECT_EQ(get_color(2), (flx::PDF::RGB{0, 0, 255}));
    EXPECT_NE(get_color(-2), (flx::PDF::RGB{0, 0, 255}));
  }
}

TEST_F(ViewMethods, BelongToOneThread) {
  const ShownControl shown(MakeRichDoc());
  PDFViewCtrl& control = *shown.control;
  ASSERT_TRUE(shown.Rest());
  // Calls that change or read the view are refused on a foreign thread. Asking for a refresh and
  // locking for reading work from there.
  std::thread([&] {
    EXPECT_EQ(GetFailure([&] { control.SetZoom(2); }), RPC_E_WRONG_THREAD);
    EXPECT_EQ(GetFailure([&] { control.GetDoc(); }), RPC_E_WRONG_THREAD);
    EXPECT_EQ(GetFailure([&] { control.Close(); }), RPC_E_WRONG_THREAD);
    control.RefreshView();
    EXPECT_TRUE(control.LockDocRead());
    control.UnlockDocRead();
  }).join();
  // The refused Close has left the control working.
  EXPECT_TRUE(control.SetZoom(2));
}

TEST_F(ViewMethods, SelectAndSearch) {
  const ShownControl shown(MakeRichDoc(12), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  EXPECT_FALSE(control.HasSelection());
  EXPECT_LT(control.GetSelection()->GetPageNum(), 1);
  control.CopySelectionToClipboard();
  EXPECT_EQ(shown.host->GetClipboardText(), "");

  // "words", from the middle of its first letter to that of its last.
  const auto [x1, y1] = ToScreen(control, 60 + 6 * 5.5, 315, 1);
  const auto [x2, y2] = ToScreen(control, 60 + 6 * 9.5, 315, 1);
  EXPECT_TRUE(control.SelectTextRange(x1, y1, x2, y2, true, true));
  EXPECT_EQ(control.GetSelection()->GetAsUnicode(), "words");
  // One quad of four points with two numbers each, as the word stands in one line.
  EXPECT_EQ(control.GetSelection()->GetQuadArraySize(), 8);
  EXPECT_EQ(control.GetSelection()->GetQuads().size(), 8u);
  control.SetSelectionMode(PDFViewCtrl::e_select_rect);
  // On the turned page both points have the same place across the screen, so the 3 units on either
  // side give the rectangle a width.
  EXPECT_TRUE(control.SelectByRect(x1 - 3, y1, x2 + 3, y2));
  EXPECT_EQ(control.GetSelection()->GetAsUnicode(), "words");
  // From above the first line to below the second, across the whole text. The copy keeps the line
  // break.
  const auto [left, top] = ToScreen(control, 55, 325, 1);
  const auto [right, bottom] = ToScreen(control, 245, 295, 1);
  EXPECT_TRUE(control.SelectByRect(left, top, right, bottom));
  control.CopySelectionToClipboard();
  EXPECT_EQ(shown.host->GetClipboardText(), "Some words of page 1\nwww.example.com/1 and more");
  // Starts at the blank before the "2" (character 18) on page 2 and ends at the last letter of
  // "Some" (character 3) on page 3.
  EXPECT_TRUE(control.SelectByPages(60 + 6 * 18.5, 315, 2, 60 + 6 * 3.5, 315, 3));
  EXPECT_EQ(control.GetFirstSelectedPage(), 2);
  EXPECT_EQ(control.GetLastSelectedPage(), 3);
  EXPECT_TRUE(control.HasSelectionOnPage(3));
  control.CopySelectionToClipboard();
  EXPECT_EQ(shown.host->GetClipboardText(), "2 www.example.com/2 and more\nSome");
  control.ClearSelection();
  EXPECT_FALSE(control.HasSelection());

  // Matching case is off, so capitals in the pattern find "page 9".
  const auto search = control.FindTextAsync("PAGE 9", false, false, false, false);
  // Only one search runs at a time, and a second one gets null instead of waiting.
  EXPECT_EQ(control.FindTextAsync("page", false, false, false, false), nullptr);
  EXPECT_EQ(search->Get()->GetPageNum(), 9);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetCurrentPage(), 9);
  EXPECT_EQ(control.GetSelection()->GetAsUnicode(), "page 9");
  EXPECT_EQ(control.GetFindTextProgress(), 100);
  // Kept across a search that finds nothing and a move to page 1, to show that a selection can
  // lead back to its place later.
  const auto selection = control.GetSelection();
  EXPECT_LT(control.FindTextAsync("nowhere", false, false, false, false)->Get()->GetPageNum(), 1);
  EXPECT_TRUE(shown.Rest());
  control.SetCurrentPage(1);
  EXPECT_TRUE(control.SelectBySelection(selection));
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetCurrentPage(), 9);

  const auto highlights = Highlights::New();
  const auto text_search = TextSearch::New();
  // Only page 11 has these words in a document of 12 pages. Run fills the highlights, and the
  // control needs nothing else to select them.
  text_search->Begin(control.GetDoc(), "page 11", TextSearchModes::MatchHighlights, 0, 0);
  text_search->Run(Common::Int32Ref::New(), Common::StringRef::New(), Common::StringRef::New(), highlights);
  EXPECT_TRUE(control.SelectByHighlights(highlights));
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetFirstSelectedPage(), 11);
  EXPECT_EQ(control.GetCurrentPage(), 11);
  control.SuspendRendering();
  EXPECT_EQ(control.FindTextAsync("page", false, false, false, false), nullptr);
}

TEST_F(ViewMethods, BoundTheZoom) {
  const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  control.SetZoom(1);
  // A change of half a percent is too small to count, and the result says that nothing happened. A
  // value that is no number is refused the same way.
  EXPECT_FALSE(control.SetZoom(1.005));
  EXPECT_FALSE(control.SetZoom(std::nan("")));
  // Asking for too much still succeeds, but ends at the limit: 4 at the top and 0.35 at the bottom
  // unless the app sets others.
  EXPECT_TRUE(control.SetZoom(10));
  EXPECT_NEAR(control.GetZoom(), 4, 1e-6);
  EXPECT_TRUE(control.SetZoom(0.1));
  EXPECT_NEAR(control.GetZoom(), 0.35, 1e-6);
  // The lower one wins.
  control.SetZoomLimits(PDFViewCtrl::e_limit_absolute, 3, 2);
  EXPECT_TRUE(control.SetZoom(1));
  EXPECT_NEAR(control.GetZoom(), 3, 1e-6);
  // No number means no limit, so 0.2 is reached although it lies below the usual 0.35.
  control.SetZoomLimits(PDFViewCtrl::e_limit_absolute, std::nan(""), std::nan(""));
  EXPECT_TRUE(control.SetZoom(0.2));
  EXPECT_NEAR(control.GetZoom(), 0.2, 1e-6);

  int scale_count = 0;
  control.OnScale.Add([&] { ++scale_count; });
  // A square of 10 units in a view 220 units high allows a zoom of up to 22, and there is no limit
  // yet to stop it.
  EXPECT_TRUE(control.ZoomToPageRect(2, Rect::New(100, 100, 110, 110)));
  EXPECT_GT(control.GetZoom(), 10);
  control.SetZoomLimits(PDFViewCtrl::e_limit_absolute, 0.35, 4);
  EXPECT_TRUE(control.ZoomToPageRect(2, Rect::New(100, 100, 110, 110)));
  EXPECT_NEAR(control.GetZoom(), 4, 1e-6);
  // One event for each of the two zooms that succeeded. Setting the limits between them raised
  // none.
  EXPECT_EQ(scale_count, 2);
  EXPECT_FALSE(control.ZoomToPageRect(4, Rect::New(100, 100, 110, 110)));
  EXPECT_FALSE(control.ZoomToPageRect(2, Rect::New(100, std::nan(""), 110, 110)));
  EXPECT_FALSE(control.ZoomToBlockAt(1, 1));

  // As multiples of the zoom that fits a page.
  control.SetPageViewMode(PDFViewCtrl::e_fit_page);
  // Has to be read before SetZoom, which leaves the fitted zoom.
  const double fitted_zoom = control.GetZoom();
  control.SetZoomLimits(PDFViewCtrl::e_limit_relative, 1, 1.5);
  EXPECT_TRUE(control.SetZoom(9));
  EXPECT_NEAR(control.GetZoom(), 1.5 * fitted_zoom, 1e-6);

  // These switches stop the user's input. The wheel below must not move the view, even after its
  // motion would have ended.
  control.SetZoomEnabled(false);
  control.SetScrollEnabled(false);
  EXPECT_FALSE(control.IsZoomEnabled() || control.IsScrollEnabled());
  const double position = control.GetVScrollPosition();
  shown.host->GetRoot()->SendWheel({100, 100, 0, 1, {}});
  shown.host->Advance(milliseconds(300));
  EXPECT_EQ(control.GetVScrollPosition(), position);
  control.SetZoomEnabled(true);
  control.SetScrollEnabled(true);
  EXPECT_TRUE(control.IsZoomEnabled() && control.IsScrollEnabled());
}

TEST_F(ViewMethods, TellOfActionsThumbnailsAndScrolling) {
  const ShownControl shown(MakeRichDoc(12), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  ASSERT_TRUE(shown.Rest());
  int change_count = 0, action_count = 0;
  // The handler reads this by reference, so one handler plays both parts: first it claims the
  // action, then it leaves it to the control.
  bool is_handled = true;
  std::map<int, std::size_t> thumbnails;
  control.OnViewChanged.Add([&](const auto&, const auto&) { ++change_count; });
  control.OnThumbnailGenerated.Add([&](int page, const auto& pixels, int width, int height) {
    thumbnails[page] = pixels.size();
    EXPECT_EQ(pixels.size(), 4u * width * height);
  });
  control.OnAction.Add([&](const Ref<PDFViewCtrl>& sender, const Ref<ActionEventArgs>& args) {
    ++action_count;
    EXPECT_EQ(sender, shown.control);
    EXPECT_EQ(args->GetAction()->GetType(), ActionType::e_GoTo);
    args->SetHandled(is_handled);
  });
  control.LockDoc(true);
  // Asks for a zoom of 9 to meet the limit of 4 further down.
  const auto action = Action::CreateGoto(Destination::CreateXYZ(control.GetDoc()->GetPage(8), 60, 320, 9));
  control.UnlockDoc();
  control.ExecuteAction(action);
  // The handler has claimed the action, so the control stays on page 1.
  EXPECT_EQ(control.GetCurrentPage(), 1);
  is_handled = false;
  control.ExecuteAction(action);
  EXPECT_EQ(action_count, 2);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetCurrentPage(), 8);
  // The limit holds for actions too.
  EXPECT_NEAR(control.GetZoom(), 4, 1e-6);
  EXPECT_GT(change_count, 0);

  // The answers come through the event while the host runs. The map is keyed by page, so two
  // answers for one page would not end the wait.
  control.GetThumbAsync(3);
  control.GetThumbAsync(5);
  EXPECT_TRUE(shown.host->RunUntil([&] { return thumbnails.size() == 2; }));
  EXPECT_EQ(GetFailure([&] { control.ExecuteAction(nullptr); }), E_POINTER);
}

// A label that is fitted to the view is magnified more than users may.
TEST_F(ViewMethods, LinksLeaveAFittedZoomAlone) {
  for (const int mode : {PDFViewCtrl::e_single_page, PDFViewCtrl::e_single_continuous}) {
    const ShownControl shown(
        ShownControl::MakeDoc(3, [](int) { return std::string("/MediaBox [0 0 40 30]"); }), 450, 330);
    PDFViewCtrl& control = *shown.control;
    control.SetPagePresentationMode(mode);
    EXPECT_TRUE(shown.Rest());
    const double zoom = control.GetZoom();
    // A page of 40 by 30 in 450 by 330 fits at a zoom of about 11, far above the 4 that users may
    // reach.
    EXPECT_GT(zoom, 5);
    for (const bool names_no_zoom : {true, false}) {
      control.LockDoc(true);
      // Goes from page 1 to 2 to 3 and around, so the target always differs from the current page.
      const int page = control.GetCurrentPage() % 3 + 1;
      const Ref<Page> target = control.GetDoc()->GetPage(page);
      // In a destination a zoom of 0 means keeping the current one, while the other kind asks for
      // a fitted page. Neither may pull the zoom down to 4.
      const auto action = Action::CreateGoto(names_no_zoom ? Destination::CreateXYZ(target, 0, 0, 0)
                                                           : Destination::CreateFit(target));
      control.UnlockDoc();
      control.ExecuteAction(action);
      EXPECT_EQ(control.GetCurrentPage(), page);
      EXPECT_EQ(control.GetZoom(), zoom);
    }
  }
}

TEST_F(ViewMethods, ShowPreviewsUntilPagesAreDrawn) {
  const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  // Asks for the place each time, since a turn of the view moves the green square.
  const auto is_green = [&] {
    const auto [x, y] = ToScreen(control, 120, 120, 1);
    return shown.GetPicture().At(static_cast<int>(x * 1.5), static_cast<int>(y * 1.5)) ==
           flx::PDF::RGB{0, 255, 0};
  };
  for (int turns = 0; turns < 4; ++turns) {
    // Hides the finely drawn tiles, so that green can come only from what lies beneath them. The
    // current content is asked for in each turn, as a rotation may replace it.
    shown.GetImpl().GetTree().GetCurrent().tiles->SetOpacity(0);
    shown.host->Advance(milliseconds(20));
    EXPECT_TRUE(shown.host->RunUntil(is_green)) << turns;
    control.RotateClockwise();
  }
}

TEST_F(ViewMethods, OpenAddressesAsTheServerWants) {
  flx::PDF::PDFDoc source(flx::PDF::MakeNumberedFile(5).Bytes());
  const std::string file = flx::PDF::SaveToString(source, 0);
  // Atomic, because the server answers on a thread of its own while the test reads the count.
  std::atomic<int> good_requests = 0;
  const flx::NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    // Expects the accent to arrive as it was written, and the second value for a header to replace
    // the first.
    if (request.path == "/caf\u00e9.pdf" && request.get_header_value("X-Key") == "two") ++good_requests;
    flx::PDF::ServeBytes(file, response);
  });
  const auto options = HTTPRequestOptions::New();
  options->AddHeader("X-Key", "one");
  options->AddHeader("X-Key", "two");
  // To its end, and closed at any moment.
  for (const int frames : {-1, 0, 1, 2, 3, 5, 8}) {
    const ShownControl shown(nullptr, 450, 330, 1.5);
    bool is_over = false;
    shown.control->OnDownload.Add([&](int notice, int, int, const String& message) {
      // A text here would report a failure. Closing in the middle must not produce one either.
      EXPECT_EQ(message, "");
      is_over |= notice == PDFViewCtrl::e_download_finished;
    });
    shown.control->OpenURLAsync(server.GetURL("/caf\u00e9.pdf"), {}, {}, options)->Get();
    if (frames < 0) {
      EXPECT_TRUE(shown.host->RunUntil([&] { return is_over; }));
      EXPECT_TRUE(shown.LooksFresh());
      EXPECT_GT(good_requests, 0);
    } else {
      for (int i = 0; i < frames; ++i) shown.host->Advance(milliseconds(1));
      shown.control->Close();
    }
  }
}

TEST_F(ViewMethods, FollowNewPages) {
  for (const int mode : s_modes) {
    const ShownControl shown(MakeRichDoc(2), 450, 330, 1.5);
    PDFViewCtrl& control = *shown.control;
    control.SetPagePresentationMode(mode);
    ASSERT_TRUE(shown.Rest());
    control.LockDoc(true);
    // 2 pages and 5 new ones make the 7 expected below. The view learns of them from
    // UpdatePageLayout, not from the lock or its release.
    for (int i = 0; i < 5; ++i) control.GetDoc()->PagePushBack(control.GetDoc()->PageCreate());
    control.UnlockDoc();
    control.UpdatePageLayout();
    EXPECT_TRUE(shown.Rest());
    EXPECT_TRUE(control.GotoLastPage());
    EXPECT_TRUE(shown.LooksFresh());
    EXPECT_EQ(control.GetCurrentPage(), 7);
    // Already there, so nothing changes and the result is false.
    EXPECT_FALSE(control.GotoLastPage());
  }
}

TEST_F(ViewMethods, DetachAndAttach) {
  const ShownControl shown(MakeRichDoc(12), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  // Rotation, zoom, page and a place 30 units further on are all things that have to survive the
  // time without a document.
  control.RotateClockwise();
  control.SetZoom(1.3);
  control.SetCurrentPage(7);
  control.SetVScrollPosition(control.GetVScrollPosition() + 30);
  ASSERT_TRUE(shown.LooksFresh());
  const Picture picture = shown.GetPicture();
  const double position = control.GetVScrollPosition();
  const Ref<PDFDoc> doc = control.GetDoc();
  control.DetachDocument();
  // A second call finds no document and must change nothing.
  control.DetachDocument();
  EXPECT_EQ(control.GetDoc(), nullptr);
  shown.host->Advance(milliseconds(100));
  // The old picture stays, but the view takes no input while it has no document to answer from.
  EXPECT_TRUE(LookAlike(shown.GetPicture(), picture));
  EXPECT_FALSE(control.GetIsHitTestVisible());
  // The refusal leaves the control detached, so the real document can still come back.
  EXPECT_EQ(GetFailure([&] { control.ReattachDocument(nullptr); }), E_POINTER);
  control.ReattachDocument(doc);
  EXPECT_TRUE(control.GetIsHitTestVisible());
  EXPECT_EQ(control.GetVScrollPosition(), position);
  EXPECT_TRUE(shown.Rest());
  EXPECT_TRUE(LookAlike(shown.GetPicture(), picture));
}

// Runs the calls on a thread of its own, while the UI thread goes on.
void RunBeside(const ShownControl& shown, const std::function<void()>& calls) {
  const Ref<IAsyncAction> action = RunAsync(calls);
  // The host has to keep running, or a call that waits for the UI thread would never return. Get
  // follows only when the action is over, so the calls may use the caller's variables by
  // reference.
  EXPECT_TRUE(shown.host->RunUntil([&] { return action->GetStatus() != AsyncStatus::e_started; }));
  action->Get();
}

TEST_F(ViewMethods, LockTheDocumentForThreads) {
  const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  // Read locks are counted: two locks need two unlocks.
  control.LockDocRead();
  control.LockDocRead();
  // Waiting for the write lock here would mean waiting for the thread's own read locks, so the
  // call fails instead.
  EXPECT_NE(GetFailure([&] { control.LockDoc(false); }), S_OK);
  RunBeside(shown, [&] {
    EXPECT_TRUE(control.TryLockDocRead());
    control.UnlockDocRead();
    // Another thread may read along but not write. A negative time must not turn into waiting
    // without end.
    EXPECT_FALSE(control.TryLockDoc(-5));
  });
  control.UnlockDocRead();
  control.UnlockDocRead();
  // An unlock without a lock fails and leaves the counts as they are.
  EXPECT_NE(GetFailure([&] { control.UnlockDocRead(); }), S_OK);
  EXPECT_NE(GetFailure([&] { control.UnlockDoc(); }), S_OK);

  // A lock goes back to its document, wherever that is by then.
  const Ref<PDFDoc> doc = control.GetDoc();
  control.LockDoc(true);
  EXPECT_TRUE(control.TryLockDocRead());
  control.UnlockDocRead();
  control.DetachDocument();
  EXPECT_FALSE(control.TryLockDoc());
  // There is no document now, so this takes no lock. The UnlockDoc after it must still find the
  // write lock that was taken before the document left.
  control.LockDocRead();
  control.UnlockDoc();
  RunBeside(shown, [&] {
    // Succeeds only if that write lock really went back.
    EXPECT_TRUE(doc->TryLock(0));
    doc->Unlock();
  });

  // While it draws.
  control.ReattachDocument(doc);
  // Each round starts a full pass and then asks for the write lock from another thread, so drawing
  // has to give way while the UI thread keeps running.
  for (int i = 0; i < 20; ++i) {
    control.Update(true);
    RunBeside(shown, [&] {
      control.LockDoc(true);
      doc->GetPage(1)->SetRotation(static_cast<PageRotate>(i % 4));
      control.UnlockDoc();
    });
  }
  // The last round leaves page 1 turned by 270 degrees, which needs a new layout.
  control.UpdatePageLayout();
  EXPECT_TRUE(shown.LooksFresh());
}

TEST_F(ViewMethodsHostile, EndWhileTheyWork) {
  const std::function<void(PDFViewCtrl&)> ends[] = {
      [](PDFViewCtrl& control) { control.Close(); },
      [](PDFViewCtrl& control) { control.ReleaseViewEngine(); },
      [](PDFViewCtrl& control) { control.CloseDoc(); },
      [](PDFViewCtrl& control) { control.GetDoc()->Close(); },
      [](PDFViewCtrl& control) { control.SetDoc(MakeRichDoc(1)); },
      [](PDFViewCtrl& control) { control.CancelFindText(); },
  };
  for (const auto& end : ends) {
    const ShownControl shown(MakeRichDoc(300), 450, 330, 1.5);
    PDFViewCtrl& control = *shown.control;
    // 300 pages keep the search busy, and a thumbnail and a read lock are pending too when the end
    // comes.
    const auto search = control.FindTextAsync("nowhere", false, false, false, false);
    control.GetThumbAsync(200);
    control.LockDocRead();
    end(control);
    // The lock was taken on the old document, which the control may have lost by now.
    control.UnlockDocRead();
    // Whether it was cancelled or ran to its end, the search must answer, and with no page.
    EXPECT_LT(search->Get()->GetPageNum(), 1);
    shown.host->Advance(milliseconds(50));
  }
  for (const auto& end : ends) {
    const ShownControl shown(MakeRichDoc(3), 450, 330, 1.5);
    PDFViewCtrl& control = *shown.control;
    // Ends the control inside its own event, so ExecuteAction comes back to a view that may be
    // closed or hold another document.
    control.OnAction.Add([&](const auto&, const auto&) { end(control); });
    // A destination is a new object of the document, which is being drawn.
    control.LockDoc(true);
    const auto action = Action::CreateGoto(Destination::CreateFit(control.GetDoc()->GetPage(2)));
    control.UnlockDoc();
    const HResult result = GetFailure([&] { control.ExecuteAction(action); });
    // Either it went through or it reports a closed object. No other failure may get out.
    EXPECT_TRUE(result == S_OK || result == RO_E_CLOSED);
    shown.host->Advance(milliseconds(50));
  }
}

TEST_F(ViewMethodsHostile, MeetAPageThatHasGone) {
  const ShownControl shown(MakeRichDoc(), 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  control.SetCurrentPage(3);
  EXPECT_TRUE(shown.Rest());
  // Leaves a selection on page 3, which has to go along with the page.
  const auto search = control.FindTextAsync("page 3", false, false, false, false);
  EXPECT_EQ(search->Get()->GetPageNum(), 3);
  control.LockDoc(true);
  const Ref<PDFDoc> doc = control.GetDoc();
  doc->PageRemove(doc->GetPageIterator(3));
  control.UnlockDoc();
  // It is on the screen until the app has the pages laid out anew.
  const auto [x, y] = ToScreen(control, 120, 250, 3);
  EXPECT_EQ(control.GetAnnotationAt(x, y), nullptr);
  EXPECT_EQ(control.GetLinkAt(x, y), nullptr);
  EXPECT_FALSE(control.ZoomToBlockAt(x, y));
  EXPECT_TRUE(shown.Rest());
  EXPECT_FALSE(control.HasSelection());
}

TEST_F(ViewMethodsHostile, FailOrDoNothingWithoutADocument) {
  const ShownControl shown(nullptr, 450, 330, 1.5);
  PDFViewCtrl& control = *shown.control;
  const auto x = Common::DoubleRef::New(5.0), y = Common::DoubleRef::New(6.0);
  for (const int mode : s_modes) {
    control.SetPagePresentationMode(mode);
    // The chain stops at the first true, so it passes only if all eight calls ran and refused.
    EXPECT_FALSE(control.SetZoom(2) || control.SetZoomAtPoint(1 << 30, -5, 2) ||
                 control.ZoomToBlockAt(5, 5) || control.ZoomToPageRect(1, Rect::New(0, 0, 1, 1)) ||
                 control.GotoFirstPage() || control.GotoLastPage() || control.GotoNextPage() ||
                 control.GotoPreviousPage());
    EXPECT_NE(GetFailure([&] { control.GetVisiblePages(); }), S_OK);
    EXPECT_EQ(control.GetPageAtScreenPoint(5, 5), -1);
    control.ConvertScreenToPage(x, y, 1);
    control.ConvertPageToScreen(x, y, 1);
    control.ConvertCanvasToPage(x, y, 1);
    // The results mean nothing without pages, but they must stay finite numbers.
    EXPECT_TRUE(std::isfinite(x->GetValue()) && std::isfinite(y->GetValue()));
    control.GetDeviceTransform();
    EXPECT_EQ(control.GetAnnotationAt(5, 5), nullptr);
    EXPECT_EQ(control.GetLinkAt(5, 5), nullptr);
    EXPECT_EQ(control.GetOCGContext(), nullptr);
    EXPECT_EQ(control.FindTextAsync("a", false, false, false, false), nullptr);
    control.GetOverlayCanvas();
    control.SelectAll();
    control.UpdatePageLayout();
    control.Update(true);
    control.UpdateRect(Rect::New(0, 0, 1, 1));
    control.RotateClockwise();
    control.SetVScrollPosition(std::nan(""));
    // Two of these large spacings added together no longer fit an int.
    control.SetPageSpacing(1 << 30, -(1 << 30), 1 << 30, -5);
    control.GetThumbAsync(1);
    control.SuspendRendering();
    control.ResumeRendering();
    control.SetRenderRefreshInterval(milliseconds(0));
    control.SetRenderRefreshEnabled(true);
    // Without a document there is nothing to lock. The calls return false, so no unlock is due.
    EXPECT_FALSE(control.TryLockDoc() || control.TryLockDocRead() || control.LockDoc(true) ||
                 control.LockDoc(false) || control.LockDocRead());
    shown.host->Advance(milliseconds(50));
  }
  // The odd values set above must not keep a real document from coming to rest.
  control.SetDoc(MakeRichDoc());
  EXPECT_TRUE(shown.Rest());
  control.ReleaseViewEngine();
  // Releasing the engine closes the control for good. Asking for the progress and cancelling
  // thumbnails still work and do nothing.
  EXPECT_EQ(GetFailure([&] { control.SetZoom(2); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { control.LockDoc(true); }), RO_E_CLOSED);
  EXPECT_EQ(control.GetFindTextProgress(), 0);
  control.CancelAllThumbRequests();
}

}  // namespace

}  // namespace folivex::PDF
