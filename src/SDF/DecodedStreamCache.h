#pragma once
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <typeindex>
#include <utility>

namespace flx::SDF {
class Obj;

// What was made from the data of a document's streams at some cost, such as font programs and CMaps. It
// outlasts the shared resources that use it, which are dropped as soon as a page has a few dozen. Any thread
// may use it.
class DecodedStreamCache {
public:
  // Beyond this, values that nobody uses go, those longest out of use first.
  static constexpr std::size_t s_max_bytes = 16 << 20;

  // The value that the stream's document has, or the one that `decode` makes now; no lock is held meanwhile.
  // Null is kept like any other value, and those tell their size with `GetByteSize`.
  template <class T, class Decode>
  static std::shared_ptr<const T> Get(const Obj& stream, const Decode& decode) {
    DecodedStreamCache* const cache = GetCacheOf(stream);
    if (!cache) return decode();
    const Key key = MakeKey(stream, typeid(T));
    if (const std::optional<Value> found = cache->Find(key)) return std::static_pointer_cast<const T>(*found);
    const std::shared_ptr<const T> value = decode();
    cache->Keep(key, value, value ? value->GetByteSize() : 0);
    return value;
  }

private:
  using Key = std::pair<std::uint64_t, std::type_index>;
  using Value = std::shared_ptr<const void>;
  struct Entry {
    Key key;
    Value value;
    std::size_t byte_size;
  };

  static DecodedStreamCache* GetCacheOf(const Obj& stream);
  static Key MakeKey(const Obj& stream, std::type_index type);
  std::optional<Value> Find(const Key& key);
  void Keep(const Key& key, Value value, std::size_t byte_size);

  std::mutex m_mutex;
  // The one used last comes first.
  std::list<Entry> m_entries;
  std::map<Key, std::list<Entry>::iterator> m_positions;
  std::size_t m_byte_size = 0;
};

}  // namespace flx::SDF
