/*
 * Runs two callbacks on a thread of its own, fed through a mailbox that the owner and the thread
 * share. Calls from outside change the mailbox under its mutex and signal; the loop then takes an
 * event first, the end second and work last. The thread holds its own reference to the mailbox and
 * its own copies of the callbacks, so it can finish after the object is gone.
 */
#include "PDF/Download/ReportThread.h"

#include <condition_variable>
#include <deque>
#include <optional>

namespace flx::PDF::Download {

// All that the thread touches between two calls, since its owner may be gone by then.
struct ReportThread::Mailbox {
  template <class Change>
  void Update(Change change) {
    const std::lock_guard lock(mutex);
    change();
    changed.notify_one();
  }

  void Run(const std::function<void()>& work, const std::function<void(const DownloadEvent&)>& deliver) {
    for (;;) {
      std::unique_lock lock(mutex);
      changed.wait(lock, [&] { return is_woken || is_ended || !events.empty(); });
      std::optional<DownloadEvent> event;
      if (!events.empty()) {
        event = std::move(events.front());
        events.pop_front();
      } else if (is_ended) {
        return;
      } else {
        // Cleared before the work starts, so a Wake during the work brings another round, while
        // several before it bring just one.
        is_woken = false;
      }
      // The callbacks may call Wake, Post or Stop, which lock the same non-recursive mutex.
      lock.unlock();
      try {
        event ? deliver(*event) : work();
      } catch (...) {
        // Nobody waits for this thread, and the download goes on.
      }
    }
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::deque<DownloadEvent> events;
  bool is_woken = false;
  bool is_ended = false;
};

ReportThread::ReportThread(std::function<void()> work, std::function<void(const DownloadEvent&)> deliver)
    : mp_mailbox(std::make_shared<Mailbox>()),
      m_thread(&Mailbox::Run, mp_mailbox, std::move(work), std::move(deliver)) {}

ReportThread::~ReportThread() {
  if (m_thread.joinable() && IsCaller()) {
    // The thread ends as soon as this event returns.
    Stop();
    m_thread.detach();
  } else {
    // The queue isn't cleared here, unlike in Stop, so the loop empties it before it returns.
    mp_mailbox->Update([&] { mp_mailbox->is_ended = true; });
    Join();
  }
}

void ReportThread::Wake() {
  mp_mailbox->Update([&] { mp_mailbox->is_woken = true; });
}

void ReportThread::Post(DownloadEvent event) {
  mp_mailbox->Update([&] {
    if (!mp_mailbox->is_ended) mp_mailbox->events.push_back(std::move(event));
  });
}

void ReportThread::Stop() {
  mp_mailbox->Update([&] {
    mp_mailbox->is_ended = true;
    mp_mailbox->events.clear();
  });
}

void ReportThread::Join() {
  // Join may have come before the destructor, and joining a thread twice throws.
  if (!IsCaller()) std::call_once(m_joined, [&] { m_thread.join(); });
}

}  // namespace flx::PDF::Download
