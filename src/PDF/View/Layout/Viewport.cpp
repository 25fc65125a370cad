/*
 * Keeps what a view shows of a document: the zoom, the scroll and the current page, on top of a
 * PageLayoutView that places the pages. Changes of document, mode or rotation lay the pages out
 * again and end in UpdateLayout, which fits the zoom, caps it and then settles the scroll. The
 * scroll is in canvas units, those of the layout at zoom 1, while view sizes, spacing and margins
 * are pixels and are divided by the zoom. Points go from screen to canvas to page through the
 * scroll and a page's placement.
 */
#include "PDF/View/Layout/Viewport.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Common/Numbers.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

constexpr Axis s_axes[] = {e_horizontal, e_vertical};
// So that a row's bytes can be counted in an int.
constexpr int s_max_view_side = 1 << 24;
// An int also holds what is drawn just beyond the canvas.
constexpr double s_max_canvas_side = std::numeric_limits<int>::max() - 1024;
constexpr double s_min_room = 0.01;
// What the fitting modes leave for the frames and shadows of pages.
constexpr int s_frame_room = 4;
// Positions in pixels come out of a division by the zoom, and may be off by this.
constexpr double s_pixel_tolerance = 1e-5;

Matrix2D GetPageToCanvasMatrix(const PagePlacement& placement) {
  return Matrix2D(1, 0, 0, 1, placement.x, placement.y) * placement.page_to_layout;
}

Point Map(const Matrix2D& matrix, Point point) {
  matrix.Map(point.x, point.y);
  return point;
}

}  // namespace

double GetOverlapArea(const Rect& first, const Rect& second) {
  Rect overlap;
  overlap.IntersectRect(first, second);
  return (overlap.x2 - overlap.x1) * (overlap.y2 - overlap.y1);
}

// --- The document and its layout

void Viewport::SetDoc(PDFDoc& doc) {
  m_view.layout.doc = mp_doc = &doc;
  m_current_page = 1;
  m_scroll = {};
  try {
    ReloadPages();
  } catch (...) {
    ClearDoc();
    throw;
  }
}

void Viewport::ClearDoc() {
  mp_doc = nullptr;
  m_page_count = m_current_page = 0;
  m_scroll = {};
  // A new layout also loses the document, rotation and page box. Alignment and direction belong to
  // the viewport and are put back.
  m_view.layout = {};
  m_view.layout.pair_alignment = m_alignment[e_horizontal];
  m_view.layout.right_to_left = m_view.right_to_left;
}

void Viewport::ReloadPages() {
  if (!mp_doc) return;
  const DocLock lock(&mp_doc->GetSDFDoc(), false);
  m_page_count = Common::SaturatedInteger<int>(mp_doc->GetPageCount());
  m_current_page = std::max(std::min(GetCurrentPage(), m_page_count), 1);
  SetPresentationMode(m_view.mode);
}

bool Viewport::RemeasurePage(int page, const std::function<bool(int)>& is_placeholder) {
  if (m_view.layout.Remeasure(page)) return false;
  KeepingPlace([&] {
    if (!IsContinuous(m_view.mode)) return LayoutPages();
    m_view.layout.Rearrange(page, is_placeholder);
  });
  return true;
}

void Viewport::KeepingPlace(const std::function<void()>& change) {
  const Pair old_scroll = m_scroll, old_page_scroll = GetPageScroll(m_current_page);
  change();
  UpdateLayout(true);
  const Pair page_scroll = GetPageScroll(m_current_page);
  // The scroll moves as far as the page did: from 1000, with the page going from 900 to 1300, it
  // becomes 1400. A negative scroll only centres or aligns a small canvas, so it counts as 0.
  for (const Axis axis : s_axes)
    m_scroll[axis] = std::max(old_scroll[axis], 0.0) + page_scroll[axis] - old_page_scroll[axis];
  UpdateLayout(false);
}

void Viewport::LayoutPages() {
  if (IsContinuous(m_view.mode)) {
    m_view.layout.SetPagePresentationMode(m_view.mode);
  } else {
    m_view.layout.LayoutCurrentPage(m_view.mode, m_current_page);
  }
}

void Viewport::SetPresentationMode(PagePresentationMode mode) {
  const Pair old_page_scroll = GetPageScroll(m_current_page);
  const PagePresentationMode old_mode = std::exchange(m_view.mode, mode);
  if (!mp_doc) return;
  LayoutPages();
  const Pair page_scroll = GetPageScroll(m_current_page);
  if (!IsContinuous(mode)) {
    m_scroll = {};
  } else if (!IsContinuous(old_mode)) {
    m_scroll = page_scroll;
  } else if (IsFacing(mode) != IsFacing(old_mode)) {
    // The place within the page is kept: if the page moves from 7200 to 3200, a scroll of 7300
    // becomes 3300.
    for (const Axis axis : s_axes) m_scroll[axis] += page_scroll[axis] - old_page_scroll[axis];
  }
  UpdateLayout(true);
}

void Viewport::Rotate(int quarter_turns) {
  const double old_height = GetExtents()[e_vertical];
  m_view.layout.view_rotation =
      static_cast<Page::Rotate>((static_cast<int>(GetRotation()) + quarter_turns) & 3);
  if (!mp_doc) return;
  LayoutPages();
  // The old width given is the one after the turn, so the turn scales just the vertical scroll:
  // with the height going from 8000 to 6000, 4000 becomes 3000.
  UpdateLayout(true, {GetExtents()[e_horizontal], old_height});
}

void Viewport::SetSpacing(int column_spacing, int row_spacing, int horizontal_margin, int vertical_margin) {
  m_view.column_spacing = column_spacing;
  m_view.row_spacing = row_spacing;
  m_view.horizontal_margin = horizontal_margin;
  m_view.vertical_margin = vertical_margin;
}

void Viewport::SetRightToLeft(bool right_to_left) {
  if (right_to_left == m_view.right_to_left) return;
  // Both must agree: the view walks the columns by its own flag, while FindCell uses the layout's.
  m_view.right_to_left = m_view.layout.right_to_left = right_to_left;
  // Cells are looked up by the direction, so they must not stay in the old order.
  if (mp_doc && IsFacing(m_view.mode)) LayoutPages();
}

void Viewport::SetAlignment(Axis axis, int alignment) {
  m_alignment[axis] = alignment;
  if (axis == e_horizontal) m_view.row_alignment = m_view.layout.pair_alignment = alignment;
}

// --- Size and zoom

void Viewport::SetSize(int width, int height) {
  m_size = {std::clamp(width, 0, s_max_view_side), std::clamp(height, 0, s_max_view_side)};
  UpdateLayout(true);
}

double Viewport::GetContentSize(Axis axis) const {
  return axis == e_horizontal ? m_view.layout.GetTotalWidth() : m_view.layout.GetTotalHeight();
}

double Viewport::GetGaps(Axis axis) const {
  if (axis == e_horizontal)
    return std::max(m_view.layout.GetColumnCount() - 1, 0) * m_view.column_spacing +
           2 * m_view.horizontal_margin;
  return std::max(m_view.layout.GetRowCount() - 1, 0) * m_view.row_spacing + 2 * m_view.vertical_margin;
}

Viewport::Pair Viewport::GetExtents() const {
  return {GetLayoutSize(e_horizontal) / GetZoom(), GetLayoutSize(e_vertical) / GetZoom()};
}

// Below 0 when the view is larger than the canvas: 600 pixels in a view of 800 at zoom 2 give
// -100.
double Viewport::GetMaxScroll(Axis axis) const { return (GetLayoutSize(axis) - m_size[axis]) / GetZoom(); }

void Viewport::SetViewMode(PageViewMode mode) {
  m_view_mode = mode;
  UpdateLayout(true);
}

void Viewport::SetZoom(double zoom) {
  if (!std::isfinite(zoom) || zoom <= 0) return;
  zoom = std::min(zoom, s_max_zoom);
  for (const Axis axis : s_axes) {
    // Solves content * zoom + gaps <= s_max_canvas_side for the zoom. An empty layout has no
    // content and gives infinity, which limits nothing.
    const double largest = (s_max_canvas_side - GetGaps(axis)) / GetContentSize(axis);
    if (largest > 0) zoom = std::min(zoom, largest);
  }
  m_view.zoom = zoom;
}

void Viewport::ZoomAt(Point screen_point, double zoom) {
  const Point anchor = ScreenToCanvas(screen_point);
  const int page = FindPage(anchor);
  // Spacing and margins are pixels, so the zoom moves the page on the canvas.
  const PagePlacement before = GetPlacement(page);
  // In a fitting mode, UpdateLayout would replace the new zoom.
  m_view_mode = e_free_zoom;
  SetZoom(zoom);
  const PagePlacement after = GetPlacement(page);
  // Keeps the anchor at its distance from the page's corner and under the same screen point. From
  // zoom 1 to 2, with a margin of 10, the anchor at 500 and screen x at 100, the page goes from 10
  // to 5 and the scroll is 5 + 490 - 50 = 445.
  m_scroll = {after.x + (anchor.x - before.x) - screen_point.x / GetZoom(),
              after.y + (anchor.y - before.y) - screen_point.y / GetZoom()};
  UpdateLayout(true);
}

double Viewport::GetZoomToFit(double width, double height) const {
  return std::min(std::max<double>(GetWidth(), s_min_room) / width,
                  std::max<double>(GetHeight(), s_min_room) / height);
}

void Viewport::FitZoom() {
  const std::span<const double> edges = m_view.layout.GetRowEdges();
  if (edges.empty()) return;
  // Gaps and frames don't scale, so they come off the pixels first: 824 - 4 - 20 leaves 800, which
  // fits content of 400 at zoom 2.
  const double width = GetWidth() - (m_is_bare_page ? 0 : s_frame_room) - GetGaps(e_horizontal);
  const double width_zoom = std::max(width, s_min_room) / GetContentSize(e_horizontal);
  const auto get_height_zoom = [&](std::size_t row) {
    const double row_height = edges[row] - (row > 0 ? edges[row - 1] : 0);
    return std::max(GetHeight() - 2 * m_view.vertical_margin, s_min_room) / row_height;
  };
  // The same index as in FindCell: page 4 with a cover is cell 4, row 2. A layout of one page or
  // pair has only row 0, hence the limit.
  const std::size_t cell = GetCurrentPage() - (HasCover(m_view.mode) ? 0 : 1);
  const std::size_t current_row = std::min(cell / m_view.layout.GetColumnCount(), edges.size() - 1);

  if (m_view_mode == e_fit_page) SetZoom(std::min(width_zoom, get_height_zoom(current_row)));
  if (m_view_mode == e_fit_width) SetZoom(width_zoom);
  if (m_view_mode == e_fit_height) SetZoom(get_height_zoom(0));
}

void Viewport::UpdateLayout(bool force) { UpdateLayout(force, GetExtents()); }

void Viewport::UpdateLayout(bool force, const Pair& old_extents) {
  if (!CanShow()) return;
  // The modes that aren't continuous fit again each time, as another page may have another size.
  if (force || !IsContinuous(m_view.mode)) FitZoom();
  // The canvas may have grown.
  SetZoom(GetZoom());
  for (const Axis axis : s_axes) SettleScroll(axis, old_extents[axis]);
}

void Viewport::SettleScroll(Axis axis, double old_extent) {
  const double room = GetMaxScroll(axis);
  double& scroll = m_scroll[axis];
  // Keeps the relative place: 300 in an extent of 1000 becomes 450 in one of 1500.
  if (room > 0.1 && old_extent > 0.1 && scroll > 0.0001) scroll *= GetExtents()[axis] / old_extent;
  if (room > 0) {
    scroll = Common::Clip(scroll, 0, room);
  } else if (m_alignment[axis] == 0) {
    // The room is 0 or negative here, so the canvas starts inside the view: -100 gives -50, with
    // 50 units free on either side.
    scroll = room / 2;
  } else {
    scroll = m_alignment[axis] > 0 ? room : 0;
  }
}

// --- Position

bool Viewport::ScrollBy(int dx, int dy) {
  if (!mp_doc) return false;
  const Pair old_scroll = m_scroll;
  for (const Axis axis : s_axes) {
    // Whole pixels left on each side; the tolerance keeps 11.9999999 from counting as 11. At zoom
    // 2 and a scroll of 6 there are 12, so a dx of -20 moves by just 12.
    const double before = std::floor(m_scroll[axis] * GetZoom() + s_pixel_tolerance);
    const double after = std::floor((GetMaxScroll(axis) - m_scroll[axis]) * GetZoom() + s_pixel_tolerance);
    const double pixels =
        Common::Clip(axis == e_horizontal ? dx : dy, -std::max(before, 0.0), std::max(after, 0.0));
    if (GetMaxScroll(axis) > 0) m_scroll[axis] = std::max(m_scroll[axis] + pixels / GetZoom(), 0.0);
  }
  return m_scroll != old_scroll;
}

bool Viewport::ScrollTo(Axis axis, double position) {
  if (!CanShow() || GetMaxScroll(axis) <= 0) return false;
  const double scroll = Common::Clip(position / GetZoom(), 0, GetMaxScroll(axis));
  return std::exchange(m_scroll[axis], scroll) != scroll;
}

Page Viewport::FindPage(int page) const {
  if (!HasPage(page)) return Page();
  const PageIterator found = mp_doc->GetPageIterator(page);
  return found != mp_doc->PageEnd() ? *found : Page();
}

int Viewport::GetFacingPage(int page) const {
  if (!IsFacing(m_view.mode) || !HasPage(page)) return -1;
  // With a cover, page 5 is second and faces 4; without, it is first and faces 6 if there is one.
  const bool is_first = (page % 2 == 0) == HasCover(m_view.mode);
  if (is_first) return page < m_page_count ? page + 1 : -1;
  return page > 1 ? page - 1 : -1;
}

Viewport::Pair Viewport::GetPageScroll(int page) const {
  // Leaves the margin out, so a page scrolled to shows with the margin above it.
  const PagePlacement placement = m_view.GetAlignedPlacement(page, false);
  return {placement.x, placement.y};
}

void Viewport::GoToPage(int page) {
  m_current_page = page;
  if (IsContinuous(m_view.mode)) {
    m_scroll = GetPageScroll(page);
  } else {
    LayoutPages();
    // The new page starts at its top, but a negative scroll, which centres a small page, is left
    // alone.
    m_scroll[e_vertical] = std::min(m_scroll[e_vertical], 0.0);
  }
  UpdateLayout(false);
}

void Viewport::GoToPoint(Point page_point, bool center) {
  const PagePlacement placement = GetPlacement(m_current_page);
  const Point target = placement.box.Contains(page_point.x, page_point.y)
                           ? Map(GetPageToCanvasMatrix(placement), page_point)
                           : Point{placement.x, placement.y};
  // Half the view in canvas units: 800 pixels at zoom 2 put the point 200 units from the left
  // edge.
  const double share = center ? 0.5 / GetZoom() : 0;
  m_scroll = {target.x - GetWidth() * share, target.y - GetHeight() * share};
  UpdateLayout(false);
}

void Viewport::UpdateCurrentPage() {
  if (!IsContinuous(m_view.mode) && !IsFacing(m_view.mode)) return;
  const Rect visible = GetVisibleRect();
  double current_area = GetOverlapArea(GetPageRectOnCanvas(m_current_page), visible);
  for (const PagePlacement& page : FindPages(visible)) {
    const double area = GetOverlapArea(page.GetRect(), visible);
    // Another page takes over only when it shows over 5% more, so that nearly equal pages don't
    // take turns: 100 gives way to 106, not to 104.
    if (!HasPage(page.page_number) || area <= 1.05 * current_area) continue;
    m_current_page = page.page_number;
    current_area = area;
  }
}

// --- What lies where

Rect Viewport::GetVisibleRect() const {
  const auto [x, y] = m_scroll;
  return {x, y, x + GetWidth() / GetZoom(), y + GetHeight() / GetZoom()};
}

IntBox Viewport::GetVisiblePixels() const {
  const auto get_start = [&](Axis axis) {
    // Rounds to the nearest pixel: a scroll of 10.3 at zoom 2 gives 20.6 and starts at 21. The
    // limits keep the far edge within an int.
    const double start = std::floor(m_scroll[axis] * GetZoom() + 0.5 + s_pixel_tolerance);
    return static_cast<int>(Common::Clip(start, -s_max_canvas_side / 2, s_max_canvas_side - m_size[axis]));
  };
  return IntBox{0, 0, GetWidth(), GetHeight()}.Shifted(get_start(e_horizontal), get_start(e_vertical));
}

std::vector<PagePlacement> Viewport::FindPages(const Rect& canvas_rect) const {
  return m_view.FindPages(canvas_rect);
}

int Viewport::FindPage(Point canvas_point) const {
  const auto [x, y] = canvas_point;
  const std::vector<PagePlacement> pages =
      FindPages({x, y, std::nextafter(x, HUGE_VAL), std::nextafter(y, HUGE_VAL)});
  return pages.size() == 1 ? pages[0].page_number : -1;
}

PagePlacement Viewport::GetPlacement(int page) const {
  // A page that isn't there gets the placement of the current one, which ZoomAt relies on for a
  // point outside the pages.
  return m_view.GetAlignedPlacement(HasPage(page) ? page : GetCurrentPage(), true);
}

Rect Viewport::GetPageRectOnCanvas(int page) const {
  return m_view.layout.IsPageInGrid(page) ? GetPlacement(page).GetRect() : Rect();
}

Point Viewport::ScreenToCanvas(Point point) const {
  return {point.x / GetZoom() + m_scroll[e_horizontal], point.y / GetZoom() + m_scroll[e_vertical]};
}

Point Viewport::CanvasToScreen(Point point) const {
  return {(point.x - m_scroll[e_horizontal]) * GetZoom(), (point.y - m_scroll[e_vertical]) * GetZoom()};
}

Point Viewport::CanvasToPage(Point point, int page) const {
  const PagePlacement placement = GetPlacement(page);
  return Map(placement.layout_to_page, {point.x - placement.x, point.y - placement.y});
}

Point Viewport::PageToCanvas(Point point, int page) const {
  return Map(GetPageToCanvasMatrix(GetPlacement(page)), point);
}

Matrix2D Viewport::GetPageToScreenMatrix(int page) const {
  const Point origin = CanvasToScreen({0, 0});
  // Applied from right to left: page to canvas, scaled to pixels, then moved to where the canvas
  // starts on the screen.
  return Matrix2D(GetZoom(), 0, 0, GetZoom(), origin.x, origin.y) * GetPageToCanvasMatrix(GetPlacement(page));
}

}  // namespace flx::PDF
