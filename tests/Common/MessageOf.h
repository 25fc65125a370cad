#pragma once
#include <string>

#include "Common/Exception.h"

namespace flx {

// What the call throws.
template <class Call>
std::string MessageOf(const Call& call) {
  try {
    call();
  } catch (const Common::Exception& e) {
    return e.GetMessage();
  }
  return "no exception";
}

}  // namespace flx
