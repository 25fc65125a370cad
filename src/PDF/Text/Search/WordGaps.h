#pragma once
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace flx::PDF {

// How far a letter stands from the one before it on its line, in parts of their height.
using LetterDistance = float;
// Where nothing tells its place. Then a blank is as wide as usual.
inline constexpr LetterDistance s_unknown_distance = -INFINITY;

// Answers for two neighbouring letters whether they belong to one word, as a reader sees it. A gap parts
// words when it is about as wide as others of its line, and so does the end of a line. Words that are spaced
// out or broken stay in one piece.
class WordGaps {
public:
  enum Answer : std::uint8_t {
    e_same_word,
    e_perhaps,
    // Perhaps, since codes and numbers come in groups. But short ones stand side by side by chance.
    e_same_code,
    e_other_word
  };

  // The text has a blank or a line end wherever a word may end. Each character has a distance, or
  // none has.
  explicit WordGaps(std::u16string_view text, std::span<const LetterDistance> distances = {});

  // For the first character between two letters, the answer for these. The same word for all others.
  Answer operator[](std::size_t index) const { return m_answers[index]; }

private:
  struct Letter;
  class Reader;

  std::vector<Answer> m_answers;
};

// What may stand between two words, or in a broken one.
bool IsBlank(char16_t unit);
bool IsLineEnd(char16_t unit);
// Also a dash or a minus, which numbers often have in its place.
bool IsHyphenOrDash(char16_t unit);

// Whether what stands between two blanks is an address, or part of one.
bool IsAddress(std::u16string_view word);
// What parts the words in an address, where it has no blanks.
bool IsAddressSign(char16_t unit);

}  // namespace flx::PDF
