#include "FDF/FieldPathWalk.h"

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::FDF {

SDF::Obj* FieldPathWalk::Next() {
  SDF::Obj* const node = m_walk.Next();
  m_path.resize(m_walk.GetLevel());
  if (!node) return nullptr;
  FLX_CHECK(m_path.size() <= g_max_field_levels, "Exceeds maximum nesting level");
  m_path.back() = node;
  m_is_leaf = !m_walk.Enter();
  return node;
}

UString FieldPathWalk::GetName() const {
  std::u16string name;
  for (std::size_t i = 0; i < m_path.size(); ++i) {
    const SDF::Obj* const part = m_path[i]->FindObj(SDF::e_T);
    if (part && i > 0) name += u'.';
    name += SDF::GetText(part).Units();
  }
  return UString(std::move(name));
}

}  // namespace flx::FDF
