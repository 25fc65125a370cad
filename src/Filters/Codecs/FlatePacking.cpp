/*
 * Packs and unpacks whole blocks of memory with libdeflate, in one call each and without
 * streaming. PackFlate borrows a compressor that its thread keeps for each level, whereas
 * UnpackFlate makes a decompressor for every call and frees it on return.
 */
#include "Filters/Codecs/FlatePacking.h"

#include <array>
#include <new>

#include <libdeflate.h>

namespace flx::Filters {

namespace {

struct CompressorCloser {
  void operator()(libdeflate_compressor* compressor) const { libdeflate_free_compressor(compressor); }
};

struct DecompressorCloser {
  void operator()(libdeflate_decompressor* decompressor) const { libdeflate_free_decompressor(decompressor); }
};

// Each thread keeps its own: the tables take most of a megabyte, and a small stream costs less than fresh
// memory.
libdeflate_compressor* GetCompressor(int level) {
  thread_local std::array<std::unique_ptr<libdeflate_compressor, CompressorCloser>, 13> compressors;
  // A level outside 0 to 12 throws std::out_of_range here.
  auto& compressor = compressors.at(level);
  if (!compressor) compressor.reset(libdeflate_alloc_compressor(level));
  if (!compressor) throw std::bad_alloc();
  return compressor.get();
}

}  // namespace

PackedBytes PackFlate(std::span<const std::uint8_t> bytes, int level) {
  libdeflate_compressor* const compressor = GetCompressor(level);
  // The bound covers the worst case for this size, so compression can't run out of room.
  const std::size_t room = libdeflate_zlib_compress_bound(compressor, bytes.size());
  auto packed = std::make_unique_for_overwrite<std::uint8_t[]>(room);
  const std::size_t size =
      libdeflate_zlib_compress(compressor, bytes.data(), bytes.size(), packed.get(), room);
  return {std::move(packed), size};
}

std::size_t UnpackFlate(std::span<const std::uint8_t> packed, std::span<std::uint8_t> output) {
  const std::unique_ptr<libdeflate_decompressor, DecompressorCloser> decompressor(
      libdeflate_alloc_decompressor());
  if (!decompressor) throw std::bad_alloc();
  std::size_t size = 0;
  // The size received is that of the packed bytes read, not of the output. Passing null for the
  // output size makes libdeflate demand that the output be filled exactly; fewer bytes are an
  // error too.
  const libdeflate_result result = libdeflate_zlib_decompress_ex(
      decompressor.get(), packed.data(), packed.size(), output.data(), output.size(), &size, nullptr);
  return result == LIBDEFLATE_SUCCESS ? size : 0;
}

}  // namespace flx::Filters
