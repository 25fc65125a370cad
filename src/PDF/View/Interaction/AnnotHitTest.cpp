/*
 * Finds the annotation under a click by walking the page's array from its end, where the topmost
 * is, and measuring the gap between the point and what each entry draws. HitTestAnnots keeps the
 * least gap and returns at once for one of 0 or less. MeasureGap weeds out entries by rectangle,
 * flag and type, then hands the rest to a GapMeter, which measures the shape of that type or falls
 * back on the rectangle. Infinity stands for no answer, so that it loses against a real distance.
 */
#include "PDF/View/Interaction/AnnotHitTest.h"

#include <algorithm>
#include <limits>
#include <span>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Annots/Points.h"
#include "PDF/Annots/Shapes/Line.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Point;
using SDF::Obj;

namespace {

constexpr double s_far = std::numeric_limits<double>::infinity();
// Around what has no stroke to go by.
constexpr double s_box_margin = 1;

double DistanceToSegment(Point point, Point from, Point to) {
  // The share is how far along the segment the nearest point lies. From (0, 0) to (10, 0) with the
  // point at (3, 4) it is 30 / 100 = 0.3, which gives (3, 0) and a distance of 4.
  const Point along = to - from;
  // Without a length this is no number, which is clipped to the start.
  const double share = Common::Clip(Dot(point - from, along) / Dot(along, along), 0, 1);
  return Length(point - Lerp(from, to, share));
}

double DistanceToPath(Point point, std::span<const Point> path) {
  double distance = s_far;
  for (std::size_t i = 1; i < path.size(); ++i)
    distance = std::min(distance, DistanceToSegment(point, path[i - 1], path[i]));
  return distance;
}

// To the nearer of the upright edges and of the level ones, all drawn out to lines.
Point DistancesToEdges(Point point, const Rect& box) {
  return {std::min(std::abs(point.x - box.x1), std::abs(point.x - box.x2)),
          std::min(std::abs(point.y - box.y1), std::abs(point.y - box.y2))};
}

double DistanceToFrame(Point point, const Rect& box) {
  const Point distances = DistancesToEdges(point, box);
  return std::min(distances.x, distances.y);
}

// Measures the gap between a point and what an annotation draws: 0 or less where the point is on it.
class GapMeter {
public:
  GapMeter(Obj* annot, const Rect& box, const HitProbe& probe)
      : mp_annot(annot), m_box(box), m_point(probe.point), m_min_line_width(probe.min_line_width) {}

  double Measure(Annot::Type type) const {
    try {
      const double gap = ToShape(type);
      // Infinity fails this test, so an unlisted type or a shape without enough points is measured
      // by its box.
      if (gap < s_far) return gap;
    } catch (const Common::Exception&) {
      // A damaged annotation must stay within reach, if only to be deleted.
    }
    return ToBox();
  }

private:
  // s_far when there is no shape but the box.
  double ToShape(Annot::Type type) const {
    switch (type) {
      case Annot::e_Line:
        return ToLine();
      case Annot::e_Square:
        return ToSquare();
      case Annot::e_Circle:
        return ToCircle();
      case Annot::e_Polygon:
        return ToPolygon();
      case Annot::e_Polyline:
        return ToStroke(ReadVertices());
      case Annot::e_Highlight:
      case Annot::e_Underline:
      case Annot::e_Squiggly:
      case Annot::e_StrikeOut:
        return ToQuads();
      case Annot::e_Ink:
        return ToInk();
      default:
        return s_far;
    }
  }

  double ToBox() const { return IsIn(m_box) ? 0 : DistanceToFrame(m_point, m_box) - s_box_margin; }

  double ToStroke(std::span<const Point> path) const {
    // Half the width lies on each side of the path: with a width of 4, a distance of 5 leaves a
    // gap of 3, and one of 1 gives -1, a hit.
    return DistanceToPath(m_point, path) - GetLineWidth() / 2;
  }

  double ToLine() const {
    const Annots::Line line(mp_annot);
    return ToStroke({{line.GetStartPoint(), line.GetEndPoint()}});
  }

  double ToSquare() const {
    if (IsIn(m_box) && IsFilled()) return 0;
    const double half_width = GetLineWidth() / 2;
    // The stroke is drawn inside the box, so its middle runs half a width further in. With a box
    // from 0 to 100 and a width of 4 that is at 2; the point (1, 50) gets 1 - 2 = -1.
    const Rect stroke(m_box.x1 + half_width, m_box.y1 + half_width, m_box.x2 - half_width,
                      m_box.y2 - half_width);
    return DistanceToFrame(m_point, stroke) - half_width;
  }

  double ToCircle() const {
    const double a = (m_box.x2 - m_box.x1) / 2, b = (m_box.y2 - m_box.y1) / 2;
    // A flat box would divide by zero below.
    if (a == 0 || b == 0) return s_far;
    const Point offset = m_point - Point{m_box.x1 + a, m_box.y1 + b};
    // Scaled by its half-axes the ellipse becomes the unit circle: an offset of (30, 10) with a =
    // 50 and b = 20 has length 0.78, so it is inside.
    if (Length(Point{offset.x / a, offset.y / b}) <= 1 && IsFilled()) return 0;
    int iterations = 0;
    Point nearest;
    // The whole stroke lies inside this ellipse.
    return Common::DistancePointEllipse(offset.x, offset.y, a, b, 1e-8, 32, iterations, nearest.x,
                                        nearest.y) -
           GetLineWidth();
  }

  double ToPolygon() const {
    std::vector<Point> outline = ReadVertices();
    if (outline.size() < 2) return s_far;
    if (PointInPolygon(outline, m_point.x, m_point.y) && IsFilled()) return 0;
    // Closes the outline, so the edge from the last vertex to the first counts too, which a
    // polyline lacks.
    outline.push_back(outline.front());
    return ToStroke(outline);
  }

  double ToQuads() const {
    const Annots::TextMarkup markup(mp_annot);
    double gap = s_far;
    for (int i = 0, count = markup.GetQuadPointCount(); i < count; ++i) {
      const QuadPoint quad = markup.GetQuadPoint(i);
      const Rect box(quad[0].x, quad[0].y, quad[2].x, quad[2].y);
      if (IsIn(box)) return 0;
      gap = std::min(gap, Length(DistancesToEdges(m_point, box)) - s_box_margin);
    }
    return gap;
  }

  double ToInk() const {
    double distance = s_far;
    for (const Obj* const path : Annots::ListInkPaths(*mp_annot))
      distance = std::min(distance, DistanceToPath(m_point, Annots::ReadPoints(path)));
    return distance - GetLineWidth() / 2;
  }

  std::vector<Point> ReadVertices() const { return Annots::ReadPoints(mp_annot->FindObj("Vertices")); }
  double GetLineWidth() const { return std::max(m_min_line_width, Annot(mp_annot).GetBorderStyle().width); }
  bool IsFilled() const { return Annots::Markup(mp_annot).GetInteriorColorCompNum() > 0; }
  bool IsIn(const Rect& box) const { return box.Contains(m_point.x, m_point.y); }

  Obj* const mp_annot;
  const Rect m_box;
  const Point m_point;
  const double m_min_line_width;
};

// s_far for an entry that is out of the question.
double MeasureGap(const Obj& annots, std::size_t index, const HitProbe& probe) {
  try {
    Obj* const entry = annots.GetAt(index);
    if (!SDF::Exists(entry) || !entry->IsDict()) return s_far;
    const Annot annot(entry);
    const Rect box = annot.GetRect();
    Rect reach = box;
    reach.Inflate(probe.tolerance);
    // Spares the reading of shapes for an annotation whose box, widened by the tolerance, misses
    // the point.
    if (!reach.Contains(probe.point.x, probe.point.y) || annot.GetFlag(Annot::e_hidden)) return s_far;
    const Annot::Type type = annot.GetType();
    return type == Annot::e_Popup ? s_far : GapMeter(entry, box, probe).Measure(type);
  } catch (const Common::Exception&) {
    return s_far;  // it doesn't even say where it is
  }
}

}  // namespace

Obj* HitTestAnnots(const Page& page, const HitProbe& probe) {
  const Obj* const annots = IMPL_FLX_PageGetAnnots(page.GetSDFObj());
  if (!annots || !annots->IsArray()) return nullptr;
  Obj* nearest = nullptr;
  double least_gap = probe.tolerance;
  for (std::size_t i = annots->Size(); i-- > 0;) {
    const double gap = MeasureGap(*annots, i, probe);
    if (gap <= 0) return annots->GetAt(i);
    // Strictly less, so of two equal gaps the upper annotation wins. With a tolerance of 5 and
    // gaps of 3, 3 and -1 from the top down, the third is returned: a near miss doesn't cover up a
    // real hit.
    if (gap < least_gap) {
      least_gap = gap;
      nearest = annots->GetAt(i);
    }
  }
  return nearest;
}

}  // namespace flx::PDF
