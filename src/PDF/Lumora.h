#pragma once
#include "Common/UString.h"

namespace flx {

// Settings of the whole process. Safe to call from any thread.
class Lumora {
public:
  // Removes what crashed processes left in the temporary folder. Only the first call does something, also
  // when it fails for want of such a folder.
  static void Initialize();

  // Throws when none was set: the system's own folder is never used unasked.
  static UString GetSystemTempPath();
  // Also removes what crashed processes left there.
  static void SetTempPath(const UString& path);

  // Where caches outlive the process. Empty until set.
  static UString GetPersistentCachePath();
  static void SetPersistentCachePath(const UString& path);

  // Takes the resource file or its folder. "none" goes without the file, and the answer is false.
  static bool SetResourcesPath(const UString& path);
  static UString GetResourcesPath();

  // ICC files for colours that bring no profile. Ignored while colour management is off.
  static void SetDefaultDeviceRGBProfile(const UString& path);
  static void SetDefaultDeviceCMYKProfile(const UString& path);
};

}  // namespace flx
