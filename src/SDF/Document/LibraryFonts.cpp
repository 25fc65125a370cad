/*
 * Keeps the library fonts in a private dictionary of the catalog, made on demand, and removes it
 * once the fonts in it are completed.
 */
#include "SDF/DocImpl.h"
#include "SDF/Values.h"
#include "SDF/Write/SaveEdits.h"

namespace flx::SDF {

Obj* DocImpl::GetLibraryFonts(bool create) {
  if (!m_made_private_dict && !create) return nullptr;
  Obj& catalog = *GetRoot();
  // Until the flag is set, an entry already in the catalog isn't taken for this one.
  Obj* fonts = m_made_private_dict ? FindDict(FindDict(&catalog, s_private_key), e_Font) : nullptr;
  if (fonts || !create) return fonts;
  m_made_private_dict = true;
  return catalog.PutDict(s_private_key)->PutDict(e_Font);
}

void DocImpl::FinalizeLibraryFonts() {
  Obj* const catalog = GetTrailer()->FindObj(e_Root);
  if (!catalog) return;
  SaveEdits edits(*this);
  FinalizeLibraryFonts(*catalog, edits);
  edits.Keep();
}

void DocImpl::FinalizeLibraryFonts(Obj& catalog, SaveEdits& edits) {
  if (!FindUnloaded(catalog, s_private_key)) return;
  if (const Obj* const fonts = GetLibraryFonts(false)) CompleteLibraryFonts(*fonts, edits);
  // Put back below, so that the removal alone doesn't mark the catalog as modified.
  const bool was_modified = catalog.IsModified();
  edits.Erase(catalog, s_private_key);
  catalog.SetModified(was_modified);
}

}  // namespace flx::SDF
