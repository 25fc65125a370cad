/*
 * Finds a hit in two steps: a candidate with equal units or from the expression, then the checks
 * of hyphens and word ends that units alone can't settle.
 */
#include "PDF/Text/Search/TextMatcher.h"

namespace flx::PDF {

TextMatcher::TextMatcher(SearchText pattern, const Rules& rules)
    : m_pattern(std::move(pattern)), m_rules(rules) {
  // A malformed expression leaves `mp_regex` null, so IsValid must be asked before a search.
  if (rules.is_expression)
    mp_regex = Regex::Compile(m_pattern.units, rules.is_case_sensitive, rules.stops_at_lines);
}

std::optional<TextRange> TextMatcher::FindCandidate(const SearchText& text, std::size_t start) const {
  if (mp_regex) return mp_regex->Find(text.units, start);
  const std::size_t begin = text.units.find(m_pattern.units, start);
  if (begin == text.units.npos) return std::nullopt;
  return TextRange{begin, begin + m_pattern.units.size()};
}

std::optional<TextRange> TextMatcher::Find(const SearchText& text, std::size_t start) const {
  const auto is_accepted = [&](const TextRange& range) {
    return (m_rules.is_expression || text.HasHyphensOf(m_pattern, range.begin)) &&
           (!m_rules.takes_whole_words || text.IsWholeWord(range));
  };
  // After a refusal the search goes on one unit later, not at the end. As a whole word, "a a" in
  // "ba a a" is refused at 1 but found at 3, which overlaps the first.
  std::optional<TextRange> candidate = FindCandidate(text, start);
  while (candidate && !is_accepted(*candidate)) candidate = FindCandidate(text, candidate->begin + 1);
  return candidate;
}

std::vector<TextRange> TextMatcher::FindAll(const SearchText& text) const {
  std::vector<TextRange> hits;
  // Going on at the end keeps hits from overlapping. It relies on hits that aren't empty, or it
  // would stay in place.
  for (auto hit = Find(text, 0); hit; hit = Find(text, hit->end)) hits.push_back(*hit);
  return hits;
}

}  // namespace flx::PDF
