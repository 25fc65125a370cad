#pragma once
#include <cstdlib>
#include <string>

namespace flx::Platform {

// The folder for temporary files that users expect: that of TMPDIR, else /tmp.
inline std::string GetTempFolder() {
  const char* const folder = std::getenv("TMPDIR");
  return folder && *folder ? folder : "/tmp";
}

}  // namespace flx::Platform
