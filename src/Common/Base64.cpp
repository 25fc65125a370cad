/*
 * Turns bytes into Base64 text by packing up to three at a time into a 24-bit number and writing
 * that as four digits of six bits.
 */
#include "Common/Base64.h"

#include <algorithm>
#include <cstddef>

namespace flx::Common {

std::string Base64Encode(std::span<const std::uint8_t> bytes) {
  static constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (; !bytes.empty(); bytes = bytes.subspan(std::min<std::size_t>(3, bytes.size()))) {
    // Absent bytes count as 0: the single byte 0x4D gives 0x4D0000, digits 19 and 16, hence
    // "TQ==".
    const unsigned group =
        bytes[0] << 16 | (bytes.size() > 1 ? bytes[1] << 8 : 0) | (bytes.size() > 2 ? bytes[2] : 0);
    text += digits[group >> 18];
    text += digits[group >> 12 & 63];
    text += bytes.size() > 1 ? digits[group >> 6 & 63] : '=';
    text += bytes.size() > 2 ? digits[group & 63] : '=';
  }
  return text;
}

}  // namespace flx::Common
