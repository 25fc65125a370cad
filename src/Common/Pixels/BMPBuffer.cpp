/*
 * Builds a complete BMP file in memory from a bitmap header with its palette and a separate block
 * of pixel bytes. The sizes that the header announces are checked against the input first; then
 * the parts are appended in file order: file header, 40-byte header, masks, palette, pixels.
 * Fields are patched last, in the copy, so the input stays as it was.
 */
#include "Common/Pixels/BMPBuffer.h"

#include <limits>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

// Positions in the header.
constexpr std::size_t s_bit_count = 14, s_compression = 16, s_image_size = 20, s_x_resolution = 24,
                      s_y_resolution = 28, s_colors_used = 32;
constexpr std::size_t s_header_size = 40, s_file_header_size = 14, s_masks_size = 12;
constexpr std::uint32_t s_bit_fields = 3;

// Little-endian, gathered from the highest byte down: the bytes 40, 0, 0, 0 give 40. The caller
// makes sure that four bytes exist at the position.
std::uint32_t ReadUInt32(std::span<const std::uint8_t> bytes, std::size_t position) {
  std::uint32_t value = 0;
  for (std::size_t i = 4; i > 0; --i) value = value << 8 | bytes[position + i - 1];
  return value;
}

void WriteUInt32(std::span<std::uint8_t> bytes, std::size_t position, std::uint64_t value) {
  for (std::size_t i = 0; i < 4; ++i) bytes[position + i] = static_cast<std::uint8_t>(value >> 8 * i);
}

// In bytes, at 4 per entry. A count of 0 means a full palette at depths of 1 to 8 bits: 8 bits
// give 4 * 256 = 1024, while 24 bits give 0.
std::uint64_t PaletteSize(std::span<const std::uint8_t> header) {
  const std::uint64_t colors_used = ReadUInt32(header, s_colors_used);
  const unsigned bit_count = header[s_bit_count] | header[s_bit_count + 1] << 8;
  const bool has_full_palette = colors_used == 0 && bit_count > 0 && bit_count <= 8;
  return 4 * (has_full_palette ? std::uint64_t{1} << bit_count : colors_used);
}

}  // namespace

std::vector<std::uint8_t> CreateBMPBuffer(std::span<const std::uint8_t> info,
                                          std::span<const std::uint8_t> bits) {
  FLX_CHECK(info.size() >= s_header_size, "Bad bitmap header");
  const std::uint64_t info_size = ReadUInt32(info, 0);
  FLX_CHECK(info_size >= s_header_size, "Bad bitmap header");

  // Newer headers hold the colour masks themselves, at the place where they follow the old one.
  const std::uint64_t masks_size = ReadUInt32(info, s_compression) == s_bit_fields ? s_masks_size : 0;
  const std::uint64_t palette = info_size == s_header_size ? s_header_size + masks_size : info_size;
  const std::uint64_t palette_size = PaletteSize(info);
  // The sums have 64 bits, so large announced sizes can't wrap. The second test matters for a
  // header of, say, 44 bytes with masks: its palette position doesn't prove that the 52 bytes
  // copied below exist.
  FLX_CHECK(palette + palette_size <= info.size() && s_header_size + masks_size <= info.size(),
            "Bad bitmap header");
  const std::uint64_t bits_position = s_file_header_size + s_header_size + masks_size + palette_size;
  const std::uint64_t file_size = bits_position + bits.size();
  FLX_CHECK(file_size <= std::numeric_limits<std::uint32_t>::max(), "Bitmap is too large");

  std::vector<std::uint8_t> file(s_file_header_size);
  file.reserve(file_size);
  file[0] = 'B';
  file[1] = 'M';
  WriteUInt32(file, 2, file_size);
  WriteUInt32(file, 10, bits_position);
  file.insert(file.end(), info.data(), info.data() + s_header_size + masks_size);
  file.insert(file.end(), info.data() + palette, info.data() + palette + palette_size);
  file.insert(file.end(), bits.begin(), bits.end());

  // Positions now count from the copied header. Its size field must become 40, as a longer header
  // was cut to that length.
  const std::span<std::uint8_t> header = std::span(file).subspan(s_file_header_size);
  WriteUInt32(header, 0, s_header_size);
  WriteUInt32(header, s_image_size, bits.size());
  for (std::size_t resolution : {s_x_resolution, s_y_resolution}) {
    if (ReadUInt32(header, resolution) == 0) WriteUInt32(header, resolution, 72);
  }
  return file;
}

}  // namespace flx::Common
