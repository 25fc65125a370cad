#pragma once
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "Common/Geometry/PointMath.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF::EMF {

// A path in the form's space, made from points of another one.
class FormPath {
public:
  explicit FormPath(const Common::Matrix2D& to_form = {}) : m_to_form(to_form) {}
  void SetTransform(const Common::Matrix2D& to_form) { m_to_form = to_form; }

  void MoveTo(Common::Point point) { Add(e_moveto, {point}); }
  void LineTo(Common::Point point) { Add(e_lineto, {point}); }
  void CurveTo(Common::Point one, Common::Point other, Common::Point end) {
    Add(e_cubicto, {one, other, end});
  }
  void Close() { m_types.push_back(e_closepath); }
  // Goes on from the point: with a new subpath, unless the last one ended there.
  void ContinueFrom(Common::Point point);

  void AddPolygon(std::span<const Common::Point> points);
  void AddRect(const Rect& rect);
  // An arc of the ellipse in the box, by the angles in radians of a circle in its place. Starts with a move
  // or a line.
  void AddArc(Common::Point center, Common::Point radii, double start, double sweep, PathSegmentType first);
  void AddEllipse(const Rect& box);
  // The corners are quarters of an ellipse of this size.
  void AddRoundRect(const Rect& box, Common::Point corner_size);
  void Append(const FormPath& path);
  // The points are the other path's own, mapped by the matrix.
  void Append(PathView path, const Common::Matrix2D& to_form);

  PathView View() const { return {m_types, m_points}; }
  bool IsEmpty() const { return m_types.empty(); }
  std::size_t CountSegments() const { return m_types.size(); }
  void Clear() {
    m_types.clear();
    m_points.clear();
  }
  // False for a point that no page could hold, or that isn't a number.
  bool IsSound() const;

private:
  void Add(PathSegmentType type, std::initializer_list<Common::Point> points) {
    m_types.push_back(type);
    for (const Common::Point point : points) {
      const Common::Point mapped = m_to_form * point;
      m_points.push_back(mapped.x);
      m_points.push_back(mapped.y);
    }
  }

  Common::Matrix2D m_to_form;
  std::vector<std::uint8_t> m_types;
  std::vector<double> m_points;
};

}  // namespace flx::PDF::EMF
