#pragma once
#include <map>
#include <memory>

#include "PDF/Text/Select/SinglePageTextSelector.h"

namespace flx::PDF {
class Highlights;
class PDFDoc;

// A viewer's selection, which may span pages. Each request replaces the selection of one page, as
// SinglePageTextSelection describes. Only a few pages keep their text in memory. For one thread at a time.
class TextSelectionData {
public:
  using PageSelection = std::shared_ptr<SinglePageTextSelection>;
  using Snap = SinglePageTextSelection::Snap;

  // For pages that aren't selected yet.
  void SetRightToLeft(bool right_to_left) { m_right_to_left = right_to_left; }

  // With `release_text`, the page won't be asked for again soon.
  bool SelectByRect(const Rect& rect, const Page& page, int page_number, bool html, bool single_line,
                    bool release_text);
  bool SelectByStruct(const Common::Point& p1, const Common::Point& p2, const Page& page, int page_number,
                      bool html, bool release_text, Snap snap);
  bool SelectToPageEdge(const Common::Point& point, const Page& page, bool to_end, bool html, Snap snap);
  // Replaces the whole selection. Tells where it begins, if asked.
  bool SelectByHighlights(const PDFDoc& doc, const Highlights& highlights, bool html,
                          int* first_page = nullptr, QuadPoint* first_quad = nullptr);
  void AddPiece(const QuadPoint& quad, std::u16string_view text, const Page& page);
  void InsertPage(const PageSelection& p);

  void KeepPageRange(int first, int last);
  // The text of the first page stays at hand: the next selection is likely to start there.
  void Clear();
  // For another document, or after edits.
  void ClearCache();

  // Null for a page that isn't selected; the getters answer 0 or nothing for it.
  PageSelection FindPage(int page_number) const;
  // Both -1 without a selection.
  int GetFirstPageNum() const { return m_pages.empty() ? -1 : m_pages.begin()->first; }
  int GetLastPageNum() const { return m_pages.empty() ? -1 : m_pages.rbegin()->first; }
  std::uint8_t GetPageMark(int page_number) const { return Get(page_number).GetOwnerMark(); }
  const std::vector<QuadPoint>& GetQuads(int page_number) const { return Get(page_number).GetQuads(); }
  const std::u16string& GetText(int page_number) const { return Get(page_number).GetText(); }
  const std::string& GetHtml(int page_number) const { return Get(page_number).GetHtml(); }

private:
  template <class Request>
  bool Select(int page_number, bool release_text, Request request);
  void AddPiece(const QuadPoint& quad, std::u16string_view text, const Page& page, bool html);
  PageSelection GetOrCreate(int page_number);
  void LimitPageTexts(int page_number);
  const SinglePageTextSelection& Get(int page_number) const;

  std::map<int, PageSelection> m_pages;
  // All of those too, and what earlier selections left.
  std::map<int, PageSelection> m_cache;
  // The selections that may hold the text of their page.
  std::map<int, PageSelection> m_with_text;
  bool m_right_to_left = false;
};

}  // namespace flx::PDF
