#pragma once
#include <cstdint>
#include <memory>

namespace flx::Common {

// A thumbnail on its way to or from a cache. Copies share the pixels.
struct CachedBitmap {
  // Rows of blue, green, red and alpha, or their compressed form. Null for no picture.
  const std::uint8_t* pixels = nullptr;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t stride = 0;
  std::uint32_t bytes_per_pixel = 0;
  std::uint64_t byte_size = 0;
  bool is_compressed = false;
  // Null when the pixels belong to somebody else.
  std::shared_ptr<const std::uint8_t[]> owner;
  // Set by compressors: the size of the pixels without compression.
  std::uint64_t raw_size = 0;
};

// Both operations leave the result in a new buffer that the bitmap owns. Rows have no gaps between them.
class BitmapCompressor {
public:
  static constexpr std::uint64_t s_max_raw_size = 256 << 20;

  virtual ~BitmapCompressor() = default;
  virtual void Compress(CachedBitmap& bitmap) const = 0;
  // False, and the bitmap stays as it is, when the data don't give a picture of its size.
  [[nodiscard]] virtual bool Decompress(CachedBitmap& bitmap) const = 0;
};

}  // namespace flx::Common
