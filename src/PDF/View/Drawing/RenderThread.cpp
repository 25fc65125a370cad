/*
 * Runs a view's jobs on one thread, which sleeps until Start hands it the next. A pass locks the
 * document, paints the backdrops, draws the pages that meet the job's clips, and reports its end
 * after unlocking. The mutex guards the handover and the busy flag but is released during a pass,
 * so that hooks can call back into this class. Cancelling is cooperative: a flag is raised, and
 * the caller waits until the thread says that it is idle.
 */
#include "PDF/View/Drawing/RenderThread.h"

#include <algorithm>
#include <exception>
#include <new>

#include "Common/Exception.h"
#include "PDF/Base/DocLock.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/Drawing/CanvasPainter.h"
#include "PDF/View/Drawing/IgnoringFailure.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

namespace {

bool MeetsAny(const IntBox& box, const std::vector<IntBox>& clips) {
  return std::any_of(clips.begin(), clips.end(),
                     [&](const IntBox& clip) { return !Intersection(box, clip).IsEmpty(); });
}

// Unlike damage, it may be over by the next try.
bool IsLackOfMemory(const std::exception_ptr& failure) {
  // The type of a stored exception can only be told by throwing it again. Null stands for no
  // failure.
  try {
    if (failure) std::rethrow_exception(failure);
    return false;
  } catch (const Common::BadAllocException&) {
    return true;
  } catch (const std::bad_alloc&) {
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

RenderThread::RenderThread(PassObserver* observer) : mp_observer(observer) {}

RenderThread::~RenderThread() {
  // Silenced before the wait in Cancel, so that no hook begins while the owner is being destroyed.
  Silence();
  Cancel();
  {
    const std::lock_guard lock(m_mutex);
    m_must_end = true;
  }
  m_changed.notify_all();
  if (m_thread.joinable()) m_thread.join();
}

// --- For the view

void RenderThread::Start(RenderJob job) {
  // From a hook this doesn't wait: the new job is stored while the old pass winds down, and Run
  // takes it next.
  Cancel();
  {
    const std::lock_guard lock(m_mutex);
    if (!m_thread.joinable()) m_thread = std::thread(&RenderThread::Run, this);
    m_next_job = std::move(job);
    m_is_busy = true;
    m_wants_partial = false;
  }
  m_changed.notify_all();
}

void RenderThread::Cancel() {
  std::unique_lock lock(m_mutex);
  while (m_is_busy) {
    // Set again in each round, because Run clears it after a pass and a hook may have started
    // another job meanwhile.
    m_cancel = true;
    // The render thread would wait for itself for ever.
    if (std::this_thread::get_id() == m_thread.get_id()) return;
    if (const auto cache = mp_cache.lock()) cache->WakeDispView(mp_drawn_page);
    m_changed.wait(lock);
  }
}

bool RenderThread::IsBusy() const {
  const std::lock_guard lock(m_mutex);
  return m_is_busy;
}

void RenderThread::Wait() const {
  std::unique_lock lock(m_mutex);
  m_changed.wait(lock, [this] { return !m_is_busy; });
}

void RenderThread::ForgetDoc() {
  mp_reader.reset();
  // Without a view, the app needn't lock the document to change it.
  if (const auto cache = std::exchange(mp_cache, {}).lock()) cache->StopWorkers();
  m_rasterizer.GetRasterizer().ReleaseResources();
}

// --- On the thread

void RenderThread::Run() {
  std::unique_lock lock(m_mutex);
  while (true) {
    m_changed.wait(lock, [this] { return m_next_job || m_must_end; });
    // A job that is waiting is still run before the thread ends.
    if (!m_next_job) return;
    std::optional<RenderJob> job = std::exchange(m_next_job, std::nullopt);
    lock.unlock();
    RunPass(*job);
    // Destroys the hooks and what they captured without the mutex, and before anyone who waits is
    // told that the thread is idle.
    job.reset();
    lock.lock();
    // Cleared only between passes, so that a job started by a hook of a cancelled one isn't
    // cancelled with it.
    m_cancel = false;
    m_is_busy = m_next_job.has_value();
    m_changed.notify_all();
  }
}

template <class Hook, class... Arguments>
void RenderThread::Call(const Hook& hook, Arguments... arguments) const {
  if (hook && !m_is_silent) IgnoringFailure([&] { hook(arguments...); });
}

void RenderThread::RunPass(RenderJob& job) {
  Call(job.on_start);
  // Stays false when drawing throws, so on_end reports a failed pass as cancelled.
  bool is_complete = false;
  try {
    is_complete = DrawPages(job);
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    IgnoringFailure([&] { m_rasterizer.GetRasterizer().ReportFailure(failure); });
  }
  Call(job.on_end, !is_complete);
}

// False when it was cancelled, or memory ran out.
bool RenderThread::DrawPages(RenderJob& job) {
  const DocLock lock(&job.doc->GetSDFDoc(), false, &m_cancel);
  if (!lock.IsHeld()) return false;
  if (job.paints_backdrops) PaintPageBackdrops(job);
  if (!job.pages.empty()) Call(job.on_begin);
  if (mp_observer) mp_observer->OnDrawingBegin();

  RasterizerBase& rasterizer = m_rasterizer.GetRasterizer();
  rasterizer.SetOCGContext(job.layers ? &*job.layers : nullptr);
  rasterizer.SetDrawsParts(true);
  rasterizer.SetCheckerboardOrigin(-job.area.x1, -job.area.y1);
  PrepareReader(job);
  const std::vector<IntBox> clips = job.GetClips();
  // Combined with &= below, which doesn't short-circuit: a page that fails doesn't keep the later
  // ones from being drawn.
  bool are_drawn = true;
  for (const JobPage& page : job.pages) {
    if (!m_cancel && MeetsAny(page.paper, clips)) are_drawn &= TryDrawPage(job, page);
  }

  // Read once, so that the observer and the result agree even if the flag is raised in between.
  const bool cancelled = m_cancel;
  if (mp_observer) IgnoringFailure([&] { mp_observer->OnDrawingEnd(job, cancelled); });
  return !cancelled && are_drawn;
}

void RenderThread::PrepareReader(const RenderJob& job) {
  if (!mp_reader) mp_reader = CreateViewElementReader(*job.doc);
  SDF::DocImpl& doc = job.doc->GetSDFDoc().GetImpl();
  if (!doc.GetCacheSet().IsDispCacheUsable()) return;
  DispCache& cache = doc.CreateTempCache();
  // The middle page counts as current: of four pages the third, at index 2.
  if (!job.pages.empty()) cache.SetCurrentPage(job.pages[job.pages.size() / 2].number);
  // Cancel reads the pointer from other threads.
  const std::lock_guard lock(m_mutex);
  mp_cache = cache.weak_from_this();
}

// False when another try may give a better picture. The error callback hears of every failure.
bool RenderThread::TryDrawPage(const RenderJob& job, const JobPage& page) {
  const RasterizerBase& rasterizer = m_rasterizer.GetRasterizer();
  // A failure may be thrown or only be recorded by the rasterizer, so both are looked at. Other
  // failures than lack of memory count as drawn.
  try {
    DrawPage(job, page);
    return !IsLackOfMemory(rasterizer.GetFailure());
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    IgnoringFailure([&] { rasterizer.ReportFailure(failure); });
    return !IsLackOfMemory(failure);
  }
}

void RenderThread::DrawPage(const RenderJob& job, const JobPage& page) {
  const PageIterator itr = job.doc->GetPageIterator(page.number);
  if (itr == job.doc->PageEnd()) return;
  // Set before drawing starts, for Cancel to name the page when it wakes the cache.
  mp_drawn_page = itr->GetSDFObj();
  // Passed by address, so it has to outlive the call to Rasterize.
  const std::function<void()> poll = [&] { DeliverPartial(job); };
  m_rasterizer.GetRasterizer().Rasterize(
      *mp_reader, *itr,
      {.buffer = job.target.row0,
       .width = job.target.width,
       .height = job.target.height,
       .stride = static_cast<int>(job.target.stride),
       .device_matrix = page.to_pixels,
       .strips = job.strips,
       .pixel_clip = Intersection(page.paper, job.clip.value_or(page.paper)),
       .cancel = &m_cancel,
       .between_elements = &poll,
       .skips_annotations = job.is_bare_page});
}

void RenderThread::DeliverPartial(const RenderJob& job) {
  if (!m_wants_partial.load(std::memory_order_relaxed)) return;
  // Cleared before the callback, so that a request made during it is answered by another call.
  m_wants_partial = false;
  m_rasterizer.GetRasterizer().UpdateBuffer(true);
  Call(job.on_partial);
}

}  // namespace flx::PDF
