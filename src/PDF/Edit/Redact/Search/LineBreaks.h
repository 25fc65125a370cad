#pragma once
#include <cmath>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "PDF/Edit/Redact/Search/LinePlace.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Search/WordGaps.h"

namespace flx::PDF {
struct OrderedText;

// Tells what goes on from one line to another. A line that is full up to the edge of its column never ended
// on purpose, and one that had room for what follows did. The widest lines show that edge: the next column
// may begin anywhere, as amounts do.
class LineBreaks {
public:
  // The order is that of the content.
  LineBreaks(const TextExtractorData& text, std::span<const std::uint32_t> order);

  // For the first character of a line.
  LetterDistance GetDistance(std::size_t before, std::size_t after) const {
    return GetDistance(m_cells[m_cell_of[before]], m_cells[m_cell_of[after]]);
  }
  // Some programs write columns row by row, and the layout takes such a row for one line. This is their text
  // column by column, out of that of the layout. Empty where nothing goes on below such a line.
  OrderedText ReadColumns(const OrderedText& in_layout) const;

private:
  using LineRec = TextExtractorData::LineRec;
  // What a line has of one column, which may be all of it.
  struct Cell : LinePlace {
    std::uint32_t first_char, end_char, word_count, flow;
    double size = 0;
    // With the blank before it.
    double first_word_width = 0;
    double first_letter_width = 0;
    // Whether the line has more.
    bool is_cut = false;
    // With itself: all that stand beside it, and those on its very level.
    std::size_t beside_count = 0, row_count = 0;
    // With those above and below it that the content has before and after it.
    bool is_written_as_cell = false;
    // Where the next cell on its right begins, if there is one.
    double next_column = INFINITY;
    // In the column. Null for none.
    const Cell *above = nullptr, *below = nullptr;
  };
  // The cells on one level, by their starts.
  using Row = std::vector<const Cell*>;

  Cell MakeCell(const TextExtractorData::WordRec& word, std::uint32_t flow) const;
  void AddStarts(const LineRec& line);
  void AddCells(const LineRec& line);
  bool IsColumn(const Cell& word) const;
  void FindRows();
  void FindColumns();
  void FindWrittenCells(std::span<Cell* const> column) const;
  bool IsWrittenNext(const Cell& cell, const Cell& next) const;
  void FindCellsBeside(Cell& cell) const;
  double FindRoom(const Cell& cell, const Cell& next) const;
  double GetGap(const Cell& cell, const Cell& next) const;
  bool AreRows(const Cell& cell, const Cell& next) const;
  LetterDistance GetDistance(const Cell& cell, const Cell& next) const;
  LetterDistance GetDistanceInColumn(const Cell& cell) const;

  const TextExtractorData& m_text;
  std::vector<double> m_line_starts;
  std::vector<Cell> m_cells;
  // For each character, the index of its cell.
  std::vector<std::uint32_t> m_cell_of;
  // By direction and level.
  std::map<std::pair<int, double>, Row> m_rows;
  std::vector<std::vector<const Cell*>> m_columns;
  // How far the lines of each direction reach.
  std::map<int, double> m_last_edges;
  // Cells of which the content goes on from one to the other, the first one of the text first.
  std::set<std::pair<const Cell*, const Cell*>> m_neighbours;
};

}  // namespace flx::PDF
