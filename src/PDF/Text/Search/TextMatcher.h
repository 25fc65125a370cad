#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "PDF/Text/Search/SearchText.h"

namespace flx::PDF {

// Compares a text or an expression with texts in the same form. For one thread at a time.
class TextMatcher {
public:
  struct Rules {
    bool operator==(const Rules&) const = default;
    bool is_expression = false, is_case_sensitive = false, takes_whole_words = false;
    // Of an expression, "^" and "$".
    bool stops_at_lines = false;
  };

  TextMatcher(SearchText pattern, const Rules& rules);

  // False for a malformed expression.
  bool IsValid() const { return !m_rules.is_expression || mp_regex; }
  const SearchText& GetPattern() const { return m_pattern; }

  // The first hit that begins at the index or later.
  std::optional<TextRange> Find(const SearchText& text, std::size_t start) const;
  // One after the other.
  std::vector<TextRange> FindAll(const SearchText& text) const;

private:
  std::optional<TextRange> FindCandidate(const SearchText& text, std::size_t start) const;

  SearchText m_pattern;
  Rules m_rules;
  std::unique_ptr<Regex> mp_regex;
};

}  // namespace flx::PDF
