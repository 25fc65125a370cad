/*
 * Cuts rectangles out of pixels, filled areas and lines. Pixel runs are found row by row from the
 * edges of each area, filled areas go through an integer polygon clipper, and lines are cut by the
 * share of their length that lies in a hole. CutArea and CutLines flatten a path in its own space,
 * compare it with the holes in page space, and return the rest in the path's own space, or nothing
 * when the holes leave it whole. The functions share no state, so they can be called in any order.
 */
#include "PDF/Edit/Redact/RedactionGeometry.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Base/PolygonClipper.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

// The polygon clipper works in integers.
constexpr double s_grid = 65536, s_largest_coordinate = 1e9;
// Curves are cut finely enough for so many pixels a point: to 0.02 points.
constexpr double s_curve_zoom = 2.5;
// An edge that rounding moved by this part of a pixel doesn't reach the next one.
constexpr double s_pixel_slack = 1e-7;

struct Interval {
  // Equal ends don't count as empty: the interval is then one point, such as where an edge just
  // touches a limit.
  bool IsEmpty() const { return low > high; }
  double low, high;
};

// Narrows t to where from + t (to - from) lies within the limits.
Interval Narrow(Interval t, double from, double to, Interval limits) {
  // An edge that runs along the limits has no slope to divide by. It lies inside with its whole
  // length, so t stays, or not at all, which gives the empty {1, 0}.
  if (from == to) return from >= limits.low && from <= limits.high ? t : Interval{1, 0};
  // From 2 to 10 with limits 4 and 6 this gives 0.25 and 0.5; from 10 to 2 it gives 0.75 and 0.5,
  // so the next line has to sort them. Since low only grows and high only shrinks, calls can be
  // chained, and an empty t stays empty.
  const double one = (limits.low - from) / (to - from), other = (limits.high - from) / (to - from);
  return {std::max(t.low, std::min(one, other)), std::min(t.high, std::max(one, other))};
}

// --- Pixels

// The pixels from 0 up to the count that the interval touches.
std::pair<int, int> ToPixels(Interval interval, int count) {
  // Clamping comes before the cast, which has no defined result for a double outside the range of
  // int. The empty extent of infinity to -infinity becomes {count, 0}, a run without pixels.
  const auto limit = [&](double value) { return static_cast<int>(std::clamp<double>(value, 0, count)); };
  // The end is exclusive: 2.3 to 4 gives {2, 4}, the pixels 2 and 3. An end at 4.00000001 still
  // gives 4, because the slack takes it back below the border.
  return {limit(std::floor(interval.low + s_pixel_slack)), limit(std::ceil(interval.high - s_pixel_slack))};
}

// In a convex shape the leftmost and rightmost points within a row lie on its edges, so it is
// enough to cut each edge to the row and take the ends. The extent stays empty when no edge
// reaches the row.
Interval GetExtentInRow(const QuadPoint& quad, int row) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  Interval extent{infinity, -infinity};
  for (std::size_t i = 0; i < quad.size(); ++i) {
    const Point from = quad[i], to = quad[(i + 1) % quad.size()];
    const Interval t = Narrow({0, 1}, from.y, to.y, {row + 0.0, row + 1.0});
    if (t.IsEmpty()) continue;
    const double one = Lerp(from, to, t.low).x, other = Lerp(from, to, t.high).x;
    extent = {std::min({extent.low, one, other}), std::max({extent.high, one, other})};
  }
  return extent;
}

// --- Areas

ClipperLib::IntPoint ToGrid(Point point) {
  // Clamping lets a NaN through, and rounding one has no defined result, hence the check.
  // Infinities end at the largest coordinate; times the grid that is about 6.6e13, which fits 64
  // bits. 1.5 becomes 98304.
  const auto convert = [](double value) {
    FLX_CHECK(!std::isnan(value), "A path can't be redacted");
    return std::llround(std::clamp(value, -s_largest_coordinate, s_largest_coordinate) * s_grid);
  };
  return {convert(point.x), convert(point.y)};
}

ClipperLib::Paths ToPolygons(std::span<const Rect> rects) {
  ClipperLib::Paths polygons;
  for (const Rect& rect : rects) {
    ClipperLib::Path& polygon = polygons.emplace_back();
    for (const Point corner : ToQuad(rect)) polygon.push_back(ToGrid(corner));
  }
  return polygons;
}

// The fill rule is that of the subject. A failure has to throw: CutArea would take an empty
// intersection for a path that no hole reaches, and the content would stay.
ClipperLib::Paths Combine(ClipperLib::ClipType operation, const ClipperLib::Paths& subject, bool is_winding,
                          const ClipperLib::Paths& rects) {
  std::optional<ClipperLib::Paths> result = CombinePolygons(
      operation, subject, is_winding ? ClipperLib::pftNonZero : ClipperLib::pftEvenOdd, rects);
  FLX_CHECK(result, "A path can't be redacted");
  return std::move(*result);
}

// Each polygon becomes a closed subpath, whose first corner is known by its address. No polygons
// give an empty path, which says that nothing is left.
ElementPath PolygonClipToElementPath(const ClipperLib::Paths& polygons, const Matrix2D& from_page) {
  ElementPath path;
  for (const ClipperLib::Path& polygon : polygons) {
    for (const ClipperLib::IntPoint& corner : polygon) {
      const Point point{static_cast<double>(corner.X) / s_grid, static_cast<double>(corner.Y) / s_grid};
      path.Add(&corner == polygon.data() ? e_moveto : e_lineto, from_page * point);
    }
    path.types.push_back(e_closepath);
  }
  return path;
}

// --- Lines

Polylines Flatten(PathView path, const Matrix2D& ctm) {
  // The zoom only affects how finely curves are cut. The points come out in the path's own space,
  // so callers still have to apply the matrix to them.
  CurveView view{Matrix2D(s_curve_zoom, 0, 0, s_curve_zoom, 0, 0) * ctm, {}};
  GetPathBBox(path, view.box);
  view.box = TransformRectBBox(view.to_device, view.box);
  Polylines lines;
  lines.Assign(path, view);
  return lines;
}

// Calls visit(from, to) for each edge of a subpath.
template <class Visitor>
void ForEachEdge(std::span<const Point> points, bool closed, Visitor&& visit) {
  for (std::size_t i = 1; i < points.size(); ++i) visit(points[i - 1], points[i]);
  // A closed run needs at least one point. A single point gives an edge of no length to itself.
  if (closed) visit(points.back(), points.front());
}

// The parts of a line that lie in the holes or on their edges, by their starts.
std::vector<Interval> FindCuts(Point from, Point to, std::span<const Rect> holes) {
  std::vector<Interval> cuts;
  for (const Rect& hole : holes) {
    // The range that x leaves is narrowed further by y. For a line from (0, 0) to (10, 0) and a
    // hole from (2, -1) to (4, 1), x gives 0.2 to 0.4, and y, which doesn't change, leaves that as
    // it is.
    const Interval t =
        Narrow(Narrow({0, 1}, from.x, to.x, {hole.x1, hole.x2}), from.y, to.y, {hole.y1, hole.y2});
    // Touching a hole in one point is no cut. A line of no length inside a hole is one, as its t
    // stays 0 to 1.
    if (t.low < t.high) cuts.push_back(t);
  }
  std::sort(cuts.begin(), cuts.end(), [](Interval a, Interval b) { return a.low < b.low; });
  return cuts;
}

// Appends what is left of the line. True when that isn't all.
bool ClipSegment(Point from, Point to, const Matrix2D& ctm, std::span<const Rect> holes, ElementPath& kept) {
  // The cuts are found in page space but applied in the path's own, since a matrix keeps the
  // ratios along a line. `done` is how far the line is dealt with: cuts of 0.2 to 0.5 and 0.4 to
  // 0.7 keep 0 to 0.2 and 0.7 to 1.
  double done = 0;
  const auto keep_until = [&](double t) {
    if (t - done < 1e-9) return;
    const Point start = Lerp(from, to, done);
    // A piece that starts where the last one ended continues its subpath, so that the corner
    // between two uncut edges stays a join and doesn't become two line ends.
    const bool goes_on =
        !kept.points.empty() && Length(start - Point{kept.points.end()[-2], kept.points.back()}) < 1e-8;
    if (!goes_on) kept.Add(e_moveto, start);
    kept.Add(e_lineto, Lerp(from, to, t));
  };
  const std::vector<Interval> cuts = FindCuts(ctm * from, ctm * to, holes);
  for (const Interval cut : cuts) {
    keep_until(cut.low);
    done = std::max(done, cut.high);
  }
  keep_until(1);
  return !cuts.empty();
}

// Each part starts with a move or a rectangle, and so stands by itself.
std::vector<PathView> SplitAtMoves(PathView path) {
  std::vector<PathView> parts;
  std::size_t type_count = 0, number_count = 0;
  const auto end_part = [&] {
    parts.push_back({path.types.first(type_count), path.points.first(number_count)});
    path = {path.types.subspan(type_count), path.points.subspan(number_count)};
    type_count = number_count = 0;
  };
  WalkPath(path, [&](PathSegmentType type, const double*) {
    // The count keeps a leading move from ending an empty part. A move, two lines, a move and a
    // line give parts of three and two segments.
    if (type_count > 0 && (type == e_moveto || type == e_rect)) end_part();
    ++type_count;
    number_count += GetCoordinateCount(type);
  });
  end_part();
  return parts;
}

void Append(ElementPath& path, PathView more) {
  path.types.insert(path.types.end(), more.types.begin(), more.types.end());
  path.points.insert(path.points.end(), more.points.begin(), more.points.end());
}

}  // namespace

void PaintRedactionAreas(std::span<const QuadPoint> areas, int width, int height,
                         const std::function<void(int, int, int)>& paint) {
  // Turns the unit square upside down, as rows count from the top: with a height of 100, y = 1
  // becomes 0 and y = 0.25 becomes 75.
  const Matrix2D to_pixels(width, 0, 0, -height, 0, height);
  for (QuadPoint quad : areas) {
    Common::TransformQuad(quad, to_pixels);
    for (const Point corner : quad)
      FLX_CHECK(std::isfinite(corner.x + corner.y), "An image can't be redacted");
    const Rect box = GetQuadBBox(quad);
    const auto [first_row, end_row] = ToPixels({box.y1, box.y2}, height);
    for (int row = first_row; row < end_row; ++row) {
      const auto [first, end] = ToPixels(GetExtentInRow(quad, row), width);
      if (first < end) paint(row, first, end);
    }
  }
}

std::vector<Rect> SubtractRects(std::vector<Rect> rects, std::span<const Rect> holes) {
  for (const Rect& hole : holes) {
    // The exchange empties the list, so that it can be filled with what this hole leaves; the next
    // hole then cuts those pieces.
    for (const Rect& rect : std::exchange(rects, {})) {
      Rect cut;
      if (!cut.IntersectRect(rect, hole)) {
        rects.push_back(rect);
        continue;
      }
      // The strips below and above take the full width, those at the sides only the height of the
      // cut, so the pieces don't overlap. A hole from (4, 4) to (6, 6) in a square of 10 leaves
      // two strips of 10 by 4 and two of 4 by 2.
      for (const Rect& side :
           {Rect(rect.x1, rect.y1, rect.x2, cut.y1), Rect(rect.x1, cut.y2, rect.x2, rect.y2),
            Rect(rect.x1, cut.y1, cut.x1, cut.y2), Rect(cut.x2, cut.y1, rect.x2, cut.y2)}) {
        if (side.x1 < side.x2 && side.y1 < side.y2) rects.push_back(side);
      }
    }
  }
  return rects;
}

ElementPath UniteRedactionRects(std::span<const Rect> rects) {
  // With the even-odd rule, the overlap of two rectangles would become a gap.
  return PolygonClipToElementPath(Combine(ClipperLib::ctUnion, ToPolygons(rects), true, {}), {});
}

std::optional<ElementPath> CutArea(PathView path, bool is_winding, const Matrix2D& ctm,
                                   std::span<const Rect> holes) {
  ClipperLib::Paths area;
  // Outlines tell their shape also where they enclose nothing.
  bool is_cut = false;
  Flatten(path, ctm).ForEach([&](std::span<const Point> points, bool) {
    ClipperLib::Path& polygon = area.emplace_back();
    // Filling closes open subpaths, so the closing edge counts whatever the flag says. Each edge
    // adds its start, and thus each corner once.
    ForEachEdge(points, true, [&](Point from, Point to) {
      polygon.push_back(ToGrid(ctm * from));
      is_cut = is_cut || !FindCuts(ctm * from, ctm * to, holes).empty();
    });
  });
  const ClipperLib::Paths rects = ToPolygons(holes);
  // A hole can lie inside the area without meeting an edge, which only the intersection shows. A
  // path without polygons goes on and comes back empty.
  if (!is_cut && !area.empty() && Combine(ClipperLib::ctIntersection, area, is_winding, rects).empty())
    return std::nullopt;
  return PolygonClipToElementPath(Combine(ClipperLib::ctDifference, area, is_winding, rects), ctm.Inverse());
}

std::optional<ElementPath> CutLines(PathView path, const Matrix2D& ctm, std::span<const Rect> holes) {
  ElementPath kept;
  bool is_cut = false;
  for (const PathView part : SplitAtMoves(path)) {
    ElementPath pieces;
    bool is_part_cut = false;
    Flatten(part, ctm).ForEach([&](std::span<const Point> points, bool closed) {
      ForEachEdge(points, closed,
                  [&](Point from, Point to) { is_part_cut |= ClipSegment(from, to, ctm, holes, pieces); });
    });
    // A move that nothing follows draws nothing, and may lie in a hole.
    is_part_cut |= pieces.types.empty();
    // The pieces are straight lines without a closing segment, so an uncut part is taken from the
    // original instead.
    Append(kept, is_part_cut ? pieces.View() : part);
    is_cut |= is_part_cut;
  }
  return is_cut ? std::optional(std::move(kept)) : std::nullopt;
}

}  // namespace flx::PDF
