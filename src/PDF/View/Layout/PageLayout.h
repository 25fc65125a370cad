#pragma once
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/Rect.h"
#include "PDF/Pages/Page.h"

// Layout units are those of the pages at zoom 1, after rotation, with y growing downwards.
namespace flx::PDF {
class PDFDoc;

enum PagePresentationMode : int {
  e_single_page = 1,
  e_single_continuous = 2,
  // Pairs 1 and 2, 3 and 4, and so on.
  e_facing = 3,
  e_facing_continuous = 4,
  // Page 1 alone, then 2 and 3, and so on.
  e_facing_cover = 5,
  e_facing_continuous_cover = 6,
};

constexpr bool IsContinuous(PagePresentationMode mode) {
  return mode == e_single_continuous || mode == e_facing_continuous || mode == e_facing_continuous_cover;
}
constexpr bool IsFacing(PagePresentationMode mode) {
  return mode >= e_facing && mode <= e_facing_continuous_cover;
}
constexpr bool HasCover(PagePresentationMode mode) {
  return mode == e_facing_cover || mode == e_facing_continuous_cover;
}

struct PagePlacement {
  // These take the page's space. A rectangle turned as it is shown, and normalised.
  Rect Turn(const Rect& rect) const;
  // The nearest point of the page.
  Common::Point Clamp(Common::Point point) const;
  // The corner that is shown at the top left, clamped.
  Common::Point GetShownCorner(const Rect& rect) const;
  Rect GetRect() const { return {x, y, x + width, y + height}; }

  // 0 in an empty cell; -1 for no page.
  int page_number = -1;
  // The top left corner.
  double x = 0, y = 0;
  double width = 0, height = 0;
  // The page's own.
  Page::Rotate rotation = Page::e_0;
  // They leave the position out.
  Common::Matrix2D page_to_layout, layout_to_page;
  // What the row's alignment adds to x; 0 until GetVisiblePages stored it.
  double horizontal_shift = 0;
  // In the page's own space, normalised.
  Rect box;
};

// The pages of a document in a grid, without space between them. Takes the document's shared lock to read
// them; guarding the layout itself is up to the view.
class PageLayout {
public:
  struct Size {
    double width, height;
  };

  // Lays all pages out for a continuous mode. For the others it only empties the grid, and LayoutCurrentPage
  // follows. Throws for a document without pages.
  void SetPagePresentationMode(PagePresentationMode mode);
  // The page or its pair, for the modes that aren't continuous. No rows or columns when there is no such
  // page.
  void LayoutCurrentPage(PagePresentationMode mode, int page_number);

  Size GetPageSize(const Page& page) const;
  // Fills in all but the position. False when there is no such page.
  bool MeasurePage(PagePlacement& placement, int page_number) const;
  bool IsPageInGrid(int page_number) const;
  // Measures the page again. No cell moves.
  void UpdatePage(const Page& page, int page_number);
  // The same, but false and nothing changes when the page no longer fits its cell.
  bool Remeasure(int page_number);
  // For the continuous modes: lays all pages out again, and reads only this one. Placeholders take its size.
  void Rearrange(int page_number, const std::function<bool(int)>& is_placeholder);

  PagePresentationMode GetPagePresentationMode() const { return m_mode; }
  double GetTotalWidth() const { return m_total_width; }
  double GetTotalHeight() const { return m_total_height; }
  // From before the last LayoutCurrentPage.
  double GetPreviousTotalHeight() const { return m_previous_total_height; }
  int GetColumnCount() const { return static_cast<int>(m_column_edges.size()); }
  int GetRowCount() const { return static_cast<int>(m_row_edges.size()); }
  // The right edge of each column, and the bottom edge of each row.
  std::span<const double> GetColumnEdges() const { return m_column_edges; }
  std::span<const double> GetRowEdges() const { return m_row_edges; }

  // Set these before a layout is made.
  const PDFDoc* doc = nullptr;
  Page::Box page_box = Page::e_crop;
  Page::Rotate view_rotation = Page::e_0;
  // Continuous pairs are packed to the left (below 0) or the right (above 0), or meet between the columns.
  int pair_alignment = 0;
  bool right_to_left = false;

private:
  friend class PageLayoutView;
  struct CellPosition {
    int row, column;
  };

  std::optional<CellPosition> FindCell(int page_number) const;
  std::size_t GetIndex(CellPosition cell) const { return cell.row * m_column_edges.size() + cell.column; }
  void Measure(PagePlacement& placement, const Page& page, int page_number) const;
  void MeasureAllPages();
  void LayoutMeasuredPages();
  void LayoutColumn();
  void LayoutPairs();
  void PlacePair(PagePlacement& left, PagePlacement& right, bool is_cover) const;
  void LayoutCurrentPair(const PagePlacement& page);
  void AddRow(double height);
  void SetColumnEdges(std::vector<double> edges);

  PagePresentationMode m_mode = e_single_continuous;
  double m_total_width = 0;
  double m_total_height = 0;
  double m_previous_total_height = 0;
  std::vector<double> m_column_edges = {0};
  std::vector<double> m_row_edges;
  // Row by row, each from left to right.
  std::vector<PagePlacement> m_cells;
};

// A layout as a view shows it, with spacing and margins. A copy shares nothing but the document, so that
// another thread can draw from it.
class PageLayoutView {
public:
  // Also for a page outside the current pair, which stands where it would in its own.
  PagePlacement GetPagePlacement(int page_number, bool with_margin) const;
  // With the shift of its row, whether that was stored or not.
  PagePlacement GetAlignedPlacement(int page_number, bool with_margin) const;
  // The pages that overlap the rectangle, row by row in reading order.
  std::vector<PagePlacement> FindPages(const Rect& rect) const;
  // The same. False when there are none.
  bool GetVisiblePages(const Rect& rect, std::vector<PagePlacement>& pages, bool store_shift);

  PagePresentationMode mode = e_single_continuous;
  double zoom = 1;
  // Of pages narrower than their single column: left (below 0), centred, or right (above 0).
  int row_alignment = 0;
  bool right_to_left = false;
  // In device pixels.
  double column_spacing = 10, row_spacing = 10;
  double horizontal_margin = 10, vertical_margin = 10;
  PageLayout layout;

private:
  // The first row that ends at or below y; the number of rows when none does.
  int FindRow(double y) const;
  double GetRowShift(int row) const;
  void AddSpacing(PagePlacement& placement, PageLayout::CellPosition cell, bool with_margin) const;
};

}  // namespace flx::PDF
