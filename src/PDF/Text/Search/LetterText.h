#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "PDF/Text/Search/Regex.h"
#include "PDF/Text/Search/WordGaps.h"

namespace flx::PDF {

// A character on its way into a text of letters. Lines may be turned round before, and accents be put behind
// their letters.
struct LetterUnit {
  enum Kind : std::uint8_t { e_letter, e_letterless, e_blank, e_line_end, e_hyphen };

  char16_t value;
  Kind kind;
  WordGaps::Answer gap;
  // Its index in the text.
  std::uint32_t source;
};

// In a number, all signs that may part its groups are hyphens.
std::vector<LetterUnit> ToLetterUnits(std::u16string_view text,
                                      std::span<const LetterDistance> distances = {}, bool is_number = false);

// The letters of a text or a pattern alone, in the one form that all their codes have in common: without
// case, and with accents apart or in the letters. What users see of a text is a SearchText.
struct LetterText {
  struct Gap {
    WordGaps::Answer answer = WordGaps::e_same_word;
    bool has_hyphen = false, has_blank = false, has_line_end = false;
  };

  // The first place from `start` on where the pattern stands, with gaps as it has them.
  std::optional<TextRange> Find(const LetterText& pattern, std::size_t start) const;
  // Whether digits, or letters of a script that has capitals, stand on both sides with nothing between them.
  bool IsInWord(std::size_t index) const;

  // Without Latin accents, but for the characters of an expression.
  std::u16string letters;
  // The same with them.
  std::u16string accented;
  // For each, whether it was a capital.
  std::vector<bool> capitals;
  // For each, its index among the units.
  std::vector<std::uint32_t> to_units;
  // Before each, and after the last.
  std::vector<Gap> gaps;
  bool keeps_hyphens = false;
  // Of a pattern: it has so many digits that they never meet by chance, whatever lies between them.
  bool is_number = false;
  // Whether a font doesn't explain some.
  bool has_unexplained = false;

private:
  // A part of the pattern that was found up to here.
  struct Part {
    std::size_t size = 0;
    // Letters that are only supposed to be there.
    std::size_t unexplained = 0;
    // Names of scripts without capitals are often written in two words, though they were typed in one.
    bool is_name = false;
    // Where the first of the two ends, if there are two.
    std::size_t word_end = 0;
    // Where it begins, and whether it went on over a gap that the pattern doesn't have.
    std::size_t begin = 0;
    bool has_jumped = false;
  };
  bool IsLong() const;
  bool IsCaseless() const;
  bool IsSyllabic() const;
  bool MayLackAccent(std::size_t index) const;
  bool HasLetterOf(const LetterText& pattern, std::size_t letter, std::size_t index) const;
  bool StartsWord(std::size_t index) const;
  bool StartsName(std::size_t index) const;
  std::size_t Match(const LetterText& pattern, Part part, std::size_t index, int& tries) const;
  bool MayStandFor(const LetterText& pattern, const TextRange& range, std::size_t index) const;
};

LetterText CollectLetters(std::span<const LetterUnit> text, bool keeps_hyphens);

// Words are joined over a hyphen, for example.
enum class LineEnds { as_blanks, as_they_are, joined_words };
// The same for an expression, which sees blanks, hyphens and capitals. Where words are joined, a hyphen at
// the end of a line is gone.
LetterText CollectCharacters(std::span<const LetterUnit> text, LineEnds line_ends);

}  // namespace flx::PDF
