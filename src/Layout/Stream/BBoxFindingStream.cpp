/*
 * Follows a pen through drawing calls and grows a rectangle around what they draw. Points arrive
 * relative to the pen and Include adds the pen's position, so whatever belongs to a segment has to
 * be included before AddSegment moves the pen on. Moves change only the pen. MakeArcCurves and
 * GetBounds turn arcs and images into plain points, and the transforms of recorded streams use
 * MakeArcCurves too.
 */
#include "Layout/Stream/BBoxFindingStream.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Geometry/Geometry.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Content/Build/BezierArc.h"

namespace flx::Layout {
namespace {

struct Range {
  double low, high;
};

// Of one coordinate along a cubic curve: at its ends, and where it turns.
Range MeasureCurve(double p0, double p1, double p2, double p3) {
  Range range{std::min(p0, p3), std::max(p0, p3)};
  // The derivative divided by 3 is a*t*t + b*t + c. For the points 0, 4, 4, 0 these are 0, -8 and
  // 4: only -c / b = 0.5 is usable, the value there is 3, and the range becomes 0 to 3.
  const double a = p3 - 3 * p2 + 3 * p1 - p0, b = 2 * (p2 - 2 * p1 + p0), c = p1 - p0;
  const double root = std::sqrt(std::max(0.0, b * b - 4 * a * c));
  for (const double t : {(-b + root) / (2 * a), (-b - root) / (2 * a), -c / b}) {
    // Written as a negation so that NaN is skipped as well, which 0 / 0 gives. A t that is no
    // turning point does no harm, since its value still lies on the curve.
    if (!(t > 0 && t < 1)) continue;
    const double s = 1 - t;
    const double value = s * s * s * p0 + 3 * s * s * t * p1 + 3 * s * t * t * p2 + t * t * t * p3;
    range = {std::min(range.low, value), std::max(range.high, value)};
  }
  return range;
}

}  // namespace

std::vector<Common::Point> MakeArcCurves(Point from, const Arc& arc) {
  const Common::Point start{double(from.x), double(from.y)};
  const Point to = from + arc.end;
  std::vector<Common::Point> curves;
  if (arc.end != Point()) {
    const bool is_large = arc.curve_type == CWLarge || arc.curve_type == CCWLarge;
    const bool has_growing_angle = arc.curve_type == CCWLarge || arc.curve_type == CCWSmall;
    curves = PDF::MakeBezierArcBetween(start, {double(to.x), double(to.y)},
                                       {double(arc.radii.x), double(arc.radii.y)}, arc.rotation, is_large,
                                       has_growing_angle);
  }
  // The result is never empty: a single point tells callers that there is no curve.
  if (curves.empty()) curves.push_back(start);
  return curves;
}

Rect GetBounds(const ImageRecord& image) {
  const double right_x = image.width * std::cos(image.rotation);
  const double right_y = image.width * std::sin(image.rotation);
  const double down_x = -image.height * std::sin(image.rotation);
  const double down_y = image.height * std::cos(image.rotation);
  // The corners are the anchor, its two neighbours and their sum, so negative sizes need no case
  // of their own. A width of 10 and a height of 4, turned by a quarter, reach from -4 to 0 across
  // and from 0 to 10 down.
  const auto [left, right] = std::minmax({0.0, right_x, down_x, right_x + down_x});
  const auto [top, bottom] = std::minmax({0.0, right_y, down_y, right_y + down_y});
  return {ToLayoutUnits(left), ToLayoutUnits(top), ToLayoutUnits(right - left), ToLayoutUnits(bottom - top)};
}

void BBoxFindingStream::Include(Point point) {
  point += m_position;
  // The first call starts the box at the pen and not at the point, so the pen's place counts even
  // if only a bounding box is added.
  if (!std::exchange(m_is_started, true)) m_bb = {m_position.x, m_position.y, 0, 0};
  // Right and bottom are taken before x and y change, because the old width and height are
  // measured from the old corner.
  const std::int32_t right = std::max(m_bb.x + m_bb.width, point.x);
  const std::int32_t bottom = std::max(m_bb.y + m_bb.height, point.y);
  m_bb.x = std::min(m_bb.x, point.x);
  m_bb.y = std::min(m_bb.y, point.y);
  m_bb.width = right - m_bb.x;
  m_bb.height = bottom - m_bb.y;
}

void BBoxFindingStream::MoveBy(std::int32_t dx, std::int32_t dy) { m_position += {dx, dy}; }

void BBoxFindingStream::AddSegment(Point end) {
  IncludePen();
  m_position += end;
  IncludePen();
}

void BBoxFindingStream::LineBy(std::int32_t dx, std::int32_t dy) { AddSegment({dx, dy}); }

void BBoxFindingStream::CubicBy(Point, Point, Point end) { AddSegment(end); }

void BBoxFindingStream::QuadraticBy(Point control, Point end) {
  // The control point is relative to the old pen, so it comes before the segment. The curve stays
  // within the triangle of its ends and this point, so the box may be larger than the curve.
  Include(control);
  AddSegment(end);
}

void BBoxFindingStream::ArcBy(const Arc& arc) {
  const std::vector<Common::Point> curves = MakeArcCurves({}, arc);
  for (std::size_t i = 0; i + 3 < curves.size(); i += 3) {
    const Common::Point* const p = &curves[i];
    const Range x = MeasureCurve(p[0].x, p[1].x, p[2].x, p[3].x);
    const Range y = MeasureCurve(p[0].y, p[1].y, p[2].y, p[3].y);
    // Moves the limits half a unit outwards before rounding: 3.2 gives 3 as the lower limit, and
    // 7.4 gives 8 as the upper one.
    Include({Common::Round(x.low - 0.5), Common::Round(y.low - 0.5)});
    Include({Common::Round(x.high + 0.5), Common::Round(y.high + 0.5)});
  }
  AddSegment(arc.end);
}

void BBoxFindingStream::AddGlyphs(std::span<const ShapedGlyph> glyphs) {
  IncludePen();
  for (const ShapedGlyph& glyph : glyphs) Include({glyph.x, glyph.y});
}

void BBoxFindingStream::AddBoundingBox(const Rect& box) {
  Include({box.x, box.y});
  Include({box.x + box.width, box.y + box.height});
}

void BBoxFindingStream::AddImage(const ImageRecord& image) {
  IncludePen();
  AddBoundingBox(GetBounds(image));
}

Rect ComputeElementsBBox(std::span<const StreamUnit> units) {
  BBoxFindingStream finder;
  finder.AddElements(units);
  return finder.GetBox();
}

}  // namespace flx::Layout
