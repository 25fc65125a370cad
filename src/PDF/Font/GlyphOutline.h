#pragma once
#include <cstdint>
#include <vector>

#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF {

// The shape of a glyph as path data, in the units of `Font::GetUnitsPerEm` and with y pointing down. Use one
// for glyph after glyph: it keeps its memory.
struct GlyphOutline {
  // The segment types of paths. Every contour is closed, and a blank glyph is a lone `e_closepath`.
  std::vector<std::uint8_t> operators;
  // x and y in turn.
  std::vector<double> points;

  void Clear() {
    operators.clear();
    points.clear();
  }
  void Transform(const Common::Matrix2D& matrix) {
    for (std::size_t i = 0; i + 1 < points.size(); i += 2) matrix.Map(points[i], points[i + 1]);
  }
};

}  // namespace flx::PDF
