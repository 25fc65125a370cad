/*
 * Stores drawn pattern tiles in a list with the latest used in front, and drops them from the back
 * when 64 tiles or 8 MB would be exceeded. A Tile starts out zeroed, and Add takes over its
 * memory.
 */
#include "PDF/Render/PDFAGG/Caches/TileCache.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"

namespace flx::PDF {

namespace {

constexpr std::size_t s_max_tiles = 64;
constexpr std::uint64_t s_max_bytes = 8 << 20;

}  // namespace

bool TileCache::Key::operator==(const Key& other) const {
  // Colour spaces are compared by object: an equal one held in another object only costs a new
  // tile.
  return pattern == other.pattern && width == other.width && height == other.height &&
         pix_bytes == other.pix_bytes && space.Get() == other.space.Get() && color == other.color &&
         form_space == other.form_space;
}

TileCache::Tile::Tile(const Key& tile_key)
    : key(tile_key),
      size(SurfaceBuffer::StrideOf(key.width, key.pix_bytes) * key.height),
      pixels(MakeZeroedArray<std::uint8_t>(size)) {
  FLX_CHECK_AS(Common::BadAllocException, pixels, "Bad Allocation");
}

Surface TileCache::Tile::GetSurface() {
  return {pixels.get(), SurfaceBuffer::StrideOf(key.width, key.pix_bytes), key.width, key.height,
          key.pix_bytes};
}

TileCache::Tile* TileCache::Find(const Key& key) {
  const auto found =
      std::find_if(m_tiles.begin(), m_tiles.end(), [&](const Tile& tile) { return tile.key == key; });
  if (found == m_tiles.end()) return nullptr;
  // Moves the node itself, so pointers to tiles stay valid.
  m_tiles.splice(m_tiles.begin(), m_tiles, found);
  return &*found;
}

TileCache::Tile& TileCache::Add(Tile tile) {
  // Stops at an empty list: a tile of 10 MB drives out all others and stays until the next Add.
  while (!m_tiles.empty() && (m_tiles.size() >= s_max_tiles || m_bytes + tile.size > s_max_bytes)) {
    m_bytes -= m_tiles.back().size;
    m_tiles.pop_back();
  }
  m_tiles.push_front(std::move(tile));
  m_bytes += m_tiles.front().size;
  return m_tiles.front();
}

}  // namespace flx::PDF
