#pragma once
#include <algorithm>
#include <cstdint>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Font/Font.h"

namespace flx::PDF {

// In thousandths of the font size, with cubic curves. Empty when there is no such glyph.
inline std::vector<double> GetPoints(const Font& font, std::uint32_t code) {
  const double scale = 1000.0 / font.GetUnitsPerEm();
  const Common::Matrix2D matrix(scale, 0, 0, scale, 0, 0);
  GlyphOutline outline;
  return font.GetGlyphPath(code, outline, true, &matrix) ? outline.points : std::vector<double>();
}

// The left, bottom, right and top of those points, with y pointing up.
inline std::vector<double> GetBox(const Font& font, std::uint32_t code) {
  const std::vector<double> points = GetPoints(font, code);
  if (points.empty()) return {};
  std::vector<double> box = {points[0], -points[1], points[0], -points[1]};
  for (std::size_t i = 0; i < points.size(); i += 2) {
    box = {std::min(box[0], points[i]), std::min(box[1], -points[i + 1]), std::max(box[2], points[i]),
           std::max(box[3], -points[i + 1])};
  }
  return box;
}

}  // namespace flx::PDF
