/*
 * Holds operands in parallel arrays of numbers and objects, in the slots from m_begin up to m_end.
 * A number gets an object only when MakeObj is asked for one.
 */
#include "PDF/Content/Operands.h"

namespace flx::PDF {

void Operands::Push(SDF::OwnedValue obj) {
  // Claims the slot first, so that m_end - 1 is the new operand's.
  Push(0.0);
  m_objects[m_end - 1] = std::move(obj);
  m_has_objects = true;
}

SDF::OwnedValue& Operands::MakeObj(std::size_t index) {
  SDF::OwnedValue& obj = m_objects[m_begin + index];
  // Stored in the slot, so a second call returns the same object.
  if (!obj) obj.reset(new SDF::Number(m_numbers[m_begin + index]));
  m_has_objects = true;
  return obj;
}

// The operands are the upper half of the arrays.
void Operands::MoveToFront() {
  std::copy(m_numbers.begin() + max_count, m_numbers.end(), m_numbers.begin());
  std::move(m_objects.begin() + max_count, m_objects.end(), m_objects.begin());
  m_begin = 0;
  m_end = max_count;
}

void Operands::DeleteObjects() {
  // Starts at 0 rather than m_begin, as slots in front of the current operands may still own
  // objects.
  for (std::size_t i = 0; i < m_end; ++i) m_objects[i].reset();
  m_has_objects = false;
}

}  // namespace flx::PDF
