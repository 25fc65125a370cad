#pragma once
#include <cstdint>
#include <span>

namespace flx {

// Each encoding without a mark follows its twin that starts with a byte-order mark.
enum class TextEncoding : std::int32_t {
  e_utf8_bom,
  e_utf8,
  e_utf16le_bom,
  e_utf16le,
  e_utf16be_bom,
  e_utf16be,
  e_utf32le_bom,
  e_utf32le,
  e_utf32be_bom,
  e_utf32be,
  e_unknown
};

// The mark that text of this encoding starts with; empty for the encodings without one.
std::span<const std::uint8_t> GetBOM(TextEncoding encoding);

// What the bytes of a text file, or its first bytes, are most likely written in.
TextEncoding DetectTextEncoding(std::span<const std::uint8_t> bytes);

// The steps of the detection. Each returns e_unknown when it can't tell.
TextEncoding DetectBOM(std::span<const std::uint8_t> bytes);
// The bytes may end within a character, and a few may be zero.
TextEncoding IsValidUTF8(std::span<const std::uint8_t> bytes);
TextEncoding GuessUTF16(std::span<const std::uint8_t> bytes);

}  // namespace flx
