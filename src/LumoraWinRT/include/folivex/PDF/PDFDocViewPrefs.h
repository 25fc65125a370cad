#pragma once
#include <folivex/PDF/Page.h>

namespace folivex::PDF {
class Destination;

enum class PageMode { e_UseNone, e_UseThumbs, e_UseBookmarks, e_FullScreen, e_UseOC, e_UseAttachments };
enum class PageLayout {
  e_Default,
  e_SinglePage,
  e_OneColumn,
  e_TwoColumnLeft,
  e_TwoColumnRight,
  e_TwoPageLeft,
  e_TwoPageRight
};
enum class ViewerPref {
  e_HideToolbar,
  e_HideMenubar,
  e_HideWindowUI,
  e_FitWindow,
  e_CenterWindow,
  e_DisplayDocTitle
};

// How a viewer should show a document.
class PDFDocViewPrefs : public virtual IClosable {
public:
  // Where the document opens. Does nothing for a destination that isn't valid.
  virtual void SetInitialPage(const Ref<Destination>& dest) = 0;
  // The panel that is open at first.
  virtual PageMode GetPageMode() = 0;
  virtual void SetPageMode(PageMode mode) = 0;
  virtual PageLayout GetLayoutMode() = 0;
  virtual void SetLayoutMode(PageLayout layout) = 0;
  // False when it isn't given.
  virtual bool GetPref(ViewerPref pref) = 0;
  virtual void SetPref(ViewerPref pref, bool value) = 0;
  // True for left to right.
  virtual bool GetDirection() = 0;
  virtual void SetDirection(bool left_to_right) = 0;
  // The box of each page that is shown or printed, or that its contents are clipped to. The crop box when it
  // isn't given.
  virtual PageBox GetViewArea() = 0;
  virtual void SetViewArea(PageBox box) = 0;
  virtual PageBox GetViewClip() = 0;
  virtual void SetViewClip(PageBox box) = 0;
  virtual PageBox GetPrintArea() = 0;
  virtual void SetPrintArea(PageBox box) = 0;
  virtual PageBox GetPrintClip() = 0;
  virtual void SetPrintClip(PageBox box) = 0;
  // The dictionary of those from GetPref on, or null.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

}  // namespace folivex::PDF
