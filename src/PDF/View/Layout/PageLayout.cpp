/*
 * Measures the pages of a document, places them in a grid of rows and columns, and tells where
 * they stand once spacing, margins and alignment are added. Sizes come from a page's box and both
 * rotations, and the edges of rows and columns are kept as running sums. The continuous modes
 * measure all pages at once, the others just the current page or pair. FindCell turns a page
 * number into a cell by arithmetic alone, so the layout functions must store cells in the order it
 * expects.
 */
#include "PDF/View/Layout/PageLayout.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {

namespace {

// Page number 0 marks a gap: FindPages passes over it, and FindCell answers nothing for numbers
// below 1.
PagePlacement MakeEmptyCell() {
  PagePlacement cell;
  cell.page_number = 0;
  return cell;
}

DocLock LockForReading(const PDFDoc* doc) { return {doc ? &doc->GetSDFDoc() : nullptr, false}; }

}  // namespace

Rect PagePlacement::Turn(const Rect& rect) const {
  Rect turned = rect.Transform(page_to_layout);
  turned.Normalize();
  return turned;
}

Common::Point PagePlacement::Clamp(Common::Point point) const {
  return {Common::Clip(point.x, box.x1, box.x2), Common::Clip(point.y, box.y1, box.y2)};
}

Common::Point PagePlacement::GetShownCorner(const Rect& rect) const {
  const Rect turned = Turn(rect);
  Common::Point corner = {turned.x1, turned.y1};
  layout_to_page.Map(corner.x, corner.y);
  return Clamp(corner);
}

// --- Pages

void PageLayout::Measure(PagePlacement& placement, const Page& page, int page_number) const {
  Rect box = page.GetBox(page_box);
  box.Normalize();
  placement.page_number = page_number;
  placement.box = Rect(box.x1, box.y1, box.x2, box.y2);
  placement.rotation = page.GetRotation();
  placement.page_to_layout = IMPL_FLX_PageGetDefaultMatrix(page.GetSDFObj(), true, box, view_rotation);
  placement.layout_to_page = placement.page_to_layout.Inverse();

  // Zoom calculations divide by these sizes, so a box thinner than 1 is widened first. The stored
  // box and the matrices keep the original.
  if (box.x2 - box.x1 < 1 || box.y2 - box.y1 < 1) box.Inflate(1);
  placement.width = box.x2 - box.x1;
  placement.height = box.y2 - box.y1;
  // An odd number of quarter turns lays the page on its side: 1 of its own and 2 of the view make
  // 3, so 600 by 800 becomes 800 by 600.
  if ((placement.rotation + view_rotation) % 2 == 1) std::swap(placement.width, placement.height);
}

PageLayout::Size PageLayout::GetPageSize(const Page& page) const {
  const DocLock lock = LockForReading(doc);
  PagePlacement placement;
  Measure(placement, page, 0);
  return {placement.width, placement.height};
}

bool PageLayout::MeasurePage(PagePlacement& placement, int page_number) const {
  if (!doc || page_number < 1) return false;
  const DocLock lock = LockForReading(doc);
  // A page tree that is a single page fails when it is asked for others.
  if (static_cast<std::uint32_t>(page_number) > doc->GetPageCount()) return false;
  const PageIterator page = doc->GetPageIterator(page_number);
  if (page == doc->PageEnd()) return false;
  Measure(placement, *page, page_number);
  return true;
}

void PageLayout::UpdatePage(const Page& page, int page_number) {
  const DocLock lock = LockForReading(doc);
  const std::optional<CellPosition> cell = FindCell(page_number);
  PagePlacement outside;
  PagePlacement& placement = cell ? m_cells[GetIndex(*cell)] : outside;
  Measure(placement, page, page_number);
  m_total_width = std::max(m_total_width, placement.width);
}

bool PageLayout::Remeasure(int page_number) {
  if (!IsPageInGrid(page_number)) return true;
  PagePlacement& cell = m_cells[GetIndex(*FindCell(page_number))];
  // Starting from a copy keeps the position and the shift. If the page can't be measured, the copy
  // stays equal to the cell and counts as fitting.
  PagePlacement measured = cell;
  MeasurePage(measured, page_number);
  constexpr double tolerance = 0.0001;
  const bool fits = std::abs(measured.width - cell.width) <= tolerance &&
                    std::abs(measured.height - cell.height) <= tolerance;
  if (fits) cell = measured;
  return fits;
}

// --- The grid

std::optional<PageLayout::CellPosition> PageLayout::FindCell(int page_number) const {
  const int columns = GetColumnCount();
  if (page_number < 1 || columns == 0) return std::nullopt;
  // With a cover, cell 0 is empty and page 1 has index 1. Page 4 in plain pairs has index 3: row
  // 1, column 1, or column 0 from right to left. The modes that aren't continuous put any page in
  // row 0, so IsPageInGrid must tell whether it is really there.
  const int index = HasCover(m_mode) ? page_number : page_number - 1;
  const int row = IsContinuous(m_mode) ? index / columns : 0;
  if (row >= GetRowCount()) return std::nullopt;
  return CellPosition{row, right_to_left ? columns - 1 - index % columns : index % columns};
}

bool PageLayout::IsPageInGrid(int page_number) const {
  const std::optional<CellPosition> cell = FindCell(page_number);
  return cell && m_cells[GetIndex(*cell)].page_number == page_number;
}

void PageLayout::AddRow(double height) {
  m_total_height += height;
  m_row_edges.push_back(m_total_height);
}

void PageLayout::SetColumnEdges(std::vector<double> edges) {
  m_total_width = edges.back();
  m_column_edges = std::move(edges);
}

// --- Continuous modes

void PageLayout::SetPagePresentationMode(PagePresentationMode mode) {
  m_mode = mode;
  const DocLock lock = LockForReading(doc);
  const std::uint32_t page_num = doc ? doc->GetPageCount() : 0;
  FLX_CHECK(page_num>0, "The document has no pages");
  m_total_width = m_total_height = 0;
  if (!IsContinuous(m_mode)) {
    std::fill(m_column_edges.begin(), m_column_edges.end(), 0);
    std::fill(m_row_edges.begin(), m_row_edges.end(), 0);
    std::fill(m_cells.begin(), m_cells.end(), MakeEmptyCell());
    return;
  }
  MeasureAllPages();
  LayoutMeasuredPages();
}

void PageLayout::Rearrange(int page_number, const std::function<bool(int)>& is_placeholder) {
  PagePlacement measured;
  if (!MeasurePage(measured, page_number)) return;
  for (PagePlacement& cell : m_cells) {
    const int number = cell.page_number;
    if (number != page_number && (number < 1 || !is_placeholder(number))) continue;
    cell = measured;
    cell.page_number = number;
  }
  // Back into the order of the pages.
  for (std::size_t i = 0; right_to_left && IsFacing(m_mode) && i < m_cells.size(); i += 2)
    std::swap(m_cells[i], m_cells[i + 1]);
  // LayoutPairs swaps the pairs for right to left itself, so it must get them unswapped; otherwise
  // the pages would end up in the wrong columns.
  LayoutMeasuredPages();
}

void PageLayout::LayoutMeasuredPages() {
  m_row_edges.clear();
  m_total_height = 0;
  if (m_mode == e_single_continuous) {
    LayoutColumn();
  } else {
    LayoutPairs();
  }
}

// The grid grows with the pages that are really there: a file may claim billions.
void PageLayout::MeasureAllPages() {
  // The empty cell ahead of a cover puts page 1 at index 1, where FindCell looks for it.
  m_cells.assign(HasCover(m_mode) ? 1 : 0, MakeEmptyCell());
  PageIterator itr = doc->GetPageIterator();
  const PageIterator end = doc->PageEnd();
  FLX_CHECK(itr!=end, "The document has no pages");
  for (int page_number = 1; itr != end; ++itr) Measure(m_cells.emplace_back(), *itr, page_number++);
}

void PageLayout::LayoutColumn() {
  double width = 0;
  for (PagePlacement& cell : m_cells) {
    width = std::max(width, cell.width);
    // x stays 0 even for a narrow page; the view adds its alignment later. Heights of 800 and 600
    // give y of 0 and 800, and row edges of 800 and 1400.
    cell.y = m_total_height;
    AddRow(cell.height);
  }
  SetColumnEdges({width});
}

void PageLayout::LayoutPairs() {
  if (m_cells.size() % 2 == 1) m_cells.push_back(MakeEmptyCell());
  // The gap beside a cover is as wide as the cover.
  double first_width = HasCover(m_mode) ? m_cells[1].width : 0, second_width = 0;
  for (std::size_t i = 0; i < m_cells.size(); i += 2) {
    PagePlacement &first = m_cells[i], &second = m_cells[i + 1];
    first_width = std::max(first_width, first.width);
    second_width = std::max(second_width, second.width);
    first.y = second.y = m_total_height;
    AddRow(std::max(first.height, second.height));
    if (right_to_left) std::swap(first, second);
  }
  // From right to left the second pages fill the left column. Pairs are placed in a second pass,
  // because x depends on the widest page of each column: a cover of 600, then pages of 500 and
  // 550, give edges of 600 and 1200.
  SetColumnEdges({right_to_left ? second_width : first_width, first_width + second_width});
  for (std::size_t i = 0; i < m_cells.size(); i += 2)
    PlacePair(m_cells[i], m_cells[i + 1], HasCover(m_mode) && i == 0);
}

void PageLayout::PlacePair(PagePlacement& left, PagePlacement& right, bool is_cover) const {
  // Take pages of 400 and 500, a total of 1200 and a column edge at 600. Aligned 0, they start at
  // 200 and 600 and meet at the edge; below 0, at 0 and 400; above 0, at 300 and 700.
  if (pair_alignment == 0 || is_cover) {
    right.x = m_column_edges[0];
  } else {
    right.x = pair_alignment < 0 ? left.width : m_total_width - right.width;
  }
  left.x = is_cover && pair_alignment != 0 ? 0 : right.x - left.width;
}

// --- The other modes

void PageLayout::LayoutCurrentPage(PagePresentationMode mode, int page_number) {
  m_mode = mode;
  if (!doc) return;
  m_previous_total_height = m_total_height;
  const DocLock lock = LockForReading(doc);
  if (IsContinuous(m_mode)) return;

  // Emptied before the page is measured, so that a missing page leaves no columns and FindCell
  // finds nothing.
  m_column_edges.clear();
  m_row_edges.clear();
  m_cells.clear();
  PagePlacement page;
  if (!MeasurePage(page, page_number)) return;
  m_total_height = 0;
  if (mode == e_single_page) {
    m_cells = {page};
    SetColumnEdges({page.width});
    AddRow(page.height);
  } else {
    LayoutCurrentPair(page);
  }
}

void PageLayout::LayoutCurrentPair(const PagePlacement& page) {
  // Page 5 is the first of 5 and 6 in plain pairs, and the second of 4 and 5 with a cover. Page 1
  // with a cover asks for page 0, which MeasurePage refuses, so it stands beside a gap.
  const bool is_first = (page.page_number % 2 == 0) == HasCover(m_mode);
  PagePlacement other = MakeEmptyCell();
  // A page without a partner leaves a gap as wide as itself.
  const bool has_partner = MeasurePage(other, page.page_number + (is_first ? 1 : -1));
  const double other_width = has_partner ? other.width : page.width;

  const bool is_left = is_first != right_to_left;
  m_cells = {is_left ? page : other, is_left ? other : page};
  m_cells[1].x = is_left ? page.width : other_width;
  SetColumnEdges({m_cells[1].x, page.width + other_width});
  AddRow(std::max(page.height, other.height));
}

// --- The view

void PageLayoutView::AddSpacing(PagePlacement& placement, PageLayout::CellPosition cell,
                                bool with_margin) const {
  // Spacing and margin are pixels, so they shrink in layout units as the zoom grows: at zoom 2,
  // column 1 with both at 10 moves by (10 + 10) / 2 = 10.
  placement.x += (cell.column * column_spacing + (with_margin ? horizontal_margin : 0)) / zoom +
                 placement.horizontal_shift;
  placement.y += (cell.row * row_spacing + (with_margin ? vertical_margin : 0)) / zoom;
}

PagePlacement PageLayoutView::GetPagePlacement(int page_number, bool with_margin) const {
  const std::optional<PageLayout::CellPosition> cell = layout.FindCell(page_number);
  if (!cell) return {};
  PagePlacement placement;
  if (layout.IsPageInGrid(page_number)) {
    placement = layout.m_cells[layout.GetIndex(*cell)];
  } else if (!layout.MeasurePage(placement, page_number)) {
    return {};
  }
  AddSpacing(placement, *cell, with_margin);
  return placement;
}

PagePlacement PageLayoutView::GetAlignedPlacement(int page_number, bool with_margin) const {
  PagePlacement placement = GetPagePlacement(page_number, with_margin);
  if (!layout.IsPageInGrid(page_number)) return placement;
  const double shift = GetRowShift(layout.FindCell(page_number)->row);
  // x already holds the stored shift, so just the difference is added: with a shift of 50, x moves
  // by 50 if 0 was stored and by nothing if 50 was.
  placement.x += shift - std::exchange(placement.horizontal_shift, shift);
  return placement;
}

int PageLayoutView::FindRow(double y) const {
  const std::span<const double> edges = layout.GetRowEdges();
  const auto ends_above = [&](const double& edge) {
    // The row number is worked out from the edge's address, so the edge must come by reference.
    // Rows of 800 with margin and spacing of 10 at zoom 1 end at 810 and 1620, so y = 815, in the
    // gap, gives row 1.
    const auto row = static_cast<double>(&edge - edges.data());
    return edge + (row * row_spacing + vertical_margin) / zoom < y;
  };
  return static_cast<int>(std::partition_point(edges.begin(), edges.end(), ends_above) - edges.begin());
}

double PageLayoutView::GetRowShift(int row) const {
  // Pairs were already aligned by the layout. For a page of 500 in a column of 600 the room is
  // 100: centred it moves by 50, to the right by 100.
  if (row_alignment < 0 || mode >= e_facing) return 0;
  double room = layout.GetTotalWidth();
  for (int column = 0; column < layout.GetColumnCount(); ++column)
    room -= layout.m_cells[layout.GetIndex({row, column})].width;
  return row_alignment == 0 ? room / 2 : room;
}

// Both cells of a row are tested, since a packed page may lie outside its column.
std::vector<PagePlacement> PageLayoutView::FindPages(const Rect& rect) const {
  std::vector<PagePlacement> pages;
  const int columns = layout.GetColumnCount();
  const int last_row = std::min(FindRow(rect.y2), layout.GetRowCount() - 1);
  for (int row = FindRow(rect.y1); row <= last_row; ++row) {
    for (int i = 0; i < columns; ++i) {
      const PageLayout::CellPosition position = {row, right_to_left ? columns - 1 - i : i};
      PagePlacement page = layout.m_cells[layout.GetIndex(position)];
      if (page.page_number < 1) continue;
      page.horizontal_shift = GetRowShift(row);
      AddSpacing(page, position, true);
      if (Rect().IntersectRect(rect, page.GetRect())) pages.push_back(page);
    }
  }
  return pages;
}

bool PageLayoutView::GetVisiblePages(const Rect& rect, std::vector<PagePlacement>& pages, bool store_shift) {
  pages = FindPages(rect);
  for (const PagePlacement& page : pages) {
    // Once the shift is written into the grid, GetPagePlacement includes it as well.
    if (store_shift && layout.IsPageInGrid(page.page_number))
      layout.m_cells[layout.GetIndex(*layout.FindCell(page.page_number))].horizontal_shift =
          page.horizontal_shift;
  }
  return !pages.empty();
}

}  // namespace flx::PDF
