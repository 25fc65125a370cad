/*
 * Cuts the lines of a text into cells at wide gaps and judges, from the room left behind one cell,
 * whether the next goes on with it. The constructor does the measuring in a fixed order: starts of
 * lines, cells, pairs that the content writes one after the other, rows, what stands beside a
 * cell, and columns. The queries then read the result. Rows, columns and pairs hold pointers into
 * m_cells, so that vector mustn't grow once the first pair is taken.
 */
#include "PDF/Edit/Redact/Search/LineBreaks.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"

namespace flx::PDF {

using Common::Point;

namespace {

// All in parts of the letters' height. Cells of a column start so close to each other.
constexpr double s_tolerance = 0.1;
// Added to the width of a word, as one that moved up to the line before would need a blank in
// front of it.
constexpr double s_blank = 0.25;
constexpr double s_same_level = 0.25;
// Wider than most gaps between words, and than all.
constexpr double s_least_gap = 0.4, s_column_gap = 1.25;
// From one line of a column to the next.
constexpr double s_most_line_heights = 2.5;

}  // namespace

LineBreaks::LineBreaks(const TextExtractorData& text, std::span<const std::uint32_t> order)
    : m_text(text), m_cell_of(text.GetText().size()) {
  for (const LineRec& line : text.GetLines()) AddStarts(line);
  // IsColumn does a binary search here, so all lines must have given their starts, and these must
  // be sorted, before AddCells cuts the first line.
  std::sort(m_line_starts.begin(), m_line_starts.end());
  for (const LineRec& line : text.GetLines()) AddCells(line);
  for (std::uint32_t i = 0; i < m_cells.size(); ++i) {
    const Cell& cell = m_cells[i];
    std::fill(m_cell_of.begin() + cell.first_char, m_cell_of.begin() + cell.end_char, i);
    double& last_edge = m_last_edges.try_emplace(cell.direction, cell.end).first->second;
    last_edge = std::max(last_edge, cell.end);
  }
  // Within the vector, the smaller index also has the smaller address. So these pairs are in the
  // order that IsWrittenNext gets by comparing pointers.
  for (std::size_t i = 1; i < order.size(); ++i) {
    const auto [first, second] = std::minmax(m_cell_of[order[i - 1]], m_cell_of[order[i]]);
    if (first != second) m_neighbours.emplace(&m_cells[first], &m_cells[second]);
  }
  FindRows();
  // Needs the sorted rows, and must come before FindColumns, which overwrites beside_count with
  // the largest of a run.
  for (Cell& cell : m_cells) FindCellsBeside(cell);
  FindColumns();
}

LineBreaks::Cell LineBreaks::MakeCell(const TextExtractorData::WordRec& word, std::uint32_t flow) const {
  // A word must have at least one character, since its last is read at end - 1.
  const std::uint32_t end = word.first_char + word.char_count;
  const QuadPoint first = m_text.GetCharQuad(word.first_char);
  const LinePlace last(m_text.GetCharQuad(end - 1));
  Cell cell{LinePlace(first), word.first_char, end, /*word_count=*/1, flow};
  cell.size = Length(first[3] - first[0]);
  // Taken while the cell still spans just its first letter. The lines below stretch it over the
  // whole word.
  cell.first_letter_width = cell.end - cell.start;
  // The line may run either way.
  cell.start = std::min(cell.start, last.start);
  cell.end = std::max(cell.end, last.end);
  // A word from 100 to 140 with letters 10 high needs 40 + 0.25 * 10 = 42.5.
  cell.first_word_width = cell.end - cell.start + s_blank * cell.size;
  return cell;
}

// Of the line, and of words behind a gap that is wider than others.
void LineBreaks::AddStarts(const LineRec& line) {
  constexpr double least_difference = 1.3;
  std::vector<std::pair<double, double>> gaps;
  // With these the first word has an infinite gap. So its start is kept as that of the line, and
  // the smallest gap is left to the words behind it.
  double end = -INFINITY, blank = INFINITY;
  for (const auto& word : m_text.GetWords().subspan(line.first_word, line.word_count)) {
    const Cell next = MakeCell(word, line.flow);
    const double gap = (next.start - end) / std::max(next.size, 1e-6);
    if (gap > s_least_gap) gaps.emplace_back(gap, next.start);
    blank = std::min(blank, std::max(gap, 0.0));
    end = next.end;
  }
  // Gaps of 0.3 and 0.5 make 0.5 a start, as it exceeds 1.3 * 0.3 = 0.39. A single gap of 0.5
  // would have to exceed 0.65, so one gap alone counts just above s_column_gap.
  for (const auto& [gap, start] : gaps)
    if (gap > s_column_gap || gap > least_difference * blank) m_line_starts.push_back(start);
}

// Whether several lines begin there.
bool LineBreaks::IsColumn(const Cell& word) const {
  constexpr std::ptrdiff_t least_lines = 4;
  const double tolerance = s_tolerance * word.size;
  // Counts the starts from tolerance before the word to tolerance behind it. For a word at 200
  // with letters 10 high, that is from 199 to 201.
  return std::upper_bound(m_line_starts.begin(), m_line_starts.end(), word.start + tolerance) -
             std::lower_bound(m_line_starts.begin(), m_line_starts.end(), word.start - tolerance) >=
         least_lines;
}

void LineBreaks::AddCells(const LineRec& line) {
  const std::size_t first_cell = m_cells.size();
  for (const auto& word : m_text.GetWords().subspan(line.first_word, line.word_count)) {
    Cell next = MakeCell(word, line.flow);
    const bool is_first = m_cells.size() == first_cell;
    const double gap = is_first ? 0 : (next.start - m_cells.back().end) / std::max(next.size, 1e-6);
    // A very wide gap cuts anywhere, a middling one just where other lines begin too. Otherwise a
    // loosely set line would fall into pieces.
    if (is_first || gap > s_column_gap || (gap > s_least_gap && IsColumn(next))) {
      next.is_cut = !is_first;
      // The first cell can't know that it is cut until a second one follows.
      if (!is_first) m_cells[first_cell].is_cut = true;
      m_cells.push_back(next);
    } else {
      // The widths of the first word and letter stay as they are: GetDistance asks whether the
      // beginning of the cell would have fitted on the line before.
      Cell& cell = m_cells.back();
      cell.end_char = next.end_char;
      cell.end = next.end;
      ++cell.word_count;
    }
  }
}

void LineBreaks::FindRows() {
  for (const Cell& cell : m_cells) m_rows[{cell.direction, cell.level}].push_back(&cell);
  // FindCellsBeside finds the next column with a binary search, which needs this order.
  for (auto& [place, row] : m_rows)
    std::sort(row.begin(), row.end(), [](const Cell* a, const Cell* b) { return a->start < b->start; });
}

void LineBreaks::FindColumns() {
  std::vector<Cell*> cells;
  for (Cell& cell : m_cells) cells.push_back(&cell);
  std::stable_sort(cells.begin(), cells.end(), [](const Cell* a, const Cell* b) {
    return std::tie(a->direction, a->start) < std::tie(b->direction, b->start);
  });
  for (auto column = cells.begin(); column != cells.end();) {
    const Cell& first = **column;
    // Measured from the first cell and not from the one before, so that small steps can't add up
    // and join distant columns. The first never meets the condition itself, so a column has at
    // least one cell.
    const auto end = std::find_if(column, cells.end(), [&](const Cell* cell) {
      return cell->direction != first.direction || cell->start > first.start + s_tolerance * first.size;
    });
    // Higher levels stand above, so this runs from top to bottom, as the links between the cells
    // need it.
    std::stable_sort(column, end, [](const Cell* a, const Cell* b) { return a->level > b->level; });
    for (auto cell = column; cell + 1 != end; ++cell) {
      cell[0]->below = cell[1];
      cell[1]->above = cell[0];
    }
    FindWrittenCells({column, end});
    m_columns.emplace_back(column, end);
    column = end;
  }
}

// What the content has of a column before it goes on to another is one cell. Where it never does so, it may
// just as well be a list.
void LineBreaks::FindWrittenCells(std::span<Cell* const> column) const {
  // Whether a border between two runs lies within the column, with lines close on both sides. The
  // outer ends of the column are none.
  const auto is_near = [&](std::size_t i) {
    return i > 0 && i < column.size() &&
           column[i - 1]->level - column[i]->level < s_most_line_heights * column[i]->size;
  };
  // Splits the column into runs that the content writes without a break. If it leaves five close
  // lines after the third, the runs of 3 and 2 both become cells. If it writes all five at once,
  // there is no inner border and none does.
  for (std::size_t start = 0, end = 0; start < column.size(); start = end) {
    for (++end; end < column.size() && IsWrittenNext(*column[end - 1], *column[end]);) ++end;
    const bool is_cell = is_near(start) || is_near(end);
    const std::span<Cell* const> lines = column.subspan(start, end - start);
    // Some may be alone on their level.
    const auto widest = std::max_element(lines.begin(), lines.end(), [](const Cell* a, const Cell* b) {
      return a->beside_count < b->beside_count;
    });
    const std::size_t beside_count = (*widest)->beside_count;
    for (Cell* const cell : lines) {
      cell->is_written_as_cell = is_cell;
      cell->beside_count = beside_count;
    }
  }
}

bool LineBreaks::IsWrittenNext(const Cell& cell, const Cell& next) const {
  return cell.flow == next.flow && m_neighbours.contains(std::minmax(&cell, &next));
}

// Cells may be set in the middle of their rows.
void LineBreaks::FindCellsBeside(Cell& cell) const {
  constexpr int most_rows = 100;
  // Looks at rows less than one letter height above or below, its own among them, which is why the
  // counts include the cell itself. For level 500 and size 10 these lie between 490 and 510, and
  // row_count takes those between 497.5 and 502.5.
  auto row = m_rows.upper_bound({cell.direction, cell.level - cell.size});
  for (int i = 0; i < most_rows && row != m_rows.end(); ++i, ++row) {
    if (row->first >= std::pair(cell.direction, cell.level + cell.size)) return;
    const Row& others = row->second;
    cell.beside_count += others.size();
    if (std::fabs(row->first.second - cell.level) < s_same_level * cell.size) cell.row_count += others.size();
    const auto next = std::partition_point(others.begin(), others.end(),
                                           [&](const Cell* other) { return other->start < cell.end; });
    if (next != others.end()) cell.next_column = std::min(cell.next_column, (*next)->start);
  }
}

// For what the next line begins with.
double LineBreaks::FindRoom(const Cell& cell, const Cell& next) const {
  // Farther off, another paragraph may be wider.
  constexpr double most_line_heights = 3;
  const bool stands_alone = cell.beside_count == 1 && next.beside_count == 1;
  // Two single words with nothing beside them show no edge of their own, so the farthest end of
  // any line in that direction serves instead. The constructor has entered one for the direction
  // of each cell.
  if (stands_alone && cell.word_count == 1 && next.word_count == 1)
    return m_last_edges.at(cell.direction) - cell.end;
  const double next_column = std::min(cell.next_column, next.next_column);
  double edge = cell.end;
  for (const Cell* const other : {cell.above, &next, next.below}) {
    // Lines that reach into the next column, begin farther right or stand too far off don't show
    // the edge of this one. Since the edge starts at the cell's own end, the room is never
    // negative.
    if (other && other->end < next_column && other->start < cell.start + s_tolerance * cell.size &&
        std::fabs(other->level - cell.level) < most_line_heights * cell.size)
      edge = std::max(edge, other->end);
  }
  return edge - cell.end;
}

// Up to the next column. 0 where there is none.
double LineBreaks::GetGap(const Cell& cell, const Cell& next) const {
  // Columns stand no farther apart.
  constexpr double widest_margin = 2;
  const double next_column = std::min(cell.next_column, next.next_column);
  // Negative where the columns stand close. With the cell's end at 250 and a size of 10, a column
  // at 300 leaves 30, and one at 260 leaves -10.
  return next_column < INFINITY ? next_column - cell.end - widest_margin * cell.size : 0;
}

// Whether each of the two is a row of a table, and not a line of one cell.
bool LineBreaks::AreRows(const Cell& cell, const Cell& next) const {
  // Beside a line that goes on, most others have ended.
  const auto [least, most] = std::minmax(cell.row_count, next.row_count);
  // Neither has another cell on its level.
  if (most == 1) return false;
  // Columns of text have more words than cells, and stand close.
  constexpr std::uint32_t least_words = 3;
  const bool is_text = cell.word_count >= least_words && (!cell.is_cut || IsColumn(cell));
  if (is_text && (least < most || GetGap(cell, next) <= next.first_word_width)) return false;
  // Content that goes straight from one to the other rather speaks for one cell, so the rows must
  // then match exactly. Otherwise they may differ somewhat: 3 and 5 cells pass, as 6 > 5, but 2
  // and 4 don't.
  return IsWrittenNext(cell, next) ? least == most && !cell.is_written_as_cell : 2 * least > most;
}

LetterDistance LineBreaks::GetDistance(const Cell& cell, const Cell& next) const {
  const bool is_next = IsWrittenNext(cell, next);
  const double room = FindRoom(cell, next);
  // The first word of the next line would have fitted, so the line ended on purpose. If that word
  // needs 30 and its first letter 6, a room of 35 ends here, one of 20 gives e_next_word below,
  // and one of 3 goes on to the last checks.
  if (room > next.first_word_width) {
    const bool are_in_rows = cell.next_column < INFINITY && next.next_column < INFINITY;
    return !is_next && are_in_rows ? LetterDistance::e_far_away : LetterDistance::e_next_column;
  }
  const double gap = GetGap(cell, next);
  if (AreRows(cell, next))
    return !is_next && gap > next.first_word_width ? LetterDistance::e_far_away
                                                   : LetterDistance::e_next_column;
  if (room > next.first_letter_width) return LetterDistance::e_next_word;
  // Only cells are narrower than a word.
  const bool is_cell = cell.beside_count > 1 || next.beside_count > 1;
  if (is_cell && cell.word_count == 1 && gap <= next.first_letter_width) return LetterDistance::e_full_word;
  return 0;
}

OrderedText LineBreaks::ReadColumns(const OrderedText& in_layout) const {
  OrderedText ordered;
  for (const std::vector<const Cell*>& column : m_columns) {
    // Without anything beside its cells, a column reads the same in the layout.
    if (std::none_of(column.begin(), column.end(), [](const Cell* cell) { return cell->beside_count > 1; }))
      continue;
    std::vector<LetterDistance> distances;
    for (const Cell* const cell : column) distances.push_back(GetDistanceInColumn(*cell));
    // Else there is nothing that the layout doesn't have.
    if (std::all_of(distances.begin(), distances.end(), [](const LetterDistance& distance) {
          return distance.kind == LetterDistance::e_far_away;
        }))
      continue;
    for (std::size_t i = 0; i < column.size(); ++i) {
      const Cell& cell = *column[i];
      // A cell of n characters adds n + 1 entries to units, distances and sources alike, and the
      // three must stay equally long. The line break takes the source of the character behind it.
      ordered.units += u'\n';
      ordered.distances.push_back(0);
      ordered.sources.push_back(cell.first_char);
      ordered.units.append(in_layout.units, cell.first_char, cell.end_char - cell.first_char);
      // Replaces the first character's distance in the layout, which was measured from what stands
      // before it there and not from the cell above.
      ordered.distances.push_back(distances[i]);
      ordered.distances.insert(ordered.distances.end(), in_layout.distances.begin() + cell.first_char + 1,
                               in_layout.distances.begin() + cell.end_char);
      for (std::uint32_t source = cell.first_char; source < cell.end_char; ++source)
        ordered.sources.push_back(source);
    }
  }
  return ordered;
}

// Of a cell from the one above it. Sentences go on there only where the line before is full.
LetterDistance LineBreaks::GetDistanceInColumn(const Cell& cell) const {
  const Cell* const last = cell.above;
  if (!last || last->level - cell.level >= s_most_line_heights * cell.size) return LetterDistance::e_far_away;
  const LetterDistance distance = GetDistance(*last, cell);
  // Whatever ends on purpose counts as far away here, which lets ReadColumns drop columns where
  // nothing goes on.
  return distance.kind < LetterDistance::e_next_column ? distance : LetterDistance::e_far_away;
}

}  // namespace flx::PDF
