#include "PDF/Annots/Shapes/Eraser.h"

#include <algorithm>

#include "Common/Geometry/PointMath.h"

namespace flx::PDF::Annots {

namespace {

QuadPoint GetRectangleCoordinates(const Point& from, Point to, double half_width) {
  if (to == from) to.x += 5;
  const Point along = (to - from) * (half_width / Length(to - from)), across = {-along.y, along.x};
  return {from - along - across, to + along - across, to + along + across, from - along + across};
}

}  // namespace

Eraser::Eraser(Point from, Point to, double half_width)
    : m_corners(GetRectangleCoordinates(from, to, half_width)), m_box(GetQuadBBox(m_corners)) {
  // An eraser without width has no inside, and touches nothing.
  if (!(half_width > 0)) m_box = Rect(HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL);
}

bool Eraser::MayTouch(const Rect& box) const { return box.Meets(m_box); }

std::optional<Eraser::Stretch> Eraser::GetIntersectionPoints(const Point& from, const Point& to) const {
  const auto [x1, x2] = std::minmax(from.x, to.x);
  const auto [y1, y2] = std::minmax(from.y, to.y);
  if (!MayTouch({x1, y1, x2, y2})) return std::nullopt;
  Stretch inside = {0, 1};
  for (std::size_t i = 0; i < 4; ++i) {
    const Point edge = m_corners[(i + 1) % 4] - m_corners[i];
    const double start = Cross(edge, from - m_corners[i]), end = Cross(edge, to - m_corners[i]);
    if (start < 0 && end < 0) return std::nullopt;
    if (start < 0) inside.begin = std::max(inside.begin, start / (start - end));
    if (end < 0) inside.end = std::min(inside.end, start / (start - end));
  }
  if (inside.begin > inside.end) return std::nullopt;
  return inside;
}

std::optional<Eraser::Pieces> Eraser::Cut(std::span<const Point> path) const {
  if (path.size() == 1 && GetIntersectionPoints(path[0], path[0])) return Pieces();
  Pieces pieces;
  // The piece that is being collected is `start` and the points from `first` on.
  std::optional<Point> start;
  std::size_t first = 0;
  const auto finish_piece = [&](std::size_t last, const std::optional<Point>& end) {
    std::vector<Point> piece(path.begin() + first, path.begin() + last + 1);
    if (start) piece.insert(piece.begin(), *start);
    if (end) piece.push_back(*end);
    // A single point would show as a dot at the eraser's edge.
    if (piece.size() > 1) pieces.push_back(std::move(piece));
  };
  for (std::size_t i = 1; i < path.size(); ++i) {
    const std::optional<Stretch> inside = GetIntersectionPoints(path[i - 1], path[i]);
    // A segment that only touches the eraser, as the ends from its last stroke do, stays.
    if (!inside || inside->end - inside->begin < 1e-9) continue;
    const auto at = [&](double share) { return std::optional(Lerp(path[i - 1], path[i], share)); };
    finish_piece(i - 1, inside->begin > 0 ? at(inside->begin) : std::nullopt);
    start = inside->end < 1 ? at(inside->end) : std::nullopt;
    first = i;
  }
  if (first == 0) return std::nullopt;
  finish_piece(path.size() - 1, std::nullopt);
  return pieces;
}

}  // namespace flx::PDF::Annots
