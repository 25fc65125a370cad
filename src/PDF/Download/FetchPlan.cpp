#include "PDF/Download/FetchPlan.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "PDF/Download/DownloadContext.h"

namespace flx::PDF::Download {

void FetchPlan::Request(DocumentPart part) {
  if (m_done.contains(part) || m_context.IsHalted()) return;
  try {
    const std::vector<ByteRange> ranges = GetRanges(part);
    std::optional<std::uint64_t> missing = RequestRanges(ranges);
    if (!missing && part.type == DownloadEvent::e_page)
      missing = RequestRanges(m_handler.GetPageExtraRanges(part.page));
    if (missing) {
      m_waiters[*missing].insert(part);
      return;
    }
    if (!ranges.empty() && ranges.front().length > 0) m_whole.push_back(part);
  } catch (const Common::Exception&) {
    // Like a part that the hints are silent about, it comes with the end of the download.
  }
  m_done.insert(part);
}

std::vector<ByteRange> FetchPlan::GetRanges(DocumentPart part) const {
  switch (part.type) {
    case DownloadEvent::e_page:
      return m_handler.GetPageRanges(part.page);
    case DownloadEvent::e_thumbnail:
      return {m_handler.GetThumbnailRange(part.page), m_handler.GetThumbnailSharedRange()};
    case DownloadEvent::e_outline:
      return {m_handler.GetOutlineRange()};
    default:
      return {m_handler.GetNamedDestsRange()};
  }
}

std::optional<std::uint64_t> FetchPlan::RequestRanges(const std::vector<ByteRange>& ranges) {
  const std::uint64_t file_length = m_context.GetStore().GetLength();
  std::optional<std::uint64_t> missing;
  for (const auto& [offset, length] : ranges) {
    if (length == 0 || offset >= file_length || m_context.IsHalted()) continue;
    const std::uint64_t last = offset + std::min(length, file_length - offset) - 1;
    m_context.RequestSpan(offset, last);
    for (auto chunk = offset / ChunkStore::s_chunk_size; chunk <= last / ChunkStore::s_chunk_size; ++chunk)
      if (!m_context.IsPresent(chunk)) missing = chunk;
  }
  return missing;
}

void FetchPlan::RequestNext(std::int32_t current_page) {
  const auto page = std::min(static_cast<std::uint32_t>(std::max(current_page, 1)), m_handler.GetPageCount());
  if (std::exchange(m_current_page, page) != page) Restart();
  // The current page may be whole already, and then mustn't wait for a slot to be noticed.
  if (page > 0) Request({DownloadEvent::e_page, page});
  for (; m_context.HasFreeSlot(); ++m_step) {
    const std::optional<DocumentPart> part = GetPartAt(m_step);
    if (!part) return m_context.RequestNext();
    Request(*part);
  }
}

std::optional<DocumentPart> FetchPlan::GetPartAt(std::uint64_t step) const {
  if (step < 2) return DocumentPart{step == 0 ? DownloadEvent::e_named_dests : DownloadEvent::e_outline};
  const std::uint32_t page_count = m_handler.GetPageCount();
  const auto rank = static_cast<std::uint32_t>(step - 2);
  if (rank < page_count) return DocumentPart{DownloadEvent::e_page, GetPageNearCurrent(rank)};
  if (rank - page_count < page_count) return DocumentPart{DownloadEvent::e_thumbnail, rank - page_count + 1};
  return std::nullopt;
}

// From page 7 on: 7, 8, 6, 9, 5, and so on in one direction when the other has ended.
std::uint32_t FetchPlan::GetPageNearCurrent(std::uint32_t rank) const {
  const std::uint32_t before = m_current_page - 1, after = m_handler.GetPageCount() - m_current_page;
  if (rank > 2 * before) return rank + 1;
  if (rank > 2 * after) return m_handler.GetPageCount() - rank;
  return rank % 2 ? m_current_page + (rank + 1) / 2 : m_current_page - rank / 2;
}

void FetchPlan::DataArrived(std::uint64_t chunk) {
  if (const auto waiters = m_waiters.extract(chunk))
    for (const DocumentPart& part : waiters.mapped()) Request(part);
}

DocumentPart FetchPlan::TakeWholePart() {
  const DocumentPart part = m_whole.front();
  m_whole.pop_front();
  return part;
}

}  // namespace flx::PDF::Download
