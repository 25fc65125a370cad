#pragma once
#include <cstddef>
#include <memory>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"

namespace flx::PDF {
class ClipRegion;
class ICoverage;

// The whole pixels that a normalised device rectangle touches.
IntBox TouchedPixels(const Rect& box);
inline Rect ToRect(const IntBox& box) { return Rect(box.x1, box.y1, box.x2, box.y2); }

// The clip of each saved graphics state: a box in device space, and within it a region where the clip isn't
// a rectangle. Shapes are cut to the box as they are built (`rasterizer.Reset(clip.box())`), and to the
// region by the painter. For drawing offscreen, swap in a stack of its own.
class ClipStack {
public:
  explicit ClipStack(const Rect& box = {}) { Reset(box); }

  // Leaves one level with the given box.
  void Reset(const Rect& box);
  // Until the next Reset, levels also keep a box that starts as the page and ignores the visible window,
  // and no clip counts as empty: the flattener has to see the elements outside too.
  void BeginFlattening(const Rect& page_box);
  bool flattening() const { return m_flattening; }

  void Push() { m_levels.push_back(m_levels.back()); }
  // The first level stays.
  void Pop();
  std::size_t depth() const { return m_levels.size(); }

  // Both narrow the current level, and return false when nothing stays visible.
  bool IntersectClipBox(const Rect& box);
  // `shape_box` is the device box of the shape before any cut; only flattening reads it.
  // Throws when the levels hold too much memory already; only the shape's bounds clip then.
  bool IntersectClipPath(ICoverage& shape, const Rect& shape_box);

  // All zero when nothing is visible.
  const Rect& box() const { return m_levels.back().box; }
  const IntBox& pixel_box() const { return m_levels.back().pixel_box; }
  const Rect& flatten_box() const { return m_levels.back().flatten_box; }
  // Null when the box alone clips.
  const ClipRegion* region() const { return m_levels.back().region.get(); }

private:
  struct Level {
    Rect box, flatten_box;
    IntBox pixel_box;
    std::shared_ptr<const ClipRegion> region;
    std::size_t outer_bytes = 0;  // of the regions that only the levels around it have
  };

  bool Narrow(const Rect& box, const Rect& flatten_box);

  std::vector<Level> m_levels;
  bool m_flattening = false;
};

}  // namespace flx::PDF
