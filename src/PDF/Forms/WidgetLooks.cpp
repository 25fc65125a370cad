/*
 * Reads a widget's rotation and gives the widget appearance dictionaries of its own.
 */
#include "PDF/Forms/WidgetLooks.h"

#include <cmath>

#include "PDF/Annots/Entries.h"

namespace flx::PDF::acroforms {

namespace {

SDF::Obj* UnshareDict(SDF::Obj* holder, const SDF::Name& key) {
  SDF::Obj* const dict = SDF::FindDict(holder, key);
  // Only an indirect dictionary can have several holders, so a direct one stays.
  return dict && dict->IsIndirect() ? holder->PutClone(key, dict->GetDirect()) : dict;
}

}  // namespace

Page::Rotate GetMKRotation(const SDF::Obj& widget) {
  const double turns =
      std::fmod(Annots::GetNumberOr(SDF::FindDict(&widget, SDF::e_MK), SDF::e_R, 0), 360) / 90;
  // An angle of -90 gives -1 turn, and adding 4 makes that 3 rather than a negative value.
  return turns == std::trunc(turns) ? static_cast<Page::Rotate>((static_cast<int>(turns) + 4) % 4)
                                    : Page::e_0;
}

void UnshareAppearances(SDF::Obj& widget) { UnshareDict(UnshareDict(&widget, SDF::e_AP), SDF::e_N); }

}  // namespace flx::PDF::acroforms
