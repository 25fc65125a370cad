/*
 * Keeps at most one listed build for each page, and decides when builds go. GetDispView looks for
 * one, replaces it when it is out of date, and starts a worker; the handle it returns counts as a
 * reader until it is let go. When the last user leaves, OnDispReleased makes the build idle if
 * m_disps still lists it, or else moves it to m_dropped, which Lock empties after freeing the
 * mutex. Builds book their sizes in m_curr_disk_sz, and Trim retires idle ones when that sum grows
 * too large.
 */
#include "PDF/DispCache/DispCache.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

#include "PDF/DispCache/CacheException.h"
#include "SDF/DocImpl.h"
#include "SDF/Security/Protection.h"
#include "SDF/TempFile.h"

namespace flx::PDF {
namespace {

// 0 where the page tree can't tell.
std::int32_t FindPageNumber(SDF::DocImpl& doc, const SDF::Obj& page) {
  try {
    return doc.GetPageNum(page);
  } catch (const Common::Exception&) {
    return 0;
  }
}

}  // namespace

DispHandle& DispHandle::operator=(DispHandle&& other) noexcept {
  Release();
  mp_disp = std::move(other.mp_disp);
  // The id of the thread that AddReader listed, which has to be taken out again even when the
  // handle has moved to another thread.
  m_thread = other.m_thread;
  return *this;
}

void DispHandle::Leave(bool abandons) noexcept {
  // Moved out first, so that a second call does nothing, and held here, as the cache may drop the
  // build in ReleaseDispView.
  const std::shared_ptr<Disp> disp = std::move(mp_disp);
  if (disp && disp->mp_cache) disp->mp_cache->ReleaseDispView(*disp, m_thread, abandons);
}

// For whoever may drop builds. Destroying them takes time and other locks, so it happens afterwards.
class DispCache::Lock : public std::unique_lock<std::mutex> {
public:
  explicit Lock(DispCache& cache) : unique_lock(cache.m_mutex), m_cache(cache) {}
  ~Lock() {
    // Swapped out under the mutex, and destroyed at the end of this body, after unlock().
    const Builds dropped = std::exchange(m_cache.m_dropped, {});
    unlock();
  }

private:
  DispCache& m_cache;
};

DispCache::DispCache(SDF::DocImpl& doc, const Settings& settings)
    : m_doc(doc),
      m_settings(settings),
      mp_directory(settings.use_disk ? std::make_shared<SDF::TempDirectory>("Folivex") : nullptr) {}

DispCache::~DispCache() {
  StopWorkers();
  // The worker that finished last may still be leaving RunWorker. It joins the one before it, so
  // joining it waits for them all.
  if (m_finished_worker.joinable()) m_finished_worker.join();
  // Readers may outlive the document.
  for (const auto& [address, disp] : m_builds) {
    disp->mp_cache = nullptr;
    disp->mp_identifier.reset();
  }
}

DispHandle DispCache::GetDispView(SDF::Obj* page, const Disp::Recorder& record) {
  if (!page || !page->IsIndirect()) return {};
  // Held to the end, so that the change count that StartWorker takes belongs to the page that was
  // checked here.
  const DocLock doc_lock(&m_doc.GetOwner(), false);
  const bool may_use_disk = !SDF::IsProtected(m_doc);
  DispHandle handle = Acquire(page, may_use_disk);
  // The check may read much of the file, and so holds no mutex.
  if (handle && handle->IsOutOfDate()) {
    Forget(*handle);
    handle.Release();
  }
  if (!handle) handle = CreateDisp(*page, may_use_disk);
  if (record && !StartWorker(*handle, record)) return {};
  return handle;
}

bool DispCache::IsCached(const SDF::Obj* page) const {
  const std::lock_guard lock(m_mutex);
  return Find(page);
}

void DispCache::WakeDispView(const SDF::Obj* page) {
  const std::lock_guard lock(m_mutex);
  // Goes through all builds and not m_disps, since readers may still wait for a retired one.
  for (const auto& [address, disp] : m_builds)
    if (disp->m_obj == page) disp->WakeReaders();
}

void DispCache::RemoveDispView(const SDF::Obj* page) {
  // Let go after the lock.
  std::shared_ptr<Disp> held;
  Lock lock(*this);
  Disp* const disp = Find(page);
  if (!disp) return;
  // The wait frees the mutex, and the last user may then drop the build. This keeps it alive for
  // the condition.
  held = m_builds.at(disp);
  Retire(*disp);
  // The caller's own handles don't count, or it would wait for itself forever.
  const auto is_caller = [](std::thread::id reader) { return reader == std::this_thread::get_id(); };
  m_released.wait(lock, [&] {
    return !disp->m_thread.joinable() &&
           std::all_of(disp->m_readers.begin(), disp->m_readers.end(), is_caller);
  });
}

void DispCache::StopWorkers() {
  CancelUnfinished();
  WaitForWorkers();
}

DocLock DispCache::CancelPendingViews(SDF::SDFDoc* doc) {
  if (DispCache* const cache = doc ? doc->GetImpl().GetCacheSet().GetDispCache() : nullptr)
    cache->CancelUnfinished();
  // Workers hold the lock for reading, so this waits for them.
  return {doc, true};
}

std::uint64_t DispCache::GetSize() const {
  const std::lock_guard lock(m_mutex);
  return m_curr_disk_sz;
}

void DispCache::WaitForWorkers() {
  std::unique_lock lock(m_mutex);
  m_released.wait(lock, [this] { return m_active_builds == 0; });
}

DispHandle DispCache::Acquire(const SDF::Obj* page, bool may_use_disk) {
  const Lock lock(*this);
  // The document has become protected, and these would go on writing its images to files.
  if (!may_use_disk) RetireIf([](const Disp& disp) { return disp.m_use_disk; });
  Disp* const disp = Find(page);
  return disp ? AddReader(*disp) : DispHandle();
}

DispHandle DispCache::CreateDisp(SDF::Obj& page, bool may_use_disk) {
  const auto disp = std::make_shared<Disp>(*this, page, FindPageNumber(m_doc, page), m_generation++,
                                           may_use_disk ? mp_directory : nullptr);
  // The set node is made here, where an allocation may still fail. Later it just moves between
  // m_idle and the build, so OnDispReleased needs no memory.
  Disp::IdleSet place = {{disp->m_page, disp.get()}};
  disp->m_idle_place = place.extract(place.begin());
  disp->m_readers.reserve(1);
  const Lock lock(*this);
  // Another reader was faster.
  if (Disp* const other = Find(&page)) return AddReader(*other);
  m_builds.emplace(disp.get(), disp);
  m_disps.emplace(&page, disp.get());
  Trim(disp->m_page);
  return AddReader(*disp);
}

// False when the build has had no worker and will get none.
bool DispCache::StartWorker(Disp& disp, const Disp::Recorder& record) {
  const std::lock_guard lock(m_mutex);
  if (disp.m_started) return true;
  if (Find(disp.m_obj) != &disp) return false;
  try {
    // The mutex is held until the thread, the count and m_started are set, so a quick worker can't
    // get past the lock in RunWorker before that.
    disp.m_thread = std::thread(&DispCache::RunWorker, this, std::ref(disp), record,
                                m_doc.GetCacheInvalidator().GetChangeCount());
  } catch (const std::system_error&) {
    return false;
  }
  ++m_active_builds;
  disp.m_started = true;
  return true;
}

void DispCache::RunWorker(Disp& disp, const Disp::Recorder& record, std::uint64_t change_count) {
  disp.Build(record, change_count);
  std::thread earlier_worker;
  {
    const Lock lock(*this);
    // A thread can't join itself, so it leaves that to the next one. Of workers A, B and C, B
    // joins A, C joins B, and the destructor joins C. With m_thread empty, OnDispReleased no
    // longer sees a worker.
    earlier_worker = std::exchange(m_finished_worker, std::move(disp.m_thread));
    --m_active_builds;
    OnDispReleased(disp);
  }
  if (earlier_worker.joinable()) earlier_worker.join();
}

void DispCache::ReleaseDispView(Disp& disp, std::thread::id reader, bool abandons) {
  const Lock lock(*this);
  const bool holds_up_others = abandons && m_active_builds >= 2 && disp.m_readers.size() == 1;
  if (holds_up_others && disp.RequestCancel()) Retire(disp);
  // Takes out one entry, as a thread with two handles is listed twice.
  disp.m_readers.erase(std::find(disp.m_readers.begin(), disp.m_readers.end(), reader));
  OnDispReleased(disp);
}

void DispCache::Forget(Disp& disp) {
  const Lock lock(*this);
  Retire(disp);
}

void DispCache::CancelUnfinished() {
  const Lock lock(*this);
  RetireIf([](Disp& disp) { return disp.RequestCancel(); });
}

void DispCache::Create(Disp& disp, std::uint64_t size) {
  constexpr const char* function = "flx::PDF::DispCache::Create";
  // With a limit of 1000, 751 is refused here before any page is evicted for it, while 750 goes on
  // to TryReserve.
  if (static_cast<double>(size) > .75 * static_cast<double>(m_settings.max_size)) {
    throw CacheException("sz > .75*m_disk_limit", __LINE__, __FILE__, function,
                         "This cache file exceeds 75% of total cache limit, not worth it");
  }
  if (!TryReserve(disp, size)) {
    throw CacheException("m_curr_disk_sz > m_disk_limit", __LINE__, __FILE__, function,
                         "Exceeded limit, could not create cache");
  }
}

void DispCache::Resize(Disp& disp, std::uint64_t growth) {
  if (!TryReserve(disp, growth)) {
    throw CacheException("m_curr_disk_sz > m_disk_limit", __LINE__, __FILE__, "flx::PDF::DispCache::Resize",
                         "Exceeded limit, could not resize cache");
  }
}

void DispCache::GiveBack(Disp& disp, std::uint64_t size) {
  const std::lock_guard lock(m_mutex);
  disp.m_size -= size;
  m_curr_disk_sz -= size;
}

bool DispCache::TryReserve(Disp& disp, std::uint64_t size) {
  const Lock lock(*this);
  // No other page has to go for what wouldn't fit anyway.
  if (size > m_settings.max_size - disp.m_size) return false;
  // Added before Trim, which evicts by the total. With a limit of 100, 90 booked and 20 wanted, it
  // is 110; dropping an idle build of 30 makes it 80, which fits. If it doesn't fit, the sum is
  // taken back, but what was evicted stays gone.
  m_curr_disk_sz += size;
  Trim(disp.m_page);
  const bool fits = m_curr_disk_sz <= m_settings.max_size;
  if (fits) {
    disp.m_size += size;
  } else {
    m_curr_disk_sz -= size;
  }
  return fits;
}

Disp* DispCache::Find(const SDF::Obj* page) const {
  const auto found = m_disps.find(page);
  return found == m_disps.end() ? nullptr : found->second;
}

DispHandle DispCache::AddReader(Disp& disp) {
  disp.m_readers.push_back(std::this_thread::get_id());
  // A build that is already in use isn't in m_idle, and its saved place mustn't be overwritten
  // with an empty one.
  if (Disp::IdleSet::node_type place = m_idle.extract({disp.m_page, &disp}))
    disp.m_idle_place = std::move(place);
  return DispHandle(m_builds.at(&disp));
}

// The build is never handed out again, and goes with its last user.
void DispCache::Retire(Disp& disp) {
  // A newer build may have taken the page's entry, which must then stay.
  if (Find(disp.m_obj) == &disp) m_disps.erase(disp.m_obj);
  disp.RequestCancel();
  OnDispReleased(disp);
}

template <class Predicate>
void DispCache::RetireIf(Predicate predicate) {
  for (auto next = m_disps.begin(); next != m_disps.end();) {
    Disp& disp = *(next++)->second;
    if (predicate(disp)) Retire(disp);
  }
}

void DispCache::OnDispReleased(Disp& disp) noexcept {
  // Told even while other users remain, as RemoveDispView may be waiting for just this one.
  m_released.notify_all();
  if (disp.m_thread.joinable() || !disp.m_readers.empty()) return;
  if (Find(disp.m_obj) == &disp) {
    disp.CloseFiles();
    if (disp.m_idle_place) m_idle.insert(std::move(disp.m_idle_place));
    return;
  }
  m_idle.erase({disp.m_page, &disp});
  m_curr_disk_sz -= disp.m_size;
  // Whoever holds the build last may do so after the document has gone.
  disp.mp_identifier.reset();
  m_dropped.insert(m_builds.extract(&disp));
}

std::uint64_t DispCache::GetIdleLimit() const {
  // These tests come first because the next line reads the first idle build and uses mp_directory,
  // which is null without use_disk.
  if (m_curr_disk_sz <= s_max_stranded_size || m_idle.empty() || !m_settings.use_disk)
    return m_settings.max_size;
  const bool has_files = m_idle.begin()->second->m_use_disk && mp_directory->Create();
  return has_files ? m_settings.max_size : std::min(m_settings.max_size, s_max_stranded_size);
}

void DispCache::Trim(std::int32_t page) {
  while (m_idle.size() > 1 && (m_curr_disk_sz > GetIdleLimit() || m_idle.size() > s_max_idle)) {
    // The set is sorted by page, so the farthest build is at one of its ends. From page 10, with
    // idle builds from 3 to 15, the distances are 7 and 5, and page 3 goes.
    const auto [first_page, first] = *m_idle.begin();
    const auto [last_page, last] = *m_idle.rbegin();
    if (first_page == page && last_page == page) return;
    Retire(std::abs(page - first_page) >= std::abs(page - last_page) ? *first : *last);
  }
}

}  // namespace flx::PDF

namespace flx::SDF {

PDF::DispCache& DocImpl::CreateTempCache() {
  DocCacheSet& caches = GetCacheSet();
  // Covers the check and the creation, so that two threads that ask at once share one cache.
  const std::lock_guard lock(caches.m_mutex);
  if (!caches.mp_disp_cache)
    caches.mp_disp_cache = std::make_shared<PDF::DispCache>(*this, caches.m_settings);
  return *caches.mp_disp_cache;
}

}  // namespace flx::SDF
