/*
 * Places a build's bytes in memory or on disk and keeps its account in step. Records are written
 * to a heap buffer from GetWriteBuffer; Commit moves them to the current chunk and returns their
 * range, which GetReadBuffer later turns back into bytes. Grow expects its bytes to be charged
 * already.
 */
#include "PDF/DispCache/CacheFile.h"

#include <algorithm>
#include <cassert>

#include "PDF/DispCache/CacheException.h"

namespace flx::PDF {
namespace {

constexpr std::uint64_t s_small_buffer_size = 512;
constexpr std::uint32_t s_max_small_buffers = 5000;
// Fewer bytes are read through a view, which serves all the glyphs around them too.
constexpr std::uint64_t s_min_copied_size = 4 << 10;

[[noreturn]] void ThrowUnreadable() {
  throw CacheException("boost::interprocess exception", __LINE__, __FILE__,
                       "flx::PDF::ContentCacheFile::GetReadBuffer", "Failed to create read mapping");
}

}  // namespace

std::shared_ptr<CacheRegion> BasicCacheFile::Grow(std::uint64_t size) {
  try {
    // With 40 KB in the file, 20 KB more stay in memory, but 30 KB would pass the limit of 64 KB
    // and go to disk. The size never shrinks, so later regions go there too.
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
  // Asking for at least one byte replaces a full chunk even when min_size is 0, so the result is
  // never empty.
  if (!mp_chunk || mp_chunk->GetSize() - m_written < std::max<std::uint64_t>(min_size, 1))
    AppendChunk(min_size);
  if (const std::uint64_t size = std::max(min_size, s_window_size); m_buffer_size < size) {
    mp_buffer = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    m_buffer_size = size;
  }
  m_buffer_committed = 0;
  return {mp_buffer.get(), std::min(m_buffer_size, mp_chunk->GetSize() - m_written)};
}

ContentCacheFile::Range ContentCacheFile::Commit(std::uint64_t size) {
  assert(mp_chunk && size <= mp_chunk->GetSize() - m_written);
  // One buffer can be committed in parts. After 100 and then 50 bytes at the start of a chunk, the
  // ranges are 0 to 100 and 100 to 150.
  if (!mp_chunk->Write(m_written, {mp_buffer.get() + m_buffer_committed, size})) {
    throw CacheException("boost::interprocess exception", __LINE__, __FILE__,
                         "flx::PDF::ContentCacheFile::GetWriteBuffer", "Failed to create write mapping");
  }
  m_buffer_committed += size;
  m_written += size;
  return {mp_chunk, m_written - size, m_written};
}

void ContentCacheFile::EndWriting() {
  EndChunk();
  mp_buffer.reset();
  m_buffer_size = 0;
}

// With pages of 4 KB, a memory chunk of 1 MB that holds 10,000 bytes keeps 12,288 charged and
// gives back the rest. A chunk on disk has all its space reserved, so it stays charged in full.
void ContentCacheFile::EndChunk() {
  // Pages of memory that were never written don't exist.
  if (mp_chunk && !mp_chunk->IsOnDisk())
    m_account.GiveBack(mp_chunk->GetSize() - CacheStorage::RoundUp(m_written));
  mp_chunk.reset();
  m_written = 0;
}

std::span<const std::uint8_t> ContentCacheFile::GetReadBuffer(const Range& range, ReadBuffer& buffer) {
  const std::uint64_t size = range.end - range.begin;
  if (range.chunk->IsOnDisk() && size >= s_min_copied_size) {
    // The copy never shrinks, which saves clearing it again when sizes vary; the span below cuts
    // it to the range.
    buffer.m_copy.resize(std::max(buffer.m_copy.size(), size));
    const std::span bytes(buffer.m_copy.data(), size);
    if (!range.chunk->Read(range.begin, bytes)) ThrowUnreadable();
    return bytes;
  }
  if (buffer.mp_chunk != range.chunk) {
    try {
      buffer.m_view = range.chunk->CreateView();
    } catch (const CacheException&) {
      ThrowUnreadable();
    }
    // Set only once the view exists, so after a failure the buffer still holds a matching chunk
    // and view.
    buffer.mp_chunk = range.chunk;
  }
  return {buffer.m_view.get() + range.begin, size};
}

void ContentCacheFile::AppendChunk(std::uint64_t min_size) {
  // Comes first, so that what the old chunk gives back can be used for the new one.
  EndChunk();
  const bool is_first = GetSize() == 0;
  // A first chunk of the usual size must fit the memory limit, or Grow would make a file for it at
  // once.
  std::uint64_t usual_size = is_first ? std::min(m_chunk_size, s_memory_size) : m_chunk_size;
  if (GetSize() >= CacheStorage::s_large_page_size / 2) usual_size = CacheStorage::s_large_page_size;
  const std::uint64_t size = CacheStorage::RoundUp(std::max(min_size, usual_size));
  is_first ? m_account.Create(size) : m_account.Resize(size);
  mp_chunk = Grow(size);
}

std::shared_ptr<CacheRegion> ImageCacheFile::GetMipMapBuffer(std::uint64_t total_size) {
  if (total_size == 0) {
    throw CacheException("total_size == 0", __LINE__, __FILE__, "flx::PDF::ImageCacheFile::GetMipMapBuffer",
                         "cannot map a zero size buffer");
  }
  // Small levels are charged at their true size and bypass Grow, so they don't count towards its
  // memory limit. The cap on their number keeps them below 2,555,000 bytes in all.
  const bool is_small = total_size < s_small_buffer_size && m_small_buffer_count < s_max_small_buffers;
  const std::uint64_t size = is_small ? total_size : CacheStorage::RoundUp(total_size);
  m_account.Resize(size);
  m_small_buffer_count += is_small;
  return is_small ? m_memory.Append(size) : Grow(size);
}

}  // namespace flx::PDF
