#include "LumoraWinRT/View/Engine/DownloadNotices.h"

namespace folivex::Internal {

DownloadNotices::DownloadNotices() : m_timer(DispatcherTimer::New()) {
  m_timer->SetInterval(std::chrono::milliseconds(1001));
}

bool DownloadNotices::Add(const Page& page) {
  m_pages.push_back(page);
  return !m_timer->IsEnabled();
}

// While pages keep coming the timer runs on; it stops when it finds none.
std::vector<DownloadNotices::Page> DownloadNotices::Take() {
  if (m_pages.empty()) {
    m_timer->Stop();
  } else {
    m_timer->Start();
  }
  return std::exchange(m_pages, {});
}

void DownloadNotices::Clear() {
  m_pages.clear();
  m_timer->Stop();
}

}  // namespace folivex::Internal
