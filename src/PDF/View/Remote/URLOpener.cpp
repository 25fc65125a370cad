/*
 * Runs one opening of a URL, on the caller's thread or its own, and passes the outcome and the
 * later download events to one reporter. A single mutex guards the state but is free while the
 * reporter runs, so a report may call back into this object. The ids of the reporting threads let
 * Stop wait for the reports of others without waiting for its caller's own. Once Stop has set its
 * flag, Publish and Report let nothing more through, and Close can destroy the document.
 */
#include "PDF/View/Remote/URLOpener.h"

#include <utility>

#include "PDF/View/Drawing/IgnoringFailure.h"

namespace flx::PDF {

using Download::DownloadEvent;

URLOpener::~URLOpener() {
  Close();
  if (m_thread.joinable()) m_thread.join();
}

// --- Opening

void URLOpener::Open(const URLRequest& request) {
  std::unique_ptr<RemoteDoc> remote = RemoteDoc::Open(request, *this, m_cancel.get_token());
  if (!remote) {
    ReportFailure(request.password ? "Password is incorrect" : "A password is required to open this PDF");
  } else if (Publish(std::move(remote))) {
    Report({DownloadEvent::e_opened});
  }
}

void URLOpener::OpenAsync(URLRequest request) {
  // Held until m_is_opening is set below. A thread that ended quickly could otherwise clear the
  // flag first, and it would then stay true.
  const std::lock_guard lock(m_mutex);
  m_thread = std::thread([this, request = std::move(request)] {
    try {
      Open(request);
    } catch (const std::exception& failure) {
      ReportFailure(failure.what());
    } catch (...) {
      ReportFailure("Unknown error during OpenURL");
    }
    const std::lock_guard end_lock(m_mutex);
    m_is_opening = false;
  });
  m_is_opening = true;
}

// After a stop the document stays in the parameter and is destroyed with it, when the guard has
// already released the mutex.
bool URLOpener::Publish(std::unique_ptr<RemoteDoc> remote) {
  const std::lock_guard lock(m_mutex);
  if (!m_is_stopped) mp_remote = std::move(remote);
  return !m_is_stopped;
}

RemoteDoc* URLOpener::GetRemoteDoc() const {
  const std::lock_guard lock(m_mutex);
  return mp_remote.get();
}

// --- Reports

void URLOpener::Report(const DownloadEvent& event) {
  std::unique_lock lock(m_mutex);
  if (m_is_stopped) return;
  PDFDoc* const doc = mp_remote ? &mp_remote->GetDoc() : nullptr;
  const auto entry = m_reporting_threads.insert(std::this_thread::get_id());
  lock.unlock();
  // An exception that got past this would leave the thread's id in the set, and Stop would wait
  // for it forever.
  IgnoringFailure([&] { m_reporter(event, doc); });
  lock.lock();
  // Erased by position, not by id: a report made within a report puts the same id in twice, and
  // the outer entry must stay.
  m_reporting_threads.erase(entry);
  m_report_ended.notify_all();
}

void URLOpener::ReportFailure(const char* message) {
  Report({.type = DownloadEvent::e_failed, .message = message});
}

// --- The end

void URLOpener::Stop() {
  std::unique_lock lock(m_mutex);
  m_is_stopped = true;
  // Before the wait: a report may be saving the document, and so be waiting for the rest of the file.
  m_cancel.request_stop();
  if (mp_remote) mp_remote->Halt();
  m_report_ended.wait(lock, [&] {
    // With three entries of which one is the caller's, this waits; with two that are both the
    // caller's, it goes on.
    return m_reporting_threads.size() == m_reporting_threads.count(std::this_thread::get_id());
  });
}

void URLOpener::Close() {
  Stop();
  std::unique_lock lock(m_mutex);
  const std::unique_ptr<RemoteDoc> remote = std::move(mp_remote);
  // The threads that it waits for ask for the mutex.
  lock.unlock();
}

bool URLOpener::HasEnded() const {
  const std::lock_guard lock(m_mutex);
  return !m_is_opening && m_reporting_threads.empty();
}

}  // namespace flx::PDF
