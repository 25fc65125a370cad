#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {
struct GlyphInfo;

// The /ActualText of marked content. It counts where a glyph in there doesn't say what it shows: many fonts
// have no character for a sign, and none has one for half a letter.
class ToldText {
public:
  explicit ToldText(std::u16string_view text);

  void NoteGlyph(const GlyphInfo& glyph) { m_is_needed = m_is_needed || !HasCharacter(glyph); }
  bool IsNeeded() const { return m_is_needed; }
  // Gives these letters to the content's runs, in their order.
  void Tell(std::span<TRun* const> runs, TextPool& pool) const;

private:
  struct Letter {
    char16_t unit;
    bool starts_word;
  };
  static bool HasCharacter(const GlyphInfo& glyph);

  std::vector<Letter> m_letters;
  bool m_is_needed;
};

}  // namespace flx::PDF
