#pragma once
#include <cstdint>
#include <memory>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "EMF2PDF/ClipRegion.h"
#include "PDF/Base/ColorPt.h"

namespace flx::PDF::EMF {
struct Brush;
struct LogFont;
struct Pen;

enum MapMode : std::uint32_t {
  e_map_text = 1,
  e_map_low_metric = 2,
  e_map_high_metric = 3,
  e_map_low_english = 4,
  e_map_high_english = 5,
  e_map_twips = 6,
  e_map_isotropic = 7,
  e_map_anisotropic = 8
};

// The device that a picture was recorded for, and where its pixels lie in the form.
struct Device {
  Common::Point pixels, millimeters;
  Common::Matrix2D to_form;
  // Whether y grows upwards until the picture says otherwise.
  bool is_upside_down = false;
  // A pixel as a width, but one that can be seen. No line is thinner than the second.
  double visible_pixel = 0.25, thinnest_line = 0.25;
};

// From logical units to pixels of the device: a world transform, then a window that is shown in a viewport.
class Mapping {
public:
  explicit Mapping(const Device& device)
      : m_device(&device), m_viewport_extent{1, device.is_upside_down ? -1.0 : 1.0} {
    Update();
  }

  // These answer false, and change nothing, for what makes no sense.
  bool SetMapMode(std::uint32_t mode);
  bool SetWorld(const Common::Matrix2D& matrix);
  void SetWindowOrigin(Common::Point origin);
  void SetViewportOrigin(Common::Point origin);
  // Extents count only in the two modes that have free ones.
  void SetWindowExtent(Common::Point extent) { SetExtent(m_window_extent, extent); }
  void SetViewportExtent(Common::Point extent) { SetExtent(m_viewport_extent, extent); }
  void ScaleWindowExtent(Common::Point factor, Common::Point divisor) {
    ScaleExtent(m_window_extent, factor, divisor);
  }
  void ScaleViewportExtent(Common::Point factor, Common::Point divisor) {
    ScaleExtent(m_viewport_extent, factor, divisor);
  }

  const Common::Matrix2D& GetWorld() const { return m_world; }
  const Common::Matrix2D& GetToDevice() const { return m_to_device; }
  const Common::Matrix2D& GetToForm() const { return m_to_form; }

private:
  bool HasFreeExtents() const { return m_mode == e_map_isotropic || m_mode == e_map_anisotropic; }
  void SetExtent(Common::Point& extent, Common::Point value);
  void ScaleExtent(Common::Point& extent, Common::Point factor, Common::Point divisor);
  void KeepSquare();
  void Update();

  const Device* m_device;
  std::uint32_t m_mode = e_map_text;
  Common::Matrix2D m_world;
  Common::Point m_window_origin, m_viewport_origin;
  Common::Point m_window_extent{1, 1}, m_viewport_extent;
  Common::Matrix2D m_to_device, m_to_form;
};

// What a record can save and restore.
struct DeviceContext {
  explicit DeviceContext(const Device& device) : mapping(device) {}

  Mapping mapping;
  // In logical units.
  Common::Point position;
  // Never null. Deleting an object only frees its slot.
  std::shared_ptr<const Pen> pen;
  std::shared_ptr<const Brush> brush;
  std::shared_ptr<const LogFont> font;
  // In pixels of the device.
  Common::Point brush_origin;
  ColorPt text_color{0, 0, 0}, background_color{1, 1, 1};
  bool is_opaque = false;
  // The flags of the record.
  std::uint32_t text_align = 0;
  bool is_winding = false;
  bool is_clockwise = false;
  std::uint32_t miter_limit = 10;
  std::uint32_t rop2 = 13;
  // In the form's space. What is painted must lie in both.
  ClipRegion clip, meta_region;
};

}  // namespace flx::PDF::EMF
