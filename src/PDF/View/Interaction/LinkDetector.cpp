/*
 * Searches drawn pages for links on a thread of its own and keeps the results by page object.
 * OnDrawingEnd queues the pages of a finished pass and wakes Serve, which takes one page at a
 * time; the next OnDrawingBegin interrupts it, and the page goes back on the queue. m_mutex guards
 * the queue, the flags and the links, but isn't held during a search, so drawing needn't wait for
 * one.
 */
#include "PDF/View/Interaction/LinkDetector.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {

namespace {

std::optional<std::vector<Linkifier::LinkInfo>> FindLinks(const PDFDoc& doc, int page_number,
                                                          const std::atomic<bool>& interrupt) {
  try {
    Linkifier linkifier;
    linkifier.SetStopFlag(&interrupt);
    return linkifier.FindPageLinks(doc, page_number);
  } catch (const Common::Exception&) {
    // It would fail again, so it counts as a page without links.
    return std::vector<Linkifier::LinkInfo>();
  }
}

}  // namespace

LinkDetector::~LinkDetector() {
  {
    const std::lock_guard lock(m_mutex);
    m_is_ending = true;
    m_interrupt = true;
  }
  m_changed.notify_all();
  if (m_thread.joinable()) m_thread.join();
}

void LinkDetector::SetEnabled(bool is_enabled) {
  const std::lock_guard lock(m_mutex);
  m_is_enabled = is_enabled;
  if (!is_enabled) m_is_paused = true;
}

void LinkDetector::OnDrawingEnd(const RenderJob& job, bool cancelled) {
  if (cancelled) return;
  const std::lock_guard lock(m_mutex);
  mp_doc = job.doc;
  // Also while disabled, so that these pages are waiting when it is enabled. The last page of the
  // job comes up first.
  for (const JobPage& page : job.pages) PutOnTop(page.number);
  if (!m_is_enabled) return;
  if (!m_thread.joinable()) m_thread = std::thread(&LinkDetector::Serve, this);
  m_is_paused = false;
  m_changed.notify_all();
}

void LinkDetector::Pause() {
  const std::lock_guard lock(m_mutex);
  m_is_paused = true;
  m_interrupt = true;
}

void LinkDetector::Stop() {
  Pause();
  std::unique_lock lock(m_mutex);
  m_changed.wait(lock, [&] { return !m_is_busy; });
}

void LinkDetector::Forget() {
  Stop();
  const std::lock_guard lock(m_mutex);
  mp_doc = nullptr;
  m_waiting_pages.clear();
  m_links.clear();
}

LinkDetector::LinkInfo LinkDetector::GetLinkAt(const Page& page, int x, int y) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_links.find(page.GetSDFObj());
  if (found == m_links.end() || !found->second.stamp.IsOf(page)) return {};
  return Linkifier::FindLinkAt(found->second.links, x, y);
}

void LinkDetector::Serve() {
  std::unique_lock lock(m_mutex);
  for (;;) {
    m_changed.wait(lock, [&] { return m_is_ending || (!m_is_paused && !m_waiting_pages.empty()); });
    if (m_is_ending) return;
    const PDFDoc& doc = *mp_doc;
    const int page_number = m_waiting_pages.back();
    m_waiting_pages.pop_back();
    m_is_busy = true;
    // Under the same lock as the taking of the page, so a Pause from here on interrupts this page.
    m_interrupt = false;

    lock.unlock();
    const bool is_done = SearchPage(doc, page_number);
    lock.lock();

    // Before m_is_busy is cleared, so that Forget, which waits for that, also drops this page from
    // the queue.
    if (!is_done) PutOnTop(page_number);
    m_is_busy = false;
    m_changed.notify_all();
  }
}

void LinkDetector::PutOnTop(int page_number) {
  // Each page waits once: putting 1 on top of 1, 2, 3 gives 2, 3, 1.
  std::erase(m_waiting_pages, page_number);
  m_waiting_pages.push_back(page_number);
}

bool LinkDetector::SearchPage(const PDFDoc& doc, int page_number) {
  try {
    const DocLock doc_lock(&doc.GetSDFDoc(), false, &m_interrupt);
    // Without the lock the page can't be read, so it counts as interrupted and is queued again.
    if (!doc_lock.IsHeld()) return false;
    const Page page = doc.GetPage(page_number);
    // An empty page isn't noted: it may stand in for one that is still being downloaded.
    if (!page.IsValid() || KeepLinks(page) || !page.GetContents()) return true;
    std::optional<std::vector<LinkInfo>> links = FindLinks(doc, page_number, m_interrupt);
    if (!links) return false;
    PageLinks found{PageStamp(page), std::move(*links)};
    const std::lock_guard lock(m_mutex);
    // Emplace wouldn't replace an entry, but KeepLinks has already erased an outdated one.
    m_links.emplace(page.GetSDFObj(), std::move(found));
  } catch (const std::exception&) {
    // The page goes without links.
  }
  return true;
}

bool LinkDetector::KeepLinks(const Page& page) {
  // Nobody else changes the map while a page is under way, and the check may take long.
  const auto found = m_links.find(page.GetSDFObj());
  if (found == m_links.end()) return false;
  if (found->second.stamp.Matches(page)) return true;
  // Needed for the erasure alone, as GetLinkAt may be reading on another thread.
  const std::lock_guard lock(m_mutex);
  m_links.erase(found);
  return false;
}

}  // namespace flx::PDF
