/*
 * Writes a ZIP archive entry by entry, with the directory at its end. Data run from the filter's
 * buffer through Encode, which copies or deflates them into m_data, and on through WriteData,
 * which encrypts them if there is a password and puts the header in front. BeginEntry ends the
 * entry before; FinishArchive ends the last one and writes the directory from m_entries. m_offset
 * follows the output's position, so writes and seeks have to go through Write and SeekOutput. An
 * entry that fits in m_data gets its header once; a longer one has it rewritten by FinishEntry.
 */
#include "ZIP/ZIPEncode.h"

#include <algorithm>
#include <ctime>
#include <initializer_list>
#include <stdexcept>

#include <zlib.h>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Platform/Random.h"

namespace flx::Filters::zipencode {
namespace {

constexpr std::uint64_t s_buffer_size = 65536;
// s_buffer_size is a multiple of this, so a full m_data is encrypted without a rest and Deflate
// finds room again.
constexpr std::size_t s_block_size = 16;

// Mark values that stand in a record of 64 bits instead.
constexpr std::uint64_t s_zip64_mark = 0xFFFFFFFF;
constexpr std::uint64_t s_zip64_count_mark = 0xFFFF;
constexpr std::uint16_t s_version = 20;
constexpr std::uint16_t s_zip64_version = 45;

constexpr std::uint32_t s_regular_file = 0x81B40000;  // For anybody to read.

// Packs the date into the upper 16 bits and the time into the lower: midnight on 1 January 1980 is
// 1 << 21 | 1 << 16 = 0x210000.
std::uint32_t GetDosTime() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  if (!localtime_r(&now, &local)) throw std::runtime_error("could not convert calendar time to local time");
  // The year has 7 bits, so 1980 to 2107 is what fits.
  const int year = std::clamp(local.tm_year + 1900, 1980, 2107) - 1980;
  return static_cast<std::uint32_t>(year << 25 | (local.tm_mon + 1) << 21 | local.tm_mday << 16 |
                                    local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2);
}

struct Field {
  std::uint64_t value;
  int size;
};

// Little-endian; a value that is too long gets the mark.
void Append(std::vector<std::uint8_t>& record, std::initializer_list<Field> fields) {
  for (const Field& field : fields) {
    // Two bytes hold at most 0xFFFF, so 70000 is written as FF FF. The size has to be 1 to 8.
    const std::uint64_t largest = ~std::uint64_t{0} >> (64 - 8 * field.size);
    const std::uint64_t value = std::min(field.value, largest);
    for (int i = 0; i < field.size; ++i) record.push_back(static_cast<std::uint8_t>(value >> 8 * i));
  }
}

void Append(std::vector<std::uint8_t>& record, const std::string& text) {
  record.insert(record.end(), text.begin(), text.end());
}

}  // namespace

ZIPEncode::ZIPEncode(std::unique_ptr<Filter> output, int level)
    : BufFilter(std::move(output), s_buffer_size, false), mp_zlib(std::make_unique<z_stream>()) {
  m_available = 0;
  m_data.reserve(s_buffer_size);
  // Negative window bits give raw deflate data without zlib's header and checksum, as ZIP needs
  // them.
  const int result = deflateInit2(mp_zlib.get(), level < 0 ? DefaultCompressionLevel() : std::min(level, 9),
                                  Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
  FLX_CHECK(result == Z_OK, "Error encoding a Flate stream");
}

// Frees zlib's state and writes nothing: without FinishArchive the output has no directory.
ZIPEncode::~ZIPEncode() { deflateEnd(mp_zlib.get()); }

void ZIPEncode::StartOutput() {
  if (m_is_started) return;
  Filter* const output = GetAttachedFilter();
  FLX_CHECK(output, "Output stream is corrupt");
  m_output = FilterWriter(*output);
  // Offsets count from the start of the output, not of the archive: if the output stands at 100,
  // so does the first entry.
  m_offset = output->Tell();
  m_furthest_offset = 0;
  m_is_started = true;
}

void ZIPEncode::SeekOutput(std::uint64_t offset) {
  m_output.Seek(static_cast<std::int64_t>(offset), e_begin);
  m_offset = offset;
}

void ZIPEncode::Write(std::span<const std::uint8_t> bytes) {
  m_output.WriteBuffer(bytes);
  m_offset += bytes.size();
}

void ZIPEncode::BeginEntry(std::string name, Method method) {
  FinishEntry();
  StartOutput();
  FLX_CHECK(name.size() < s_zip64_count_mark, "The entry's name is too long.");
  if (!m_password.empty()) StartCipher(name);
  m_entries.push_back({std::move(name), method, GetDosTime(), 0, 0, 0, m_offset});
  m_data.clear();
  m_is_header_written = false;
  // Drops what the entry before left in zlib, even if it was discarded halfway, and keeps the
  // level.
  if (method == e_deflated) deflateReset(mp_zlib.get());
  ResetBuffer();
  m_is_open = true;
}

void ZIPEncode::StartCipher(const std::string& name) {
  std::uint8_t key[s_block_size];
  for (std::size_t i = 0; i < s_block_size; ++i) {
    key[i] = static_cast<std::uint8_t>(i);
    if (i < m_password.size()) key[i] |= static_cast<std::uint8_t>(m_password[i]);
    // The name's last 16 bytes line up with the key's end: for "a.txt", key[11] to key[15] take
    // the five characters.
    if (name.size() + i >= s_block_size)
      key[i] |= static_cast<std::uint8_t>(name[name.size() + i - s_block_size]);
  }
  Common::AESExpandEncryptKey128(key, m_cipher);
  // WriteData puts this block before the data, since a reader needs it to decrypt them.
  Platform::FillRandom(m_chaining_block);
}

std::uint64_t ZIPEncode::Process() {
  if (!m_is_open) return 0;
  Encode(false);
  return BufSize();
}

// Takes the buffered bytes.
void ZIPEncode::Encode(bool is_last) {
  const std::span<std::uint8_t> data(mp_buf_begin, mp_position);
  mp_position = mp_buf_begin;
  Entry& entry = m_entries.back();
  // That of encrypted data could tell something about them.
  if (m_password.empty())
    entry.crc = static_cast<std::uint32_t>(crc32_z(entry.crc, data.data(), data.size()));
  if (entry.method == e_deflated) {
    Deflate(data, is_last);
    return;
  }
  m_data.insert(m_data.end(), data.begin(), data.end());
  // The last bytes stay in m_data, where FinishEntry can still pad them and learn the size before
  // a short entry's header is written.
  if (!is_last) WriteData();
}

void ZIPEncode::Deflate(std::span<std::uint8_t> data, bool is_last) {
  mp_zlib->next_in = data.data();
  mp_zlib->avail_in = static_cast<uInt>(data.size());
  int result = Z_OK;
  // Input that is used up ends a normal call; the last call goes on until zlib answers
  // Z_STREAM_END.
  while (result == Z_OK && (mp_zlib->avail_in > 0 || is_last)) {
    if (m_data.size() == s_buffer_size) WriteData();
    const std::size_t old_size = m_data.size();
    m_data.resize(s_buffer_size);
    mp_zlib->next_out = m_data.data() + old_size;
    mp_zlib->avail_out = static_cast<uInt>(s_buffer_size - old_size);
    result = deflate(mp_zlib.get(), is_last ? Z_FINISH : Z_NO_FLUSH);
    // Cuts off the room that wasn't used: with 1000 bytes there before and 500 new ones, avail_out
    // is 64036 and the size 1500.
    m_data.resize(s_buffer_size - mp_zlib->avail_out);
  }
  FLX_CHECK(result == (is_last ? Z_STREAM_END : Z_OK), "Error encoding a Flate stream");
}

// Writes what is there. A cipher keeps what fills no block.
void ZIPEncode::WriteData() {
  // In a long entry this header goes out before the sizes and checksum are final; it holds their
  // place until FinishEntry writes it again.
  if (!m_is_header_written) {
    WriteLocalHeader(m_entries.back());
    if (!m_password.empty()) Write(m_chaining_block);
    m_is_header_written = true;
  }
  std::size_t size = m_data.size();
  if (!m_password.empty()) {
    // Of 100 bytes 96 go out, and 4 wait at the front of m_data for the next call.
    size -= size % s_block_size;
    Common::AESEncryptCBC(m_data.data(), m_data.data(), static_cast<std::int32_t>(size), m_chaining_block,
                          m_cipher);
  }
  Write({m_data.data(), size});
  m_data.erase(m_data.begin(), m_data.begin() + static_cast<std::ptrdiff_t>(size));
}

void ZIPEncode::FinishEntry() {
  if (!m_is_open) return;
  m_is_open = false;
  Encode(true);
  m_available = 0;
  Entry& entry = m_entries.back();
  entry.size = Count();
  const std::size_t header_size = 30 + entry.name.size();
  std::size_t iv_size = 0;
  if (!m_password.empty()) {
    // Adds 1 to 16 bytes, each with their number as its value: 100 bytes get 12, and 96 get 16, so
    // the last byte tells a reader how many to drop.
    const std::size_t padding = s_block_size - m_data.size() % s_block_size;
    m_data.insert(m_data.end(), padding, static_cast<std::uint8_t>(padding));
    iv_size = s_block_size;
  }
  if (!m_is_header_written) {
    entry.compressed_size = iv_size + m_data.size();
    WriteData();
    return m_output.ConsumeWindow();
  }
  WriteData();
  const std::uint64_t end = m_offset;
  // With a name of 5 bytes at offset 0 the header takes 35 bytes, so an end of 70035 gives 70000.
  entry.compressed_size = end - entry.offset - header_size;
  SeekOutput(entry.offset);
  // The name is the same and there is no extra field, so the header keeps its length and the data
  // behind it aren't touched.
  WriteLocalHeader(entry);
  SeekOutput(end);
}

void ZIPEncode::DiscardEntry() {
  FLX_CHECK(!m_entries.empty(), "There is no entry to discard.");
  m_is_open = false;
  m_available = 0;
  // The bytes of a discarded entry stay in the output until others overwrite them; FinishArchive
  // needs to know how far they reached.
  m_furthest_offset = std::max(m_furthest_offset, m_offset);
  const std::uint64_t start = m_entries.back().offset;
  if (m_offset != start) SeekOutput(start);
  m_entries.pop_back();
}

void ZIPEncode::WriteLocalHeader(const Entry& entry) {
  std::vector<std::uint8_t> header;
  const bool is_zip64 = std::max(entry.size, entry.compressed_size) >= s_zip64_mark;
  Append(header, {{0x04034B50, 4},
                  {is_zip64 ? s_zip64_version : s_version, 2},
                  {0, 2},
                  {entry.method, 2},
                  {entry.dos_time, 4},
                  {entry.crc, 4},
                  {entry.compressed_size, 4},
                  {entry.size, 4},
                  {entry.name.size(), 2},
                  {0, 2}});
  Append(header, entry.name);
  Write(header);
}

void ZIPEncode::WriteDirectoryEntry(const Entry& entry) {
  std::vector<std::uint8_t> long_values;
  // The format fixes this order and wants just the values whose own field holds the mark. A small
  // file at 5 GiB has one, the offset.
  for (const std::uint64_t value : {entry.size, entry.compressed_size, entry.offset}) {
    if (value >= s_zip64_mark) Append(long_values, {{value, 8}});
  }
  std::vector<std::uint8_t> record;
  const bool is_zip64 = !long_values.empty();
  Append(record, {{0x02014B50, 4},
                  {is_zip64 ? s_zip64_version : s_version, 2},
                  {is_zip64 ? s_zip64_version : s_version, 2},
                  {0, 2},
                  {entry.method, 2},
                  {entry.dos_time, 4},
                  {entry.crc, 4},
                  {entry.compressed_size, 4},
                  {entry.size, 4},
                  {entry.name.size(), 2},
                  {is_zip64 ? long_values.size() + 4 : 0, 2},
                  {0, 6},
                  {s_regular_file, 4},
                  {entry.offset, 4}});
  Append(record, entry.name);
  if (is_zip64) Append(record, {{1, 2}, {long_values.size(), 2}});
  record.insert(record.end(), long_values.begin(), long_values.end());
  Write(record);
}

std::uint64_t ZIPEncode::FinishArchive() {
  if (!GetAttachedFilter()) return 0;
  FinishEntry();
  StartOutput();
  const std::uint64_t start = m_offset;
  for (const Entry& entry : m_entries) WriteDirectoryEntry(entry);
  const std::uint64_t size = m_offset - start;
  std::uint64_t count = m_entries.size();
  const bool is_zip64 = count >= s_zip64_count_mark || start >= s_zip64_mark || size >= s_zip64_mark;

  std::vector<std::uint8_t> end;
  if (is_zip64) {
    // 44 counts the bytes after this length field: 2 + 2 + 8 + 8 + 8 + 8 + 8.
    Append(end, {{0x06064B50, 4},
                 {44, 8},
                 {s_zip64_version, 2},
                 {s_zip64_version, 2},
                 {0, 8},
                 {count, 8},
                 {count, 8},
                 {size, 8},
                 {start, 8}});
    // Nothing of end is written yet, so m_offset is where the zip64 record above will begin.
    Append(end, {{0x07064B50, 4}, {0, 4}, {m_offset, 8}, {1, 4}});
  }
  // All ones, which Append cuts down to the mark of each field's size.
  const auto get_value = [=](std::uint64_t value) { return is_zip64 ? ~std::uint64_t{0} : value; };
  m_comment.resize(std::min<std::size_t>(m_comment.size(), s_zip64_count_mark));
  Append(end, {{0x06054B50, 4},
               {get_value(0), 2},
               {get_value(0), 2},
               {get_value(count), 2},
               {get_value(count), 2},
               {get_value(size), 4},
               {get_value(start), 4},
               {m_comment.size(), 2}});
  Append(end, m_comment);
  Write(end);
  m_output.FlushAll();
  m_is_started = false;
  m_entries.clear();
  m_comment.clear();
  // If a discarded entry reached 9000 and the archive ends at 7000, the result is 7000.
  return m_furthest_offset > m_offset ? m_offset : 0;
}

}  // namespace flx::Filters::zipencode
