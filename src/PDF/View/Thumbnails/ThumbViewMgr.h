#pragma once
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "BitmapCache/CachedBitmap.h"
#include "PDF/Render/RasterizerBase.h"

namespace flx::Common {
class ThumbDiskCache;
}

namespace flx::PDF {
class Page;
class PDFDoc;
class PDFDraw;

// The pixels are rows without padding of blue, green, red and alpha, and last until the call returns. They
// are null when the request was cancelled, or there is no picture to be had.
using ThumbAsyncProc = void (*)(int page, bool found, const std::uint8_t* pixels, std::uint32_t width,
                                std::uint32_t height, void* data);

// Answers requests for the thumbnails of a document, each exactly once. One thread looks in the disk cache
// and leaves the rest to another that draws, so that stored thumbnails never wait for a drawing. Each starts
// with its first request.
//
// Answers come on those threads, with the document locked for reading if there is a picture. They may make
// requests and cancel.
class ThumbViewMgr {
public:
  struct Options {
    // Of a drawn thumbnail's longer side, in pixels.
    int size = 0;
    // A page's own /Thumb goes before drawing.
    bool uses_embedded = false;
    bool draws = false;
    // Only pictures in their true colours are kept on disk.
    RasterizerBase::ColorPostProcessMode colors = RasterizerBase::e_postprocess_none;
  };

  ThumbViewMgr();
  // Leaves the open requests unanswered.
  ~ThumbViewMgr();

  // These two are for one thread, and not for answers. The document must live until it is closed.
  void SetDoc(const PDFDoc& doc);
  // Cancels all requests.
  void CloseDoc();

  // Does nothing without a document.
  void RequestThumb(int page, ThumbAsyncProc proc, void* data);
  // Returns when all earlier requests have their answer, some of them on this thread. In an answer it doesn't
  // wait for those that are under way.
  void CancelAllRequests();
  // No answer begins after this.
  void Silence() { m_is_silent = true; }

  // They count for the requests that aren't under way yet.
  void Configure(const Options& options);
  Common::ThumbDiskCache& GetDiskCache() const { return *mp_disk_cache; }

private:
  struct Request {
    int page;
    ThumbAsyncProc proc;
    void* data;
  };
  struct Task : Request {
    const PDFDoc& doc;
    Options options;
  };
  struct Worker {
    std::deque<Request> queue;
    // Set while it is busy, and cleared by itself alone: so a picture that was broken off never passes for
    // whole.
    std::atomic<bool> cancel = false;
    bool is_busy = false;
    std::thread thread;
  };

  // The caller holds the mutex.
  void Enqueue(Worker& worker, const Request& request);

  // On the workers.
  void Run(Worker& worker);
  std::optional<Task> TakeTask(Worker& worker);
  void Serve(Worker& worker, const Task& task);
  bool PassOnForDrawing(const Request& request);
  Common::CachedBitmap FindStored(const Page& page, const Options& options) const;
  Common::CachedBitmap Make(const Page& page, const Options& options);
  Common::CachedBitmap Draw(const Page& page, const Options& options);
  void Answer(const Request& request, const Common::CachedBitmap& thumb = {}) const;

  const std::unique_ptr<Common::ThumbDiskCache> mp_disk_cache;
  // The render worker's own, while there is a document.
  std::unique_ptr<PDFDraw> mp_renderer;
  std::atomic<bool> m_is_silent = false;

  // Guards what follows.
  mutable std::mutex m_mutex;
  std::condition_variable m_changed;
  const PDFDoc* mp_doc = nullptr;
  Options m_options;
  bool m_must_end = false;
  Worker m_lookup, m_render;
};

}  // namespace flx::PDF
