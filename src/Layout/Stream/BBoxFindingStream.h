#pragma once
#include <vector>

#include "Layout/Stream/ContentHandler.h"

namespace flx::Common {
struct Point;
}

namespace flx::Layout {

// Measures what is drawn: straight lines, the ends of curves, whole arcs, images, bounding boxes, and where
// glyphs start.
class BBoxFindingStream : public NullContentStream {
public:
  // Empty when nothing was drawn.
  const Rect& GetBox() const { return m_bb; }
  // Where the pen is now; it started at (0, 0).
  Point GetPosition() const { return m_position; }

  void MoveBy(std::int32_t dx, std::int32_t dy) override;
  void LineBy(std::int32_t dx, std::int32_t dy) override;
  void CubicBy(Point control1, Point control2, Point end) override;
  void QuadraticBy(Point control, Point end) override;
  void ArcBy(const Arc& arc) override;
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override;
  void AddBoundingBox(const Rect& box) override;
  void AddImage(const ImageRecord& image) override;

private:
  void Include(Point point);
  void AddSegment(Point end);
  void IncludePen() { Include({}); }

  Rect m_bb;
  Point m_position;
  bool m_is_started = false;
};

Rect ComputeElementsBBox(std::span<const StreamUnit> units);

// The arc as cubic curves: its start, and three more points for each curve. Only the start when the arc has
// no length or no radius.
std::vector<Common::Point> MakeArcCurves(Point from, const Arc& arc);

// The bounds of an image, from its anchor, also when it is mirrored or turned.
Rect GetBounds(const ImageRecord& image);

}  // namespace flx::Layout
