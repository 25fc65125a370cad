#pragma once
#include <span>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"
#include "PDF/Render/PDFAGG/Coverage/Dasher.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"
#include "PDF/Render/PDFAGG/Coverage/Stroker.h"

namespace flx::PDF {
class Rasterizer;

struct StrokeStyle {
  Pen pen{};
  // In the path's space, whatever the pen's. All zero strokes nothing; a negative one makes the line solid.
  std::span<const double> dashes{};
  double dash_phase = 0;
  double dash_scale = 1;         // multiplies both
  double min_dash_period = 0.1;  // in pixels; a finer pattern is drawn solid
  double dot_share = 0.01;       // of the width: the length that a dash of 0 gets
};

// Adds the shapes of paths to a rasterizer that has been reset. Time and memory stay in proportion to the
// path and to what is visible of it, whatever its numbers. Keeps its memory from path to path.
class Outliner {
public:
  void AddFill(PathView path, const Common::Matrix2D& to_device, Rasterizer& target);
  // For the non-zero rule. Dashes too fine or too many to draw become a lighter solid line.
  void AddStroke(PathView path, const Common::Matrix2D& to_device, const StrokeStyle& style,
                 Rasterizer& target);

private:
  void AddSolid(const Pen& pen, const CurveView& view, Rasterizer& target);
  void AddDashed(const StrokeStyle& style, const CurveView& view, Rasterizer& target);

  Polylines m_lines;
  Dasher m_dasher;
  Stroker m_stroker;
};

}  // namespace flx::PDF
