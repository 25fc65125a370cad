/*
 * Passes recorded bytes from one worker to any number of readers, each with its own cursor. The
 * worker calls Begin, then SetAvailable for each finished piece, then SetError if it failed, and
 * Close last. Readers call Next, which returns unread bytes, sleeps while there are none, and
 * reports how the view ended once it is closed.
 */
#include "PDF/DispCache/DispView.h"

#include <algorithm>
#include <chrono>

#include "PDF/DispCache/CacheException.h"

namespace flx::PDF {
namespace {

// Not everybody who sets a reader's flag knows of the cache and wakes it.
constexpr std::chrono::milliseconds s_cancel_poll(50);
constexpr std::uint64_t s_max_unannounced_size = 2 << 20;

}  // namespace

DispView::Window DispView::Next(Cursor& cursor, const std::atomic<bool>* cancel) const {
  // A closed view is read without the lock, which relies on no segment being added after Close.
  if (!IsClosed()) {
    std::unique_lock lock(m_monitor.mutex);
    while (!IsClosed()) {
      if (const Segment* const unread = FindUnread(cursor)) {
        // Copied, because once the lock is gone SetAvailable may extend this segment or move the
        // whole vector.
        const Segment segment = *unread;
        lock.unlock();
        return Read(segment, cursor);
      }
      // An empty window is also what a complete view returns at its end, so a cancelled reader
      // sees the content end there.
      if (cancel && *cancel) return {};
      m_monitor.changed.wait_for(lock, s_cancel_poll);
    }
  }
  const Segment* const unread = FindUnread(cursor);
  return unread ? Read(*unread, cursor) : ReportEnd();
}

const DispView::Segment* DispView::FindUnread(Cursor& cursor) const {
  for (; cursor.m_segment < m_segments.size(); ++cursor.m_segment, cursor.m_offset = 0) {
    const Segment& segment = m_segments[cursor.m_segment];
    // The cursor stays on the last segment. If it has read 200 bytes of 100 to 300 and the segment
    // grows to 500, the next read covers 300 to 500.
    if (segment.range.begin + cursor.m_offset < segment.range.end) return &segment;
    // The last one may still grow.
    if (&segment == &m_segments.back()) break;
  }
  return nullptr;
}

DispView::Window DispView::Read(const Segment& segment, Cursor& cursor) {
  const auto& [chunk, begin, end] = segment.range;
  const auto bytes = ContentCacheFile::GetReadBuffer({chunk, begin + cursor.m_offset, end}, cursor.m_buffer);
  cursor.m_offset = end - begin;
  return {bytes, segment.end};
}

DispView::Window DispView::ReportEnd() const {
  if (m_state == State::complete) return {};
  // Throws a copy, since several readers may meet the same stored error.
  if (mp_exception) throw Common::Exception(*mp_exception);
  throw CacheException("m_caching_failed", __LINE__, __FILE__, "flx::PDF::DispView::Next",
                       "Caching Failed for this DispView, revert to ElementReader");
}

bool DispView::Begin() {
  // The exchange succeeds for one caller only, so a view is never recorded twice.
  State waiting = State::waiting;
  return m_state.compare_exchange_strong(waiting, State::recording);
}

void DispView::SetAvailable(ContentCacheFile::Range range, ContentPosition end) {
  m_size += range.end - range.begin;
  {
    const std::lock_guard lock(m_monitor.mutex);
    Segment* const last = m_segments.empty() ? nullptr : &m_segments.back();
    // Adjoining ranges of a chunk merge while they fit one window, which saves readers a call for
    // each small piece.
    if (last && last->range.chunk == range.chunk && last->range.end == range.begin &&
        range.end - last->range.begin <= ContentCacheFile::s_window_size) {
      last->range.end = range.end;
      last->end = end;
    } else {
      m_segments.push_back({std::move(range), end});
    }
  }
  // A reader that has caught up would sleep again after each window, and waking it holds the worker up.
  if (m_size - m_announced_size < std::min(m_announced_size / 4, s_max_unannounced_size)) return;
  // The first bytes are announced at once. After 1000 announced bytes the next call waits for 250
  // more, and from 8 MiB on the step stays at 2 MiB. Readers that are not woken find smaller
  // pieces at their next poll.
  m_announced_size = m_size;
  m_monitor.changed.notify_all();
}

void DispView::SetError(const std::exception& error) noexcept {
  try {
    const auto* const own = dynamic_cast<const Common::Exception*>(&error);
    // Stored without the lock, so it has to be in place before Close lets readers look at it. If
    // the copy fails, ReportEnd throws the general caching error.
    mp_exception =
        std::make_unique<Common::Exception>(own ? *own
                                                : Common::Exception("std::exception", __LINE__, __FILE__,
                                                                    "flx::PDF::Disp::DoParse", error.what()));
  } catch (const std::bad_alloc&) {
    // That it stopped is all that readers need to know.
  }
}

void DispView::Close(State state) {
  // The first state to close the view stands, and later calls change nothing.
  if (IsClosed()) return;
  {
    // Under the lock, the change can't fall between a reader's check and its wait, where the
    // notification would be missed.
    const std::lock_guard lock(m_monitor.mutex);
    m_state = state;
  }
  m_monitor.changed.notify_all();
}

}  // namespace flx::PDF
