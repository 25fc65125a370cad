#include "PDF/Render/PDFAGG/Slices/SlicePlan.h"

#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Base/Rect.h"
#include "PDF/Image/Draw/CachedImage.h"

namespace flx::PDF::parallel_pipeline {
namespace {

constexpr int s_max_halvings = 30;
// A slice stays in the processor's cache until it is drawn.
constexpr std::int64_t s_slice_bytes = 192 << 10;
// Every slice of a turned image costs a pass over the device's rows.
constexpr int s_min_upright_rows = 8, s_min_turned_rows = 64;
// Scales that are a power of two but for rounding errors count as that.
constexpr double s_tolerance = 1 + 1e-6;

int HalvingsToFit(double samples, double limit) {
  return static_cast<int>(
      Common::Clip(std::ceil(std::log2(samples / (limit * s_tolerance))), 0, s_max_halvings));
}

// The samples of the whole image that the span of the reduced one reads.
std::pair<int, int> FindSourceRange(double low, double high, int halvings, double alignment, int size) {
  const double scale = std::ldexp(1, halvings);
  const double first = Common::Clip((low - SlicePlan::s_margin) * scale, 0, size - 1);
  const double end = Common::Clip((high + SlicePlan::s_margin) * scale, first + 1, size);
  alignment = std::max(alignment, 2 * scale);
  return {static_cast<int>(std::floor(first / alignment) * alignment),
          static_cast<int>(std::min<double>(std::ceil(end / alignment) * alignment, size))};
}

}  // namespace

IntBox Reduction::Apply(const IntBox& box) const {
  return {box.x1 >> x, box.y1 >> y, ((box.x2 - 1) >> x) + 1, ((box.y2 - 1) >> y) + 1};
}

SlicePlan::SlicePlan(const CachedImage& image, const Common::Matrix2D& matrix, const IntBox& visible_pixels,
                     const SamplingOptions& options)
    : visible(visible_pixels) {
  const Common::Matrix2D unit_to_samples(image.m_width, 0, 0, -1.0 * image.m_height, 0, image.m_height);
  to_samples = unit_to_samples * matrix.Inverse();
  ChooseFilter(image, matrix, options);
  to_samples =
      Common::Matrix2D(std::ldexp(1, -reduction.x), 0, 0, std::ldexp(1, -reduction.y), 0, 0) * to_samples;
  FindSource(image);

  const std::int64_t row_size = std::int64_t{reduction.Apply(source).Width()} * image.m_channels;
  const int min_rows = matrix.m_b == 0 ? s_min_upright_rows : s_min_turned_rows;
  rows_per_slice = static_cast<int>(std::max<std::int64_t>(s_slice_bytes / row_size, min_rows));
}

void SlicePlan::ChooseFilter(const CachedImage& image, const Common::Matrix2D& matrix,
                             const SamplingOptions& options) {
  // How many samples one pixel covers along the image's rows and columns.
  const double across = Common::Length({to_samples.m_a, to_samples.m_c});
  const double down = Common::Length({to_samples.m_b, to_samples.m_d});
  const double least = std::min(across, down);
  const int last_level = std::min(static_cast<int>(image.ChooseMipLevels(matrix).second), s_max_halvings);
  const int level = static_cast<int>(Common::Clip(std::log2(least * s_tolerance), 0, last_level));
  reduction = {std::max(level, HalvingsToFit(across, s_max_footprint)),
               std::max(level, HalvingsToFit(down, s_max_footprint))};

  const bool shows_samples = least < 0.5 && !(image.HasFlag(CachedImage::e_interpolate) && options.smoothing);
  // Interpolation would skip samples where a pixel covers more than two.
  const bool averages = options.high_quality || std::ldexp(std::max(across, down), -level) > 2 * s_tolerance;
  const auto get_footprint = [&](double samples, int halvings) {
    if (shows_samples && samples <= 1) return 0.0;
    return averages ? Common::Clip(std::ldexp(samples, -halvings), 1, s_max_footprint) : 1.0;
  };
  footprint_x = get_footprint(across, reduction.x);
  footprint_y = get_footprint(down, reduction.y);
  if (averages || !options.smoothing || level == last_level) return;
  weight = Common::Round(256 * Common::Clip(std::ldexp(2 / least, level) - 1, 0, 1));
}

void SlicePlan::FindSource(const CachedImage& image) {
  const Rect area = Rect(visible.x1, visible.y1, visible.x2, visible.y2).Transform(to_samples);
  std::tie(source.x1, source.x2) =
      FindSourceRange(area.x1, area.x2, reduction.x, 8, static_cast<int>(image.m_width));
  std::tie(source.y1, source.y2) =
      FindSourceRange(area.y1, area.y2, reduction.y, 1, static_cast<int>(image.m_height));
}

}  // namespace flx::PDF::parallel_pipeline
