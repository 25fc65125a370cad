/*
 * Cuts the sides of a shape into short pieces once, then adds these to a grid of cells wherever
 * the shape is wanted. The constructor maps the points to pixels, takes the shape's corner as
 * origin and spreads the pieces over batches of four. Place splits a position into whole pixels
 * and a fraction; AddPieces then writes signed changes of coverage into the cells, and SumCells
 * turns them into bytes with a running sum and clears the cells for the next shape. Rewind and
 * NextRow hand out those bytes, so they need a Place first.
 */
#include "PDF/Render/PDFAGG/Coverage/KeptOutline.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

namespace flx::PDF {
namespace {
using Common::Point;

// Lower pieces cover nothing that shows, and their slopes would be too rough.
constexpr double s_min_height = 1e-5;
// Rounding errors of huge coordinates can make a shape of any size out of one that seemed small.
constexpr double s_max_diagonal = 1000, s_max_position = 1e9;

// The step leads from the top to the lower end, so its y is positive. The flag keeps the direction
// that the side had before its ends were swapped.
struct Piece {
  Point top, step;
  bool is_downwards;
};

// The larger extent, rounded up, gives the number of pieces: a side of 2.5 by 1.2 pixels becomes
// three of about 0.83 by 0.4.
void CutSide(Point from, Point to, std::vector<Piece>& pieces) {
  const bool is_downwards = from.y < to.y;
  if (!is_downwards) std::swap(from, to);
  const Point side = to - from;
  // Level sides leave here too, so the count below is at least 1 and no piece has a height of 0.
  if (side.y < s_min_height) return;
  const int count = static_cast<int>(std::ceil(std::max(std::fabs(side.x), side.y)));
  const Point step = side * (1.0 / count);
  for (int i = 0; i < count; ++i) pieces.push_back({from + step * i, step, is_downwards});
}

// Of numbers that aren't negative.
__m128 Floor(__m128 values) { return _mm_cvtepi32_ps(_mm_cvttps_epi32(values)); }

// What four pieces within one row add to its three cells. They run from x1 to x2, counted from the first
// cell.
struct RowShares {
  // A piece from x1 = 0.5 to x2 = 1.5 with height 1 has 0.125 of the first cell to its right and
  // 0.875 of the second. The cells get the differences 0.125, 0.75 and 0.125, whose running sum is
  // 0.125, 0.875, 1.
  RowShares(__m128 x1, __m128 x2, __m128 height, __m128 abs_y_per_x, __m128 direction) {
    const __m128 room1 = _mm_max_ps(1.0f - x1, _mm_setzero_ps()),
                 room2 = _mm_max_ps(1.0f - x2, _mm_setzero_ps());
    // The part of the height that the piece spends in the first cell, 0.5 in the example. A piece
    // that lies wholly in the second cell has no room in the first, and gets 0.
    const __m128 height_in_first = _mm_min_ps(height, _mm_max_ps(room1, room2) * abs_y_per_x);
    // The areas to the right of the pieces.
    const __m128 first = height_in_first * (room1 + room2) * 0.5f;
    // The area to the right within both cells, less that in the first.
    const __m128 second = height * (2.0f - (x1 + x2) * 0.5f) - first;
    _mm_store_ps(cells[0], first * direction);
    _mm_store_ps(cells[1], (second - first) * direction);
    // The three shares add up to the height, so all cells further right get the full height from
    // the running sum.
    _mm_store_ps(cells[2], (height - second) * direction);
  }

  void AddTo(float* row, int piece) const {
    row[0] += cells[0][piece];
    row[1] += cells[1][piece];
    row[2] += cells[2][piece];
  }

  alignas(16) float cells[3][4];
};

}  // namespace

KeptOutline::KeptOutline(const Polylines& lines, const Common::Matrix2D& matrix) {
  // Without any points the box stays infinite, fails the size test below and leaves no batches.
  Point low{HUGE_VAL, HUGE_VAL}, high = -low;
  lines.ForEach([&](std::span<const Point> points, bool) {
    for (Point point : points) {
      point = matrix * point;
      low = {std::min(low.x, point.x), std::min(low.y, point.y)};
      high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
  });
  if (!(Length(high - low) <= s_max_diagonal)) return;
  m_corner = low;
  m_size = high - low;

  std::vector<Piece> pieces;
  lines.ForEach([&](std::span<const Point> points, bool) {
    // Starting from the last point closes the subpath, open or not. SumCells relies on this: only
    // closed contours add up to zero in a row.
    Point from = matrix * points.back() - m_corner;
    for (const Point& point : points) {
      const Point to = matrix * point - m_corner;
      CutSide(from, to, pieces);
      from = to;
    }
  });
  // Neighbours add to the same cells and would wait for each other, so they go into different batches.
  m_batches.resize((pieces.size() + 3) / 4);
  // Ten pieces make three batches: pieces 0, 3, 6 and 9 fill the places of the first. Places left
  // over keep a height of 0 and add nothing.
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    m_batches[i % m_batches.size()].Set(i / m_batches.size(), pieces[i].top, pieces[i].step,
                                        pieces[i].is_downwards);
  }
}

// All divisions are done here, once per piece, so that AddPieces only has to multiply and add.
void KeptOutline::Batch::Set(std::size_t i, Point top, Point step, bool is_downwards) {
  x[i] = static_cast<float>(top.x);
  y[i] = static_cast<float>(top.y);
  // Rounding could put the left end just below 0, where Floor would round the wrong way.
  left[i] = static_cast<float>(std::max(top.x + std::min(step.x, 0.0), 0.0));
  height[i] = static_cast<float>(step.y);
  x_per_y[i] = static_cast<float>(step.x / step.y);
  // The lower bound on the width keeps a vertical piece from dividing by 0 and limits the slope to
  // 1e5.
  abs_y_per_x[i] = static_cast<float>(step.y / std::max(std::fabs(step.x), step.y * s_min_height));
  direction[i] = is_downwards ? 1 : -1;
}

void PlacedOutline::Place(const KeptOutline& outline, Point origin, const CoverTable& gamma) {
  const auto limited = [](double value) { return Common::Clip(value, -s_max_position, s_max_position); };
  const Point corner{limited(origin.x + outline.m_corner.x), limited(origin.y + outline.m_corner.y)};
  const Point pixel{std::floor(corner.x), std::floor(corner.y)};
  // The shift is the fraction of a pixel, from 0 up to 1, so the cells start at the whole pixel
  // and no coordinate in them is negative.
  const Point shift = corner - pixel, size = shift + outline.m_size;
  // Rows are blended four pixels at a time.
  const int width = (static_cast<int>(size.x) + 4) / 4 * 4, height = static_cast<int>(size.y) + 1;
  m_bounds = IntBox{0, 0, width, height}.Shifted(static_cast<int>(pixel.x), static_cast<int>(pixel.y));

  // A piece writes to two more cells and one more row, and rounding can move it by one of each.
  m_stride = width + 4;
  const std::size_t cell_count = std::size_t{1} * m_stride * (height + 2);
  // The buffers only grow. New cells start at zero, and SumCells has cleared the old ones,
  // whatever stride they were used with.
  if (m_cells.size() < cell_count) {
    m_covers.resize(cell_count);
    m_cells.resize(cell_count);
  }
  AddPieces(outline, static_cast<float>(shift.x), static_cast<float>(shift.y));
  SumCells();
  if (!gamma.IsIdentity()) {
    for (int i = 0; i < m_stride * height; ++i) m_covers[i] = gamma[m_covers[i]];
  }
}

void PlacedOutline::AddPieces(const KeptOutline& outline, float shift_x, float shift_y) {
  float* const cells = m_cells.data();
  const int stride = m_stride;
  for (const KeptOutline::Batch& batch : outline.m_batches) {
    const __m128 y = _mm_load_ps(batch.y) + shift_y, row = Floor(y);
    const __m128 column = Floor(_mm_load_ps(batch.left) + shift_x);
    // The part of the piece above the next row's edge. With y = 3.7 and height 0.8, 0.3 goes to
    // row 3 and 0.5 to row 4.
    const __m128 height = _mm_load_ps(batch.height), upper_height = _mm_min_ps(height, row + 1.0f - y);
    const __m128 x_per_y = _mm_load_ps(batch.x_per_y), top_x = _mm_load_ps(batch.x) + shift_x - column;
    const __m128 middle_x = top_x + x_per_y * upper_height, bottom_x = top_x + x_per_y * height;

    const __m128 abs_y_per_x = _mm_load_ps(batch.abs_y_per_x), direction = _mm_load_ps(batch.direction);
    const RowShares upper(top_x, middle_x, upper_height, abs_y_per_x, direction);
    const RowShares lower(middle_x, bottom_x, height - upper_height, abs_y_per_x, direction);
    alignas(16) int first_cells[4];
    // A shape within the size limit has about a million cells, few enough for a float to hold the
    // index exactly.
    _mm_store_si128(reinterpret_cast<__m128i*>(first_cells),
                    _mm_cvttps_epi32(row * static_cast<float>(stride) + column));
#pragma GCC unroll 4
    // One piece after the other, since two of the four may add to the same cell.
    for (int piece = 0; piece < 4; ++piece) {
      upper.AddTo(cells + first_cells[piece], piece);
      lower.AddTo(cells + first_cells[piece] + stride, piece);
    }
  }
}

// Each row adds up to nothing, so one sum runs through all.
void PlacedOutline::SumCells() {
  float* const cells = m_cells.data();
  std::uint8_t* const covers = m_covers.data();
  const int count = m_stride * (m_bounds.Height() + 2);
  __m128i carry = _mm_setzero_si128();
  for (int i = 0; i < count; i += 4) {
    // In units of 1/65536, so the sums are of integers and gather no more rounding errors. The
    // stride is a multiple of 4, so the last step ends with the last cell.
    __m128i sums = _mm_cvtps_epi32(_mm_loadu_ps(cells + i) * 65536.0f);
    _mm_storeu_ps(cells + i, _mm_setzero_ps());
    // Two shifted additions make the sum within the four: 1, 2, 3, 4 becomes 1, 3, 5, 7 and then
    // 1, 3, 6, 10. The carry adds all that came before.
    sums = _mm_add_epi32(sums, _mm_slli_si128(sums, 4));
    sums = _mm_add_epi32(_mm_add_epi32(sums, _mm_slli_si128(sums, 8)), carry);
    carry = _mm_shuffle_epi32(sums, 0xFF);
    // Full cover is now 256. The sign only tells the direction, so it is dropped, and the last
    // packing limits 256 or a double cover of 512 to 255.
    __m128i values = _mm_srai_epi32(_mm_add_epi32(sums, _mm_set1_epi32(128)), 8);
    values = _mm_packs_epi32(values, values);
    values = _mm_max_epi16(values, _mm_subs_epi16(_mm_setzero_si128(), values));
    _mm_storeu_si32(covers + i, _mm_packus_epi16(values, values));
  }
}

// Place doesn't move the row position, so this has to come between it and the first NextRow.
IntBox PlacedOutline::Rewind() {
  m_next_row = m_bounds.y1;
  return m_bounds;
}

bool PlacedOutline::NextRow(int min_y, CoverRow& row) {
  const int y = std::max(m_next_row, min_y);
  if (y >= m_bounds.y2) return false;
  m_next_row = y + 1;
  // One span covers the whole row, pixels without cover included. It is a member because the
  // caller's row points to it.
  m_span = {m_bounds.x1, m_bounds.Width(), m_covers.data() + std::ptrdiff_t{y - m_bounds.y1} * m_stride, 0};
  row = {y, {&m_span, 1}};
  return true;
}

}  // namespace flx::PDF
