#pragma once
#include <cstddef>
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/BlendModes.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {
class FlattenTracker;
class SeparationPlanes;

// Pixel (x, y) of the surface has the mask value data[(y + y_offset) * stride + x + x_offset].
struct SoftMaskBitmap {
  bool is_present = false;  // also with a width or height of 0
  const std::uint8_t* data = nullptr;
  int x_offset = 0, y_offset = 0;
  int width = 0, height = 0;
  std::ptrdiff_t stride = 0;
  std::uint8_t outside = 0;  // the value beyond the bitmap

  std::uint8_t Value(int x, int y) const;
  // The n values from (x, y) on: a pointer into the bitmap, or into `room` when some lie outside.
  const std::uint8_t* Values(int x, int y, int n, std::uint8_t* room) const;
};

// The shape of a finished group, for compositing it into a knockout group. Rows have no padding.
struct ShapeWindow {
  const std::uint8_t* data = nullptr;
  int x_offset = 0, y_offset = 0;
  int width = 0, height = 0;

  // Beyond the window, that of the nearest pixel.
  std::uint8_t Value(int x, int y) const;
};

// Lets a transparency group clear or copy only those parts of its buffers that get painted.
class IPaintListener {
public:
  // The box lies inside the surface. No pixel outside the boxes announced here is read or written.
  virtual void WillPaint(const IntBox& box) = 0;

protected:
  ~IPaintListener() = default;
};

// Where a paint goes and how it is composited. It owns nothing; copy it to save it.
struct PaintState {
  Surface surface;
  BlendCode blend_mode = BlendCode::e_normal;
  std::uint8_t opacity = 255;
  // True for solid colours, which are premultiplied by the opacity; false for images, shadings and groups.
  bool opacity_in_color = true;
  // Mask and opacity count as shape. Set only while there is a group shape.
  bool alpha_is_shape = false;
  SoftMaskBitmap soft_mask = {};

  // The buffers of the transparency group being painted, each as large as the surface.
  // With a knockout buffer, which has the surface's layout and stride, the surface holds the group's initial
  // backdrop and stays as it is. It needs a group alpha.
  std::uint8_t* knockout = nullptr;
  // One byte a pixel, rows without padding.
  std::uint8_t* group_alpha = nullptr;
  std::uint8_t* group_shape = nullptr;
  ShapeWindow source_shape = {};
  IPaintListener* listener = nullptr;

  bool overprint_sim = false;
  // The surface is that of a soft mask, which knows neither spots nor overprint.
  bool softmask_render = false;
  SeparationPlanes* planes = nullptr;
  // Set in flattening mode only.
  FlattenTracker* flatten_tracker = nullptr;
};

}  // namespace flx::PDF
