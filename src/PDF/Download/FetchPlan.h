#pragma once
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "PDF/Download/LinearHandler.h"
#include "PDF/Download/ReportThread.h"

namespace flx::PDF::Download {
class DownloadContext;

// A page, a thumbnail, the outline or the named destinations.
struct DocumentPart {
  auto operator<=>(const DocumentPart&) const = default;
  DownloadEvent::Type type;
  std::uint32_t page = 0;
};

// Decides what to fetch next of a file with hints, and notices which parts have become whole. For one thread.
class FetchPlan {
public:
  FetchPlan(const LinearHandler& handler, DownloadContext& context)
      : m_handler(handler), m_context(context) {}

  // Asks for all that the part lacks.
  void Request(DocumentPart part);
  // Fills the free slots: with the current page, the named destinations, the outline, the pages around the
  // current one, the thumbnails, and then with the rest of the file.
  void RequestNext(std::int32_t current_page);
  // After requests were dropped.
  void Restart() { m_step = 0; }
  void DataArrived(std::uint64_t chunk);
  // Each part once.
  bool HasWholePart() const { return !m_whole.empty(); }
  DocumentPart TakeWholePart();

private:
  std::optional<DocumentPart> GetPartAt(std::uint64_t step) const;
  std::uint32_t GetPageNearCurrent(std::uint32_t rank) const;
  std::vector<ByteRange> GetRanges(DocumentPart part) const;
  // Returns a chunk that is missing, if any is.
  std::optional<std::uint64_t> RequestRanges(const std::vector<ByteRange>& ranges);

  const LinearHandler& m_handler;
  DownloadContext& m_context;
  std::uint32_t m_current_page = 1;
  std::uint64_t m_step = 0;
  // A part waits for one of its chunks, and is looked at again then.
  std::map<std::uint64_t, std::set<DocumentPart>> m_waiters;
  std::set<DocumentPart> m_done;
  std::deque<DocumentPart> m_whole;
};

}  // namespace flx::PDF::Download
