/*
 * Turns bytes into Base64 text three at a time, and text back into bytes through a small bit
 * buffer that hands out a byte whenever it holds eight bits.
 */
#include "Common/Text/Base64.h"

#include <algorithm>
#include <cstddef>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

constexpr std::string_view s_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

std::string Base64Encode(std::span<const std::uint8_t> bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (; !bytes.empty(); bytes = bytes.subspan(std::min<std::size_t>(3, bytes.size()))) {
    // Absent bytes count as zero bits: the single byte 0x4D gives the digits 19 and 16, so "TQ==".
    const unsigned group =
        bytes[0] << 16 | (bytes.size() > 1 ? bytes[1] << 8 : 0) | (bytes.size() > 2 ? bytes[2] : 0);
    text += s_digits[group >> 18];
    text += s_digits[group >> 12 & 63];
    text += bytes.size() > 1 ? s_digits[group >> 6 & 63] : '=';
    text += bytes.size() > 2 ? s_digits[group & 63] : '=';
  }
  return text;
}

std::vector<std::uint8_t> Base64Decode(std::string_view text) {
  std::vector<std::uint8_t> bytes;
  bytes.reserve(text.size() / 4 * 3);
  unsigned bits = 0, bit_count = 0;
  for (const char c : text) {
    if (c == '=' || c == ' ' || (c >= '\t' && c <= '\r')) continue;
    const std::size_t digit = s_digits.find(c);
    FLX_CHECK(digit != s_digits.npos, "attempt to decode a value not in base64 char set");
    // At most 12 bits are pending here, so 16 are enough.
    bits = (bits << 6 | digit) & 0xFFFF;
    bit_count += 6;
    if (bit_count < 8) continue;
    bit_count -= 8;
    bytes.push_back(static_cast<std::uint8_t>(bits >> bit_count));
  }
  // Bits short of a byte are dropped: "TQ" carries 12, of which 4 go.
  return bytes;
}

}  // namespace flx::Common
