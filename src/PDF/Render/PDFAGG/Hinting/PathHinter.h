#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Hinting/DevicePath.h"
#include "PDF/Render/PDFAGG/Hinting/SnapTable.h"

namespace flx::PDF {
enum class FillRule;

// Moves rectangles, clips and thin strokes onto the pixel grid, so that they come out crisp. An edge that
// one path has moved goes to the same place for the paths that follow, so neighbours neither part nor
// overlap.
class PathHinter {
public:
  PathHinter() { Reset(); }
  // Forgets all edges, clips and offsets: for the start of a page.
  void Reset();

  // Keep these in step with the clip stack. The first box stays.
  void PushClip() { m_clips.push_back(m_clips.back()); }
  // For content that is drawn apart from the page: a mask, or the cell of a pattern.
  void PushUnboundedClip();
  void PopClip();
  // While drawing into a buffer whose first pixel is (x, y) of the one drawn into so far.
  void PushOffset(int x, int y);
  void PopOffset();

  // All answer whether there is a hinted path, GetOutput(); if not, draw the path as it is.
  bool HintFill(PathView path, const Common::Matrix2D& to_device, FillRule rule);
  // Also narrows the hinter's clip box.
  bool HintClip(PathView path, const Common::Matrix2D& to_device, FillRule rule);
  // The width is in pixels, and becomes the one to stroke the hinted path with. Without a hinted path, the
  // output is the path as it lies on the device.
  bool HintStroke(PathView path, const Common::Matrix2D& to_device, double& width);
  // HintClip for four corners in device space, in place.
  void HintRect(std::array<Common::Point, 4>& corners);

  // The box is normalised. The hinter's clip doesn't depend on which part of the page is drawn.
  bool MeetsClip(const Rect& device_box) const;

  // In device space; valid until the next hint.
  PathView GetOutput() const { return m_path.View(); }
  // The output, when it is one upright rectangle.
  std::optional<Rect> GetRectangle() const;

private:
  // Positions count 1/512 pixel from the corner of the page. Arrays hold x, then y.
  using Fixed = std::int64_t;
  using FixedPoint = std::array<Fixed, 2>;
  struct Interval {
    Fixed size() const { return high - low; }

    Fixed low, high;
  };
  using FixedBox = std::array<Interval, 2>;
  struct SnappedBox {
    FixedBox exact, snapped;
  };

  struct Side {
    Fixed exact, snapped;
  };

  bool Hint(FillRule rule, bool clipping);
  bool ToFixed();
  void FromFixed();
  static FixedBox BoundsOf(std::span<const FixedPoint> points);
  void NarrowClip(const FixedBox& bounds);

  // The turn is that of all subpaths, or 0 when they differ.
  bool IsResized(const DevicePath::Subpath& subpath, int turn) const;
  bool IsRectangle(const DevicePath::Subpath& subpath) const;
  void SnapRectangle(std::size_t first, bool clipping, int turn);
  Interval SnapSide(int axis, Interval exact, bool resize, bool clipping);
  static void CloseGap(const SnappedBox& last, SnappedBox& next);
  void SnapLines(const DevicePath::Subpath& subpath);
  // Answers whether there were any.
  bool FollowEdges(const DevicePath::Subpath& subpath, bool clipping);
  void KeepThinParts(int axis, int turn);
  Fixed ShareEdge(int axis, Fixed exact, Fixed snapped);

  DevicePath m_path, m_unsnapped_stroke;
  std::vector<FixedPoint> m_exact, m_snapped;
  std::vector<FixedBox> m_clips;
  std::vector<FixedPoint> m_offsets;  // each the sum of those pushed
  std::array<SnapTable, 2> m_edges;
  std::vector<Side> m_sides;  // the level or upright ones of a path
  std::optional<SnappedBox> m_last_filled;
};

}  // namespace flx::PDF
