// What moves a view: each operation changes the viewport, and asks for the new picture.
#include <algorithm>
#include <cmath>

#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {

using Common::Point;

namespace {

// The box of the first paragraph at the point that is no mere caption or label.
std::optional<Rect> FindParagraph(const Page& page, Point point, bool right_to_left) {
  TextExtractor extractor;
  extractor.SetRightToLeft(right_to_left);
  extractor.Begin(page);
  // A fifth of the crop width: on a page 612 wide, paragraphs narrower than 122.4 are passed over.
  const double min_width = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop) / 5;
  // There is no step here, because the inner loop moves the line on to the next paragraph. It
  // takes at least the line it starts with, so the outer loop always advances.
  for (TextExtractor::Line line = extractor.GetFirstLine(); line.IsValid();) {
    const int flow = line.GetFlowId(), paragraph = line.GetParaId();
    Rect box = line.GetBBox();
    int line_count = 0;
    for (; line.IsValid() && line.GetFlowId() == flow && line.GetParaId() == paragraph;
         line = line.NextLine()) {
      box.Unite(line.GetBBox());
      ++line_count;
    }
    // On a page turned by an odd number of quarter turns, the width that the reader sees runs
    // along y.
    const double width = page.GetRotation() % 2 == 0 ? box.x2 - box.x1 : box.y2 - box.y1;
    if (paragraph != 0 && line_count >= 2 && width >= min_width && box.Contains(point.x, point.y)) return box;
  }
  return std::nullopt;
}

// Measures the rect as it is shown: one of 200 by 100 on a page turned sideways has to fit as 100
// by 200.
double GetZoomToFit(const Viewport& viewport, const Rect& rect, int page) {
  const Rect turned = viewport.GetPlacement(page).Turn(rect);
  return viewport.GetZoomToFit(turned.x2 - turned.x1, turned.y2 - turned.y1);
}

}  // namespace

// --- Layout

void PDFViewImpl::SetPageViewMode(PageViewMode mode, bool force) {
  if (mode == GetPageViewMode() && !force) return;
  DiscardPicture();
  m_viewport.SetViewMode(mode);
  RequestRender();
}

void PDFViewImpl::SetPagePresentationMode(PagePresentationMode mode, bool force) {
  if (mode == GetPagePresentationMode() && !force) return;
  DiscardPicture();
  m_viewport.SetPresentationMode(mode);
  RequestRender();
}

void PDFViewImpl::Rotate(int quarter_turns) {
  DiscardPicture();
  m_viewport.Rotate(quarter_turns);
  RequestRender();
}

void PDFViewImpl::SetPageSpacing(int column_spacing, int row_spacing, int horizontal_margin,
                                 int vertical_margin) {
  DiscardPicture();
  m_viewport.SetSpacing(column_spacing, row_spacing, horizontal_margin, vertical_margin);
}

void PDFViewImpl::SetHorizontalAlign(int alignment) {
  if (alignment == GetHorizontalAlign()) return;
  DiscardPicture();
  m_viewport.SetAlignment(e_horizontal, alignment);
  const PagePresentationMode mode = GetPagePresentationMode();
  // The mode is unchanged, so only force gets past the early return and lays out the facing
  // columns again.
  if (IsContinuous(mode) && IsFacing(mode)) SetPagePresentationMode(mode, true);
}

void PDFViewImpl::SetRightToLeftLanguage(bool right_to_left) {
  if (right_to_left == m_viewport.IsRightToLeft()) return;
  DiscardPicture();
  m_viewport.SetRightToLeft(right_to_left);
  m_search.SetRightToLeft(right_to_left);
  // The selection was made under the other reading direction, so it doesn't outlive the change.
  m_selection.Clear();
}

void PDFViewImpl::SetBarePage(bool is_bare) {
  ChangePicture([&](RasterizerBase&) { m_viewport.SetBarePage(is_bare); });
}

// --- Scrolling and zooming

void PDFViewImpl::Scroll(int dx, int dy, bool) {
  // A scroll that the viewport doesn't carry out, as it reports by false, costs no render.
  if (m_viewport.ScrollBy(dx, dy)) RequestRender();
}

void PDFViewImpl::SetScrollPos(Axis axis, double position) {
  if (m_viewport.ScrollTo(axis, position)) RequestRender();
}

bool PDFViewImpl::SetZoom(double zoom, bool render) {
  return SetZoom(GetViewWidth() / 2, GetViewHeight() / 2, zoom, render);
}

bool PDFViewImpl::SetZoom(int x, int y, double zoom, bool render) {
  if (!DoSetZoom(x, y, zoom, render)) return false;
  if (render) RequestRender();
  return true;
}

bool PDFViewImpl::DoSetZoom(int x, int y, double zoom, bool) {
  // NaN has to be caught here, since std::clamp would let it through.
  if (!GetDoc() || !std::isfinite(zoom) || zoom <= 0) return false;
  zoom = std::clamp(zoom, Viewport::s_min_zoom, Viewport::s_max_zoom);
  // Compared after clamping, so asking for more than the maximum while at it changes nothing. Away
  // from the view's centre the same zoom still goes on to ZoomAt.
  if (std::abs(zoom - GetZoom()) < 1e-8 && x == GetViewWidth() / 2 && y == GetViewHeight() / 2) return false;
  DiscardPicture();
  m_viewport.ZoomAt({1.0 * x, 1.0 * y}, zoom);
  return true;
}

bool PDFViewImpl::SmartZoom(int x, int y) {
  const int number = GetPageNumberFromScreenPt(x, y);
  if (!m_viewport.HasPage(number)) return false;
  DocLock lock(&GetDoc()->GetSDFDoc(), false);
  const Page page = m_viewport.FindPage(number);
  if (!page.IsValid()) return false;
  std::optional<Rect> box =
      FindParagraph(page, ConvScreenPtToPagePt({1.0 * x, 1.0 * y}, number), m_viewport.IsRightToLeft());
  // Only reading the text needs the lock, so it is released before the view moves.
  lock.Unlock();
  if (!box) return false;
  box->Inflate(10);
  const double zoom = GetZoomToFit(m_viewport, *box, number);
  // Zooms only for a visible difference: going from 1.0 to 1.02 gives a ratio of 0.98 and is
  // refused, while 1.0 to 1.5 gives 0.67 and goes ahead.
  return std::min(zoom, GetZoom()) / std::max(zoom, GetZoom()) <= 0.97 && ShowRect(number, *box);
}

// --- Going to pages

bool PDFViewImpl::SetCurrentPage(int page) {
  if (!m_viewport.HasPage(page)) return false;
  // A page that is already current counts as success and keeps its scroll position. The qualified
  // call stays with this class's ShowPagePoint, whatever a subclass may override.
  return page == GetCurrentPage() || PDFViewImpl::ShowPagePoint(page, 0, 0);
}

bool PDFViewImpl::StepRows(int rows) {
  if (!GetDoc()) return false;
  // Widened to 64 bits so that a huge row count can't overflow. With two columns, three rows on
  // from page 5 is page 11, which a document of ten pages cuts to 10.
  const std::int64_t step = std::int64_t{rows} * m_viewport.GetLayout().layout.GetColumnCount();
  // The lower bound is applied last, so the target is 1 even if the page count is 0, a case where
  // std::clamp would be undefined.
  const int target = static_cast<int>(
      std::max<std::int64_t>(std::min<std::int64_t>(GetCurrentPage() + step, GetPageCount()), 1));
  return target != GetCurrentPage() && ShowPagePoint(target, 0, 0);
}

bool PDFViewImpl::ShowPagePoint(int page, double x, double y, bool center) {
  if (!m_viewport.HasPage(page)) return false;
  DiscardPicture();
  m_viewport.GoToPage(page);
  // The point (0, 0) stands for the page itself, with no scrolling within it. Any other point is
  // taken on the current page, so GoToPage has to come first.
  if (x != 0 || y != 0) m_viewport.GoToPoint({x, y}, center);
  RequestRender();
  return true;
}

bool PDFViewImpl::ShowRect(int page, const Rect& rect) {
  if (!SetCurrentPage(page)) return false;
  DiscardPicture();
  // The zoom now comes from the rect and not from fitting a page, so the view mode is set free
  // before SetZoom.
  m_viewport.SetViewMode(e_free_zoom);
  m_viewport.SetZoom(GetZoomToFit(m_viewport, rect, page));
  // Rotation decides which corner of the rect appears at the top left, so the placement is asked
  // for it.
  const Point corner = m_viewport.GetPlacement(page).GetShownCorner(rect);
  return ShowPagePoint(page, corner.x, corner.y);
}

}  // namespace flx::PDF
