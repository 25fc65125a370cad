#include "LumoraWinRT/View/ZoomLimits.h"

#include <algorithm>

namespace folivex::Internal {

void ZoomLimits::Set(int mode, double minimum, double maximum, double /*scale*/) {
  m_mode = mode;
  m_minimum = minimum;
  m_maximum = maximum;
}

double ZoomLimits::Clamp(double zoom, double /*reference_zoom*/) const {
  return std::clamp(zoom, m_minimum, std::max(m_minimum, m_maximum));
}

void ZoomLimits::Apply(Xaml::ScrollViewer& viewer, double zoom, double /*reference_zoom*/) const {
  constexpr double lowest_factor = 0.1;
  viewer.SetMaxZoomFactor(std::max(lowest_factor, m_maximum / zoom));
  viewer.SetMinZoomFactor(std::max(lowest_factor, m_minimum / zoom));
}

}  // namespace folivex::Internal
