#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "PDF/Download/DownloadEvent.h"

namespace flx::PDF::Download {

// The thread of a download that may wait, for the document, for the file or for the app. It does its work
// whenever it is woken, and delivers events in between. What either throws is dropped.
//
// Whoever receives an event may end or destroy this object.
class ReportThread {
public:
  ReportThread(std::function<void()> work, std::function<void(const DownloadEvent&)> deliver);
  // Delivers the events that are left, unless it is called by one of them.
  ~ReportThread();

  void Wake();
  void Post(DownloadEvent event);
  // No further work or delivery starts.
  void Stop();
  // Waits for what is under way after Stop, unless that is the caller.
  void Join();

private:
  struct Mailbox;
  bool IsCaller() const { return std::this_thread::get_id() == m_id; }

  const std::shared_ptr<Mailbox> mp_mailbox;
  std::thread m_thread;
  const std::thread::id m_id = m_thread.get_id();
  std::once_flag m_joined;
};

}  // namespace flx::PDF::Download
