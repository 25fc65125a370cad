/*
 * Keeps a numbered log of changes and, for each identifier, the number up to which they are known
 * not to matter. A check copies the newer changes under the mutex, judges them without it, and
 * moves that number on if none matters. Deleting an object merges its changes into one, and ends
 * the identifiers rooted in it.
 */
#include "SDF/CacheInvalidator.h"

#include <algorithm>
#include <vector>

#include "SDF/CacheIdentifier.h"
#include "SDF/Indirect.h"

namespace flx::SDF {

void CacheInvalidator::Register(CacheIdentifier& identifier) {
  const std::lock_guard lock(m_mutex);
  m_registry[&identifier] = m_last_number;
  m_roots[identifier.mp_root].insert(&identifier);
  OnRegistryChanged();
}

void CacheInvalidator::Unregister(CacheIdentifier& identifier) {
  const std::lock_guard lock(m_mutex);
  m_registry.erase(&identifier);
  // Finds nothing if the root was deleted just before the lock was taken, as mp_root is null then.
  if (const auto root = m_roots.find(identifier.mp_root); root != m_roots.end()) {
    root->second.erase(&identifier);
    if (root->second.empty()) m_roots.erase(root);
  }
  OnRegistryChanged();
}

void CacheInvalidator::OnObjModified(const Obj* obj, const Obj* child) {
  m_change_count.fetch_add(1, std::memory_order_relaxed);
  if (!obj || m_identifier_count == 0) return;
  const std::lock_guard lock(m_mutex);
  Log({obj, child}, ++m_last_number);
}

void CacheInvalidator::OnObjDeleted(const Obj* obj) {
  m_change_count.fetch_add(1, std::memory_order_relaxed);
  if (m_identifier_count == 0) return;
  const std::lock_guard lock(m_mutex);
  // Nobody may look into the object any more, and nobody does when all of it has changed.
  std::uint64_t latest = 0;
  // Replaces all changes of the object by one without a child. Changes 4 and 7 become a single one
  // under 7, so an identifier that has seen 7 isn't bothered again.
  auto entry = m_numbers.lower_bound({obj, nullptr});
  for (; entry != m_numbers.end() && entry->first.first == obj; entry = m_numbers.erase(entry)) {
    latest = std::max(latest, entry->second);
    m_log.erase(entry->second);
  }
  if (latest != 0) Log({obj, nullptr}, latest);

  const auto root = m_roots.find(obj);
  if (root == m_roots.end()) return;
  for (CacheIdentifier* const identifier : root->second) {
    identifier->mp_root = nullptr;
    m_registry.erase(identifier);
  }
  m_roots.erase(root);
  OnRegistryChanged();
}

bool CacheInvalidator::IsInvalidated(CacheIdentifier& identifier) {
  std::vector<Change> changes;
  std::uint64_t last_seen;
  {
    const std::lock_guard lock(m_mutex);
    const auto entry = m_registry.find(&identifier);
    // The root is gone.
    if (entry == m_registry.end()) return true;
    for (auto logged = m_log.upper_bound(entry->second); logged != m_log.end(); ++logged)
      changes.push_back(logged->second);
    last_seen = m_last_number;
  }
  if (changes.empty()) return false;

  // Finding the dependencies is a long walk, which an edit of annotations mustn't cause.
  const auto invalidates = [&](const Change& change) {
    if (change.second && identifier.IsChangeIgnored(change)) return false;
    return identifier.GetDependencies().contains(change.first);
  };
  // The number in the registry stays as it is, so the next check meets these changes again.
  if (std::any_of(changes.begin(), changes.end(), invalidates)) return true;

  const std::lock_guard lock(m_mutex);
  // Changes that came meanwhile are for the next check.
  if (const auto entry = m_registry.find(&identifier); entry != m_registry.end()) entry->second = last_seen;
  return false;
}

void CacheInvalidator::Log(const Change& change, std::uint64_t number) {
  m_log.emplace_hint(m_log.end(), number, change);
  // If a change noted as 3 recurs as 9, entry 3 goes. For a new change the exchange gives 0, which
  // no entry has.
  m_log.erase(std::exchange(m_numbers[change], number));
}

void CacheInvalidator::OnRegistryChanged() {
  m_identifier_count = m_registry.size();
  if (!m_registry.empty()) return;
  // Nobody is left to ask about these changes. The numbering goes on, so later identifiers start
  // from the current number.
  m_log.clear();
  m_numbers.clear();
}

}  // namespace flx::SDF
