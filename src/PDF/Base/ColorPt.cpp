/*
 * Manages where a colour's components are stored: inside the object at first, on the heap once
 * there are more than four. As the pointer may lead into the object itself, copies and moves must
 * set it anew.
 */
#include "PDF/Base/ColorPt.h"

#include <algorithm>

namespace flx::PDF {

ColorPt::ColorPt(const ColorPt& other) {
  // A copy of a short colour on the heap goes there too, or the two would differ.
  if (!other.IsInline()) AllocateHeap(other.HeapCount());
  std::copy_n(other.mp_components, other.Count(), mp_components);
}

ColorPt::ColorPt(ColorPt&& other) noexcept { TakeFrom(other); }

void ColorPt::AssignLong(const ColorPt& other) {
  SetColorantNum(other.Count());
  std::copy_n(other.mp_components, other.Count(), mp_components);
}

ColorPt& ColorPt::operator=(ColorPt&& other) noexcept {
  // Moving a colour to itself would free the components it is about to take.
  if (this == &other) return *this;
  FreeHeap();
  TakeFrom(other);
  return *this;
}

void ColorPt::SetColorantNum(int count) {
  // Shrinking from 6 to 2 changes only the count; the capacity stays 6, so growing to 5 allocates
  // nothing.
  if (count > (IsInline() ? 4 : HeapCapacity())) {
    AllocateHeap(count);
  } else if (!IsInline()) {
    m_inline[0] = count;
  }
}

bool ColorPt::operator==(const ColorPt& other) const {
  return IsInline() == other.IsInline() && Count() == other.Count() &&
         std::equal(mp_components, mp_components + Count(), other.mp_components);
}

void ColorPt::AllocateHeap(int count) {
  auto* components = new double[static_cast<unsigned>(count)]();
  // The old values and count must be read before m_inline is overwritten, since it may hold them.
  std::copy_n(mp_components, std::min(count, Count()), components);
  FreeHeap();
  mp_components = components;
  m_inline[0] = m_inline[1] = count;
}

// Leaves the other one with four zero components.
void ColorPt::TakeFrom(ColorPt& other) noexcept {
  std::copy_n(other.m_inline, 4, m_inline);
  mp_components = other.IsInline() ? m_inline : other.mp_components;
  other.mp_components = other.m_inline;
  std::fill_n(other.m_inline, 4, 0.0);
}

}  // namespace flx::PDF
