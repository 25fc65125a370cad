#include "Common/Text/ValidUTF8.h"

#include <cstdint>

namespace flx {
namespace {

// The length of the character at the beginning; 0 when there is none.
std::size_t GetCharacterLength(std::string_view text) {
  const auto byte = [&](std::size_t i) { return static_cast<std::uint8_t>(text[i]); };
  const std::uint8_t lead = byte(0);
  if (lead < 0x80) return 1;
  const std::size_t length = lead < 0xC2 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF5 ? 4 : 0;
  if (length == 0 || length > text.size()) return 0;
  // The second byte also tells overlong forms, surrogates and what lies beyond Unicode.
  const std::uint8_t low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  const std::uint8_t high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  if (byte(1) < low || byte(1) > high) return 0;
  for (std::size_t i = 2; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
  }
  return length;
}

}  // namespace

std::size_t CountValidUTF8(std::string_view text) {
  std::size_t count = 0;
  while (count < text.size()) {
    const std::size_t length = GetCharacterLength(text.substr(count));
    if (length == 0) break;
    count += length;
  }
  return count;
}

std::string ToValidUTF8(std::string_view text) {
  std::string valid;
  for (;;) {
    const std::size_t count = CountValidUTF8(text);
    valid += text.substr(0, count);
    if (count == text.size()) return valid;
    valid += "\xEF\xBF\xBD";
    text.remove_prefix(count + 1);
  }
}

}  // namespace flx
