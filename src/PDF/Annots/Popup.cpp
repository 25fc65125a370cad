/*
 * Links a popup window to its parent annotation and keeps its open flag, both as dictionary
 * entries.
 */
#include "PDF/Annots/Popup.h"

#include "PDF/Annots/Entries.h"

namespace flx::PDF::Annots {

Popup Popup::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Popup popup(Annot::Create(doc, e_Popup, rect).GetSDFObj());
  // The window is meant for the screen, so it is kept out of print.
  popup.SetFlag(e_print, false);
  return popup;
}

Annot Popup::GetParent() const { return Annot(ANNOT_DICT.FindObj(SDF::e_Parent)); }
// Stored as a reference to the parent's object.
void Popup::SetParent(const Annot& parent) { PutReference(ANNOT_DICT, SDF::e_Parent, parent.GetSDFObj()); }
bool Popup::IsOpen() const { return GetBoolOr(&ANNOT_DICT, SDF::e_Open, false); }
void Popup::SetOpen(bool is_open) { ANNOT_DICT.PutBool(SDF::e_Open, is_open); }

}  // namespace flx::PDF::Annots
