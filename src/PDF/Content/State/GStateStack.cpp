/*
 * Pushes by copying into a slot and pops by emptying it, with mp_current kept on the slot below
 * m_size.
 */
#include "PDF/Content/State/GStateStack.h"

#include <cassert>

namespace flx::PDF {

void GStateStack::Push(const GStateImpl& state) {
  if (m_size == m_states.size()) {
    m_states.push_back(std::make_unique<GStateImpl>(state));
  } else {
    *m_states[m_size] = state;
  }
  // Only after the copy, which needs the transform if the state is the current one.
  if (mp_current) mp_current->ClearTransform();
  mp_current = m_states[m_size++].get();
}

void GStateStack::Pop() {
  assert(m_size >= 2);
  mp_current->ReleaseResources();
  --m_size;
  mp_current = m_states[m_size - 1].get();
}

void GStateStack::Clear() {
  while (m_size > 0) m_states[--m_size]->ReleaseResources();
  mp_current = nullptr;
}

}  // namespace flx::PDF
