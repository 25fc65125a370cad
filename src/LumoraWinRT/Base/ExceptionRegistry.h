#pragma once
#include <cstdint>
#include <optional>

#include <folivex/Runtime/Object.h>

namespace flx::Common {
class Exception;
}

namespace folivex::Internal {

// The latest failures of the core, each under a code of its own, by which apps ask for it again. The same
// failure has the same code. Safe to call from any thread.
HResult RegisterCoreException(const flx::Common::Exception& failure);
std::optional<flx::Common::Exception> FindCoreException(HResult result);

}  // namespace folivex::Internal
