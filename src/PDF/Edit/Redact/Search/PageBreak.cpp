#include "PDF/Edit/Redact/Search/PageBreak.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "PDF/Edit/Redact/Search/LinePlace.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/LogicalOrder.h"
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

  std::u16string_view GetText(const TextRange& range) const {
    return std::u16string_view(ordered.units).substr(range.begin, range.end - range.begin);
  }

  const TextExtractorData& text;
  const OrderedText& ordered;
  const std::set<std::uint32_t>& known;
};

bool AreLike(double font_size, double other) { return std::fabs(font_size - other) <= 0.05 * font_size; }

bool EndsWithHyphen(const std::u16string& text, const TextRange& range) {
  return range.end - range.begin > 1 && IsHyphen(text[range.end - 1]);
}

// Whether the word, which has a hyphen at its end, may go on with the character.
bool LooksDivided(std::u16string_view word, char16_t next) {
  const bool is_capital = Uni::UpperToLowerOffset(next) != 0;
  return word.size() > 1 && !is_capital && !IsDelimiter(next) &&
         IsDigit(word[word.size() - 2]) == IsDigit(next);
}

// What stands on a line without a gap as wide as between columns.
struct Cell : LinePlace {
  Cell(const ReadPage& page, const TextRange& range)
      : LinePlace(page.GetQuad(range.begin)), range(range), font_size(page.GetFontSize(range.begin)) {
    const QuadPoint letter = page.GetQuad(range.begin);
    height = Length(letter[3] - letter[0]);
    const LinePlace last(page.GetQuad(range.end - 1));
    start = std::min(start, last.start);
    end = std::max(end, last.end);
    first = IsLetterFromRight(page.ordered.units[range.begin]) ? end : start;
  }

  bool IsInRowOf(const Cell& other) const { return std::fabs(other.level - level) < height / 2; }
  bool IsInColumnOf(const Cell& other) const {
    return other.direction == direction && other.start < end && start < other.end;
  }

  TextRange range;
  double font_size, height;
  // The side where it begins for a reader.
  double first;
  // Whether the text of the page may end, or begin, with it.
  bool is_outer = false;
  // Whether nothing follows it in its row, or stands before it there.
  bool is_at_margin = false;
  // Whether its row has the headings of a table that goes on.
  bool is_heading = false;
};

// Columns of numbers may stand as close as the words of a full line.
std::vector<Cell> FindCells(const ReadPage& page, bool are_numbers) {
  const LetterDistance column_gap = are_numbers ? 0.4F : 0.8F;
  const std::u16string& units = page.ordered.units;
  std::vector<Cell> cells;
  for (std::size_t begin = 0, i = 0; i <= units.size(); ++i) {
    const bool is_end = i == units.size() || units[i] == u'\n';
    // Letters that are only spaced out have no blank between them.
    if (!is_end && (i == begin || units[i - 1] != u' ' || page.ordered.distances[i] < column_gap)) continue;
    const std::size_t end = is_end ? i : i - 1;
    if (end > begin) cells.emplace_back(page, TextRange{begin, end});
    begin = i + is_end;
  }
  return cells;
}

// Whether no more than a header or footer stands between the cell and the edge of the page: behind a gap, or
// shorter, and begun elsewhere than the last line of a paragraph is. Notes are smaller.
bool IsOuter(const Cell& cell, std::span<const Cell> outer_cells) {
  // In parts of the font size, from line to line, and of the width.
  constexpr double wide_distance = 1.6, short_line = 0.5;
  const Cell* last = &cell;
  for (auto other = outer_cells.rbegin(); other != outer_cells.rend(); ++other) {
    if (other->is_heading || !other->IsInColumnOf(cell) || !AreLike(other->font_size, cell.font_size) ||
        (other->end - other->start < short_line * (cell.end - cell.start) &&
         std::fabs(other->first - cell.first) > cell.font_size))
      continue;
    const bool is_far = std::fabs(other->level - last->level) > wide_distance * cell.font_size;
    if (is_far != (last == &cell)) return false;
    last = &*other;
  }
  return true;
}

using Texts = std::set<std::u16string_view>;

// Those near the foot of a page or its head, the nearest first. What the page before has too may be headings.
std::vector<Cell> FindNearCells(const ReadPage& page, bool at_foot, bool are_numbers,
                                const Texts& texts_before = {}) {
  // Notes may fill half of a page, but headers are short.
  const std::size_t most_cells = at_foot ? 200 : 40;
  std::vector<Cell> cells = FindCells(page, are_numbers);
  std::stable_sort(cells.begin(), cells.end(), [&](const Cell& a, const Cell& b) {
    return at_foot ? a.level < b.level : a.level > b.level;
  });
  cells.erase(cells.begin() + std::min(most_cells, cells.size()), cells.end());
  for (auto row = cells.begin(), end = row; row != cells.end(); row = end) {
    end = std::find_if(row + 1, cells.end(), [&](const Cell& cell) { return !cell.IsInRowOf(*row); });
    const auto is_before = [](const Cell& a, const Cell& b) { return a.range.begin < b.range.begin; };
    const auto margin =
        at_foot ? std::max_element(row, end, is_before) : std::min_element(row, end, is_before);
    margin->is_at_margin = true;
    const bool are_headings = end - row > 1 && std::all_of(row, end, [&](const Cell& cell) {
                                return texts_before.contains(page.GetText(cell.range));
                              });
    for (auto cell = row; cell != end; ++cell) cell->is_heading = are_headings;
  }
  for (auto cell = cells.begin(); cell != cells.end(); ++cell) {
    const bool ends_text =
        at_foot ? cell->range.end + 1 >= page.ordered.units.size() : cell->range.begin == 0;
    cell->is_outer = ends_text || IsOuter(*cell, {cells.begin(), cell});
  }
  return cells;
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
      : m_page(page), m_next_page(next_page), m_matcher(matcher), m_hits(hits), m_found(found) {}

  void Search() {
    const bool is_number = m_matcher.IsNumber();
    std::vector<Side> ends, starts;
    for (const Cell& cell : FindNearCells(m_page, /*at_foot=*/true, is_number))
      if (cell.is_outer) AddEnd(cell, ends);
    if (ends.empty()) return;
    Texts texts;
    for (const Cell& cell : FindCells(m_page, is_number)) texts.insert(m_page.GetText(cell.range));
    for (const Cell& cell : FindNearCells(m_next_page, /*at_foot=*/false, is_number, texts))
      AddStart(cell, starts);
    // An expression fits too much to tell the parts of a cell from other rows.
    for (const Side& end : ends)
      for (const Side& start : starts)
        if (end.Fits(start) && (is_number || (end.cell.is_at_margin && start.cell.is_at_margin) ||
                                (!m_matcher.IsExpression() && end.cell.IsInColumnOf(start.cell))))
          Join(end.range, start.range);
  }

private:
  // Where a hit may end or begin, with as much of the text around the cell as that takes.
  struct Side {
    bool Fits(const Side& other) const {
      if (!(is_certain || other.is_certain) || !AreLike(cell.font_size, other.cell.font_size)) return false;
      for (std::size_t i = 0; i < cuts.size(); ++i)
        if (cuts[i] && other.cuts[i]) return true;
      return false;
    }

    Cell cell;
    TextRange range;
    std::vector<bool> cuts;
    // Whether it must go on, as a number or behind a hyphen, or follows no more than a header.
    bool is_certain;
  };

  // A long text has more than one line on a page. No honest line is longer than the limit.
  void AddEnd(const Cell& cell, std::vector<Side>& ends) const {
    const std::u16string& units = m_page.ordered.units;
    const std::size_t end = cell.range.end, line_end = units.rfind(u'\n', end - std::min(end, m_length));
    const std::size_t begin = line_end == units.npos ? 0 : line_end + 1;
    const TextRange range = {std::max(begin, end - std::min(end, m_limit)), end};
    std::vector<bool> cuts = m_matcher.FindCuts(m_page.GetText(range), /*at_end=*/true);
    if (std::find(cuts.begin(), cuts.end(), true) != cuts.end())
      ends.push_back({cell, range, std::move(cuts), m_matcher.IsNumber() || EndsWithHyphen(units, range)});
  }
  void AddStart(const Cell& cell, std::vector<Side>& starts) const {
    const std::u16string& units = m_next_page.ordered.units;
    const std::size_t begin = cell.range.begin;
    const TextRange range = {begin,
                             std::min({units.find(u'\n', begin + m_length), units.size(), begin + m_limit})};
    std::vector<bool> cuts = m_matcher.FindCuts(m_next_page.GetText(range), /*at_end=*/false);
    if (std::find(cuts.begin(), cuts.end(), true) != cuts.end())
      starts.push_back({cell, range, std::move(cuts), cell.is_outer});
  }

  void Join(TextRange end, TextRange start) {
    Add(end, start, /*only_new=*/true);
    const std::u16string &units = m_page.ordered.units, &next_units = m_next_page.ordered.units;
    if (!m_matcher.IsExpression() || !EndsWithHyphen(units, end)) return;
    // It may have found the first part of the word alone.
    const std::size_t blank = units.find_last_of(u" \n", end.end - 1);
    if (blank != units.npos) end.begin = std::max(end.begin, blank + 1);
    start.end = std::min(start.end, next_units.find_first_of(u" \n", start.begin));
    if (LooksDivided(m_page.GetText(end), next_units[start.begin])) Add(end, start, /*only_new=*/false);
  }

  void Add(const TextRange& end, const TextRange& start, bool only_new) {
    const auto has_known = [](const ReadPage& page, const LetterMatcher::Hit& part) {
      return std::any_of(part.begin(), part.end(), [&](std::uint32_t i) { return page.known.contains(i); });
    };
    for (const JoinedText::Hit& hit : JoinedText(m_page, end, m_next_page, start).Find(m_matcher)) {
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
