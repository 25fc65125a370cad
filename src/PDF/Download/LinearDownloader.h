#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "PDF/Download/Downloader.h"
#include "PDF/Download/FetchPlan.h"
#include "PDF/Download/PlaceholderPages.h"
#include "SDF/IDownload.h"

namespace flx::PDF::Download {

// Hears of a download on its report thread, while that holds no lock.
class DownloadListener {
public:
  virtual ~DownloadListener() = default;
  // May save the document, close the download or destroy both. It must not wait for the document's lock
  // without a limit: whoever holds that may be waiting for this call to return.
  virtual void OnDownloadEvent(const DownloadEvent& event) = 0;
  // The pages around this one are fetched first.
  virtual std::int32_t GetCurrentPage() const = 0;
};

// The download of a document that is shown meanwhile. It fetches first what is looked at, and puts each page
// into the document when it is whole, under the document's lock.
//
//   downloader->Open();
//   PDFDoc doc(std::move(downloader));  // and authorize it
//   download.Attach(doc.GetSDFDoc());
//   download.SetReady();
//
// The document owns its input, and a save replaces that: so ask Of for it, under the document's lock.
class LinearDownloader final : public Downloader, public SDF::IDownload {
public:
  // The listener must live until Close, or else as long as the downloader.
  LinearDownloader(DownloadListener& listener, std::uint64_t file_length,
                   std::unique_ptr<IRangeFetcher> fetcher, const std::string& cache_path);
  ~LinearDownloader() override;
  // Null unless the document reads from a download.
  static LinearDownloader* Of(const SDF::SDFDoc& doc);
  const char* GetName() const override { return "LinearDownloader"; }

  // Waits for the head and the tail of the file, and recognises its format. Stop makes it throw.
  void Open();
  LinearHandler& GetHandler() const { return *mp_handler; }
  // Reads the hints, and gives the authorized document its placeholders. One that isn't read from the file
  // must live until Close.
  void Attach(SDF::SDFDoc& doc);
  // Lets pages and events flow. Each page has one event, before or after that of the end.
  void SetReady();
  // These go before all that was only planned.
  void RequestVisiblePages(const std::vector<std::uint32_t>& pages, bool with_thumbnails);
  // Ends requests, events and the waiting of readers, and returns at once. Safe from any thread.
  void Stop();

  bool IsFinished() const override { return m_is_finished; }
  void CompleteDocument() override;
  SDF::Obj* GetPageThumbnail(std::uint32_t page) override;
  // Stops, and waits for the threads.
  void Close() override;

  // For handlers: the page's object is ready to be put into the document.
  void NotifyPageDownloaded(std::uint32_t page);

private:
  // What other threads leave for the report thread.
  struct Inbox {
    std::vector<std::uint64_t> chunks;
    std::set<DocumentPart> wanted;
    std::optional<std::vector<DocumentPart>> visible;
  };

  bool LoadsPageWise() const {
    return m_is_attached && mp_handler->IsLinearized() && mp_handler->HintsLoaded();
  }
  void DataArrived(std::uint64_t chunk);
  void RangeFailed(const std::string& message);
  // On the report thread.
  void Work();
  void Plan();
  // Under the document's exclusive lock.
  void Install(DocumentPart part);
  void DownloadFinished();
  void ReportRest();
  void Report(DocumentPart part, std::uint32_t obj_num = 0);

  DownloadListener& m_listener;
  std::unique_ptr<LinearHandler> mp_handler;
  SDF::SDFDoc* mp_doc = nullptr;
  // Publishes the two above.
  std::atomic<bool> m_is_attached = false;

  std::mutex m_inbox_mutex;
  Inbox m_inbox;
  // One from before SetReady.
  std::optional<DownloadEvent> m_early_failure;
  std::atomic<bool> m_is_ready = false;

  // A save may finish the document while the report thread asks the handler for ranges.
  std::mutex m_handler_mutex;

  // The report thread's own.
  std::optional<FetchPlan> m_plan;

  // Guarded by the document's lock.
  std::optional<PlaceholderPages> m_placeholders;
  std::set<DocumentPart> m_reported;
  std::atomic<bool> m_is_finished = false;
  // The document has no other way to know of the download.
  bool m_fills_doc = false;

  // Last, since it uses the others.
  ReportThread m_reports;
};

}  // namespace flx::PDF::Download
