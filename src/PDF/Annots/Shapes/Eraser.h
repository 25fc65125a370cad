#pragma once
#include <optional>
#include <span>
#include <vector>

#include "PDF/Annots/Annot.h"
#include "PDF/Base/QuadPoint.h"

namespace flx::PDF::Annots {

// One stroke of an eraser: the rectangle that reaches `half_width` beyond the stroke on all sides. A tap
// counts as a stroke of 5 units to the right.
class Eraser {
public:
  using Pieces = std::vector<std::vector<Point>>;

  Eraser(Point from, Point to, double half_width);

  const Rect& GetBox() const { return m_box; }
  // The box is normalised.
  bool MayTouch(const Rect& box) const;
  // What is left of a path; none when the eraser misses it.
  std::optional<Pieces> Cut(std::span<const Point> path) const;

private:
  // Shares of a segment's length.
  struct Stretch {
    double begin, end;
  };

  // The part of the segment that lies under the eraser, edges included.
  std::optional<Stretch> GetIntersectionPoints(const Point& from, const Point& to) const;

  // Counter-clockwise.
  QuadPoint m_corners;
  Rect m_box;
};

}  // namespace flx::PDF::Annots
