#include "PDF/DispCache/CacheFile.h"

#include <algorithm>
#include <cassert>

#include "PDF/DispCache/CacheException.h"

namespace flx::PDF {
namespace {

constexpr std::uint64_t s_small_buffer_size = 512;
constexpr std::uint32_t s_max_small_buffers = 5000;

CacheStorageView MapChunk(CacheRegion& chunk, const char* function, const char* message) {
  try {
    return chunk.CreateView();
  } catch (const CacheException&) {
    throw CacheException("boost::interprocess exception", __LINE__, __FILE__, function, message);
  }
}

}  // namespace

std::shared_ptr<CacheRegion> BasicCacheFile::Grow(std::uint64_t size) {
  try {
    const bool uses_disk = m_size + size > s_memory_size && m_disk.IsAvailable();
    std::shared_ptr<CacheRegion> region = uses_disk ? m_disk.Append(size) : m_memory.Append(size);
    m_size += size;
    return region;
  } catch (...) {
    m_account.GiveBack(size);
    throw;
  }
}

std::span<std::uint8_t> ContentCacheFile::GetWriteBuffer(std::uint64_t min_size) {
  if (!mp_chunk || mp_chunk->GetSize() - m_written < std::max<std::uint64_t>(min_size, 1))
    AppendChunk(min_size);
  return {m_write_view.get() + m_written, mp_chunk->GetSize() - m_written};
}

ContentCacheFile::Range ContentCacheFile::Commit(std::uint64_t size) {
  assert(mp_chunk && size <= mp_chunk->GetSize() - m_written);
  m_written += size;
  return {mp_chunk, m_written - size, m_written};
}

void ContentCacheFile::EndWriting() {
  // Pages of memory that were never written don't exist.
  if (mp_chunk && !mp_chunk->IsOnDisk())
    m_account.GiveBack(mp_chunk->GetSize() - CacheStorage::RoundUp(m_written));
  mp_chunk.reset();
  m_write_view.reset();
  m_written = 0;
}

CacheStorageView ContentCacheFile::GetReadBuffer(CacheRegion& chunk) {
  return MapChunk(chunk, "flx::PDF::ContentCacheFile::GetReadBuffer", "Failed to create read mapping");
}

void ContentCacheFile::AppendChunk(std::uint64_t min_size) {
  EndWriting();
  const bool is_first = GetSize() == 0;
  const std::uint64_t usual_size = is_first ? std::min(m_chunk_size, s_memory_size) : m_chunk_size;
  const std::uint64_t size = CacheStorage::RoundUp(std::max(min_size, usual_size));
  is_first ? m_account.Create(size) : m_account.Resize(size);
  std::shared_ptr<CacheRegion> chunk = Grow(size);
  m_write_view =
      MapChunk(*chunk, "flx::PDF::ContentCacheFile::GetWriteBuffer", "Failed to create write mapping");
  mp_chunk = std::move(chunk);
}

std::shared_ptr<CacheRegion> ImageCacheFile::GetMipMapBuffer(std::uint64_t total_size) {
  if (total_size == 0) {
    throw CacheException("total_size == 0", __LINE__, __FILE__, "flx::PDF::ImageCacheFile::GetMipMapBuffer",
                         "cannot map a zero size buffer");
  }
  const bool is_small = total_size < s_small_buffer_size && m_small_buffer_count < s_max_small_buffers;
  const std::uint64_t size = is_small ? total_size : CacheStorage::RoundUp(total_size);
  m_account.Resize(size);
  m_small_buffer_count += is_small;
  return is_small ? m_memory.Append(size) : Grow(size);
}

}  // namespace flx::PDF
