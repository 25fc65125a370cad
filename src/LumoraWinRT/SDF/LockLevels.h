#pragma once
#include <cstdint>

namespace flx::SDF {
class DocImpl;
}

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
}  // namespace folivex::Internal
