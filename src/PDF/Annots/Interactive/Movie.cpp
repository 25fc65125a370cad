#include "PDF/Annots/Interactive/Movie.h"

#include "PDF/Annots/Entries.h"

namespace flx::PDF::Annots {

Movie Movie::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Movie(Annot::Create(doc, e_Movie, rect).GetSDFObj());
}

UString Movie::GetTitle() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_T)); }
void Movie::SetTitle(const UString& title) { ANNOT_DICT.PutText(SDF::e_T, title); }
// A dictionary says how.
bool Movie::IsToBePlayed() const {
  return SDF::FindDict(&ANNOT_DICT, SDF::e_A) || GetBoolOr(mp_obj, SDF::e_A, false);
}
void Movie::SetToBePlayed(bool is_played) { ANNOT_DICT.PutBool(SDF::e_A, is_played); }

}  // namespace flx::PDF::Annots
