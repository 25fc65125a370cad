/*
 * Builds the hint tables of a linearized PDF and writes them as one Flate-compressed stream.
 * WriteHintStream fills HintTables table by table, and its size before a table is the offset that
 * the stream's dictionary gives for it. The page table comes first, at offset 0, and needs no
 * entry. A table consists of a header of fixed widths, mostly followed by columns packed into as
 * few bits as their largest value needs. Lengths and offsets come from running sums over the
 * object lengths.
 */
#include "PDF/Linearization/HintStream.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <numeric>

#include "Filters/BitStreamWriter.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Linearization/LinInfo.h"
#include "SDF/Dict.h"
#include "SDF/Write/DocWriter.h"

namespace flx::SDF::lindetail {

namespace {

using Column = std::vector<std::uint64_t>;

// Passes the bytes of the bit stream on to the filter writer. The width is fixed for each
// instance, so a new one is made for every column.
class BitStreamFltWriter final : public Filters::BitStreamWriterBase {
public:
  BitStreamFltWriter(Filters::FilterWriter& writer, unsigned bits_per_value)
      : BitStreamWriterBase(bits_per_value), m_writer(writer) {}

protected:
  void PutByte(std::uint8_t byte) override { m_writer.WriteUChar(byte); }

private:
  Filters::FilterWriter& m_writer;
};

// Values of a table, stored as what they exceed the least one by.
struct Deltas {
  // For 500, 510 and 503 the least is 500 and the width 4, as the largest difference is 10. Equal
  // values have width 0 and take no room beyond the header. No values at all leave both at 0.
  explicit Deltas(const Column& values) {
    if (values.empty()) return;
    const auto [smallest, largest] = std::ranges::minmax(values);
    least = smallest;
    width = static_cast<unsigned>(std::bit_width(largest - smallest));
  }
  std::uint64_t least = 0;
  unsigned width = 0;
};

class HintTables {
public:
  HintTables(const LinInfo& info, const std::vector<std::uint64_t>& lengths, std::uint64_t position);

  void WritePages();
  void WriteSharedObjects();
  void WriteThumbnails();
  // Outlines and named destinations.
  void WriteObjs(const ObjRange& objs);
  std::uint64_t GetSize() { return m_writer.Tell(); }
  std::vector<std::uint8_t> Compress();

private:
  void Write(std::uint64_t value, unsigned width);
  template <class Values>
  void WriteColumn(const Values& values, std::uint64_t least, unsigned width);
  void WriteZeros(std::size_t count, unsigned width);
  // Where the object would lie if the file had no hint stream.
  std::uint64_t GetOffset(std::uint32_t obj_num) const;
  std::uint64_t GetLength(const ObjRange& objs) const;

  const LinInfo& m_info;
  // Of all objects before each number.
  std::vector<std::uint64_t> m_sums;
  // Where the objects of the first page begin, again without the hint stream.
  const std::uint64_t m_position;
  // Must be declared before the writer, which is constructed on top of it.
  Filters::MemoryFilter m_output;
  Filters::FilterWriter m_writer;
};

HintTables::HintTables(const LinInfo& info, const std::vector<std::uint64_t>& lengths, std::uint64_t position)
    : m_info(info),
      m_sums(lengths.size() + 1),
      m_position(position),
      m_output(4096, false),
      m_writer(m_output) {
  // Lengths of 10, 20 and 5 give the sums 0, 10, 30 and 35. The extra element lets a range end
  // behind the last object.
  std::partial_sum(lengths.begin(), lengths.end(), m_sums.begin() + 1);
}

std::uint64_t HintTables::GetLength(const ObjRange& objs) const {
  // Takes two lookups, however many objects the range has. With the sums 0, 10, 30 and 35, objects
  // 1 and 2 have 35 - 10 = 25 bytes. An empty range gives 0.
  return m_sums[objs.GetEnd()] - m_sums[objs.first];
}

std::uint64_t HintTables::GetOffset(std::uint32_t obj_num) const {
  const ObjRange& first_page = m_info.page_sections[0];
  // The file starts with the first page's objects, although they have the highest numbers, and the
  // lower ones follow. With lengths of 10, 20, 5 and 7 and a first page of objects 2 and 3, object
  // 3 lies 5 bytes behind the position and object 1 lies 12 + 10 = 22 behind it.
  if (obj_num >= first_page.first) return m_position + m_sums[obj_num] - m_sums[first_page.first];
  return m_position + GetLength(first_page) + m_sums[obj_num];
}

void HintTables::Write(std::uint64_t value, unsigned width) {
  BitStreamFltWriter bits(m_writer, width);
  bits.WriteBits(static_cast<std::uint32_t>(value));
  bits.Flush();
}

template <class Values>
void HintTables::WriteColumn(const Values& values, std::uint64_t least, unsigned width) {
  // Readers take the least value for all rows when the header says width 0, so there is nothing to
  // store.
  if (width == 0) return;
  BitStreamFltWriter bits(m_writer, width);
  for (const std::uint64_t value : values) bits.WriteBits(static_cast<std::uint32_t>(value - least));
  // Columns start at whole bytes: three values of 4 bits take 2 bytes.
  bits.Flush();
}

void HintTables::WriteZeros(std::size_t count, unsigned width) {
  // Rounds up to whole bytes as a column does. Five values of 3 bits are 15 bits, hence 2 bytes.
  for (std::size_t size = (count * width + 7) / 8; size > 0; --size) m_writer.WriteUChar(0);
}

void HintTables::WritePages() {
  Column counts, lengths, ref_counts;
  std::vector<std::uint32_t> refs;
  for (const ObjRange& page : m_info.page_sections) {
    counts.push_back(page.count);
    lengths.push_back(GetLength(page));
  }
  // The references of all pages form one column without separators. Readers split it by the
  // counts, so both must be in page order.
  for (const std::vector<std::uint32_t>& page_refs : m_info.page_refs) {
    ref_counts.push_back(page_refs.size());
    refs.insert(refs.end(), page_refs.begin(), page_refs.end());
  }
  const Deltas count_deltas(counts), length_deltas(lengths);
  // These counts are stored as they are, without a least value. The maximum requires at least one
  // page.
  const auto ref_count_width = static_cast<unsigned>(std::bit_width(std::ranges::max(ref_counts)));
  // Wide enough for any row that WriteSharedObjects writes. Ten objects of the first page and six
  // shared ones need 5 bits, the width of 16.
  const auto ref_width = static_cast<unsigned>(
      std::bit_width(std::uint64_t{m_info.page_sections[0].count} + m_info.shared.count));
  constexpr unsigned fraction_width = 4, fraction_denominator = 8;

  Write(count_deltas.least, 32);
  Write(m_position, 32);
  Write(count_deltas.width, 16);
  Write(length_deltas.least, 32);
  Write(length_deltas.width, 16);
  // Nobody uses the places of the content streams, so they are said to fill the page.
  Write(0, 32);
  Write(0, 16);
  Write(0, 32);
  Write(length_deltas.width, 16);
  Write(ref_count_width, 16);
  Write(ref_width, 16);
  Write(fraction_width, 16);
  Write(fraction_denominator, 16);

  WriteColumn(counts, count_deltas.least, count_deltas.width);
  WriteColumn(lengths, length_deltas.least, length_deltas.width);
  WriteColumn(ref_counts, 0, ref_count_width);
  WriteColumn(refs, 0, ref_width);
  // These zeros take the room that the header's widths promise, first for each reference and then
  // for each page.
  WriteZeros(refs.size(), fraction_width);
  WriteZeros(lengths.size(), length_deltas.width);
}

void HintTables::WriteSharedObjects() {
  const ObjRange& first_page = m_info.page_sections[0];
  const ObjRange& shared = m_info.shared;
  Column lengths;
  // The rows are the first page's objects, followed by the shared ones. References of pages count
  // on this order.
  for (const ObjRange& objs : {first_page, shared})
    for (std::uint32_t i = objs.first; i < objs.GetEnd(); ++i) lengths.push_back(GetLength({i, 1}));
  const Deltas deltas(lengths);

  Write(shared.count ? shared.first : 1, 32);
  Write(shared.count ? GetOffset(shared.first) : 0, 32);
  Write(first_page.count, 32);
  // Includes the first page's rows: with 10 of them and 6 shared objects, the header says 10 and
  // then 16.
  Write(lengths.size(), 32);
  // Each object is a group of its own, without a signature.
  Write(0, 16);
  Write(deltas.least, 32);
  Write(deltas.width, 16);
  WriteColumn(lengths, deltas.least, deltas.width);
  // One bit for each row says that no signature follows.
  WriteZeros(lengths.size(), 1);
}

void HintTables::WriteThumbnails() {
  // Of the pages that have one.
  Column skipped_pages, counts, lengths;
  std::uint64_t skipped = 0;
  std::uint32_t first = 0;
  for (const ObjRange& thumbnail : m_info.thumbnails) {
    if (thumbnail.count == 0) {
      ++skipped;
      continue;
    }
    if (counts.empty()) first = thumbnail.first;
    // Counts the pages without a thumbnail since the last one that had one. If only the third and
    // the fifth page have one, the values are 2 and 1. Pages behind the last are not counted.
    skipped_pages.push_back(skipped);
    counts.push_back(thumbnail.count);
    lengths.push_back(GetLength(thumbnail));
    skipped = 0;
  }
  // Needs at least one thumbnail, which WriteHintStream checks before the call.
  const auto skipped_width = static_cast<unsigned>(std::bit_width(std::ranges::max(skipped_pages)));
  const Deltas count_deltas(counts), length_deltas(lengths);

  Write(first, 32);
  Write(GetOffset(first), 32);
  Write(counts.size(), 32);
  Write(skipped_width, 16);
  Write(length_deltas.least, 32);
  Write(length_deltas.width, 16);
  Write(count_deltas.least, 32);
  Write(count_deltas.width, 16);
  // Objects that several thumbnails share count for the first of them.
  for (int i = 0; i < 4; ++i) Write(0, 32);
  WriteColumn(skipped_pages, 0, skipped_width);
  WriteColumn(counts, count_deltas.least, count_deltas.width);
  WriteColumn(lengths, length_deltas.least, length_deltas.width);
}

void HintTables::WriteObjs(const ObjRange& objs) {
  Write(objs.first, 32);
  Write(GetOffset(objs.first), 32);
  Write(objs.count, 32);
  Write(GetLength(objs), 32);
}

std::vector<std::uint8_t> HintTables::Compress() {
  // Bytes may still wait in the writer, and the buffer is read directly below.
  m_writer.Flush();
  auto memory = std::make_unique<Filters::MemoryFilter>(m_output.GetData().size() / 2, false);
  // The encoder takes over the memory, so this reference is the way to the result. It holds as
  // long as the encoder does, hence the copy on return.
  const Filters::MemoryFilter& compressed = *memory;
  Filters::FlateEncode encoder(std::move(memory));
  Filters::FilterWriter writer(encoder);
  writer.WriteBuffer(m_output.GetData());
  // Has to reach through the encoder, or the end of the compressed data would be missing.
  writer.FlushAll();
  return {compressed.GetData().begin(), compressed.GetData().end()};
}

}  // namespace

void WriteHintStream(DocWriter& writer, const LinInfo& info, const std::vector<std::uint64_t>& lengths,
                     std::uint64_t position) {
  HintTables tables(info, lengths, position);
  Dict dict;
  dict.PutName(e_Filter, e_FlateDecode);
  // Must be called right before its table is written. The offsets count uncompressed bytes, as
  // readers apply them after decoding.
  const auto put_offset = [&](StdName key) { dict.PutNumber(key, static_cast<double>(tables.GetSize())); };
  tables.WritePages();
  put_offset(e_S);
  tables.WriteSharedObjects();
  if (std::ranges::any_of(info.thumbnails, [](const ObjRange& thumbnail) { return thumbnail.count > 0; })) {
    put_offset(e_T);
    tables.WriteThumbnails();
  }
  if (info.outlines.count > 0) {
    put_offset(e_O);
    tables.WriteObjs(info.outlines);
  }
  if (info.dests.count > 0) {
    put_offset(e_E);
    tables.WriteObjs(info.dests);
  }
  writer.WriteFileStream(info.hint_stream, dict, tables.Compress());
}

}  // namespace flx::SDF::lindetail
