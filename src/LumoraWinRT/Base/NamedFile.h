#pragma once
#include <string>

#include "Common/Exception.h"

namespace folivex::Internal {

// Runs the function, whose failures then name the file. The core's messages don't.
template <class F>
auto NamingFile(const std::string& path, F function) {
  try {
    return function();
  } catch (const flx::Common::Exception& failure) {
    throw flx::Common::Exception(failure.GetCondition().c_str(), failure.GetLine(),
                                 failure.GetSourceFile().c_str(), failure.GetFunction().c_str(),
                                 (path + ": " + failure.GetMessage()).c_str(), failure.GetCode());
  }
}

}  // namespace folivex::Internal
