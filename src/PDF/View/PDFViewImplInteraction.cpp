// What a reader does with the pages that a view shows: selects, searches, and points at things.
#include "Common/Numbers.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/TextSearch.h"
#include "PDF/View/Interaction/AnnotHitTest.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {

using Common::Point;

namespace {

Rect Span(Point first, Point second) { return {first.x, first.y, second.x, second.y}; }

}  // namespace

// Gives nothing where no page lies under the screen point, so callers needn't check the page
// number again.
std::optional<PDFViewImpl::PagePoint> PDFViewImpl::FindPagePoint(double x, double y) const {
  const int page = GetPageNumberFromScreenPt(x, y);
  if (!m_viewport.HasPage(page)) return std::nullopt;
  return PagePoint{page, ConvScreenPtToPagePt({x, y}, page)};
}

// --- Selecting

bool PDFViewImpl::SelectByPoints(TextSelectionMode mode, double x1, double y1, double x2, double y2,
                                 bool snap_start, bool snap_end) {
  // Rectangles are selected on the canvas, so their corners may lie between pages or span several.
  // A flow selection needs a page under both of its ends.
  if (mode != e_select_flow) {
    return m_selection.SelectCanvasRect(
        Span(m_viewport.ScreenToCanvas({x1, y1}), m_viewport.ScreenToCanvas({x2, y2})));
  }
  const std::optional<PagePoint> from = FindPagePoint(x1, y1), to = FindPagePoint(x2, y2);
  return from && to &&
         m_selection.SelectFlow({from->page, from->point, snap_start}, {to->page, to->point, snap_end});
}

bool PDFViewImpl::SelectByPagePoints(bool all_pages, TextSelectionMode mode, double x1, double y1, double x2,
                                     double y2, int page1, int page2) {
  // The first case that fits wins: all_pages ignores the mode and the points, and a flow takes its
  // ends in page coordinates.
  if (all_pages) return m_selection.SelectAll();
  if (mode == e_select_flow) return m_selection.SelectFlow({page1, {x1, y1}}, {page2, {x2, y2}});
  if (page1 == page2) return m_selection.SelectPageRect(page1, {x1, y1, x2, y2});
  // Two pages have separate coordinate systems, so both corners move to the canvas, which they
  // share. That conversion needs both pages to exist.
  return m_viewport.HasPage(page1) && m_viewport.HasPage(page2) &&
         m_selection.SelectCanvasRect(
             Span(ConvPagePtToCanvasPt({x1, y1}, page1), ConvPagePtToCanvasPt({x2, y2}, page2)));
}

bool PDFViewImpl::SetSelection(const PageSelection& selection) {
  if (!m_selection.Select(selection)) return false;
  ShowSelection();
  return true;
}

bool PDFViewImpl::SelectByHighlights(const Highlights& highlights) {
  if (!m_selection.Select(highlights)) return false;
  ShowSelection();
  return true;
}

// Call this only after a selection has succeeded, since front() needs at least one quad. The
// search hears of the current page last, as scrolling to the quad may have changed it.
void PDFViewImpl::ShowSelection() {
  const PageSelection first = GetSelection(0);
  EnsureQuadVisible(first.page, first.quads.front());
  m_search.OnMatchShown(GetCurrentPage());
}

void PDFViewImpl::EnsureQuadVisible(int page, const QuadPoint& quad) {
  if (!m_viewport.HasPage(page)) return;
  // Works out the page's matrix anew at each call, because SetCurrentPage may move the view
  // between the two tests below.
  const auto is_in_sight = [&] {
    const Rect inside(1, 1, GetViewWidth(), GetViewHeight());
    return inside.ContainsRect(GetQuadBBox(quad).Transform(GetPageToScreenMatrix(page)));
  };
  // Turning to the page goes to its top, from where the quad may be out of sight again.
  if (is_in_sight() && SetCurrentPage(page) && is_in_sight()) return;
  const Point center = m_viewport.GetPlacement(page).Clamp(GetQuadCenter(quad));
  ShowPagePoint(page, center.x, center.y, true);
}

// --- Searching

void PDFViewImpl::FindText(const UString& pattern, bool match_case, bool whole_words, bool search_up,
                           bool is_regex) {
  std::uint32_t mode = 0;
  if (match_case) mode |= TextSearch::CaseSensitive;
  if (whole_words) mode |= TextSearch::WholeWord;
  if (search_up) mode |= TextSearch::SearchUp;
  if (is_regex) mode |= TextSearch::RegularExpression;
  // The callback is copied, so replacing it in m_callbacks later doesn't affect a search already
  // begun.
  const auto report = [callback = m_callbacks.find_text](bool found, PageSelection match) {
    if (callback) callback.proc(found, std::move(match), callback.data);
  };
  m_search.Find({pattern, mode, GetCurrentPage(), report});
}

// --- Pointing

SDF::Obj* PDFViewImpl::FindAnnotationAt(int x, int y, double tolerance, double min_line_width) const {
  const std::optional<PagePoint> at = FindPagePoint(x, y);
  const Page page = at ? m_viewport.FindPage(at->page) : Page();
  if (!page.IsValid()) return nullptr;
  // The tolerances come in screen units and the test runs in page units: at zoom 2, a tolerance of
  // 6 becomes 3.
  return HitTestAnnots(page, {at->point, tolerance / GetZoom(), min_line_width / GetZoom()});
}

LinkDetector::LinkInfo PDFViewImpl::GetLinkAt(int x, int y) const {
  const std::optional<PagePoint> at = FindPagePoint(x, y);
  if (!at) return {};
  // The lock covers both finding the page and looking for links on it.
  const DocLock lock(&GetDoc()->GetSDFDoc(), false);
  const Page page = m_viewport.FindPage(at->page);
  if (!page.IsValid()) return {};
  return m_links.GetLinkAt(page, Common::SaturatedInteger<int>(at->point.x),
                           Common::SaturatedInteger<int>(at->point.y));
}

}  // namespace flx::PDF
