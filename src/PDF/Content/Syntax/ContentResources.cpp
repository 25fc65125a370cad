/*
 * Looks a name up through the stack of resource levels, from the last pushed to the first. Find
 * does the search with FindResourceCategory. GetResource and GetFont build on it and differ in
 * what follows a miss: an exception at once, or first a try with the document's default font.
 */
#include "PDF/Content/Syntax/ContentResources.h"

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"

namespace flx::PDF {

SDF::Obj* ContentResources::Find(SDF::StdName category, const SDF::Name& name, int* level) const {
  // With three levels, i is 2, 1 and then 0 in the body.
  for (std::size_t i = m_levels.size(); i-- > 0;) {
    const SDF::Obj* const names = FindResourceCategory(m_levels[i], category);
    // A level that has the category but not the name doesn't end the search.
    if (SDF::Obj* const found = names ? names->FindObj(name) : nullptr) {
      if (level) *level = static_cast<int>(i);
      return found;
    }
  }
  if (level) *level = -1;
  return nullptr;
}

SDF::Obj* ContentResources::GetResource(SDF::StdName category, const SDF::Name& name, int* level) const {
  SDF::Obj* const res = Find(category, name, level);
  FLX_CHECK_AS(MissingResourceException, res, "Missing resource");
  return res;
}

SDF::Obj* ContentResources::GetFont(const SDF::Name& name) const {
  SDF::Obj* res = Find(SDF::e_Font, name);
  if (!res && mp_doc) res = mp_doc->GetImpl().GetDefaultFontObj();
  FLX_CHECK(res, "Missing resource");
  return res;
}

SDF::Obj* FindResourceCategory(const SDF::Obj* resources, SDF::StdName category) {
  // Some programs write the resources as a stream.
  if (!resources || !(resources->IsDict() || resources->IsStream())) return nullptr;
  SDF::Obj* const names = resources->FindObj(category);
  return names && names->IsDict() ? names : nullptr;
}

}  // namespace flx::PDF
