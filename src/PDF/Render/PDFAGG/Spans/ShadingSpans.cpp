/*
 * Colours spans of axial, radial and function-based shadings. Both gradients map a pixel to a
 * position between start and end, and look its colour up in a cache with about one step per device
 * pixel; the ends and the outside have fixed colours. Function-based shadings evaluate a grid of
 * samples and blend within cells where these are close, going pixel by pixel elsewhere. How coarse
 * the grid is depends on the size of the shading, the cost of its function and a shared allowance,
 * which is charged when the generator is destroyed.
 */
#include "PDF/Render/PDFAGG/Spans/ShadingSpans.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Spans/FunctionAllowance.h"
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
  // A constant size lets the compiler turn the copy into a single move.
  if (pix_bytes == 4) {
    for (int k = 0; k < n; ++k, pixels += 4) std::memcpy(pixels, color_at(k), 4);
  } else {
    for (int k = 0; k < n; ++k, pixels += pix_bytes) std::memcpy(pixels, color_at(k), pix_bytes);
  }
}

}  // namespace

void GradientSpanGenerator::BeginColors(const ShadingPaint& paint, double device_length) {
  // A gradient of 10 pixels still gets 50 steps.
  constexpr double fewest = 50, most = 2097151;
  m_colors.Begin(paint.shading, static_cast<int>(Common::Clip(device_length, fewest, most)), paint.pixfmt);
  // The end colours are copied because a pointer from the cache is valid only until the next call.
  // Begin() must have run before.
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
  // The dot product of this vector with a point's offset from the start is 0 at the start and
  // last_index at the end. An axis without length yields no number here, which makes each pixel
  // take the outside colour.
  const Point to_index = axis * (colors.last_index() / Dot(axis, axis));
  // Folding the inverse matrix in leaves one linear function of device x and y. For an axis of 100
  // pixels to the right, unrotated, the slope is (1, 0): one step per pixel.
  m_slope = {Dot(to_index, {to_shading.m_a, to_shading.m_b}),
             Dot(to_index, {to_shading.m_c, to_shading.m_d})};
  m_offset = Dot(to_index, to_shading * Point() - start);
}

void AxialSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  const int pix_bytes = m_colors.pix_bytes();
  const std::size_t size = static_cast<std::size_t>(n) * pix_bytes;
  // The stored row exists only when the index doesn't depend on y. Any row from the same x then
  // has the same colours, and a shorter span is a prefix of it.
  if (x == m_last_x && size <= m_last_row.size()) {
    std::copy_n(m_last_row.data(), size, pixels);
    return;
  }
  const double first = Dot(m_slope, {x + 0.5, y + 0.5}) + m_offset, step = m_slope.x;
  const double end = m_colors.last_index() + 1;
  const auto color_at = [&](int k) -> const std::uint8_t* {
    const double index = first + k * step;
    // Truncation sends -0.5 to colour 0, and values just below last_index + 1 to the last colour.
    // An index that is no number fails every comparison and gets the outside colour.
    if (index > -1 && index < end) return m_colors.GetColor(static_cast<int>(index));
    return index < 0 ? m_before.bytes : index > 0 ? m_after.bytes : m_outside.bytes;
  };
  // The index is constant along the row, so one lookup serves the span. The bytes are copied out
  // of the cache before they are repeated.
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
  // An extension ends where the circle has shrunk to nothing. With radii 10 and 5, t = 2 has
  // radius 0 and is still painted, while t = 3 would have radius -5.
  return (t < 0 ? m_extend_start : m_extend_end) && m_r0 + t * m_dr >= 0;
}

double RadialGradientFunction::Calculate(Point point) const {
  // The point lies on the circle with centre t * m_centre and radius m_r0 + t * m_dr when m_a * t
  // * t + 2 * b * t + c = 0. Points are relative to the centre of the first circle.
  const double b = Dot(point, m_centre) + m_r0 * m_dr, c = m_r0 * m_r0 - Dot(point, point);
  if (m_a != 0) [[likely]] {
    const double discriminant = b * b - m_a * c;
    // Also catches points that are no number, as they come from a matrix without an inverse.
    if (!(discriminant >= 0)) return NAN;
    const double middle = -b * m_inverse_a, spread = std::sqrt(discriminant) * std::fabs(m_inverse_a);
    // The spread isn't negative, whatever the sign of m_a, so the larger t is tried first: where
    // circles overlap, the later one lies on top.
    return IsPainted(middle + spread) ? middle + spread : IsPainted(middle - spread) ? middle - spread : NAN;
  }
  // Twice the same circle: inside it lies before the start, and outside behind the end.
  if (m_dr == 0) return c >= 0 ? -1 : c < 0 ? 2 : NAN;
  // Without a quadratic term the equation is 2 * b * t + c = 0, which needs b to have a single
  // solution.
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
  // The change of radius at the matrix's largest stretch, plus the distance of the centres, bounds
  // how many pixels the gradient runs over.
  BeginColors(paint, std::fabs(r1 - r0) * Common::LargestStretch(paint.to_device) + distance);
  m_function = {r0, end - start, r1, paint.shading.IsExtendStart(), paint.shading.IsExtendEnd()};
  // Moves the origin to the first centre, as RadialGradientFunction expects.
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

FunctionSpanGenerator::FunctionSpanGenerator(const ShadingPaint& paint, const IntBox& box,
                                             FunctionAllowance& allowance)
    : m_paint(paint),
      m_space(paint.shading.GetColorSpace()),
      m_box(box),
      m_pix_bytes(paint.pixfmt.GetSourcePixBytes()),
      m_steps(paint.shading.Impl().CountColorSteps()),
      m_allowance(allowance),
      m_evaluations_left(allowance.GetShare() / std::max<std::uint64_t>(m_steps, 1)) {
  const Matrix2D to_device = paint.to_device * paint.shading.GetMatrix();
  m_to_domain = Invert(to_device);
  paint.shading.GetDomain(m_domain.x1, m_domain.x2, m_domain.y1, m_domain.y2);
  m_domain.Normalize();

  // What is smaller than a cell may be missed.
  constexpr int fewest_cells = 128, most_cell_bits = 3;
  // The shorter side decides. From 256 pixels on cells are 2 wide, from 512 on 4 and from 1024 on
  // 8; below 256 there is no grid.
  const double extent = std::min(Length(MapVector(to_device, {m_domain.x2 - m_domain.x1, 0})),
                                 Length(MapVector(to_device, {0, m_domain.y2 - m_domain.y1})));
  while (m_cell_bits < most_cell_bits && extent >= fewest_cells << (m_cell_bits + 1)) ++m_cell_bits;

  // Real functions have some dozens of steps.
  constexpr std::size_t most_steps = 1000, most_steps_per_pixel = 16;
  constexpr int largest_cell_bits = 10;
  m_is_slow = m_steps > most_steps;
  // Shifting by twice the bits divides by the pixels in a cell. A function of 5000 steps costs 19
  // per pixel with cells of 16 and 4 with cells of 32, so it gets 32.
  while (m_is_slow && m_cell_bits < largest_cell_bits && m_steps >> 2 * m_cell_bits > most_steps_per_pixel)
    ++m_cell_bits;
  const std::uint64_t pixel_count = std::uint64_t{1} * box.Width() * box.Height();
  // For a million pixels and 10000 evaluations, cells of 8 would need 15625 and cells of 16 need
  // 3906, so 16 is chosen. Being slow then rules out evaluation pixel by pixel.
  for (; m_cell_bits < largest_cell_bits && pixel_count >> 2 * m_cell_bits > m_evaluations_left;
       ++m_cell_bits)
    m_is_slow = true;
}

FunctionSpanGenerator::~FunctionSpanGenerator() { m_allowance.Spend(m_evaluations * m_steps); }

void FunctionSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  if (m_cell_bits == 0) return EvaluatePixels(pixels, x, y, n);
  const int cell_size = 1 << m_cell_bits;
  MoveToGridRow((y - m_box.y1) >> m_cell_bits);
  for (const int end = x + n; x < end;) {
    const int column = (x - m_box.x1) >> m_cell_bits, dx = (x - m_box.x1) & (cell_size - 1);
    // A run ends at the cell's border, so one decision holds for the whole run.
    const int count = std::min(cell_size - dx, end - x);
    if (IsCellSmooth(column)) {
      Interpolate(pixels, column, dx, (y - m_box.y1) & (cell_size - 1), count);
      // Slow functions are sampled at positions clamped to the domain, so blending also colours
      // pixels beyond it. These are put back to the outside colour.
      if (m_is_slow) ClearOutside(pixels, x, y, count);
    } else {
      EvaluatePixels(pixels, x, y, count);
    }
    x += count;
    pixels += std::ptrdiff_t{count} * m_pix_bytes;
  }
}

FunctionSpanGenerator::Sample FunctionSpanGenerator::Evaluate(int x, int y) {
  auto [u, v] = m_to_domain * Point{x + 0.5, y + 0.5};
  if (m_is_slow) {
    // So that no cell is left to be evaluated pixel by pixel.
    u = std::clamp(u, m_domain.x1, m_domain.x2);
    v = std::clamp(v, m_domain.y1, m_domain.y2);
  }
  if (!m_domain.Contains(u, v)) return std::nullopt;
  ++m_evaluations;
  m_paint.shading.GetColor(u, v, m_color);
  return m_paint.pixfmt.ToDeviceColor(m_space, m_color, 1);
}

void FunctionSpanGenerator::EvaluatePixels(std::uint8_t* pixels, int x, int y, int n) {
  // Declared out here because the lambda returns a pointer into it, which has to last until the
  // bytes are copied.
  Sample sample;
  WritePixels(pixels, n, m_pix_bytes, [&](int k) {
    sample = Evaluate(x + k, y);
    return sample ? sample->bytes : m_paint.outside.bytes;
  });
}

void FunctionSpanGenerator::ClearOutside(std::uint8_t* pixels, int x, int y, int n) const {
  for (int k = 0; k < n; ++k) {
    const Point point = m_to_domain * Point{x + k + 0.5, y + 0.5};
    if (!m_domain.Contains(point.x, point.y))
      std::copy_n(m_paint.outside.bytes, m_pix_bytes, pixels + std::ptrdiff_t{k} * m_pix_bytes);
  }
}

void FunctionSpanGenerator::MoveToGridRow(int row) {
  if (row == m_grid_row) return;
  const auto step_to = [this](int lower_row) {
    m_upper.swap(m_lower);
    // One corner more than there are cells: a width of 100 with cells of 8 has 13 cells and 14
    // corners, which is (100 >> 3) + 2.
    m_lower.resize((m_box.Width() >> m_cell_bits) + 2);
    for (int column = 0; column < std::ssize(m_lower); ++column)
      m_lower[column] = Evaluate(m_box.x1 + (column << m_cell_bits), m_box.y1 + (lower_row << m_cell_bits));
  };
  // Going down by one row reuses the lower samples as the upper ones; any other move evaluates
  // both rows.
  if (row != m_grid_row + 1) step_to(row);
  step_to(row + 1);
  m_grid_row = row;
}

bool FunctionSpanGenerator::IsCellSmooth(int column) const {
  constexpr int largest_difference = 6;
  const Sample &a = m_upper[column], &b = m_upper[column + 1], &c = m_lower[column], &d = m_lower[column + 1];
  // An empty corner lies outside the domain, so its edge may run through the cell and needs exact
  // pixels.
  if (!a || !b || !c || !d) return false;
  // Past the budget, cells are blended however much their corners differ.
  if (m_is_slow || m_evaluations > m_evaluations_left) return true;
  for (int i = 0; i < m_pix_bytes; ++i) {
    const auto [least, most] = std::minmax({a->bytes[i], b->bytes[i], c->bytes[i], d->bytes[i]});
    if (most - least > largest_difference) return false;
  }
  return true;
}

// The first pixel lies at (dx, dy) in its cell.
void FunctionSpanGenerator::Interpolate(std::uint8_t* pixels, int column, int dx, int dy, int n) const {
  // The weights of the four corners add up to size * size, which the shift divides out. Even with
  // the largest cells, 255 << 20 plus the half for rounding fits an int.
  const int size = 1 << m_cell_bits, shift = 2 * m_cell_bits, pix_bytes = m_pix_bytes;
  for (int i = 0; i < pix_bytes; ++i) {
    const auto down = [&](int at) {
      return m_upper[at]->bytes[i] * (size - dy) + m_lower[at]->bytes[i] * dy;
    };
    // Both columns are blended downwards first, so that moving one pixel to the right is a single
    // addition without error.
    const int left = down(column), step = down(column + 1) - left;
    int value = left * size + step * dx + size * size / 2;
    for (int k = 0; k < n; ++k, value += step)
      pixels[k * pix_bytes + i] = static_cast<std::uint8_t>(value >> shift);
  }
}

}  // namespace flx::PDF
