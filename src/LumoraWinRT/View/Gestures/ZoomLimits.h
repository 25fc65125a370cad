#pragma once
#include <folivex/Xaml/ScrollViewer.h>

namespace folivex::Internal {

// How far the user may zoom.
class ZoomLimits {
public:
  // A PDFViewCtrl::ZoomLimitMode.
  int GetMode() const { return m_mode; }
  // The scale is that of the display.
  void Set(int mode, double minimum, double maximum, double scale);
  double GetMaximum() const { return m_maximum; }
  // Both zooms are relative to DIPs. The reference counts in the relative mode only.
  double Clamp(double zoom, double reference_zoom) const;
  // The viewer's factor 1 stands for the zoom.
  void Apply(Xaml::ScrollViewer& viewer, double zoom, double reference_zoom) const;

private:
  int m_mode = 1;
  double m_minimum = 0.35, m_maximum = 4;
};

}  // namespace folivex::Internal
