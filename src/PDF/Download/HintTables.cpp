#include "PDF/Download/HintTables.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/BitStreamReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/XRefTable.h"

namespace flx::PDF::Download {

namespace {

using Bytes = std::span<const std::uint8_t>;
using Column = std::vector<std::uint32_t>;

constexpr const char* s_bad_table = "Bad hint table";
// Columns of no bits need no data, so the size of a table says nothing about the memory that it takes.
constexpr std::uint64_t s_max_references = 16'000'000;

class TableReader {
public:
  explicit TableReader(Bytes data) : m_input(data), m_bits(m_input) {}

  std::uint32_t ReadNumber() { return m_bits.GetSample(32); }
  // How many bits the values of a column have.
  unsigned ReadWidth() {
    const unsigned width = m_bits.GetSample(16);
    FLX_CHECK(width <= 32, s_bad_table);
    return width;
  }
  void Skip(std::uint64_t bytes) {
    for (; bytes > 0; --bytes) m_bits.GetSample(8);
  }
  Column ReadColumn(std::size_t count, unsigned width, bool is_padded = true) {
    Column column(count);
    for (std::uint32_t& value : column) value = m_bits.GetSample(width);
    if (is_padded) m_bits.SkipToByte();
    return column;
  }

private:
  Filters::ExtBufInputFilter m_input;
  Filters::BitStreamReader m_bits;
};

// From the table's start to that of the next one.
Bytes GetTable(Bytes data, std::uint64_t start, const HintOffsets& offsets) {
  FLX_CHECK(start <= data.size(), s_bad_table);
  std::uint64_t end = data.size();
  for (const std::uint64_t other :
       {offsets.shared_objects, offsets.outline, offsets.named_dests, offsets.thumbnails})
    if (other > start) end = std::min(end, other);
  return data.subspan(start, end - start);
}

}  // namespace

bool HintTables::IsPossibleCount(std::uint64_t count, std::uint64_t file_length) {
  return count <= std::min(file_length / 8, SDF::XRefTable::s_max_obj_num);
}

HintTables::HintTables(Bytes data, const HintOffsets& offsets, LinearizationParams params)
    : m_params(std::move(params)) {
  FLX_CHECK(m_params.page_count > 0 && IsPossibleCount(m_params.page_count, m_params.file_length), s_bad_table);
  const std::uint64_t first_page_location = ReadPages(data);
  ReadSharedObjects(GetTable(data, offsets.shared_objects, {}), first_page_location);
  if (offsets.outline) m_outline = ReadGenericTable(GetTable(data, offsets.outline, {}));
  if (offsets.named_dests) m_named_dests = ReadGenericTable(GetTable(data, offsets.named_dests, {}));
  try {
    if (offsets.thumbnails) m_thumbnails = ReadThumbnails(GetTable(data, offsets.thumbnails, offsets));
  } catch (const Common::Exception&) {
    // Pages load just as well without.
  }
}

ByteRange HintTables::Locate(std::uint64_t location, std::uint64_t length) const {
  for (const ByteRange& stream : m_params.hint_streams) {
    if (location >= stream.offset) {
      location += stream.length;
    } else if (location + length > stream.offset) {
      length += stream.length;
    }
  }
  return {location, length};
}

std::uint64_t HintTables::ReadPages(Bytes data) {
  TableReader table(data);
  const std::uint32_t least_obj_count = table.ReadNumber();
  const std::uint64_t first_location = table.ReadNumber();
  const unsigned obj_count_width = table.ReadWidth();
  const std::uint64_t least_length = table.ReadNumber();
  const unsigned length_width = table.ReadWidth();
  // The places of content streams are of no use here, nor are those of the references within them.
  table.Skip(10);
  table.ReadWidth();
  const unsigned reference_count_width = table.ReadWidth();
  const unsigned reference_width = table.ReadWidth();
  table.ReadWidth();
  table.Skip(2);

  const Column obj_counts = table.ReadColumn(m_params.page_count, obj_count_width);
  const Column lengths = table.ReadColumn(m_params.page_count, length_width);
  std::uint64_t location = first_location;
  std::uint32_t obj_num = m_params.first_page_obj_num;
  for (std::size_t i = 0; i < lengths.size(); ++i) {
    m_pages.push_back({Locate(location, least_length + lengths[i]), obj_num});
    location += least_length + lengths[i];
    // The objects of the first page have the highest numbers.
    obj_num = i == 0 ? 1 : obj_num + least_obj_count + obj_counts[i];
  }

  m_reference_bounds = {0};
  for (const std::uint64_t count : table.ReadColumn(m_params.page_count, reference_count_width)) {
    FLX_CHECK(m_reference_bounds.back() + count <= s_max_references, s_bad_table);
    m_reference_bounds.push_back(static_cast<std::uint32_t>(m_reference_bounds.back() + count));
  }
  m_references = table.ReadColumn(m_reference_bounds.back(), reference_width);
  return first_location;
}

void HintTables::ReadSharedObjects(Bytes data, std::uint64_t first_page_location) {
  TableReader table(data);
  table.Skip(4);
  const std::uint64_t section_location = table.ReadNumber();
  const std::uint32_t first_page_group_count = table.ReadNumber();
  const std::uint32_t group_count = table.ReadNumber();
  table.ReadWidth();
  const std::uint64_t least_length = table.ReadNumber();
  const unsigned length_width = table.ReadWidth();
  FLX_CHECK(IsPossibleCount(group_count, m_params.file_length), s_bad_table);

  std::uint64_t location = first_page_location;
  for (const std::uint32_t length : table.ReadColumn(group_count, length_width)) {
    if (m_groups.size() == first_page_group_count) location = section_location;
    m_groups.push_back(Locate(location, least_length + length));
    location += least_length + length;
  }
  // Nobody needs the signatures, but a table that lacks them isn't to be trusted.
  for (const std::uint64_t has_signature : table.ReadColumn(group_count, 1)) table.Skip(16 * has_signature);
}

ByteRange HintTables::ReadGenericTable(Bytes data) const {
  TableReader table(data);
  table.Skip(4);
  const std::uint64_t location = table.ReadNumber();
  table.Skip(4);
  return Locate(location, table.ReadNumber());
}

std::vector<HintTables::Section> HintTables::ReadThumbnails(Bytes data) const {
  constexpr std::uint64_t header_size = 42;
  TableReader table(data);
  std::uint32_t obj_num = table.ReadNumber();
  std::uint64_t location = table.ReadNumber();
  const std::uint64_t count = table.ReadNumber();
  const unsigned gap_width = table.ReadWidth();
  const std::uint64_t least_length = table.ReadNumber();
  const unsigned length_width = table.ReadWidth();
  const std::uint32_t least_obj_count = table.ReadNumber();
  const unsigned obj_count_width = table.ReadWidth();
  table.Skip(16);
  FLX_CHECK(count <= m_params.page_count, s_bad_table);

  // Some writers leave no padding between these columns.
  std::uint64_t padded_size = header_size;
  for (const unsigned width : {gap_width, obj_count_width, length_width})
    padded_size += (count * width + 7) / 8;
  const bool is_padded = padded_size <= data.size();
  const Column gaps = table.ReadColumn(count, gap_width, is_padded);
  const Column obj_counts = table.ReadColumn(count, obj_count_width, is_padded);
  const Column lengths = table.ReadColumn(count, length_width, is_padded);

  std::vector<Section> thumbnails;
  for (std::size_t i = 0; i < count; ++i) {
    FLX_CHECK(thumbnails.size() + gaps[i] < m_params.page_count, s_bad_table);
    thumbnails.resize(thumbnails.size() + gaps[i]);
    thumbnails.push_back({Locate(location, least_length + lengths[i]), obj_num});
    location += least_length + lengths[i];
    obj_num += least_obj_count + obj_counts[i];
  }
  return thumbnails;
}

std::vector<ByteRange> HintTables::GetPageRanges(std::uint32_t page) const {
  if (page == 0 || page > m_pages.size()) return {};
  std::vector<ByteRange> ranges;
  const auto add = [&](const ByteRange& range) {
    if (range.offset + range.length > m_params.file_length) return;
    if (ranges.empty() || ranges.back().offset + ranges.back().length != range.offset)
      return ranges.push_back(range);
    ranges.back().length += range.length;
  };
  add(m_pages[page - 1].range);
  for (std::uint32_t i = m_reference_bounds[page - 1]; i < m_reference_bounds[page]; ++i) {
    if (m_references[i] >= m_groups.size()) return {};
    add(m_groups[m_references[i]]);
  }
  return ranges;
}

std::uint32_t HintTables::GetPageObjNum(std::uint32_t page) const {
  return page > 0 && page <= m_pages.size() ? m_pages[page - 1].obj_num : 0;
}

HintTables::Section HintTables::GetThumbnail(std::uint32_t page) const {
  return page > 0 && page <= m_thumbnails.size() ? m_thumbnails[page - 1] : Section();
}

}  // namespace flx::PDF::Download
