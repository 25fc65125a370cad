#pragma once
#include <memory>

#include "PDF/Text/Select/SelectionWriter.h"

namespace flx::PDF {

// The selection on one page. It keeps the page's text from one selection to the next, since a drag makes
// many. Each selection replaces the one before, and answers whether anything is selected. For one thread at a
// time.
class SinglePageTextSelection {
public:
  struct Snap {
    // Whether the words at the two ends of a drag are taken whole.
    bool start = false, end = false;
  };

  explicit SinglePageTextSelection(bool right_to_left = false) : m_right_to_left(right_to_left) {}

  // Whole words. With `single_line`, all of the first line that the rectangle meets.
  bool SelectByRect(const Rect& rect, const Page& page, int page_number, bool html, bool single_line);
  // In reading order, from the character at one point to that at the other.
  bool SelectByStruct(const Common::Point& p1, const Common::Point& p2, const Page& page, int page_number,
                      bool html, Snap snap);
  // From the point to the page's last character, or from its first to the point.
  bool SelectToPageEdge(const Common::Point& point, const Page& page, bool to_end, bool html, Snap snap);
  // Adds to the selection.
  void AddHighlightPiece(const QuadPoint& quad, std::u16string_view text, const Page& page, bool html);
  void ClearSelection();

  // -1 without a selection.
  int GetCurrentPage() const { return m_page_num; }
  const std::vector<QuadPoint>& GetQuads() const { return m_selected.quads; }
  const std::u16string& GetText() const { return m_selected.text; }
  const std::string& GetHtml() const { return m_selected.html; }
  bool IsRightToLeft() const { return m_right_to_left; }
  // For the owner's own use.
  std::uint8_t GetOwnerMark() const { return m_owner_mark; }
  void SetOwnerMark(std::uint8_t mark) { m_owner_mark = mark; }

  // What is selected stays.
  void ReleasePageText() { mp_text.reset(); }
  bool HasPageText() const { return mp_text != nullptr; }

private:
  bool PreparePage(const Page& page, int page_number);
  bool SelectBetween(TextPosition start, TextPosition end, bool html, Snap snap);

  const bool m_right_to_left;
  const SDF::Obj* mp_page = nullptr;
  std::unique_ptr<SelectableText> mp_text;
  int m_page_num = -1;
  SelectedText m_selected;
  std::uint8_t m_owner_mark = 0;
};

}  // namespace flx::PDF
