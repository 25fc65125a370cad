/*
 * Keeps one clip per saved state and narrows only the topmost. A path clip is intersected with the
 * level's region into a new region, because outer levels may share the old one. Its bounds then
 * narrow the box, from which the pixel box is derived again.
 */
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"
#include "PDF/Render/PDFAGG/Coverage/Combination.h"

namespace flx::PDF {
namespace {

// Widths and heights still fit an int.
constexpr double s_max_pixel = (1 << 30) - 1;
constexpr std::size_t s_max_region_bytes = 128 << 20;

// Limits the value first, as casting a double beyond the range of int is undefined.
int ToPixel(double value) { return static_cast<int>(Common::Clip(value, -s_max_pixel, s_max_pixel)); }

std::shared_ptr<const ClipRegion> IntersectRegion(const ClipRegion* region, ICoverage& shape) {
  if (!region) return std::make_shared<ClipRegion>(shape);
  RegionReader reader(*region);
  Combination both(sbool_and, reader, shape);
  return std::make_shared<ClipRegion>(both);
}

}  // namespace

IntBox TouchedPixels(const Rect& box) {
  return {ToPixel(std::floor(box.x1)), ToPixel(std::floor(box.y1)), ToPixel(std::ceil(box.x2)),
          ToPixel(std::ceil(box.y2))};
}

void ClipStack::Reset(const Rect& box) {
  m_levels.assign(1, {box, box, {}, nullptr});
  m_flattening = false;
  // Changes neither box, but works out the pixel box.
  Narrow(box, box);
}

void ClipStack::BeginFlattening(const Rect& page_box) {
  m_flattening = true;
  m_levels.back().flatten_box = page_box;
}

void ClipStack::Pop() {
  if (m_levels.size() > 1) m_levels.pop_back();
}

bool ClipStack::IntersectClipBox(const Rect& box) { return Narrow(box, box); }

bool ClipStack::IntersectClipPath(ICoverage& shape, const Rect& shape_box) {
  std::shared_ptr<const ClipRegion>& region = m_levels.back().region;
  std::size_t& outer_bytes = m_levels.back().outer_bytes;
  if (outer_bytes > s_max_region_bytes) Narrow(ToRect(shape.Rewind()), shape_box);
  FLX_CHECK(outer_bytes <= s_max_region_bytes, "Too many nested clips");
  // A shared region lives on in an outer level after this one replaces it, so its size is counted
  // before the swap.
  if (region.use_count() > 1) outer_bytes += region->GetMemorySize();

  region = IntersectRegion(region.get(), shape);
  const IntBox bounds = region->bounds();
  // The box does the same job as a rectangular region, so the painter is spared the region.
  if (region->IsRectangle()) region.reset();
  return Narrow(ToRect(bounds), shape_box);
}

bool ClipStack::Narrow(const Rect& box, const Rect& flatten_box) {
  Level& level = m_levels.back();
  const bool visible = level.box.IntersectRect(level.box, box);
  level.pixel_box = TouchedPixels(level.box);
  if (m_flattening) level.flatten_box.IntersectRect(level.flatten_box, flatten_box);
  // While flattening, even an empty box reports true.
  return visible || m_flattening;
}

}  // namespace flx::PDF
