#pragma once
#include <cstdint>
#include <span>

namespace flx::PDF {

enum PathSegmentType : std::uint8_t {
  e_moveto = 1,     // x, y
  e_lineto = 2,     // x, y
  e_cubicto = 3,    // two control points and the end
  e_conicto = 4,    // one control point and the end
  e_rect = 5,       // x, y, width, height
  e_closepath = 6,  // nothing
};

// A path that somebody else holds: one byte for each segment, and the numbers that the segments take. The two
// need not agree, so read it with WalkPath.
struct PathView {
  std::span<const std::uint8_t> types;
  std::span<const double> points;
};

}  // namespace flx::PDF
