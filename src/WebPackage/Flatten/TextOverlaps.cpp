/*
 * Keeps the boxes of texts in a grid over the page, and for each text the earlier ones it lies on.
 * Add searches the grid before it enters the new text, so these links point backwards only;
 * Include follows them and unites the boxes into the area. When the work grows too large, GiveUp
 * makes the whole page the area for good.
 */
#include "WebPackage/Flatten/TextOverlaps.h"

#include <algorithm>

#include "Common/Numbers.h"

namespace flx::PDF {
namespace {

// Lines of text are wide and low.
constexpr int s_cell_columns = 16, s_cell_rows = 64;
// Both are totals for the page: entries bound the memory, visits the time.
constexpr std::uint64_t s_max_entries = 4'000'000, s_max_visits = 100'000'000;

// On a page from 0 to 640 with 16 columns, 100 falls into column 2, and 640 is clipped from 16 to
// 15.
int FindCell(double position, double start, double end, int count) {
  return end > start
             ? static_cast<int>(Common::Clip((position - start) / (end - start) * count, 0, count - 1))
             : 0;
}

}  // namespace

TextOverlaps::TextOverlaps(const Rect& page_box)
    : m_page_box(page_box), m_cells(s_cell_columns * s_cell_rows) {}

template <class Visit>
void TextOverlaps::ForEachCell(const Rect& box, Visit visit) {
  const Rect& page = m_page_box;
  const int first_column = FindCell(box.x1, page.x1, page.x2, s_cell_columns),
            last_column = FindCell(box.x2, page.x1, page.x2, s_cell_columns),
            last_row = FindCell(box.y2, page.y1, page.y2, s_cell_rows);
  for (int row = FindCell(box.y1, page.y1, page.y2, s_cell_rows); row <= last_row; ++row) {
    for (int column = first_column; column <= last_column; ++column)
      visit(m_cells[row * s_cell_columns + column]);
  }
}

// The texts stay, so that indices given out remain valid.
void TextOverlaps::GiveUp() {
  m_has_given_up = true;
  m_area = m_page_box;
  m_found.clear();
}

// Leaves the texts that the box meets in `m_found`.
void TextOverlaps::Find(const Rect& box) {
  m_found.clear();
  if (m_has_given_up) return;
  // Counted up before use, as 0 marks a text that no search has found. The mark keeps a text that
  // spans several cells from being found twice.
  ++m_search;
  ForEachCell(box, [&](const std::vector<std::uint32_t>& cell) {
    m_visits += cell.size();
    if (m_visits > s_max_visits) return;
    for (const std::uint32_t index : cell) {
      Text& text = m_texts[index];
      if (text.last_search == m_search || !text.box.Meets(box)) continue;
      text.last_search = m_search;
      m_found.push_back(index);
    }
  });
  if (m_visits > s_max_visits) GiveUp();
}

std::uint32_t TextOverlaps::Add(const Rect& box) {
  Find(box);
  const auto index = static_cast<std::uint32_t>(m_texts.size());
  m_texts.push_back({.box = box, .overlapped = m_found});
  m_entries += m_found.size();
  // Even after giving up the text is stored, so that each call returns a new index.
  if (m_has_given_up) return index;
  ForEachCell(box, [&](std::vector<std::uint32_t>& cell) {
    cell.push_back(index);
    ++m_entries;
  });
  if (m_entries > s_max_entries) GiveUp();
  return index;
}

bool TextOverlaps::HasOverlaps(std::uint32_t text) const {
  return m_has_given_up || !m_texts[text].overlapped.empty();
}

void TextOverlaps::Include(std::uint32_t text) {
  m_pending = {text};
  while (!m_pending.empty() && !m_has_given_up) {
    Text& next = m_texts[m_pending.back()];
    m_pending.pop_back();
    // A text can be pending more than once, since several later ones may lie on it.
    if (next.is_included) continue;
    next.is_included = true;
    if (m_area) {
      m_area->Unite(next.box);
    } else {
      m_area = next.box;
    }
    m_pending.insert(m_pending.end(), next.overlapped.begin(), next.overlapped.end());
    next.overlapped = {};
  }
}

void TextOverlaps::IncludeCovered(const Rect& box) {
  Find(box);
  for (const std::uint32_t text : m_found) Include(text);
}

}  // namespace flx::PDF
