/*
 * Packs the description of a compressed thumbnail into a fixed record and checks it against the
 * pixel data on the way back. Describe fills the record, Parse copies it out of stored bytes
 * without judging its contents, and MakeBitmap compares it with the data.
 */
#include "BitmapCache/ThumbMetadata.h"

#include <bit>
#include <cstring>

#include <zlib.h>

namespace flx::Common {

// The struct's memory is the stored form, so its size and byte order are fixed: 24 + 8 + 8 + 16 +
// 8 bytes.
static_assert(sizeof(ThumbMetadata) == 64 && std::endian::native == std::endian::little);

ThumbMetadata ThumbMetadata::Describe(const CachedBitmap& compressed, const ThumbToken& token) {
  return {.data_crc = static_cast<std::uint32_t>(crc32_z(0, compressed.pixels, compressed.byte_size)),
          .width = compressed.width,
          .height = compressed.height,
          .stride = compressed.stride,
          .bytes_per_pixel = compressed.bytes_per_pixel,
          .byte_size = compressed.byte_size,
          .compressed_flag = 1,
          .token = token,
          .raw_size = compressed.raw_size};
}

std::optional<ThumbMetadata> ThumbMetadata::Parse(std::string_view record) {
  ThumbMetadata metadata;
  if (record.size() != sizeof metadata) return std::nullopt;
  // Copied, because the record's bytes needn't be aligned for the struct.
  std::memcpy(&metadata, record.data(), sizeof metadata);
  return metadata;
}

std::optional<CachedBitmap> ThumbMetadata::MakeBitmap(std::string_view data) const {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(data.data());
  // Multiplied in 64 bits, a width of 0x40000000 gives 4294967296 and can't pass with a stride of
  // 0.
  if (compressed_flag != 1 || bytes_per_pixel != 4 || stride != std::uint64_t{width} * 4) return std::nullopt;
  if (byte_size != data.size() || data_crc != crc32_z(0, bytes, data.size())) return std::nullopt;
  return CachedBitmap{bytes, width, height, stride, bytes_per_pixel, byte_size, true, nullptr, byte_size};
}

}  // namespace flx::Common
