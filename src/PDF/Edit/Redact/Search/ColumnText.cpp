/*
 * Joins the words of each line into cells, drops the cells without digits, groups the rest by
 * direction and start, and writes each group by falling level. Characters keep their indexes from
 * the extractor, so the units and distances of `in_layout` must be in that same order.
 */
#include "PDF/Edit/Redact/Search/ColumnText.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <tuple>
#include <vector>

#include "Common/Geometry/PointMath.h"
#include "PDF/Edit/Redact/Search/LinePlace.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextExtractorData.h"

namespace flx::PDF {

namespace {

struct Cell : LinePlace {
  std::uint32_t first_char, end_char;
  double size;
};

Cell MakeCell(const TextExtractorData& text, const TextExtractorData::WordRec& word) {
  // The word must have at least one character, since the one at end - 1 is read.
  const std::uint32_t end = word.first_char + word.char_count;
  const QuadPoint first = text.GetCharQuad(word.first_char);
  const LinePlace last(text.GetCharQuad(end - 1));
  Cell cell{LinePlace(first), word.first_char, end, Length(first[3] - first[0])};
  // The line may run either way.
  cell.start = std::min(cell.start, last.start);
  cell.end = std::max(cell.end, last.end);
  return cell;
}

bool HasDigit(const std::u16string& units, const Cell& cell) {
  return std::any_of(units.begin() + cell.first_char, units.begin() + cell.end_char,
                     [](char16_t unit) { return IsDigit(unit) || IsArabicDigit(unit); });
}

std::vector<Cell> FindCells(const TextExtractorData& text) {
  // In parts of the letters' height. Wider than most gaps between words.
  constexpr double column_gap = 0.8;
  std::vector<Cell> cells;
  for (const auto& line : text.GetLines()) {
    const std::size_t first_cell = cells.size();
    for (const auto& word : text.GetWords().subspan(line.first_word, line.word_count)) {
      const Cell next = MakeCell(text, word);
      // The first word of a line opens a cell, so none spans two lines and back() is there to
      // compare with. At size 10, a gap of 9 opens another cell and one of 5 joins.
      if (cells.size() == first_cell || next.start - cells.back().end > column_gap * next.size) {
        cells.push_back(next);
      } else {
        cells.back().end_char = next.end_char;
        cells.back().end = next.end;
      }
    }
  }
  return cells;
}

}  // namespace

OrderedText ReadColumns(const TextExtractorData& text, const OrderedText& in_layout) {
  std::vector<Cell> cells = FindCells(text);
  std::erase_if(cells, [&](const Cell& cell) { return !HasDigit(in_layout.units, cell); });
  constexpr double tolerance = 0.1;
  std::stable_sort(cells.begin(), cells.end(), [](const Cell& a, const Cell& b) {
    return std::tie(a.direction, a.start) < std::tie(b.direction, b.start);
  });
  OrderedText ordered;
  for (auto column = cells.begin(); column != cells.end();) {
    // Measured from the first cell, so the limit can't drift: with start 100 and size 10, a cell
    // at 100.5 belongs and one at 102 doesn't. This comes before the sort by level, which may move
    // that first cell.
    const auto end = std::find_if(column, cells.end(), [&](const Cell& cell) {
      return cell.direction != column->direction || cell.start > column->start + tolerance * column->size;
    });
    std::stable_sort(column, end, [](const Cell& a, const Cell& b) { return a.level > b.level; });
    for (; column != end; ++column) {
      // The break shares its source with the character behind it, which is how ActualTexts::Find
      // knows a gap.
      ordered.Add(u'\n', 0, column->first_char);
      for (std::uint32_t i = column->first_char; i < column->end_char; ++i)
        ordered.Add(in_layout.units[i], in_layout.distances[i], i);
    }
  }
  return ordered;
}

}  // namespace flx::PDF
