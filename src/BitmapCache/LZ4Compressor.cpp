/*
 * Swaps a bitmap's pixels between raw bytes and a tagged LZ4 block, in place. Both directions
 * build the new bytes in a fresh buffer and hand it to SetPixels last, so a Decompress that
 * returns false leaves the bitmap as it was. The stored form doesn't hold the raw size, so
 * Decompress works it out from the bitmap's dimensions.
 */
#include "BitmapCache/LZ4Compressor.h"

#include <cstring>
#include <utility>

#include <lz4.h>

#include "Common/Exception.h"

namespace flx::Common {

namespace {

constexpr std::uint8_t s_tag[] = {0x02, 0x21, 0x4C, 0x18};

using Buffer = std::shared_ptr<std::uint8_t[]>;

// The order matters: raw_size needs the old byte_size, pixels needs the buffer before it is moved,
// and replacing the owner may free the old pixels. When 20000 raw bytes become 3004, raw_size is
// 20000 and byte_size 3004.
void SetPixels(CachedBitmap& bitmap, Buffer buffer, std::uint64_t size, bool is_compressed) {
  bitmap.raw_size = is_compressed ? bitmap.byte_size : size;
  bitmap.pixels = buffer.get();
  bitmap.byte_size = size;
  bitmap.is_compressed = is_compressed;
  bitmap.owner = std::move(buffer);
}

const char* AsChars(const std::uint8_t* bytes) { return reinterpret_cast<const char*>(bytes); }
char* AsChars(std::uint8_t* bytes) { return reinterpret_cast<char*>(bytes); }

}  // namespace

void LZ4Compressor::Compress(CachedBitmap& bitmap) const {
  FLX_CHECK(bitmap.byte_size <= s_max_raw_size, "The bitmap is too large to be cached");
  const int raw_size = static_cast<int>(bitmap.byte_size);
  // With room for the worst case, LZ4 can't fail for lack of space.
  const int room = LZ4_compressBound(raw_size);
  Buffer buffer = std::make_shared_for_overwrite<std::uint8_t[]>(sizeof s_tag + room);
  std::memcpy(buffer.get(), s_tag, sizeof s_tag);
  const int size =
      LZ4_compress_default(AsChars(bitmap.pixels), AsChars(&buffer[sizeof s_tag]), raw_size, room);
  SetPixels(bitmap, std::move(buffer), sizeof s_tag + size, true);
}

bool LZ4Compressor::Decompress(CachedBitmap& bitmap) const {
  const std::uint64_t pixel_count = std::uint64_t{bitmap.width} * bitmap.height;
  // The pixel count is tested first so that the product can't wrap.
  if (pixel_count > s_max_raw_size || pixel_count * bitmap.bytes_per_pixel > s_max_raw_size) return false;
  if (bitmap.byte_size < sizeof s_tag || bitmap.byte_size > LZ4_MAX_INPUT_SIZE) return false;
  if (std::memcmp(bitmap.pixels, s_tag, sizeof s_tag) != 0) return false;

  const int raw_size = static_cast<int>(pixel_count * bitmap.bytes_per_pixel);
  const int size = static_cast<int>(bitmap.byte_size - sizeof s_tag);
  Buffer buffer = std::make_shared_for_overwrite<std::uint8_t[]>(raw_size);
  // A block that yields fewer bytes is refused too, since the rest of the buffer is uninitialised:
  // 100 by 50 pixels of 4 bytes must give exactly 20000.
  if (LZ4_decompress_safe(AsChars(bitmap.pixels + sizeof s_tag), AsChars(buffer.get()), size, raw_size) !=
      raw_size)
    return false;
  SetPixels(bitmap, std::move(buffer), raw_size, false);
  return true;
}

}  // namespace flx::Common
