#pragma once
#include <cstdint>
#include <span>
#include <vector>

struct FT_FaceRec_;

namespace flx::FontSupport {

// The kinds of character maps in a TrueType font.
enum CharMapKind : std::uint32_t {
  e_windows_ucs4 = 0,
  e_windows_symbol = 1,
  e_windows_unicode = 2,
  e_windows_wansung = 3,
  e_windows_shift_jis = 4,
  e_mac_roman = 5,
  e_unicode_platform = 6,
  e_windows_prc = 7,
  e_windows_big5 = 8,
  e_no_char_map = 9
};

// The index of the face's character map that comes closest to Unicode; 0 when none is of a known kind.
int FindUnicodeCharMap(const FT_FaceRec_* face, CharMapKind& kind);
// Selects that map and answers its kind.
CharMapKind SelectUnicodeCharMap(FT_FaceRec_* face);
// The index of the map of that kind, or -1. Of several the last counts, but the first UCS-4 map.
int FindCharMap(const FT_FaceRec_* face, CharMapKind kind);

// False for a face of bitmaps, and for one without an em to measure by.
bool HasOutlines(const FT_FaceRec_* face);

// The glyph of a code in the selected character map, or 0. Symbol fonts keep their glyphs at 0xF000, 0xF100
// or 0xF200 above the code, so these are tried too.
std::uint32_t FindGlyphOrSymbol(FT_FaceRec_* face, std::uint32_t code);

bool IsFontCollection(std::span<const std::uint8_t> font);
// Makes a font file of one font of a collection.
void ExtractTtfFromTtc(std::span<const std::uint8_t> collection, std::vector<std::uint8_t>& output,
                       std::uint32_t font_index);
std::uint32_t CalcTableChecksum(std::span<const std::uint8_t> table);

// Whether the name is that of a font whose hinting program puts its glyphs together. It may be null.
bool IsTrickyFontName(const char* name);

}  // namespace flx::FontSupport
