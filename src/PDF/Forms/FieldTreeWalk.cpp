/*
 * Walks a field tree depth first with a stack of open arrays, where the caller decides after each
 * node whether to go below it.
 */
#include "PDF/Forms/FieldTreeWalk.h"

#include "SDF/Ownership.h"

namespace flx::PDF::acroforms {

using SDF::Obj;

bool FieldTreeWalk::Push(Obj* kids) {
  if (!kids || !kids->IsArray() || kids->Size() == 0) return false;
  // True also for an array that was entered before, so its node isn't taken for a leaf, though
  // nothing is visited again.
  if (m_entered.insert(kids->GetDirect()).second) m_open.emplace_back(kids, 0);
  return true;
}

Obj* FieldTreeWalk::Next() {
  while (!m_open.empty()) {
    auto& [kids, next] = m_open.back();
    if (next >= kids->Size()) {
      m_open.pop_back();
      continue;
    }
    // Moves on before returning, so the walk resumes behind this node once its kids are done.
    mp_node = kids->GetAt(next++);
    if (mp_node->IsDict()) return mp_node;
  }
  return mp_node = nullptr;
}

bool FieldTreeWalk::Enter() { return Push(mp_node->FindObj(SDF::e_Kids)); }

Obj* FieldTreeWalk::MakeIndirect() const {
  // Must run before Enter, while the top array still holds the node.
  const auto& [siblings, next] = m_open.back();
  if (mp_node->IsIndirect()) return mp_node;
  Obj* const node = SDF::MakeElementIndirect(*siblings, next - 1);
  // Those below it couldn't refer to it so far.
  const Obj* const kids = node->FindObj(SDF::e_Kids);
  for (std::size_t i = 0; kids && kids->IsArray() && i < kids->Size(); ++i) {
    Obj* const kid = kids->GetAt(i);
    if (kid->IsDict() && !kid->FindObj(SDF::e_Parent)) kid->Put(SDF::e_Parent, node);
  }
  return node;
}

}  // namespace flx::PDF::acroforms
