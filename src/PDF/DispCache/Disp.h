#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "PDF/DispCache/DispImages.h"
#include "PDF/DispCache/DispView.h"
#include "PDF/DispCache/KeptObjects.h"
#include "SDF/CacheIdentifier.h"

namespace flx::PDF {
class DispCache;

// A build: the display lists of one page and of all that it draws, and its decoded images. A worker records
// the lists while readers already use them.
class Disp final : private ICacheAccount {
public:
  // Records the page's view through DoParse. Runs once, on the worker, which holds the document's lock for
  // reading. Whatever it throws stops the views that aren't complete.
  using Recorder = std::function<void(Disp& disp, DispView& page_view)>;

  // The generation tells its files from those of other builds. Without a directory all stays in memory.
  Disp(DispCache& cache, SDF::Obj& obj, std::int32_t page, std::uint64_t generation,
       const std::shared_ptr<SDF::TempDirectory>& directory);

  const DispView& GetPageView() const { return m_page_view; }

  // --- For the worker. Those that need room throw CacheException.

  // The object's view, which is made when there is none.
  DispView& RequestChildView(SDF::Obj* obj);
  // Has the function write the view, unless that was begun before. It may call this for another view, once
  // its own bytes are published. A Common::Exception stops only this view, after what was published; any
  // other passes on. Throws InterruptedException when the build is cancelled.
  void DoParse(DispView& view, const std::function<void()>& record);
  // Room after the published bytes, at least as much as asked for and never none. What isn't published before
  // the next call, or before another view is recorded, is lost.
  std::span<std::uint8_t> GetWriteBuffer(std::size_t min_size) {
    return m_content_file.GetWriteBuffer(min_size);
  }
  // Adds the next bytes of the buffer, whole records, to the view that is being recorded.
  void Publish(std::size_t size, ContentPosition end);
  // Returns the index for GetKept. The size is the memory that the value takes.
  std::uint32_t KeepAlive(SDF::OwnedValue value, std::size_t size);
  bool IsCancelled() const { return m_cancel.load(std::memory_order_relaxed); }

  // --- For readers, on any thread

  // Null unless the worker has asked for it.
  const DispView* FindDispView(const SDF::Obj* obj) const;
  // Null for an unknown index. Nobody may change the object.
  SDF::Obj* GetKept(std::uint32_t index) const { return m_keep.Get(index); }
  // The record of an image XObject, or else of its mask. It has room for its levels unless the cache is
  // full or holds the image for other settings. The handle must go before the reader leaves the build.
  CachedImageHandle GetCachedImage(const ImageBase& image, const CachedImageRequest& request, bool is_image);

private:
  friend class DispCache;
  friend class DispHandle;

  void Create(std::uint64_t size) override;
  void Resize(std::uint64_t growth) override;
  void GiveBack(std::uint64_t size) override;
  void CountHeapBytes(std::size_t size);

  bool IsOutOfDate() const;
  // The count is that of the document's changes when the page was asked for.
  void Build(const Recorder& record, std::uint64_t change_count);
  bool TryRecord(const Recorder& record, std::uint64_t change_count);
  void FinishBuild();
  // False when no worker is on its way through the page.
  bool RequestCancel();
  void WakeReaders();
  void CloseFiles();

  // Null once the cache is gone.
  DispCache* mp_cache;
  SDF::Obj* const m_obj;
  SDF::DocImpl& m_doc;
  const std::int32_t m_page;
  const bool m_use_disk;
  const std::uint64_t m_color_version;
  std::unique_ptr<SDF::DispCacheIdentifier> mp_identifier;
  std::atomic<bool> m_cancel = false;

  ContentCacheFile m_content_file;
  DispImages m_images;
  KeptObjects m_keep;

  // Guards the views until the build is finished.
  mutable DispView::Monitor m_monitor;
  std::unordered_map<const SDF::Obj*, DispView> m_views;
  DispView& m_page_view;
  std::atomic<bool> m_finished = false;

  // The worker's own.
  DispView* mp_current = nullptr;
  std::size_t m_uncounted_size = 0;

  // Guarded by the cache's mutex. The thread is joinable while the worker uses the build.
  std::thread m_thread;
  bool m_started = false;
  std::vector<std::thread::id> m_readers;
  std::uint64_t m_size = 0;
  // By their pages.
  using IdleSet = std::set<std::pair<std::int32_t, Disp*>>;
  // Waits here while the build is in use.
  IdleSet::node_type m_idle_place;
};

}  // namespace flx::PDF
