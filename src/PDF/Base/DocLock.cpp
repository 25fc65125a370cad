#include "PDF/Base/DocLock.h"

#include "SDF/DocImpl.h"

namespace flx::PDF {

DocLock::DocLock(SDF::SDFDoc* doc, bool exclusive) : mp_doc(doc), m_exclusive(exclusive) {
  if (!doc) return;
  exclusive ? doc->GetImpl().Lock() : doc->GetImpl().LockRead();
  m_locked = true;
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
