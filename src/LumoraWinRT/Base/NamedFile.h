#pragma once
#include <folivex/Runtime/String.h>

#include "Common/Exception.h"

namespace folivex::Internal {

// The core's messages name no file. Call it while the failure is handled.
[[noreturn]] void RethrowNaming(const String& path, const flx::Common::Exception& failure);

// Runs the function, whose failures then name the file.
template <class F>
auto NamingFile(const String& path, F function) {
  try {
    return function();
  } catch (const flx::Common::Exception& failure) {
    RethrowNaming(path, failure);
  }
}

}  // namespace folivex::Internal
