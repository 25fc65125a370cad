#include "PDF/Base/DocLock.h"

#include "SDF/DocImpl.h"

namespace flx::PDF {

DocLock::DocLock(SDF::SDFDoc* doc, bool exclusive, const std::atomic<bool>* cancel)
    : mp_doc(doc), m_exclusive(exclusive) {
  if (!doc) return;
  SDF::DocImpl& impl = doc->GetImpl();
  if (!cancel) {
    exclusive ? impl.Lock() : impl.LockRead();
    m_locked = true;
  }
  // Short enough for a cancel to be felt as immediate.
  constexpr int attempt_milliseconds = 10;
  while (!m_locked && !*cancel)
    m_locked = exclusive ? impl.TryLock(attempt_milliseconds) : impl.TryLockRead(attempt_milliseconds);
}

DocLock::~DocLock() {
  try {
    Unlock();
  } catch (...) {
    // There is no one left to tell.
  }
}

void DocLock::Unlock() {
  if (!m_locked) return;
  m_exclusive ? mp_doc->GetImpl().Unlock() : mp_doc->GetImpl().UnlockRead();
  m_locked = false;
  if (mp_listener) mp_listener->OnUnlock();
}

}  // namespace flx::PDF
