#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "BitmapCache/CachedBitmap.h"

namespace flx::Common {

// Random, and the same only for thumbnails of one state of one document.
using ThumbToken = std::array<std::uint64_t, 2>;

// What is stored beside a thumbnail's compressed pixels, byte for byte.
struct ThumbMetadata {
  static ThumbMetadata Describe(const CachedBitmap& compressed, const ThumbToken& token);
  // None for a record of the wrong length.
  static std::optional<ThumbMetadata> Parse(std::string_view record);

  std::string_view GetRecord() const { return {reinterpret_cast<const char*>(this), sizeof *this}; }
  // A compressed bitmap that points into the data. None when they aren't the ones described.
  std::optional<CachedBitmap> MakeBitmap(std::string_view data) const;

  std::uint32_t data_crc = 0;
  std::uint32_t reserved = 0;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t stride = 0;
  std::uint32_t bytes_per_pixel = 0;
  std::uint64_t byte_size = 0;
  std::uint8_t compressed_flag = 0;
  std::uint8_t padding[7] = {};
  ThumbToken token = {};
  std::uint64_t raw_size = 0;
};

}  // namespace flx::Common
