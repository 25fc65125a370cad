#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "PDF/Base/QuadPoint.h"

namespace flx::PDF {
class Element;
class Font;
struct CharData;

// What a code of a font draws and means. Boxes are normalised, for a font size of 1, with y pointing up, and
// start from the position that the character iterator gives.
struct GlyphInfo {
  std::uint32_t code = 0;
  bool has_outline = false;
  // False when the font doesn't know the text, and gave a stand-in.
  bool is_mapped = false;
  // Never empty.
  std::u16string text;
  // Around the outline, if there is one.
  Rect ink;
  // The room that the glyph takes in its line: along it the advance, and the ink beyond that; across it the
  // ink. Without an outline, the box by the font's metrics.
  Rect cell;
  // In horizontal writing, how far the ink reaches beyond the advance, as in slanted letters.
  double overhang = 0;
  // In vertical writing, where the pen runs through the glyph.
  double pen_x = 0;
};

// The glyphs of one font dictionary, each measured when it is first asked for. The document keeps this longer
// than the font itself. Any thread may use it, and finds a known glyph without a lock.
class FontInfoCache {
public:
  // Takes a lock that the whole process shares: keep the result while the font stays the same.
  static std::shared_ptr<FontInfoCache> Get(const Font& font);

  // The font is the one that this cache was asked for. The result lives as long as the cache.
  const GlyphInfo& GetGlyphMetrics(const Font& font, std::uint32_t code) {
    if (const Slots* const slots = m_pages[code >> 8 & 0xFF].load(std::memory_order_acquire)) {
      const GlyphInfo* const glyph = (*slots)[code & 0xFF].load(std::memory_order_acquire);
      if (glyph && glyph->code == code) return *glyph;
    }
    return AddGlyph(font, code);
  }

  // What the embedded program takes the code's glyph for, whatever the PDF font says of its text. 0 when it
  // doesn't tell.
  char16_t FindShownCharacter(const Font& font, std::uint32_t code);

private:
  using Slots = std::array<std::atomic<const GlyphInfo*>, 256>;
  const GlyphInfo& AddGlyph(const Font& font, std::uint32_t code);

  // An index by the low 16 bits of the codes.
  std::array<std::atomic<Slots*>, 256> m_pages{};
  // Guards what follows.
  std::mutex m_mutex;
  std::vector<std::unique_ptr<Slots>> m_owned_pages;
  std::unordered_map<std::uint32_t, GlyphInfo> m_glyphs;

  std::once_flag m_has_characters;
  // By the indexes of the program's glyphs.
  std::vector<char16_t> m_characters;
};

// That of a Type 3 font's glyphs, for a font size of 1. Letters are about half as wide as they are high. 0
// when there are none.
double GetTypicalWidth(const Font& type3_font);

// A glyph's box by the advance, ascent and descent that its font states, in the space of `GlyphInfo`. The ink
// serves a Type 3 font that states none.
Rect GetNominalGlyphBox(const Font& font, const GlyphInfo& glyph);

// Where the outline of a character of the text element lies on the page. False when it has none.
bool GetCharBBox(FontInfoCache& cache, const Element& text, const CharData& character, Rect& box,
                 QuadPoint& quad);
// The box around all its outlines and their strokes. False, with the box unchanged, when it has none.
bool GetTextBBox(const Element& text, Rect& box);

}  // namespace flx::PDF
