/*
 * Reads a tagged document's structure tree straight from its dictionaries, looking each entry up
 * anew and caching nothing. FindEntry treats a null or a non-dictionary as one that lacks the
 * entry, so a malformed element mostly yields null, zero or e_unknown. A kid passes from KidAt
 * into a ContentItem together with its element, because the search for a page may have to climb
 * from there.
 */
#include "PDF/Content/SElement.h"

#include <unordered_set>

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::PDF::Struct {
using SDF::Obj;

namespace {

Obj* FindEntry(const Obj* dict, const SDF::Name& key) {
  return dict && dict->IsDict() ? dict->FindObj(key) : nullptr;
}

}  // namespace

ContentItem::Type ContentItem::ItemType() const {
  // A kid that is a bare number has no /Type to look up, so it must be recognised before the
  // dictionary test.
  if (mp_kid && mp_kid->IsNumber()) return e_MCID;
  const Obj* const type = FindEntry(mp_kid, SDF::e_Type);
  if (SDF::IsNamed(type, "MCR")) return e_MCR;
  return SDF::IsNamed(type, "OBJR") ? e_OBJR : e_unknown;
}

Obj* ContentItem::FindPage() const {
  if (Obj* const page = FindEntry(mp_kid, "Pg")) return page;
  std::unordered_set<const Obj*> seen;
  // The set ends the climb when the /P links form a loop. It holds direct objects, so that an
  // element reached through a reference is still recognised.
  for (const Obj* element = mp_parent; SDF::Exists(element) && seen.insert(element->GetDirect()).second;
       element = FindEntry(element, "P")) {
    if (Obj* const page = FindEntry(element, "Pg")) return page;
  }
  return nullptr;
}

bool SElement::IsStructElem() const {
  if (!mp_dict || !mp_dict->IsDict()) return false;
  const Obj* const type = mp_dict->FindObj(SDF::e_Type);
  return !type || SDF::IsNamed(type, "StructElem");
}

const char* SElement::GetStructType() const {
  const Obj* const type = FindEntry(mp_dict, SDF::e_S);
  return type ? type->GetName() : nullptr;
}

std::size_t SElement::KidCount() const {
  const Obj* const kids = FindEntry(mp_dict, SDF::e_K);
  if (!kids) return 0;
  // A single kid may stand in /K without an array: for /K 5 the count is 1, and KidAt(0) gives the
  // 5 itself.
  return kids->IsArray() ? kids->Size() : 1;
}

Obj* SElement::KidAt(std::size_t index) const {
  if (index >= KidCount()) return nullptr;
  // An index below the count proves that mp_dict is a dictionary with a /K, so neither is tested
  // again.
  Obj* const kids = mp_dict->FindObj(SDF::e_K);
  return kids->IsArray() ? kids->GetAt(index) : kids;
}

bool SElement::KidIsContentItem(std::size_t index) const {
  return ContentItem(KidAt(index), mp_dict).ItemType() != ContentItem::e_unknown;
}

ContentItem SElement::GetAsContentItem(std::size_t index) const {
  Obj* const el = KidAt(index);
  FLX_CHECK(el, "Failed to get the content item");
  return {el, mp_dict};
}

Obj* StructTreeRoot::RoleMap() const { return SDF::FindDict(mp_dict, "RoleMap"); }

const char* StructTreeRoot::MapRole(const char* type) const {
  // Takes one step only: a role that is itself mapped isn't looked up again.
  const Obj* const role = FindEntry(RoleMap(), type);
  return role && role->IsName() ? role->GetName() : nullptr;
}

}  // namespace flx::PDF::Struct
