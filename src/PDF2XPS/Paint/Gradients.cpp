#include "PDF2XPS/Paint/Gradients.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <queue>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Numbers.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Shading/Shading.h"
#include "XPS/Elements/Brush.h"

namespace flx::pdf2xps {
namespace {

// A brush mixes colours evenly between its stops. So many samples of a shading show where it doesn't.
constexpr int s_last_sample = 1024;
constexpr std::size_t s_most_stops = 98;
// Sum over the components, from 0 to 1 each.
constexpr double s_color_tolerance = 3.0 / 255;

using Sample = std::array<double, 3>;

Sample ToSample(const PDF::ColorSpace& space, const PDF::ColorPt& color) {
  PDF::ColorPt rgb;
  space.Convert2RGB(color, rgb);
  return {Common::Clip(rgb[0], 0, 1), Common::Clip(rgb[1], 0, 1), Common::Clip(rgb[2], 0, 1)};
}

std::vector<Sample> SampleShading(const PDF::Shading& shading) {
  const PDF::ColorSpace space = shading.GetColorSpace();
  const double start = shading.GetParamStart(), end = shading.GetParamEnd();
  std::vector<Sample> samples;
  samples.reserve(s_last_sample + 1);
  PDF::ColorPt color;
  for (int i = 0; i <= s_last_sample; ++i) {
    shading.GetColor(start + (end - start) * i / s_last_sample, color);
    samples.push_back(ToSample(space, color));
  }
  return samples;
}

// Between two samples, the one that is the furthest from the line between them.
struct Interval {
  int first, last, worst = 0;
  double error = 0;

  Interval(const std::vector<Sample>& samples, int from, int to) : first(from), last(to) {
    for (int i = first + 1; i < last; ++i) {
      const double share = double(i - first) / (last - first);
      double difference = 0;
      for (int c = 0; c < 3; ++c)
        difference += std::fabs(samples[i][c] - std::lerp(samples[first][c], samples[last][c], share));
      if (difference > error) {
        error = difference;
        worst = i;
      }
    }
  }
  bool operator<(const Interval& other) const { return error < other.error; }
};

std::vector<int> ChooseStops(const std::vector<Sample>& samples) {
  std::vector<int> stops = {0, s_last_sample};
  std::priority_queue<Interval> intervals;
  intervals.emplace(samples, 0, s_last_sample);
  while (!intervals.empty() && intervals.top().error > s_color_tolerance && stops.size() < s_most_stops) {
    const Interval worst = intervals.top();
    intervals.pop();
    stops.push_back(worst.worst);
    intervals.emplace(samples, worst.first, worst.worst);
    intervals.emplace(samples, worst.worst, worst.last);
  }
  std::sort(stops.begin(), stops.end());
  return stops;
}

xps::GradientStop MakeStop(const Sample& color, double alpha, double offset) {
  return {xps::Color::ColorFromRGB(alpha, color[0], color[1], color[2]), offset};
}

// How a gradient is painted, beside its colours.
struct Paint {
  double opacity = 1;
  bool is_pattern = false;
};

// The gradient takes the offsets from `first` to 1, and runs backwards when it is reversed. Nothing lies
// before the first offset of one that starts in a point.
struct Course {
  double first = 0;
  bool is_reversed = false, starts_in_point = false;
};

std::vector<xps::GradientStop> MakeStops(const PDF::Shading& shading, const Paint& paint,
                                         const Course& course) {
  const std::vector<Sample> samples = SampleShading(shading);
  std::vector<xps::GradientStop> stops;
  for (const int i : ChooseStops(samples)) {
    const double share = double(i) / s_last_sample;
    stops.push_back(MakeStop(samples[i], paint.opacity,
                             std::lerp(course.first, 1, course.is_reversed ? 1 - share : share)));
  }
  if (course.is_reversed) std::reverse(stops.begin(), stops.end());

  const bool has_background = paint.is_pattern && shading.HasBackground();
  const Sample background =
      has_background ? ToSample(shading.GetColorSpace(), shading.GetBackground()) : Sample();
  // Beyond an end that isn't extended. Transparent stops keep the colour beside them: viewers mix both.
  const auto make_pad = [&](const Sample& end, double offset) {
    return has_background ? MakeStop(background, paint.opacity, offset) : MakeStop(end, 0, offset);
  };
  // Of two stops in one place, viewers may go on with either. Markup tells offsets apart from 1e-5 on.
  const double gap = std::min(1e-4, (1 - course.first) / (2 * s_last_sample));
  const bool extends_start = course.is_reversed ? shading.IsExtendEnd() : shading.IsExtendStart();
  const bool extends_end = course.is_reversed ? shading.IsExtendStart() : shading.IsExtendEnd();
  if (!extends_start && !course.starts_in_point) {
    stops.front().offset += gap;
    stops.insert(stops.begin(),
                 make_pad(course.is_reversed ? samples.back() : samples.front(), course.first));
  }
  if (!extends_end) {
    stops.back().offset -= gap;
    stops.push_back(make_pad(course.is_reversed ? samples.front() : samples.back(), 1));
  }
  return stops;
}

struct Circle {
  double x, y, radius;
};

// A radial brush grows from a point to a circle around it. So one circle has to lie in the other, or the cone
// must have its tip where nothing is painted beyond.
std::shared_ptr<xps::GradientBrush> MakeRadialBrush(const PDF::Shading& shading, const Paint& paint) {
  Circle small = {}, large = {};
  shading.GetCoords(small.x, small.y, small.radius, large.x, large.y, large.radius);
  const bool is_reversed = small.radius > large.radius;
  if (is_reversed) std::swap(small, large);
  const double distance = std::hypot(large.x - small.x, large.y - small.y);
  if (!(small.radius >= 0 && large.radius > distance + small.radius)) return nullptr;

  auto brush = std::make_shared<xps::RadialGradientBrush>();
  // The tip of the cone through both circles.
  const double share = small.radius / (large.radius - small.radius);
  const xps::Point tip = {small.x + (small.x - large.x) * share, small.y + (small.y - large.y) * share};
  const double first = small.radius / large.radius;
  brush->SetGradientOrigin(tip);
  brush->SetGradientEnd({large.x, large.y});
  brush->SetRadialXRadius(large.radius);
  brush->SetRadialYRadius(large.radius);
  brush->SetGradientStops(MakeStops(shading, paint, {first, is_reversed, first == 0}));
  return brush;
}

std::shared_ptr<xps::GradientBrush> MakeLinearBrush(const PDF::Shading& shading, const Paint& paint) {
  xps::Point start, end;
  shading.GetCoords(start.x, start.y, end.x, end.y);
  if (start == end) return nullptr;
  auto brush = std::make_shared<xps::LinearGradientBrush>();
  brush->SetGradientOrigin(start);
  brush->SetGradientEnd(end);
  brush->SetGradientStops(MakeStops(shading, paint, {}));
  return brush;
}

// Some viewers forget a brush's transform, and most brushes do without. False when circles would lose their
// shape, and lines their right angles.
bool MapPoints(xps::GradientBrush& brush, const Common::Matrix2D& matrix) {
  const double scale = std::hypot(matrix.m_a, matrix.m_b), tolerance = 1e-5 * scale;
  const auto are_equal = [=](double a, double b) { return std::fabs(a - b) <= tolerance; };
  const bool keeps_shapes = (are_equal(matrix.m_a, matrix.m_d) && are_equal(matrix.m_b, -matrix.m_c)) ||
                            (are_equal(matrix.m_a, -matrix.m_d) && are_equal(matrix.m_b, matrix.m_c));
  // Where the element is enlarged much, the decimals of its space don't suffice.
  if (!keeps_shapes || scale < 0.01) return false;
  const auto map = [&](xps::Point point) {
    matrix.Map(point.x, point.y);
    return point;
  };
  brush.SetGradientOrigin(map(brush.GetGradientOrigin()));
  brush.SetGradientEnd(map(brush.GetGradientEnd()));
  if (brush.GetBrushType() != xps::Brush::e_radial_gradient) return true;
  auto& radial = static_cast<xps::RadialGradientBrush&>(brush);
  radial.SetRadialXRadius(radial.GetRadialXRadius() * scale);
  radial.SetRadialYRadius(radial.GetRadialYRadius() * scale);
  return true;
}

}  // namespace

std::shared_ptr<xps::GradientBrush> MakeGradientBrush(const PDF::Shading& shading,
                                                      const Common::Matrix2D& to_element, double opacity,
                                                      bool is_pattern) {
  const Paint paint = {opacity, is_pattern};
  std::shared_ptr<xps::GradientBrush> brush;
  if (shading.GetType() == PDF::Shading::e_axial_shading) brush = MakeLinearBrush(shading, paint);
  if (shading.GetType() == PDF::Shading::e_radial_shading) brush = MakeRadialBrush(shading, paint);
  if (brush && !MapPoints(*brush, to_element)) brush->SetTransform(xps::Matrix2D(to_element));
  return brush;
}

}  // namespace flx::pdf2xps
