/*
 * Runs one build of a page and answers its readers. The worker enters through Build, which records
 * the views under the document's read lock and then stops them all, whether the recording went
 * well or not. Views are recorded through DoParse, and their bytes reach readers through Publish.
 * Room for files and heap objects is booked with the cache, which throws when there is none left.
 */
#include "PDF/DispCache/Disp.h"

#include <string>
#include <utility>

#include "CMS/CMSBase.h"
#include "PDF/DispCache/CacheException.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

// Counting takes the cache's mutex, so small things are counted together.
constexpr std::size_t s_count_step = 16 << 10;

// Object 12 in generation 3 gives "DispCache-Images#12_3.flx". The generation keeps a new build of
// a page off the files of a retired one that still has readers.
std::string MakeFileName(const char* prefix, const SDF::Obj& obj, std::uint64_t generation) {
  return prefix + std::to_string(obj.GetObjNum()) + "_" + std::to_string(generation) + ".flx";
}

// Never waits: the writer might be waiting for a reader of this build.
class TryReadLock {
public:
  explicit TryReadLock(SDF::DocImpl& doc) : m_doc(doc), m_is_held(doc.TryLockRead(0)) {}
  TryReadLock(const TryReadLock&) = delete;
  TryReadLock& operator=(const TryReadLock&) = delete;
  ~TryReadLock() {
    if (m_is_held) m_doc.UnlockRead();
  }

  bool IsHeld() const { return m_is_held; }

private:
  SDF::DocImpl& m_doc;
  const bool m_is_held;
};

}  // namespace

// The class declares the monitor, the map and m_page_view in the order in which they need one
// another. An unordered_map keeps references valid when it grows, so m_page_view stays bound to
// its entry.
Disp::Disp(DispCache& cache, SDF::Obj& obj, std::int32_t page, std::uint64_t generation,
           const std::shared_ptr<SDF::TempDirectory>& directory)
    : mp_cache(&cache),
      m_obj(&obj),
      m_doc(cache.m_doc),
      m_page(page),
      m_use_disk(directory != nullptr),
      m_color_version(CMS::GetSettingsVersion()),
      mp_identifier(std::make_unique<SDF::DispCacheIdentifier>(&obj)),
      m_content_file(*this, directory, MakeFileName("DispCache-ContentStreams#", obj, generation),
                     cache.m_settings.chunk_size),
      m_images(*this, directory, MakeFileName("DispCache-Images#", obj, generation)),
      m_page_view(m_views.try_emplace(&obj, &obj, m_monitor).first->second) {}

DispView& Disp::RequestChildView(SDF::Obj* obj) {
  // Only this thread changes the map.
  if (const auto found = m_views.find(obj); found != m_views.end()) return found->second;
  // Counted before the monitor's mutex is taken: this may take the cache's mutex, which
  // WakeDispView holds while it takes the monitor's, so the other order could deadlock. When it
  // throws, the map is unchanged.
  CountHeapBytes(sizeof(DispView) + sizeof(DispView::Segment));
  const std::lock_guard lock(m_monitor.mutex);
  return m_views.try_emplace(obj, obj, m_monitor).first->second;
}

void Disp::DoParse(DispView& view, const std::function<void()>& record) {
  if (IsCancelled()) throw InterruptedException();
  if (!view.Begin()) return;
  DispView* const parent = std::exchange(mp_current, &view);
  try {
    record();
    view.SetComplete();
  } catch (const Common::Exception& error) {
    view.SetError(error);
    view.Stop();
  }
  // An exception that passes on skips this, so mp_current still names the view it arose in when
  // TryRecord sets the error.
  mp_current = parent;
}

void Disp::Publish(std::size_t size, ContentPosition end) {
  if (size > 0) mp_current->SetAvailable(m_content_file.Commit(size), end);
}

std::uint32_t Disp::KeepAlive(SDF::OwnedValue value, std::size_t size) {
  CountHeapBytes(size + sizeof value);
  return m_keep.Add(std::move(value));
}

const DispView* Disp::FindDispView(const SDF::Obj* obj) const {
  std::unique_lock lock(m_monitor.mutex, std::defer_lock);
  // A finished build's map no longer changes, and the acquire pairs with the release in
  // FinishBuild, so no lock is needed. Before that, an insertion by the worker could rehash the
  // map during the search.
  if (!m_finished.load(std::memory_order_acquire)) lock.lock();
  const auto found = m_views.find(obj);
  return found == m_views.end() ? nullptr : &found->second;
}

CachedImageHandle Disp::GetCachedImage(const ImageBase& image, const CachedImageRequest& request,
                                       bool is_image) {
  return m_images.Get(image, request, is_image);
}

void Disp::Create(std::uint64_t size) { mp_cache->Create(*this, size); }

void Disp::Resize(std::uint64_t growth) { mp_cache->Resize(*this, growth); }

void Disp::GiveBack(std::uint64_t size) { mp_cache->GiveBack(*this, size); }

void Disp::CountHeapBytes(std::size_t size) {
  m_uncounted_size += size;
  // After 10000 bytes and then 7000 the sum is 17000, over the step of 16384, so all 17000 are
  // booked and counting starts again at 0. TryRecord books the rest.
  if (m_uncounted_size >= s_count_step) Resize(std::exchange(m_uncounted_size, 0));
}

bool Disp::IsOutOfDate() const {
  return m_color_version != CMS::GetSettingsVersion() || mp_identifier->IsInvalidated();
}

void Disp::Build(const Recorder& record, std::uint64_t change_count) {
  // Before readers hear of it, so that their next try gets a new build.
  if (!TryRecord(record, change_count)) mp_cache->Forget(*this);
  FinishBuild();
}

// False when another try may get further.
bool Disp::TryRecord(const Recorder& record, std::uint64_t change_count) {
  // No exception may leave this function, as one that got out of the worker's thread would end the
  // process.
  try {
    const TryReadLock lock(m_doc);
    // A writer may have come and gone before this thread ran, and taken the page with it.
    if (!lock.IsHeld() || m_doc.GetCacheInvalidator().GetChangeCount() != change_count) return false;
    record(*this, m_page_view);
    Resize(std::exchange(m_uncounted_size, 0));
    return true;
  } catch (const CacheException&) {
    // A page that is too large keeps its start and its images.
    return !m_page_view.m_segments.empty();
  } catch (const InterruptedException&) {
    return false;
  } catch (const std::exception& error) {
    if (mp_current) mp_current->SetError(error);
    return false;
  } catch (...) {
    return false;
  }
}

void Disp::FinishBuild() {
  m_content_file.EndWriting();
  for (auto& [obj, view] : m_views) view.Stop();
  // Last, since readers that see it take no lock and must find the views stopped.
  m_finished.store(true, std::memory_order_release);
}

bool Disp::RequestCancel() {
  if (!m_started || m_page_view.IsClosed()) return false;
  m_cancel = true;
  return true;
}

void Disp::WakeReaders() {
  const std::lock_guard lock(m_monitor.mutex);
  m_monitor.changed.notify_all();
}

void Disp::CloseFiles() {
  m_content_file.Close();
  m_images.Close();
}

}  // namespace flx::PDF
