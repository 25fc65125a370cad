#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace flx::PDF::Fnt {

// The glyph name of each code of a simple font; null where there is none.
using GlyphNameTable = std::array<const char*, 256>;

// The encodings of ISO 32000-1, Annex D. The last two are built into their fonts, and have no name in files.
enum EncodingKind {
  e_no_encoding,
  e_standard_encoding,
  e_win_ansi_encoding,
  e_mac_roman_encoding,
  e_mac_expert_encoding,
  e_symbol_encoding,
  e_zapf_dingbats_encoding,
};

// For a name such as "WinAnsiEncoding"; `e_no_encoding` for an unknown one.
EncodingKind FindEncodingKind(std::string_view name);
// Lives as long as the process. That of `e_no_encoding` names no glyph.
const GlyphNameTable& GetEncodingTable(EncodingKind kind);
// The glyph's first code in the Macintosh character map of a TrueType font.
std::optional<std::uint8_t> FindMacRomanCode(std::string_view glyph_name);
// Whether it is a name of the standard Latin character set.
bool IsStandardGlyphName(std::string_view glyph_name);

}  // namespace flx::PDF::Fnt
