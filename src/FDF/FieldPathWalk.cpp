#include "FDF/FieldPathWalk.h"

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::FDF {

SDF::Obj* FieldPathWalk::Next() {
  SDF::Obj* const node = m_walk.Next();
  m_path.resize(m_walk.GetLevel());
  if (!node) return nullptr;
  FLX_CHECK(m_path.size() <= s_max_field_levels, "Exceeds maximum nesting level");
  m_path.back() = node;
  m_is_leaf = !m_walk.Enter();
  return node;
}

UString JoinFieldNames(std::span<const SDF::Obj* const> path) {
  std::u16string name;
  for (std::size_t i = 0; i < path.size(); ++i) {
    const SDF::Obj* const part = path[i]->FindObj(SDF::e_T);
    if (part && i > 0) name += u'.';
    name += SDF::GetText(part).Units();
  }
  return UString(std::move(name));
}

void FieldPathWalk::GetPlace(std::vector<std::size_t>& place) const {
  place.clear();
  for (std::size_t level = 1; level <= m_path.size(); ++level) place.push_back(m_walk.GetIndex(level));
}

}  // namespace flx::FDF
