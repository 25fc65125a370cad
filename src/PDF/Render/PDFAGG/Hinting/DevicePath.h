#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"

namespace flx::PDF {

// A path mapped to device space, in a regular form: without rectangle segments, and with one move before each
// subpath. The subpaths of a fill are all closed.
class DevicePath {
public:
  struct Subpath {
    std::size_t first_type, type_count, first_point, point_count;
  };

  void AssignFill(PathView path, const Common::Matrix2D& to_device) { Assign(path, to_device, true); }
  void AssignStroke(PathView path, const Common::Matrix2D& to_device) { Assign(path, to_device, false); }

  PathView View() const { return {m_types, m_coordinates}; }
  const std::vector<Subpath>& subpaths() const { return m_subpaths; }
  std::size_t point_count() const { return m_coordinates.size() / 2; }
  Common::Point GetPoint(std::size_t index) const {
    return {m_coordinates[2 * index], m_coordinates[2 * index + 1]};
  }
  // The axis is 0 for x and 1 for y.
  double& Coordinate(std::size_t index, int axis) { return m_coordinates[2 * index + axis]; }

  // Closed, with four corners and straight sides.
  bool IsQuadrilateral(const Subpath& subpath) const;
  // High for many segments that are short for the size of the path, such as the outlines of text.
  double GetComplexity() const;
  // 1 or -1 when all subpaths with an area turn the same way; else 0.
  int GetCommonTurn() const;

  // Calls visit(type, from, to) with the indices of the ends of each line, curve and closing line.
  template <class Visitor>
  void ForEachSegment(const Subpath& subpath, Visitor&& visit) const {
    std::size_t from = subpath.first_point;
    for (const std::uint8_t type :
         std::span(m_types).subspan(subpath.first_type + 1, subpath.type_count - 1)) {
      const std::size_t to = type == e_closepath ? subpath.first_point : from + PointCountOf(type);
      visit(static_cast<PathSegmentType>(type), from, to);
      from = to;
    }
  }

private:
  static std::size_t PointCountOf(std::uint8_t type) {
    return type == e_cubicto ? 3 : type == e_conicto ? 2 : 1;
  }

  void Assign(PathView path, const Common::Matrix2D& to_device, bool is_fill);
  void AddSegment(PathSegmentType type, const double* numbers);
  void AddPoint(double x, double y);
  void BeginSubpath();
  void EndSubpath(bool closed);

  std::vector<std::uint8_t> m_types;
  std::vector<double> m_coordinates;
  std::vector<Subpath> m_subpaths;

  Common::Matrix2D m_to_device;
  bool m_is_fill = false;
  bool m_is_open = false;  // the last subpath has no counts yet
  Common::Point m_start;   // of that subpath or the next, before the mapping
};

}  // namespace flx::PDF
