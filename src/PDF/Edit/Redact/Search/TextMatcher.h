#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Text/Search/Regex.h"

namespace flx::PDF {

// Finds a text however a file may store it: with accents apart from their letters, in the order in which
// Hebrew and Arabic are drawn, over the ends of lines. Letter case never counts.
class TextMatcher {
public:
  // The indexes of a hit's characters, in ascending order. It may leave some out.
  using Hit = std::vector<std::uint32_t>;

  // Throws for a pattern that matches nothing.
  TextMatcher(const UString& pattern, bool is_expression);

  // No character is in two hits.
  std::vector<Hit> Find(std::u16string_view text) const;
  bool IsIn(std::u16string_view text) const { return !Find(text).empty(); }

private:
  // Null unless the pattern is an expression.
  std::unique_ptr<Regex> mp_regex;
  std::u16string m_pattern;
};

}  // namespace flx::PDF
