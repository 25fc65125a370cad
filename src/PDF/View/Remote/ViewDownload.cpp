/*
 * Keeps a view's side of a download: the current opener, the document attached from it, and the
 * pages that the view has been told of. Reports of the opener go straight to the app's callback,
 * on the thread that makes them. After an opening the view calls Attach and then StartEvents,
 * which lets the events flow. Close resets all this, but sets aside an opener that is still busy
 * and destroys it in a later Close, so that its thread needn't be joined now.
 */
#include "PDF/View/Remote/ViewDownload.h"

#include <utility>

#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/Remote/URLOpener.h"

namespace flx::PDF {

using Download::DownloadEvent;

// Defined here because the header only declares URLOpener, and a unique_ptr to it needs the full
// type to destroy it.
ViewDownload::ViewDownload() = default;
ViewDownload::~ViewDownload() = default;

void ViewDownload::SetCallback(AppCallback<DownloadEventProc> callback) {
  const std::lock_guard lock(m_callback_mutex);
  m_callback = callback;
}

void ViewDownload::Report(const DownloadEvent& event, PDFDoc* doc) const {
  std::unique_lock lock(m_callback_mutex);
  // The pair is copied under the mutex and called without it, so the callback may itself call
  // SetCallback. A report already past this point still uses the old pair.
  const auto [proc, data] = m_callback;
  lock.unlock();
  // The text belongs to the event, so the app may use the pointer only during the call.
  const char* const message = event.type == DownloadEvent::e_failed ? event.message.c_str() : nullptr;
  if (proc) proc(event.type, doc, event.page, event.obj_num, message, data);
}

// --- Opening and closing

URLOpener& ViewDownload::StartOpener(bool hands_over) {
  m_hands_over = hands_over;
  mp_opener =
      std::make_unique<URLOpener>([this](const DownloadEvent& event, PDFDoc* doc) { Report(event, doc); });
  return *mp_opener;
}

void ViewDownload::Open(const URLRequest& request, bool hands_over) { StartOpener(hands_over).Open(request); }

void ViewDownload::OpenAsync(URLRequest request, bool hands_over) {
  StartOpener(hands_over).OpenAsync(std::move(request));
}

void ViewDownload::Stop() {
  if (mp_opener) mp_opener->Stop();
}

void ViewDownload::Close() {
  // Moved to the list before it is closed, since destroying it would join its thread. In a report
  // HasEnded is false, and the opener stays for a later Close.
  if (mp_opener) m_ending_openers.emplace_back(std::move(mp_opener))->Close();
  std::erase_if(m_ending_openers, [](const auto& opener) { return opener->HasEnded(); });
  mp_attached = nullptr;
  m_requested_pages.clear();
  m_downloaded_pages.clear();
  m_is_finished = false;
}

// --- The opened document

bool ViewDownload::HasOpened(const PDFDoc* doc) const {
  const RemoteDoc* const remote = mp_opener ? mp_opener->GetRemoteDoc() : nullptr;
  return remote && &remote->GetDoc() == doc;
}

std::unique_ptr<PDFDoc> ViewDownload::HandOver() { return m_hands_over ? mp_attached->HandOver() : nullptr; }

void ViewDownload::Attach() { mp_attached = mp_opener->GetRemoteDoc(); }

void ViewDownload::StartEvents() {
  DocLock lock(&mp_attached->GetDoc().GetSDFDoc(), false);
  if (Download::LinearDownloader* const downloader = mp_attached->FindDownloader())
    return downloader->SetReady();
  // Report runs the app's callback, which shouldn't find the document still locked by this
  // function.
  lock.Unlock();
  mp_opener->Report({DownloadEvent::e_finished});
}

void ViewDownload::RequestVisiblePages(std::vector<std::uint32_t> pages, int current_page,
                                       bool with_thumbnails) {
  // Comes before the comparison, so that a new current page reaches the download even when the
  // visible pages are the same.
  mp_opener->SetCurrentPage(current_page);
  // A request starts the download's plan anew.
  if (pages == m_requested_pages) return;
  m_requested_pages = std::move(pages);
  if (Download::LinearDownloader* const downloader = mp_attached->FindDownloader())
    downloader->RequestVisiblePages(m_requested_pages, with_thumbnails);
}

}  // namespace flx::PDF
