#include "PDF/Navigation/Action.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/SimpleEnumMapper.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Navigation/Destination.h"
#include "SDF/Document/NameTree.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx {

template <>
std::span<const EnumName> EnumNames<PDF::Action::Type>() {
  using PDF::Action;
  static constexpr EnumName names[] = {
      {Action::e_GoTo, "GoTo"},
      {Action::e_GoToR, "GoToR"},
      {Action::e_GoToE, "GoToE"},
      {Action::e_Launch, "Launch"},
      {Action::e_Thread, "Thread"},
      {Action::e_URI, "URI"},
      {Action::e_Sound, "Sound"},
      {Action::e_Movie, "Movie"},
      {Action::e_Hide, "Hide"},
      {Action::e_Named, "Named"},
      {Action::e_SubmitForm, "SubmitForm"},
      {Action::e_ResetForm, "ResetForm"},
      {Action::e_ImportData, "ImportData"},
      {Action::e_JavaScript, "JavaScript"},
      {Action::e_SetOCGState, "SetOCGState"},
      {Action::e_Rendition, "Rendition"},
      {Action::e_Trans, "Trans"},
      {Action::e_GoTo3DView, "GoTo3DView"},
      {Action::e_RichMediaExecute, "RichMediaExecute"},
      {Action::e_Unknown, "Unknown"},
  };
  return names;
}

}  // namespace flx

namespace flx::PDF {

using SDF::Obj;

namespace {

Obj* Create(SDF::SDFDoc& doc, SDF::StdName type) {
  Obj* const action = doc.CreateIndirectDict();
  action->PutName(SDF::e_S, type);
  return action;
}

SDF::SDFDoc& GetDocOf(const Obj* target) {
  SDF::SDFDoc* const doc = SDF::Require(target).GetDoc();
  FLX_CHECK(doc, "The target of the action belongs to no document");
  return *doc;
}

Action CreateForFile(SDF::SDFDoc& doc, SDF::StdName type, const UString& path) {
  Obj* const file = FileSpec::Create(doc, path, false).GetSDFObj();
  Obj* const action = Create(doc, type);
  action->Put(SDF::e_F, file);
  return Action(action);
}

std::uint32_t GetFormActionFlags(const Obj* action) {
  const std::optional<double> flags = SDF::AsNumber(SDF::Require(action).FindObj(SDF::e_Flags));
  return static_cast<std::uint32_t>(Common::SaturatedInteger<std::int64_t>(flags.value_or(0)));
}

}  // namespace

Action Action::CreateGoto(const Destination& dest) {
  Obj* const target = dest.GetExplicitDestObj();
  Obj* const action = Create(GetDocOf(target), SDF::e_GoTo);
  SDF::PutValue(*action, SDF::e_D, target);
  return Action(action);
}

Action Action::CreateSubmitForm(const FileSpec& url) {
  Obj* const action = Create(GetDocOf(url.GetSDFObj()), SDF::e_SubmitForm);
  SDF::PutValue(*action, SDF::e_F, url.GetSDFObj());
  return Action(action);
}
Action Action::CreateResetForm(SDF::SDFDoc& doc) { return Action(Create(doc, SDF::e_ResetForm)); }
Action Action::CreateLaunch(SDF::SDFDoc& doc, const UString& path) {
  return CreateForFile(doc, SDF::e_Launch, path);
}
Action Action::CreateImportData(SDF::SDFDoc& doc, const UString& path) {
  return CreateForFile(doc, SDF::e_ImportData, path);
}
Action Action::CreateJavaScript(SDF::SDFDoc& doc, const UString& script) {
  Obj* const action = Create(doc, SDF::e_JavaScript);
  action->PutText(SDF::e_JS, script);
  return Action(action);
}

bool Action::IsValid() const { return IMPL_FLX_ActionIsValid(mp_obj); }
Action::Type Action::GetType() const { return IMPL_FLX_ActionGetType(mp_obj); }
Destination Action::GetDest() const { return Destination(IMPL_FLX_ActionGetDest(mp_obj)); }
Obj* Action::GetNext() const { return IMPL_FLX_ActionGetNext(mp_obj); }
void Action::Execute(OCG::Context* context) const { IMPL_FLX_ActionExecute(mp_obj, context); }

bool Action::GetFormActionFlag(std::uint32_t flag) const {
  return (GetFormActionFlags(mp_obj) >> (flag % 32) & 1) != 0;
}

void Action::SetFormActionFlag(std::uint32_t flag, bool value) {
  const std::uint32_t flags = GetFormActionFlags(mp_obj), bit = std::uint32_t{1} << (flag % 32);
  mp_obj->PutNumber(SDF::e_Flags, value ? flags | bit : flags & ~bit);
}

bool IMPL_FLX_ActionIsValid(const Obj* mp_obj) { return SDF::Exists(mp_obj); }

Action::Type IMPL_FLX_ActionGetType(const Obj* mp_obj) {
  if (!mp_obj) {
    // Apps know this failure by its line too.
    throw Common::Exception("mp_obj", 166, __FILE__, "flx::PDF::IMPL_FLX_ActionGetType", "Invalid Action");
  }
  if (!mp_obj->IsDict()) return Action::e_GoTo;
  const Obj* const type = mp_obj->FindObj(SDF::e_S);
  return type ? SimpleEnumMapper<Action::Type>::GetType(type->GetName()) : Action::e_Unknown;
}

Obj* IMPL_FLX_ActionGetDest(Obj* mp_obj) {
  if (!mp_obj || !mp_obj->IsDict()) return mp_obj;
  if (IMPL_FLX_ActionGetType(mp_obj) != Action::e_GoTo) return nullptr;
  return IMPL_FLX_DestinationResolveNamed(mp_obj->FindObj(SDF::e_D));
}

Obj* IMPL_FLX_ActionGetNext(const Obj* mp_obj) {
  return mp_obj && mp_obj->IsDict() ? mp_obj->FindObj(SDF::e_Next) : nullptr;
}

Obj* IMPL_FLX_ActionCreateGoto(std::span<const std::uint8_t> key, Obj* dest) {
  Obj* target = IMPL_FLX_DestinationGetExplicitDestObj(dest);
  SDF::SDFDoc& doc = GetDocOf(target);
  SDF::NameTree dests = SDF::NameTree::Create(doc, SDF::e_Dests);
  if (!dests.IsValid()) {
    throw Common::Exception("dests.IsValid()", 58, __FILE__, "flx::PDF::IMPL_FLX_ActionCreateGoto",
                            "Corrupt NameTree");
  }
  Obj* const reference = SDF::GetReference(target);
  dests.Put(key, reference ? reference : doc.AddObj(target->Clone()));
  Obj* const action = Create(doc, SDF::e_GoTo);
  action->PutString(SDF::e_D, key);
  return action;
}

Obj* IMPL_FLX_ActionCreateGotoRemote(Obj* file_spec, std::int32_t page_number,
                                     std::optional<bool> new_window) {
  Obj* const action = Create(GetDocOf(file_spec), SDF::e_GoToR);
  SDF::PutValue(*action, SDF::e_F, file_spec);
  Obj* const dest = action->PutArray(SDF::e_D);
  dest->PushBackNumber(page_number);
  dest->PushBackName("Fit");
  if (new_window) action->PutBool("NewWindow", *new_window);
  return action;
}

Obj* IMPL_FLX_ActionCreateURI(SDF::SDFDoc& doc, const std::string& uri) {
  Obj* const action = Create(doc, SDF::e_URI);
  action->PutString(SDF::e_URI, uri);
  return action;
}

}  // namespace flx::PDF
