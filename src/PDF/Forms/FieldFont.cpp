/*
 * Turns text into codes and widths of one font, one character or syllable at a time, and caches
 * each result. For an embedded font the constructor first records which codes stand for which
 * character, and the lookup later picks the first usable one; a substitute font goes through the
 * encoder instead. Checking and encoding a text share the caches, and an empty code, cached as
 * well, marks what the font can't show.
 */
#include "PDF/Forms/FieldFont.h"

#include <algorithm>
#include <cmath>

#include "Common/Text/Uni.h"
#include "PDF/Base/UnicodeSpace.h"

namespace flx::PDF::acroforms {

using Annots::GetFirstCharacterLength;

namespace {

// Fonts for many scripts claim room that their usual letters don't take.
constexpr double s_max_depth = 0.25;

// As it stands in a string. Empty when the font reads no such code.
std::string ToBytes(const Font& font, std::uint16_t code) {
  const std::uint8_t bytes[] = {static_cast<std::uint8_t>(code >> 8), static_cast<std::uint8_t>(code)};
  if (font.IsSimple()) return {bytes + 1, bytes + 2};
  // A length counts only if the font reads all of it back as the same code. So 0x0141 can become
  // 01 41 but never 41 alone, which would read as 0x41.
  for (const int length : {2, 1}) {
    const std::uint8_t* const start = std::end(bytes) - length;
    std::uint32_t read = 0, cid = 0;
    if (font.MapToCID(start, length, read, cid) == length && read == code) return {start, std::end(bytes)};
  }
  return {};
}

}  // namespace

FieldFont::FieldFont(const Font& font, Origin origin)
    : m_encoder(font, true),
      m_origin(origin),
      m_depth(std::min(std::fabs(font.GetDescent()) / 1000, s_max_depth)) {
  if (origin == e_embedded) ReadCodes();
}

void FieldFont::ReadCodes() {
  const Font& font = GetFont();
  const std::uint32_t code_count = font.IsSimple() ? 0x100 : 0x10000;
  // The counter is wider than the codes because 16 bits would wrap before reaching 0x10000.
  for (std::uint32_t code = 0; code < code_count; ++code) {
    char16_t units[3];
    int count = 0;
    if (!font.MapToUnicode(code, units, std::size(units), count) || count == 0) continue;
    const std::u16string_view text(units, count);
    const char32_t character = Uni::GetFirstCharacter(text);
    // Keeps codes for exactly one character: a ligature that maps to f and i has two units where
    // one is expected, and is left out.
    if (text.size() == (character > 0xFFFF ? 2 : 1)) m_codes[character].push_back(code);
  }
}

FieldFont::Glyph FieldFont::FindEmbeddedGlyph(char32_t character) const {
  const auto codes = m_codes.find(character);
  if (codes == m_codes.end()) return {};
  const Font& font = GetFont();
  const bool is_blank = character <= 0xFFFF && IsUnicodeSpace(static_cast<char16_t>(character));
  // The codes were recorded in ascending order, so the lowest usable one wins.
  for (const std::uint16_t code : codes->second) {
    const std::uint32_t id = font.IsSimple() ? code : font.MapToCID(code);
    const Font glyphs = font.IsSimple() ? font : font.GetDescendant();
    std::uint32_t index = 0;
    // A subset tends to keep the codes of the whole font, with empty glyphs or without widths.
    if (!glyphs.GetGlyphIndex(id, index) || index == 0 || !(is_blank || font.IsVisible(code))) continue;
    Glyph glyph = {ToBytes(font, code), glyphs.GetWidth(id) / 1000};
    if (!glyph.code.empty() && glyph.width > 0) return glyph;
  }
  return {};
}

const FieldFont::Glyph& FieldFont::GetFirstGlyph(std::u16string_view text) {
  const char32_t character = std::max(Uni::GetFirstCharacter(text), U' ');
  // A syllable is cached by its whole text, since others may begin with the same letter. For an
  // embedded font the new entry stays empty, so the syllable counts as missing.
  if (const std::size_t length = GetFirstCharacterLength(text); length > (character > 0xFFFF ? 2 : 1)) {
    const std::u16string syllable(text.substr(0, length));
    const auto [entry, is_new] = m_syllables.try_emplace(syllable);
    // Codes of the document's own fonts are for single letters.
    if (is_new && m_origin == e_substitute)
      entry->second = {m_encoder.Encode(syllable), m_encoder.GetWidth(syllable)};
    return entry->second;
  }
  const auto found = m_glyphs.find(character);
  if (found != m_glyphs.end()) return found->second;
  text = text.substr(0, GetFirstCharacterLength(text));
  Glyph glyph = m_origin == e_embedded ? FindEmbeddedGlyph(character)
                                       : Glyph{m_encoder.Encode(text), m_encoder.GetWidth(text)};
  // References into an unordered map survive later insertions, so the result stays valid while
  // more glyphs are added.
  return m_glyphs.emplace(character, std::move(glyph)).first->second;
}

bool FieldFont::CanShow(std::u16string_view text) {
  for (; !text.empty(); text.remove_prefix(GetFirstCharacterLength(text))) {
    if (GetFirstGlyph(text).code.empty()) return false;
  }
  return true;
}

std::string FieldFont::Encode(std::u16string_view line) {
  std::string codes;
  for (; !line.empty(); line.remove_prefix(GetFirstCharacterLength(line))) codes += GetFirstGlyph(line).code;
  return codes;
}

}  // namespace flx::PDF::acroforms
