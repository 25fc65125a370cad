// Locking the shown document, from any thread.
#include <algorithm>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::LockDoc(bool cancel_threads) {
  Guard([&] {
    if (!cancel_threads) return m_doc_locks.Lock(LockLevels::e_write);
    try {
      m_doc_locks.LockStopped();
    } catch (...) {
      RefreshStopped();
      throw;
    }
  });
}

void PDFViewCtrlImpl::UnlockDoc() {
  Guard([&] {
    m_doc_locks.Unlock(LockLevels::e_write);
    RefreshStopped();
  });
}

bool PDFViewCtrlImpl::TryLockDoc(std::int32_t milliseconds) {
  return Guard([&] { return m_doc_locks.TryLock(LockLevels::e_write, std::max(milliseconds, 0)); });
}

void PDFViewCtrlImpl::LockDocRead() {
  Guard([&] { m_doc_locks.Lock(LockLevels::e_read); });
}

void PDFViewCtrlImpl::UnlockDocRead() {
  Guard([&] { m_doc_locks.Unlock(LockLevels::e_read); });
}

bool PDFViewCtrlImpl::TryLockDocRead(std::int32_t milliseconds) {
  return Guard([&] { return m_doc_locks.TryLock(LockLevels::e_read, milliseconds); });
}

void PDFViewCtrlImpl::RefreshStopped() {
  if (m_doc_locks.TakeStopped()) Post([](PDFViewCtrlImpl& self) { self.RefreshView(); });
}

}  // namespace folivex::Internal
