#pragma once
#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "PDF/Render/PDFRasterizer.h"
#include "PDF/View/Drawing/RenderJob.h"

namespace flx::PDF {
class DispCache;

// Takes part in every pass of a view, on the render thread and with no mutex held.
class PassObserver {
public:
  // Before and after the pages, while the document is locked for reading. Both are left out when the pass is
  // cancelled before it has the lock.
  virtual void OnDrawingBegin() = 0;
  virtual void OnDrawingEnd(const RenderJob& job, bool cancelled) = 0;

protected:
  ~PassObserver() = default;
};

// Draws a view's jobs, one at a time. The thread starts with the first.
class RenderThread {
public:
  // The observer may be null. It must live until the last pass has ended.
  explicit RenderThread(PassObserver* observer = nullptr);
  // Cancels, and calls no more hooks.
  ~RenderThread();

  // Cancels the job before it. Takes no lock of the document's.
  void Start(RenderJob job);
  // Returns when the thread is idle; on the thread itself it only asks the job to stop. From any thread.
  void Cancel();
  // From Start until the job's on_end has returned.
  bool IsBusy() const;
  // Returns when the thread is idle, without cancelling. Not for hooks.
  void Wait() const;
  // Makes the running job call on_partial soon.
  void RequestPartial() { m_wants_partial = true; }
  // No hook of a job begins after this.
  void Silence() { m_is_silent = true; }

  // --- While the thread is idle. Reading the rasterizer's options is always safe.

  PDFRasterizer& GetRasterizer() { return m_rasterizer; }
  const PDFRasterizer& GetRasterizer() const { return m_rasterizer; }
  // Drops all that was kept of the document of the last jobs.
  void ForgetDoc();

private:
  void Run();
  void RunPass(RenderJob& job);
  bool DrawPages(RenderJob& job);
  void PrepareReader(const RenderJob& job);
  bool TryDrawPage(const RenderJob& job, const JobPage& page);
  void DrawPage(const RenderJob& job, const JobPage& page);
  void DeliverPartial(const RenderJob& job);
  template <class Hook, class... Arguments>
  void Call(const Hook& hook, Arguments... arguments) const;

  PDFRasterizer m_rasterizer;
  std::unique_ptr<IPDFElementReader> mp_reader;
  PassObserver* const mp_observer;

  std::atomic<const SDF::Obj*> mp_drawn_page = nullptr;
  std::atomic<bool> m_cancel = false;
  std::atomic<bool> m_wants_partial = false;
  std::atomic<bool> m_is_silent = false;

  // The render mutex. It guards what follows.
  mutable std::mutex m_mutex;
  mutable std::condition_variable m_changed;
  std::optional<RenderJob> m_next_job;
  std::weak_ptr<DispCache> mp_cache;
  bool m_is_busy = false;
  bool m_must_end = false;
  std::thread m_thread;
};

}  // namespace flx::PDF
