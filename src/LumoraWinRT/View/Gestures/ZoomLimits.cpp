/*
 * Keeps the range of the zoom and applies it either to a number, in Clamp, or to a scroll viewer,
 * in Apply. Set has to come first with the display's scale, because the outermost bounds depend on
 * it: at a scale of 2 they are 0.02 and 250.
 */
#include "LumoraWinRT/View/Gestures/ZoomLimits.h"

#include <algorithm>

#include <folivex/PDF/View/PDFViewCtrl.h>

namespace folivex::Internal {

using PDF::PDFViewCtrl;

void ZoomLimits::Set(int mode, double minimum, double maximum, double scale) {
  m_mode = mode;
  const double lowest = 0.01 * scale, highest = 500 / scale;
  if (mode == PDFViewCtrl::e_limit_none) {
    m_minimum = 0.1 * scale;
    m_maximum = highest;
  } else {
    // What isn't a number doesn't limit.
    m_minimum = minimum >= lowest ? minimum : lowest;
    m_maximum = std::max(m_minimum, maximum <= highest ? maximum : highest);
  }
}

double ZoomLimits::Clamp(double zoom, double reference_zoom) const {
  const double unit = m_mode == PDFViewCtrl::e_limit_relative ? reference_zoom : 1;
  // The lower one wins where they exclude each other.
  return std::max(std::min(zoom, m_maximum * unit), m_minimum * unit);
}

void ZoomLimits::Apply(Xaml::ScrollViewer& viewer, double zoom, double reference_zoom) const {
  // The automatic ones are factors.
  const bool is_automatic = m_mode == PDFViewCtrl::e_limit_none;
  // The viewer's factor multiplies the zoom, so a limit is divided by it. With a maximum of 4 and
  // a zoom of 2 the factor may reach 2; in the relative mode with a reference of 0.5 it may reach
  // 1.
  const double unit = is_automatic                              ? 1
                      : m_mode == PDFViewCtrl::e_limit_relative ? reference_zoom / zoom
                                                                : 1 / zoom;
  const double lowest_factor = is_automatic ? 0 : 0.1;
  viewer.SetMaxZoomFactor(std::max(lowest_factor, m_maximum * unit));
  viewer.SetMinZoomFactor(std::max(lowest_factor, m_minimum * unit));
}

}  // namespace folivex::Internal
