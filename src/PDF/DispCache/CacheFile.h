#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "PDF/DispCache/CacheStorage.h"

namespace flx::PDF {

// Where a build's bytes are counted against the limit of its cache.
class ICacheAccount {
public:
  // Both throw CacheException when the bytes don't fit. The first is for the start of a file.
  virtual void Create(std::uint64_t size) = 0;
  virtual void Resize(std::uint64_t growth) = 0;
  virtual void GiveBack(std::uint64_t size) = 0;

protected:
  ~ICacheAccount() = default;
};

// Making a file takes longer than reading most pages, so the first bytes stay in memory. All do where there
// is no directory. Close may be called from any thread, the rest from one at a time.
class BasicCacheFile {
public:
  static constexpr std::uint64_t s_memory_size = 64 << 10;

  BasicCacheFile(ICacheAccount& account, std::shared_ptr<SDF::TempDirectory> directory, std::string name)
      : m_account(account), m_disk(std::move(directory), std::move(name)) {}

  void Close() { m_disk.Close(); }

protected:
  // For bytes that the account has granted. It gets them back when they can't be had.
  std::shared_ptr<CacheRegion> Grow(std::uint64_t size);
  std::uint64_t GetSize() const { return m_size; }

  ICacheAccount& m_account;
  MemStorage m_memory;

private:
  DiskStorage m_disk;
  std::uint64_t m_size = 0;
};

// The records of a build's display lists, in chunks. The worker writes; readers get the chunks from it.
class ContentCacheFile : public BasicCacheFile {
public:
  // How much is written or read at a time, unless a record is longer.
  static constexpr std::uint64_t s_window_size = 64 << 10;

  struct Range {
    std::shared_ptr<CacheRegion> chunk;
    std::uint64_t begin = 0, end = 0;
  };
  // Holds the bytes that a reader got last.
  class ReadBuffer {
    friend class ContentCacheFile;
    std::shared_ptr<CacheRegion> mp_chunk;
    CacheStorageView m_view;
    std::vector<std::uint8_t> m_copy;
  };

  ContentCacheFile(ICacheAccount& account, std::shared_ptr<SDF::TempDirectory> directory, std::string name,
                   std::uint64_t chunk_size)
      : BasicCacheFile(account, std::move(directory), std::move(name)), m_chunk_size(chunk_size) {}

  // Stands for the next bytes of the last chunk, or of a new one where that is full or has too few.
  std::span<std::uint8_t> GetWriteBuffer(std::uint64_t min_size);
  // That many more bytes of the buffer are written, and go to the chunk.
  Range Commit(std::uint64_t size);
  void EndWriting();

  // Throws CacheException.
  static std::span<const std::uint8_t> GetReadBuffer(const Range& range, ReadBuffer& buffer);

private:
  void AppendChunk(std::uint64_t min_size);
  void EndChunk();

  const std::uint64_t m_chunk_size;
  std::shared_ptr<CacheRegion> mp_chunk;
  std::uint64_t m_written = 0;
  std::unique_ptr<std::uint8_t[]> mp_buffer;
  std::uint64_t m_buffer_size = 0, m_buffer_committed = 0;
};

// The mip levels of a build's images.
class ImageCacheFile : public BasicCacheFile {
public:
  using BasicCacheFile::BasicCacheFile;

  // Throws CacheException.
  std::shared_ptr<CacheRegion> GetMipMapBuffer(std::uint64_t total_size);

private:
  std::uint32_t m_small_buffer_count = 0;
};

}  // namespace flx::PDF
