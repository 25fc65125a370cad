/*
 * Turns the key of a cached picture into a file path. SanitizeKey replaces what file names can't
 * hold, GetEntryFileName swaps a result of more than 100 units for a hash of it, and GetEntryPath
 * puts the directory before an entry's name and the extension after it.
 */
#include "BitmapCache/CacheEntryNames.h"

#include <cstdio>
#include <string_view>

namespace flx::Common {

UString SanitizeKey(const UString& key) {
  constexpr std::string_view forbidden = "?%*:|\"<>. \\/";
  std::string name;
  bool is_in_run = false;
  for (const char c : UString(key.ToWString()).ConvertToUtf8()) {
    const bool is_control = static_cast<unsigned char>(c) < ' ' || c == 0x7F;
    const bool is_forbidden = is_control || forbidden.find(c) != forbidden.npos;
    // Only the first character of a forbidden run adds an underscore: a?*b becomes a_b.
    if (!is_forbidden || !is_in_run) name += is_forbidden ? '_' : c;
    is_in_run = is_forbidden;
  }
  return {name, UString::e_bytes};
}

UString GetEntryFileName(const UString& key) {
  constexpr std::size_t max_length = 100;
  UString name = SanitizeKey(key);
  if (name.Length() <= max_length) return name;
  unsigned long long hash = 1125899906842597;
  // Overflow wraps at 64 bits, which 16 hexadecimal digits hold in full.
  for (const char16_t unit : name.Units()) hash = hash * 31 + unit;
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016llX", hash);
  return {digits, UString::e_bytes};
}

UString GetEntryPath(const UString& directory, const UString& entry_name) {
  const bool needs_separator = !directory.IsEmpty() && directory.Units().back() != '/';
  return directory + UString(needs_separator ? u"/" : u"") + entry_name + UString(u".png");
}

}  // namespace flx::Common
