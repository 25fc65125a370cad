#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <stop_token>
#include <thread>

#include "PDF/Download/LinearDownloader.h"
#include "PDF/View/Remote/RemoteDoc.h"

namespace flx::PDF {

// One opening of a URL, and the download that follows it. It can be stopped at any stage without waiting for
// the network.
class URLOpener final : private Download::DownloadListener {
public:
  // The document is null when the opening has failed. Called with no mutex held; may stop and close.
  using Reporter = std::function<void(const Download::DownloadEvent& event, PDFDoc* doc)>;

  explicit URLOpener(Reporter reporter) : m_reporter(std::move(reporter)) {}
  // Closes, and waits for the opening thread. Not in a report.
  ~URLOpener() override;

  // One of these, once. It reports e_opened, or e_failed for want of the password. The first throws for other
  // failures; the second reports them, and returns at once.
  void Open(const URLRequest& request);
  void OpenAsync(URLRequest request);
  // Null until it is opened, and after Close.
  RemoteDoc* GetRemoteDoc() const;

  // The pages around it are fetched first.
  void SetCurrentPage(int page) { m_current_page = page; }
  // Does nothing after Stop.
  void Report(const Download::DownloadEvent& event);

  // Ends all waiting for the network. Returns when no report is under way but the caller's, and none follows.
  void Stop();
  // Also waits for the download's threads, and destroys the document unless that was handed over.
  void Close();
  // After Close: whether destroying it would wait for nothing.
  bool HasEnded() const;

private:
  // False after Stop.
  bool Publish(std::unique_ptr<RemoteDoc> remote);
  void ReportFailure(const char* message);
  void OnDownloadEvent(const Download::DownloadEvent& event) override { Report(event); }
  std::int32_t GetCurrentPage() const override { return m_current_page; }

  const Reporter m_reporter;
  std::atomic<int> m_current_page = 1;
  std::stop_source m_cancel;
  std::thread m_thread;

  // The token mutex. It guards what follows.
  mutable std::mutex m_mutex;
  std::condition_variable m_report_ended;
  std::multiset<std::thread::id> m_reporting_threads;
  bool m_is_opening = false;
  bool m_is_stopped = false;
  std::unique_ptr<RemoteDoc> mp_remote;
};

}  // namespace flx::PDF
