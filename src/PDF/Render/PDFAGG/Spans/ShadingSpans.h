#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"
#include "PDF/Shading/Shading.h"

namespace flx::PDF {
class FunctionAllowance;
class ShadingColorCache;

// What a shading is painted with.
struct ShadingPaint {
  const Shading& shading;
  // From the shading's space.
  Common::Matrix2D to_device;
  // Prepared for the shading's colour space.
  const PixFmt& pixfmt;
  // For where the shading has no colour: the background, or nothing.
  SpanColor outside;
};

// What axial and radial shadings share: a table with about one colour for each pixel along the gradient.
class GradientSpanGenerator : public ISpanGenerator {
public:
  int GetPriceOfPixel() const override { return Prices::s_shading; }

protected:
  GradientSpanGenerator(const ShadingPaint& paint, ShadingColorCache& colors)
      : m_colors(colors), m_outside(paint.outside), m_before(paint.outside), m_after(paint.outside) {}
  ~GradientSpanGenerator() = default;
  void BeginColors(const ShadingPaint& paint, double device_length);

  ShadingColorCache& m_colors;
  SpanColor m_outside, m_before, m_after;
};

class AxialSpanGenerator final : public GradientSpanGenerator {
public:
  AxialSpanGenerator(const ShadingPaint& paint, ShadingColorCache& colors);
  void generate(std::uint8_t* pixels, int x, int y, int n) override;

private:
  // The index at device point p is Dot(m_slope, p) + m_offset. No number when there is no axis.
  Common::Point m_slope;
  double m_offset;
  // The rows of a horizontal gradient are all alike.
  std::vector<std::uint8_t> m_last_row;
  int m_last_x = 0;
};

// Finds the circle that a point lies on, among those that grow and move from one circle to another.
class RadialGradientFunction {
public:
  RadialGradientFunction() = default;
  // The second centre is relative to the first.
  RadialGradientFunction(double r0, Common::Point centre, double r1, bool extend_start, bool extend_end);
  // 0 for the first circle and 1 for the second, of several the largest. No number when none passes there.
  double Calculate(Common::Point point) const;

private:
  bool IsPainted(double t) const;

  Common::Point m_centre;
  double m_r0 = 0, m_dr = 0;
  // Of the equation a t^2 + 2 b t + c = 0.
  double m_a = 0, m_inverse_a = 0;
  bool m_extend_start = false, m_extend_end = false;
};

class RadialSpanGenerator final : public GradientSpanGenerator {
public:
  RadialSpanGenerator(const ShadingPaint& paint, ShadingColorCache& colors);
  // Two circles without radius paint nothing, not even the background.
  bool IsEmpty() const { return m_is_empty; }
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  int GetPriceOfPixel() const override { return Prices::s_radial_shading; }

private:
  RadialGradientFunction m_function;
  // Relative to the first centre.
  Common::Matrix2D m_to_shading;
  bool m_is_empty;
};

// Functions are slow. Where a shading is large, the function is evaluated on a grid, and for each pixel only
// in those cells whose corners differ. One of thousands of steps has larger cells, and only their corners
// count.
class FunctionSpanGenerator final : public ISpanGenerator {
public:
  // Only pixels in the box may be asked for.
  FunctionSpanGenerator(const ShadingPaint& paint, const IntBox& box, FunctionAllowance& allowance);
  ~FunctionSpanGenerator();
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  int GetPriceOfPixel() const override { return Prices::s_shading; }

private:
  // None outside the domain.
  using Sample = std::optional<SpanColor>;

  Sample Evaluate(int x, int y);
  void EvaluatePixels(std::uint8_t* pixels, int x, int y, int n);
  void ClearOutside(std::uint8_t* pixels, int x, int y, int n) const;
  void MoveToGridRow(int row);
  bool IsCellSmooth(int column) const;
  void Interpolate(std::uint8_t* pixels, int column, int dx, int dy, int n) const;

  const ShadingPaint& m_paint;
  const ColorSpace m_space;
  const IntBox m_box;
  const int m_pix_bytes;
  Common::Matrix2D m_to_domain;
  Rect m_domain;
  ColorPt m_color;

  // A cell has 2^m_cell_bits pixels each way. The grid starts at the corner of the box.
  int m_cell_bits = 0;
  bool m_is_slow = false;
  // Of the function, and in evaluations.
  const std::uint64_t m_steps;
  FunctionAllowance& m_allowance;
  std::uint64_t m_evaluations_left, m_evaluations = 0;
  int m_grid_row = -2;
  std::vector<Sample> m_upper, m_lower;
};

}  // namespace flx::PDF
