#pragma once
#include <cstdint>
#include <string_view>

namespace flx::FontSupport {

// Decides the shapes of characters that these languages share.
enum class EastAsianLanguage : std::uint8_t {
  e_unknown,
  e_japanese,
  e_korean,
  e_simplified_chinese,
  e_traditional_chinese,
  e_hong_kong_chinese
};

// For a tag such as "zh-TW" or "zh-Hant". Unknown for all other languages.
EastAsianLanguage FindEastAsianLanguage(std::string_view tag);
// As fontconfig names it. Empty when unknown.
std::string_view GetFontconfigName(EastAsianLanguage language);
// Whether the languages share the character, or write it in a font of theirs.
bool IsEastAsian(char32_t character);

}  // namespace flx::FontSupport
