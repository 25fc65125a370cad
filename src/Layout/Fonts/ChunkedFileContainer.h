#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string_view>
#include <vector>

namespace flx::Layout {

// A file of named items, such as fonts, which are packed in chunks. The file's bytes outlive the container,
// and so do names and items, which point into the two. For one thread at a time.
class ChunkedFileContainer {
public:
  // Throws for a damaged file.
  explicit ChunkedFileContainer(std::span<const std::uint8_t> bytes);
  ChunkedFileContainer(const ChunkedFileContainer&) = delete;
  ChunkedFileContainer& operator=(const ChunkedFileContainer&) = delete;

  // Empty when there is no such item, or not all of it.
  std::span<const std::uint8_t> FindItem(std::string_view name);

private:
  struct Chunk {
    std::span<const std::uint8_t> packed;
    // Up to the end of its last item.
    std::size_t used_size = 0;
    std::vector<std::uint8_t> unpacked;
    bool is_unpacked = false;
  };
  struct Item {
    std::uint32_t chunk_offset, offset, length;
  };

  std::span<const std::uint8_t> GetChunk(Chunk& chunk);

  std::map<std::string_view, Item> m_items;
  std::map<std::uint32_t, Chunk> m_chunks;
  std::size_t m_unpacked_size = 0;
};

}  // namespace flx::Layout
