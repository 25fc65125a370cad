#include "Filters/Codecs/FlatePacking.h"

#include <new>

#include <libdeflate.h>

namespace flx::Filters {

namespace {

struct CompressorCloser {
  void operator()(libdeflate_compressor* compressor) const { libdeflate_free_compressor(compressor); }
};

}  // namespace

PackedBytes PackFlate(std::span<const std::uint8_t> bytes, int level) {
  const std::unique_ptr<libdeflate_compressor, CompressorCloser> compressor(
      libdeflate_alloc_compressor(level));
  if (!compressor) throw std::bad_alloc();
  const std::size_t room = libdeflate_zlib_compress_bound(compressor.get(), bytes.size());
  auto packed = std::make_unique_for_overwrite<std::uint8_t[]>(room);
  const std::size_t size =
      libdeflate_zlib_compress(compressor.get(), bytes.data(), bytes.size(), packed.get(), room);
  return {std::move(packed), size};
}

}  // namespace flx::Filters
