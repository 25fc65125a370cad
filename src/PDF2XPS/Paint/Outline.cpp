/*
 * Turns PDF paths into XPS geometry and recognizes paths that are plain rectangles. WalkPath hands
 * the segments to a GeometryMaker, which maps their points through the matrix, checks them and
 * writes figures. A figure is opened only when something is drawn in it, so a lone moveto leaves
 * no trace. The next moveto or rectangle, a closepath or Take ends the figure. AsRectangle
 * compares the unmapped coordinates instead, and maps only two opposite corners.
 */
#include "PDF2XPS/Paint/Outline.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Content/PathWalker.h"
#include "XPS/Elements/PathGeometry.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using Common::Point;

// What single precision still tells apart.
constexpr double s_largest_number = 1e9;

// Compares with zero exactly: scalings, flips and a quarter turn such as (0, 1, -1, 0) pass, but
// not a turn whose cosine came out as 6e-17.
bool KeepsAxes(const Matrix2D& m) { return (m.m_b == 0 && m.m_c == 0) || (m.m_a == 0 && m.m_d == 0); }

class GeometryMaker {
public:
  GeometryMaker(const Matrix2D& matrix, bool shows_dots) : m_matrix(matrix), m_shows_dots(shows_dots) {}

  void Add(PDF::PathSegmentType type, const double* points) {
    switch (type) {
      case PDF::e_moveto:
        return Begin(Map(points));
      case PDF::e_lineto:
        return AddLine(Map(points));
      case PDF::e_cubicto:
        return AddCurve(Map(points), Map(points + 2), Map(points + 4));
      // The same curve as a cubic one: its controls lie two thirds of the way from each end to the
      // single control. With 0, 3 and 6 along an axis, they are 2 and 4.
      case PDF::e_conicto: {
        const Point control = Map(points), end = Map(points + 2);
        return AddCurve(Common::Lerp(m_current, control, 2.0 / 3), Common::Lerp(end, control, 2.0 / 3), end);
      }
      case PDF::e_rect:
        return AddRect(points[0], points[1], points[2], points[3]);
      case PDF::e_closepath:
        return Close();
    }
  }

  // Works once, as the geometry moves out. Ending first writes a dot that is still pending.
  std::shared_ptr<xps::PathGeometry> Take() {
    End();
    return std::move(m_geometry);
  }

private:
  Point Map(const double* point) const {
    const Point mapped = m_matrix * Point{point[0], point[1]};
    // NaN fails these comparisons too, so it throws like a number that is too large.
    FLX_CHECK(std::fabs(mapped.x) <= s_largest_number && std::fabs(mapped.y) <= s_largest_number,
              "Corrupted path data.");
    return mapped;
  }

  void Begin(Point point) {
    End();
    m_is_dot = true;
    m_start = m_current = point;
  }

  // A dot becomes a tiny line along x. Its length grows with x, since a fixed one would be lost in
  // the digits of large coordinates: 1e-4 at x = 0.5, but 0.05 at x = 500.
  void End() {
    if (m_is_dot && m_is_drawn) {
      Open();
      m_geometry->LineTo(m_current.x + 1e-4 * std::max(1.0, std::fabs(m_current.x)), m_current.y);
    }
    m_is_open = m_is_dot = m_is_drawn = false;
  }

  void Open() {
    if (!m_is_open) m_geometry->MoveTo(m_current.x, m_current.y);
    m_is_open = true;
  }

  void AddLine(Point end) {
    // Beside other lines, one without length would only add corners.
    if (m_shows_dots && end == m_current) {
      m_is_drawn = true;
      return;
    }
    Open();
    m_is_dot = false;
    m_geometry->LineTo(end.x, end.y);
    m_current = end;
  }

  void AddCurve(Point control1, Point control2, Point end) {
    Open();
    m_is_dot = false;
    m_geometry->CurveTo(control1.x, control1.y, control2.x, control2.y, end.x, end.y);
    m_current = end;
  }

  void AddRect(double x, double y, double width, double height) {
    const double corners[] = {x, y, x + width, y, x + width, y + height, x, y + height};
    Begin(Map(corners));
    const Point opposite = Map(corners + 4);
    if (KeepsAxes(m_matrix) && !m_shows_dots) {
      // The direction counts where rectangles lie in each other.
      const Point size = opposite - m_start;
      if (m_matrix.m_a != 0) {
        m_geometry->Rect(m_start.x, m_start.y, size.x, size.y);
      } else {
        // After a quarter turn the first side runs along y. Starting at the second corner with the
        // height negated keeps the direction: (0,0), (0,2), (1,2), (1,0) becomes (0,2), (1,2),
        // (1,0), (0,0).
        m_geometry->Rect(m_start.x, opposite.y, size.x, -size.y);
      }
      // The state is still that of a dot that isn't drawn: a closepath after this adds nothing,
      // and a lineto starts from the first corner.
      return;
    }
    // Through AddLine, a rectangle without any size still counts as a dot. Close adds the fourth
    // side.
    for (int i = 2; i < 8; i += 2) AddLine(Map(corners + i));
    Close();
  }

  void Close() {
    // Closed, a dot would get corners in place of its caps.
    if (m_is_dot) {
      m_is_drawn = m_shows_dots;
    } else if (m_is_open) {
      m_geometry->ClosePath();
    }
    End();
    // Lines that follow without a moveto open a new figure here.
    m_current = m_start;
  }

  const Matrix2D& m_matrix;
  const bool m_shows_dots;
  std::shared_ptr<xps::PathGeometry> m_geometry = std::make_shared<xps::PathGeometry>();
  Point m_start, m_current;
  bool m_is_open = false;
  // Whether the figure has no length yet, and whether it shows nevertheless.
  bool m_is_dot = false, m_is_drawn = false;
};

}  // namespace

std::shared_ptr<const xps::PathGeometry> MakeGeometry(PDF::PathView path, const Matrix2D& matrix,
                                                      bool is_non_zero, bool shows_dots) {
  GeometryMaker maker(matrix, shows_dots);
  const bool is_whole =
      PDF::WalkPath(path, [&](PDF::PathSegmentType type, const double* points) { maker.Add(type, points); });
  FLX_CHECK(is_whole, "Corrupted path data.");
  const auto geometry = maker.Take();
  geometry->SetFillRule(is_non_zero);
  return geometry;
}

// Takes the corners as they are, without a matrix or a check of their range.
std::shared_ptr<const xps::PathGeometry> MakeGeometry(const PDF::Rect& rect) {
  const auto geometry = std::make_shared<xps::PathGeometry>();
  geometry->SetFillRule(true);
  geometry->Rect(rect.x1, rect.y1, rect.x2 - rect.x1, rect.y2 - rect.y1);
  return geometry;
}

std::optional<PDF::Rect> AsRectangle(PDF::PathView path, const Matrix2D& matrix) {
  if (!KeepsAxes(matrix) || path.types.empty()) return std::nullopt;
  const std::span<const double> p = path.points;
  const bool is_rect =
      path.types[0] == PDF::e_rect && p.size() == 4 &&
      (path.types.size() == 1 || (path.types.size() == 2 && path.types[1] == PDF::e_closepath));
  PDF::Rect rect;
  if (is_rect) {
    rect = PDF::Rect(p[0], p[1], p[0] + p[2], p[1] + p[3]);
  } else {
    // Four lines, of which the last may be left to the end of the path.
    if (p.size() != 8 && !(p.size() == 10 && p[8] == p[0] && p[9] == p[1])) return std::nullopt;
    for (std::size_t i = 0; i < path.types.size(); ++i) {
      const bool is_last = i + 1 == path.types.size();
      const std::uint8_t type = path.types[i];
      if (type != (i == 0 ? PDF::e_moveto : PDF::e_lineto) && !(is_last && type == PDF::e_closepath))
        return std::nullopt;
    }
    // The first side runs along x or along y: 0 0, 4 0, 4 2, 0 2 goes across. Either way the first
    // and third points are opposite corners.
    const bool goes_across = p[1] == p[3] && p[2] == p[4] && p[5] == p[7] && p[6] == p[0];
    const bool goes_up = p[0] == p[2] && p[3] == p[5] && p[4] == p[6] && p[7] == p[1];
    if (!goes_across && !goes_up) return std::nullopt;
    rect = PDF::Rect(p[0], p[1], p[4], p[5]);
  }
  matrix.Map(rect.x1, rect.y1);
  matrix.Map(rect.x2, rect.y2);
  // Negative sizes and flips leave the corners in the wrong order.
  rect.Normalize();
  return rect;
}

}  // namespace flx::pdf2xps
