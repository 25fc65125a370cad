/*
 * Runs text searches one after another on a thread of its own. Find queues a job with a snapshot
 * of the settings, and Serve takes it, searches under the document's lock and reports after that
 * lock is released. A match leaves mp_search standing so that the next job can go on from it;
 * without one it is dropped and the next job begins anew. Cancelling doesn't remove jobs but
 * clears their document or sets m_cancel, so they still pass through Serve and get their report.
 */
#include "PDF/View/Interaction/ViewSearch.h"

#include <algorithm>
#include <utility>

#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/TextSearch.h"
#include "PDF/View/Drawing/IgnoringFailure.h"

namespace flx::PDF {

namespace {

PageSelection DescribeMatch(const PDFDoc& doc, const UString& text, const Highlights& highlights) {
  std::vector<HighlightQuad> runs;
  highlights.GetQuadRecords(doc, runs);
  if (runs.empty()) return {.page = 0};
  // The runs alone would lack the space at the end of a line.
  PageSelection match{.page = runs.back().page, .text = text.Units()};
  for (const HighlightQuad& run : runs) match.quads.push_back(run.quad);
  return match;
}

}  // namespace

ViewSearch::ViewSearch() = default;

ViewSearch::~ViewSearch() {
  Stop();
  {
    const std::lock_guard lock(m_mutex);
    m_is_ending = true;
  }
  m_changed.notify_all();
  if (m_thread.joinable()) m_thread.join();
}

void ViewSearch::SetDoc(const PDFDoc& doc) {
  const std::lock_guard lock(m_mutex);
  mp_doc = &doc;
}

void ViewSearch::SetRightToLeft(bool right_to_left) {
  const std::lock_guard lock(m_mutex);
  m_right_to_left = right_to_left;
}

void ViewSearch::Find(Request request) {
  const std::lock_guard lock(m_mutex);
  if (!m_thread.joinable()) m_thread = std::thread(&ViewSearch::Serve, this);
  // The first brings the quads of a match, the second makes Run return after each page, which
  // moves the progress on.
  request.mode |= TextSearch::CollectHighlights | TextSearch::PageStop;
  // With 3 known, a request from page 3 goes on after the last match, and one from page 7 starts
  // there.
  const bool has_turned_page = std::exchange(m_known_page, request.current_page) != request.current_page;
  m_jobs.push_back(
      {std::move(request), mp_doc, m_right_to_left, has_turned_page, std::exchange(m_restarts, false)});
  m_finished_pages = 0;
  m_page_count = 1;
  m_changed.notify_all();
}

double ViewSearch::GetProgress() const {
  const int page_count = m_page_count;
  // 0 pages means that nothing was requested yet. The cap is for a search around the end, which
  // may come to its first page twice.
  return page_count > 0 ? std::min(static_cast<double>(m_finished_pages) / page_count, 1.0) : 1;
}

void ViewSearch::OnMatchShown(int current_page) {
  const std::lock_guard lock(m_mutex);
  m_known_page = current_page;
}

void ViewSearch::Cancel() {
  const std::lock_guard lock(m_mutex);
  for (Job& job : m_jobs) job.doc = nullptr;
  if (m_state == State::e_locking || m_state == State::e_searching) m_cancel = true;
}

void ViewSearch::Stop() {
  std::unique_lock lock(m_mutex);
  Stop(lock);
}

void ViewSearch::Stop(std::unique_lock<std::mutex>& lock) {
  // Anew after each report, which may have made another request.
  m_changed.wait(lock, [&] {
    m_cancel = true;
    for (Job& job : m_jobs) job.doc = nullptr;
    // On the search thread itself, waiting would never end, as the report that called this has to
    // return first.
    return (m_state == State::e_idle && m_jobs.empty()) || std::this_thread::get_id() == m_thread.get_id();
  });
}

void ViewSearch::Restart() {
  // With no job waiting, the wish is kept for the next Find. The job being served isn't affected.
  const std::lock_guard lock(m_mutex);
  (m_jobs.empty() ? m_restarts : m_jobs.front().restarts) = true;
}

void ViewSearch::Forget() {
  std::unique_lock lock(m_mutex);
  // First, so that requests made while waiting get no document.
  mp_doc = nullptr;
  Stop(lock);
  mp_search.reset();
  m_match_page.reset();
  m_last_end_page = -1;
}

void ViewSearch::Serve() {
  while (const std::optional<Job> job = TakeJob()) {
    std::optional<PageSelection> match = Search(*job);
    // Makes the progress 1 before the report, also when the search ended early.
    m_finished_pages = m_page_count.load();
    SetState(State::e_reporting);
    const bool found = match.has_value();
    IgnoringFailure([&] { job->report(found, std::move(match).value_or(PageSelection{.page = 0})); });
  }
}

std::optional<ViewSearch::Job> ViewSearch::TakeJob() {
  std::unique_lock lock(m_mutex);
  m_state = State::e_idle;
  m_changed.notify_all();
  m_changed.wait(lock, [&] { return m_is_ending || !m_jobs.empty(); });
  if (m_jobs.empty()) return std::nullopt;
  Job job = std::move(m_jobs.front());
  m_jobs.pop_front();
  m_state = State::e_locking;
  // Together with the taking of the job: a Cancel before this clears the job's document, a later
  // one sets the flag.
  m_cancel = false;
  return job;
}

void ViewSearch::SetState(State state) {
  const std::lock_guard lock(m_mutex);
  m_state = state;
}

std::optional<PageSelection> ViewSearch::Search(const Job& job) {
  std::optional<PageSelection> match;
  if (job.doc) {
    const DocLock lock(&job.doc->GetSDFDoc(), false, &m_cancel);
    if (lock.IsHeld()) {
      SetState(State::e_searching);
      m_finished_pages = 0;
      m_page_count = std::max(static_cast<int>(job.doc->GetPageCount()), 1);
      match = FindNext(job);
    }
    if (!match && !m_cancel) m_last_end_page = job.current_page;
  }
  // After a cancel it may hold only part of its page's text.
  if (!match) mp_search.reset();
  return match;
}

std::optional<PageSelection> ViewSearch::FindNext(const Job& job) {
  try {
    if (!(CanContinue(job) ? Continue(job) : Begin(job))) return std::nullopt;
    int page_number = 0;
    UString text, context;
    Highlights highlights;
    TextSearch::ResultCode result;
    while ((result = mp_search->Run(page_number, text, context, highlights)) == TextSearch::Page)
      ++m_finished_pages;
    if (result == TextSearch::Found) {
      m_match_page.emplace(job.doc->GetPage(page_number));
      return DescribeMatch(*job.doc, text, highlights);
    }
  } catch (const std::exception&) {
    // Such as an expression that takes too long. A report has no room for the reason.
  }
  return std::nullopt;
}

bool ViewSearch::CanContinue(const Job& job) const {
  // m_match_page is set whenever mp_search is, since Search drops a search without a match.
  return mp_search && !job.restarts && m_match_page->Matches(job.doc->GetPage(mp_search->GetCurrentPage()));
}

bool ViewSearch::Begin(const Job& job) {
  mp_search = std::make_unique<TextSearch>();
  mp_search->SetWrap(true);
  mp_search->SetCancelFlag(&m_cancel);
  mp_search->SetRightToLeft(job.right_to_left);
  if (!mp_search->Begin(*job.doc, job.pattern, job.mode)) return false;
  // After a fruitless search with the view still on the same page, the new one starts where
  // TextSearch does by itself instead of at that page.
  if (job.current_page != m_last_end_page) mp_search->SetCurrentPage(job.current_page);
  return true;
}

bool ViewSearch::Continue(const Job& job) {
  mp_search->SetRightToLeft(job.right_to_left);
  mp_search->SetMode(job.mode);
  // Also where it stays: it has to come round to this page before it gives up.
  mp_search->SetCurrentPage(job.has_turned_page ? job.current_page : mp_search->GetCurrentPage());
  return mp_search->SetPattern(job.pattern);
}

}  // namespace flx::PDF
