/*
 * Writes the cross-reference data of a saved file, either as a table with a trailer or as a stream
 * whose dictionary serves as the trailer. Both forms take their rows from the save record by way
 * of FindRuns and lower file positions by the header offset. The stream form settles its column
 * widths first, since every row needs them, then builds and compresses the rows and writes the
 * object. The trailer's entries are copied into a separate dictionary, so the document's own stays
 * as it is.
 */
#include "SDF/Write/XRefWriter.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/Predictors.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/Dict.h"
#include "SDF/SaveRecord.h"
#include "SDF/Stream.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

// First object number and how many follow each other.
using Run = std::pair<std::size_t, std::size_t>;

// Changed entries 3, 4 and 7 give the runs (3, 2) and (7, 1): a new one starts when the last
// doesn't end right before i. Without changes the list is empty.
std::vector<Run> FindRuns(const SaveRecord& record, std::size_t first, std::size_t last, bool only_changed) {
  if (!only_changed) return {{first, last - first + 1}};
  std::vector<Run> runs;
  for (std::size_t i = first; i <= last; ++i) {
    if (!record.GetAt(i).is_changed) continue;
    if (runs.empty() || runs.back().first + runs.back().second != i) runs.emplace_back(i, 0);
    ++runs.back().second;
  }
  return runs;
}

// With a header at 10, position 1034 becomes 1024. For a compressed object the field holds the
// number of its stream, which must not be shifted.
std::uint64_t GetOffset(const SaveRecord::Entry& entry, std::uint64_t header_offset) {
  return entry.type == Indirect::e_in_use ? entry.offset - header_offset : entry.offset;
}

// How many bytes hold the value. One value of each width stays unused.
std::size_t GetWidth(std::uint64_t value) {
  // 254 takes one byte, 255 two and 65535 three. The limit of 8 also keeps the shift below 64,
  // from where on it would be undefined.
  std::size_t width = 1;
  while (width < 8 && value >= (std::uint64_t{1} << (8 * width)) - 1) ++width;
  return width;
}

// Right-aligned over leading zeros.
void PutDigits(char* field, std::size_t width, std::uint64_t value) {
  char digits[20];
  const auto size =
      static_cast<std::size_t>(std::to_chars(digits, digits + sizeof digits, value).ptr - digits);
  // An offset of 10000000000 or more throws here; the copy below would otherwise start before the
  // field.
  FLX_CHECK(size <= width, "The value does not fit a cross-reference table");
  std::memcpy(field + width - size, digits, size);
}

// 0x1234 with width 3 gives 00 12 34; width 0 adds nothing.
void AppendBigEndian(std::vector<std::uint8_t>& bytes, std::uint64_t value, std::size_t width) {
  while (width-- > 0) bytes.push_back(static_cast<std::uint8_t>(value >> (8 * width)));
}

std::vector<std::uint8_t> Compress(const std::vector<std::uint8_t>& rows, std::size_t row_size) {
  auto memory = std::make_unique<Filters::MemoryFilter>(rows.size() / 4, false);
  // Stays valid after the move, which hands over only the pointer. The encoder owns the filter
  // until the bytes are copied.
  const Filters::MemoryFilter& output = *memory;
  Filters::PNGPredictorEncode encoder(std::make_unique<Filters::FlateEncode>(std::move(memory)), row_size);
  Filters::FilterWriter writer(encoder);
  writer.WriteBuffer(rows);
  writer.FlushAll();
  return {output.GetData().begin(), output.GetData().end()};
}

const Dict& GetDict(const Obj& trailer) {
  const Obj& direct = *trailer.GetDirect();
  return direct.IsStream() ? static_cast<const Stream&>(direct).GetDict() : static_cast<const Dict&>(direct);
}

// Lets the strings ask the document how they are written. Comes last: from then on changes would count as
// changes of the trailer.
void SetOwner(Dict& dict, const Obj& trailer) {
  AssocIndirectVst visitor(trailer.GetOwner());
  dict.Accept(visitor);
}

}  // namespace

void WriteXRefEntry(Filters::FilterWriter& writer, std::uint64_t offset, std::uint32_t generation,
                    bool is_free) {
  // Exactly 20 bytes, so that readers can find an entry by its number. Offset 1234 and generation
  // 0 give "0000001234 00000 n" and the line end.
  char line[] = "0000000000 00000  \r\n";
  PutDigits(line, 10, offset);
  PutDigits(line + 11, 5, generation);
  line[17] = is_free ? 'f' : 'n';
  writer.WriteString(line);
}

void WriteXRefTable(Filters::FilterWriter& writer, const SaveRecord& record, const XRefSection& section) {
  writer.WriteLine("xref");
  for (const auto& [first, count] : FindRuns(record, 0, record.Size() - 1, section.only_changed)) {
    writer.WriteUInt64(first);
    writer.WriteUChar(' ');
    writer.WriteUInt64(count);
    writer.WriteUChar('\r');
    for (std::size_t i = first; i < first + count; ++i) {
      const SaveRecord::Entry& entry = record.GetAt(i);
      // The mask keeps the generation at 65535 or less, which fits the five digits.
      WriteXRefEntry(writer, GetOffset(entry, section.header_offset), entry.generation & 0xFFFF,
                     entry.type == Indirect::e_free);
    }
  }
}

void WriteXRefStream(Filters::FilterWriter& writer, const SaveRecord& record, const Obj& trailer,
                     const XRefSection& section) {
  const std::vector<Run> runs = FindRuns(record, section.first, section.last, section.only_changed);
  std::uint32_t max_generation = 0;
  // Entry 0 is left out here and gets 0 in its row below: its generation, 65535 by the PDF
  // standard, would widen the column for all rows.
  for (const auto& [first, count] : runs)
    for (std::size_t i = std::max<std::size_t>(first, 1); i < first + count; ++i)
      max_generation = std::max(max_generation, record.GetAt(i).generation);
  // The field holds object numbers too.
  const std::size_t width2 = GetWidth(std::max<std::uint64_t>(section.max_offset, record.Size()));
  // The index within an object stream stands in this field too. With a max_offset of 1000000,
  // fewer objects than that and a largest index of 99, the widths are 3 and 1, and a row has 5
  // bytes. If all values are 0, the column is dropped.
  const std::size_t width3 = max_generation == 0 ? 0 : GetWidth(max_generation);
  const std::size_t row_size = 1 + width2 + width3;

  Dict dict;
  std::vector<std::uint8_t> rows;
  const bool is_whole_table = section.first == 0 && section.last + std::size_t{1} == record.Size();
  // Without an Index readers assume one run from 0 up to Size, so any other choice of rows must
  // list its runs.
  Obj* const index = section.only_changed || !is_whole_table ? dict.PutArray(e_Index) : nullptr;
  for (const auto& [first, count] : runs) {
    if (index) {
      index->PushBackNumber(static_cast<double>(first));
      index->PushBackNumber(static_cast<double>(count));
    }
    for (std::size_t i = first; i < first + count; ++i) {
      const SaveRecord::Entry& entry = record.GetAt(i);
      rows.push_back(entry.type);
      AppendBigEndian(rows, GetOffset(entry, section.header_offset), width2);
      AppendBigEndian(rows, i == 0 ? 0 : entry.generation, width3);
    }
  }
  const std::vector<std::uint8_t> data = Compress(rows, row_size);

  dict.PutName(e_Type, e_XRef);
  dict.PutName(e_Filter, e_FlateDecode);
  Obj* const params = dict.PutDict(e_DecodeParms);
  params->PutNumber(e_Columns, static_cast<double>(row_size));
  params->PutNumber(e_Predictor, 12);
  const bool is_part = section.previous != 0 || section.only_changed;
  // Of 100 entries, a section for 0 to 59 with no previous one gives 60, and a section for 60 to
  // 99 with a previous one gives 100.
  dict.PutNumber(
      e_Size, static_cast<double>(is_part ? record.Size() : section.last - section.first + std::size_t{1}));
  Obj* const widths = dict.PutArray(e_W);
  for (const std::size_t width : {std::size_t{1}, width2, width3})
    widths->PushBackNumber(static_cast<double>(width));
  for (const StdName key : {e_Info, e_ID, e_Root, e_Encrypt})
    if (const Obj* const value = trailer.FindObj(key)) dict.PutClone(key, value);
  if (section.previous != 0)
    dict.PutNumber(e_Prev, static_cast<double>(section.previous - section.header_offset));

  SetOwner(dict, trailer);

  writer.WriteUInt64(section.obj_num);
  writer.WriteLine(" 0 obj");
  dict.WriteWith(writer, e_Length, Number(static_cast<double>(data.size())));
  writer.WriteString("\rstream\n");
  writer.WriteBuffer(data);
  writer.WriteString("\nendstream\rendobj\r");
}

void WriteTrailer(Filters::FilterWriter& writer, const SaveRecord& record, const Obj& trailer,
                  const XRefSection& section) {
  Dict dict(GetDict(trailer));
  const bool was_stream = trailer.IsStream();
  // These keys describe the stream that the trailer came from, and would be wrong in a plain
  // trailer.
  if (was_stream)
    for (const StdName key : {e_Type, e_Length, e_W, e_Index, e_Filter, e_DecodeParms}) dict.Erase(key);
  // This and Prev lead to sections of the old file; Prev comes back below if there is a previous
  // section.
  dict.Erase(e_XRefStm);
  dict.Erase(e_Prev);
  dict.PutNumber(e_Size, static_cast<double>(record.Size()));
  if (section.previous != 0)
    dict.PutNumber(e_Prev, static_cast<double>(section.previous - section.header_offset));
  SetOwner(dict, trailer);
  writer.WriteLine("trailer");
  dict.Write(writer);
  writer.WriteUChar('\r');
}

void Indirect::WriteXRefEntry(Filters::FilterWriter& writer) const {
  // Needs the qualified name, since the member hides the free function. The offset goes out as
  // stored, with no header offset taken off.
  SDF::WriteXRefEntry(writer, m_offset, GetGenNum(), IsFree());
}

}  // namespace flx::SDF
