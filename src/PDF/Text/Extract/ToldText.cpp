/*
 * Puts the letters of an /ActualText in place of those that the fonts gave for the same content.
 * The constructor makes a list of letters in the order of the glyphs, and the checks on single
 * glyphs add to the answer whether the text is needed. Tell then compares both lists, appends new
 * glyph records to the pool and makes the runs point to them. The letters and the flag are all the
 * state there is between these calls.
 */
#include "PDF/Text/Extract/ToldText.h"

#include <cmath>
#include <iterator>
#include <string>
#include <utility>

#include "Common/Geometry/PointMath.h"
#include "FontSupport/Bidi.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/LogicalOrder.h"

namespace flx::PDF {

namespace {

// The scripts of India and South East Asia. Their letters change places and grow together, so that what a
// font says of a glyph is right in some words only.
constexpr bool IsInSyllables(char16_t unit) {
  return (unit >= 0x0900 && unit <= 0x109F) || (unit >= 0x1780 && unit <= 0x17FF) ||
         (unit >= 0x1900 && unit <= 0x1C4F);
}

constexpr bool IsPrivate(char16_t unit) { return unit >= 0xE000 && unit <= 0xF8FF; }

struct PlacedGlyph {
  TRun* run;
  GlyphRec glyph;
};

// Makes the last letter stand for one more glyph, unless that is on another line.
void Widen(std::span<GlyphRec> letters, const TRun& run, const PlacedGlyph& added) {
  const RunSetting &to = *run.setting, &from = *added.run->setting;
  // Leads from the coordinates of the added glyph's run over the page to those of the letter's
  // run, as the two may differ in scale or place.
  const Common::Matrix2D map = to.to_page.Inverse() * from.to_page;
  const Common::Point one = map * Common::Point{added.glyph.x1, from.pen_y},
                      other = map * Common::Point{added.glyph.x2, from.pen_y};
  // Written as a negation so that NaN, too, leaves the letter as it is.
  if (!(std::fabs(one.y - to.pen_y) < std::fabs(to.height_scale))) return;
  // Letters told to one glyph share its offset and its place, so they are widened together.
  const std::uint32_t offset = letters.back().content_offset;
  for (auto letter = letters.rbegin(); letter != letters.rend() && letter->content_offset == offset;
       ++letter) {
    letter->x1 = std::min({letter->x1, one.x, other.x});
    letter->x2 = std::max({letter->x2, one.x, other.x});
  }
}

}  // namespace

ToldText::ToldText(std::u16string_view text)
    : m_is_needed(std::any_of(text.begin(), text.end(), IsInSyllables)) {
  // Glyphs come from left to right.
  const bool is_turned = std::any_of(text.begin(), text.end(), IsReadFromRight);
  bool starts_word = false;
  for (const char16_t unit : is_turned ? FontSupport::ToVisualOrder(text, true) : std::u16string(text)) {
    // Blanks aren't kept as letters: "ab c" gives a, b and c, with c starting a word.
    if (IsUnicodeSpace(unit)) {
      starts_word = true;
    } else {
      m_letters.push_back({unit, std::exchange(starts_word, false)});
    }
  }
}

bool ToldText::HasCharacter(const GlyphInfo& glyph) {
  const auto is_none = [](char16_t unit) { return unit <= u' ' || unit == u'\uFFFD' || IsPrivate(unit); };
  return glyph.is_mapped && std::none_of(glyph.text.begin(), glyph.text.end(), is_none);
}

void ToldText::Tell(std::span<TRun* const> runs, TextPool& pool) const {
  // Copies, because the pool's vector grows below and may move its records.
  std::vector<PlacedGlyph> glyphs;
  for (TRun* const run : runs)
    for (const GlyphRec& glyph : pool.GetGlyphs(*run)) glyphs.push_back({run, glyph});
  if (glyphs.empty()) return;

  // What both agree on at the ends stays as it is.
  const auto agree = [&](std::size_t glyph, std::size_t letter) {
    return glyphs[glyph].glyph.unit == m_letters[letter].unit;
  };
  // Neither end may run into the other, so a letter or glyph isn't counted at both.
  std::size_t first = 0, glyph_end = glyphs.size(), letter_end = m_letters.size();
  while (first < std::min(glyph_end, letter_end) && agree(first, first)) ++first;
  while (first < std::min(glyph_end, letter_end) && agree(glyph_end - 1, letter_end - 1))
    --glyph_end, --letter_end;
  if (glyph_end == first && letter_end == first) return;
  // Letters are left over but no glyph, so a neighbour that agreed is taken in to carry them. With
  // glyphs a, b and letters a, x, b, the first glyph gets a and x. Without a glyph before, the one
  // after serves.
  if (glyph_end == first && first > 0) {
    --first;
  } else if (glyph_end == first) {
    ++glyph_end, ++letter_end;
  }

  // The letters in between are spread over the glyphs there, from the first to the last.
  const auto find_glyph = [&](std::size_t letter) {
    // Three letters over five glyphs go to glyphs 0, 2 and 4; five letters over three go to 0, 0,
    // 1, 1 and 2. A single letter goes to the first.
    const std::size_t last_letter = letter_end - 1 - first;
    return first + (last_letter > 0 ? (letter - first) * (glyph_end - 1 - first) / last_letter : 0);
  };
  std::size_t letter = first;
  const TRun* told_run = nullptr;
  std::size_t told_end = 0;
  for (std::size_t i = 0; i < glyphs.size(); ++i) {
    const auto& [run, glyph] = glyphs[i];
    if (i == 0 || run != glyphs[i - 1].run) run->first_glyph = static_cast<std::uint32_t>(pool.glyphs.size());
    GlyphRec record = glyph;
    if (i < first || i >= glyph_end) {
      pool.glyphs.push_back(record);
    } else if (letter < letter_end && find_glyph(letter) == i) {
      // The second half of a surrogate pair stays with the first, even if the spreading would put
      // it on the next glyph.
      for (; letter < letter_end && (find_glyph(letter) == i || IsLowSurrogate(m_letters[letter].unit));
           ++letter) {
        record.unit = m_letters[letter].unit;
        record.starts_word = m_letters[letter].starts_word || (letter == first && glyph.starts_word);
        pool.glyphs.push_back(record);
      }
      told_run = run;
      told_end = pool.glyphs.size();
    } else {
      // A glyph without a letter stays as a silent record, and the last letter told is stretched
      // over its place.
      if (told_run) Widen(std::span(pool.glyphs).first(told_end), *told_run, glyphs[i]);
      record.is_silent = true;
      pool.glyphs.push_back(record);
    }
    run->glyph_count = static_cast<std::uint32_t>(pool.glyphs.size()) - run->first_glyph;
  }
}

}  // namespace flx::PDF
