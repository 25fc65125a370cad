/*
 * Builds the tables that lead from characters to bytes and back, for the Symbol encoding and for
 * code page 1252. Add keeps the first byte given to a character, so the order of calls is the
 * order of preference: what the encoding itself holds goes in before similar letters. Both tables
 * are built at the first call of Get.
 */
#include "Layout/Fonts/CodeMap.h"

#include <string_view>
#include <utility>

#include "Common/Text/Uni.h"
#include "PDF/Font/Encoding/Encodings.h"
#include "PDF/Font/Encoding/GlyphNames.h"

namespace flx::Layout {

const CodeMap& CodeMap::Get(Kind kind) {
  static const CodeMap symbol(e_symbol), code_page_1252(e_1252);
  return kind == e_symbol ? symbol : code_page_1252;
}

CodeMap::CodeMap(Kind kind) {
  if (kind == e_symbol) {
    AddSymbols();
  } else {
    AddWinAnsi();
  }
}

void CodeMap::Add(char32_t character, std::uint8_t byte) {
  if (!m_bytes.emplace(character, byte).second) return;
  char32_t& first = m_characters[byte];
  // The lowest character wins, whatever the order: 0x394 and 0x2206 both lead to 'D', which leads
  // back to 0x394.
  if (first == 0 || character < first) first = character;
}

void CodeMap::AddSymbols() {
  const auto& names = PDF::Fnt::GetEncodingTable(PDF::Fnt::e_symbol_encoding);
  for (int byte = ' '; byte < 256; ++byte) {
    if (!names[byte]) continue;
    const std::u16string_view text = PDF::Fnt::GlyphNameToUnicode(names[byte]);
    if (text.size() == 1) Add(text[0], static_cast<std::uint8_t>(byte));
    // Documents also name the glyphs by their places in the font.
    Add(0xF000 + byte, static_cast<std::uint8_t>(byte));
  }
  constexpr std::pair<char32_t, std::uint8_t> others[] = {
      {0xA0, ' '}, {0x394, 'D'}, {0x3A9, 'W'}, {0x3BC, 'm'}, {0x2206, 'D'}, {0x2126, 'W'}, {0xB5, 'm'}};
  for (const auto& [character, byte] : others) Add(character, byte);
}

void CodeMap::AddWinAnsi() {
  // Starts at 1, since 0 in m_characters marks a byte without a character.
  for (char32_t character = 1; character < 0x10000; ++character) {
    const int byte = Uni::ToWinAnsiByte(static_cast<char16_t>(character));
    if (byte >= 0) Add(character, static_cast<std::uint8_t>(byte));
  }
  // The letters from U+0100 on without their accents; a blank where that would make another letter.
  constexpr std::string_view base_letters =
      "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIi  JjKk LlLlLl  LlNnNnNn   OoOoOo  "
      "RrRrRrSsSsSsSsTtTtTt"
      "UuUuUuUuUuUuWwYyYZzZzZz";
  // Has to precede the loop, which would give this letter a plain 'D'.
  Add(U'Đ', 0xD0);
  for (std::size_t i = 0; i < base_letters.size(); ++i) {
    // U+0160 keeps its byte 0x8A from the code page, though an 'S' stands here for it.
    if (base_letters[i] != ' ') Add(0x100 + i, static_cast<std::uint8_t>(base_letters[i]));
  }
  constexpr char32_t full_width_offset = 0xFEE0;
  for (std::uint8_t byte = '!'; byte <= '~'; ++byte) Add(full_width_offset + byte, byte);
}

std::optional<std::uint8_t> CodeMap::FindByte(char32_t character) const {
  const auto found = m_bytes.find(character);
  return found == m_bytes.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace flx::Layout
