#pragma once
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "Common/Text/UString.h"
#include "PDF/View/Interaction/PageSelection.h"
#include "PDF/View/Layout/PageStamp.h"

namespace flx::PDF {
class PDFDoc;
class TextSearch;

// A view's text search. Requests are served in order, on a thread that starts with the first. Each goes on
// after the match before it, around the end of the document, and is reported exactly once. Safe to call
// from any thread.
class ViewSearch {
public:
  struct Request {
    UString pattern;
    // Of TextSearch.
    std::uint32_t mode = 0;
    int current_page = 0;
    // Called on the search thread, which then holds no lock.
    std::function<void(bool found, PageSelection match)> report;
  };

  ViewSearch();
  ~ViewSearch();

  // Both count for the requests to come. Without a document those find nothing.
  void SetDoc(const PDFDoc& doc);
  void SetRightToLeft(bool right_to_left);

  // Starts at the current page if the reader has turned to it since the last request or match.
  void Find(Request request);
  // The view has turned to this page to show a match. That needn't be the match's own: one at the very top
  // leaves the page before it current.
  void OnMatchShown(int current_page);
  // Ends all requests that have no result yet. Doesn't wait for their reports.
  void Cancel();
  // Ends all requests and waits for their reports, unless one of those is the caller.
  void Stop();
  // The pages have changed: the next request begins anew.
  void Restart();
  // Stops, and lets go of the document.
  void Forget();

  // How much of the document the latest request has searched, from 0 to 1; 1 when there is none.
  double GetProgress() const;

private:
  enum class State { e_idle, e_locking, e_searching, e_reporting };
  struct Job : Request {
    // Null once it is cancelled.
    const PDFDoc* doc;
    bool right_to_left, has_turned_page, restarts;
  };

  void Stop(std::unique_lock<std::mutex>& lock);
  void Serve();
  std::optional<Job> TakeJob();
  void SetState(State state);
  std::optional<PageSelection> Search(const Job& job);
  std::optional<PageSelection> FindNext(const Job& job);
  bool CanContinue(const Job& job) const;
  bool Begin(const Job& job);
  bool Continue(const Job& job);

  // The search thread's own. Null when the next request has nothing to go on from.
  std::unique_ptr<TextSearch> mp_search;
  // Of the page whose text that holds.
  std::optional<PageStamp> m_match_page;
  // Where the view was when a search last found nothing.
  int m_last_end_page = -1;

  std::mutex m_mutex;
  std::condition_variable m_changed;
  const PDFDoc* mp_doc = nullptr;
  bool m_right_to_left = false;
  std::deque<Job> m_jobs;
  State m_state = State::e_idle;
  int m_known_page = 0;
  bool m_restarts = false;
  bool m_is_ending = false;
  // Of the request being served.
  std::atomic<bool> m_cancel = false;
  std::atomic<int> m_finished_pages = 0, m_page_count = 0;
  std::thread m_thread;
};

}  // namespace flx::PDF
