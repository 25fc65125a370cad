#include "PDF/Render/PDFAGG/Spans/ShadingSpans.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Common/Numbers.h"
#include "Common/PointMath.h"
#include "PDF/Render/PDFAGG/Spans/ShadingColorCache.h"
#include "PDF/Shading/ShadingImpl.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

// Without an inverse, it maps each point to no number, which lies outside every shading.
Matrix2D Invert(const Matrix2D& matrix) {
  const double determinant = matrix.m_a * matrix.m_d - matrix.m_b * matrix.m_c;
  return std::isnormal(determinant) ? matrix.Inverse() : Matrix2D(NAN, NAN, NAN, NAN, NAN, NAN);
}

Point MapVector(const Matrix2D& m, Point vector) {
  return {m.m_a * vector.x + m.m_c * vector.y, m.m_b * vector.x + m.m_d * vector.y};
}

// Pixel k gets the bytes that `color_at(k)` points to.
template <class ColorAt>
void WritePixels(std::uint8_t* pixels, int n, int pix_bytes, ColorAt color_at) {
  if (pix_bytes == 4) {
    for (int k = 0; k < n; ++k, pixels += 4) std::memcpy(pixels, color_at(k), 4);
  } else {
    for (int k = 0; k < n; ++k, pixels += pix_bytes) std::memcpy(pixels, color_at(k), pix_bytes);
  }
}

}  // namespace

void GradientSpanGenerator::BeginColors(const ShadingPaint& paint, double device_length) {
  constexpr double fewest = 50, most = 2097151;
  m_colors.Begin(paint.shading, static_cast<int>(Common::Clip(device_length, fewest, most)), paint.pixfmt);
  if (paint.shading.IsExtendStart()) std::copy_n(m_colors.GetColor(0), m_colors.pix_bytes(), m_before.bytes);
  if (paint.shading.IsExtendEnd())
    std::copy_n(m_colors.GetColor(m_colors.last_index()), m_colors.pix_bytes(), m_after.bytes);
}

AxialSpanGenerator::AxialSpanGenerator(const ShadingPaint& paint, ShadingColorCache& colors)
    : GradientSpanGenerator(paint, colors) {
  Point start, end;
  paint.shading.GetCoords(start.x, start.y, end.x, end.y);
  const Point axis = end - start;
  BeginColors(paint, std::ceil(Length(MapVector(paint.to_device, axis))));

  const Matrix2D to_shading = Invert(paint.to_device);
  const Point to_index = axis * (colors.last_index() / Dot(axis, axis));
  m_slope = {Dot(to_index, {to_shading.m_a, to_shading.m_b}),
             Dot(to_index, {to_shading.m_c, to_shading.m_d})};
  m_offset = Dot(to_index, to_shading * Point() - start);
}

void AxialSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  const int pix_bytes = m_colors.pix_bytes();
  const std::size_t size = static_cast<std::size_t>(n) * pix_bytes;
  if (x == m_last_x && size <= m_last_row.size()) {
    std::copy_n(m_last_row.data(), size, pixels);
    return;
  }
  const double first = Dot(m_slope, {x + 0.5, y + 0.5}) + m_offset, step = m_slope.x;
  const double end = m_colors.last_index() + 1;
  const auto color_at = [&](int k) -> const std::uint8_t* {
    const double index = first + k * step;
    if (index > -1 && index < end) return m_colors.GetColor(static_cast<int>(index));
    return index < 0 ? m_before.bytes : index > 0 ? m_after.bytes : m_outside.bytes;
  };
  if (step == 0) {
    SpanColor color;
    std::copy_n(color_at(0), pix_bytes, color.bytes);
    return WritePixels(pixels, n, pix_bytes, [&](int) { return color.bytes; });
  }
  WritePixels(pixels, n, pix_bytes, color_at);
  if (m_slope.y != 0) return;
  m_last_row.assign(pixels, pixels + size);
  m_last_x = x;
}

RadialGradientFunction::RadialGradientFunction(double r0, Point centre, double r1, bool extend_start,
                                               bool extend_end)
    : m_centre(centre), m_r0(r0), m_dr(r1 - r0), m_extend_start(extend_start), m_extend_end(extend_end) {
  m_a = m_dr * m_dr - Dot(centre, centre);
  // Circles that are meant to touch: rounding would add a second solution far away, and spoil the first.
  if (std::fabs(m_a) <= 1e-9 * m_dr * m_dr) m_a = 0;
  m_inverse_a = 1 / m_a;
}

inline bool RadialGradientFunction::IsPainted(double t) const {
  if (t >= 0 && t <= 1) return true;
  return (t < 0 ? m_extend_start : m_extend_end) && m_r0 + t * m_dr >= 0;
}

double RadialGradientFunction::Calculate(Point point) const {
  const double b = Dot(point, m_centre) + m_r0 * m_dr, c = m_r0 * m_r0 - Dot(point, point);
  if (m_a != 0) [[likely]] {
    const double discriminant = b * b - m_a * c;
    if (!(discriminant >= 0)) return NAN;
    const double middle = -b * m_inverse_a, spread = std::sqrt(discriminant) * std::fabs(m_inverse_a);
    return IsPainted(middle + spread) ? middle + spread : IsPainted(middle - spread) ? middle - spread : NAN;
  }
  // Twice the same circle: inside it lies before the start, and outside behind the end.
  if (m_dr == 0) return c >= 0 ? -1 : c < 0 ? 2 : NAN;
  if (b == 0) return c == 0 ? -1 : NAN;
  const double t = -c / (2 * b);
  return IsPainted(t) ? t : NAN;
}

RadialSpanGenerator::RadialSpanGenerator(const ShadingPaint& paint, ShadingColorCache& colors)
    : GradientSpanGenerator(paint, colors) {
  Point start, end;
  double r0, r1;
  paint.shading.GetCoords(start.x, start.y, r0, end.x, end.y, r1);
  m_is_empty = r0 == 0 && r1 == 0;
  const double distance = std::ceil(Length(MapVector(paint.to_device, end - start)));
  BeginColors(paint, std::fabs(r1 - r0) * Common::LargestStretch(paint.to_device) + distance);
  m_function = {r0, end - start, r1, paint.shading.IsExtendStart(), paint.shading.IsExtendEnd()};
  m_to_shading = Matrix2D(1, 0, 0, 1, -start.x, -start.y) * Invert(paint.to_device);
}

[[gnu::flatten]] void RadialSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  const Point first = m_to_shading * Point{1.0 * x, 1.0 * y}, step{m_to_shading.m_a, m_to_shading.m_b};
  // The stores to the pixels could change members, for all that the compiler knows.
  const RadialGradientFunction function = m_function;
  const double last_index = m_colors.last_index();
  WritePixels(pixels, n, m_colors.pix_bytes(), [&](int k) -> const std::uint8_t* {
    const double t = function.Calculate(first + step * k);
    if (t >= 0 && t <= 1) return m_colors.GetColor(static_cast<int>(t * last_index + 0.5));
    return t < 0 ? m_before.bytes : t > 1 ? m_after.bytes : m_outside.bytes;
  });
}

FunctionSpanGenerator::FunctionSpanGenerator(const ShadingPaint& paint)
    : m_paint(paint),
      m_space(paint.shading.GetColorSpace()),
      m_to_domain(Invert(paint.to_device * paint.shading.GetMatrix())) {
  paint.shading.GetDomain(m_domain.x1, m_domain.x2, m_domain.y1, m_domain.y2);
  m_domain.Normalize();
}

void FunctionSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  const Shd::ShadingImpl& shading = m_paint.shading.Impl();
  ColorPt color;
  SpanColor device_color;
  WritePixels(pixels, n, m_paint.pixfmt.GetSourcePixBytes(), [&](int k) -> const std::uint8_t* {
    const auto [u, v] = m_to_domain * Point{x + k + 0.5, y + 0.5};
    const bool is_inside = u >= m_domain.x1 && u <= m_domain.x2 && v >= m_domain.y1 && v <= m_domain.y2;
    if (!is_inside) return m_paint.outside.bytes;
    shading.GetColor(u, v, color);
    device_color = m_paint.pixfmt.ToDeviceColor(m_space, color, 1);
    return device_color.bytes;
  });
}

}  // namespace flx::PDF
