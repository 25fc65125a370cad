/*
 * Copies the rows of a shape into two flat arrays, spans and covers, and hands them out again row
 * by row. The constructor takes rows from top to bottom, since the row index only grows downwards.
 * A span keeps either one cover for its whole length or a pointer into the cover array.
 * RegionReader plays the stored rows back as a shape, so a region can itself be combined with
 * another one.
 */
#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"

#include <algorithm>
#include <climits>

namespace flx::PDF {

ClipRegion::ClipRegion(ICoverage& shape) {
  m_row_starts.reserve(shape.Rewind().Height() + 1);
  for (CoverRow row; shape.NextRow(INT_MIN, row);) AddRow(row);
  m_row_starts.push_back(m_spans.size());

  // The covers have their final place only now. Until here, a cover of 0 told the spans that own some.
  const std::uint8_t* covers = m_covers.data();
  // Spans and covers were appended in the same order, so one running pointer finds them all.
  // Pointers taken earlier would dangle once the vector grew.
  for (Span& span : m_spans) {
    if (span.cover != 0) continue;
    span.covers = covers;
    covers += span.len;
  }
}

void ClipRegion::AddRow(const CoverRow& row) {
  const std::size_t start = m_spans.size();
  m_row_starts.push_back(start);
  for (const Span& span : row.spans) {
    if (span.covers) {
      AddCovers(span);
    } else {
      AddSolid(span.x, span.len, span.cover);
    }
  }
  if (m_spans.size() == start) return m_row_starts.pop_back();
  m_bounds = Union(m_bounds, {m_spans[start].x, row.y, m_spans.back().x + m_spans.back().len, row.y + 1});
  // Gives skipped rows this row's start, which leaves them empty. With two spans in row 10 and the
  // next in row 13, the starts become 0, 2, 2, 2.
  m_row_starts.resize(m_bounds.Height(), start);
}

// Empty and full pixels at the ends are split off: long solid runs are what makes clipping cheap.
void ClipRegion::AddCovers(const Span& span) {
  const std::uint8_t* covers = span.covers;
  int first = 0, end = span.len;
  while (first < end && covers[first] == 0) ++first;
  while (first < end && covers[end - 1] == 0) --end;
  int edge = first, edge_end = end;
  while (edge < edge_end && covers[edge] == 255) ++edge;
  while (edge < edge_end && covers[edge_end - 1] == 255) --edge_end;

  // Covers 0, 255, 128, 255, 0 at x = 10 become solid pixels at 11 and 13 and one stored cover at
  // 12.
  AddSolid(span.x + first, edge - first, 255);
  if (edge < edge_end) {
    m_spans.push_back({span.x + edge, edge_end - edge, nullptr, 0});
    m_covers.insert(m_covers.end(), covers + edge, covers + edge_end);
  }
  AddSolid(span.x + edge_end, end - edge_end, 255);
}

void ClipRegion::AddSolid(int x, int len, std::uint8_t cover) {
  if (len == 0 || cover == 0) return;
  // Only a span of the same row may grow, so the row's start is checked first.
  Span* last = m_spans.size() > m_row_starts.back() ? &m_spans.back() : nullptr;
  if (last && last->cover == cover && last->x + last->len == x) {
    last->len += len;
  } else {
    m_spans.push_back({x, len, nullptr, cover});
  }
}

bool ClipRegion::IsRectangle() const {
  const auto fills_row = [this](const Span& span) {
    return span.cover == 255 && span.len == m_bounds.Width();
  };
  // Relies on AddSolid having joined touching full runs into one span per row.
  return std::ssize(m_spans) == m_bounds.Height() && std::all_of(m_spans.begin(), m_spans.end(), fills_row);
}

CoverRow ClipRegion::FindRow(int y) const {
  if (y < m_bounds.y1 || y >= m_bounds.y2) return {y, {}};
  const std::size_t index = y - m_bounds.y1;
  return {y, {m_spans.data() + m_row_starts[index], m_spans.data() + m_row_starts[index + 1]}};
}

std::size_t ClipRegion::byte_size() const {
  std::size_t size = 0;
  for (int y = m_bounds.y1; y < m_bounds.y2; ++y) size += FindRow(y).spans.empty() ? 0 : 12;
  for (const Span& span : m_spans) size += 8 + (span.covers ? span.len : 1);
  return size;
}

IntBox RegionReader::Rewind() {
  m_next_row = m_region.bounds().y1;
  return m_region.bounds();
}

bool RegionReader::NextRow(int min_y, CoverRow& row) {
  m_next_row = std::max(m_next_row, min_y);
  while (m_next_row < m_region.bounds().y2) {
    row = m_region.FindRow(m_next_row++);
    if (!row.spans.empty()) return true;
  }
  return false;
}

}  // namespace flx::PDF
