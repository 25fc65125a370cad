#include "Common/Text/TextEncoding.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace flx {
namespace {

struct Mark {
  std::uint8_t bytes[4];
  std::size_t length;
};

// By half the number of the encoding.
constexpr Mark s_marks[] = {
    {{0xEF, 0xBB, 0xBF}, 3},       {{0xFF, 0xFE}, 2}, {{0xFE, 0xFF}, 2}, {{0xFF, 0xFE, 0x00, 0x00}, 4},
    {{0x00, 0x00, 0xFE, 0xFF}, 4},
};

// How many continuation bytes follow the lead byte, or -1.
int ContinuationCount(std::uint8_t lead) {
  if (lead < 0x80) return 0;
  if (lead < 0xC2 || lead > 0xF4) return -1;
  return lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
}

// Text in UTF-32 has nothing but zeros and small numbers in two bytes of each unit.
TextEncoding GuessUTF32(std::span<const std::uint8_t> bytes) {
  const std::size_t end = bytes.size() / 4 * 4;
  if (end == 0) return TextEncoding::e_unknown;
  bool big_endian = true;
  bool little_endian = true;
  for (std::size_t i = 0; i < end; i += 4) {
    big_endian = big_endian && bytes[i] == 0 && bytes[i + 1] <= 0x80;
    little_endian = little_endian && bytes[i + 2] <= 0x80 && bytes[i + 3] == 0;
  }
  return big_endian      ? TextEncoding::e_utf32be
         : little_endian ? TextEncoding::e_utf32le
                         : TextEncoding::e_unknown;
}

// In UTF-16, one byte of each letter names the script; those whose letters could pass for 8-bit text have
// numbers below the space. Zeros that strayed into 8-bit text are fewer.
bool HasScriptBytes(std::span<const std::uint8_t> bytes) {
  std::size_t pair_count = 0;
  std::size_t script_count = 0;
  for (std::size_t i = 0; i < bytes.size(); i += 2, ++pair_count)
    script_count += bytes[i] < ' ' || (i + 1 < bytes.size() && bytes[i + 1] < ' ');
  return script_count * 2 >= pair_count;
}

// More ASCII letters than UTF-16 has room for.
bool IsMostlyASCII(std::span<const std::uint8_t> bytes) {
  const auto is_letter = [](std::uint8_t byte) {
    return byte == ' ' || ((byte | 0x20) >= 'a' && (byte | 0x20) <= 'z');
  };
  return std::count_if(bytes.begin(), bytes.end(), is_letter) > std::ssize(bytes) * 2 / 3;
}

}  // namespace

std::span<const std::uint8_t> GetBOM(TextEncoding encoding) {
  const auto code = static_cast<std::size_t>(encoding);
  if (code % 2 != 0 || code / 2 >= std::size(s_marks)) return {};
  return {s_marks[code / 2].bytes, s_marks[code / 2].length};
}

TextEncoding DetectBOM(std::span<const std::uint8_t> bytes) {
  // The mark of UTF-32LE starts with that of UTF-16LE.
  for (const TextEncoding encoding :
       {TextEncoding::e_utf8_bom, TextEncoding::e_utf32le_bom, TextEncoding::e_utf32be_bom,
        TextEncoding::e_utf16le_bom, TextEncoding::e_utf16be_bom}) {
    const std::span<const std::uint8_t> mark = GetBOM(encoding);
    if (bytes.size() >= mark.size() && std::equal(mark.begin(), mark.end(), bytes.begin())) return encoding;
  }
  return TextEncoding::e_unknown;
}

TextEncoding IsValidUTF8(std::span<const std::uint8_t> bytes) {
  if (std::find(bytes.begin(), bytes.end(), 0) != bytes.end() && HasScriptBytes(bytes))
    return TextEncoding::e_unknown;
  int expected = 0;
  for (const std::uint8_t byte : bytes) {
    if (expected > 0) {
      if ((byte & 0xC0) != 0x80) return TextEncoding::e_unknown;
      --expected;
    } else {
      expected = ContinuationCount(byte);
      if (expected < 0) return TextEncoding::e_unknown;
    }
  }
  return bytes.empty() ? TextEncoding::e_unknown : TextEncoding::e_utf8;
}

TextEncoding GuessUTF16(std::span<const std::uint8_t> bytes) {
  // Latin letters, digits and spaces are everywhere, and one of their two bytes is zero.
  std::size_t even_zeros = 0;
  std::size_t odd_zeros = 0;
  for (std::size_t i = 0; i < bytes.size(); i += 2) {
    const bool even = bytes[i] == 0;
    const bool odd = i + 1 < bytes.size() && bytes[i + 1] == 0;
    if (even && odd) return TextEncoding::e_unknown;
    even_zeros += even;
    odd_zeros += odd;
  }
  if (even_zeros == odd_zeros || IsMostlyASCII(bytes)) return TextEncoding::e_unknown;
  return even_zeros > odd_zeros ? TextEncoding::e_utf16be : TextEncoding::e_utf16le;
}

TextEncoding DetectTextEncoding(std::span<const std::uint8_t> bytes) {
  for (const auto step : {DetectBOM, IsValidUTF8, GuessUTF16}) {
    const TextEncoding encoding = step(bytes);
    if (encoding != TextEncoding::e_unknown) return encoding;
  }
  return GuessUTF32(bytes);
}

}  // namespace flx
