#include "SDF/TreeOrder.h"

#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "SDF/CacheInvalidator.h"
#include "SDF/Obj.h"

namespace flx::SDF {

namespace {

constexpr std::size_t s_short_size = 64;

bool CheckOrder(const Obj& array, bool is_leaf) {
  const Obj* last = nullptr;
  for (std::size_t i = 0; i < array.Size(); i += is_leaf ? 2 : 1) {
    const Obj* const limits = is_leaf ? nullptr : array.GetAt(i)->Get(e_Limits).Value();
    const Obj& first = is_leaf ? *array.GetAt(i) : *limits->GetAt(0);
    if (last && CompareTreeKeys(*last, first) >= 0) return false;
    last = is_leaf ? &first : limits->GetAt(1);
    if (CompareTreeKeys(first, *last) > 0) return false;
  }
  return true;
}

}  // namespace

int CompareTreeKeys(const Obj& a, const Obj& b) {
  if (a.IsNumber()) {
    const double x = a.GetNumber(), y = b.GetNumber();
    return x < y ? -1 : x > y ? 1 : 0;
  }
  const std::uint8_t* const a_bytes = a.GetBuffer();
  const std::uint8_t* const b_bytes = b.GetBuffer();
  const std::size_t common = std::min(a.Size(), b.Size());
  const int order = common > 0 ? std::memcmp(a_bytes, b_bytes, common) : 0;
  if (order != 0) return order;
  return a.Size() < b.Size() ? -1 : a.Size() > b.Size() ? 1 : 0;
}

bool TreeOrder::IsAscending(const Obj& array, bool is_leaf) {
  if (array.Size() <= s_short_size) return false;
  const std::uint64_t change_count = m_changes.GetChangeCount();
  {
    const std::lock_guard lock(m_mutex);
    if (m_change_count != change_count) m_known.clear();
    m_change_count = change_count;
    const auto found = m_known.find(&array);
    if (found != m_known.end()) return found->second;
  }
  bool is_ascending = false;
  try {
    is_ascending = CheckOrder(array, is_leaf);
  } catch (const Common::Exception&) {
    // A search in order may end before it comes to what is damaged.
  }
  const std::lock_guard lock(m_mutex);
  if (m_change_count == change_count) m_known[&array] = is_ascending;
  return is_ascending;
}

}  // namespace flx::SDF
