#pragma once
#include "SDF/DocImpl.h"

namespace flx::PDF {

// Never waits: the writer might be waiting for a reader of this build.
class TryReadLock {
public:
  explicit TryReadLock(SDF::DocImpl& doc) : m_doc(doc), m_is_held(doc.TryLockRead(0)) {}
  TryReadLock(const TryReadLock&) = delete;
  TryReadLock& operator=(const TryReadLock&) = delete;
  ~TryReadLock() {
    if (m_is_held) m_doc.UnlockRead();
  }

  bool IsHeld() const { return m_is_held; }

private:
  SDF::DocImpl& m_doc;
  const bool m_is_held;
};

}  // namespace flx::PDF
