/*
 * Reads and exchanges the base of a pattern space under a lock, handing out copies so that callers
 * needn't hold it.
 */
#include "PDF/Color/Pattern.h"

#include <mutex>

#include "SDF/Obj.h"

namespace flx::PDF::Color {

Pattern::Pattern(SDF::Obj* obj) : ColorSpaceImpl(obj) {
  // Without a second entry the base stays empty.
  if (obj->IsArray() && obj->Size() >= 2) m_base = ColorSpace(obj->GetAt(1));
}

ColorSpace Pattern::GetBaseColorSpace() const {
  const std::lock_guard lock(SDF::GetResourceMutex());
  return m_base;
}

void Pattern::SetBaseColorSpace(const ColorSpace& base) {
  const std::lock_guard lock(SDF::GetResourceMutex());
  m_base = base;
}

}  // namespace flx::PDF::Color
