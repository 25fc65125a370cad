/*
 * Turns logical coordinates into device pixels and on into the form's space. The setters change
 * the map mode, world transform, origins or extents, and then call Update, which recomputes the
 * two matrices that the getters return. Window extents must never be zero, because Update divides
 * by them. The Device is held by pointer and has to outlive the mapping.
 */
#include "EMF2PDF/DeviceContext.h"

#include <cmath>
#include <utility>

#include "Common/Numbers.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

bool IsFiniteMatrix(const Matrix2D& m) {
  return std::isfinite(m.m_a) && std::isfinite(m.m_b) && std::isfinite(m.m_c) && std::isfinite(m.m_d) &&
         std::isfinite(m.m_h) && std::isfinite(m.m_v);
}

// Units in 254 tenths of a millimetre, which are an inch.
constexpr double GetUnitsPerInch(std::uint32_t mode) {
  switch (mode) {
    case e_map_high_metric:
      return 2540;
    case e_map_low_english:
      return 100;
    case e_map_high_english:
      return 1000;
    case e_map_twips:
      return 1440;
    default:
      return 254;
  }
}

}  // namespace

bool Mapping::SetMapMode(std::uint32_t mode) {
  if (mode < e_map_text || mode > e_map_anisotropic) return false;
  m_mode = mode;
  if (mode == e_map_text) {
    // The anisotropic mode has no branch here, so it starts with the extents of the mode before
    // it.
    m_window_extent = m_viewport_extent = {1, 1};
  } else if (mode != e_map_anisotropic) {
    // Units per millimetre: 2540 / 25.4 is 100 in the high metric mode, so a device 210 mm wide
    // gets a window of 21000 units. The isotropic mode starts from the default, 254.
    const double units = GetUnitsPerInch(mode) / 25.4;
    m_window_extent = {std::round(m_device->millimeters.x * units),
                       std::round(m_device->millimeters.y * units)};
    // The negative height makes y grow upwards in these modes.
    m_viewport_extent = {m_device->pixels.x, -m_device->pixels.y};
    if (m_window_extent.x == 0 || m_window_extent.y == 0 || m_viewport_extent.x == 0 ||
        m_viewport_extent.y == 0)
      m_window_extent = m_viewport_extent = {1, 1};
  }
  Update();
  return true;
}

bool Mapping::SetWorld(const Matrix2D& matrix) {
  if (!IsFiniteMatrix(matrix)) return false;
  // Finite matrices can still overflow when multiplied, so the product is checked too, and the old
  // world is put back if it fails.
  const Matrix2D old = std::exchange(m_world, matrix);
  Update();
  if (IsFiniteMatrix(m_to_form)) return true;
  m_world = old;
  Update();
  return false;
}

void Mapping::SetWindowOrigin(Point origin) {
  m_window_origin = origin;
  Update();
}

void Mapping::SetViewportOrigin(Point origin) {
  m_viewport_origin = origin;
  Update();
}

void Mapping::SetExtent(Point& extent, Point value) {
  if (!HasFreeExtents() || value.x == 0 || value.y == 0) return;
  extent = value;
  // Has to come before Update, as it may still change the viewport.
  KeepSquare();
  Update();
}

void Mapping::ScaleExtent(Point& extent, Point factor, Point divisor) {
  if (factor.x == 0 || factor.y == 0 || divisor.x == 0 || divisor.y == 0) return;
  const auto scale = [](double value, double by, double over) {
    const std::int32_t scaled = Common::SaturatedInteger<std::int32_t>(value * by / over);
    // A result of zero would be refused by SetExtent, so 1 scaled by 1/3 stays 1.
    return scaled == 0 ? 1.0 : scaled;
  };
  SetExtent(extent, {scale(extent.x, factor.x, divisor.x), scale(extent.y, factor.y, divisor.y)});
}

// In the isotropic mode, the viewport gives way until a unit is as long in both directions.
void Mapping::KeepSquare() {
  const Point pixels = m_device->pixels, size = m_device->millimeters;
  if (m_mode != e_map_isotropic || pixels.x == 0 || pixels.y == 0 || size.x == 0 || size.y == 0) return;
  // Millimetres per logical unit. With 1000 by 1000 pixels on 200 by 100 mm, a window of 100 by
  // 100 and a viewport of 500 by 500, x is 1 and y is 0.5, so the viewport's width shrinks to 250.
  const double x = std::fabs(m_viewport_extent.x * size.x / (m_window_extent.x * pixels.x));
  const double y = std::fabs(m_viewport_extent.y * size.y / (m_window_extent.y * pixels.y));
  const auto shrink = [](double& extent, double factor) {
    const double rounded = std::floor(extent * factor + 0.5);
    // Keeps the direction of the axis and at least one pixel.
    extent = rounded != 0 ? rounded : extent < 0 ? -1 : 1;
  };
  if (x > y) {
    shrink(m_viewport_extent.x, y / x);
  } else {
    shrink(m_viewport_extent.y, x / y);
  }
}

void Mapping::Update() {
  const Point scale{m_viewport_extent.x / m_window_extent.x, m_viewport_extent.y / m_window_extent.y};
  // Puts the window's origin on the viewport's. With a scale of 2 and origins 10 and 5 the offset
  // is -15, and 10 maps to 5.
  const Matrix2D page_to_device(scale.x, 0, 0, scale.y, m_viewport_origin.x - m_window_origin.x * scale.x,
                                m_viewport_origin.y - m_window_origin.y * scale.y);
  m_to_device = page_to_device * m_world;
  m_to_form = m_device->to_form * m_to_device;
}

}  // namespace flx::PDF::EMF
