#include "PDF/View/Drawing/CancellableReadLock.h"

#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

CancellableReadLock::CancellableReadLock(const PDFDoc& doc, const std::atomic<bool>& cancel) : m_doc(doc) {
  // Short enough for a cancel to be felt as immediate.
  constexpr int attempt_milliseconds = 10;
  while (!m_is_held && !cancel) m_is_held = doc.GetSDFDoc().GetImpl().TryLockRead(attempt_milliseconds);
}

CancellableReadLock::~CancellableReadLock() {
  if (m_is_held) m_doc.GetSDFDoc().GetImpl().UnlockRead();
}

}  // namespace flx::PDF
