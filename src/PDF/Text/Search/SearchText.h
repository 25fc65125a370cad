#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "PDF/Text/Search/Regex.h"

namespace flx::PDF {

// A text or a pattern in a form in which they can be compared, without what may stand between its characters:
// that is only remembered.
struct SearchText {
  enum Gap : std::uint8_t {
    e_line_end_hyphen = 1,
    e_inline_hyphen = 2,
    e_hyphen = e_line_end_hyphen | e_inline_hyphen,
    // One that parts words.
    e_blank = 4,
    // One that may as well be missing, such as the end of a Chinese line.
    e_free_blank = 8,
    // Where no blank was set, and only the distance of the letters speaks for one, or may do so.
    e_wide_gap = 16,
    e_narrow_gap = 32,
    // A hyphen that may as well be missing, such as one between the groups of a number.
    e_free_hyphen = 64
  };
  struct Form {
    bool operator==(const Form&) const = default;
    bool keeps_hyphens = false, is_lower_case = false;
  };

  SearchText() = default;
  // What users see and type: with plain quotes, single blanks, and without hyphens. `line_ends` is empty, or
  // says for each character whether it is a hyphen that ended a line.
  SearchText(std::u16string_view shown, const std::vector<bool>& line_ends, const Form& text_form);

  // Whether what the pattern has between its characters fits this text, when it stands at that index.
  bool HasGapsOf(const SearchText& pattern, std::size_t index) const;
  bool IsWholeWord(const TextRange& range) const;
  // The first character that comes from this index of the shown text, or from a later one.
  std::size_t FromShown(std::size_t shown_index) const;

  Form form;
  std::u16string units;
  // The index of each unit in the shown text.
  std::vector<std::uint32_t> to_shown;
  // Before each unit, and after the last: a sum of Gap values.
  std::vector<std::uint8_t> gaps;
};

// What separates words.
bool IsDelimiter(char16_t unit);

// The quotes of a keyboard for those of typesetters.
char16_t WithPlainQuotes(char16_t unit);

}  // namespace flx::PDF
