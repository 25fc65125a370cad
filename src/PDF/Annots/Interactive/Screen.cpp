#include "PDF/Annots/Interactive/Screen.h"

#include "PDF/Annots/Entries.h"

namespace flx::PDF::Annots {

Screen Screen::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Screen(Annot::Create(doc, e_Screen, rect).GetSDFObj());
}

UString Screen::GetTitle() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_T)); }
void Screen::SetTitle(const UString& title) { ANNOT_DICT.PutText(SDF::e_T, title); }
Action Screen::GetAction() const { return Action(ANNOT_DICT.FindObj(SDF::e_A)); }
void Screen::SetAction(const Action& action) { PutOrErase(ANNOT_DICT, SDF::e_A, action.GetSDFObj()); }
SDF::Obj* Screen::GetTriggerAction() const { return ANNOT_DICT.FindObj(SDF::e_AA); }
void Screen::SetTriggerAction(SDF::Obj* actions) { PutOrErase(ANNOT_DICT, SDF::e_AA, actions); }

}  // namespace flx::PDF::Annots
