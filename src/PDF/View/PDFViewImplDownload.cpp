// Documents from URLs, and how the view follows their arrival.
#include "Common/Exception.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {

void PDFViewImpl::OpenURL(const char* url, const char* password, bool hand_over, const UString& cache_path) {
  // The old document goes before the URL is looked at, so a null URL fails the check with the view
  // already empty. OpenURLAsync closes first too, but then returns quietly.
  CloseDoc();
  FLX_CHECK(url, "Invalid (empty) URL");
  URLRequest request{.url = url, .cache_path = cache_path.ConvertToUtf8()};
  if (password) request.password = password;
  m_download.Open(request, hand_over);
}

void PDFViewImpl::OpenURLAsync(const char* url, const char* password, bool hand_over,
                               const UString& cache_path, const HTTPRequestOptions* options) {
  CloseDoc();
  if (!url) return;
  URLRequest request{.url = url, .cache_path = cache_path.ConvertToUtf8()};
  if (password && *password) request.password = password;
  if (options) request.options = *options;
  m_download.OpenAsync(std::move(request), hand_over);
}

// Once a document is set, only that one matches. Before that, the one that the download has opened
// but not yet attached counts as the view's.
bool PDFViewImpl::IsViewDocument(const PDFDoc* doc) const {
  return GetDoc() ? doc == GetDoc() : m_download.HasOpened(doc);
}

std::unique_ptr<PDFDoc> PDFViewImpl::AttachDownloadedDocument(PDFDoc* doc) {
  // Null comes back for a document that isn't the download's, and for a second call after the
  // first has attached it.
  if (!m_download.HasOpened(doc) || m_download.IsAttached()) return nullptr;
  try {
    SetDoc(*doc);
  } catch (...) {
    // A failed SetDoc must not leave the view half set up, so it is closed before the caller sees
    // the exception.
    CloseDoc();
    throw;
  }
  m_download.Attach();
  Refresh();
  std::unique_ptr<PDFDoc> handed_over = m_download.HandOver();
  // Last, since the callback may close the view.
  m_download.StartEvents();
  return handed_over;
}

bool PDFViewImpl::OnPageDownloaded(const PDFDoc* doc, int page, std::uint32_t) {
  if (!doc || doc != GetDoc()) return false;
  m_download.SetPageDownloaded(page);
  m_selection.ForgetPageTexts();
  UpdatePage(page);
  // The lambda tells the viewport which other pages are still waiting for their data.
  const bool have_pages_moved =
      m_viewport.RemeasurePage(page, [this](int other) { return !IsPageDownloaded(other); });
  OnPageArrived(page, have_pages_moved);
  return have_pages_moved;
}

void PDFViewImpl::OnPageArrived(int page, bool have_pages_moved) {
  // A page that lies out of sight and shifted nothing leaves the picture as it was.
  if (have_pages_moved || GetPageRectOnCanvas(page).Meets(m_viewport.GetVisibleRect())) Refresh();
}

void PDFViewImpl::OnDownloadFinished(const PDFDoc* doc) {
  if (!doc || doc != GetDoc()) return;
  // Asked before SetFinished, which may change the answer.
  const bool had_placeholders = m_download.AwaitsPages();
  m_download.SetFinished();
  if (had_placeholders) m_viewport.KeepingPlace([this] { UpdatePageLayout(); });
  Refresh();
}

void PDFViewImpl::RequestVisiblePages() {
  // Returning here also keeps GetDoc() from being dereferenced when nothing is awaited.
  if (!m_download.AwaitsPages()) return;
  const DocLock lock(&GetDoc()->GetSDFDoc(), false);
  const std::vector<int> pages = GetPagesInRect(m_viewport.GetVisibleRect());
  m_download.RequestVisiblePages({pages.begin(), pages.end()}, GetCurrentPage(), m_uses_embedded_thumbs);
}

}  // namespace flx::PDF
