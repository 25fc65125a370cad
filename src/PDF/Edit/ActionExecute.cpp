// What actions do to the annotations, fields and layers of their document.
#include <unordered_map>
#include <vector>

#include "Common/Exception.h"
#include "FDF/FormData.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Forms/FieldIterator.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Navigation/Action.h"
#include "PDF/OCG/Context.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The leaves of all fields, by their full names.
std::unordered_map<std::u16string, std::vector<Obj*>> GetFieldLeaves(const SDF::SDFDoc& doc) {
  std::unordered_map<std::u16string, std::vector<Obj*>> leaves;
  // Leaves that share a full name end up in one list, so hiding by name reaches each of them.
  for (FieldIterator itr(doc); itr != FieldIterator(); ++itr)
    leaves[itr->GetName().Units()].push_back(itr->GetSDFObj());
  return leaves;
}

void Hide(const Obj& action) {
  Obj* const listed = action.FindObj(SDF::e_T);
  if (!listed) return;
  const Obj* const hide = action.FindObj(SDF::e_H);
  // A missing or non-boolean entry means hide; only an explicit false shows the targets again.
  const bool is_hidden = !hide || !hide->IsBool() || hide->GetBool();
  std::vector<Obj*> targets = {listed};
  // A single target counts as a list of one, so both forms take the same path below.
  if (listed->IsArray()) {
    targets.clear();
    for (std::size_t i = 0; i < listed->Size(); ++i) targets.push_back(listed->GetAt(i));
  }
  std::unordered_map<std::u16string, std::vector<Obj*>> fields;
  for (Obj* const target : targets) {
    if (target->IsDict()) Annot(target).SetFlag(Annot::e_hidden, is_hidden);
    if (!target->IsString()) continue;
    // The walk over all fields waits for the first target that is given by name; annotation
    // dictionaries don't need it.
    if (fields.empty()) fields = GetFieldLeaves(*action.GetDoc());
    const auto field = fields.find(SDF::GetText(target).Units());
    if (field == fields.end()) return;
    for (Obj* const leaf : field->second) {
      if (Annot(leaf).GetType() != Annot::e_Unknown) Annot(leaf).SetFlag(Annot::e_hidden, is_hidden);
    }
  }
}

void ImportData(const Obj& action) {
  // This is null when the file can't be opened, and the check stops there, before the document is
  // changed.
  std::unique_ptr<Filters::Filter> file = IMPL_FLX_FileSpecGetFileData(action.FindObj(SDF::e_F), false);
  FLX_CHECK(file, "The file with the form's data can't be opened");
  // The filter passes to a temporary FDF document, which lives until the merge has returned.
  IMPL_FLX_PDFDocFDFMerge(*action.GetDoc(), FDF::FDFDoc(std::move(file)));
}

}  // namespace

void IMPL_FLX_ActionExecute(Obj* mp_obj, OCG::Context* context) {
  const Action::Type type = IMPL_FLX_ActionGetType(mp_obj);
  // Hide and ImportData dereference the document, so an action without one has to stop here.
  if (!mp_obj->GetDoc()) return;
  if (type == Action::e_Hide) Hide(*mp_obj);
  if (type == Action::e_ResetForm) acroforms::ResetForm(*mp_obj);
  if (type == Action::e_ImportData) ImportData(*mp_obj);
  const Obj* const states = type == Action::e_SetOCGState ? mp_obj->FindObj(SDF::e_State) : nullptr;
  // The states go to the caller's context, and without one this kind of action has no effect.
  if (states && states->IsArray() && context) context->ChangeStates(*states);
}

}  // namespace flx::PDF
