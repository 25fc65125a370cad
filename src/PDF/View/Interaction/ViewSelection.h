#pragma once
#include <cstdint>
#include <map>
#include <mutex>

#include "PDF/Text/Select/TextSelection.h"
#include "PDF/View/Interaction/PageSelection.h"
#include "PDF/View/Layout/PageStamp.h"

namespace flx::PDF {
class ViewBuffer;
class Viewport;

// A view's selection: turns a drag into what it takes of each page, and keeps the buffer's marks up to date.
// Each request replaces the selection, and answers whether that holds a page afterwards.
class ViewSelection {
public:
  // One end of a drag, in the space of its page.
  struct End {
    int page;
    Common::Point point;
    // Takes the word there whole.
    bool snaps = false;
  };

  ViewSelection(const Viewport& viewport, ViewBuffer& buffer) : m_viewport(viewport), m_buffer(buffer) {}

  // Whether selections come with HTML, as they do at first.
  void SetHtml(bool wants_html) { m_wants_html = wants_html; }

  // In reading order. These three change nothing, and answer false, when they miss the pages.
  bool SelectFlow(const End& from, const End& to);
  bool SelectCanvasRect(Rect rect);
  bool SelectPageRect(int page, const Rect& rect);
  bool SelectAll();
  bool Select(const PageSelection& selection);
  bool Select(const Highlights& highlights);
  void Clear();
  // Pages may change. What is selected stays, but the next request reads them again.
  void ForgetPageTexts();

  // What is selected, which is nothing once one of its pages has changed: words may have been taken out.
  // These lock the document for reading if it has changed.
  bool Has(int page);
  // A page below 1 stands for the first that is selected.
  PageSelection Get(int page);
  // Both -1 without a selection.
  int GetFirstPage();
  int GetLastPage();

private:
  // What a request takes of one page.
  struct Part {
    enum Kind { e_whole, e_rect, e_between, e_to_page_end, e_from_page_start };
    bool operator==(const Part&) const;

    Kind kind = e_whole;
    Common::Point first = {}, second = {};
    bool snaps_first = false, snaps_second = false;
    bool wants_html = false;
  };

  template <class Change>
  bool Update(Change change);
  template <class GetPart>
  bool SelectPages(int first, int last, GetPart get_part);
  // Brings the selection up to date and takes the mutex.
  std::unique_lock<std::mutex> LockCurrent();
  void SelectPart(int page_number, const Part& part);
  // Callers of the rest hold the mutex.
  void Reset();
  void ShowMarks();
  // These hold the document's lock too.
  void DropOutdated(const PDFDoc& doc);
  void StampPages(const PDFDoc& doc);

  const Viewport& m_viewport;
  ViewBuffer& m_buffer;
  bool m_wants_html = true;

  // The selection mutex. It guards what follows.
  mutable std::mutex m_mutex;
  TextSelectionData m_data;
  // What made the selection of each page, so that a drag over many reads only those at its end again.
  std::map<int, Part> m_parts;
  // Of the selected pages.
  std::map<int, PageStamp> m_stamps;
  // The document's change count when they were last looked at.
  std::uint64_t m_change_count = 0;
};

}  // namespace flx::PDF
