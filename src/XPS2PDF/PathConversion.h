#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"

namespace flx::xps {
class Path;
class PathGeometry;
}  // namespace flx::xps

namespace flx::XPSImport {

// A path as elements of content take it.
struct Outline {
  PDF::PathView View() const { return {types, points}; }
  bool IsEmpty() const { return types.empty(); }
  void Clear() {
    types.clear();
    points.clear();
  }
  void Add(PDF::PathSegmentType type, std::initializer_list<double> numbers) {
    types.push_back(type);
    points.insert(points.end(), numbers);
  }
  // Ends a figure. One that is a rectangle becomes a single segment, since sheets of codes have millions.
  void Close();

  std::vector<std::uint8_t> types;
  std::vector<double> points;
};

// The geometry's figures, mapped by its transform.
struct Shape {
  // Reuses the memory.
  void Assign(const xps::PathGeometry& geometry);
  // All points of all figures. False when there is none.
  bool GetBox(PDF::Rect& box) const;
  const Outline& GetStroke() const { return stroke_differs ? stroke : fill; }

  Outline fill;
  // Only where it differs. What isn't stroked is passed over by a move.
  Outline stroke;
  bool stroke_differs = false;
  bool is_non_zero = false;
};

// Whether the lines of a PDF path can't have the caps or the corners of this one. The scale is that to the
// page.
bool NeedsOutlineStroke(const Shape& shape, const xps::Path& path, double scale);

// The path's dashes in its own space, and where in them the line begins. Empty for a solid line.
std::vector<double> GetDashes(const xps::Path& path, double scale, double& phase);

// The area that the path's pen covers, for the non-zero rule. Only the matrix's scale to the page matters.
// False when there are too many dashes; the others are taken off the room for them.
bool MakeStrokeOutline(const Shape& shape, const xps::Path& path, const Common::Matrix2D& to_page,
                       const PDF::Rect& visible, double& dash_room, Outline& outline);

}  // namespace flx::XPSImport
