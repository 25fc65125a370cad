/*
 * Exchanges a related colour space without stopping its readers: writers take the mutex, while
 * readers just load a pointer.
 */
#include "PDF/Color/RelatedSpace.h"

#include <algorithm>
#include <utility>

namespace flx::PDF::Color {

RelatedSpace::RelatedSpace(ColorSpace space) {
  m_spaces.push_back(std::move(space));
  mp_current = &m_spaces.back();
}

void RelatedSpace::Replace(const ColorSpace& space) {
  const std::lock_guard lock(m_mutex);
  const auto count = [](const ColorSpace& s) { return s ? s.GetComponentNum() : 0; };
  if (count(space) != count(Get())) return;
  auto known = std::find_if(m_spaces.begin(), m_spaces.end(),
                            [&](const ColorSpace& s) { return s.Get() == space.Get(); });
  // Inserting into a list moves no other element, so references from Get stay valid. Reusing a
  // known space keeps repeated exchanges from growing it.
  if (known == m_spaces.end()) known = m_spaces.insert(known, space);
  mp_current.store(&*known, std::memory_order_release);
}

}  // namespace flx::PDF::Color
