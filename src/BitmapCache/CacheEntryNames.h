#pragma once
#include "Common/Text/UString.h"

// The files of cached pictures. Their names are safe on every file system, and the same in every process.
namespace flx::Common {

// The key's UTF-8 bytes up to the first zero, with "_" for each run of characters that file names mustn't
// have.
UString SanitizeKey(const UString& key);
// The sanitized key, or 16 hexadecimal digits for a long one.
UString GetEntryFileName(const UString& key);
UString GetEntryPath(const UString& directory, const UString& entry_name);

}  // namespace flx::Common
