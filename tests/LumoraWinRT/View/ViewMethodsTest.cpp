// What apps ask of a control through its public header.
#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/View/ShownControl.h"

namespace folivex::PDF {

namespace {

using std::chrono::milliseconds;

struct ViewMethods : LibraryTest {};
using ViewMethodsHostile = ViewMethods;

constexpr int s_modes[] = {PDFViewCtrl::e_single_continuous};

TEST_F(ViewMethods, LeaveAFreshPicture) {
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
         control.Update(true);
         control.CancelRendering();
         control.RefreshView();
         return true;
       }},
      {"a pause",
       [](PDFViewCtrl& control) {
         control.SuspendRendering();
         control.SetCurrentPage(6);
         control.ResumeRendering();
         return true;
       }},
      {"a lock",
       [](PDFViewCtrl& control) {
         control.LockDoc(true);
         control.UnlockDoc();
         return true;
       }},
      {"a document that was away",
       [](PDFViewCtrl& control) {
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
      shown.control->SetCurrentPage(4);
      ASSERT_TRUE(shown.Rest());
      EXPECT_TRUE(call(*shown.control));
      EXPECT_TRUE(shown.LooksFresh());
    }
  }
}

}  // namespace

}  // namespace folivex::PDF
