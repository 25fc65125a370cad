#include "Common/Pixels/BMPBuffer.h"

#include <limits>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

// Positions in the header.
constexpr std::size_t kBitCount = 14, kCompression = 16, kImageSize = 20, kXResolution = 24,
                      kYResolution = 28, kColorsUsed = 32;
constexpr std::size_t kHeaderSize = 40, kFileHeaderSize = 14, kMasksSize = 12;
constexpr std::uint32_t kBitFields = 3;

std::uint32_t ReadUInt32(std::span<const std::uint8_t> bytes, std::size_t position) {
  std::uint32_t value = 0;
  for (std::size_t i = 4; i > 0; --i) value = value << 8 | bytes[position + i - 1];
  return value;
}

void WriteUInt32(std::span<std::uint8_t> bytes, std::size_t position, std::uint64_t value) {
  for (std::size_t i = 0; i < 4; ++i) bytes[position + i] = static_cast<std::uint8_t>(value >> 8 * i);
}

std::uint64_t PaletteSize(std::span<const std::uint8_t> header) {
  const std::uint64_t colors_used = ReadUInt32(header, kColorsUsed);
  const unsigned bit_count = header[kBitCount] | header[kBitCount + 1] << 8;
  const bool has_full_palette = colors_used == 0 && bit_count > 0 && bit_count <= 8;
  return 4 * (has_full_palette ? std::uint64_t{1} << bit_count : colors_used);
}

}  // namespace

std::vector<std::uint8_t> CreateBMPBuffer(std::span<const std::uint8_t> info,
                                          std::span<const std::uint8_t> bits) {
  FLX_CHECK(info.size() >= kHeaderSize, "Bad bitmap header");
  const std::uint64_t info_size = ReadUInt32(info, 0);
  FLX_CHECK(info_size >= kHeaderSize, "Bad bitmap header");

  // Newer headers hold the colour masks themselves, at the place where they follow the old one.
  const std::uint64_t masks_size = ReadUInt32(info, kCompression) == kBitFields ? kMasksSize : 0;
  const std::uint64_t palette = info_size == kHeaderSize ? kHeaderSize + masks_size : info_size;
  const std::uint64_t palette_size = PaletteSize(info);
  FLX_CHECK(palette + palette_size <= info.size() && kHeaderSize + masks_size <= info.size(),
            "Bad bitmap header");
  const std::uint64_t bits_position = kFileHeaderSize + kHeaderSize + masks_size + palette_size;
  const std::uint64_t file_size = bits_position + bits.size();
  FLX_CHECK(file_size <= std::numeric_limits<std::uint32_t>::max(), "Bitmap is too large");

  std::vector<std::uint8_t> file(kFileHeaderSize);
  file.reserve(file_size);
  file[0] = 'B';
  file[1] = 'M';
  WriteUInt32(file, 2, file_size);
  WriteUInt32(file, 10, bits_position);
  file.insert(file.end(), info.data(), info.data() + kHeaderSize + masks_size);
  file.insert(file.end(), info.data() + palette, info.data() + palette + palette_size);
  file.insert(file.end(), bits.begin(), bits.end());

  const std::span<std::uint8_t> header = std::span(file).subspan(kFileHeaderSize);
  WriteUInt32(header, 0, kHeaderSize);
  WriteUInt32(header, kImageSize, bits.size());
  for (std::size_t resolution : {kXResolution, kYResolution}) {
    if (ReadUInt32(header, resolution) == 0) WriteUInt32(header, resolution, 72);
  }
  return file;
}

}  // namespace flx::Common
