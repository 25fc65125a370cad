/*
 * Reads and writes the entries of an optional content configuration directly in its dictionary. A
 * change shows at the next read, but a Context built earlier keeps the states it worked out.
 */
#include "PDF/OCG/Config.h"

#include "Common/Text/UString.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::OCG {

using SDF::Obj;

Config Config::Create(SDF::SDFDoc& doc, bool is_default) {
  Obj* const config = doc.CreateIndirectDict();
  // A configuration that isn't the default is linked from nowhere yet; the caller has to attach
  // it.
  if (is_default) {
    Obj* properties = doc.GetRoot()->FindObj(SDF::e_OCProperties);
    // The default configuration needs a dictionary to hang in, so an /OCProperties of another type
    // is replaced.
    if (!properties || !properties->IsDict()) properties = doc.GetRoot()->PutDict(SDF::e_OCProperties);
    properties->Put(SDF::e_D, config);
  }
  return Config(config);
}

UString Config::GetName() const { return SDF::GetText(SDF::Require(mp_obj).FindObj(SDF::e_Name)); }
void Config::SetName(const UString& name) { SDF::Require(mp_obj).PutText(SDF::e_Name, name); }
UString Config::GetCreator() const { return SDF::GetText(SDF::Require(mp_obj).FindObj(SDF::e_Creator)); }
void Config::SetCreator(const UString& creator) { SDF::Require(mp_obj).PutText(SDF::e_Creator, creator); }

const char* Config::GetInitBaseState() const {
  const Obj* const state = SDF::Require(mp_obj).FindObj(SDF::e_BaseState);
  return state && state->IsName() ? state->GetName() : "ON";
}
Obj* Config::GetInitOnStates() const { return SDF::FindArray(&SDF::Require(mp_obj), SDF::e_ON); }
Obj* Config::GetInitOffStates() const { return SDF::FindArray(&SDF::Require(mp_obj), SDF::e_OFF); }
// The name is stored unchecked. Context and Group take everything but "OFF" as on, so groups under
// "Unchanged" start on.
void Config::SetInitBaseState(const char* state) { SDF::Require(mp_obj).PutName(SDF::e_BaseState, state); }
// Unlike the setters that use PutOrErase, this one and SetInitOffStates don't take null as a wish
// to erase the list.
void Config::SetInitOnStates(Obj* groups) {
  SDF::PutValue(SDF::Require(mp_obj), SDF::e_ON, &SDF::Require(groups));
}
void Config::SetInitOffStates(Obj* groups) {
  SDF::PutValue(SDF::Require(mp_obj), SDF::e_OFF, &SDF::Require(groups));
}

Obj* Config::GetIntent() const { return SDF::Require(mp_obj).FindObj(SDF::e_Intent); }
void Config::SetIntent(Obj* intent) { SDF::PutOrErase(SDF::Require(mp_obj), SDF::e_Intent, intent); }
Obj* Config::GetAutoState() const { return SDF::Require(mp_obj).FindObj(SDF::e_AS); }
Obj* Config::GetOrder() const { return SDF::Require(mp_obj).FindObj(SDF::e_Order); }
void Config::SetOrder(Obj* order) {
  if (!order || order->IsArray()) SDF::PutOrErase(SDF::Require(mp_obj), SDF::e_Order, order);
}
// The value may be something other than an array, so callers test its type, as Group::IsLocked
// does.
Obj* Config::GetLockedOCGs() const { return SDF::Require(mp_obj).FindObj(SDF::e_Locked); }
void Config::SetLockedOCGs(Obj* groups) { SDF::PutOrErase(SDF::Require(mp_obj), SDF::e_Locked, groups); }

}  // namespace flx::PDF::OCG
