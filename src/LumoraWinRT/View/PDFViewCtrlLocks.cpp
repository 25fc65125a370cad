// Locking the shown document, from any thread.
#include <algorithm>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

bool PDFViewCtrlImpl::LockDoc(bool cancel_threads) {
  return Guard([&] {
    if (!cancel_threads) return m_doc_locks.Lock(LockLevels::e_write);
    try {
      return m_doc_locks.LockStopped();
    } catch (...) {
      // A lock that failed has no UnlockDoc to follow it, so what it stopped must be picked up
      // again here.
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
  // A negative wait counts as none: -5 is passed on as 0.
  return Guard([&] { return m_doc_locks.TryLock(LockLevels::e_write, std::max(milliseconds, 0)); });
}

bool PDFViewCtrlImpl::LockDocRead() {
  return Guard([&] { return m_doc_locks.Lock(LockLevels::e_read); });
}

void PDFViewCtrlImpl::UnlockDocRead() {
  Guard([&] { m_doc_locks.Unlock(LockLevels::e_read); });
}

bool PDFViewCtrlImpl::TryLockDocRead(std::int32_t milliseconds) {
  return Guard([&] { return m_doc_locks.TryLock(LockLevels::e_read, milliseconds); });
}

void PDFViewCtrlImpl::RefreshStopped() {
  // The locks are used from any thread, while RefreshView belongs on the UI thread, so it is
  // posted and not called. Unless something was stopped, nothing is posted.
  if (m_doc_locks.TakeStopped()) Post([](PDFViewCtrlImpl& self) { self.RefreshView(); });
}

}  // namespace folivex::Internal
