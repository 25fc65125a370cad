/*
 * Presents a download that is still running as a seekable memory filter. The buffer spans the
 * whole file from the start, and Process waits for the chunk at the position before it reports
 * bytes as readable. The downloader and its iterators share one context but have positions of
 * their own.
 */
#include "PDF/Download/Downloader.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/SeekTarget.h"

namespace flx::PDF::Download {

DownloadReader::DownloadReader(std::shared_ptr<DownloadContext> context)
    : MemoryFilter(0, true), mp_context(std::move(context)) {
  UseBuffer(mp_context->GetStore().GetData(), mp_context->GetStore().GetLength());
  MoveTo(0);
}

void DownloadReader::MoveTo(std::uint64_t offset) {
  mp_position = mp_buf_begin + offset;
  m_end = offset + std::min(m_limit, BufSize() - offset);
  m_available = 0;
  m_count = 0;
}

void DownloadReader::ResetBuffer() { MoveTo(0); }

std::uint64_t DownloadReader::SetStreamLength(std::uint64_t length) {
  m_limit = length;
  m_end = Offset() + std::min(length, BufSize() - Offset());
  m_available = std::min(m_available, length);
  return m_available;
}

void DownloadReader::Seek(std::int64_t offset, SeekOrigin origin) {
  // A negative result would wrap to a huge value and fail the same test. The end itself is a valid
  // target, for which RequestSpan asks for nothing.
  const auto target = static_cast<std::uint64_t>(Filters::SeekTarget(offset, origin, Offset(), BufSize()));
  if (target > BufSize()) {
    throw Common::Exception("mp_begin<=mp_buf_end && mp_begin>=mp_buf_begin", __LINE__, __FILE__,
                            GetSeekName(), "File seek failed.");
  }
  MoveTo(target);
  mp_context->RequestSpan(target, target);
}

std::uint64_t DownloadReader::Process() {
  const std::uint64_t offset = Offset();
  if (offset >= m_end) return 0;
  mp_context->WaitForChunk(offset);
  // Stops at the end of this chunk, as the next may be missing: at byte 250000 that leaves 57200
  // bytes.
  return std::min(m_end - offset, ChunkStore::s_chunk_size - offset % ChunkStore::s_chunk_size);
}

DownloadIterator::DownloadIterator(std::shared_ptr<DownloadContext> context)
    : DownloadReader(std::move(context)) {
  // Starts at the end, so Process gives 0 until the position is moved.
  MoveTo(BufSize());
}

std::unique_ptr<Filters::Filter> DownloadIterator::CreateInputIterator() {
  return Filter::CreateInputIterator();  // NOLINT(bugprone-parent-virtual-call)
}

Downloader::Downloader(std::uint64_t file_length, std::unique_ptr<IRangeFetcher> fetcher,
                       const std::string& cache_path, DownloadContext::Observer observer)
    : DownloadReader(std::make_shared<DownloadContext>(file_length, std::move(fetcher), cache_path,
                                                       std::move(observer))) {}

// Iterators may outlive this: they share the context, can still read what is present, and get an
// exception for the rest.
Downloader::~Downloader() { mp_context->Close(); }

std::unique_ptr<Filters::Filter> Downloader::CreateInputIterator() {
  return std::make_unique<DownloadIterator>(mp_context);
}

}  // namespace flx::PDF::Download
