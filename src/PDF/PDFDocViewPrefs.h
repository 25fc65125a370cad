#pragma once
#include <cstdint>

#include "PDF/Pages/Page.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class Destination;

// How a viewer should show a document: a handle on the catalog, which owns nothing. Reading creates nothing.
class PDFDocViewPrefs {
public:
  enum PageMode : std::uint32_t {
    e_UseNone,
    e_UseThumbs,
    e_UseBookmarks,
    e_FullScreen,
    e_UseOC,
    e_UseAttachments
  };
  enum PageLayout : std::uint32_t {
    e_Default,
    e_SinglePage,
    e_OneColumn,
    e_TwoColumnLeft,
    e_TwoColumnRight,
    e_TwoPageLeft,
    e_TwoPageRight
  };
  enum ViewerPref : std::uint32_t {
    e_HideToolbar,
    e_HideMenubar,
    e_HideWindowUI,
    e_FitWindow,
    e_CenterWindow,
    e_DisplayDocTitle
  };

  explicit PDFDocViewPrefs(SDF::Obj* catalog) : mp_catalog(catalog) {}

  // Where the document opens. Does nothing for a destination that isn't valid.
  void SetInitialPage(const Destination& dest);
  PageMode GetPageMode() const;
  void SetPageMode(PageMode mode);
  PageLayout GetLayoutMode() const;
  void SetLayoutMode(PageLayout layout);
  // False when it isn't given.
  bool GetPref(ViewerPref pref) const;
  void SetPref(ViewerPref pref, bool value);
  // True for right to left.
  bool GetDirection() const;
  void SetDirection(bool right_to_left);
  // The box of each page that is shown or printed, or that its contents are clipped to. The crop box when it
  // isn't given.
  Page::Box GetViewArea() const;
  void SetViewArea(Page::Box box);
  Page::Box GetViewClip() const;
  void SetViewClip(Page::Box box);
  Page::Box GetPrintArea() const;
  void SetPrintArea(Page::Box box);
  Page::Box GetPrintClip() const;
  void SetPrintClip(Page::Box box);

  // Null when there is none.
  SDF::Obj* FindPref(const SDF::Name& key) const;
  // Null only without a catalog.
  SDF::Obj* FindOrCreatePref(const SDF::Name& key, SDF::Obj::Type type);

private:
  Page::Box GetBox(const SDF::Name& key) const;
  void SetBox(const SDF::Name& key, Page::Box box);

  SDF::Obj* mp_catalog;
};

}  // namespace flx::PDF
