#pragma once
#include <string>
#include <string_view>

#include "Filters/CodecTestTools.h"

namespace flx::Filters {

// "0011 1" as bytes; the last one is filled with zeros.
inline ByteVector Bits(std::string_view text) {
  ByteVector bytes;
  int count = 0;
  for (const char c : text) {
    if (c == ' ') continue;
    if (count % 8 == 0) bytes.push_back(0);
    if (c == '1') bytes.back() |= 0x80 >> count % 8;
    ++count;
  }
  return bytes;
}

// Rows of 8 pixels, black ones as '#'.
inline std::string Picture(const ByteVector& rows) {
  std::string text;
  for (const std::uint8_t row : rows) {
    for (int i = 0; i < 8; ++i) text += row & 0x80 >> i ? '#' : '.';
    text += ' ';
  }
  return text;
}

}  // namespace flx::Filters
