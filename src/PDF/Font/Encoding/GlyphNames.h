#pragma once
#include <string_view>

namespace flx::PDF::Fnt {

// The text that the Adobe Glyph List gives for exactly this name: up to four characters, none above U+FFFF.
// Empty when the name isn't listed.
std::u16string_view GlyphNameToUnicode(std::string_view glyph_name);
// The same for the names of ZapfDingbats, such as "a1".
std::u16string_view DingbatNameToUnicode(std::string_view glyph_name);
// A listed name of the character, that of the standard fonts if they have it. Null when there is none.
const char* UnicodeToGlyphName(char32_t character);

// The glyph list gives small capitals, old-style figures and the like values for private use. Returns the
// plain character for those, and any other value as it is.
char16_t RemapPrivateUse(char16_t character);
inline bool HasPrivateUseMapping(char16_t character) { return RemapPrivateUse(character) != character; }

}  // namespace flx::PDF::Fnt
