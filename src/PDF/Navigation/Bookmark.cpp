#include "PDF/Navigation/Bookmark.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <unordered_set>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Navigation/OutlineLoops.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Apps know these failures by their lines too.
void CheckBookmark(bool holds, const char* condition, int line, const char* operation) {
  if (holds) return;
  throw Common::Exception(condition, line, __FILE__,
                          (std::string("flx::PDF::IMPL_FLX_Bookmark") + operation).c_str(),
                          "Invalid Bookmark");
}

void CheckBookmark(const Obj* item, int line, const char* operation) {
  CheckBookmark(item != nullptr, "mp_obj", line, operation);
}

const OutlineLoops* GetLoops(const Obj& item) {
  const SDF::SDFDoc* const doc = item.GetDoc();
  return doc ? &doc->GetImpl().GetOutlineLoops() : nullptr;
}

// The item and all above it, each once.
std::vector<Obj*> GetAncestry(Obj* item) {
  std::vector<Obj*> items;
  std::unordered_set<const Obj*> seen;
  while (item && item->IsDict() && seen.insert(item->GetDirect()).second) {
    items.push_back(item);
    item = item->FindObj(SDF::e_Parent);
  }
  return items;
}

// Counts grow away from zero: those of closed items are negative.
void UpdateCount(Obj* item, std::int64_t amount) {
  for (Obj* const node : GetAncestry(item)) {
    const Obj* const number = node->FindObj(SDF::e_Count);
    if (!number) return;
    // Never past zero, since that would open or close the item.
    const std::int64_t count = SDF::GetInteger(number);
    const std::int64_t size = std::max(std::abs(count) + amount, std::int64_t{0});
    node->PutNumber(SDF::e_Count, static_cast<double>(count >= 0 ? size : -size));
  }
}

// What an item adds to the counts above it.
std::int32_t GetWeight(const Obj& item) {
  const Obj* const count = item.FindObj(SDF::e_Count);
  return count && count->GetNumber() >= 0 ? SDF::GetInteger(count) : 1;
}

// The lines are those of the check of the arguments and of the one for links.
void CheckLink(Obj*& mp_obj, Obj*& new_node, int line, int link_line, const char* operation) {
  // Items refer to each other, so both must be indirect objects.
  mp_obj = SDF::GetReference(mp_obj);
  new_node = SDF::GetReference(new_node);
  CheckBookmark(new_node && mp_obj, "new_node && mp_obj && mp_obj->IsIndirect()", line, operation);
  if (new_node->FindObj(SDF::e_Parent)) {
    throw Common::Exception("itr == new_node->DictEnd()", link_line, __FILE__,
                            (std::string("flx::PDF::IMPL_FLX_Bookmark") + operation).c_str(),
                            "Bookmark is linked to the bookmark tree");
  }
  const std::vector<Obj*> ancestry = GetAncestry(mp_obj);
  CheckBookmark(std::find(ancestry.begin(), ancestry.end(), new_node) == ancestry.end(),
                "new_node && mp_obj && mp_obj->IsIndirect()", line, operation);
}

// The neighbour, the parent or the like. Others will refer to it, so it becomes an indirect object if it
// isn't one. Null for what is no item.
Obj* FindLinked(Obj& item, SDF::StdName key) {
  const Obj* const linked = item.FindObj(key);
  return linked && linked->IsDict() ? SDF::MakeValueIndirect(item, key) : nullptr;
}

bool IsSame(const Obj* item, const Obj& other) { return item && item->GetDirect() == other.GetDirect(); }

// Null when there is none. Some programs make /Last a copy that no other item leads to, or an item further
// down, so what follows it would show nowhere, or elsewhere.
Obj* FindLastChild(Obj& parent) {
  Obj* const last = FindLinked(parent, SDF::e_Last);
  if (last && !last->FindObj(SDF::e_Next) && IsSame(last->FindObj(SDF::e_Parent), parent)) {
    const Obj* const previous = last->FindObj(SDF::e_Prev);
    if (IsSame(previous ? previous->FindObj(SDF::e_Next) : parent.FindObj(SDF::e_First), *last)) return last;
  }
  std::unordered_set<const Obj*> seen;
  Obj* reached = nullptr;
  for (Obj* item = FindLinked(parent, SDF::e_First); item && seen.insert(item->GetDirect()).second;
       item = FindLinked(*item, SDF::e_Next))
    reached = item;
  return reached;
}

Obj* GetParent(Obj& item) {
  item.Get(SDF::e_Parent);
  return &SDF::Require(FindLinked(item, SDF::e_Parent));
}

// For an item that is about to be linked to the given one.
Bookmark CreateFor(Obj* mp_obj, const UString& title, int line, const char* operation) {
  mp_obj = SDF::GetReference(mp_obj);
  CheckBookmark(mp_obj != nullptr, "mp_obj && mp_obj->IsIndirect()", line, operation);
  return Bookmark::Create(*mp_obj->GetDoc(), title);
}

void Link(Obj& previous, Obj& next) {
  previous.Put(SDF::e_Next, &next);
  next.Put(SDF::e_Prev, &previous);
}

}  // namespace

Obj* IMPL_FLX_BookmarkCreate(SDF::SDFDoc& doc, const UString& title) {
  Obj* const item = doc.CreateIndirectDict();
  item->PutText(SDF::e_Title, title);
  return item;
}

bool IMPL_FLX_BookmarkIsValid(const Obj* mp_obj) { return SDF::Exists(mp_obj) && mp_obj->IsDict(); }

// --- The way through the outline

bool IMPL_FLX_BookmarkHasChildren(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 26, "HasChildren");
  const OutlineLoops* const loops = GetLoops(*mp_obj);
  return mp_obj->FindObj(SDF::e_First) && !(loops && loops->IsFirstIgnored(*mp_obj));
}

Obj* IMPL_FLX_BookmarkGetNext(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 44, "GetNext");
  const OutlineLoops* const loops = GetLoops(*mp_obj);
  return loops && loops->IsNextIgnored(*mp_obj) ? nullptr : mp_obj->FindObj(SDF::e_Next);
}

Obj* IMPL_FLX_BookmarkGetPrev(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 62, "GetPrev");
  return mp_obj->FindObj(SDF::e_Prev);
}

Obj* IMPL_FLX_BookmarkGetFirstChild(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 75, "GetFirstChild");
  return IMPL_FLX_BookmarkHasChildren(mp_obj) ? mp_obj->FindObj(SDF::e_First) : nullptr;
}

Obj* IMPL_FLX_BookmarkGetLastChild(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 93, "GetLastChild");
  return mp_obj->FindObj(SDF::e_Last);
}

Obj* IMPL_FLX_BookmarkGetParent(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 106, "GetParent");
  return mp_obj->Get(SDF::e_Parent).Value();
}

int IMPL_FLX_BookmarkGetIndent(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 349, "GetIndent");
  return static_cast<int>(GetAncestry(const_cast<Obj*>(mp_obj)).size()) - 1;
}

Obj* IMPL_FLX_BookmarkFind(Obj* mp_obj, const UString& title) {
  // Nobody may have looked for circles yet.
  std::unordered_set<const Obj*> seen;
  std::vector<Obj*> steps = {mp_obj};
  while (!steps.empty()) {
    Obj* const item = steps.back();
    steps.pop_back();
    if (!IMPL_FLX_BookmarkIsValid(item) || !seen.insert(item->GetDirect()).second) continue;
    if (IMPL_FLX_BookmarkGetTitle(item) == title) return item;
    steps.push_back(IMPL_FLX_BookmarkGetNext(item));
    steps.push_back(IMPL_FLX_BookmarkGetFirstChild(item));
  }
  return nullptr;
}

// --- Linking

void IMPL_FLX_BookmarkAddChild(Obj* mp_obj, Obj* new_node) {
  CheckLink(mp_obj, new_node, 141, 144, "AddChild");
  new_node->Put(SDF::e_Parent, mp_obj);
  if (Obj* const last = FindLastChild(*mp_obj)) {
    Link(*last, *new_node);
  } else {
    mp_obj->Put(SDF::e_First, new_node);
    mp_obj->PutNumber(SDF::e_Count, 0);
  }
  mp_obj->Put(SDF::e_Last, new_node);
  UpdateCount(mp_obj, GetWeight(*new_node));
}

void IMPL_FLX_BookmarkAddNext(Obj* mp_obj, Obj* new_node) {
  CheckLink(mp_obj, new_node, 190, 193, "AddNext");
  Obj* const parent = GetParent(*mp_obj);
  Obj* const next = FindLinked(*mp_obj, SDF::e_Next);
  new_node->Put(SDF::e_Parent, parent);
  Link(*mp_obj, *new_node);
  if (next) {
    Link(*new_node, *next);
  } else {
    parent->Put(SDF::e_Last, new_node);
  }
  UpdateCount(parent, GetWeight(*new_node));
}

void IMPL_FLX_BookmarkAddPrev(Obj* mp_obj, Obj* new_node) {
  CheckLink(mp_obj, new_node, 238, 241, "AddPrev");
  Obj* const parent = GetParent(*mp_obj);
  Obj* const previous = FindLinked(*mp_obj, SDF::e_Prev);
  new_node->Put(SDF::e_Parent, parent);
  Link(*new_node, *mp_obj);
  if (previous) {
    Link(*previous, *new_node);
  } else {
    parent->Put(SDF::e_First, new_node);
  }
  UpdateCount(parent, GetWeight(*new_node));
}

void IMPL_FLX_BookmarkUnlink(Obj* mp_obj) {
  mp_obj = SDF::GetReference(mp_obj);
  CheckBookmark(mp_obj != nullptr, "mp_obj && mp_obj->IsIndirect()", 285, "Unlink");
  Obj* const parent = GetParent(*mp_obj);
  Obj* const previous = FindLinked(*mp_obj, SDF::e_Prev);
  Obj* const next = FindLinked(*mp_obj, SDF::e_Next);
  if (previous && next) {
    Link(*previous, *next);
  } else if (next) {
    next->Erase(SDF::e_Prev);
    parent->Put(SDF::e_First, next);
  } else if (previous) {
    previous->Erase(SDF::e_Next);
    parent->Put(SDF::e_Last, previous);
  } else {
    for (const SDF::StdName key : {SDF::e_First, SDF::e_Last, SDF::e_Count}) parent->Erase(key);
  }
  for (const SDF::StdName key : {SDF::e_Prev, SDF::e_Next, SDF::e_Parent}) mp_obj->Erase(key);
  UpdateCount(parent, -std::int64_t{GetWeight(*mp_obj)});
}

// --- Open and closed

bool IMPL_FLX_BookmarkIsOpen(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 365, "IsOpen");
  return IMPL_FLX_BookmarkGetOpenCount(mp_obj) > 0;
}

void IMPL_FLX_BookmarkSetOpen(Obj* mp_obj, bool open) {
  CheckBookmark(mp_obj, 375, "SetOpen");
  const std::int64_t count = IMPL_FLX_BookmarkGetOpenCount(mp_obj);
  Obj* const parent = mp_obj->Get(SDF::e_Parent).Value();
  if (open ? count >= 0 : count <= 0) return;
  mp_obj->PutNumber(SDF::e_Count, static_cast<double>(-count));
  const std::int32_t parent_count = IMPL_FLX_BookmarkGetOpenCount(parent);
  if (!open && parent_count > 1) UpdateCount(parent, -1);
  if (open && parent_count < 0) UpdateCount(parent, -count);
}

std::int32_t IMPL_FLX_BookmarkGetOpenCount(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 424, "GetOpenCount");
  const Obj* const count = mp_obj->FindObj(SDF::e_Count);
  return count ? SDF::GetInteger(count) : 0;
}

// --- What an item shows and does

UString IMPL_FLX_BookmarkGetTitle(const Obj* mp_obj) {
  return SDF::GetText(SDF::Require(mp_obj).FindObj(SDF::e_Title));
}

void IMPL_FLX_BookmarkSetTitle(Obj* mp_obj, const UString& title) {
  SDF::Require(mp_obj).PutText(SDF::e_Title, title);
}

Obj* IMPL_FLX_BookmarkGetAction(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 454, "GetAction");
  Obj* const dest = mp_obj->FindObj(SDF::e_Dest);
  return dest ? dest : mp_obj->FindObj(SDF::e_A);
}

void IMPL_FLX_BookmarkSetAction(Obj* mp_obj, Obj* action) {
  CheckBookmark(mp_obj, 475, "SetAction");
  // So that the action of any other item can be given.
  if (!action) return IMPL_FLX_BookmarkRemoveAction(mp_obj);
  const bool is_action = action->IsDict();
  SDF::PutValue(*mp_obj, is_action ? SDF::e_A : SDF::e_Dest, action);
  mp_obj->Erase(is_action ? SDF::e_Dest : SDF::e_A);
}

void IMPL_FLX_BookmarkRemoveAction(Obj* mp_obj) {
  CheckBookmark(mp_obj, 490, "RemoveAction");
  mp_obj->Erase(SDF::e_A);
  mp_obj->Erase(SDF::e_Dest);
}

std::int32_t IMPL_FLX_BookmarkGetFlags(const Obj* mp_obj) {
  CheckBookmark(mp_obj, 496, "GetFlags");
  const Obj* const flags = mp_obj->FindObj(SDF::e_F);
  return flags ? SDF::GetInteger(flags) : 0;
}

void IMPL_FLX_BookmarkSetFlags(Obj* mp_obj, std::int32_t flags) {
  CheckBookmark(mp_obj, 508, "SetFlags");
  mp_obj->PutNumber(SDF::e_F, flags);
}

void IMPL_FLX_BookmarkGetColor(const Obj* mp_obj, double& red, double& green, double& blue) {
  CheckBookmark(mp_obj, 514, "GetColor");
  const Obj* const color = mp_obj->FindObj(SDF::e_C);
  red = color ? color->GetAt(0)->GetNumber() : 0;
  green = color ? color->GetAt(1)->GetNumber() : 0;
  blue = color ? color->GetAt(2)->GetNumber() : 0;
}

void IMPL_FLX_BookmarkSetColor(Obj* mp_obj, double red, double green, double blue) {
  CheckBookmark(mp_obj, 532, "SetColor");
  Obj* const color = mp_obj->PutArray(SDF::e_C);
  for (const double part : {red, green, blue}) color->PushBackNumber(part);
}

// --- The outline as a whole

Obj* IMPL_FLX_PDFDocGetFirstBookmark(const SDF::SDFDoc& doc) {
  try {
    Obj* const outlines = doc.GetRoot()->FindObj(SDF::e_Outlines);
    Obj* const first = IMPL_FLX_BookmarkIsValid(outlines) ? outlines->FindObj(SDF::e_First) : nullptr;
    if (!IMPL_FLX_BookmarkIsValid(first)) return nullptr;
    doc.GetImpl().GetOutlineLoops().CheckOutlineLoops(*outlines, *first);
    return first;
  } catch (const Common::Exception&) {
    // A document whose outline can't be read has none.
    return nullptr;
  }
}

void IMPL_FLX_PDFDocAddRootBookmark(SDF::SDFDoc& doc, Obj* item) {
  Obj* const catalog = doc.GetRoot();
  Obj* outlines = catalog->FindObj(SDF::e_Outlines);
  if (IMPL_FLX_BookmarkIsValid(outlines)) {
    outlines = SDF::MakeValueIndirect(*catalog, SDF::e_Outlines);
  } else {
    outlines = doc.CreateIndirectDict();
  }
  CheckLink(outlines, item, 141, 144, "AddChild");
  if (Obj* const last = FindLastChild(*outlines)) {
    Link(*last, *item);
    if (outlines->FindObj(SDF::e_Count)) UpdateCount(outlines, 1);
  } else {
    outlines->Put(SDF::e_First, item);
    outlines->PutNumber(SDF::e_Count, 1);
  }
  outlines->Put(SDF::e_Last, item);
  item->Put(SDF::e_Parent, outlines);
  catalog->Put(SDF::e_Outlines, outlines);
}

// --- The handle

Bookmark Bookmark::Create(SDF::SDFDoc& doc, const UString& title) {
  return Bookmark(IMPL_FLX_BookmarkCreate(doc, title));
}
bool Bookmark::IsValid() const { return IMPL_FLX_BookmarkIsValid(mp_obj); }
bool Bookmark::HasChildren() const { return IMPL_FLX_BookmarkHasChildren(mp_obj); }
Bookmark Bookmark::GetFirstChild() const { return Bookmark(IMPL_FLX_BookmarkGetFirstChild(mp_obj)); }
Bookmark Bookmark::GetLastChild() const { return Bookmark(IMPL_FLX_BookmarkGetLastChild(mp_obj)); }
Bookmark Bookmark::GetNext() const { return Bookmark(IMPL_FLX_BookmarkGetNext(mp_obj)); }
Bookmark Bookmark::GetPrev() const { return Bookmark(IMPL_FLX_BookmarkGetPrev(mp_obj)); }
Bookmark Bookmark::GetParent() const { return Bookmark(IMPL_FLX_BookmarkGetParent(mp_obj)); }
int Bookmark::GetIndent() const { return IMPL_FLX_BookmarkGetIndent(mp_obj); }
Bookmark Bookmark::Find(const UString& title) const { return Bookmark(IMPL_FLX_BookmarkFind(mp_obj, title)); }
void Bookmark::AddChild(const Bookmark& new_item) { IMPL_FLX_BookmarkAddChild(mp_obj, new_item.mp_obj); }
void Bookmark::AddNext(const Bookmark& new_item) { IMPL_FLX_BookmarkAddNext(mp_obj, new_item.mp_obj); }
void Bookmark::AddPrev(const Bookmark& new_item) { IMPL_FLX_BookmarkAddPrev(mp_obj, new_item.mp_obj); }
Bookmark Bookmark::AddChild(const UString& title) {
  const Bookmark new_item = CreateFor(mp_obj, title, 141, "AddChild");
  AddChild(new_item);
  return new_item;
}
Bookmark Bookmark::AddNext(const UString& title) {
  const Bookmark new_item = CreateFor(mp_obj, title, 190, "AddNext");
  AddNext(new_item);
  return new_item;
}
Bookmark Bookmark::AddPrev(const UString& title) {
  const Bookmark new_item = CreateFor(mp_obj, title, 238, "AddPrev");
  AddPrev(new_item);
  return new_item;
}
void Bookmark::Unlink() { IMPL_FLX_BookmarkUnlink(mp_obj); }
bool Bookmark::IsOpen() const { return IMPL_FLX_BookmarkIsOpen(mp_obj); }
void Bookmark::SetOpen(bool open) { IMPL_FLX_BookmarkSetOpen(mp_obj, open); }
std::int32_t Bookmark::GetOpenCount() const { return IMPL_FLX_BookmarkGetOpenCount(mp_obj); }
UString Bookmark::GetTitle() const { return IMPL_FLX_BookmarkGetTitle(mp_obj); }
void Bookmark::SetTitle(const UString& title) { IMPL_FLX_BookmarkSetTitle(mp_obj, title); }
Obj* Bookmark::GetAction() const { return IMPL_FLX_BookmarkGetAction(mp_obj); }
void Bookmark::SetAction(Obj* action) { IMPL_FLX_BookmarkSetAction(mp_obj, action); }
void Bookmark::RemoveAction() { IMPL_FLX_BookmarkRemoveAction(mp_obj); }
std::int32_t Bookmark::GetFlags() const { return IMPL_FLX_BookmarkGetFlags(mp_obj); }
void Bookmark::SetFlags(std::int32_t flags) { IMPL_FLX_BookmarkSetFlags(mp_obj, flags); }
void Bookmark::GetColor(double& red, double& green, double& blue) const {
  IMPL_FLX_BookmarkGetColor(mp_obj, red, green, blue);
}
void Bookmark::SetColor(double red, double green, double blue) {
  IMPL_FLX_BookmarkSetColor(mp_obj, red, green, blue);
}

}  // namespace flx::PDF
