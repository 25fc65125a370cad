/*
 * Translates between glyph names and characters by binary search in static tables. The two name
 * lists go through FindText, while the reverse lookup and the private-use remapping go through
 * FindValue. Results point into the tables, so they stay valid and need no freeing.
 */
#include "PDF/Font/Encoding/GlyphNames.h"

#include <algorithm>
#include <cstdint>
#include <span>

namespace flx::PDF::Fnt {

namespace {

// Names are offsets into `s_names`: pointers would have to be relocated whenever a program starts.
struct NamedText {
  // An offset of 16 bits can't reach past the first 65536 bytes of `s_names`.
  std::uint16_t name;
  // Room for four units and the terminating zero, by which FindText's result gets its length.
  char16_t text[5];
};

// The value is a name offset in `s_character_names`, but a plain character in `s_private_use`.
struct CharacterValue {
  char16_t character;
  std::uint16_t value;
};

// Written by MakeGlyphTables.cpp; each table is sorted by its first member.
#include "GlyphTables.inc"

std::u16string_view FindText(std::span<const NamedText> list, std::string_view name) {
  // Compares bytes, so the tables must be sorted by byte value and not by any locale.
  const auto found = std::partition_point(
      list.begin(), list.end(), [name](const NamedText& entry) { return s_names + entry.name < name; });
  if (found == list.end() || s_names + found->name != name) return {};
  return found->text;
}

// Returns a pointer so that a stored 0 differs from a missing entry. As `character` has 32 bits,
// one above U+FFFF finds nothing instead of being cut to another.
const std::uint16_t* FindValue(std::span<const CharacterValue> list, char32_t character) {
  const auto found = std::partition_point(list.begin(), list.end(), [character](const CharacterValue& entry) {
    return entry.character < character;
  });
  return found != list.end() && found->character == character ? &found->value : nullptr;
}

}  // namespace

std::u16string_view GlyphNameToUnicode(std::string_view glyph_name) { return FindText(s_glyphs, glyph_name); }

std::u16string_view DingbatNameToUnicode(std::string_view glyph_name) {
  return FindText(s_dingbats, glyph_name);
}

const char* UnicodeToGlyphName(char32_t character) {
  const std::uint16_t* const name = FindValue(s_character_names, character);
  return name ? s_names + *name : nullptr;
}

char16_t RemapPrivateUse(char16_t character) {
  // Characters below the table's first entry are answered without a search.
  if (character < s_private_use[0].character) return character;
  const std::uint16_t* const plain = FindValue(s_private_use, character);
  return plain ? *plain : character;
}

}  // namespace flx::PDF::Fnt
