/*
 * Turns a PDF document into sheets, both for the preview and for the print itself. Paginate
 * gathers the settings, the paper and the page numbers into a Pagination and puts it in place
 * under the mutex, and MakePage then draws single sheets of it as bitmaps. MakeDocument doesn't
 * use that result: it reads the settings and the ticket again, composes all sheets into a document
 * of their own, writes them to a temporary file as XPS or PDF and submits that. Paginate and
 * MakeDocument first see to it that a download is complete, and both ways of output take their
 * layout from MakeLayout.
 */
#include "LumoraWinRT/Print/DocumentSource.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include <folivex/PDF/PDFDoc.h>

#include "Convert/Print/CommentSummary.h"
#include "Convert/Print/Sheets.h"
#include "Filters/IO/StdFile.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Document/DownloadWait.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF2XPS/PDF2XPS.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/TempFile.h"
#include "XPS/PackageWriterContext.h"

namespace folivex::PDF {

namespace core = flx::PDF;
using core::Print::SheetLayout;
using Internal::GuardIn;
using Printing::PageDescription;

// Filled by Paginate before others can see it and const from then on. MakePage can therefore go on
// with the one it has while a newer one takes its place.
struct CDocumentSource::Pagination {
  PrintSettings settings;
  PageDescription page;
  bool is_gray = false;
  // Of the document, or of the one with the summary of comments.
  std::vector<std::uint32_t> pages;
  // What the user chose of the document, as that of the summary was made for.
  std::vector<std::uint32_t> chosen_pages;
  std::shared_ptr<const core::PDFDoc> summary;

  std::size_t GetPagesPerSheet() const {
    return static_cast<std::size_t>(settings.columns) * static_cast<std::size_t>(settings.rows);
  }
  // Rounds up, so 10 pages at 4 to a sheet give (10 - 1) / 4 + 1 = 3. The list must not be empty,
  // since size() - 1 would wrap round, and neither columns nor rows may be 0.
  std::size_t GetSheetCount() const { return (pages.size() - 1) / GetPagesPerSheet() + 1; }
};

namespace {

// There are 72 points but 96 of these pixels to an inch, and 96 * 0.75 = 72.
constexpr double s_points_per_pixel = 0.75;
// Bounds the memory for a preview. At 4 bytes a pixel, a square of this side already takes 1 GiB.
constexpr double s_largest_preview_side = 16384;

// Damaged documents can have fewer pages than they say.
std::uint32_t CountPages(const core::PDFDoc& doc) {
  const std::uint32_t claimed_count = doc.GetPageCount();
  // If the last page that the document claims is there, the claim is believed, which saves the
  // walk. Otherwise the pages are counted, so a document that claims 10 and has 7 gives 7.
  if (claimed_count == 0 || doc.GetPageIterator(claimed_count) != doc.PageEnd()) return claimed_count;
  std::uint32_t count = 0;
  for (core::PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) ++count;
  return count;
}

// Page numbers start at 1, so 3 gives 1, 2, 3, and 0 gives an empty list.
std::vector<std::uint32_t> CountTo(std::uint32_t last) {
  std::vector<std::uint32_t> numbers(last);
  std::iota(numbers.begin(), numbers.end(), 1U);
  return numbers;
}

// The same for previews and for print.
SheetLayout MakeLayout(const PageDescription& page, const PrintSettings& settings) {
  const auto to_points = [](double length) { return length * s_points_per_pixel; };
  SheetLayout layout;
  layout.SetPaperBox(core::Rect(0, 0, to_points(page.width), to_points(page.height)));
  // PDF counts upwards from the bottom, so the area is turned over. On a page 1056 high, with y at
  // 48 and an area 960 high, the bottom is 1056 - 48 - 960 = 48 pixels or 36 points, and the top
  // 1008 pixels or 756 points. Without an area the layout keeps its default.
  if (page.imageable_width > 0 && page.imageable_height > 0) {
    // Printers count from the top.
    layout.m_printable_area =
        core::Rect(to_points(page.x), to_points(page.height - page.y - page.imageable_height),
                   to_points(page.x + page.imageable_width), to_points(page.height - page.y));
  }
  layout.m_pages_across = static_cast<std::uint32_t>(settings.columns);
  layout.m_pages_down = static_cast<std::uint32_t>(settings.rows);
  layout.m_rotates = settings.rotates;
  layout.m_has_borders = settings.has_borders;
  // The casts carry bare numbers over, so the values of both enums must be kept in step with those
  // of SheetLayout.
  layout.m_scaling = static_cast<SheetLayout::Scaling>(settings.scaling);
  layout.m_annotations = static_cast<SheetLayout::Annotations>(settings.annotations);
  return layout;
}

// Lengths that come from millimetres are a hair too long or too short.
int CountPixels(double length) { return static_cast<int>(std::ceil(length - 0.001)); }

// Works in place with the plain mean, so 30, 60 and 90 all become 60, and the order of the colours
// doesn't matter. The fourth byte stays as it is. Rows are found by the stride because they can be
// longer than their pixels.
void MakeGray(const core::PDFDraw::Bitmap& picture) {
  for (int y = 0; y < picture.height; ++y) {
    std::uint8_t* const row = picture.pixels + static_cast<std::ptrdiff_t>(y) * picture.stride;
    for (std::uint8_t* pixel = row; pixel < row + std::ptrdiff_t{4} * picture.width; pixel += 4)
      pixel[0] = pixel[1] = pixel[2] = static_cast<std::uint8_t>((pixel[0] + pixel[1] + pixel[2]) / 3);
  }
}

// Printers don't agree about how they turn landscape pages, so they get none.
void TurnUpright(core::PDFDoc& sheets) {
  for (core::PageIterator sheet = sheets.GetPageIterator(); sheet != sheets.PageEnd(); ++sheet)
    (*sheet).SetRotation(core::Page::e_270);
}

void WriteXps(core::PDFDoc& sheets, std::unique_ptr<flx::Filters::Filter> output, int dpi,
              const std::atomic<bool>& cancel) {
  flx::PDF2XPS converter;
  flx::xps::PackageWriterContext& context = converter.GetContext();
  context.m_is_open_xps = false;
  // A resolution of 0 or less becomes 1. Without that a negative one would turn into a huge
  // unsigned number.
  context.m_settings.m_dpi = static_cast<std::uint32_t>(std::max(dpi, 1));
  context.m_settings.m_overprint_mode = 0;
  converter.SetThickenLines(false);
  converter.SetPrintMode(true);
  converter.BeginDocument(sheets, std::move(output));
  for (core::PageIterator sheet = sheets.GetPageIterator(); sheet != sheets.PageEnd(); ++sheet) {
    // Leaves the package unfinished. MakeDocument looks at the same flag afterwards and doesn't
    // submit the file.
    if (cancel) return;
    converter.ProcessPage(*sheet);
  }
  converter.FinishDocument();
}

}  // namespace

Ref<CDocumentSource> CDocumentSource::New(const Ref<PDFDoc>& doc, PrintSettings settings) {
  return Internal::Guard(doc, [&] { return Make<CDocumentSource>(doc, std::move(settings)); });
}

CDocumentSource::CDocumentSource(const Ref<PDFDoc>& doc, PrintSettings settings)
    : m_pins{&Internal::HolderBase::Of(*doc)}, m_doc(Internal::Use(doc)), m_settings(std::move(settings)) {}

// A pagination or a print that is under way has its own copy of the settings, so it doesn't see
// this change.
void CDocumentSource::Change(const std::function<void(PrintSettings&)>& change) {
  const std::lock_guard lock(m_mutex);
  change(m_settings);
}

std::uint32_t CDocumentSource::GetPageCount() const {
  const core::DocLock lock(&m_doc.GetSDFDoc(), false);
  return CountPages(m_doc);
}

void CDocumentSource::SetPreviewTarget(const Ref<Printing::IPreviewTarget>& target) {
  // Declared before the lock and so destroyed after it. The former target may be released for the
  // last time here, and what it runs then must not meet the held mutex.
  Ref<Printing::IPreviewTarget> old_target = target;
  const std::lock_guard lock(m_mutex);
  std::swap(m_preview_target, old_target);
}

void CDocumentSource::InvalidatePreview() {
  // The local reference keeps the target alive during the call, even if SetPreviewTarget replaces
  // it meanwhile.
  if (const Ref<Printing::IPreviewTarget> target = Get(m_preview_target)) target->InvalidatePreview();
}

// The caller must hold a lock on the document, as both callers do.
std::vector<std::uint32_t> CDocumentSource::GetPages(const PrintSettings& settings) const {
  const std::uint32_t page_count = CountPages(m_doc);
  if (page_count == 0) throw Exception(E_FAIL, "The document has no pages");
  if (settings.pages.empty()) return CountTo(page_count);
  // The document may have lost pages since they were chosen. Only the last number is compared, so
  // the chosen pages must be in rising order.
  if (settings.pages.back() > page_count) throw Exception(E_FAIL, "The pages to print are no longer there");
  return settings.pages;
}

int CDocumentSource::Paginate(const Printing::JobTicket& ticket, const std::atomic<bool>& cancel) {
  const auto body = [&] {
    // Cancelling gives 0 sheets and leaves the former pagination in place.
    if (!CompleteDocument(cancel)) return 0;
    const std::shared_ptr<const Pagination> old = Get(mp_pagination);
    auto pagination = std::make_shared<Pagination>();
    pagination->settings = Get(m_settings);
    pagination->page = ticket.GetPageDescription();
    pagination->is_gray = ticket.color_mode != Printing::ColorMode::e_color;
    {
      const core::DocLock lock(&m_doc.GetSDFDoc(), false);
      pagination->pages = pagination->chosen_pages = GetPages(pagination->settings);
      if (pagination->settings.annotations == PrintAnnotations::e_with_comment_summary) {
        // A summary depends on the chosen pages, so new paper or another number of pages per sheet
        // can reuse the one that is there.
        if (old && old->summary && old->chosen_pages == pagination->chosen_pages) {
          pagination->summary = old->summary;
        } else {
          const auto summary = std::make_shared<core::PDFDoc>();
          core::Print::CreateSummaryDocument(m_doc, pagination->pages, *summary);
          pagination->summary = summary;
        }
        pagination->pages = CountTo(pagination->summary->GetPageCount());
      }
    }
    // Counted now, because the pointer is empty after the move below.
    const int sheet_count = static_cast<int>(pagination->GetSheetCount());
    {
      const std::lock_guard lock(m_mutex);
      mp_pagination = std::move(pagination);
    }
    // Told only when the new pagination is in place and the mutex is free, since the target may
    // ask for sheets at once.
    if (const Ref<Printing::IPreviewTarget> target = Get(m_preview_target))
      target->SetJobPageCount(sheet_count);
    return sheet_count;
  };
  return GuardIn(m_pins, body);
}

void CDocumentSource::MakePage(std::uint32_t sheet, double width, double height) {
  if (sheet == s_any_sheet) sheet = 1;
  const auto body = [&] {
    const std::shared_ptr<const Pagination> pagination = Get(mp_pagination);
    const Ref<Printing::IPreviewTarget> target = Get(m_preview_target);
    // Also turns down NaN, for which both comparisons are false.
    const auto is_side = [](double length) { return length >= 1 && length <= s_largest_preview_side; };
    if (!pagination || !target || sheet < 1 || sheet > pagination->GetSheetCount() || !is_side(width) ||
        !is_side(height))
      throw Exception(E_INVALIDARG, "There is no such sheet, or it can't have this size");

    const std::vector<std::uint32_t>& pages = pagination->pages;
    // Sheets count from 1. With 10 pages at 4 to a sheet, sheet 3 starts at index 8 and ends at
    // min(12, 10) = 10, so it shows the last two pages.
    const std::size_t per_sheet = pagination->GetPagesPerSheet(), first = (sheet - 1) * per_sheet;
    const std::vector<std::uint32_t> shown(
        pages.begin() + static_cast<std::ptrdiff_t>(first),
        pages.begin() + static_cast<std::ptrdiff_t>(std::min(first + per_sheet, pages.size())));
    SheetLayout layout = MakeLayout(pagination->page, pagination->settings);
    core::PDFDoc sheets;
    if (pagination->summary) {
      // The summary has the comments laid out already. The mode from the settings would ask for a
      // summary once more, this time of the summary.
      layout.m_annotations = SheetLayout::e_with_annotations;
      ComposeSheets(layout, *pagination->summary, shown, sheets);
    } else {
      const core::DocLock lock(&m_doc.GetSDFDoc(), false);
      ComposeSheets(layout, m_doc, shown, sheets);
    }
    core::PDFDraw draw;
    // The tolerance makes 1056.0004 give 1056 and 793.7 give 794. The smallest side allowed, 1,
    // still gives 1 pixel.
    draw.SetImageSize(CountPixels(width), CountPixels(height));
    draw.GetRasterizer().SetPrintMode(true);
    const core::PDFDraw::Bitmap picture =
        draw.DrawToBuffer(sheets.GetPage(1), core::PDFDraw::e_bgra, false, true);
    if (pagination->is_gray) MakeGray(picture);
    const std::size_t size = static_cast<std::size_t>(picture.stride) * picture.height;
    target->DrawPage(static_cast<int>(sheet),
                     {{picture.pixels, size}, picture.width, picture.height, picture.stride});
  };
  GuardIn(m_pins, body);
}

bool CDocumentSource::CompleteDocument(const std::atomic<bool>& cancel) const {
  if (!Internal::WaitForDownload(m_doc.GetSDFDoc(), &cancel)) return false;
  const auto get_download = [&] { return m_doc.GetSDFDoc().GetImpl().GetDownload(); };
  {
    // The kind of lock that is used for reading elsewhere is enough if there is no download or it
    // has finished.
    const core::DocLock lock(&m_doc.GetSDFDoc(), false, &cancel);
    if (!lock.IsHeld()) return false;
    if (!get_download() || get_download()->IsFinished()) return true;
  }
  const core::DocLock lock(&m_doc.GetSDFDoc(), true, &cancel);
  if (!lock.IsHeld()) return false;
  // The first lock was given up before this one was asked for, so the download is looked up again
  // and may be gone by now.
  if (flx::SDF::IDownload* const download = get_download()) download->CompleteDocument();
  return true;
}

Printing::Completion CDocumentSource::MakeDocument(const Printing::JobTicket& ticket,
                                                   const Ref<Printing::IPackageTarget>& target,
                                                   const std::atomic<bool>& cancel) {
  const auto body = [&] {
    const PrintSettings settings = Get(m_settings);
    const PageDescription page = ticket.GetPageDescription();
    SheetLayout layout = MakeLayout(page, settings);
    // Lets the composing stop early when the print is cancelled.
    layout.mp_cancel = &cancel;
    if (!CompleteDocument(cancel)) return Printing::Completion::e_cancelled;
    // Outlives the block below, so the file is still there when it is submitted, while the
    // composed sheets are freed before that.
    flx::SDF::TempFile file;
    {
      core::PDFDoc sheets;
      {
        // Held just while the sheets are composed. Turning and writing them works on the new
        // document, so the app can use its own again.
        const core::DocLock lock(&m_doc.GetSDFDoc(), false, &cancel);
        if (!lock.IsHeld()) return Printing::Completion::e_cancelled;
        ComposeSheets(layout, m_doc, GetPages(settings), sheets);
      }
      // Composing may have stopped halfway, and sheets that are incomplete must not be written.
      if (cancel) return Printing::Completion::e_cancelled;
      if (ticket.orientation == Printing::Orientation::e_landscape && target->GetInfo().wants_upright_sheets)
        TurnUpright(sheets);
      if (target->GetFormat() == Printing::PackageFormat::e_xps) {
        // Where the two resolutions differ the lower one counts, so 600 by 1200 is converted at
        // 600.
        WriteXps(sheets, file.OpenStdFile(), std::min(page.dpi_x, page.dpi_y), cancel);
      } else {
        const std::unique_ptr<flx::Filters::StdFile> output = file.OpenStdFile();
        sheets.GetSDFDoc().GetImpl().SaveCopy(*output, flx::SDF::SaveRemoveUnused, nullptr, "%PDF-1.7");
        // The target gets the file by its name, so all bytes must have left the filter's buffer
        // before that.
        output->Flush();
      }
    }
    if (cancel) return Printing::Completion::e_cancelled;
    target->Submit(file.CreateName().ConvertToUtf8(), ticket, cancel);
    return Printing::Completion::e_submitted;
  };
  return GuardIn(m_pins, body);
}

}  // namespace folivex::PDF
