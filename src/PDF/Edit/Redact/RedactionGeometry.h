#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "PDF/Base/PathData.h"
#include "PDF/Base/QuadPoint.h"

// Takes rectangles out of pixels, areas and lines. All rectangles are normalised and in the page's space.
namespace flx::PDF {

struct ElementPath {
  PathView View() const { return {types, points}; }
  void Add(PathSegmentType type, Common::Point point) {
    types.push_back(type);
    points.insert(points.end(), {point.x, point.y});
  }

  std::vector<std::uint8_t> types;
  std::vector<double> points;
};

// Calls paint(row, first, end) for runs of all pixels that the areas touch, however slightly. The areas are
// convex, in the space in which the image is the unit square; row 0 is at its top. Throws for a corner that
// isn't finite.
void PaintRedactionAreas(std::span<const QuadPoint> areas, int width, int height,
                         const std::function<void(int row, int first, int end)>& paint);

// Rectangles that cover what the holes leave of the given ones.
std::vector<Rect> SubtractRects(std::vector<Rect> rects, std::span<const Rect> holes);
// The outline of all together, for either fill rule.
ElementPath UniteRedactionRects(std::span<const Rect> rects);

// What the holes leave of a path, in its own space; nothing at all when they don't cut it. The matrix leads
// to the page, and has an inverse. The area that is left is one for either fill rule.
std::optional<ElementPath> CutArea(PathView path, bool is_winding, const Common::Matrix2D& ctm,
                                   std::span<const Rect> holes);
// Subpaths that aren't cut keep their curves.
std::optional<ElementPath> CutLines(PathView path, const Common::Matrix2D& ctm, std::span<const Rect> holes);

}  // namespace flx::PDF
