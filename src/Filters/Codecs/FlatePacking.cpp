#include "Filters/Codecs/FlatePacking.h"

#include <array>
#include <new>

#include <libdeflate.h>

namespace flx::Filters {

namespace {

struct CompressorCloser {
  void operator()(libdeflate_compressor* compressor) const { libdeflate_free_compressor(compressor); }
};

// Each thread keeps its own: the tables take most of a megabyte, and a small stream costs less than fresh
// memory.
libdeflate_compressor* GetCompressor(int level) {
  thread_local std::array<std::unique_ptr<libdeflate_compressor, CompressorCloser>, 13> compressors;
  auto& compressor = compressors.at(level);
  if (!compressor) compressor.reset(libdeflate_alloc_compressor(level));
  if (!compressor) throw std::bad_alloc();
  return compressor.get();
}

}  // namespace

PackedBytes PackFlate(std::span<const std::uint8_t> bytes, int level) {
  libdeflate_compressor* const compressor = GetCompressor(level);
  const std::size_t room = libdeflate_zlib_compress_bound(compressor, bytes.size());
  auto packed = std::make_unique_for_overwrite<std::uint8_t[]>(room);
  const std::size_t size =
      libdeflate_zlib_compress(compressor, bytes.data(), bytes.size(), packed.get(), room);
  return {std::move(packed), size};
}

}  // namespace flx::Filters
