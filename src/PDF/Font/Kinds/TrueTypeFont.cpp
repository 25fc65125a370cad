/*
 * Finds the glyph for each code of a TrueType font by combining its character maps, its encoding
 * and its glyph names. BuildCodeMap settles the encoding first; FindGlyphs then picks one
 * character map and fills the glyph table in passes, each touching only codes that still have 0.
 * The result is built on first use and shared by later lookups. The constructor needs the standard
 * font recognized before its checks run.
 */
#include "PDF/Font/Kinds/TrueTypeFont.h"

#include <ft2build.h>
#include FT_TRUETYPE_IDS_H
#include FT_TRUETYPE_TABLES_H

#include "Common/Exception.h"
#include "FontSupport/FontCommon.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/FontProgram.h"

namespace flx::PDF::Fnt {

namespace {

// What a character map is asked for.
enum class MapKey { unicode, mac_roman_code, symbol_code, code };

// An index of -1 marks a map that the program lacks.
struct CharMap {
  int index = -1;
  MapKey key = MapKey::code;
};

struct CharMaps {
  CharMap unicode, mac, symbol, first;
};

// Of several maps of one kind, the last counts.
CharMaps ClassifyCharMaps(const FontProgram& program) {
  constexpr FT_Long variation_selectors_format = 14;
  CharMaps maps;
  for (const FT_CharMap map : program.GetOwnCharMaps()) {
    // Format 14 tables only describe variation sequences and can't turn a plain code into a glyph.
    // They sit on the Unicode platform, so without this one could displace the real Unicode map.
    if (FT_Get_CMap_Format(map) == variation_selectors_format) continue;
    const int i = FT_Get_Charmap_Index(map);
    // Keeps the default key, so this last resort is asked for the raw code, whatever kind of map
    // it is.
    if (maps.first.index < 0) maps.first.index = i;
    const bool is_windows = map->platform_id == TT_PLATFORM_MICROSOFT;
    if (map->platform_id == TT_PLATFORM_APPLE_UNICODE ||
        (is_windows && map->encoding_id == TT_MS_ID_UNICODE_CS))
      maps.unicode = {i, MapKey::unicode};
    else if (is_windows && map->encoding_id == TT_MS_ID_SYMBOL_CS)
      maps.symbol = {i, MapKey::symbol_code};
    else if (map->platform_id == TT_PLATFORM_MACINTOSH && map->encoding_id == TT_MAC_ID_ROMAN)
      maps.mac = {i, MapKey::mac_roman_code};
  }
  return maps;
}

CharMap FirstPresent(std::initializer_list<CharMap> maps) {
  for (const CharMap& map : maps)
    if (map.index >= 0) return map;
  return {};
}

CharMap ChooseCharMap(const FontProgram& program, bool goes_by_names, EncodingKind base) {
  const auto [unicode, mac, symbol, first] = ClassifyCharMaps(program);
  // Symbolic fonts and those without an encoding go by code, so a symbol map comes first.
  // Otherwise the map that suits the names leads: with MacRomanEncoding and both a Mac and a
  // Unicode map, the Mac one is used.
  if (!goes_by_names) return FirstPresent({symbol, unicode, mac, first});
  if (base == e_mac_roman_encoding) return FirstPresent({mac, unicode, symbol, first});
  return FirstPresent({unicode, mac, symbol, first});
}

// A name such as "a.sc" or "Asmall" has the text of another glyph, which serves only for want of its own.
GlyphNameTable SelectUnlistedNames(GlyphNameTable names, const GlyphNameText& text) {
  for (int code = 0; code < 256; ++code) {
    const std::u16string_view listed = names[code] ? GlyphNameToUnicode(names[code]) : u"";
    // Drops a name such as "A", whose character the Unicode map can answer for, and keeps "a.sc",
    // which has to be sought by glyph name. The table is a copy, so the encoding keeps its names.
    if (!listed.empty() && listed[0] == text.GetCharacter(code)) names[code] = nullptr;
  }
  return names;
}

// The glyph that a code's name, which may be null, or its character leads to in the selected map.
std::uint32_t FindNamedGlyph(FT_Face face, MapKey key, const char* name, char32_t character) {
  if (!name) return 0;
  if (key == MapKey::unicode) return character ? LookupTrueTypeGlyph(face, character) : 0;
  // For a symbol map or a raw one this stays empty, and the result 0 sends the caller on to look
  // up the code itself.
  const std::optional<std::uint8_t> mac_code =
      key == MapKey::mac_roman_code ? FindMacRomanCode(name) : std::nullopt;
  return mac_code ? LookupTrueTypeGlyph(face, *mac_code) : 0;
}

}  // namespace

std::uint32_t LookupTrueTypeGlyph(FT_Face face, std::uint32_t code) {
  constexpr std::uint32_t midline_ellipsis = 0x22EF, ellipsis = 0x2026;
  const std::uint32_t glyph = FontSupport::FindGlyphOrSymbol(face, code);
  return glyph == 0 && code == midline_ellipsis ? FT_Get_Char_Index(face, ellipsis) : glyph;
}

TrueTypeFont::TrueTypeFont(SDF::Obj* font_dict) : SimpleFont(font_dict) {
  // Has to come first: the check below and the widths both consult m_base14_type.
  RecognizeStandardFont();
  if (IsStrict() && !mp_font_descriptor) {
    FLX_CHECK(m_base14_type != Font::e_null, "Non-standard font is missing the descriptor");
  }
  CheckEncodingAndWidths();
}

bool TrueTypeFont::IsTrickyFont(const char* name) const { return FontSupport::IsTrickyFontName(name); }

bool TrueTypeFont::GetGlyphIndex(std::uint32_t code, std::uint32_t& glyph_index) const {
  // True says that the code could be looked up, not that it has a glyph; the index may still be 0.
  const bool found = LoadFontFace() && code < 256;
  glyph_index = found ? LoadCodeMap().glyphs[code] : 0;
  return found;
}

const TrueTypeFont::CodeMap& TrueTypeFont::LoadCodeMap() const {
  return m_code_map.Get([this] { return BuildCodeMap(); });
}

TrueTypeFont::CodeMap TrueTypeFont::BuildCodeMap() const {
  const FontProgram* const program = LoadFontFace();
  // A standard symbol font without a program overrides /Encoding. WinAnsi steps in only when there
  // is neither an encoding nor a program; with a program the lack is kept, as it decides how the
  // character map is chosen.
  EncodingKind base = GetSymbolFontEncoding();
  if (base == e_no_encoding) base = LoadBaseEncoding();
  if (base == e_no_encoding && !program) base = e_win_ansi_encoding;
  CodeMap map{SimpleEncoding(base)};
  const bool has_differences = AddEncodingDifferences(map.encoding);
  if (program) FindGlyphs(*program, base != e_no_encoding || has_differences, map);
  return map;
}

void TrueTypeFont::FindGlyphs(const FontProgram& program, bool has_encoding, CodeMap& map) const {
  const GlyphNameTable& names = map.encoding.GetNames();
  // The symbolic flag outweighs an encoding: such a font is looked up by code even if /Encoding is
  // present.
  const CharMap char_map =
      ChooseCharMap(program, has_encoding && !HasFlag(e_symbolic), map.encoding.GetBase());
  map.char_map = char_map.index;
  const GlyphNameText text = BuildUnicodeMap(map.encoding);
  if (char_map.key == MapKey::unicode)
    FindGlyphsByName(program, SelectUnlistedNames(names, text), Namesake::first, map.glyphs);
  // The face is given back at the end of this block, before FindGlyphsByName borrows it again.
  if (const FontProgram::Face face = program.Borrow(); face.SelectCharMap(char_map.index)) {
    for (int code = 0; code < 256; ++code) {
      std::uint32_t& glyph = map.glyphs[code];
      if (glyph == 0) glyph = FindNamedGlyph(face.Get(), char_map.key, names[code], text.GetCharacter(code));
      if (glyph != 0) continue;
      // Neither name nor character led to a glyph, so the code itself is tried. A nameless code 65
      // asks the map for 65.
      glyph = char_map.key == MapKey::code ? FT_Get_Char_Index(face.Get(), code)
                                           : LookupTrueTypeGlyph(face.Get(), code);
    }
  }
  // Filling waits until the map has been searched, so that these assumed names don't compete with
  // the raw codes. The names reference sees them, and the last pass can find glyphs by them.
  map.encoding.FillFrom(char_map.key == MapKey::mac_roman_code ? e_mac_roman_encoding : e_win_ansi_encoding);
  map.encoding.FillFrom(e_standard_encoding);
  FindGlyphsByName(program, names, char_map.index < 0 ? Namesake::first : Namesake::last, map.glyphs);
}

}  // namespace flx::PDF::Fnt
