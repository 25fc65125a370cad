#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "PDF/Download/DownloadEvent.h"
#include "PDF/View/Drawing/ViewCallbacks.h"
#include "PDF/View/Remote/RemoteDoc.h"

namespace flx::PDF {
class URLOpener;

// The document is null when an opening has failed. Only a page and a thumbnail have the two numbers, and only
// a failure has a message.
using DownloadEventProc = void (*)(Download::DownloadEvent::Type type, PDFDoc* doc, std::uint32_t page,
                                   std::uint32_t obj_num, const char* message, void* data);

// What a view knows of the document that it has opened from a URL. For the thread that drives the view.
class ViewDownload {
public:
  ViewDownload();
  ~ViewDownload();

  void SetCallback(AppCallback<DownloadEventProc> callback);

  // The one before has been closed. See URLOpener.
  void Open(const URLRequest& request, bool hands_over);
  void OpenAsync(URLRequest request, bool hands_over);
  void Stop();
  // Nothing else of the view reads the document any more.
  void Close();

  // Whether it is the document that was opened here, be it handed over or not.
  bool HasOpened(const PDFDoc* doc) const;
  bool IsAttached() const { return mp_attached != nullptr; }
  // The view shows the document now. The rest is for the time after this.
  void Attach();
  // Lets pages and their events flow. A document that came whole has its one event at once.
  void StartEvents();
  // Null unless the opening asked for it.
  std::unique_ptr<PDFDoc> HandOver();

  // They are fetched before all others. The caller holds the document's lock.
  void RequestVisiblePages(std::vector<std::uint32_t> pages, int current_page, bool with_thumbnails);
  bool IsIncomplete() const { return mp_attached && mp_attached->IsIncomplete(); }

  // What the view has been told, which may lag behind the document.
  void SetPageDownloaded(int page) { m_downloaded_pages.insert(page); }
  void SetFinished() { m_is_finished = true; }
  bool IsPageDownloaded(int page) const { return m_is_finished || m_downloaded_pages.contains(page); }
  bool AwaitsPages() const { return mp_attached && mp_attached->IsProgressive() && !m_is_finished; }

private:
  URLOpener& StartOpener(bool hands_over);
  void Report(const Download::DownloadEvent& event, PDFDoc* doc) const;

  mutable std::mutex m_callback_mutex;
  AppCallback<DownloadEventProc> m_callback;

  std::unique_ptr<URLOpener> mp_opener;
  // Closed ones whose threads haven't ended yet.
  std::vector<std::unique_ptr<URLOpener>> m_ending_openers;
  bool m_hands_over = false;
  RemoteDoc* mp_attached = nullptr;
  std::vector<std::uint32_t> m_requested_pages;
  std::set<int> m_downloaded_pages;
  bool m_is_finished = false;
};

}  // namespace flx::PDF
