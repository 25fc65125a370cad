#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <utility>

namespace flx::SDF {
class CacheIdentifier;
class Indirect;
class Obj;

// One for each document. Notes which indirect objects change while results derived from the document are kept
// somewhere, so that their owners can ask whether they still hold.
//
// Safe to call from any thread. Its mutex is the innermost: nothing else is locked while it is held.
class CacheInvalidator {
public:
  // An indirect object, and what changed inside it; null when all of it did.
  using Change = std::pair<const Obj*, const Obj*>;

  void Register(CacheIdentifier& identifier);
  void Unregister(CacheIdentifier& identifier);
  void OnObjModified(const Obj* obj, const Obj* child);
  // The object goes away, or another takes its place.
  void OnObjDeleted(const Obj* obj);
  bool IsInvalidated(CacheIdentifier& identifier);
  // Another number after each change to any object.
  std::uint64_t GetChangeCount() const { return m_change_count; }

private:
  // Callers of these hold the mutex.
  void Log(const Change& change, std::uint64_t number);
  void OnRegistryChanged();

  mutable std::mutex m_mutex;
  // Lets documents without identifiers, the usual case, pass without a lock.
  std::atomic<std::size_t> m_identifier_count = 0;
  std::atomic<std::uint64_t> m_change_count = 0;
  // With the number of the last change that is known not to matter.
  std::map<CacheIdentifier*, std::uint64_t> m_registry;
  std::map<const Obj*, std::set<CacheIdentifier*>> m_roots;
  // Each change once, under the number of its last occurrence, and the other way round. Numbers start at 1.
  std::map<std::uint64_t, Change> m_log;
  std::map<Change, std::uint64_t> m_numbers;
  std::uint64_t m_last_number = 0;
};

}  // namespace flx::SDF
