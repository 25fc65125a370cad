#pragma once
#include <span>
#include <string_view>
#include <vector>

#include "PDF/Text/Search/SearchText.h"

namespace flx::PDF {

// A character on its way into a text of letters. Lines may be turned round before, and accents be put behind
// their letters.
struct LetterUnit {
  char16_t value;
  // A Gap of SearchText: the one that the character stands for, or that lies before a letter.
  std::uint8_t gap;
  bool is_letter;
  // Its index in the text.
  std::uint32_t source;
};

// `gaps` is empty, or says for each character of the text what gap it is, or has before it. A line end
// becomes a line feed.
std::vector<LetterUnit> ToLetterUnits(std::u16string_view text, std::span<const std::uint8_t> gaps);

// The letters alone, in the one form that all their codes have in common: without case, and with accents in
// the letters. `to_shown` leads to the units.
SearchText CollectLetters(std::span<const LetterUnit> text, bool keeps_hyphens);

// Words are joined over a hyphen, or where the script has no blanks.
enum class LineEnds { as_blanks, as_they_are, joined_words, joined };
// The same for an expression, which sees blanks, hyphens and capitals. Where lines are joined, a hyphen at
// the end is gone.
SearchText CollectCharacters(std::span<const LetterUnit> text, LineEnds line_ends);

}  // namespace flx::PDF
