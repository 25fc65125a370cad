#pragma once
#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include <folivex/PDF/PDFDoc.h>

#include "LumoraWinRT/Base/Lifetime.h"
#include "LumoraWinRT/SDF/LockLevels.h"
#include "LumoraWinRT/View/Engine/ViewContext.h"

namespace folivex::Internal {

// The locks that an app takes on the shown document, from any thread. Each is given back to the document that
// it was taken on, also when the view has another one by then, or none.
class DocLocks {
public:
  // On the UI thread, whenever the view gets or loses a document or its engine. Null for none.
  void SetView(ViewEngine* engine, const Ref<PDF::PDFDoc>& doc);

  // These run in a guard, and fail once the engine has gone; but what is locked can always be unlocked. Those
  // that lock are false when there is no document.
  bool Lock(LockLevels::Level level) { return Take(GetShown(), level); }
  bool TryLock(LockLevels::Level level, int milliseconds);
  // Ends the view's work first, so that nobody has to wait for it.
  bool LockStopped();
  // The thread's last lock of the kind.
  void Unlock(LockLevels::Level level);
  // Whether the view's work was ended since the last call.
  bool TakeStopped() { return m_has_stopped.exchange(false); }

private:
  struct Target {
    LifetimePtr lifetime;
    flx::SDF::SDFDoc* doc = nullptr;
  };
  struct Held {
    std::thread::id thread;
    LockLevels::Level level;
    Target target;
  };

  // Pinned for the current call.
  Target GetShown();
  bool Take(const Target& target, LockLevels::Level level);
  void Note(const Target& target, LockLevels::Level level);

  std::atomic<bool> m_has_stopped = false;
  // Never held while waiting for a document.
  std::mutex m_mutex;
  ViewEngine* mp_engine = nullptr;
  Target m_shown;
  std::vector<Held> m_held;
};

}  // namespace folivex::Internal
