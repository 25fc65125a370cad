#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Text/Search/LetterText.h"
#include "PDF/Text/Search/TextMatcher.h"

namespace flx::PDF {

// Finds a text by its letters, however a file may store it: with accents apart, in the order in which Hebrew
// and Arabic are drawn, spaced out, broken at the ends of lines. Letter case never counts. In doubt it is a
// hit, but never over a gap that readers see and the pattern lacks. For one thread at a time.
class LetterMatcher {
public:
  // The indexes of a hit's characters, in ascending order.
  using Hit = std::vector<std::uint32_t>;

  // Throws for a pattern that matches nothing.
  LetterMatcher(const UString& pattern, bool is_expression);

  bool IsExpression() const { return mp_expression != nullptr; }
  // Whether the pattern has so many digits that nothing else can be meant, wherever they stand.
  bool IsNumber() const { return m_letters.is_number; }
  // Of the pattern, as it was given.
  std::size_t GetLength() const { return m_length; }

  // No character is in two hits.
  std::vector<Hit> Find(std::u16string_view text, std::span<const LetterDistance> distances = {}) const;
  bool IsIn(std::u16string_view text) const;
  // For each number of letters of the pattern: whether those before it may stand at the end of the text, or
  // those behind it at its start. Tells quickly where a hit over two texts is worth a search.
  std::vector<bool> FindCuts(std::u16string_view text, bool at_end) const;

private:
  class HitList;
  void FindAsShown(std::u16string_view text, HitList& hits) const;
  void FindInAddresses(std::u16string_view text, HitList& hits) const;
  void FindWithAccents(const std::vector<LetterUnit>& units, HitList& hits) const;
  void FindLetters(std::span<const LetterUnit> units, HitList& hits) const;
  void FindMirrored(std::span<const LetterUnit> units, HitList& hits) const;

  std::size_t m_length;
  LetterText m_letters;
  // The same as it stands from left to right in a line that runs from the right. Behind an Arabic letter, all
  // groups of a number do so too.
  LetterText m_mirrored, m_behind_arabic;
  // Whether it has Hebrew or Arabic letters.
  bool m_is_from_right = false;
  // For an expression, which is looked for among letters, and also in what a search shows.
  std::unique_ptr<Regex> mp_expression;
  std::vector<TextMatcher> m_shown_matchers;
};

// Of texts that are sought together.
using LetterMatchers = std::span<const LetterMatcher>;
// Whether any is there, of those that have so many letters.
bool IsAnyIn(std::u16string_view text, LetterMatchers matchers, std::size_t least_length = 0);

}  // namespace flx::PDF
