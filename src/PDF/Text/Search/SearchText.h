#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "PDF/Text/Search/Regex.h"

namespace flx::PDF {

// A text or a pattern in the form that is matched: with plain quotes and single spaces, and without the
// hyphens, which are remembered between the characters.
struct SearchText {
  enum Hyphen : std::uint8_t { e_no_hyphen = 0, e_line_end_hyphen = 1, e_inline_hyphen = 2 };
  struct Form {
    bool operator==(const Form&) const = default;
    bool keeps_hyphens = false, is_lower_case = false;
  };

  // `line_ends` is empty, or says for each character whether it is a hyphen that ended a line.
  SearchText(std::u16string_view shown, const std::vector<bool>& line_ends, const Form& text_form);

  // Whether the pattern has hyphens where the text has them, when it stands at that index. Those that broke a
  // word at the end of a line may be left out.
  bool HasHyphensOf(const SearchText& pattern, std::size_t index) const;
  bool IsWholeWord(const TextRange& range) const;
  // The first character that comes from this index of the shown text, or from a later one.
  std::size_t FromShown(std::size_t shown_index) const;

  Form form;
  std::u16string units;
  // The index of each unit in the shown text.
  std::vector<std::uint32_t> to_shown;
  // Before each unit, and after the last: a sum of Hyphen values.
  std::vector<std::uint8_t> hyphens;
};

// What separates words.
bool IsDelimiter(char16_t unit);

}  // namespace flx::PDF
