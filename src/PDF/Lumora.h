#pragma once
#include "Common/UString.h"

namespace flx {

// Settings of the whole process. Safe to call from any thread.
class Lumora {
public:
  // Throws when none was set: the system's own folder is never used unasked.
  static UString GetSystemTempPath();
  // Also removes what crashed processes left there.
  static void SetTempPath(const UString& path);
};

}  // namespace flx
