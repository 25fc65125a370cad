#pragma once
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace flx::PDF {

// How far a letter stands from the one before it in the text.
struct LetterDistance {
  enum class Kind : std::uint8_t {
    // They are on one line, and `heights` says it. Or the letter begins a line, and the one before is full.
    e_measured,
    // Nothing tells its place. Then a blank is as wide as usual.
    e_unknown,
    // It begins a line of a cell, and the one before is full with a single word, which may go on.
    e_full_word,
    // It begins a line, and had room on the one before, but its word had none. No word is broken there, but
    // the groups of a code may be parted.
    e_next_word,
    // It begins a line, and its word had room on the one before, or each of the two is a row. Only sentences
    // go on there, and words with a hyphen.
    e_next_column,
    // It belongs to another text, also on one line.
    e_far_away
  };
  using enum Kind;

  LetterDistance(double measured = 0) : heights(static_cast<float>(measured)) {}
  LetterDistance(Kind kind) : heights(kind == e_far_away ? INFINITY : 0.0F), kind(kind) {}

  // Of the letters, from the end of one to the start of the other.
  float heights;
  Kind kind = e_measured;
};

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
