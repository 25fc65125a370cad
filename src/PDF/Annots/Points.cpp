/*
 * Reads, writes and maps the flat number arrays behind ink paths, callout lines and quads. Point i
 * takes the numbers 2i and 2i + 1, and quad i the four points from 4i on; an incomplete point or
 * quad at the end isn't counted. The functions that count or list accept a null array, while those
 * that take a reference leave the checking of the index to their callers.
 */
#include "PDF/Annots/Points.h"

#include <cmath>
#include <unordered_set>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"

namespace flx::PDF::Annots {

using SDF::Obj;

namespace {

// Still a valid index itself; CheckIndex refuses what lies above it.
constexpr std::int64_t s_max_index = 1 << 24;

// The sign of the cross product tells the side of the line through `from` and `to` on which a
// point lies. A point on the line counts with the negative side.
bool SeparatesEnds(const Point& from, const Point& to, const Point& a, const Point& b) {
  return (Cross(to - from, a - from) > 0) != (Cross(to - from, b - from) > 0);
}

// Whether the coordinates along one axis, 0 or 1, aren't all on one side of the range.
bool SpansRange(const Obj& array, std::size_t axis, double low, double high) {
  const auto get = [&](std::size_t index) { return array.GetAt(2 * index + axis)->GetNumber(); };
  // The two ends of a stroke are the likeliest to lie on different sides.
  const std::size_t last = array.Size() / 2 - 1;
  // There must be at least one point, or `last` would wrap around to a huge index. MayMeet sees to
  // that.
  const double end = get(last);
  if (end >= low && end <= high) return true;
  for (std::size_t i = 0; i < last; ++i) {
    // The end lies outside the range here, so one coordinate inside it or beyond its other side is
    // enough. With an end of 2 and a range from 5 to 8, a 9 will do: the two enclose the range.
    if (end < low ? get(i) >= low : get(i) <= high) return true;
  }
  return false;
}

}  // namespace

void CheckIndex(std::int64_t index) {
  if (index < 0 || index > s_max_index) FLX_CHECK(false, "index out of bounds.");
}

// Five numbers make 2 points; the odd one is ignored.
int CountPoints(const Obj* array) {
  return array && array->IsArray() ? static_cast<int>(array->Size() / 2) : 0;
}

Point GetPointAt(const Obj& array, std::size_t index) {
  return {array.GetAt(2 * index)->GetNumber(), array.GetAt(2 * index + 1)->GetNumber()};
}

std::vector<Point> ReadPoints(const Obj* array) {
  std::vector<Point> points(CountPoints(array));
  for (std::size_t i = 0; i < points.size(); ++i) points[i] = GetPointAt(*array, i);
  return points;
}

void AppendPoints(Obj& array, std::span<const Point> points) {
  for (const Point& point : points) AppendNumbers(array, {{point.x, point.y}});
}

void SetPointAt(Obj& array, std::size_t index, const Point& point) {
  SetNumberAt(array, 2 * index, point.x);
  SetNumberAt(array, 2 * index + 1, point.y);
}

Rect GetBoxAround(std::span<const Point> points, double margin) {
  // Starts at the first point, not at an empty rectangle, which would draw the origin into the
  // box.
  Rect box(points[0].x, points[0].y, points[0].x, points[0].y);
  for (const Point& point : points) box.ExpandToPoint(point.x, point.y);
  box.Inflate(margin);
  return box;
}

// A quick test before an exact one: a path can pass around the box and still give true.
bool MayMeet(const Obj* array, const Rect& box) {
  return CountPoints(array) > 0 && SpansRange(*array, 0, box.x1, box.x2) &&
         SpansRange(*array, 1, box.y1, box.y2);
}

void MapPoints(Obj* array, const Common::Matrix2D& matrix, Annot& annot) {
  const std::vector<Point> points = ReadPoints(array);
  Rect box = annot.GetRect();
  for (std::size_t i = 0; i < points.size(); ++i) {
    const Point mapped = matrix * points[i];
    // A point that the matrix sends to infinity or NaN keeps its old coordinates and doesn't
    // stretch the rectangle.
    if (!std::isfinite(mapped.x) || !std::isfinite(mapped.y)) continue;
    SetPointAt(*array, i, mapped);
    box.ExpandToPoint(mapped.x, mapped.y);
  }
  // The box started as the present rectangle, so it can't shrink. The qualified call runs Annot's
  // own ExpandRect, even if a derived class overrides it.
  annot.Annot::ExpandRect(box);
}

std::vector<Obj*> ListInkPaths(const Obj& annot) {
  std::vector<Obj*> paths;
  std::unordered_set<const Obj*> known;
  const Obj* const list = SDF::FindArray(&annot, SDF::e_InkList);
  for (std::size_t i = 0; list && i < list->Size(); ++i) {
    Obj* const path = list->GetAt(i);
    // Compares the arrays themselves, since different references can lead to the same one. A
    // caller that maps the paths in place would otherwise move its points twice.
    if (path->IsArray() && known.insert(path->GetDirect()).second) paths.push_back(path);
  }
  return paths;
}

Common::Matrix2D FitStrokeToResize(Annot& annot, const Rect& from, const Rect& to) {
  Annot::BorderStyle border = annot.GetBorderStyle();
  const Point old_size = {from.x2 - from.x1, from.y2 - from.y1}, size = {to.x2 - to.x1, to.y2 - to.y1};
  const auto is_squeezed = [&](double old_extent, double extent) {
    // True only when this resize makes the border too wide: at a width of 4, going from 10 to 3
    // counts, but from 3 to 2 doesn't. The last condition ignores differences that are mere
    // rounding.
    return old_extent > border.width && extent <= border.width && old_extent - extent > 1e-9;
  };
  if (is_squeezed(old_size.x, size.x) || is_squeezed(old_size.y, size.y)) {
    border.width = 0;
    annot.SetBorderStyle(border);
  }
  // With a border of 4, a width of 100 is inset by 2 on each side, and the matrix maps 96 instead
  // of 100. A side that was no longer than the border is wide gets no inset, which would leave it
  // nothing. After a squeeze the width is 0, and so is the inset.
  const auto inset = [&](double old_extent) {
    return old_extent - border.width > 1e-9 ? border.width / 2 : 0;
  };
  Rect inner_from = from, inner_to = to;
  for (Rect* rect : {&inner_from, &inner_to}) rect->Inflate(-inset(old_size.x), -inset(old_size.y));
  return GetResizeMatrix(inner_from, inner_to);
}

// An array too short for one quad gives 0, not 1: the rectangle stands in only when there is no
// array.
int CountQuads(const Obj& annot) {
  const Obj* const array = SDF::FindArray(&annot, SDF::e_QuadPoints);
  return array ? CountPoints(array) / 4 : 1;
}

bool IsPastQuads(const Obj& annot, int index) {
  const int count = CountPoints(SDF::FindArray(&annot, SDF::e_QuadPoints)) / 4;
  return count > 0 && (index < 0 || index >= count);
}

std::optional<QuadPoint> FindQuad(const Obj& annot, int index) {
  const Obj* const array = SDF::FindArray(&annot, SDF::e_QuadPoints);
  if (index < 0 || index >= CountPoints(array) / 4) return std::nullopt;
  QuadPoint quad;
  for (std::size_t corner = 0; corner < 4; ++corner)
    quad[corner] = GetPointAt(*array, std::size_t{4} * index + corner);
  return quad;
}

void PutQuad(Obj& annot, int index, const QuadPoint& quad) {
  // Multiplied in 64 bits, so a large index can't overflow before it is checked.
  CheckIndex(std::int64_t{4} * index);
  Obj& array = FindOrPutArray(annot, SDF::e_QuadPoints);
  for (std::size_t corner = 0; corner < 4; ++corner)
    SetPointAt(array, std::size_t{4} * index + corner, quad[corner]);
}

QuadPoint InOrderAround(const QuadPoint& q) {
  // In the usual order the second side, from upper right to lower left, crosses the one that leads
  // from the last corner back to the first. Picking 2, 3, 1, 0 then gives lower left, lower right,
  // upper right, upper left. Corners that already run around don't cross and are returned as they
  // are.
  const bool zigzags = SeparatesEnds(q[1], q[2], q[3], q[0]) && SeparatesEnds(q[3], q[0], q[1], q[2]);
  return zigzags ? QuadPoint{q[2], q[3], q[1], q[0]} : q;
}

}  // namespace flx::PDF::Annots
