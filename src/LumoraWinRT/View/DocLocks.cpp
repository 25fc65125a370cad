#include "LumoraWinRT/View/DocLocks.h"

#include <utility>

namespace folivex::Internal {

void DocLocks::SetView(ViewEngine* engine, LifetimePtr document) {
  const std::lock_guard lock(m_mutex);
  mp_engine = engine;
  // The old share goes after the mutex.
  std::swap(m_document, document);
}

}  // namespace folivex::Internal
