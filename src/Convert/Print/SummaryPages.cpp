/*
 * Sets comments as running text on pages of their own, from the top down. Each block takes its
 * height off the top of the free rectangle, and one that finds too little left closes the page and
 * begins another with the same writer. A page is open from construction on, so the caller has to
 * end with Finish. Pages are created in the document but merely collected in the caller's list;
 * putting them in place is the caller's part.
 */
#include "Convert/Print/SummaryPages.h"

#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF::Print {
namespace {

constexpr double s_margin = 20;
constexpr double s_text_size = 12;
constexpr double s_heading_size = 18;
constexpr double s_title_size = 24;
// A block that would have no more room than this begins a page.
constexpr double s_least_heading_room = 36;
constexpr double s_least_header_room = 72;
constexpr double s_least_text_room = 43.2;
// Below a comment's header for the first lines of its text, and below that for the note that it goes on.
constexpr double s_room_for_text = 57.6;
constexpr double s_room_for_note = 28.8;

UString FromAscii(const std::string& text) { return UString(text, UString::e_utf8); }

}  // namespace

SummaryPages::SummaryPages(PDFDoc& doc, const Rect& page_box, std::vector<Page>& pages)
    : m_doc(doc), m_page_box(page_box), m_pages(pages) {
  StartPage();
}

void SummaryPages::StartPage() {
  m_pages.push_back(m_doc.PageCreate(m_page_box));
  m_writer.Begin(m_pages.back());
  m_builder.Reset();
  m_room = m_page_box;
  // A box of 612 by 792 leaves the room from (20, 20) to (592, 772).
  m_room.Inflate(-s_margin);
}

void SummaryPages::Finish() { m_writer.End(); }

void SummaryPages::MakeRoom(double height) {
  // Breaks at most once, so on a very low page a block may still get less than it asked for.
  if (m_room.y2 - m_room.y1 > height) return;
  Finish();
  StartPage();
}

// Returns what doesn't fit above the reserved height.
UString SummaryPages::WriteText(const UString& text, double font_size, double reserved_height) {
  const auto encoder = Annots::TextEncoder::ForCaption(m_doc.GetSDFDoc(), Font::e_helvetica, text);
  Rect box = m_room;
  box.y1 += reserved_height;
  Rect rest = box;
  m_writer.WriteElement(m_builder.CreateTextBegin());
  UString overflow = LayoutTextInBox(box, text, encoder.GetFont(), font_size, 0, m_writer, m_builder,
                                     !encoder.GetFont().IsSimple(), &rest);
  m_writer.WriteElement(m_builder.CreateTextEnd());
  // Takes over just the top edge: the reserved strip was cut off the copy, and m_room still has
  // it.
  m_room.y2 = rest.y2;
  return overflow;
}

void SummaryPages::AddTitle() { WriteText(FromAscii("Summary of Comments"), s_title_size); }

void SummaryPages::AddPageHeading(std::uint32_t page_number) {
  MakeRoom(s_least_heading_room);
  WriteText(FromAscii("Page " + std::to_string(page_number)), s_heading_size);
}

void SummaryPages::AddComment(const Comment& comment) {
  MakeRoom(s_least_header_room);
  UString header = FromAscii("Number: " + std::to_string(comment.number));
  if (!comment.date.empty()) header = header + FromAscii(" Date: " + comment.date);
  if (!comment.author.IsEmpty()) header = header + FromAscii(" Author: ") + comment.author;
  // MakeRoom left more than 72 points, so beyond the 57.6 reserved here the header has at least
  // 14.4, enough for a line of 12 point text.
  WriteText(header, s_text_size, s_room_for_text);
  WriteRule();
  MakeRoom(s_least_text_room);
  WriteCommentText(comment.text);
}

// In the empty line that follows each text.
void SummaryPages::WriteRule() {
  const double y = m_room.y2 + 5;
  m_builder.PathBegin();
  m_builder.MoveTo(m_room.x1, y);
  m_builder.LineTo(m_room.x2, y);
  Element* const rule = m_builder.PathEnd();
  rule->SetPathStroke(true);
  rule->SetPathFill(false);
  rule->GetGState()->SetLineWidth(2);
  m_writer.WritePlacedElement(rule);
  // The rule is 2 thick and centered 5 above the old top, so its lower edge is at 4. Giving 3
  // points back leaves a gap of 1 below it.
  m_room.y2 += 3;
}

void SummaryPages::WriteCommentText(UString text) {
  for (bool is_page_fresh = false;; is_page_fresh = true) {
    const std::size_t old_length = text.Length();
    // The note's strip is reserved on each pass, since it shows only afterwards whether text is
    // left over.
    text = WriteText(text, s_text_size, s_room_for_note);
    // What a whole page can't take would make pages for ever.
    if (text.IsEmpty() || (is_page_fresh && text.Length() == old_length)) return;
    m_room.y2 = m_room.y1 + s_room_for_note;
    WriteText(FromAscii("Summary continued on next page."), s_heading_size);
    Finish();
    StartPage();
  }
}

}  // namespace flx::PDF::Print
