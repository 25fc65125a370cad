#pragma once
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <string_view>
#include <vector>

namespace flx::PDF {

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
    e_other_word,
    // Nobody reads on from the one letter to the other.
    e_other_text
  };

  // The text has a blank or a line end wherever a word may end. For each letter, `distances` says how far it
  // stands from the one before, in parts of their height. It may be empty.
  explicit WordGaps(std::u16string_view text, std::span<const float> distances = {});

  // For the first character between two letters, the answer for these. The same word for all others.
  Answer operator[](std::size_t index) const { return m_answers[index]; }

  // Where no place is known, a blank is as wide as usual.
  static constexpr float s_no_place = -1e9F;
  // For the first letter of a line, when there was no room for it behind the word that fills the line before.
  static constexpr float s_in_word = 1e4F;
  // When it would have fitted on the line before: no word breaks there, but a code may do so between two
  // groups.
  static constexpr float s_next_word = 1e5F;
  // When the whole word would have fitted, or each line is a row. Only sentences go on there, and words with
  // a hyphen.
  static constexpr float s_next_column = 1e6F;
  // From a text that doesn't go on here.
  static constexpr float s_far_away = 1e9F;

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
