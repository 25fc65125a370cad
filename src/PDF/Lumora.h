#pragma once
#include "Common/Text/UString.h"

namespace flx {

// Settings of the whole process. Safe to call from any thread.
class Lumora {
public:
  // Lets web packages be opened from a server, and removes what crashed processes left in the temporary
  // folder. Only the first call does something, also when it fails for want of such a folder.
  static void Initialize();

  // Throws when none was set: the system's own folder is never used unasked.
  static UString GetSystemTempPath();
  static bool HasTempPath();
  // Also removes what crashed processes left there.
  static void SetTempPath(const UString& path);

  // Where caches outlive the process. Empty until set.
  static UString GetPersistentCachePath();
  static void SetPersistentCachePath(const UString& path);

  // Takes the resource file or its folder. "none" goes without the file, and the answer is false.
  static bool SetResourcesPath(const UString& path);
  static UString GetResourcesPath();

  // Font files for the fonts that documents don't embed; they hold for fonts not yet in use. Both throw when
  // the file can't be opened.
  //
  // For a font name, and for the families in the file. False when it holds no font.
  static bool RegisterFontFile(const char* font_name, const UString& path);
  // For all other fonts of a character collection: 1 Japan1, 2 Japan2, 3 GB1, 4 CNS1, 5 Korea1, 0 the rest.
  static bool SetOrderingFontFile(int ordering, const UString& path);

  // ICC files for colours that bring no profile. Ignored while colour management is off.
  static void SetDefaultDeviceRGBProfile(const UString& path);
  static void SetDefaultDeviceCMYKProfile(const UString& path);
};

}  // namespace flx
