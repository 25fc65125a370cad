/*
 * Routes each selection request to the object of one page and decides which of those objects, and
 * which page texts, stay in memory. Requests by rectangle, by points and by highlights run through
 * Select, which finds or makes the page's object, runs the request on it and enters it in m_pages
 * once something is selected. The maps share their objects, so an object dropped from one may live
 * on in another. After each request, page texts beyond the limit are released, judged by their
 * distance from the page just used.
 */
#include "PDF/Text/Select/TextSelection.h"

#include "Common/Exception.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/Highlights.h"

namespace flx::PDF {

using Common::Point;

namespace {

constexpr std::size_t s_max_text_pages = 2;

}  // namespace

template <class Request>
bool TextSelectionData::Select(int page_number, bool release_text, Request request) {
  // A page that is already selected is taken uncleared, so that AddHighlightPiece can add to
  // earlier pieces. Only GetOrCreate clears.
  const PageSelection selected = FindPage(page_number);
  const PageSelection selection = selected ? selected : GetOrCreate(page_number);
  const bool has_selected = request(*selection);
  // InsertPage reads the page number from the selection itself, so it can come only after a
  // request that has selected something.
  if (has_selected && !selected) InsertPage(selection);
  if (release_text) selection->ReleasePageText();
  if (selection->HasPageText()) m_with_text[page_number] = selection;
  LimitPageTexts(page_number);
  return has_selected;
}

bool TextSelectionData::SelectByRect(const Rect& rect, const Page& page, int page_number, bool html,
                                     bool single_line, bool release_text) {
  return Select(page_number, release_text, [&](SinglePageTextSelection& selection) {
    return selection.SelectByRect(rect, page, page_number, html, single_line);
  });
}

bool TextSelectionData::SelectByStruct(const Point& p1, const Point& p2, const Page& page, int page_number,
                                       bool html, bool release_text, Snap snap) {
  return Select(page_number, release_text, [&](SinglePageTextSelection& selection) {
    return selection.SelectByStruct(p1, p2, page, page_number, html, snap);
  });
}

bool TextSelectionData::SelectToPageEdge(const Point& point, const Page& page, bool to_end, bool html,
                                         Snap snap) {
  return Select(page.GetIndex(), false, [&](SinglePageTextSelection& selection) {
    return selection.SelectToPageEdge(point, page, to_end, html, snap);
  });
}

bool TextSelectionData::SelectByHighlights(const PDFDoc& doc, const Highlights& highlights, bool html,
                                           int* first_page, QuadPoint* first_quad) {
  Clear();
  std::vector<HighlightQuad> records;
  highlights.GetQuadRecords(doc, records);
  for (const HighlightQuad& record : records)
    AddPiece(record.quad, record.text, doc.GetPage(record.page), html);
  // Without records the two outputs stay untouched, but the former selection is gone all the same.
  if (records.empty()) return false;
  if (first_page) *first_page = records[0].page;
  if (first_quad) *first_quad = records[0].quad;
  return true;
}

void TextSelectionData::AddPiece(const QuadPoint& quad, std::u16string_view text, const Page& page) {
  AddPiece(quad, text, page, false);
}

void TextSelectionData::AddPiece(const QuadPoint& quad, std::u16string_view text, const Page& page,
                                 bool html) {
  Select(page.GetIndex(), false, [&](SinglePageTextSelection& selection) {
    selection.AddHighlightPiece(quad, text, page, html);
    // True for each piece, so that the first one enters its page in m_pages and later ones find it
    // there.
    return true;
  });
}

void TextSelectionData::InsertPage(const PageSelection& p) {
  FLX_CHECK(! this->FindPage( p->GetCurrentPage() ), "TextSelectionData::InsertPage: page selection already exists");
  m_pages[p->GetCurrentPage()] = p;
}

TextSelectionData::PageSelection TextSelectionData::GetOrCreate(int page_number) {
  PageSelection& selection = m_cache[page_number];
  // The reading direction of a selection is fixed when it is made, so another direction takes a
  // new object, and the page text of the old one isn't reused.
  if (!selection || selection->IsRightToLeft() != m_right_to_left)
    selection = std::make_shared<SinglePageTextSelection>(m_right_to_left);
  selection->ClearSelection();
  return selection;
}

// The farthest page goes first, and of two as far the lower.
void TextSelectionData::LimitPageTexts(int page_number) {
  std::erase_if(m_with_text, [](const auto& entry) { return !entry.second->HasPageText(); });
  // The map is sorted by page, so the farthest page is at one of its ends. With texts for 3, 4 and
  // 9 and page 4 in use, the distances are 1 and 5, and 9 goes.
  while (m_with_text.size() > s_max_text_pages) {
    const auto first = m_with_text.begin(), last = std::prev(m_with_text.end());
    const auto farthest = page_number - first->first >= last->first - page_number ? first : last;
    farthest->second->ReleasePageText();
    m_with_text.erase(farthest);
  }
}

// Only deselects. The objects stay in m_cache for later requests.
void TextSelectionData::KeepPageRange(int first, int last) {
  std::erase_if(m_pages, [&](const auto& entry) { return entry.first < first || entry.first > last; });
}

void TextSelectionData::Clear() {
  // With pages selected, the first of them is kept; with none, the highest in the cache.
  const auto& source = m_pages.empty() ? m_cache : m_pages;
  std::map<int, PageSelection> kept;
  if (!source.empty()) kept.insert(m_pages.empty() ? *source.rbegin() : *source.begin());
  m_cache = m_with_text = std::move(kept);
  m_pages.clear();
}

void TextSelectionData::ClearCache() {
  // Selected pages keep their objects through m_pages, so their texts must be released one by one;
  // clearing the maps wouldn't free them.
  for (const auto& [page_number, selection] : m_with_text) selection->ReleasePageText();
  m_with_text.clear();
  m_cache.clear();
}

TextSelectionData::PageSelection TextSelectionData::FindPage(int page_number) const {
  const auto entry = m_pages.find(page_number);
  return entry == m_pages.end() ? nullptr : entry->second;
}

const SinglePageTextSelection& TextSelectionData::Get(int page_number) const {
  // Lets the getters return references even for a page that has no selection.
  static const SinglePageTextSelection none;
  const auto entry = m_pages.find(page_number);
  return entry == m_pages.end() ? none : *entry->second;
}

}  // namespace flx::PDF
