#pragma once
#include <chrono>
#include <utility>
#include <vector>

#include <folivex/Runtime/Dispatcher.h>

namespace folivex::Internal {

// Collects the pages that a download tells of, so that the view isn't disturbed for each of them.
class DownloadNotices {
public:
  // A page and its object's number.
  using Page = std::pair<int, std::uint32_t>;

  DownloadNotices();

  // True when they are to be taken now: the first at once, others by the timer.
  bool Add(const Page& page);
  std::vector<Page> Take();
  // For another download.
  void Clear();
  // Ticks when it is time to take the next.
  const Ref<DispatcherTimer>& GetTimer() const { return m_timer; }

private:
  std::vector<Page> m_pages;
  Ref<DispatcherTimer> m_timer;
};

}  // namespace folivex::Internal
