/*
 * Converts texts between the app's UTF-16 strings and the core's strings and bytes.
 */
#include "LumoraWinRT/Base/Conversions.h"

namespace folivex::Internal {

flx::UString Use(const String& text) { return flx::UString(text.Units().c_str()); }
String Wrap(const flx::UString& text) { return String(text.GetBuffer()); }
String Wrap(const std::string& text) { return String(text.c_str()); }
String Wrap(const char* text) { return String(text); }
String WrapPageText(std::u16string_view text) {
  std::u16string units(text);
  std::erase(units, u'\0');
  return String(std::move(units));
}
std::string ToAscii(const String& text) { return flx::UString(text.Units()).ConvertToAscii(); }
std::string ToUtf8(const String& text) { return flx::UString(text.Units()).ConvertToUtf8(); }

// "é" is C3 A9 in UTF-8 and becomes "%C3%A9". ASCII passes unchanged, so a "%" already there isn't
// escaped again.
std::string ToUri(const String& text) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string uri;
  for (const char c : ToUtf8(text)) {
    // Where char is signed, bytes from 0x80 up would be negative and pass the test for ASCII.
    const auto byte = static_cast<unsigned char>(c);
    if (byte < 0x80) {
      uri += c;
    } else {
      uri += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return uri;
}

}  // namespace folivex::Internal
