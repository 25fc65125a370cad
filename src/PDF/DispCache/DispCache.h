#pragma once
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "PDF/Base/DocLock.h"
#include "PDF/DispCache/Disp.h"
#include "SDF/DocCacheSet.h"

namespace flx::PDF {

// A reader's use of a build, which isn't evicted meanwhile. After its document has gone it can only be let
// go.
class DispHandle {
public:
  DispHandle() = default;
  DispHandle(DispHandle&&) noexcept = default;
  DispHandle& operator=(DispHandle&& other) noexcept;
  ~DispHandle() { Release(); }

  explicit operator bool() const { return mp_disp != nullptr; }
  Disp& operator*() const { return *mp_disp; }
  Disp* operator->() const { return mp_disp.get(); }

  void Release() noexcept { Leave(false); }
  // For a reader that gives up: also cancels the build, if nobody else reads it and other pages are being
  // built.
  void Abandon() noexcept { Leave(true); }

private:
  friend class DispCache;
  explicit DispHandle(std::shared_ptr<Disp> disp) : mp_disp(std::move(disp)) {}
  void Leave(bool abandons) noexcept;

  std::shared_ptr<Disp> mp_disp;
  std::thread::id m_thread = std::this_thread::get_id();
};

// The builds of a document's pages. Those that nobody uses stay until their page is edited, or until the room
// is needed for another page; those farthest from that one go first.
//
// Safe to call from any thread. Its mutex comes after the document's lock and after that of a build's images.
class DispCache : public std::enable_shared_from_this<DispCache> {
public:
  using Settings = SDF::DocCacheSet::DispSettings;
  static constexpr std::size_t s_max_idle = 500;
  // Builds that should be in files, but can't, as those of protected documents, leave memory for others.
  static constexpr std::uint64_t s_max_stranded_size = 50 << 20;

  DispCache(SDF::DocImpl& doc, const Settings& settings);
  DispCache(const DispCache&) = delete;
  DispCache& operator=(const DispCache&) = delete;
  ~DispCache();

  // The build of the page as it is now; starts one where needed. Empty for a page that is no indirect object.
  // Without a recorder, a new build only keeps images until a later call brings one; don't wait for its view.
  DispHandle GetDispView(SDF::Obj* page, const Disp::Recorder& record);
  bool IsCached(const SDF::Obj* page) const;
  // Has readers that wait for the page's build look at their cancel flags.
  void WakeDispView(const SDF::Obj* page);

  // Returns when the page's worker and its readers on other threads are done.
  void RemoveDispView(const SDF::Obj* page);
  // Cancels the builds that aren't finished, and waits for their workers.
  void StopWorkers();
  // Takes the document's lock for writing without waiting for whole pages to be recorded. The document may be
  // null, or have no cache.
  static DocLock CancelPendingViews(SDF::SDFDoc* doc);

  // The page that the user looks at, 0 for none.
  void SetCurrentPage(std::int32_t page) { m_current_page = page; }
  std::int32_t GetCurrentPage() const { return m_current_page; }
  // Of all builds, in files and in memory.
  std::uint64_t GetSize() const;
  void WaitForWorkers();

private:
  friend class Disp;
  friend class DispHandle;
  using Builds = std::map<const Disp*, std::shared_ptr<Disp>>;
  class Lock;

  DispHandle Acquire(const SDF::Obj* page, bool may_use_disk);
  DispHandle CreateDisp(SDF::Obj& page, bool may_use_disk);
  bool StartWorker(Disp& disp, const Disp::Recorder& record);
  void RunWorker(Disp& disp, const Disp::Recorder& record, std::uint64_t change_count);
  void ReleaseDispView(Disp& disp, std::thread::id reader, bool abandons);
  void Forget(Disp& disp);
  void CancelUnfinished();

  void Create(Disp& disp, std::uint64_t size);
  void Resize(Disp& disp, std::uint64_t growth);
  void GiveBack(Disp& disp, std::uint64_t size);
  bool TryReserve(Disp& disp, std::uint64_t size);

  // Callers of these hold the mutex.
  Disp* Find(const SDF::Obj* page) const;
  DispHandle AddReader(Disp& disp);
  void Retire(Disp& disp);
  template <class Predicate>
  void RetireIf(Predicate predicate);
  // Handles are released in destructors, so this allocates nothing.
  void OnDispReleased(Disp& disp) noexcept;
  // The size of all builds from which on those that nobody uses have to go.
  std::uint64_t GetIdleLimit() const;
  void Trim(std::int32_t page);

  SDF::DocImpl& m_doc;
  const Settings m_settings;
  // Null when all is kept in memory.
  const std::shared_ptr<SDF::TempDirectory> mp_directory;
  std::atomic<std::int32_t> m_current_page = 0;
  std::atomic<std::uint64_t> m_generation = 0;

  mutable std::mutex m_mutex;
  // Told when a reader or a worker leaves a build.
  std::condition_variable m_released;
  // All builds, also those that are retired: no longer handed out, but still in use.
  Builds m_builds;
  std::map<const SDF::Obj*, Disp*> m_disps;
  Disp::IdleSet m_idle;
  // To be destroyed once the mutex is free.
  Builds m_dropped;
  std::uint64_t m_curr_disk_sz = 0;
  std::int32_t m_active_builds = 0;
  // The worker that finished last. The next one to finish joins it.
  std::thread m_finished_worker;
};

}  // namespace flx::PDF
