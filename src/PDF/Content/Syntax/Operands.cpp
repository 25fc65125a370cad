/*
 * Manages the slots that hold objects, while a plain number stays in m_numbers until GetObj is
 * asked for it as an object.
 */
#include "PDF/Content/Syntax/Operands.h"

namespace flx::PDF {

void Operands::Push(SDF::OwnedValue obj) {
  PushBorrowed(*obj);
  // The index is taken after the push, which may have moved the slots.
  m_own_objects[m_end - 1] = std::move(obj);
}

const SDF::Obj& Operands::GetObj(std::size_t index) {
  const std::size_t slot = m_begin + index;
  if (!m_objects[slot]) {
    m_own_objects[slot].reset(new SDF::Number(m_numbers[slot]));
    m_objects[slot] = m_own_objects[slot].get();
    m_has_objects = true;
  }
  return *m_objects[slot];
}

SDF::OwnedValue Operands::Take(std::size_t index) {
  const SDF::Obj& obj = GetObj(index);
  m_objects[m_begin + index] = nullptr;
  SDF::OwnedValue& own = m_own_objects[m_begin + index];
  // Only a borrowed object is cloned, since GetObj has just made an owned one for a number.
  return own ? std::move(own) : SDF::OwnedValue(obj.Clone());
}

// The operands are the upper half of the arrays.
void Operands::MoveToFront() {
  std::copy(m_numbers.begin() + max_count, m_numbers.end(), m_numbers.begin());
  for (std::size_t i = 0; i < max_count; ++i) {
    // The null left behind marks the slot as a plain number when Push(double) uses it again.
    m_objects[i] = std::exchange(m_objects[max_count + i], nullptr);
    m_own_objects[i] = std::move(m_own_objects[max_count + i]);
  }
  m_begin = 0;
  m_end = max_count;
}

void Operands::DeleteObjects() {
  // Starts at 0 and not at m_begin, since dropped operands still hold their objects.
  for (std::size_t i = 0; i < m_end; ++i) {
    m_objects[i] = nullptr;
    m_own_objects[i].reset();
  }
  m_has_objects = false;
}

}  // namespace flx::PDF
