/*
 * Creates optional content groups and reads or changes their place in the document's lists and in
 * a configuration. Nearly all of it rests on two helpers: GetGroupIdentity picks one pointer to
 * stand for a group, and FindGroup searches an array for that pointer. Initial and locked states
 * are written to the configuration's arrays, while the current state lives in a Context and leaves
 * the document alone.
 */
#include "PDF/OCG/Group.h"

#include <string_view>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::OCG {

using SDF::Obj;

Group Group::Create(SDF::SDFDoc& doc, const UString& name) {
  Obj* properties = doc.GetRoot()->FindObj(SDF::e_OCProperties);
  if (!properties) properties = doc.GetRoot()->PutDict(SDF::e_OCProperties);
  Obj* groups = properties->FindObj(SDF::e_OCGs);
  if (!groups) groups = properties->PutArray(SDF::e_OCGs);
  // The group has to be indirect, as SetInitialState and SetLocked refuse one without a reference.
  Obj* const group = doc.CreateIndirectDict();
  group->PutText(SDF::e_Name, name);
  group->PutName(SDF::e_Type, SDF::e_OCG);
  groups->PushBack(group);
  return Group(group);
}

bool Group::IsValid() const {
  if (!mp_obj || !mp_obj->IsDict() || !mp_obj->GetDoc()) return false;
  const Obj* const groups = IMPL_FLX_PDFDocGetOCGs(*mp_obj->GetDoc());
  return groups && FindGroup(groups, *mp_obj) < groups->Size();
}

UString Group::GetName() const { return SDF::GetText(SDF::Require(mp_obj).FindObj(SDF::e_Name)); }
void Group::SetName(const UString& name) { SDF::Require(mp_obj).PutText(SDF::e_Name, name); }
Obj* Group::GetIntent() const { return SDF::Require(mp_obj).FindObj(SDF::e_Intent); }
void Group::SetIntent(Obj* intent) { SDF::PutOrErase(SDF::Require(mp_obj), SDF::e_Intent, intent); }
Obj* Group::GetUsage() const {
  Obj* const usage = IsValid() ? SDF::FindDict(mp_obj, SDF::e_Usage) : nullptr;
  return usage && usage->Size() > 0 ? usage : nullptr;
}

bool Group::GetCurrentState(const Context& context) const { return context.GetState(mp_obj); }
void Group::SetCurrentState(Context& context, bool is_on) const { context.SetState(mp_obj, is_on); }

bool Group::GetInitialState(const Config& config) const {
  const bool is_on = config.GetInitBaseState() != std::string_view("OFF");
  const Obj* const exceptions = is_on ? config.GetInitOffStates() : config.GetInitOnStates();
  const bool is_exception = exceptions && FindGroup(exceptions, SDF::Require(mp_obj)) < exceptions->Size();
  // The same rule as in Context's constructor: with base "OFF", a group listed under /ON gets
  // false != true and so is on.
  return is_on != is_exception;
}

void Group::SetInitialState(const Config& config, bool is_on) const {
  Obj* const group = SDF::GetReference(mp_obj);
  FLX_CHECK(group, "Optional content groups must be indirect objects");
  Obj* const dict = config.GetSDFObj();
  // The group is listed even when the base state alone would give the wanted result, so a later
  // change of the base state doesn't affect it.
  Obj* listed = is_on ? config.GetInitOnStates() : config.GetInitOffStates();
  if (!listed) listed = dict->PutArray(is_on ? SDF::e_ON : SDF::e_OFF);
  if (FindGroup(listed, *group) == listed->Size()) listed->PushBack(group);
  Obj* const others = is_on ? config.GetInitOffStates() : config.GetInitOnStates();
  const std::size_t index = FindGroup(others, *group);
  // FindGroup gives 0 for a null array, so the pointer must be tested before the index means
  // anything.
  if (others && index < others->Size()) others->EraseAt(index);
}

bool Group::IsLocked(const Config& config) const {
  const Obj* const locked = config.GetLockedOCGs();
  return locked && locked->IsArray() && FindGroup(locked, SDF::Require(mp_obj)) < locked->Size();
}

void Group::SetLocked(const Config& config, bool is_locked) const {
  // Nothing to change means no /Locked array is created and no reference is asked for.
  if (IsLocked(config) == is_locked) return;
  Obj* const group = SDF::GetReference(mp_obj);
  FLX_CHECK(group, "Optional content groups must be indirect objects");
  // An entry that is no array counts as not locked above, and locking then puts a new array in its
  // place.
  Obj* groups = SDF::FindArray(config.GetSDFObj(), SDF::e_Locked);
  if (!groups) groups = config.GetSDFObj()->PutArray(SDF::e_Locked);
  if (is_locked) {
    groups->PushBack(group);
    return;
  }
  // Some files list a group more than once.
  for (std::size_t i = FindGroup(groups, *group); i < groups->Size(); i = FindGroup(groups, *group))
    groups->EraseAt(i);
}

// A direct group has no reference and is known by its own address.
const Obj* GetGroupIdentity(const Obj& group) {
  const Obj* const reference = SDF::GetReference(const_cast<Obj*>(&group));
  return reference ? reference : &group;
}

std::size_t FindGroup(const Obj* array, const Obj& group) {
  if (!array) return 0;
  // Entries are compared by address, so the group must first be turned into the reference that the
  // array holds.
  const Obj* const wanted = GetGroupIdentity(group);
  std::size_t index = 0;
  while (index < array->Size() && array->GetAt(index) != wanted) ++index;
  return index;
}

}  // namespace flx::PDF::OCG
