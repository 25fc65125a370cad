/*
 * Opens a file that consists of an index, a block of names and a block of data, and gives out its
 * items by name. The constructor checks the three records, maps names to places within chunks and
 * works out where each chunk ends, but unpacks nothing. FindItem looks up the place and has
 * GetChunk unpack the chunk at its first use. Unpacked chunks are kept until the container goes,
 * so the spans given out stay valid that long.
 */
#include "Layout/Fonts/ChunkedFileContainer.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include <zlib.h>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/LZMADecode.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Layout {

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::size_t s_number_size = 4, s_entry_size = 16;

[[noreturn]] void Refuse() {
  throw Common::Exception("pair.second.empty()", __LINE__, __FILE__,
                          "flx::Layout::ChunkedFileContainer::ChunkedFileContainer",
                          "unexpected data: compressed chunks not in correct format");
}

std::uint32_t ReadNumber(Bytes bytes, std::size_t offset) {
  if (offset + s_number_size > bytes.size()) Refuse();
  std::uint32_t number = 0;
  // The lowest byte comes first: 01 02 00 00 gives 0x201.
  for (std::size_t i = s_number_size; i-- > 0;) number = number << 8 | bytes[offset + i];
  return number;
}

// Takes the first record off the bytes: its length, its data up to a multiple of four bytes, and their CRC.
Bytes ReadBufferPlusCRC(Bytes& bytes) {
  const std::size_t length = ReadNumber(bytes, 0);
  // A length of 5 takes 8 bytes with its padding, so the CRC stands at 12 and the next record
  // begins at 16.
  const std::size_t crc_offset = s_number_size + (length + 3) / 4 * 4;
  // Must come before the subspan, since reading the CRC behind the data also proves that the data
  // lie within the bytes.
  const std::uint32_t expected_crc = ReadNumber(bytes, crc_offset);
  const Bytes data = bytes.subspan(s_number_size, length);
  const std::uint32_t crc_check = crc32_z(0, data.data(), data.size());
  FLX_CHECK(crc_check == expected_crc, "CRC check failed, bad chunked data");
  bytes = bytes.subspan(crc_offset + s_number_size);
  return data;
}

std::string_view ReadName(Bytes names, std::uint32_t offset) {
  if (offset >= names.size()) Refuse();
  const Bytes rest = names.subspan(offset);
  const auto end = std::find(rest.begin(), rest.end(), 0);
  if (end == rest.end()) Refuse();
  return {reinterpret_cast<const char*>(rest.data()), static_cast<std::size_t>(end - rest.begin())};
}

enum Method : std::uint8_t { e_stored, e_flate, e_lzma };

std::vector<std::uint8_t> Unpack(Bytes chunk, std::size_t size) {
  auto packed = std::make_unique<Filters::ExtBufInputFilter>(chunk.subspan(1));
  std::unique_ptr<Filters::Filter> data;
  if (chunk[0] == e_flate) {
    data = std::make_unique<Filters::FlateDecode>(std::move(packed));
  } else {
    data = std::make_unique<Filters::LZMADecode>(std::move(packed));
  }
  std::vector<std::uint8_t> unpacked(size);
  unpacked.resize(Filters::FilterReader(*data).Read(unpacked));
  return unpacked;
}

}  // namespace

ChunkedFileContainer::ChunkedFileContainer(Bytes bytes) {
  const Bytes index = ReadBufferPlusCRC(bytes), names = ReadBufferPlusCRC(bytes),
              data = ReadBufferPlusCRC(bytes);
  if (!bytes.empty()) Refuse();
  for (std::size_t entry = 0; entry + s_entry_size <= index.size(); entry += s_entry_size) {
    const Item item = {ReadNumber(index, entry + 4), ReadNumber(index, entry + 8),
                       ReadNumber(index, entry + 12)};
    if (item.chunk_offset > data.size()) Refuse();
    // Of two items with one name the later counts.
    m_items[ReadName(names, ReadNumber(index, entry))] = item;
    Chunk& chunk = m_chunks[item.chunk_offset];
    // Unpack takes this as the size to make: items at 0 with 100 bytes and at 100 with 50 give
    // 150.
    chunk.used_size = std::max(chunk.used_size, std::size_t{item.offset} + item.length);
  }
  for (auto chunk = m_chunks.begin(); chunk != m_chunks.end(); ++chunk) {
    // Chunks have no stored length. The map sorts them by offset, so with 800 bytes of data the
    // chunks at 0 and 500 get 500 and 300.
    const auto next = std::next(chunk);
    const std::size_t end = next == m_chunks.end() ? data.size() : next->first;
    chunk->second.packed = data.subspan(chunk->first, end - chunk->first);
  }
}

Bytes ChunkedFileContainer::FindItem(std::string_view name) {
  const auto found = m_items.find(name);
  if (found == m_items.end()) return {};
  const Item& item = found->second;
  const Bytes chunk = GetChunk(m_chunks.at(item.chunk_offset));
  const bool is_whole = std::uint64_t{item.offset} + item.length <= chunk.size();
  return is_whole ? chunk.subspan(item.offset, item.length) : Bytes();
}

Bytes ChunkedFileContainer::GetChunk(Chunk& chunk) {
  if (chunk.packed.empty()) return {};
  const std::uint8_t method = chunk.packed[0];
  // Any other method byte counts as stored.
  if (method != e_flate && method != e_lzma) return chunk.packed.subspan(1);
  if (!chunk.is_unpacked) {
    constexpr std::size_t max_unpacked_size = 256 << 20;
    // The limit holds for the chunks together. The difference can't wrap, as no more is added than
    // was left.
    if (chunk.used_size > max_unpacked_size - m_unpacked_size) return {};
    chunk.unpacked = Unpack(chunk.packed, chunk.used_size);
    chunk.is_unpacked = true;
    m_unpacked_size += chunk.unpacked.size();
  }
  return chunk.unpacked;
}

}  // namespace flx::Layout
