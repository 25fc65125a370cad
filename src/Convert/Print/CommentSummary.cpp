/*
 * Numbers the comments of selected pages and lists them on summary pages. For each page in
 * ascending order, AppendCommentSummary collects the comments from the source, writes their
 * numbers on the page's copy and passes them to SummaryPages. The copies have to exist by then and
 * match the selected numbers index by index. The caller inserts the pages, as
 * CreateSummaryDocument does at its end.
 */
#include "Convert/Print/CommentSummary.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "Convert/Print/SummaryPages.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::Print {
namespace {

using SDF::Obj;

constexpr double s_label_size = 12;
constexpr double s_least_page_side = 200;

// Empty when the annotation is no comment. Readers keep what a user wrote in either of two places.
UString GetCommentText(const Annot& annot) {
  const Annot::Type type = annot.GetType();
  // The text of a popup is read through the annotation it belongs to, so taking the popup as well
  // would list the comment twice.
  if (type == Annot::e_Popup) return {};
  const Obj* const popup = annot.IsMarkup() ? SDF::FindDict(annot.GetSDFObj(), SDF::e_Popup) : nullptr;
  // The popup's text goes first. The annotation's own counts only when that is empty.
  UString text = popup ? SDF::GetText(popup->FindObj(SDF::e_Contents)) : UString();
  // The own text of free text stands on the page already.
  if (!text.IsEmpty() || type == Annot::e_FreeText) return text;
  return SDF::GetText(annot.GetSDFObj()->FindObj(SDF::e_Contents));
}

// Empty when the date can't be read.
std::string FormatDate(Obj* date_obj) {
  const std::u16string text = SDF::GetText(date_obj).Units();
  // The year is the four characters after an optional "D:", so "D:20240131" gives "2024". They are
  // checked as text, the other parts by their ranges in the parsed date.
  const std::u16string year = text.substr(text.substr(0, 2) == u"D:" ? 2 : 0, 4);
  if (year.size() < 4 ||
      !std::all_of(year.begin(), year.end(), [](char16_t c) { return c >= '0' && c <= '9'; }))
    return {};
  const Date date(date_obj);
  if (date.m_month < 1 || date.m_month > 12 || date.m_day < 1 || date.m_day > 31 || date.m_hour > 23 ||
      date.m_minute > 59 || date.m_second > 60)
    return {};
  char buffer[32];
  // "D:20240131090500" comes out as "2024-01-31 09:05:00".
  std::snprintf(buffer, sizeof buffer, "%u-%02u-%02u %02u:%02u:%02u", date.m_year, date.m_month, date.m_day,
                date.m_hour, date.m_minute, date.m_second);
  return buffer;
}

std::vector<Comment> CollectComments(const Page& page) {
  std::vector<Comment> comments;
  for (std::size_t i = 0; i < page.GetNumAnnots(); ++i) {
    const Annot annot(page.GetAnnot(i));
    if (!annot.IsValid()) continue;
    UString text = GetCommentText(annot);
    if (text.IsEmpty()) continue;
    const Obj& dict = *annot.GetSDFObj();
    // The number comes from the comments found so far, so skipped annotations leave no gaps and
    // each page starts again at 1.
    comments.push_back({static_cast<int>(comments.size()) + 1, std::move(text),
                        SDF::GetText(dict.FindObj(SDF::e_T)), FormatDate(dict.FindObj(SDF::e_M)),
                        annot.GetRect()});
  }
  return comments;
}

// Writes the numbers of comments beside them, on a copy of their page.
void WriteLabels(const std::vector<Comment>& comments, const Page& page, PDFDoc& doc) {
  const auto encoder = Annots::TextEncoder::ForStandardFont(doc.GetSDFDoc(), Font::e_helvetica);
  const Common::Matrix2D to_display =
      IMPL_FLX_PageGetDefaultMatrixForBox(page.GetSDFObj(), false, Page::e_crop, Page::e_0);
  const double page_width = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop);
  const double page_height = IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_crop);
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(page);
  for (const Comment& comment : comments) {
    const std::string digits = std::to_string(comment.number);
    Rect label = MeasureTextBlock(encoder, s_label_size, UString(digits, UString::e_utf8));
    // Room at the sides of the digits, which begin 1 to the right of the box's edge.
    label.x2 += 3;
    const Rect place = comment.rect.Transform(to_display);
    // The label starts at the comment's corner (x2, y2) and is pushed back where it would leave
    // the page. With a page width of 612, a label width of 17 and x2 at 600, x becomes 595. The
    // outer max puts a label that is larger than the page at 0.
    const double x = std::max(std::min(place.x2, page_width - label.x2), 0.0);
    const double y = std::max(std::min(place.y2, page_height - label.y2), 0.0);

    Element* const box = builder.CreateRect(x, y, label.x2, label.y2);
    box->SetPathFill(true);
    box->SetPathStroke(true);
    box->GetGState()->SetFillColor(ColorPt(1));
    box->GetGState()->SetStrokeColor(ColorPt(0));
    // The box is written before the digits, since it is filled and would cover them otherwise.
    writer.WritePlacedElement(box);
    writer.WriteElement(builder.CreateTextBegin(encoder.GetFont(), s_label_size));
    Element* const run = builder.CreateTextRun(digits);
    run->SetTextMatrix(1, 0, 0, 1, x + 1, y + 2);
    run->GetGState()->SetFillColor(ColorPt(0));
    writer.WriteElement(run);
    writer.WriteElement(builder.CreateTextEnd());
  }
  writer.End();
}

// As the first page, or as the last one unless that is much smaller.
Rect GetSummaryPageBox(const PDFDoc& source) {
  const auto get_box = [&](std::uint32_t page_number) {
    const Obj* const page = source.GetPage(page_number).GetSDFObj();
    return Rect(0, 0, IMPL_FLX_PageGetPageWidth(page, Page::e_crop),
                IMPL_FLX_PageGetPageHeight(page, Page::e_crop));
  };
  const std::uint32_t page_count = source.GetPageCount();
  const Rect first = get_box(1);
  // Damaged documents can have fewer pages than they say.
  const Rect last = source.GetPageIterator(page_count) == source.PageEnd() ? first : get_box(page_count);
  // The last page wins with at least three quarters of the first one's area. With a first page of
  // 612 x 792 that is 363528, so a last page of 420 x 595, with 249900, loses. A page with a side
  // below s_least_page_side gives way to Letter.
  const Rect box = first.x2 * first.y2 * 0.75 > last.x2 * last.y2 ? first : last;
  return std::min(box.x2, box.y2) < s_least_page_side ? Rect(0, 0, 612, 792) : box;
}

}  // namespace

std::vector<Page> GetSelectedPages(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages) {
  std::vector<Page> pages;
  pages.reserve(selected_pages.size());
  // Order and repeats are kept, so the result matches the selected numbers index by index.
  for (const std::uint32_t page_number : selected_pages) pages.push_back(source.GetPage(page_number));
  return pages;
}

void AppendCommentSummary(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages,
                          std::vector<Page>& output_pages, PDFDoc& output) {
  // In the order of the source, each once.
  std::map<std::uint32_t, Page> copies;
  // The map sorts by page number, and emplace keeps the first copy of a page selected twice. A
  // number without a copy gets an empty Page: its comments are listed, but no labels are written.
  for (std::size_t i = 0; i < selected_pages.size(); ++i)
    copies.emplace(selected_pages[i], i < output_pages.size() ? output_pages[i] : Page());

  SummaryPages summary(output, GetSummaryPageBox(source), output_pages);
  summary.AddTitle();
  for (const auto& [page_number, copy] : copies) {
    // The comments come from the source and not from the copy, because ComposeSheets has already
    // taken annotations off the copies when it calls this.
    const std::vector<Comment> comments = CollectComments(source.GetPage(page_number));
    // A page without comments gets no heading, but the title is there even when no page has any.
    if (comments.empty()) continue;
    if (copy.GetSDFObj()) WriteLabels(comments, copy, output);
    summary.AddPageHeading(page_number);
    for (const Comment& comment : comments) summary.AddComment(comment);
  }
  summary.Finish();
}

void CreateSummaryDocument(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages,
                           PDFDoc& output) {
  // The copies come first in the vector and the summary follows them, so the loop below inserts
  // them in that order.
  std::vector<Page> pages = output.ImportPages(GetSelectedPages(source, selected_pages));
  AppendCommentSummary(source, selected_pages, pages, output);
  for (const Page& page : pages) output.PagePushBack(page);
}

void CreateSummaryDocument(const PDFDoc& source, PDFDoc& output) {
  std::vector<std::uint32_t> all_pages;
  // The pages are counted by walking through them. The page count of a damaged document can be too
  // high, and asking for a page that isn't there throws.
  for (PageIterator page = source.GetPageIterator(); page != source.PageEnd(); ++page)
    all_pages.push_back(static_cast<std::uint32_t>(all_pages.size()) + 1);
  CreateSummaryDocument(source, all_pages, output);
}

}  // namespace flx::PDF::Print
