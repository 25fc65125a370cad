#pragma once
#include <atomic>

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {

// Holds a document's lock for a scope. Threads that share a document take it to read, or exclusively to
// change or save it. One thread may take it several times, but no exclusive lock below one for reading.
class DocLock {
public:
  // Told after the lock is released.
  class Listener {
  public:
    virtual ~Listener() = default;
    virtual void OnUnlock() = 0;
  };

  // Null locks nothing. With a flag, the thread gives up once that is set: whoever holds the lock may be
  // waiting for it to end.
  DocLock(SDF::SDFDoc* doc, bool exclusive, const std::atomic<bool>* cancel = nullptr);
  ~DocLock();
  DocLock(const DocLock&) = delete;
  DocLock& operator=(const DocLock&) = delete;

  // False without a document, when the flag was set first, and after Unlock.
  bool IsHeld() const { return m_locked; }
  // Releases the lock early.
  void Unlock();
  // Null for none.
  void SetListener(Listener* listener) { mp_listener = listener; }

private:
  SDF::SDFDoc* const mp_doc;
  bool m_locked = false;
  const bool m_exclusive;
  Listener* mp_listener = nullptr;
};

}  // namespace flx::PDF
