/*
 * Turns the edges of a shape into covers from 0 to 255 for a band of rows. Each piece of an edge
 * adds signed areas to two neighbouring cells, and a running sum along the row gives the cover of
 * each pixel. Reset sets the bounds, MoveTo the rows, Add or AddAsSteps the edges, and Sweep then
 * reads the rows from top to bottom. Sweeping also clears the cells and marks, which the next band
 * needs to find at zero. In wide rows, marks tell which groups of cells were touched, so that the
 * gaps between become single spans.
 */
#include "PDF/Render/PDFAGG/Coverage/CellBand.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace flx::PDF {
namespace {

constexpr int s_group_size = 4;
constexpr int s_groups_per_word = 64;
constexpr int s_max_narrow_width = 32;
// Areas count twice the square subpixels; this leaves 256 for a whole pixel.
constexpr int s_area_shift = Edge::e_shift + 1;
constexpr int s_fraction_mask = Edge::e_one - 1;

// floor((start + i * step) / divisor) for i = 0, 1, 2, ... without a division for each.
template <class Integer>
class Stepper {
public:
  Stepper(Integer start, Integer divisor) : m_divisor(divisor) { Divide(start, m_value, m_rest); }

  void SetStep(Integer step) { Divide(step, m_step, m_step_rest); }
  int value() const { return static_cast<int>(m_value); }
  void Advance() {
    // Both rests are below the divisor, so one subtraction is enough. With 5 / 3 as start and
    // step, value 1 and rest 2 become value 3 and rest 1, which is 10 / 3.
    m_rest += m_step_rest;
    const bool carry = m_rest >= m_divisor;
    m_rest -= carry ? m_divisor : 0;
    m_value += m_step + carry;
  }

private:
  void Divide(Integer dividend, Integer& quotient, Integer& rest) const {
    rest = dividend % m_divisor;
    // Division rounds towards zero, so a negative rest takes one more off: -7 / 4 gives -2 and
    // rest 1. The divisor has to be positive.
    quotient = dividend / m_divisor - (rest < 0);
    rest += rest < 0 ? m_divisor : 0;
  }

  Integer m_divisor, m_value = 0, m_rest = 0, m_step = 0, m_step_rest = 0;
};

template <class T>
void GrowTo(std::vector<T>& values, std::size_t size) {
  if (values.size() < size) values.resize(size);
}

// The covers of four sums of areas, in the low bytes.
__m128i ToCovers(__m128i sums, FillRule rule) {
  const __m128i areas = _mm_srai_epi32(sums, s_area_shift);
  __m128i covers;
  if (rule == FillRule::e_even_odd) {
    // Folds the sum into a wave that rises to 256 and is back at 0 for 512: 300 gives 212. The
    // mask makes -300 come out as 212 too.
    covers = _mm_and_si128(areas, _mm_set1_epi32(511));
    covers = _mm_packs_epi32(covers, covers);
    covers = _mm_min_epi16(covers, _mm_sub_epi16(_mm_set1_epi16(512), covers));
  } else {
    covers = _mm_packs_epi32(areas, areas);
    covers = _mm_max_epi16(covers, _mm_subs_epi16(_mm_setzero_si128(), covers));
  }
  // Saturates, so a full 256 or more becomes 255.
  return _mm_packus_epi16(covers, covers);
}

}  // namespace

// Cuts edges into rows, and the pieces into cells. Coordinates count from the band's corner.
template <bool mark_groups>
class CellBand::EdgeWalker {
public:
  explicit EdgeWalker(CellBand& band)
      : mp_cells(band.m_cells.data()),
        mp_marks(band.m_marks.data()),
        m_cells_per_row(band.m_cells_per_row),
        m_marks_per_row(band.m_marks_per_row),
        m_left(band.m_left * Edge::e_one),
        m_top(band.m_top * Edge::e_one),
        m_height((band.m_bottom - band.m_top) * Edge::e_one) {}

  void Add(std::span<const Edge> edges) const {
    for (const Edge& e : edges) Add({e.x1 - m_left, e.y1 - m_top, e.x2 - m_left, e.y2 - m_top});
  }

  void AddAsSteps(std::span<const Edge> edges) const {
    for (const Edge& e : edges) AddAsSteps({e.x1 - m_left, e.y1 - m_top, e.x2 - m_left, e.y2 - m_top});
  }
  void MarkAll(int width) const {
    // The steps leave no marks of their own, so whole rows are marked, with the cells beyond the
    // right border.
    for (int row = 0; row < m_height >> Edge::e_shift; ++row) Mark(row, 0, width + 1);
  }

private:
  // Puts a vertical step in each row, at the x that the edge has halfway down its part of that
  // row. The slant within a row is lost, but a step touches only two cells.
  void AddAsSteps(const Edge& edge) const {
    const int top = std::max(std::min(edge.y1, edge.y2), 0);
    const int bottom = std::min(std::max(edge.y1, edge.y2), m_height);
    if (top >= bottom) return;
    const int sign = edge.y1 < edge.y2 ? 1 : -1;
    const double slope = 1.0 * (edge.x2 - edge.x1) / (edge.y2 - edge.y1);
    const auto x_at = [&](int y) { return edge.x1 + slope * (y - edge.y1); };
    const auto add_step = [&](int y, int x, int height) {
      AddToCell(mp_cells + (y >> Edge::e_shift) * m_cells_per_row + (x >> Edge::e_shift),
                2 * (x & s_fraction_mask), sign * height);
    };
    const auto add_part_of_row = [&](int from, int to) {
      if (from < to) add_step(from, static_cast<int>(x_at((from + to) / 2)), to - from);
    };
    // From 100 to 700 this gives a part up to 256, a whole row up to 512 and a part up to 700. An
    // edge from 100 to 200 stays within one row and is all in the first part.
    const int whole_top = std::min((top + s_fraction_mask) & ~s_fraction_mask, bottom);
    const int whole_bottom = std::max(bottom & ~s_fraction_mask, whole_top);
    add_part_of_row(top, whole_top);
    double x = x_at(whole_top + Edge::e_one / 2);
    for (int y = whole_top; y < whole_bottom; y += Edge::e_one, x += slope * int{Edge::e_one})
      add_step(y, static_cast<int>(x), Edge::e_one);
    add_part_of_row(whole_bottom, bottom);
  }

  void Add(const Edge& edge) const {
    // Only y is cut to the band; x indexes the cells as it is and must already lie within the
    // bounds. Horizontal edges and those outside the band end up with equal values.
    const int from_y = std::clamp(edge.y1, 0, m_height), to_y = std::clamp(edge.y2, 0, m_height);
    if (from_y == to_y) return;
    const bool down = from_y < to_y;
    // An end on a border belongs to the row that the edge passes through: going up from 512 starts
    // in row 1, and going down to 512 ends there.
    int row = (from_y - !down) >> Edge::e_shift;
    const int last_row = (to_y - down) >> Edge::e_shift;
    int x = from_y == edge.y1 ? edge.x1 : edge.x1 + CrossingAt(edge, from_y).value();
    const int last_x = to_y == edge.y2 ? edge.x2 : edge.x1 + CrossingAt(edge, to_y).value();
    int y = from_y;
    if (row != last_row) {
      const int row_step = down ? 1 : -1;
      int next_y = (row + down) * Edge::e_one;
      Stepper crossing = CrossingAt(edge, next_y);
      if (row + row_step != last_row) crossing.SetStep(std::int64_t{edge.x2 - edge.x1} * Edge::e_one);
      do {
        const int next_x = edge.x1 + crossing.value();
        AddPiece(row, x, next_x, next_y - y);
        crossing.Advance();
        x = next_x;
        y = next_y;
        next_y += row_step * Edge::e_one;
        row += row_step;
      } while (row != last_row);
    }
    // The last piece takes what is left of the height, so rounding can't make the pieces differ
    // from the edge in sum.
    AddPiece(row, x, last_x, to_y - y);
  }

  // How far the edge has moved sideways when it reaches y.
  static Stepper<std::int64_t> CrossingAt(const Edge& edge, int y) {
    return {std::int64_t{edge.x2 - edge.x1} * std::abs(y - edge.y1), std::abs(edge.y2 - edge.y1)};
  }

  [[gnu::always_inline]] void AddPiece(int row, int x1, int x2, int dy) const {
    std::uint32_t* cells = mp_cells + row * m_cells_per_row;
    const int first = x1 >> Edge::e_shift, last = x2 >> Edge::e_shift;
    if (first == last) {
      AddToCell(cells + first, (x1 & s_fraction_mask) + (x2 & s_fraction_mask), dy);
    } else {
      AddAcrossCells(cells, x1, x2, dy);
    }
    // One cell more, since AddToCell also writes to the next.
    if (mark_groups) Mark(row, std::min(first, last), std::max(first, last) + 1);
  }

  static void AddAcrossCells(std::uint32_t* cells, int x1, int x2, int dy) {
    const bool rightwards = x1 < x2;
    const int step = rightwards ? 1 : -1, exit = rightwards ? Edge::e_one : 0;
    const int first_fraction = x1 & s_fraction_mask;
    std::uint32_t* cell = cells + (x1 >> Edge::e_shift);
    std::uint32_t* const last = cells + (x2 >> Edge::e_shift);

    // From x = 100 to 700 with dy = 60, the first cell gets 15 of the height, the next 26 and the
    // last 19, together 60.
    Stepper crossing(std::abs(exit - first_fraction) * dy, std::abs(x2 - x1));
    int y = crossing.value();
    AddToCell(cell, first_fraction + exit, y);
    cell += step;
    if (cell != last) crossing.SetStep(Edge::e_one * dy);
    for (; cell != last; cell += step) {
      crossing.Advance();
      AddToCell(cell, Edge::e_one, crossing.value() - y);
      y = crossing.value();
    }
    AddToCell(last, (x2 & s_fraction_mask) + Edge::e_one - exit, dy - y);
  }

  // The area to the right of the piece belongs to its own pixel, the rest begins with the next.
  static void AddToCell(std::uint32_t* cell, int sum_of_fractions, int dy) {
    // A piece over the full height at x = 64 has an area of 128 * 256. The first cell gets 98304,
    // a cover of 192, and the next adds the rest up to 256.
    const int area = sum_of_fractions * dy;
    cell[0] += dy * (1 << s_area_shift) - area;
    cell[1] += area;
  }

  void Mark(int row, unsigned first_cell, unsigned last_cell) const {
    std::uint64_t* marks = mp_marks + row * m_marks_per_row;
    const unsigned first = first_cell / s_group_size, last = last_cell / s_group_size;
    std::uint64_t bits = ~std::uint64_t{0} << first % s_groups_per_word;
    for (unsigned word = first / s_groups_per_word; word < last / s_groups_per_word; ++word) {
      marks[word] |= bits;
      bits = ~std::uint64_t{0};
    }
    // Shifting ~1 instead of ~0 by one more avoids a shift by 64 when the last bit is 63. Cells 5
    // to 18 mark groups 1 to 4.
    marks[last / s_groups_per_word] |= bits & ~(~std::uint64_t{1} << last % s_groups_per_word);
  }

  std::uint32_t* mp_cells;
  std::uint64_t* mp_marks;
  std::size_t m_cells_per_row, m_marks_per_row;
  int m_left, m_top, m_height;
};

void CellBand::Reset(const IntBox& bounds, FillRule rule, const CoverTable& table) {
  // Comes first, as it clears the leftover rows with the old width, on which their place in memory
  // depends.
  MoveTo(bounds.y1, bounds.y1);
  m_rule = rule;
  mp_table = &table;
  m_left = bounds.x1;
  m_width = bounds.Width();

  // An edge on the right border touches two cells beyond the last pixel.
  const std::size_t groups = (m_width + 2 + s_group_size - 1) / s_group_size;
  const std::size_t rows = std::min<int>(bounds.Height(), e_rows);
  m_cells_per_row = groups * s_group_size;
  // The word added to groups / 64 leaves at least one bit unmarked at the end, which closes the
  // last run.
  m_marks_per_row = m_width <= s_max_narrow_width ? 0 : groups / s_groups_per_word + 1;
  GrowTo(m_cells, rows * m_cells_per_row);
  GrowTo(m_marks, rows * m_marks_per_row);
  GrowTo(m_covers, m_cells_per_row);
  GrowTo(m_spans, groups + 1);
}

void CellBand::MoveTo(int top, int bottom) {
  // Rows that nobody asked for must be swept too, or their areas would show up in the next band.
  DropRowsAbove(m_bottom);
  m_top = m_unswept = top;
  m_bottom = bottom;
}

void CellBand::Add(std::span<const Edge> edges) {
  if (m_marks_per_row > 0) {
    EdgeWalker<true>(*this).Add(edges);
  } else {
    EdgeWalker<false>(*this).Add(edges);
  }
}

void CellBand::AddAsSteps(std::span<const Edge> edges) {
  const EdgeWalker<false> walker(*this);
  walker.AddAsSteps(edges);
  if (m_marks_per_row > 0) walker.MarkAll(m_width);
}

// Rows can be skipped but not read twice, and the spans hold until the next sweep, which reuses
// their memory.
std::span<const Span> CellBand::Sweep(int y) {
  DropRowsAbove(y);
  return SweepRow(m_unswept++ - m_top);
}

void CellBand::DropRowsAbove(int y) {
  while (m_unswept < y) SweepRow(m_unswept++ - m_top);
}

std::span<const Span> CellBand::SweepRow(int index) {
  std::uint32_t* cells = m_cells.data() + index * m_cells_per_row;
  if (m_marks_per_row > 0) return SweepMarkedGroups(cells, m_marks.data() + index * m_marks_per_row);
  std::uint32_t sum = 0;
  m_spans[0] = SweepCells(cells, 0, static_cast<int>(m_cells_per_row), sum);
  return {m_spans.data(), 1};
}

std::span<const Span> CellBand::SweepMarkedGroups(std::uint32_t* cells, std::uint64_t* marks) {
  Span* next_span = m_spans.data();
  std::uint32_t sum = 0;
  int run_start = 0, run_end = 0;
  bool in_run = false;
  for (std::size_t word = 0; word < m_marks_per_row; ++word) {
    // A set bit is where a run of marked groups starts or ends. The last bit of a row is never marked.
    std::uint64_t changes = marks[word] ^ (marks[word] << 1 | in_run);
    marks[word] = 0;
    // Marked groups 1 and 2 give changes at bits 1 and 3, so the run goes from cell 4 up to cell
    // 12. Through in_run, a run can go on into the next word.
    for (; changes != 0; changes &= changes - 1, in_run = !in_run) {
      const int x = static_cast<int>(word * s_groups_per_word + std::countr_zero(changes)) * s_group_size;
      if (in_run) {
        run_end = x;
        *next_span = SweepCells(cells, run_start, run_end, sum);
        next_span += run_start < m_width;
      } else {
        run_start = x;
        *next_span = {m_left + run_end, std::min(x, m_width) - run_end, nullptr, CoverOf(sum)};
        // A gap without cover is overwritten by the next span. Nothing is given for what lies
        // right of the last run, so the sum must be back at zero there.
        next_span += next_span->cover != 0;
      }
    }
  }
  return {m_spans.data(), next_span};
}

inline Span CellBand::SweepCells(std::uint32_t* cells, int from, int to, std::uint32_t& sum) {
  std::uint8_t* covers = m_covers.data();
  const FillRule rule = m_rule;
  __m128i carry = _mm_set1_epi32(static_cast<int>(sum));
  for (int x = from; x < to; x += s_group_size) {
    auto* group = reinterpret_cast<__m128i*>(cells + x);
    __m128i sums = _mm_loadu_si128(group);
    _mm_storeu_si128(group, _mm_setzero_si128());
    // Running sums in two steps: 1, 2, 3, 4 become 1, 3, 5, 7 and then 1, 3, 6, 10, to which the
    // sum before the group is added.
    sums = _mm_add_epi32(sums, _mm_slli_si128(sums, 4));
    sums = _mm_add_epi32(_mm_add_epi32(sums, _mm_slli_si128(sums, 8)), carry);
    carry = _mm_shuffle_epi32(sums, 0xFF);
    _mm_storeu_si32(covers + x, ToCovers(sums, rule));
  }
  sum = _mm_cvtsi128_si32(carry);
  if (!mp_table->IsIdentity()) {
    for (int x = from; x < to; ++x) covers[x] = (*mp_table)[covers[x]];
  }
  return {m_left + from, std::min(to, m_width) - from, covers + from, 0};
}

std::uint8_t CellBand::CoverOf(std::uint32_t sum) const {
  // The same conversion as for single cells, so that a gap matches the pixels beside it.
  const int cover = _mm_cvtsi128_si32(ToCovers(_mm_cvtsi32_si128(static_cast<int>(sum)), m_rule));
  return (*mp_table)[static_cast<std::uint8_t>(cover)];
}

}  // namespace flx::PDF
