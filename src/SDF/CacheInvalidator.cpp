#include "SDF/CacheInvalidator.h"

#include "SDF/CacheIdentifier.h"
#include "SDF/Indirect.h"

namespace flx::SDF {

struct CacheInvalidator::InvalidationState {
  explicit InvalidationState(CacheInvalidator& invalidator) : owner(invalidator) {
    owner.m_live_states.insert(this);
  }
  ~InvalidationState() { owner.m_live_states.erase(this); }

  // Those without a child come first for each object.
  std::set<Change> changes;
  CacheInvalidator& owner;
};

CacheInvalidator::CacheInvalidator() : mp_current_state(std::make_shared<InvalidationState>(*this)) {}

CacheInvalidator::~CacheInvalidator() {
  mp_current_state.reset();
  m_registry.clear();
}

std::shared_ptr<CacheInvalidator::InvalidationState> CacheInvalidator::GetCurrentState() {
  if (!mp_current_state->changes.empty()) mp_current_state = std::make_shared<InvalidationState>(*this);
  return mp_current_state;
}

void CacheInvalidator::Register(CacheIdentifier& identifier) {
  const std::lock_guard lock(m_mutex);
  m_registry[&identifier] = GetCurrentState();
  m_roots[identifier.mp_root].insert(&identifier);
  m_identifier_count = m_registry.size();
}

void CacheInvalidator::Unregister(CacheIdentifier& identifier) {
  const std::lock_guard lock(m_mutex);
  m_registry.erase(&identifier);
  if (const auto root = m_roots.find(identifier.mp_root); root != m_roots.end()) {
    root->second.erase(&identifier);
    if (root->second.empty()) m_roots.erase(root);
  }
  m_identifier_count = m_registry.size();
}

void CacheInvalidator::OnObjModified(const Obj* obj, const Obj* child) {
  m_change_count.fetch_add(1, std::memory_order_relaxed);
  if (!obj || m_identifier_count == 0) return;
  const std::lock_guard lock(m_mutex);
  for (InvalidationState* const state : m_live_states) state->changes.emplace(obj, child);
}

void CacheInvalidator::OnObjDeleted(const Obj* obj) {
  m_change_count.fetch_add(1, std::memory_order_relaxed);
  if (m_identifier_count == 0) return;
  const std::lock_guard lock(m_mutex);
  for (InvalidationState* const state : m_live_states) {
    // Nobody may look into the object any more, and nobody does when all of it has changed.
    const auto first = state->changes.lower_bound({obj, nullptr});
    auto last = first;
    while (last != state->changes.end() && last->first == obj) ++last;
    if (first == last) continue;
    state->changes.erase(first, last);
    state->changes.emplace(obj, nullptr);
  }
  const auto root = m_roots.find(obj);
  if (root == m_roots.end()) return;
  for (CacheIdentifier* const identifier : root->second) {
    identifier->mp_root = nullptr;
    m_registry.erase(identifier);
  }
  m_roots.erase(root);
  m_identifier_count = m_registry.size();
}

bool CacheInvalidator::IsInvalidated(CacheIdentifier& identifier) {
  const InvalidationState* state;
  std::set<Change> changes;
  {
    const std::lock_guard lock(m_mutex);
    const auto entry = m_registry.find(&identifier);
    if (entry == m_registry.end()) return true;
    if (entry->second->changes.empty()) return false;
    state = entry->second.get();
    changes = state->changes;
  }

  CacheIdentifier::ObjSet changed;
  for (const Change& change : changes)
    if (!changed.contains(change.first) && (!change.second || !identifier.IsChangeIgnored(change)))
      changed.insert(change.first);
  if (!changed.empty()) {
    const CacheIdentifier::ObjSet& dependencies = identifier.GetDependencies();
    for (const Obj* const obj : changed)
      if (dependencies.contains(obj)) return true;
  }

  const std::lock_guard lock(m_mutex);
  const auto entry = m_registry.find(&identifier);
  // Changes that came meanwhile are for the next check.
  if (entry != m_registry.end() && entry->second.get() == state && state->changes.size() == changes.size())
    entry->second = GetCurrentState();
  return false;
}

}  // namespace flx::SDF
