// Where a patch lies on itself, the point with the larger v is on top, and for equal v that with the larger
// u. Cells are painted in that order; those that overlap and have parameters in common are split until they
// are too thin to matter.
#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Geometry/PointMath.h"
#include "PDF/Shading/PatchMesher.h"

namespace flx::PDF::Shd {

using Common::Point;

namespace {

// How many comparisons of two cells take as long as making one.
constexpr std::size_t s_comparisons_per_cell = 32;

bool Overlap(const Rect& a, const Rect& b) {
  return a.x1 < b.x2 && b.x1 < a.x2 && a.y1 < b.y2 && b.y1 < a.y2;
}

// No wider than a pixel.
bool isCellThin(const QuadPoint& quad) {
  std::array<double, 4> sides;
  for (int k = 0; k < 4; ++k) sides[k] = Length(quad[(k + 1) % 4] - quad[k]);
  if (std::count_if(sides.begin(), sides.end(), [](double side) { return side < 1; }) >= 2) return true;
  const std::size_t k = std::max_element(sides.begin(), sides.end()) - sides.begin();
  const auto is_near = [&](Point point) {
    return std::fabs(Cross(point - quad[k], quad[(k + 1) % 4] - quad[k])) <= sides[k];
  };
  return is_near(quad[(k + 2) % 4]) && is_near(quad[(k + 3) % 4]);
}

// Whether a side of `a` runs between the two. A slight overlap doesn't count.
bool HasSeparatingSide(const QuadPoint& a, const QuadPoint& b) {
  for (int k = 0; k < 4; ++k) {
    const Point side = a[(k + 1) % 4] - a[k];
    const auto project = [side](const QuadPoint& quad) {
      return std::minmax(
          {Cross(quad[0], side), Cross(quad[1], side), Cross(quad[2], side), Cross(quad[3], side)});
    };
    const auto [min_a, max_a] = project(a);
    const auto [min_b, max_b] = project(b);
    const double margin = (std::max(max_a, max_b) - std::min(min_a, min_b)) / 50;
    const bool is_nested = (min_a > min_b && max_b > max_a) || (min_b > min_a && max_a > max_b);
    if (!is_nested && !(min_b + margin < max_a && min_a + margin < max_b)) return true;
  }
  return false;
}

}  // namespace

// A cell that may have to be split.
struct PatchMesher::FoldCell {
  // The v and u of its first corner and of its last, which is the order of painting.
  std::pair<double, double> first, last;
  Rect box;
  QuadPoint quad;
  std::size_t index;
  bool has_conflict = false;
};

bool PatchMesher::Folds() const {
  if ((m_cuts[0].size() < 3 && m_cuts[1].size() < 3) || mp_patch->TurnsOneWay()) return false;
  // In square pixels; less is rounding, or invisible.
  constexpr double least_area = 0.01;
  bool has_front = false, has_back = false;
  for (const PatchCell& cell : m_cells) {
    const QuadPoint quad = GetDeviceQuad(cell);
    const double area = Cross(quad[2] - quad[0], quad[3] - quad[1]) / 2;
    has_front |= area > least_area;
    has_back |= area < -least_area;
  }
  return (has_front && has_back) || mp_patch->hasFold();
}

// False when only the part within the clip was done.
bool PatchMesher::resolveFolds() {
  // Quartering long cells would give many more of them.
  if (m_cuts[0].size() != m_cuts[1].size()) {
    const std::size_t count = std::max(m_cuts[0].size(), m_cuts[1].size());
    for (Splits& splits : m_splits) Halve(splits, count, [](double, double) { return true; });
    buildGrid();
  }
  const bool is_complete = splitFoldedCells();
  DropSplitCells();
  std::sort(m_cells.begin(), m_cells.end(), [](const PatchCell& a, const PatchCell& b) {
    return std::pair(a.v0, a.u0) < std::pair(b.v0, b.u0);
  });
  return is_complete;
}

bool PatchMesher::splitFoldedCells() {
  bool is_complete = true;
  std::vector<FoldCell> cells;
  // Each round looks at the cells that the one before has made.
  for (std::size_t next = 0; next < m_cells.size();) {
    for (cells.clear(); next < m_cells.size(); ++next) {
      const PatchCell& cell = m_cells[next];
      const QuadPoint quad = GetDeviceQuad(cell);
      if (isCellThin(quad)) continue;
      const Rect box = GetQuadBBox(quad);
      if (Overlap(box, m_view.clip)) {
        cells.push_back({{cell.v0, cell.u0}, {cell.v1, cell.u1}, box, quad, next});
      } else {
        is_complete = false;
      }
    }
    MarkConflicts(cells);
    for (const FoldCell& cell : cells) {
      if (m_cell_count >= max_patch_cells) return is_complete;
      if (cell.has_conflict) splitCell(cell.index);
    }
  }
  return is_complete && m_work < max_view_cells;
}

// In the order of painting, a cell has parameters in common only with the next row or two.
void PatchMesher::MarkConflicts(std::vector<FoldCell>& cells) {
  std::sort(cells.begin(), cells.end(),
            [](const FoldCell& a, const FoldCell& b) { return a.first < b.first; });
  for (auto a = cells.begin(); a != cells.end() && m_work < max_view_cells; ++a) {
    auto b = a + 1;
    for (; b != cells.end() && b->first <= a->last; ++b) {
      if ((a->has_conflict && b->has_conflict) || !Overlap(a->box, b->box)) continue;
      if (!HasSeparatingSide(a->quad, b->quad) && !HasSeparatingSide(b->quad, a->quad))
        a->has_conflict = b->has_conflict = true;
    }
    m_work += (b - a) / s_comparisons_per_cell;
  }
}

}  // namespace flx::PDF::Shd
