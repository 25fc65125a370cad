#include "PDF/Edit/Redact/Search/PageBreak.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextExtractorData.h"

namespace flx::PDF {

namespace {

// One page, read in one of its orders.
struct ReadPage {
  QuadPoint GetQuad(std::size_t index) const { return text.GetCharQuad(ordered.sources[index]); }
  double GetFontSize(std::size_t index) const {
    const TextExtractorData::StyleRec* const style = text.FindStyle(ordered.sources[index]);
    return style ? style->size : 0;
  }

  const TextExtractorData& text;
  const OrderedText& ordered;
  const std::set<std::uint32_t>& known;
};

bool AreLike(double font_size, double other) { return std::fabs(font_size - other) <= 0.05 * font_size; }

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

// What the looks of a line tell.
struct LineLook {
  LineLook(const ReadPage& page, const TextRange& line) {
    const QuadPoint first = page.GetQuad(line.begin), last = page.GetQuad(line.end - 1);
    height = Length(first[3] - first[0]);
    width = Length(GetQuadCenter(last) - GetQuadCenter(first)) + height;
    y = GetQuadCenter(first).y;
    size = page.GetFontSize(line.begin);
  }

  // Whether text goes on over the other line as if it weren't there: a page number, a header or a note.
  bool SkipsOver(const LineLook& other) const {
    constexpr double short_line = 0.7, wide_distance = 2;
    return other.width < short_line * width || !AreLike(other.size, size) ||
           std::fabs(other.y - y) > wide_distance * height;
  }

  double height, width, y, size;
};

// The lines where the text of a page may end, or begin. Text in the margin may come after all others.
std::vector<std::size_t> FindOuter(const ReadPage& page, const Lines& lines, std::size_t most, bool at_foot) {
  std::vector<LineLook> looks;
  for (const TextRange& line : lines) looks.emplace_back(page, line);
  std::vector<std::size_t> order(lines.size());
  std::iota(order.begin(), order.end(), 0);
  if (at_foot) std::reverse(order.begin(), order.end());
  std::set<std::size_t> outer;
  const auto collect = [&] {
    for (std::size_t i = 0; i < std::min(most, order.size()); ++i) {
      outer.insert(order[i]);
      if (i + 1 < order.size() && !looks[order[i + 1]].SkipsOver(looks[order[i]])) return;
    }
  };
  collect();
  std::stable_sort(order.begin(), order.end(), [&](std::size_t a, std::size_t b) {
    return at_foot ? looks[a].y < looks[b].y : looks[a].y > looks[b].y;
  });
  collect();
  return {outer.begin(), outer.end()};
}

// The end of one page and the start of the next as one text.
class JoinedText {
public:
  JoinedText(const ReadPage& page, const TextRange& end, const ReadPage& next_page, const TextRange& start)
      : m_first(static_cast<std::uint32_t>(end.begin)),
        m_break(static_cast<std::uint32_t>(end.end - end.begin)),
        m_second(static_cast<std::uint32_t>(start.begin)) {
    Add(page, end);
    m_text += u'\n';
    m_distances.push_back(0);
    Add(next_page, start);
  }

  struct Hit {
    LetterMatcher::Hit first_part, second_part;
  };
  // Those with a part on either page.
  std::vector<Hit> Find(const LetterMatcher& matcher) const {
    std::vector<Hit> hits;
    for (const LetterMatcher::Hit& found : matcher.Find(m_text, m_distances)) {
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
    m_distances.insert(m_distances.end(), text.distances.begin() + range.begin,
                       text.distances.begin() + range.end);
    // It follows something else now.
    m_distances[m_text.size() - (range.end - range.begin)] = 0;
  }

  // The places of the two texts, and of what stands between them.
  std::uint32_t m_first, m_break, m_second;
  std::u16string m_text;
  std::vector<LetterDistance> m_distances;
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
    constexpr std::size_t most_lines = 40, near_lines = 12;
    const std::vector<std::size_t> outer = FindOuter(m_next_page, m_starts, most_lines, /*at_foot=*/false);
    std::vector<Side> seconds;
    for (std::size_t start = 0; start < m_starts.size(); ++start) {
      const bool is_outer = std::binary_search(outer.begin(), outer.end(), start);
      if (is_outer || start < near_lines) seconds.push_back(GetStart(start, is_outer));
    }
    for (const std::size_t end : FindOuter(m_page, m_ends, most_lines, /*at_foot=*/true)) {
      const Side first = GetEnd(end);
      for (const Side& second : seconds)
        if (first.Fits(second)) Join(first, second);
    }
  }

private:
  // The line where a hit may end or begin, with as many of its neighbours as that takes.
  struct Side {
    bool Fits(const Side& other) const {
      if (!(is_certain || other.is_certain) || !AreLike(font_size, other.font_size)) return false;
      for (std::size_t i = 0; i < cuts.size(); ++i)
        if (cuts[i] && other.cuts[i]) return true;
      return false;
    }

    TextRange range;
    std::vector<bool> cuts;
    // Whether it ends with a hyphen, and so must go on, or follows no more than a header.
    bool is_certain;
    double font_size;
  };

  // A long text has more than one line on a page. No honest line is longer than the limit.
  Side GetEnd(std::size_t line) const {
    TextRange range = m_ends[line];
    for (std::size_t i = line; i > 0 && range.end - range.begin < m_length; --i)
      range.begin = m_ends[i - 1].begin;
    range.begin = std::max(range.begin, range.end - std::min(range.end, m_limit));
    return {range, m_matcher.FindCuts(GetText(m_page, range), /*at_end=*/true),
            EndsWithHyphen(m_page.ordered.units, m_ends[line]), m_page.GetFontSize(m_ends[line].begin)};
  }
  Side GetStart(std::size_t line, bool is_outer) const {
    TextRange range = m_starts[line];
    for (std::size_t i = line + 1; i < m_starts.size() && range.end - range.begin < m_length; ++i)
      range.end = m_starts[i].end;
    range.end = std::min(range.end, range.begin + m_limit);
    return {range, m_matcher.FindCuts(GetText(m_next_page, range), /*at_end=*/false), is_outer,
            m_next_page.GetFontSize(m_starts[line].begin)};
  }
  static std::u16string_view GetText(const ReadPage& page, const TextRange& range) {
    return std::u16string_view(page.ordered.units).substr(range.begin, range.end - range.begin);
  }

  void Join(const Side& end, const Side& start) {
    TextRange last = end.range, first = start.range;
    Add(JoinedText(m_page, last, m_next_page, first), /*only_new=*/true);
    if (!m_matcher.IsExpression() || !EndsWithHyphen(m_page.ordered.units, last)) return;
    // It may have found the first part of the word alone.
    const std::size_t blank = m_page.ordered.units.find_last_of(u" \n", last.end - 1);
    if (blank != std::u16string::npos) last.begin = std::max(last.begin, blank + 1);
    first.end = std::min(first.end, m_next_page.ordered.units.find_first_of(u" \n", first.begin));
    if (LooksDivided(m_page.ordered.units.substr(last.begin, last.end - last.begin),
                     m_next_page.ordered.units[first.begin]))
      Add(JoinedText(m_page, last, m_next_page, first), /*only_new=*/false);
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
    const ReadPage pages[] = {{*page.text, first, page.known.at(&matcher)},
                              {*next_page.text, second, next_page.known.at(&matcher)}};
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
