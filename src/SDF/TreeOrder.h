#pragma once
#include <cstdint>
#include <mutex>
#include <unordered_map>

namespace flx::SDF {
class CacheInvalidator;
class Obj;

// Negative, 0 or positive. Numbers go by value, strings by their bytes.
int CompareTreeKeys(const Obj& a, const Obj& b);

// Remembers which long arrays of a document's name and number trees are in order, until the document changes.
// Some writers put all entries into one array, and others sort by rules of their own. Safe to call from any
// thread.
class TreeOrder {
public:
  explicit TreeOrder(const CacheInvalidator& changes) : m_changes(changes) {}
  // Whether each key is greater than the one before it: the first key of each pair, or the limits of nodes.
  // Short arrays aren't worth the question, so it is false for them.
  bool IsAscending(const Obj& array, bool is_leaf);

private:
  const CacheInvalidator& m_changes;
  std::mutex m_mutex;
  std::uint64_t m_change_count = 0;
  std::unordered_map<const Obj*, bool> m_known;
};

}  // namespace flx::SDF
