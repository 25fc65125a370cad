/*
 * Works out which pixels a job may touch, as strips along the edges or as one box.
 */
#include "PDF/Render/PDFAGG/RenderRequest.h"

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"

namespace flx::PDF {

std::vector<IntBox> EdgeStrips::GetBoxes(int width, int height) const {
  const auto pixels = [](double strip, int limit) { return static_cast<int>(Common::Clip(strip, 0, limit)); };
  // The right strip starts no further left than the left one ends: 70 and 60 in a width of 100
  // give 0 to 70 and 70 to 100.
  const int x1 = pixels(left, width), x2 = std::max(x1, width - pixels(right, width));
  const int y1 = pixels(top, height), y2 = std::max(y1, height - pixels(bottom, height));
  std::vector<IntBox> boxes = {
      {0, 0, x1, height}, {x2, 0, width, height}, {x1, 0, x2, y1}, {x1, y2, x2, height}};
  std::erase_if(boxes, [](const IntBox& box) { return box.IsEmpty(); });
  return boxes;
}

IntBox RenderRequest::GetPixelBox() const {
  Rect on_device = area.Transform(device_matrix);
  // A matrix that flips or rotates can swap the corners.
  on_device.Normalize();
  const IntBox box = Intersection(TouchedPixels(on_device), output.Box());
  return pixel_clip ? Intersection(box, *pixel_clip) : box;
}

}  // namespace flx::PDF
