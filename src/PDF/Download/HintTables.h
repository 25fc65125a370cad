#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "PDF/Download/RangeFetcher.h"

namespace flx::PDF::Download {

// What the linearization dictionary says (ISO 32000-1, F.3.3).
struct LinearizationParams {
  std::uint64_t file_length = 0;
  std::uint32_t page_count = 0;
  std::uint32_t first_page_obj_num = 0;
  // The primary one, and the overflow stream if there is one.
  std::vector<ByteRange> hint_streams;
};

// Where the tables start in the hint data. All but the first are missing at 0.
struct HintOffsets {
  std::uint64_t shared_objects = 0;
  std::uint64_t outline = 0;
  std::uint64_t named_dests = 0;
  std::uint64_t thumbnails = 0;
};

// The hint tables of a linearized file (ISO 32000-1, F.4). Pages count from 1; those that don't exist have no
// ranges and the object number 0. Nothing says that the answers are true.
class HintTables {
public:
  // Throws when the tables are damaged. A bad thumbnail table only means that there are no thumbnails.
  HintTables(std::span<const std::uint8_t> data, const HintOffsets& offsets, LinearizationParams params);

  // Whether a file of that length can hold so many objects.
  static bool IsPossibleCount(std::uint64_t count, std::uint64_t file_length);

  // The page's own objects, and those that it shares.
  std::vector<ByteRange> GetPageRanges(std::uint32_t page) const;
  std::uint32_t GetPageObjNum(std::uint32_t page) const;
  ByteRange GetThumbnailRange(std::uint32_t page) const { return GetThumbnail(page).range; }
  std::uint32_t GetThumbnailObjNum(std::uint32_t page) const { return GetThumbnail(page).obj_num; }
  ByteRange GetOutlineRange() const { return m_outline; }
  ByteRange GetNamedDestsRange() const { return m_named_dests; }

private:
  struct Section {
    ByteRange range;
    std::uint32_t obj_num = 0;
  };

  // Returns the location of the first page.
  std::uint64_t ReadPages(std::span<const std::uint8_t> data);
  void ReadSharedObjects(std::span<const std::uint8_t> data, std::uint64_t first_page_location);
  ByteRange ReadGenericTable(std::span<const std::uint8_t> data) const;
  std::vector<Section> ReadThumbnails(std::span<const std::uint8_t> data) const;
  // The tables count as if the file had no hint streams.
  ByteRange Locate(std::uint64_t location, std::uint64_t length) const;
  Section GetThumbnail(std::uint32_t page) const;

  LinearizationParams m_params;
  std::vector<Section> m_pages;
  // The shared groups of all pages, one page after the other, and where those of each page start and end.
  std::vector<std::uint32_t> m_references;
  std::vector<std::uint32_t> m_reference_bounds;
  std::vector<ByteRange> m_groups;
  std::vector<Section> m_thumbnails;
  ByteRange m_outline;
  ByteRange m_named_dests;
};

}  // namespace flx::PDF::Download
