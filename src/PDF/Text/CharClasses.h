#pragma once
#include <cstddef>
#include <string_view>

#include "PDF/Base/UnicodeSpace.h"

namespace flx::PDF {

constexpr bool IsPunctuation(char16_t unit) {
  constexpr char16_t ranges[][2] = {{0x0021, 0x002F}, {0x003A, 0x0040}, {0x005B, 0x0060}, {0x007B, 0x007E},
                                    {0x00AD, 0x00AD}, {0x066A, 0x066D}, {0x2010, 0x2027}, {0x2030, 0x204D},
                                    {0x2190, 0x23FF}, {0x3099, 0x309C}, {0xFF01, 0xFF0F}, {0xFF1A, 0xFF20},
                                    {0xFF40, 0xFF40}, {0xFF5B, 0xFF5E}};
  for (const auto& [first, last] : ranges)
    if (unit <= last) return unit >= first;
  return false;
}

constexpr bool IsDigit(char16_t unit) { return unit >= u'0' && unit <= u'9'; }
// Also those of Persian and Urdu.
constexpr bool IsArabicDigit(char16_t unit) {
  return (unit >= 0x0660 && unit <= 0x0669) || (unit >= 0x06F0 && unit <= 0x06F9);
}
constexpr bool IsEnglishLetter(char16_t unit) {
  return (unit >= u'A' && unit <= u'Z') || (unit >= u'a' && unit <= u'z');
}

constexpr bool IsHyphen(char16_t unit) {
  return unit == u'-' || unit == 0x00AD || unit == 0x2010 || unit == 0x2011 || unit == 0xFF0D;
}

// Whether the character is a hyphen that ends a line of extracted text inside a word: only then is the word
// joined with the start of the next line.
constexpr bool IsLineEndHyphen(std::u16string_view text, std::size_t index) {
  return index > 0 && index + 1 < text.size() && text[index + 1] == u'\n' && IsHyphen(text[index]) &&
         !IsUnicodeSpace(text[index - 1]);
}

constexpr bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
constexpr bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

}  // namespace flx::PDF
