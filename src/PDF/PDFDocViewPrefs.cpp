/*
 * Translates between the viewer settings in a document's catalog and the enums of PDFDocViewPrefs.
 * Page mode, layout and the opening action are keys of the catalog itself; the other settings sit
 * in its ViewerPreferences dictionary and are reached through FindPref and FindOrCreatePref. Names
 * become enum values by their place in the tables below, so tables and enums must keep the same
 * order. A missing or unknown value reads as a default, while the setters need a catalog that
 * isn't null.
 */
#include "PDF/PDFDocViewPrefs.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Indexed by PageMode. The names needn't match the enum's: e_UseBookmarks is 2 and stands for
// "UseOutlines".
constexpr const char* s_page_modes[] = {"UseNone",    "UseThumbs", "UseOutlines",
                                        "FullScreen", "UseOC",     "UseAttachments"};
// Indexed by PageLayout. The first place belongs to e_Default, which SetLayoutMode doesn't write:
// it erases the key instead.
constexpr const char* s_page_layouts[] = {
    "", "SinglePage", "OneColumn", "TwoColumnLeft", "TwoColumnRight", "TwoPageLeft", "TwoPageRight"};
// Indexed by ViewerPref.
constexpr const char* s_prefs[] = {"HideToolbar", "HideMenubar",  "HideWindowUI",
                                   "FitWindow",   "CenterWindow", "DisplayDocTitle"};

// The place of a name among others; 0 when it isn't there.
template <std::size_t size>
std::uint32_t FindName(const char* const (&names)[size], const Obj* name) {
  // 0 is also the place of e_UseNone and e_Default, so a missing or unknown name reads as the
  // default. "TwoColumnLeft" is found at 3, which is e_TwoColumnLeft.
  if (!name || !name->IsName()) return 0;
  const auto found = std::find(std::begin(names), std::end(names), std::string_view(name->GetName()));
  return found == std::end(names) ? 0 : static_cast<std::uint32_t>(found - std::begin(names));
}

const char* GetPrefName(PDFDocViewPrefs::ViewerPref pref) {
  return pref < std::size(s_prefs) ? s_prefs[pref] : "";
}

// The values are placeholders that the setters here overwrite at once. A stream gives null.
std::unique_ptr<Obj> MakeObj(Obj::Type type) {
  switch (type) {
    case Obj::e_null:
      return std::make_unique<SDF::Null>();
    case Obj::e_bool:
      return std::make_unique<SDF::Bool>(true);
    case Obj::e_number:
      return std::make_unique<SDF::Number>(0);
    case Obj::e_name:
      return std::make_unique<SDF::Name>("");
    case Obj::e_string:
      return std::make_unique<SDF::Str>("");
    case Obj::e_dict:
      return std::make_unique<SDF::Dict>();
    case Obj::e_array:
      return std::make_unique<SDF::Array>();
    case Obj::e_stream:
      break;
  }
  return nullptr;
}

}  // namespace

Obj* PDFDocViewPrefs::FindPref(const SDF::Name& key) const {
  const Obj* const prefs = mp_catalog ? mp_catalog->FindObj(SDF::e_ViewerPreferences) : nullptr;
  return prefs && prefs->IsDict() ? prefs->FindObj(key) : nullptr;
}

Obj* PDFDocViewPrefs::FindOrCreatePref(const SDF::Name& key, Obj::Type type) {
  if (!mp_catalog) return nullptr;
  Obj* const known = FindPref(key);
  // A value is reused if it has the right type and isn't a reference. Writing through a reference
  // would also change whatever else refers to that object.
  if (known && known->GetType() == type && !SDF::GetReference(known)) return known;
  std::unique_ptr<Obj> pref = MakeObj(type);
  // Checked before the catalog is touched, so a type that can't be made leaves no empty dictionary
  // behind.
  if (!pref) return nullptr;
  Obj* prefs = mp_catalog->FindObj(SDF::e_ViewerPreferences);
  if (!prefs || !prefs->IsDict()) prefs = mp_catalog->PutDict(SDF::e_ViewerPreferences);
  // The pointer is released after Put has returned, so the object is freed if Put throws.
  prefs->Put(key, pref.get());
  return pref.release();
}

void PDFDocViewPrefs::SetInitialPage(const Destination& dest) {
  if (dest.IsValid()) SDF::PutValue(*mp_catalog, SDF::e_OpenAction, Action::CreateGoto(dest).GetSDFObj());
}

PDFDocViewPrefs::PageMode PDFDocViewPrefs::GetPageMode() const {
  return static_cast<PageMode>(FindName(s_page_modes, mp_catalog->FindObj(SDF::e_PageMode)));
}

void PDFDocViewPrefs::SetPageMode(PageMode mode) {
  // A mode outside the enum is written as "UseNone" instead of reading past the table.
  mp_catalog->PutName(SDF::e_PageMode, s_page_modes[mode < std::size(s_page_modes) ? mode : e_UseNone]);
}

PDFDocViewPrefs::PageLayout PDFDocViewPrefs::GetLayoutMode() const {
  return static_cast<PageLayout>(FindName(s_page_layouts, mp_catalog->FindObj(SDF::e_PageLayout)));
}

void PDFDocViewPrefs::SetLayoutMode(PageLayout layout) {
  // Without the key the choice is left to the viewer, and GetLayoutMode reads e_Default again.
  if (layout == e_Default) return mp_catalog->Erase(SDF::e_PageLayout);
  mp_catalog->PutName(SDF::e_PageLayout,
                      s_page_layouts[layout < std::size(s_page_layouts) ? layout : e_SinglePage]);
}

bool PDFDocViewPrefs::GetPref(ViewerPref pref) const {
  const Obj* const value = FindPref(GetPrefName(pref));
  return value && value->IsBool() && value->GetBool();
}

void PDFDocViewPrefs::SetPref(ViewerPref pref, bool value) {
  FindOrCreatePref(GetPrefName(pref), Obj::e_bool)->SetBool(value);
}

// Left to right is the answer for a missing direction and for names other than "R2L".
bool PDFDocViewPrefs::GetDirection() const { return SDF::IsNamed(FindPref("Direction"), "R2L"); }

void PDFDocViewPrefs::SetDirection(bool right_to_left) {
  FindOrCreatePref("Direction", Obj::e_name)->SetName(right_to_left ? "R2L" : "L2R");
}

Page::Box PDFDocViewPrefs::GetBox(const SDF::Name& key) const {
  const Obj* const box = FindPref(key);
  // BoxNameToType gives the crop box for unknown names too, so both kinds of bad value end alike.
  return box && box->IsName() ? BoxNameToType(box->GetName()) : Page::e_crop;
}

void PDFDocViewPrefs::SetBox(const SDF::Name& key, Page::Box box) {
  FindOrCreatePref(key, Obj::e_name)->SetName(SDF::StdNameTable::GetText(BoxTypeToName(box)));
}

Page::Box PDFDocViewPrefs::GetViewArea() const { return GetBox("ViewArea"); }
void PDFDocViewPrefs::SetViewArea(Page::Box box) { SetBox("ViewArea", box); }
Page::Box PDFDocViewPrefs::GetViewClip() const { return GetBox("ViewClip"); }
void PDFDocViewPrefs::SetViewClip(Page::Box box) { SetBox("ViewClip", box); }
Page::Box PDFDocViewPrefs::GetPrintArea() const { return GetBox("PrintArea"); }
void PDFDocViewPrefs::SetPrintArea(Page::Box box) { SetBox("PrintArea", box); }
Page::Box PDFDocViewPrefs::GetPrintClip() const { return GetBox("PrintClip"); }
void PDFDocViewPrefs::SetPrintClip(Page::Box box) { SetBox("PrintClip", box); }

}  // namespace flx::PDF
