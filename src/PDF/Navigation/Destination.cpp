/*
 * Turns whatever names a place in a PDF into an explicit array of page, fit type and parameters,
 * and reads, changes or builds such arrays. The constructor resolves a string or name once, and
 * the getters work from the stored result. That result may still be a dictionary, whose /D is
 * taken out at every access. Call IsValid before the getters for fit type and page, which index
 * the array directly.
 */
#include "PDF/Navigation/Destination.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <string_view>

#include "Common/Exception.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Document/NameTree.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The order must match Destination::FitType, since the enum value is the index here: e_FitR is 4
// and finds "FitR".
constexpr const char* s_fit_types[] = {"XYZ", "Fit", "FitH", "FitV", "FitR", "FitB", "FitBH", "FitBV"};

// Names live in two places: strings in a name tree, and names in a dictionary of older files.
Obj* FindNamed(const Obj& name) {
  const SDF::SDFDoc* const doc = name.GetDoc();
  if (!doc) return nullptr;
  if (name.IsString()) {
    const SDF::NameTree dests(SDF::NameTree::FindTree(*doc, SDF::e_Dests));
    if (!dests.IsValid()) return nullptr;
    // The key goes with its length, so a zero byte within the string doesn't cut it short.
    const SDF::NameTreeIterator found = dests.Find({name.GetBuffer(), name.Size()});
    return found.HasNext() ? found.Value() : nullptr;
  }
  const Obj* const dests = doc->GetRoot()->FindObj(SDF::e_Dests);
  return dests && dests->IsDict() ? dests->FindObj(name.GetName()) : nullptr;
}

// Writes the parameters in the order given, without checking their number, so each caller must
// pass what its fit type takes: FitR with 10, 20, 110, 220 gives [page /FitR 10 20 110 220].
Obj* Create(Obj* page, Destination::FitType type, std::initializer_list<double> parameters) {
  SDF::SDFDoc* const doc = SDF::Require(page).GetDoc();
  FLX_CHECK(doc, "The page belongs to no document");
  Obj* const dest = doc->CreateIndirectArray();
  SDF::InsertValue(*dest, 0, page);
  dest->PushBackName(s_fit_types[type]);
  for (const double parameter : parameters) dest->PushBackNumber(parameter);
  return dest;
}

}  // namespace

Destination::Destination(Obj* obj) : mp_obj(IMPL_FLX_DestinationResolveNamed(obj)) {}
bool Destination::IsValid() const { return IMPL_FLX_DestinationIsValid(mp_obj); }
Obj* Destination::GetExplicitDestObj() const { return IMPL_FLX_DestinationGetExplicitDestObj(mp_obj); }
Destination::FitType Destination::GetFitType() const { return IMPL_FLX_DestinationGetFitType(mp_obj); }
Obj* Destination::GetPage() const { return IMPL_FLX_DestinationGetPage(mp_obj); }

void Destination::SetPage(Obj* page) {
  Obj* const dest = GetExplicitDestObj();
  FLX_CHECK(dest->Size() > 0, "Array::Replace: Index is out of range");
  if (dest->GetAt(0) == &SDF::Require(page)) return;
  // The new page goes in first, which moves the old one to index 1, where it is erased: [A /Fit]
  // becomes [B A /Fit], then [B /Fit]. Fit type and parameters stay as they were.
  SDF::InsertValue(*dest, 0, page);
  dest->EraseAt(1);
}

Obj* IMPL_FLX_DestinationResolveNamed(Obj* obj) {
  // There is only one lookup: a name that stands for another name gives null, since the result
  // must be an array or a dictionary.
  if (obj && (obj->IsString() || obj->IsName())) obj = FindNamed(*obj);
  return obj && (obj->IsArray() || obj->IsDict()) ? obj : nullptr;
}

bool IMPL_FLX_DestinationIsValid(const Obj* obj) {
  if (!SDF::Exists(obj)) return false;
  try {
    const Obj* const array = obj->IsDict() ? obj->FindObj(SDF::e_D) : obj;
    // The size test guards the two reads below: [3 /Fit] passes, [3] is too short.
    if (!array || !array->IsArray() || array->Size() < 2) return false;
    return (array->GetAt(0)->IsNumber() || array->GetAt(0)->IsDict()) && array->GetAt(1)->IsName();
  } catch (const Common::Exception&) {
    return false;
  }
}

Obj* IMPL_FLX_DestinationGetExplicitDestObj(Obj* mp_obj) {
  if (!mp_obj) {
    // Apps know this failure by its line too.
    throw Common::Exception("mp_obj", 123, __FILE__, "flx::PDF::IMPL_FLX_DestinationGetExplicitDestObj",
                            "The Destination is not valid");
  }
  return mp_obj->IsArray() ? mp_obj : mp_obj->Get(SDF::e_D).Value();
}

Destination::FitType IMPL_FLX_DestinationGetFitType(Obj* obj) {
  const std::string_view name = IMPL_FLX_DestinationGetExplicitDestObj(obj)->GetAt(1)->GetName();
  // The string_view makes this compare characters, not pointers. "FitH" is found at index 2, which
  // is e_FitH; an unknown name counts as e_Fit.
  const auto found = std::find(std::begin(s_fit_types), std::end(s_fit_types), name);
  return found == std::end(s_fit_types) ? Destination::e_Fit
                                        : static_cast<Destination::FitType>(found - std::begin(s_fit_types));
}

Obj* IMPL_FLX_DestinationGetPage(Obj* obj) {
  Obj* const page = IMPL_FLX_DestinationGetExplicitDestObj(obj)->GetAt(0);
  if (!page->IsNumber() || !page->GetDoc()) return page;
  const auto index = SDF::GetInteger(page);
  if (index < 0) return page;
  // Page numbers count from 1 here, so index 4 asks for page 5. When there is no such page, the
  // number object itself is returned, so callers can't count on a dictionary.
  const PageIterator itr =
      IMPL_FLX_PDFDocGetPageIterator(*page->GetDoc(), static_cast<std::uint32_t>(index) + 1);
  return itr.GetPageNumber() == 0 ? page : itr->GetSDFObj();
}

Obj* IMPL_FLX_DestinationCreateXYZ(Obj* page, double left, double top, double zoom) {
  return Create(page, Destination::e_XYZ, {left, top, zoom});
}
Obj* IMPL_FLX_DestinationCreateFit(Obj* page) { return Create(page, Destination::e_Fit, {}); }
Obj* IMPL_FLX_DestinationCreateFitH(Obj* page, double top) {
  return Create(page, Destination::e_FitH, {top});
}
Obj* IMPL_FLX_DestinationCreateFitV(Obj* page, double left) {
  return Create(page, Destination::e_FitV, {left});
}
Obj* IMPL_FLX_DestinationCreateFitR(Obj* page, double left, double bottom, double right, double top) {
  return Create(page, Destination::e_FitR, {left, bottom, right, top});
}
Obj* IMPL_FLX_DestinationCreateFitB(Obj* page) { return Create(page, Destination::e_FitB, {}); }
Obj* IMPL_FLX_DestinationCreateFitBH(Obj* page, double top) {
  return Create(page, Destination::e_FitBH, {top});
}
Obj* IMPL_FLX_DestinationCreateFitBV(Obj* page, double left) {
  return Create(page, Destination::e_FitBV, {left});
}

}  // namespace flx::PDF
