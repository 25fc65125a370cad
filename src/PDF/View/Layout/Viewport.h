#pragma once
#include <array>
#include <atomic>
#include <functional>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"
#include "PDF/View/Layout/PageLayout.h"

namespace flx::PDF {

// How the zoom is chosen.
enum PageViewMode : int { e_fit_page, e_fit_width, e_fit_height, e_free_zoom };

enum Axis : int { e_horizontal, e_vertical };

double GetOverlapArea(const Rect& first, const Rect& second);

// Which part of a document a view shows, and how large: layout, zoom, scroll position and current page. It
// draws nothing and tells nobody. A copy shares only the document, so other states can be tried on one.
//
// There are four spaces. Canvas units are those of the layout, with spacing and margins; canvas pixels are
// those times the zoom; the screen is canvas pixels less the scroll position; and each page has its own.
class Viewport {
public:
  static constexpr double s_min_zoom = 0.01, s_max_zoom = 500;

  // --- The document and its layout

  // Shows page 1. Throws, and is left without a document, when a continuous mode finds no pages.
  void SetDoc(PDFDoc& doc);
  void ClearDoc();
  PDFDoc* GetDoc() const { return mp_doc; }
  int GetPageCount() const { return m_page_count; }
  // After the document's pages have changed.
  void ReloadPages();
  // After a download has put the page in place of a placeholder. True when that moved others.
  bool RemeasurePage(int page, const std::function<bool(int)>& is_placeholder);
  // Lets the function move pages, and then scrolls so that the current one is where it was in the view.
  void KeepingPlace(const std::function<void()>& change);

  const PageLayoutView& GetLayout() const { return m_view; }
  PagePresentationMode GetPresentationMode() const { return m_view.mode; }
  void SetPresentationMode(PagePresentationMode mode);
  Page::Rotate GetRotation() const { return m_view.layout.view_rotation; }
  // Clockwise; may be negative.
  void Rotate(int quarter_turns);

  // These count from the next layout on.
  void SetSpacing(int column_spacing, int row_spacing, int horizontal_margin, int vertical_margin);
  void SetRightToLeft(bool right_to_left);
  bool IsRightToLeft() const { return m_view.right_to_left; }
  // Of a canvas smaller than the view: at the start (below 0), centred, or at the end (above 0).
  void SetAlignment(Axis axis, int alignment);
  int GetAlignment(Axis axis) const { return m_alignment[axis]; }
  // The current page alone fills the view.
  void SetBarePage(bool is_bare) { m_is_bare_page = is_bare; }
  bool IsBarePage() const { return m_is_bare_page; }

  // --- Size and zoom

  void SetSize(int width, int height);
  int GetWidth() const { return m_size[e_horizontal]; }
  int GetHeight() const { return m_size[e_vertical]; }
  // Whether there is a document, and room to show it.
  bool CanShow() const { return mp_doc && GetWidth() > 0 && GetHeight() > 0; }
  // In pixels, with spacing and margins.
  double GetLayoutSize(Axis axis) const { return GetGaps(axis) + GetZoom() * GetContentSize(axis); }

  PageViewMode GetViewMode() const { return m_view_mode; }
  void SetViewMode(PageViewMode mode);
  double GetZoom() const { return m_view.zoom; }
  // Every zoom is set here. It is cut so that the canvas fits 32 bits; what is no positive number is ignored.
  void SetZoom(double zoom);
  // A free zoom, with which the point of the screen keeps showing the same.
  void ZoomAt(Common::Point screen_point, double zoom);
  // The zoom at which so much of a page fills the view; the sides are those on the screen.
  double GetZoomToFit(double width, double height) const;
  // Fits the zoom again, in continuous modes only with `force`, and brings the scroll position into range.
  void UpdateLayout(bool force);

  // --- Position

  // In canvas units; negative where a small canvas is moved away from the edge.
  double GetScroll(Axis axis) const { return m_scroll[axis]; }
  // Both take pixels and go as far as the canvas allows. False when nothing moved.
  bool ScrollBy(int dx, int dy);
  bool ScrollTo(Axis axis, double position);

  // 0 without a document. This alone may be asked on any thread.
  int GetCurrentPage() const { return m_current_page; }
  bool HasPage(int page) const { return page >= 1 && page <= m_page_count; }
  // Not valid when the document has lost the page since it was laid out.
  Page FindPage(int page) const;
  // The other page of its pair; -1 for none.
  int GetFacingPage(int page) const;
  // Makes the page, which exists, current and goes to its top.
  void GoToPage(int page);
  // Brings a point of the current page to the view's top left corner or its centre. One outside the page
  // stands for the page's top left corner.
  void GoToPoint(Common::Point page_point, bool center);
  // Another page becomes current once clearly more of it is seen.
  void UpdateCurrentPage();

  // --- What lies where. A page that doesn't exist stands for the current one.

  // In canvas units.
  Rect GetVisibleRect() const;
  // In canvas pixels. Pictures begin on whole ones, so that those made at different times join.
  IntBox GetVisiblePixels() const;
  std::vector<PagePlacement> FindPages(const Rect& canvas_rect) const;
  // -1 unless exactly one page lies there.
  int FindPage(Common::Point canvas_point) const;
  PagePlacement GetPlacement(int page) const;
  // Empty for a page that the presentation mode doesn't show now.
  Rect GetPageRectOnCanvas(int page) const;

  Common::Point ScreenToCanvas(Common::Point point) const;
  Common::Point CanvasToScreen(Common::Point point) const;
  Common::Point CanvasToPage(Common::Point point, int page) const;
  Common::Point PageToCanvas(Common::Point point, int page) const;
  Common::Matrix2D GetPageToScreenMatrix(int page) const;

private:
  // One for each axis.
  using Pair = std::array<double, 2>;
  // An atomic number that can be copied.
  struct SharedNumber : std::atomic<int> {
    using atomic::operator=;
    SharedNumber() = default;
    SharedNumber(const SharedNumber& other) : atomic(other.load()) {}
    SharedNumber& operator=(const SharedNumber& other) {
      store(other);
      return *this;
    }
  };

  double GetContentSize(Axis axis) const;
  // Spacing and margins, in pixels.
  double GetGaps(Axis axis) const;
  // In canvas units, as is the next.
  Pair GetExtents() const;
  // Negative when the canvas is smaller than the view.
  double GetMaxScroll(Axis axis) const;
  // The scroll position that shows the page's corner, a margin away from the view's.
  Pair GetPageScroll(int page) const;
  void LayoutPages();
  void FitZoom();
  void UpdateLayout(bool force, const Pair& old_extents);
  void SettleScroll(Axis axis, double old_extent);

  PDFDoc* mp_doc = nullptr;
  PageLayoutView m_view;
  PageViewMode m_view_mode = e_fit_width;
  int m_page_count = 0;
  SharedNumber m_current_page;
  std::array<int, 2> m_size = {};
  std::array<int, 2> m_alignment = {};
  Pair m_scroll = {};
  bool m_is_bare_page = false;
};

}  // namespace flx::PDF
