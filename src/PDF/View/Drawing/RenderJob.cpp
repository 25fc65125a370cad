/*
 * Works out which pages a pass draws and where they fall in the pixels of its target. Positions go
 * from page space to the layout, by the zoom to canvas pixels, and by the area's origin to job
 * pixels. A bare page skips the layout and is stretched over the whole area. The maker of the job
 * sets the target afterwards, and GetClips needs it.
 */
#include "PDF/View/Drawing/RenderJob.h"

#include <cmath>

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/View/Layout/Viewport.h"

namespace flx::PDF {

using Common::Matrix2D;

namespace {

// How far a page's frame and shadow, and the rounding of its edges, may reach beyond it.
constexpr int s_page_reach = 3;

// Edges are rounded on the canvas, so that they are the same for every job.
IntBox GetPaper(const Rect& on_canvas, const IntBox& area) {
  // With the origin at 40, an edge at 100.5 becomes 101 - 40 = 61. The limit of 2^29 keeps the
  // cast defined at extreme zooms, and leaves room in an int for widths and the frame's extra
  // pixels.
  const auto to_pixel = [](double position, int origin) {
    constexpr double far_away = 1 << 29;
    return static_cast<int>(Common::Clip(std::floor(position + 0.5) - origin, -far_away, far_away));
  };
  return {to_pixel(on_canvas.x1, area.x1), to_pixel(on_canvas.y1, area.y1), to_pixel(on_canvas.x2, area.x1),
          to_pixel(on_canvas.y2, area.y1)};
}

// The box may have been changed since the layout was made.
Rect ReadBox(const PageLayout& layout, const PagePlacement& placement) {
  PagePlacement current;
  return layout.MeasurePage(current, placement.page_number) ? current.box : placement.box;
}

JobPage PlacePage(const PageLayoutView& view, const PagePlacement& placement, const IntBox& area) {
  // The rightmost matrix applies first. At zoom 2, a page placed at x = 10 puts its layout point 5
  // at canvas pixel 30.
  const Matrix2D to_canvas =
      Matrix2D(view.zoom, 0, 0, view.zoom, placement.x * view.zoom, placement.y * view.zoom) *
      placement.page_to_layout;
  Rect on_canvas = ReadBox(view.layout, placement).Transform(to_canvas);
  on_canvas.Normalize();
  return {placement.page_number, Matrix2D(1, 0, 0, 1, -area.x1, -area.y1) * to_canvas,
          GetPaper(on_canvas, area)};
}

JobPage PlaceBarePage(const PagePlacement& placement, const IntBox& area) {
  // Each axis has its own factor, so the proportions may change.
  const Matrix2D stretch(area.Width() / placement.width, 0, 0, area.Height() / placement.height, 0, 0);
  return {placement.page_number, stretch * placement.page_to_layout, {0, 0, area.Width(), area.Height()}};
}

}  // namespace

RenderJob::RenderJob(const Viewport& viewport, const IntBox& canvas_pixels, const CanvasStyle& canvas_style)
    : doc(viewport.GetDoc()), area(canvas_pixels), style(canvas_style), is_bare_page(viewport.IsBarePage()) {
  if (is_bare_page) {
    PageLayout unturned;
    unturned.doc = doc;
    PagePlacement placement;
    if (unturned.MeasurePage(placement, viewport.GetCurrentPage())) pages = {PlaceBarePage(placement, area)};
    return;
  }
  // Pixels are widened before they are scaled to layout units: at zoom 2, columns 0 to 100 search
  // from -1.5 to 51.5.
  Rect reach = ToRect(area);
  reach.Inflate(s_page_reach);
  const double scale = 1 / viewport.GetZoom();
  for (const PagePlacement& placement : viewport.FindPages(reach.Transform({scale, 0, 0, scale, 0, 0})))
    pages.push_back(PlacePage(viewport.GetLayout(), placement, area));
}

std::vector<IntBox> RenderJob::GetClips() const {
  std::vector<IntBox> boxes =
      strips ? strips->GetBoxes(target.width, target.height) : std::vector{target.Box()};
  // Without a clip each box is cut by itself, which leaves it as it is.
  for (IntBox& box : boxes) box = Intersection(box, clip.value_or(box));
  std::erase_if(boxes, [](const IntBox& box) { return box.IsEmpty(); });
  return boxes;
}

}  // namespace flx::PDF
