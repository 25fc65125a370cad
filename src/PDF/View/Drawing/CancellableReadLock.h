#pragma once
#include <atomic>

namespace flx::PDF {
class PDFDoc;

// How a view's own threads lock the document for reading. They must be able to give up, since whoever holds
// the lock may be waiting for them to end.
class CancellableReadLock {
public:
  CancellableReadLock(const PDFDoc& doc, const std::atomic<bool>& cancel);
  ~CancellableReadLock();
  CancellableReadLock(const CancellableReadLock&) = delete;
  CancellableReadLock& operator=(const CancellableReadLock&) = delete;

  // False when the flag was set first.
  bool IsHeld() const { return m_is_held; }

private:
  const PDFDoc& m_doc;
  bool m_is_held = false;
};

}  // namespace flx::PDF
