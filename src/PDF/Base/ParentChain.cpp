#include "PDF/Base/ParentChain.h"

#include "SDF/Obj.h"

namespace flx::PDF {

void ParentChain::MoveUp() {
  SDF::Obj* const parent = mp_node->FindObj(SDF::e_Parent);
  // The checkpoints get ever further apart, so that one of them is in the circle and far enough back.
  const bool is_new = parent && parent->IsDict() && !parent->IsEqual(mp_checkpoint);
  mp_node = is_new ? parent : nullptr;
  if (++m_steps < m_next_checkpoint) return;
  m_next_checkpoint *= 2;
  mp_checkpoint = mp_node;
}

}  // namespace flx::PDF
