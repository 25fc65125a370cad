/*
 * Collects the edges of polygons in subpixels and turns them into rows of coverage, one band of
 * rows at a time. After Reset, MoveTo and LineTo add edges cut to the clip box. Rewind closes the
 * last contour, finds the bounds and, for a shape higher than a band, sorts the edges by the band
 * in which they begin. NextRow then goes down the rows and has FillBand load the next band when it
 * leaves the current one.
 */
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <numeric>

#include <agg_rasterizer_sl_clip.h>

#include "Common/Numbers.h"

namespace flx::PDF {
namespace {

// Differences of coordinates in 1/256 pixel still fit an int.
constexpr double s_max_pixel = (1 << 22) - 1;
// Products of two coordinates stay finite.
constexpr double s_max_coordinate = 1e150;

// With more edges than both of these in a band, the slant of one within a pixel can't be seen.
constexpr std::size_t s_max_exact_edges = 1 << 16, s_max_exact_edges_per_column = 32;

// Rounds to the nearest, the same way on both sides of 0: 2.3 becomes 589 and -2.3 becomes -589.
// The value must be clipped before, or the cast could overflow.
int ToSubpixels(double value) {
  return static_cast<int>(value * int{Edge::e_one} + std::copysign(0.5, value));
}

// The shift rounds down for negative coordinates too, so -1 is in row -1 and not in row 0.
int TopRow(const Edge& edge) { return std::min(edge.y1, edge.y2) >> Edge::e_shift; }

// Makes the line clipper hand on its results without rounding them.
struct Unrounded : agg::ras_conv_dbl {
  static double xi(double x) { return x; }
  static double yi(double y) { return y; }
};

}  // namespace

// Where a line comes from far away, rounding errors can put its crossing outside the box.
class Rasterizer::ClippedLineSink {
public:
  explicit ClippedLineSink(Rasterizer& owner) : m_owner(owner) {}

  void line(double x1, double y1, double x2, double y2) {
    const Rect& box = m_owner.m_clip_box;
    m_owner.AddEdge(
        {ToSubpixels(Common::Clip(x1, box.x1, box.x2)), ToSubpixels(Common::Clip(y1, box.y1, box.y2)),
         ToSubpixels(Common::Clip(x2, box.x1, box.x2)), ToSubpixels(Common::Clip(y2, box.y1, box.y2))});
  }

private:
  Rasterizer& m_owner;
};

void Rasterizer::Reset(const Rect& clip_box, FillRule rule) {
  m_clip_box.x1 = Common::Clip(clip_box.x1, -s_max_pixel, s_max_pixel);
  m_clip_box.y1 = Common::Clip(clip_box.y1, -s_max_pixel, s_max_pixel);
  // Uses the lower side that was just limited, so the box can be empty but never inverted.
  m_clip_box.x2 = Common::Clip(clip_box.x2, m_clip_box.x1, s_max_pixel);
  m_clip_box.y2 = Common::Clip(clip_box.y2, m_clip_box.y1, s_max_pixel);
  m_rule = rule;
  m_density = 1;
  m_start = m_current = {};
  m_finite = true;
  // Gamma and the edge count stay as they are; only the density goes back to 1.
  m_edges.clear();
}

void Rasterizer::MoveTo(double x, double y) {
  CloseContour();
  m_start = m_current = {x, y};
}

void Rasterizer::LineTo(double x, double y) {
  // With both ends in the box the whole line is, and needs no clipper. NaN and infinity fail this
  // test, so only AddClippedLine has to look for them.
  if (IsInside(m_current.x, m_current.y) && IsInside(x, y)) {
    AddEdge({ToSubpixels(m_current.x), ToSubpixels(m_current.y), ToSubpixels(x), ToSubpixels(y)});
  } else {
    AddClippedLine(m_current, {x, y});
  }
  m_current = {x, y};
}

void Rasterizer::AddPolygon(std::span<const Common::Point> corners) {
  if (corners.empty()) return;
  MoveTo(corners[0].x, corners[0].y);
  for (const Common::Point& corner : corners.subspan(1)) LineTo(corner.x, corner.y);
}

void Rasterizer::CloseContour() {
  // This also makes m_current the start again, so a second call adds nothing.
  if (m_current.x != m_start.x || m_current.y != m_start.y) LineTo(m_start.x, m_start.y);
}

// AGG's clipper drops what lies above or below the box, but moves what lies to its left or right
// onto that side as vertical edges. Without these, the pixels inside would lose the winding of the
// parts cut off.
void Rasterizer::AddClippedLine(Common::Point from, Common::Point to) {
  for (double* value : {&from.x, &from.y, &to.x, &to.y}) {
    // Stays false until the next Reset, and makes FindBounds return an empty box.
    m_finite &= std::isfinite(*value);
    *value = Common::Clip(*value, -s_max_coordinate, s_max_coordinate);
  }
  agg::rasterizer_sl_clip<Unrounded> clipper;
  ClippedLineSink sink(*this);
  clipper.clip_box(m_clip_box.x1, m_clip_box.y1, m_clip_box.x2, m_clip_box.y2);
  clipper.move_to(from.x, from.y);
  clipper.line_to(sink, to.x, to.y);
}

inline void Rasterizer::AddEdge(const Edge& edge) {
  ++m_edge_count;
  // Level edges count as work, but change no pixel's cover.
  if (edge.y1 != edge.y2) m_edges.push_back(edge);
}

IntBox Rasterizer::Rewind() {
  CloseContour();
  // The bounds must come first: BandOf counts bands from their top.
  m_bounds = FindBounds();
  m_next_row = m_bounds.y1;
  if (m_density < 1) m_lightened_gamma = m_gamma.Scaled(m_density);
  m_band.Reset(m_bounds, m_rule, m_density < 1 ? m_lightened_gamma : m_gamma);
  if (m_bounds.Height() > CellBand::e_rows) SortEdgesByBand();
  return m_bounds;
}

IntBox Rasterizer::FindBounds() const {
  IntBox box{INT_MAX, INT_MAX, INT_MIN, INT_MIN};
  for (const Edge& edge : m_edges) {
    box = {std::min({box.x1, edge.x1, edge.x2}), std::min({box.y1, edge.y1, edge.y2}),
           std::max({box.x2, edge.x1, edge.x2}), std::max({box.y2, edge.y1, edge.y2})};
  }
  // Without edges the box is still inverted.
  if (box.IsEmpty() || !m_finite) return {};
  // Rounds outwards to whole pixels: with 256 subpixels, a right side of 256 gives 1 and one of
  // 257 gives 2.
  return {box.x1 >> Edge::e_shift, box.y1 >> Edge::e_shift, (box.x2 + Edge::e_one - 1) >> Edge::e_shift,
          (box.y2 + Edge::e_one - 1) >> Edge::e_shift};
}

// A counting sort. Counts of 3, 0 and 2 become the starts 0, 3 and 3, and placing the edges moves
// these on to the ends 3, 3 and 5. FillBand changes the order later, so each Rewind sorts again.
void Rasterizer::SortEdgesByBand() {
  m_band_ends.assign(BandOf(m_bounds.y2 - 1) + 1, 0);
  for (const Edge& edge : m_edges) ++m_band_ends[BandOf(TopRow(edge))];
  std::exclusive_scan(m_band_ends.begin(), m_band_ends.end(), m_band_ends.begin(), std::size_t{0});
  m_sorted_edges.resize(m_edges.size());
  for (const Edge& edge : m_edges) m_sorted_edges[m_band_ends[BandOf(TopRow(edge))]++] = edge;
  m_finished_edges = 0;
}

bool Rasterizer::NextRow(int min_y, CoverRow& row) {
  m_next_row = std::max(m_next_row, min_y);
  while (m_next_row < m_bounds.y2) {
    // If min_y has jumped ahead, the bands between are never filled.
    if (m_next_row >= m_band.bottom()) FillBand(m_next_row);
    row.y = m_next_row++;
    row.spans = m_band.Sweep(row.y);
    if (!row.spans.empty()) return true;
  }
  return false;
}

void Rasterizer::FillBand(int first_row) {
  const int band = BandOf(first_row);
  // The band may start in its middle after a jump, but it still ends at a multiple of e_rows from
  // the top, where m_band_ends expects it.
  m_band.MoveTo(first_row, std::min(m_bounds.y1 + (band + 1) * CellBand::e_rows, m_bounds.y2));
  if (m_bounds.Height() <= CellBand::e_rows) return m_band.Add(m_edges);

  // All edges that begin in this band or above it, except those known to have ended. This includes
  // edges from bands that were jumped over.
  const std::span active(m_sorted_edges.data() + m_finished_edges, m_sorted_edges.data() + m_band_ends[band]);
  // For a shape 100 pixels wide, the limit is 32 * 100 + 65536 = 68736 edges.
  if (active.size() > s_max_exact_edges_per_column * m_bounds.Width() + s_max_exact_edges) {
    m_band.AddAsSteps(active);
  } else {
    m_band.Add(active);
  }
  const int bottom = m_band.bottom() * Edge::e_one;
  const auto is_finished = [bottom](const Edge& edge) { return std::max(edge.y1, edge.y2) <= bottom; };
  // Only edges up to this band's end change places, so the ranges of later bands stay valid. An
  // edge that ends exactly at the bottom touches no later row and counts as finished.
  m_finished_edges += std::partition(active.begin(), active.end(), is_finished) - active.begin();
}

}  // namespace flx::PDF
