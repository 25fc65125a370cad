/*
 * Answers thumbnail requests on two worker threads, each started at its first request. The lookup
 * worker tries the disk cache and passes what it can't find to the render worker, which looks
 * again, then reads an embedded thumbnail or draws the page. One mutex guards the document, the
 * options and the queues, and one condition variable tells both of new work and of finished
 * cancelling. A queued request gets one answer, without pixels if there is no picture, unless
 * answers have been silenced.
 */
#include "PDF/View/Thumbnails/ThumbViewMgr.h"

#include <utility>

#include "BitmapCache/RecentlyUsedCache.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "PDF/Base/DocLock.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF/ThumbCache/ThumbDiskCache.h"
#include "PDF/View/Drawing/IgnoringFailure.h"
#include "SDF/Security/Protection.h"

namespace flx::PDF {

using Common::CachedBitmap;

namespace {

// At four bytes a pixel this allows 16,777,216 pixels, so 4096 by 4096 just passes.
constexpr std::uint64_t s_max_embedded_bytes = 64 << 20;

// The bitmap only borrows the pixels, so the caller must keep them alive or set an owner. A width
// of 100 and a height of 50 give a stride of 400 and 20,000 bytes.
CachedBitmap DescribePixels(const std::uint8_t* pixels, int width, int height) {
  CachedBitmap bitmap;
  bitmap.pixels = pixels;
  bitmap.width = width;
  bitmap.height = height;
  bitmap.bytes_per_pixel = 4;
  bitmap.stride = 4 * bitmap.width;
  bitmap.byte_size = std::uint64_t{bitmap.stride} * bitmap.height;
  return bitmap;
}

// A damaged one counts as absent.
CachedBitmap ReadEmbeddedThumb(const Page& page) {
  try {
    SDF::Obj* const image = IMPL_FLX_PageGetThumb(page.GetSDFObj());
    if (!image) return {};
    ImageSource source(image);
    const int width = source.width, height = source.height;
    // The size comes from the document, so it is checked before it decides an allocation, and
    // multiplied in 64 bits so that the product can't overflow.
    if (width < 1 || height < 1 || std::int64_t{width} * height > std::int64_t{s_max_embedded_bytes / 4})
      return {};
    CachedBitmap thumb = DescribePixels(nullptr, width, height);
    const auto pixels = std::make_shared<std::uint8_t[]>(thumb.byte_size);
    Image2RGBA converter(std::move(source), false, true);
    Filters::FilterReader(converter).Read({pixels.get(), thumb.byte_size});
    thumb.pixels = pixels.get();
    // The bitmap shares the buffer from here on, which keeps it alive after this function returns.
    thumb.owner = pixels;
    return thumb;
  } catch (const Common::Exception&) {
    return {};
  }
}

// It stands in for a page that is still being downloaded.
bool IsPlaceholder(const Page& page) {
  const SDF::Obj* const dict = page.GetSDFObj();
  return dict->FindObj(SDF::e_FolivexDummy) && !dict->FindObj(SDF::e_Contents);
}

// Gates the disk cache, the embedded thumbnails and the recently used list. The cache is asked by
// page alone, so a picture in changed colors would later pass for the plain one.
bool HasTrueColors(const ThumbViewMgr::Options& options) {
  return options.colors == RasterizerBase::e_postprocess_none;
}

void OfferToRecentlyUsed(const PDFDoc& doc, const CachedBitmap& first_page) {
  const SDF::DocImpl& impl = doc.GetSDFDoc().GetImpl();
  // Pictures of protected documents stay out of the list, and a document without a file name has
  // nothing to be listed under.
  if (!SDF::IsProtected(impl) && !impl.GetFileName().IsEmpty())
    Common::RecentlyUsedCache::AddBitmap(impl.GetFileName(), first_page);
}

}  // namespace

ThumbViewMgr::ThumbViewMgr() : mp_disk_cache(std::make_unique<Common::ThumbDiskCache>()) {}

ThumbViewMgr::~ThumbViewMgr() {
  // Comes first, so that the requests cancelled by CloseDoc don't call into the app during
  // destruction.
  Silence();
  CloseDoc();
  {
    const std::lock_guard lock(m_mutex);
    // Set under the mutex, or a worker that has just tested the condition and is about to sleep
    // could miss the notification.
    m_must_end = true;
  }
  m_changed.notify_all();
  for (Worker* const worker : {&m_lookup, &m_render})
    if (worker->thread.joinable()) worker->thread.join();
}

void ThumbViewMgr::SetDoc(const PDFDoc& doc) {
  CloseDoc();
  const std::lock_guard lock(m_mutex);
  mp_doc = &doc;
}

void ThumbViewMgr::CloseDoc() {
  {
    // First, so that the answers can't leave new requests behind.
    const std::lock_guard lock(m_mutex);
    if (!std::exchange(mp_doc, nullptr)) return;
  }
  CancelAllRequests();
  mp_renderer.reset();
  mp_disk_cache->ReleaseDocuments();
}

void ThumbViewMgr::Configure(const Options& options) {
  // Tasks take a copy of the options, so a change applies to those taken after it and not to one
  // under way.
  const std::lock_guard lock(m_mutex);
  m_options = options;
}

// --- Requests

void ThumbViewMgr::RequestThumb(int page, ThumbAsyncProc proc, void* data) {
  const std::lock_guard lock(m_mutex);
  if (mp_doc) Enqueue(m_lookup, {page, proc, data});
}

void ThumbViewMgr::Enqueue(Worker& worker, const Request& request) {
  // The caller holds the mutex, so the new thread can't look at the queue before the request is in
  // it.
  if (!worker.thread.joinable()) worker.thread = std::thread(&ThumbViewMgr::Run, this, std::ref(worker));
  worker.queue.push_back(request);
  // Both workers and CancelAllRequests wait on this one variable, so waking a single thread could
  // wake the wrong one.
  m_changed.notify_all();
}

void ThumbViewMgr::CancelAllRequests() {
  std::deque<Request> waiting;
  bool is_in_answer = false;
  std::unique_lock lock(m_mutex);
  for (Worker* const worker : {&m_render, &m_lookup}) {
    waiting.insert(waiting.end(), worker->queue.begin(), worker->queue.end());
    worker->queue.clear();
    // Only a busy worker clears the flag again, when it comes back for its next task. Set on an
    // idle one, it would make the wait below last forever.
    worker->cancel = worker->is_busy;
    is_in_answer |= worker->thread.get_id() == std::this_thread::get_id();
  }
  // Two answers that both cancel would wait for each other.
  m_changed.wait(lock, [&] { return is_in_answer || (!m_lookup.cancel && !m_render.cancel); });
  lock.unlock();
  // Answered without the mutex, because a callback may request or cancel again, and both take it.
  for (const Request& request : waiting) Answer(request);
}

void ThumbViewMgr::Answer(const Request& request, const CachedBitmap& thumb) const {
  if (m_is_silent) return;
  IgnoringFailure([&] {
    // The app gets the bitmap's own pixels, not a copy, so it must copy what it wants to keep.
    request.proc(request.page, thumb.pixels != nullptr, thumb.pixels, thumb.width, thumb.height,
                 request.data);
  });
}

// --- On the workers

void ThumbViewMgr::Run(Worker& worker) {
  while (const std::optional<Task> task = TakeTask(worker)) Serve(worker, *task);
}

std::optional<ThumbViewMgr::Task> ThumbViewMgr::TakeTask(Worker& worker) {
  std::unique_lock lock(m_mutex);
  worker.is_busy = false;
  // Coming back here is what ends the previous task, its answer included, and this wakes a
  // CancelAllRequests that waits for it.
  if (worker.cancel.exchange(false)) m_changed.notify_all();
  m_changed.wait(lock, [&] { return m_must_end || (mp_doc && !worker.queue.empty()); });
  if (m_must_end) return std::nullopt;
  const Task task{worker.queue.front(), *mp_doc, m_options};
  worker.queue.pop_front();
  // Set under the same lock as the removal from the queue, so a cancel finds the request either
  // waiting or with a busy worker, and never misses it.
  worker.is_busy = true;
  return task;
}

void ThumbViewMgr::Serve(Worker& worker, const Task& task) {
  // A cancel also ends the wait for the lock; the request is then answered without a picture. The
  // lock is kept until the answer has been given.
  const DocLock lock(&task.doc.GetSDFDoc(), false, &worker.cancel);
  CachedBitmap thumb;
  bool is_passed_on = false;
  IgnoringFailure([&] {
    if (!lock.IsHeld() || task.page < 1) return;
    const Page page = task.doc.GetPage(task.page);
    // The render worker looks again: it may have drawn this page since.
    thumb = FindStored(page, task.options);
    if (!thumb.pixels && &worker == &m_lookup) is_passed_on = PassOnForDrawing(task);
    if (!thumb.pixels && &worker == &m_render) thumb = Make(page, task.options);
    // A cancelled drawing may be incomplete, so it is not shown.
    if (worker.cancel) thumb = {};
    if (thumb.pixels && task.page == 1 && HasTrueColors(task.options)) OfferToRecentlyUsed(task.doc, thumb);
  });
  if (!is_passed_on) Answer(task, thumb);
}

bool ThumbViewMgr::PassOnForDrawing(const Request& request) {
  const std::lock_guard lock(m_mutex);
  // By now the cancel has already emptied the render queue, so a request passed on would survive
  // it. When this refuses, Serve answers the request itself.
  if (m_lookup.cancel) return false;
  Enqueue(m_render, request);
  return true;
}

CachedBitmap ThumbViewMgr::FindStored(const Page& page, const Options& options) const {
  return HasTrueColors(options) ? mp_disk_cache->GetThumb(page.GetSDFObj()) : CachedBitmap();
}

CachedBitmap ThumbViewMgr::Make(const Page& page, const Options& options) {
  if (options.uses_embedded && HasTrueColors(options)) {
    if (CachedBitmap embedded = ReadEmbeddedThumb(page); embedded.pixels) return embedded;
  }
  if (!options.draws || IsPlaceholder(page)) return {};
  CachedBitmap thumb = Draw(page, options);
  // An incomplete picture must not get into the cache, where later requests would find it.
  if (!m_render.cancel && HasTrueColors(options)) mp_disk_cache->PutThumb(page.GetSDFObj(), thumb);
  return thumb;
}

CachedBitmap ThumbViewMgr::Draw(const Page& page, const Options& options) {
  // Made at the first drawing and then reused, so the settings below are applied each time, as the
  // options may have changed since.
  if (!mp_renderer) mp_renderer = std::make_unique<PDFDraw>();
  mp_renderer->SetDrawAnnotations(false);
  mp_renderer->SetCancelFlag(&m_render.cancel);
  mp_renderer->SetImageSize(options.size, options.size, true, true);
  mp_renderer->GetRasterizer().SetColorPostProcessMode(options.colors);
  const PDFDraw::Bitmap bitmap = mp_renderer->GetBitmap(page);
  // No owner is set: the pixels are still the renderer's and must be used before it draws again.
  return DescribePixels(bitmap.pixels, bitmap.width, bitmap.height);
}

}  // namespace flx::PDF
