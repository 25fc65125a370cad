#pragma once
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Content/Syntax/ContentPosition.h"
#include "PDF/DispCache/CacheFile.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// The display list of one page, form, pattern or glyph in a build. Any number of threads read it while the
// worker still writes.
class DispView {
public:
  // Whole records.
  struct Window {
    std::span<const std::uint8_t> bytes;
    // Where the content goes on after them.
    ContentPosition end;
  };

  // How far one reader has come. It keeps the bytes of the last window in memory.
  class Cursor {
  public:
    // To the start of any view. That costs nothing where its bytes lie next to the last ones.
    void Rewind() { m_segment = m_offset = 0; }

  private:
    friend class DispView;
    std::size_t m_segment = 0;
    std::uint64_t m_offset = 0;
    ContentCacheFile::ReadBuffer m_buffer;
  };

  // One for all views of a build.
  struct Monitor {
    std::mutex mutex;
    std::condition_variable changed;
  };

  DispView(SDF::Obj* obj, Monitor& monitor) : m_obj(obj), m_monitor(monitor) {}

  SDF::Obj* GetObj() const { return m_obj; }
  // Next never waits then.
  bool IsClosed() const { return m_state.load(std::memory_order_acquire) >= State::complete; }
  // The next bytes, as soon as there are any. None at the end of a complete view, and where it would have to
  // wait although the flag, which may be null, is set.
  //
  // A view that stopped early throws after its last bytes: the error of the content, or a CacheException. So
  // it does for bytes that can't be had. The reader goes on in the content, from the end of its last window.
  Window Next(Cursor& cursor, const std::atomic<bool>* cancel) const;

private:
  friend class Disp;
  enum class State : std::uint8_t { waiting, recording, complete, stopped };
  struct Segment {
    ContentCacheFile::Range range;
    ContentPosition end;
  };

  // For the worker.
  bool Begin();
  void SetAvailable(ContentCacheFile::Range range, ContentPosition end);
  void SetComplete() { Close(State::complete); }
  // What readers get once the view is stopped.
  void SetError(const std::exception& error) noexcept;
  void Stop() { Close(State::stopped); }
  void Close(State state);

  // Null when the cursor has had all that there is.
  const Segment* FindUnread(Cursor& cursor) const;
  static Window Read(const Segment& segment, Cursor& cursor);
  Window ReportEnd() const;

  SDF::Obj* const m_obj;
  // The worker's own: the bytes so far, and when readers were last woken.
  std::uint64_t m_size = 0, m_announced_size = 0;
  // Guards the rest until the view is closed; nothing changes then.
  Monitor& m_monitor;
  std::atomic<State> m_state = State::waiting;
  std::vector<Segment> m_segments;
  std::unique_ptr<Common::Exception> mp_exception;
};

}  // namespace flx::PDF
