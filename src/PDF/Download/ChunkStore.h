#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Platform {
class File;
}

namespace flx::PDF::Download {

// The bytes of a download, which arrive in chunks: in the caller's cache file, in a temporary file or,
// without disk caching, in memory.
//
// A cache file holds the bytes at their own offsets, and behind them a bit for each chunk that is present,
// highest bit first. It lacks the bits while it is in use, so nothing is trusted after a crash.
class ChunkStore {
public:
  static constexpr std::uint64_t s_chunk_size = 102400;

  // The path may be empty. Throws when there is no room for the file.
  ChunkStore(std::uint64_t length, const std::string& cache_path);
  ChunkStore(const ChunkStore&) = delete;
  ChunkStore& operator=(const ChunkStore&) = delete;
  ~ChunkStore();

  std::uint64_t GetLength() const { return m_length; }
  std::uint64_t GetChunkCount() const { return (m_length + s_chunk_size - 1) / s_chunk_size; }
  // Only for reading.
  std::uint8_t* GetData() const { return mp_data; }
  std::string_view GetChunk(std::uint64_t chunk) const;
  // Takes as many bytes as the chunk has. Threads may write different chunks at once.
  void Write(std::uint64_t chunk, std::string_view bytes);

  // The chunks that an earlier download left in the cache file.
  const std::vector<std::uint64_t>& GetCachedChunks() const { return m_cached_chunks; }
  // Notes these for the next download. Nothing may be written afterwards.
  void KeepChunks(const std::vector<std::uint64_t>& chunks) const;

private:
  void OpenCacheFile(const std::string& path);
  void ReadBitmap();
  void MapFile();
  std::uint64_t GetBitmapSize() const { return (GetChunkCount() + 7) / 8; }

  const std::uint64_t m_length;
  std::unique_ptr<Platform::File> mp_file;
  bool m_is_cache = false;
  std::vector<std::uint64_t> m_cached_chunks;
  std::uint8_t* mp_data = nullptr;
};

}  // namespace flx::PDF::Download
