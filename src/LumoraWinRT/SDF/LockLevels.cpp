#include "LumoraWinRT/SDF/LockLevels.h"

#include <algorithm>
#include <exception>
#include <vector>

#include "LumoraWinRT/Base/Frame.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal::LockLevels {

namespace {

struct HeldLevel {
  Lifetime* lifetime;
  flx::SDF::DocImpl* doc;
  Level level;
};

void ReleaseInCore(flx::SDF::DocImpl& doc, Level level) {
  if (level == e_read)
    doc.UnlockRead();
  else
    doc.Unlock();
}

// The levels of a thread, the last one taken at the end.
struct HeldLevels : std::vector<HeldLevel> {
  // What a failure kept the thread from releasing would stay locked for ever.
  ~HeldLevels() {
    while (!empty()) {
      const HeldLevel held = back();
      pop_back();
      try {
        ReleaseInCore(*held.doc, held.level);
      } catch (const std::exception&) {
        // There is no one left to tell.
      }
      held.lifetime->Unpin();
    }
  }
};
thread_local HeldLevels held_levels;

void Keep(const HeldLevel& taken) {
  // It may have been closed while this thread waited.
  if (taken.lifetime->IsClosed()) {
    ReleaseInCore(*taken.doc, taken.level);
    ThrowClosed();
  }
  held_levels.push_back(taken);
  taken.lifetime->PinAgain();
}

}  // namespace

void Take(Lifetime& lifetime, flx::SDF::DocImpl& doc, Level level) {
  if (level == e_read)
    doc.LockRead();
  else
    doc.Lock();
  Keep({&lifetime, &doc, level});
}

bool TryTake(Lifetime& lifetime, flx::SDF::DocImpl& doc, std::int32_t milliseconds, Level level) {
  if (!(level == e_read ? doc.TryLockRead(milliseconds) : doc.TryLock(milliseconds))) return false;
  Keep({&lifetime, &doc, level});
  return true;
}

bool Release(const Lifetime* lifetime, Level level) {
  const auto held = std::find_if(held_levels.rbegin(), held_levels.rend(), [&](const HeldLevel& taken) {
    return taken.lifetime == lifetime && taken.level == level;
  });
  if (held == held_levels.rend()) return false;
  const HeldLevel released = *held;
  ReleaseInCore(*released.doc, level);
  held_levels.erase(std::prev(held.base()));
  // The document may go with this.
  released.lifetime->Unpin();
  return true;
}

}  // namespace folivex::Internal::LockLevels

namespace folivex::Internal {

void HeldPins::OnWait() const {
  for (const LockLevels::HeldLevel& held : LockLevels::held_levels)
    for (const LifetimePtr& needed : m_lifetimes)
      m_is_blocked = m_is_blocked || needed.Get() == held.lifetime;
}

CallLock::CallLock(flx::SDF::SDFDoc& doc) : m_lock(&doc, true, Frame::GetCurrent().GetBlockedFlag()) {
  if (!m_lock.IsHeld())
    throw Exception(
        E_FAIL, "This can't end while the thread that waits for it has the document locked: unlock it first");
}

}  // namespace folivex::Internal
