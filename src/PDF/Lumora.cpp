#include "PDF/Lumora.h"

#include <mutex>

#include "Common/Exception.h"
#include "SDF/TempFile.h"

namespace flx {

namespace {

std::mutex g_temp_path_mutex;
UString g_temp_path;

}  // namespace

UString Lumora::GetSystemTempPath() {
  const std::lock_guard lock(g_temp_path_mutex);
  if (g_temp_path.IsEmpty()) {
    throw Common::Exception("GetTempPathW(MAX_PATH, path_buf) != 0", __LINE__, __FILE__,
                            "flx::Lumora::GetSystemTempPath", "Could not open TEMP path");
  }
  return g_temp_path;
}

void Lumora::SetTempPath(const UString& path) {
  {
    const std::lock_guard lock(g_temp_path_mutex);
    g_temp_path = path;
  }
  if (path.IsEmpty()) return;
  SDF::TempFile::RemoveStaleFiles("Folivex");
  SDF::TempFile::RemoveStaleFiles("Flx");
}

}  // namespace flx
