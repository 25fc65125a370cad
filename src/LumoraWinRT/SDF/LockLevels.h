#pragma once
#include <cstdint>

#include "PDF/Base/DocLock.h"

namespace flx::SDF {
class DocImpl;
class SDFDoc;
}  // namespace flx::SDF

namespace folivex::Internal {
class Lifetime;

// The lock of a document, for apps. Each level keeps the document until its thread releases it, also when the
// document is closed meanwhile. All run in a guard, but for Release.
namespace LockLevels {

enum Level { e_read, e_write };

void Take(Lifetime& lifetime, flx::SDF::DocImpl& doc, Level level);
// False when the time runs out.
bool TryTake(Lifetime& lifetime, flx::SDF::DocImpl& doc, std::int32_t milliseconds, Level level = e_write);
// False when this thread has no such level. The Lifetime may be gone then.
bool Release(const Lifetime* lifetime, Level level);

}  // namespace LockLevels

// The write level for an asynchronous call. Fails when the app waits for the call while it keeps the lock.
class CallLock {
public:
  explicit CallLock(flx::SDF::SDFDoc& doc);

private:
  const flx::PDF::DocLock m_lock;
};

}  // namespace folivex::Internal
