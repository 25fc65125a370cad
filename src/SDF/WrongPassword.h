#pragma once
#include "Common/Exception.h"

namespace flx::SDF {

// Thrown where a document or a key stays closed, for want of a password or with a wrong one. Callers that can
// ask for another one catch it; its texts are those of the place.
class WrongPassword : public Common::Exception {
public:
  WrongPassword(const char* condition, int line, const char* file, const char* function, const char* message)
      : Exception(condition, line, file, function, message) {
    SetCause("The document needs a password");
  }
};

}  // namespace flx::SDF
