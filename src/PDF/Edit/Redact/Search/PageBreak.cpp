#include "PDF/Edit/Redact/Search/PageBreak.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Text/Uni.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextExtractorData.h"

namespace flx::PDF {

namespace {

// One page, read in one of its orders.
struct ReadPage {
  const TextExtractorData& text;
  const OrderedText& ordered;
  const std::set<std::uint32_t>& known;
};

// From one index of a page's text up to another, without the last line end.
using Lines = std::vector<TextRange>;

Lines FindLines(const std::u16string& text) {
  Lines lines;
  for (std::size_t begin = 0; begin < text.size();) {
    const std::size_t end = std::min(text.find(u'\n', begin), text.size());
    if (end > begin) lines.push_back({begin, end});
    begin = end + 1;
  }
  return lines;
}

bool EndsWithHyphen(const std::u16string& text, const TextRange& line) {
  return line.end - line.begin > 1 && IsHyphen(text[line.end - 1]);
}

// Whether the word, which has a hyphen at its end, may go on with the character.
bool LooksDivided(std::u16string_view word, char16_t next) {
  const bool is_capital = Uni::UpperToLowerOffset(next) != 0;
  return word.size() > 1 && !is_capital && !IsDelimiter(next) &&
         IsDigit(word[word.size() - 2]) == IsDigit(next);
}

// The lines that are last or first in the order of reading, and those that stand lowest or highest: text in
// the margin may come after all others. In ascending order.
std::vector<std::size_t> FindNear(const ReadPage& page, const Lines& lines, std::size_t count, bool at_foot) {
  std::vector<std::pair<double, std::size_t>> heights;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const double y = GetQuadCenter(page.text.GetCharQuad(page.ordered.sources[lines[i].begin])).y;
    heights.emplace_back(at_foot ? y : -y, i);
  }
  count = std::min(count, lines.size());
  std::partial_sort(heights.begin(), heights.begin() + static_cast<std::ptrdiff_t>(count), heights.end());
  std::set<std::size_t> near;
  for (std::size_t i = 0; i < count; ++i) {
    near.insert(heights[i].second);
    near.insert(at_foot ? lines.size() - 1 - i : i);
  }
  return {near.begin(), near.end()};
}

// The end of one page and the start of the next as one text.
class JoinedText {
public:
  JoinedText(const ReadPage& page, const TextRange& end, const ReadPage& next_page, const TextRange& start,
             std::uint8_t gap)
      : m_first(static_cast<std::uint32_t>(end.begin)),
        m_break(static_cast<std::uint32_t>(end.end - end.begin)),
        m_second(static_cast<std::uint32_t>(start.begin)) {
    Add(page, end);
    m_text += u'\n';
    m_gaps.push_back(gap);
    Add(next_page, start);
  }

  struct Hit {
    LetterMatcher::Hit first_part, second_part;
  };
  // Those with a part on either page.
  std::vector<Hit> Find(const LetterMatcher& matcher) const {
    std::vector<Hit> hits;
    for (const LetterMatcher::Hit& found : matcher.Find(m_text, m_gaps)) {
      Hit hit;
      for (const std::uint32_t index : found) {
        if (index < m_break) hit.first_part.push_back(m_first + index);
        if (index > m_break) hit.second_part.push_back(m_second + index - m_break - 1);
      }
      if (!hit.first_part.empty() && !hit.second_part.empty()) hits.push_back(std::move(hit));
    }
    return hits;
  }

private:
  void Add(const ReadPage& page, const TextRange& range) {
    const OrderedText& text = page.ordered;
    m_text.append(text.units, range.begin, range.end - range.begin);
    m_gaps.insert(m_gaps.end(), text.gaps.begin() + range.begin, text.gaps.begin() + range.end);
  }

  // The places of the two texts, and of what stands between them.
  std::uint32_t m_first, m_break, m_second;
  std::u16string m_text;
  std::vector<std::uint8_t> m_gaps;
};

class PageBreak {
public:
  PageBreak(const ReadPage& page, const ReadPage& next_page, const LetterMatcher& matcher, DividedHits& hits,
            std::set<std::uint32_t>& found)
      : m_page(page),
        m_next_page(next_page),
        m_matcher(matcher),
        m_ends(FindLines(page.ordered.units)),
        m_starts(FindLines(next_page.ordered.units)),
        m_hits(hits),
        m_found(found) {}

  void Search() {
    // An expression may fit many lines that have nothing to do with each other.
    const std::size_t reach = m_matcher.IsExpression() ? 5 : 12;
    const std::vector<std::size_t> starts = FindNear(m_next_page, m_starts, reach, /*at_foot=*/false);
    std::vector<std::size_t> ends = FindNear(m_page, m_ends, reach, /*at_foot=*/true);
    for (std::size_t end = 0; end < m_ends.size(); ++end) {
      // Long notes may follow, but a word with a hyphen must go on.
      if (EndsWithHyphen(m_page.ordered.units, m_ends[end]) &&
          !std::binary_search(ends.begin(), ends.end(), end))
        ends.insert(std::upper_bound(ends.begin(), ends.end(), end), end);
    }
    std::vector<Side> seconds;
    for (const std::size_t start : starts) seconds.push_back(GetStart(start));
    for (const std::size_t end : ends) {
      const Side first = GetEnd(end);
      for (const Side& second : seconds)
        if (first.Fits(second)) Join(first, second);
    }
  }

private:
  // The line where a hit may end or begin, with as many of its neighbours as that takes.
  struct Side {
    bool Fits(const Side& other) const {
      for (std::size_t i = 0; i < cuts.size(); ++i)
        if (cuts[i] && other.cuts[i]) return true;
      return false;
    }

    std::size_t line;
    TextRange range;
    std::vector<bool> cuts;
  };

  // A long text has more than one line on a page. No honest line is longer than the limit.
  Side GetEnd(std::size_t line) const {
    TextRange range = m_ends[line];
    for (std::size_t i = line; i > 0 && range.end - range.begin < m_length; --i)
      range.begin = m_ends[i - 1].begin;
    range.begin = std::max(range.begin, range.end - std::min(range.end, m_limit));
    return {line, range, m_matcher.FindCuts(GetText(m_page, range), /*at_end=*/true)};
  }
  Side GetStart(std::size_t line) const {
    TextRange range = m_starts[line];
    for (std::size_t i = line + 1; i < m_starts.size() && range.end - range.begin < m_length; ++i)
      range.end = m_starts[i].end;
    range.end = std::min(range.end, range.begin + m_limit);
    return {line, range, m_matcher.FindCuts(GetText(m_next_page, range), /*at_end=*/false)};
  }
  static std::u16string_view GetText(const ReadPage& page, const TextRange& range) {
    return std::u16string_view(page.ordered.units).substr(range.begin, range.end - range.begin);
  }

  void Join(const Side& end, const Side& start) {
    const bool are_neighbours = end.line + 1 == m_ends.size() && start.line == 0;
    const std::uint8_t gap = are_neighbours ? SearchText::e_free_blank : SearchText::e_wide_gap;
    TextRange last = end.range, first = start.range;
    Add(JoinedText(m_page, last, m_next_page, first, gap), /*only_new=*/true);
    if (!m_matcher.IsExpression() || !EndsWithHyphen(m_page.ordered.units, last)) return;
    // It may have found the first part of the word alone.
    const std::size_t blank = m_page.ordered.units.find_last_of(u" \n", last.end - 1);
    if (blank != std::u16string::npos) last.begin = std::max(last.begin, blank + 1);
    first.end = std::min(first.end, m_next_page.ordered.units.find_first_of(u" \n", first.begin));
    if (LooksDivided(m_page.ordered.units.substr(last.begin, last.end - last.begin),
                     m_next_page.ordered.units[first.begin]))
      Add(JoinedText(m_page, last, m_next_page, first, gap), /*only_new=*/false);
  }

  void Add(const JoinedText& text, bool only_new) {
    const auto has_known = [](const ReadPage& page, const LetterMatcher::Hit& part) {
      return std::any_of(part.begin(), part.end(), [&](std::uint32_t i) { return page.known.contains(i); });
    };
    for (const JoinedText::Hit& hit : text.Find(m_matcher)) {
      const LetterMatcher::Hit first_part = m_page.ordered.ToSources(hit.first_part),
                               second_part = m_next_page.ordered.ToSources(hit.second_part);
      if (only_new && (has_known(m_page, first_part) || has_known(m_next_page, second_part))) continue;
      const bool is_new_start = m_found.insert(first_part.front()).second;
      m_hits.count += is_new_start;
      if (is_new_start) AddRegions(m_page.text, first_part, m_hits.first_parts);
      AddRegions(m_next_page.text, second_part, m_hits.second_parts);
    }
  }

  const ReadPage &m_page, &m_next_page;
  const LetterMatcher& m_matcher;
  const std::size_t m_length = m_matcher.GetLength(), m_limit = m_length + 2000;
  const Lines m_ends, m_starts;
  DividedHits& m_hits;
  // Where the hits begin. More than one line may go on with their second part.
  std::set<std::uint32_t>& m_found;
};

}  // namespace

DividedHits FindOverPageBreak(const SearchedText& page, const SearchedText& next_page,
                              const LetterMatcher& matcher) {
  DividedHits hits;
  std::set<std::uint32_t> found;
  const auto search = [&](const OrderedText& first, const OrderedText& second) {
    const ReadPage pages[] = {{*page.text, first, page.known}, {*next_page.text, second, next_page.known}};
    PageBreak(pages[0], pages[1], matcher, hits, found).Search();
  };
  search(page.in_layout, next_page.in_layout);
  // Such as vertical lines whose letters are set one by one.
  const bool is_same = page.in_content.units.empty(), is_next_same = next_page.in_content.units.empty();
  if (!is_same || !is_next_same)
    search(is_same ? page.in_layout : page.in_content,
           is_next_same ? next_page.in_layout : next_page.in_content);
  return hits;
}

}  // namespace flx::PDF
