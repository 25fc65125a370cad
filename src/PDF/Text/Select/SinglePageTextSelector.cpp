/*
 * Holds the selection on one page and fills it from a rectangle, a drag, or a point and an edge of
 * the page. Each of these first calls PreparePage(), which drops the old selection and keeps the
 * extracted text for as long as the page stays the same. Points are then mirrored into the store's
 * space, resolved to text positions and written out. Highlight pieces take another way: they add
 * to what is there.
 */
#include "PDF/Text/Select/SinglePageTextSelector.h"

#include "Common/Geometry/PointMath.h"
#include "Common/Text/XMLEscape.h"

namespace flx::PDF {

using Common::Point;

namespace {

// None when no line has a word.
std::optional<TextPosition> FindPageEdge(const SelectableText& text, bool at_end) {
  const int line_count = static_cast<int>(text.GetData().GetLines().size());
  for (int i = 0; i < line_count; ++i) {
    const int line = at_end ? line_count - 1 - i : i;
    if (text.GetLine(line).CountWords() > 0) return at_end ? text.GetLineEnd(line) : TextPosition{line};
  }
  return std::nullopt;
}

}  // namespace

bool SinglePageTextSelection::PreparePage(const Page& page, int page_number) {
  ClearSelection();
  // The stale text has to go before the next test, which builds a new one only if there is none.
  if (std::exchange(mp_page, page.GetSDFObj()) != page.GetSDFObj()) ReleasePageText();
  if (!mp_text) mp_text = std::make_unique<SelectableText>(page, m_right_to_left);
  // On a page without usable text the number stays at -1, as ClearSelection() left it.
  if (mp_text->IsUsable()) m_page_num = page_number;
  return mp_text->IsUsable();
}

void SinglePageTextSelection::ClearSelection() {
  m_selected = {};
  m_page_num = -1;
}

bool SinglePageTextSelection::SelectByRect(const Rect& rect, const Page& page, int page_number, bool html,
                                           bool single_line) {
  if (!PreparePage(page, page_number)) return false;
  Rect in_store = rect.Transform(mp_text->GetMirror());
  in_store.Normalize();
  m_selected = WriteWordsInRect(*mp_text, in_store, html, single_line);
  return !m_selected.quads.empty();
}

bool SinglePageTextSelection::SelectByStruct(const Point& p1, const Point& p2, const Page& page,
                                             int page_number, bool html, Snap snap) {
  if (!PreparePage(page, page_number)) return false;
  const Point from = mp_text->GetMirror() * p1, to = mp_text->GetMirror() * p2;
  const auto lines = mp_text->FindStructurualBounds(from, to);
  if (!lines) return false;
  const std::optional<TextPosition> start = mp_text->FindPosition(lines->first, from);
  std::optional<TextPosition> end = mp_text->FindPosition(lines->second, to);
  if (!start || !end) return false;

  // A drag that goes a line's height beyond its last line takes all of that.
  const Rect box = mp_text->GetLine(end->line).GetBBox();
  const double height = box.y2 - box.y1;
  // With a last line from 100 to 112, an upward drag must reach 124 to take the line from its
  // start, and a downward one 88 to take it to its end.
  if (end->line < start->line && to.y >= box.y2 + height) end = TextPosition{end->line};
  if (end->line > start->line && to.y <= box.y1 - height) end = mp_text->GetLineEnd(end->line);
  return SelectBetween(*start, *end, html, snap);
}

bool SinglePageTextSelection::SelectToPageEdge(const Point& point, const Page& page, bool to_end, bool html,
                                               Snap snap) {
  if (!PreparePage(page, page.GetIndex())) return false;
  const std::optional<TextPosition> edge = FindPageEdge(*mp_text, to_end);
  if (!edge) return false;
  const Point from = mp_text->GetMirror() * point;
  // Only the line for the point is used. The edge word merely serves as the drag's other end,
  // which helps to choose a block when the point lies beside the text.
  const auto lines = mp_text->FindStructurualBounds(from, GetQuadCenter(mp_text->GetWord(*edge).GetQuad()));
  const std::optional<TextPosition> start = lines ? mp_text->FindPosition(lines->first, from) : std::nullopt;
  if (!start) return false;
  // The start snap belongs to the point and the end snap to the page edge, so they change places
  // along with the positions.
  return to_end ? SelectBetween(*start, *edge, html, snap)
                : SelectBetween(*edge, *start, html, {snap.end, snap.start});
}

bool SinglePageTextSelection::SelectBetween(TextPosition start, TextPosition end, bool html, Snap snap) {
  // Only the words are compared, not the characters. Within one word the ends stay as dragged, so
  // snapping both gives 0 and the length either way; without snaps, a drag from 4 back to 1 is put
  // in order by min and max below.
  if (std::tie(end.line, end.word) < std::tie(start.line, start.word)) {
    std::swap(start, end);
    std::swap(snap.start, snap.end);
  }
  if (snap.start) start.character = 0;
  if (snap.end) end.character = mp_text->GetWord(end).GetTextLength();
  if (start == end) return false;
  m_selected = WriteRange(*mp_text, std::min(start, end), std::max(start, end), html);
  return !m_selected.quads.empty();
}

// Nothing is cleared here, so pieces pile up until ClearSelection() is called. A piece without
// text adds just its quadrilateral.
void SinglePageTextSelection::AddHighlightPiece(const QuadPoint& quad, std::u16string_view text,
                                                const Page& page, bool html) {
  m_page_num = page.GetIndex();
  m_selected.quads.push_back(quad);
  if (text.empty()) return;
  if (!m_selected.text.empty() && !m_selected.text.ends_with(u' ')) m_selected.text += u' ';
  m_selected.text += text;
  if (html) m_selected.html += (m_selected.html.empty() ? "" : "\n<br>") + Common::XMLEscapeCodePoints(text);
}

}  // namespace flx::PDF
