#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "Filters/Bytes.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::Filters {

using ByteVector = std::vector<std::uint8_t>;

// A source whose windows have a chosen size, so that decoders meet their boundaries anywhere.
class ChunkSource final : public BufFilter {
public:
  ChunkSource(ByteVector bytes, std::size_t chunk_size)
      : BufFilter(nullptr, chunk_size, true), m_bytes(std::move(bytes)) {}
  const char* GetName() const override { return "ChunkSource"; }
  void Flush() override {}
  std::uint64_t Process() override {
    const std::size_t size = std::min<std::size_t>(BufSize(), m_bytes.size() - m_offset);
    std::copy_n(m_bytes.begin() + static_cast<std::ptrdiff_t>(m_offset), size, mp_buf_begin);
    m_offset += size;
    return size;
  }

private:
  ByteVector m_bytes;
  std::size_t m_offset = 0;
};

inline std::unique_ptr<Filter> Source(ByteVector bytes, std::size_t chunk_size = 7) {
  return std::make_unique<ChunkSource>(std::move(bytes), chunk_size);
}

inline ByteVector ReadAll(Filter& filter) {
  ByteVector bytes;
  FilterReader(filter).ReadAll(bytes);
  return bytes;
}

// What arrives at the end of a chain once everything is written and flushed.
template <class MakeEncoder>
ByteVector Encode(const ByteVector& input, MakeEncoder&& make_encoder) {
  auto sink = std::make_unique<MemoryFilter>(0, false);
  const MemoryFilter& output = *sink;
  const std::unique_ptr<Filter> encoder = make_encoder(std::move(sink));
  FilterWriter writer(*encoder);
  writer.WriteBuffer(input);
  writer.FlushAll();
  return {output.GetData().begin(), output.GetData().end()};
}

}  // namespace flx::Filters
