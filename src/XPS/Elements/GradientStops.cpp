#include "XPS/Elements/GradientStops.h"

#include <algorithm>

#include "Common/Numbers.h"
#include "XPS/Elements/Brush.h"

namespace flx::xps {
namespace {

// Less than a pixel of any gradient.
constexpr double s_place = 1e-4;

// The gradient's colour between two stops. It is an sRGB colour, whatever theirs are.
Color Interpolate(const GradientStop& first, const GradientStop& second, double offset, Package* package) {
  const Color from = first.color.ConvertToRGB(package);
  const Color to = second.color.ConvertToRGB(package);
  const double share = (offset - first.offset) / (second.offset - first.offset);
  const auto mix = [=](double a, double b) { return a + share * (b - a); };
  return Color::ColorFromRGB(mix(from.m_alpha, to.m_alpha), mix(from.m_components[0], to.m_components[0]),
                             mix(from.m_components[1], to.m_components[1]),
                             mix(from.m_components[2], to.m_components[2]));
}

}  // namespace

std::vector<GradientStop> NormalizeGradientStops(std::vector<GradientStop> stops, Package* package) {
  std::stable_sort(stops.begin(), stops.end(),
                   [](const auto& a, const auto& b) { return a.offset < b.offset; });
  // What the gradient shows at an offset that lies before this stop and after the one before it.
  const auto get_color = [&](auto stop, double offset) {
    return stop == stops.begin() ? stop->color : Interpolate(*(stop - 1), *stop, offset, package);
  };

  std::vector<GradientStop> result;
  auto stop = std::find_if(stops.begin(), stops.end(), [](const auto& each) { return each.offset >= 0; });
  if (stop == stops.end()) {
    if (!stops.empty()) result = {{stops.back().color, 0}, {stops.back().color, 1}};
    return result;
  }
  if (stop->offset > 0) result.push_back({get_color(stop, 0), 0});
  const std::size_t own_start = result.size();
  for (; stop != stops.end() && !Common::DefinitelyLessThan(1, stop->offset); ++stop) {
    const std::size_t count = result.size();
    const auto is_here = [&](std::size_t index) { return stop->offset - result[index].offset < s_place; };
    // Of several stops in one place only the first and the last can be seen.
    if (count >= own_start + 2 && is_here(count - 1) && is_here(count - 2)) result.pop_back();
    result.push_back(*stop);
  }
  if (!Common::AlmostEqual(result.back().offset, 1))
    result.push_back({stop == stops.end() ? stops.back().color : get_color(stop, 1), 1});
  return result;
}

}  // namespace flx::xps
