#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "PDF/Text/Search/Regex.h"

namespace flx::PDF {

// A text or a pattern as users see and type it: with plain quotes, single blanks, and without hyphens, which
// are only remembered. `search` compares these. Redaction must also find what a file stores in other ways,
// and has LetterText for that.
struct SearchText {
  enum Gap : std::uint8_t {
    e_line_end_hyphen = 1,
    e_inline_hyphen = 2,
    e_hyphen = e_line_end_hyphen | e_inline_hyphen,
    // One that may as well be missing, such as the end of a Chinese line.
    e_free_blank = 4
  };
  struct Form {
    bool operator==(const Form&) const = default;
    bool keeps_hyphens = false, is_lower_case = false;
  };

  SearchText() = default;
  // `line_ends` is empty, or says for each character whether it is a hyphen that ended a line.
  SearchText(std::u16string_view shown, const std::vector<bool>& line_ends, const Form& text_form);

  // Whether the hyphens of the pattern fit this text, when it stands at that index.
  bool HasHyphensOf(const SearchText& pattern, std::size_t index) const;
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
