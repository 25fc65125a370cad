#include "FDF/FDFField.h"

#include "FDF/FieldPathWalk.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::FDF {

UString FDFField::GetName() const {
  std::vector<const SDF::Obj*> path;
  const SDF::Obj* kids = mp_root;
  for (const std::size_t index : m_place) {
    if (!kids || !kids->IsArray() || index >= kids->Size()) break;
    path.push_back(kids->GetAt(index));
    kids = path.back()->IsDict() ? path.back()->FindObj(SDF::e_Kids) : nullptr;
  }
  if (!path.empty() && path.size() == m_place.size() && path.back()->IsEqual(mp_leaf_node))
    return JoinFieldNames(path);

  FieldPathWalk walk(mp_root);
  while (const SDF::Obj* const node = walk.Next()) {
    if (node->IsEqual(mp_leaf_node)) return walk.GetName();
  }
  return {};
}

UString FDFField::GetPartialName() const { return SDF::GetText(FindAttribute("T")); }

SDF::Obj* FDFField::FindAttribute(const char* key) const { return SDF::Require(mp_leaf_node).FindObj(key); }

void FDFField::SetValue(SDF::Obj* value) {
  SDF::PutValue(SDF::Require(mp_leaf_node), SDF::e_V, &SDF::Require(value));
}

}  // namespace flx::FDF
