/*
 * Changes and reads the text selection of a view, page by page. The Select methods end in Update,
 * which takes the document's lock and then m_mutex, drops what the document has outgrown, applies
 * the change, stamps the selected pages and sends their quads to the buffer as marks. Readers go
 * through LockCurrent, which makes the same check first. m_data holds the selection, m_parts what
 * was last asked of each page, so that a drag redoes few pages, and m_stamps the state in which
 * the pages were selected.
 */
#include "PDF/View/Interaction/ViewSelection.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/Drawing/ViewBuffer.h"
#include "PDF/View/Layout/Viewport.h"
#include "SDF/CacheInvalidator.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

bool ViewSelection::Part::operator==(const Part&) const = default;

// --- Changes

namespace {

std::uint64_t CountChanges(const PDFDoc& doc) {
  return doc.GetSDFDoc().GetImpl().GetCacheInvalidator().GetChangeCount();
}

}  // namespace

void ViewSelection::DropOutdated(const PDFDoc& doc) {
  const std::uint64_t change_count = CountChanges(doc);
  if (std::exchange(m_change_count, change_count) == change_count) return;
  m_data.ClearCache();
  // Or SelectPages would take a page with new text for one already selected.
  m_parts.clear();
  const auto is_outdated = [&](const auto& entry) {
    try {
      return !entry.second.Matches(doc.GetPage(entry.first));
    } catch (const Common::Exception&) {
      // There is no such page any more.
      return true;
    }
  };
  // One outdated page drops the whole selection, not just its own part.
  if (std::any_of(m_stamps.begin(), m_stamps.end(), is_outdated)) Reset();
}

void ViewSelection::StampPages(const PDFDoc& doc) {
  std::erase_if(m_stamps, [&](const auto& entry) { return !m_data.FindPage(entry.first); });
  for (int page = m_data.GetFirstPageNum(); page <= m_data.GetLastPageNum(); ++page)
    if (m_data.FindPage(page) && !m_stamps.contains(page)) m_stamps.emplace(page, doc.GetPage(page));
}

std::unique_lock<std::mutex> ViewSelection::LockCurrent() {
  std::unique_lock lock(m_mutex);
  const PDFDoc* const doc = m_viewport.GetDoc();
  // Without stamps there is no selection that could be outdated, so the document's lock isn't
  // waited for.
  if (!doc || m_stamps.empty() || CountChanges(*doc) == m_change_count) return lock;
  // The document's lock comes first.
  lock.unlock();
  const DocLock doc_lock(&doc->GetSDFDoc(), false);
  lock.lock();
  // Counts again, so a change made between the two locks is noticed too.
  DropOutdated(*doc);
  return lock;
}

template <class Change>
bool ViewSelection::Update(Change change) {
  const PDFDoc* const doc = m_viewport.GetDoc();
  if (!doc) return false;
  const DocLock doc_lock(&doc->GetSDFDoc(), false);
  const std::lock_guard lock(m_mutex);
  DropOutdated(*doc);
  m_data.SetRightToLeft(m_viewport.IsRightToLeft());
  change(*doc);
  StampPages(*doc);
  ShowMarks();
  return m_data.GetFirstPageNum() > 0;
}

template <class GetPart>
bool ViewSelection::SelectPages(int first, int last, GetPart get_part) {
  return Update([&](const PDFDoc&) {
    // When a flow over pages 2 to 5 shrinks to 2 to 4, page 5 goes, 2 and 3 keep equal parts and
    // are skipped, and 4 turns from e_whole to e_from_page_start and is selected anew.
    m_data.KeepPageRange(first, last);
    std::erase_if(m_parts, [&](const auto& entry) { return entry.first < first || entry.first > last; });
    for (int page = std::max(first, 1); page <= last && m_viewport.HasPage(page); ++page) {
      Part part = get_part(page);
      // Compared as well, so a page is selected anew when the flag has changed.
      part.wants_html = m_wants_html;
      if (const auto old = m_parts.find(page); old != m_parts.end() && old->second == part) continue;
      SelectPart(page, part);
      // Also for a page that couldn't be read, so that it isn't tried again at each step of a
      // drag.
      m_parts[page] = part;
    }
  });
}

void ViewSelection::SelectPart(int page_number, const Part& part) {
  const auto& [kind, first, second, snaps_first, snaps_second, html] = part;
  const TextSelectionData::Snap snap = {snaps_first, snaps_second};
  try {
    const Page page = m_viewport.FindPage(page_number);
    if (!page.IsValid()) return;
    if (kind == Part::e_whole) {
      m_data.SelectByRect(page.GetBox(Page::e_media), page, page_number, html, false, true);
    } else if (kind == Part::e_rect) {
      m_data.SelectByRect({first.x, first.y, second.x, second.y}, page, page_number, html, false, false);
    } else if (kind == Part::e_between) {
      m_data.SelectByStruct(first, second, page, page_number, html, false, snap);
    } else {
      m_data.SelectToPageEdge(first, page, kind == Part::e_to_page_end, html, snap);
    }
  } catch (const Common::BadAllocException&) {
    // Lack of memory says nothing about the page, so the caller has to know.
    throw;
  } catch (const Common::Exception&) {
    // A page that can't be read has no text to select. The others have.
  }
}

bool ViewSelection::SelectFlow(const End& from, const End& to) {
  if (from.page < 0 || to.page < 0) return false;
  // Ordered by page: a drag from page 5 back to page 3 runs from its end point on 3 through the
  // whole of 4 to its starting point on 5. On a single page the ends stay as given.
  const End &first = to.page < from.page ? to : from, &last = to.page < from.page ? from : to;
  return SelectPages(first.page, last.page, [&](int page) -> Part {
    if (first.page == last.page) return {Part::e_between, from.point, to.point, from.snaps, to.snaps};
    if (page == first.page) return {Part::e_to_page_end, first.point, {}, first.snaps};
    if (page == last.page) return {Part::e_from_page_start, last.point, {}, last.snaps};
    return {Part::e_whole};
  });
}

bool ViewSelection::SelectCanvasRect(Rect rect) {
  rect.Normalize();
  const std::vector<PagePlacement> pages = m_viewport.FindPages(rect);
  if (pages.empty()) return false;
  const auto [first, last] = std::minmax_element(
      pages.begin(), pages.end(), [](const auto& a, const auto& b) { return a.page_number < b.page_number; });
  return SelectPages(first->page_number, last->page_number, [&](int page) -> Part {
    // Cut to the page, or text that is cropped away would be taken along with the neighbour's.
    const Rect on_page = m_viewport.GetPageRectOnCanvas(page);
    Rect cut = rect;
    // A lone page gets the whole rectangle, and so does one in the range that it misses.
    if (pages.size() > 1 && rect.Meets(on_page)) cut.IntersectRect(rect, on_page);
    return {Part::e_rect, m_viewport.CanvasToPage({cut.x1, cut.y1}, page),
            m_viewport.CanvasToPage({cut.x2, cut.y2}, page)};
  });
}

bool ViewSelection::SelectPageRect(int page, const Rect& rect) {
  return m_viewport.HasPage(page) && SelectPages(page, page, [&](int) {
           return Part{Part::e_rect, {rect.x1, rect.y1}, {rect.x2, rect.y2}};
         });
}

bool ViewSelection::SelectAll() {
  return SelectPages(1, m_viewport.GetPageCount(), [](int) { return Part{Part::e_whole}; });
}

bool ViewSelection::Select(const PageSelection& selection) {
  return Update([&](const PDFDoc&) {
    // Leaves no parts either, so a later drag over these pages selects them anew.
    Reset();
    const Page page = m_viewport.FindPage(selection.page);
    if (!page.IsValid()) return;
    // The text is that of all quads together.
    std::u16string_view text = selection.text;
    for (const QuadPoint& quad : selection.quads) m_data.AddPiece(quad, std::exchange(text, {}), page);
  });
}

bool ViewSelection::Select(const Highlights& highlights) {
  return Update([&](const PDFDoc& doc) {
    Reset();
    m_data.SelectByHighlights(doc, highlights, m_wants_html);
  });
}

void ViewSelection::Clear() {
  const std::lock_guard lock(m_mutex);
  Reset();
}

void ViewSelection::ForgetPageTexts() {
  const std::lock_guard lock(m_mutex);
  // The selection itself stays; without parts, the next drag reads the pages again.
  m_data.ClearCache();
  m_parts.clear();
}

// The caller holds m_mutex. The marks go along, so the view doesn't show a selection that is gone.
void ViewSelection::Reset() {
  m_data.Clear();
  m_parts.clear();
  m_stamps.clear();
  ShowMarks();
}

void ViewSelection::ShowMarks() {
  PageMarks marks;
  for (int page = m_data.GetFirstPageNum(); page <= m_data.GetLastPageNum(); ++page) {
    if (const std::vector<QuadPoint>& quads = m_data.GetQuads(page); !quads.empty()) marks[page] = quads;
  }
  m_buffer.SetMarks(std::move(marks));
}

// --- What is selected

bool ViewSelection::Has(int page) {
  const auto lock = LockCurrent();
  return m_data.FindPage(page) != nullptr;
}

PageSelection ViewSelection::Get(int page) {
  const auto lock = LockCurrent();
  // Below 1 stands for the first selected page; if nothing is selected the result is empty, with
  // page -1.
  if (page < 1) page = m_data.GetFirstPageNum();
  if (!m_data.FindPage(page)) return {};
  return {page, m_data.GetQuads(page), m_data.GetText(page), m_data.GetHtml(page)};
}

int ViewSelection::GetFirstPage() {
  const auto lock = LockCurrent();
  return m_data.GetFirstPageNum();
}

int ViewSelection::GetLastPage() {
  const auto lock = LockCurrent();
  return m_data.GetLastPageNum();
}

}  // namespace flx::PDF
