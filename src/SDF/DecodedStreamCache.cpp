/*
 * Keeps values decoded from streams in a list ordered by last use, with a map that leads from a
 * stream's data serial and the value's type to its place there. Get() asks Find(), decodes on a
 * miss, and passes the result to Keep(), which also drops old values beyond the limit.
 */
#include "SDF/DecodedStreamCache.h"

#include "SDF/DocImpl.h"
#include "SDF/Stream.h"

namespace flx::SDF {

namespace {

// Charged for each entry, so that null values, whose own size is 0, count towards the limit too.
constexpr std::size_t s_entry_overhead = 256;

}  // namespace

DecodedStreamCache* DecodedStreamCache::GetCacheOf(const Obj& stream) {
  const SDFDoc* const doc = stream.GetDoc();
  return doc && stream.IsStream() ? &doc->GetImpl().GetDecodedStreams() : nullptr;
}

DecodedStreamCache::Key DecodedStreamCache::MakeKey(const Obj& stream, std::type_index type) {
  return {static_cast<const Stream*>(stream.GetDirect())->GetDataSerial(), type};
}

std::optional<DecodedStreamCache::Value> DecodedStreamCache::Find(const Key& key) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_positions.find(key);
  if (found == m_positions.end()) return std::nullopt;
  // Splicing moves the node and leaves iterators valid, so m_positions needs no change.
  m_entries.splice(m_entries.begin(), m_entries, found->second);
  return found->second->value;
}

void DecodedStreamCache::Keep(const Key& key, Value value, std::size_t byte_size) {
  // Declared first, so that its values are released without the lock.
  std::list<Entry> dropped;
  const std::lock_guard lock(m_mutex);
  // Two threads may have decoded the same stream at once. The first value stays.
  if (m_positions.contains(key)) return;
  m_entries.push_front({key, std::move(value), byte_size + s_entry_overhead});
  m_positions.emplace(key, m_entries.begin());
  m_byte_size += m_entries.front().byte_size;

  // Dropping a value that is in use would free nothing.
  for (auto next = m_entries.end(); m_byte_size > s_max_bytes && std::prev(next) != m_entries.begin();) {
    const auto oldest = std::prev(next);
    // The entry's own pointer counts as one.
    if (oldest->value.use_count() > 1) {
      next = oldest;
      continue;
    }
    m_byte_size -= oldest->byte_size;
    m_positions.erase(oldest->key);
    dropped.splice(dropped.end(), m_entries, oldest);
  }
}

}  // namespace flx::SDF
