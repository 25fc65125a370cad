/*
 * Turns a bitmap file into rows of RGB or RGBA bytes, the top row first. ReadHeader has to run
 * before anything else, because size, depth, coding, palette and alpha mask come from it. The
 * caller may then ask UsesAlpha and raise component_count to 4, which must happen before the
 * pixels are allocated, as Row takes its stride from that count. Decode reads the stored rows one
 * by one or follows the runs of a compressed file. Where the data ends early, the remaining pixels
 * keep the black they started with.
 */
#include "Image/BMPImage.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Common/Exception.h"

namespace flx::Img {

namespace {

enum Result { BMP_OK, BMP_DATA_ERROR };

using RGB = std::array<std::uint8_t, 3>;

enum Compression : std::uint32_t {
  e_none = 0,
  e_rle8 = 1,
  e_rle4 = 2,
  e_bit_fields = 3,
  e_alpha_bit_fields = 6
};

// A colour channel in pixels of 16 or 32 bits.
struct Channel {
  // A mask of 0 has 32 trailing zeros, and a shift by 32 bits is undefined, hence the special
  // case. The mask 0x7E0 gives a shift of 5 and a largest value of 63.
  explicit Channel(std::uint32_t channel_mask)
      : mask(channel_mask), shift(mask == 0 ? 0 : std::countr_zero(mask)), largest(mask >> shift) {}
  // Scales the field so that its largest value becomes 255: 16 of 31 gives 16 * 255 / 31 = 131.
  // The product needs 64 bits, as a mask may cover up to 32 bits. A channel without a mask is 0.
  std::uint8_t Get(std::uint32_t pixel) const {
    return largest == 0 ? 0
                        : static_cast<std::uint8_t>(std::uint64_t{(pixel & mask) >> shift} * 255 / largest);
  }
  std::uint32_t mask;
  int shift;
  std::uint32_t largest;
};

class BMPDecoder {
public:
  explicit BMPDecoder(std::span<const std::uint8_t> file) : m_file(file) {}

  Result ReadHeader() {
    if (m_file.size() <= 13 || m_file[0] != 'B' || m_file[1] != 'M') return BMP_DATA_ERROR;
    m_data_offset = Number(10, 4);
    const std::uint32_t header_size = Number(14, 4);
    if (m_data_offset >= m_file.size() || m_file.size() < 14 + std::uint64_t{header_size})
      return BMP_DATA_ERROR;
    const bool is_core = header_size == 12;
    if (!is_core && header_size < 40) return BMP_DATA_ERROR;
    // The 12-byte header has sizes of 16 bits, which can't come out negative here, so such files
    // count as stored from the bottom up. In larger headers the sizes are signed, and a negative
    // height means that the top row comes first.
    const auto stored_width = static_cast<std::int32_t>(Number(18, is_core ? 2 : 4));
    const auto stored_height = static_cast<std::int32_t>(Number(is_core ? 20 : 22, is_core ? 2 : 4));
    m_bits = Number(is_core ? 24 : 28, 2);
    if (!is_core) m_compression = Number(30, 4);
    if (stored_width <= 0 || stored_height == 0 || !IsKnownCoding()) return BMP_DATA_ERROR;
    width = static_cast<std::uint32_t>(stored_width);
    // Taken in 64 bits, since -2147483648 has no positive counterpart in 32.
    height = static_cast<std::uint32_t>(std::abs(std::int64_t{stored_height}));
    m_is_top_down = stored_height < 0;
    // Missing pixels are black, but a few bytes mustn't claim a gigabyte. Runs give 255 pixels for two.
    constexpr std::uint64_t max_missing = 1 << 25, max_pixels_per_byte = 128;
    if (std::uint64_t{width} * height > max_missing + m_file.size() * max_pixels_per_byte)
      return BMP_DATA_ERROR;
    if (m_bits <= 8) ReadPalette(header_size, is_core);
    // Larger headers may declare an alpha in any coding. Without that, the fourth byte has no meaning.
    const bool has_alpha_mask = header_size >= 56 || m_compression == e_alpha_bit_fields;
    // The fourth mask follows the three colour masks that DecodeFields reads from 54 on. If it
    // isn't read, m_alpha stays without a mask and UsesAlpha says no.
    if (has_alpha_mask && (m_bits == 16 || m_bits == 32)) m_alpha = Channel(Number(66, 4));
    return BMP_OK;
  }

  // Many programs declare an alpha that they leave at 0 for all pixels.
  bool UsesAlpha() const {
    // An alpha counts only if some pixel isn't fully clear and some pixel isn't fully opaque. One
    // half-transparent pixel is both and is enough.
    bool has_shown = false, has_clear = false;
    for (std::uint32_t y = 0; m_alpha.mask != 0 && y < height && !(has_shown && has_clear); ++y) {
      const std::span<const std::uint8_t> row = GetRow(y);
      for (std::size_t at = 0; at + m_bits / 8 <= row.size(); at += m_bits / 8) {
        const std::uint32_t alpha = GetPixel(&row[at]) & m_alpha.mask;
        has_shown |= alpha != 0;
        has_clear |= alpha != m_alpha.mask;
      }
    }
    return has_shown && has_clear;
  }

  // The pixels are black. They have an alpha when there are four components.
  Result Decode(std::uint8_t* pixels) const {
    if (m_compression == e_rle8 || m_compression == e_rle4) return DecodeRuns(pixels);
    for (std::uint32_t y = 0; y < height; ++y) {
      const std::span<const std::uint8_t> row = GetRow(y);
      if (row.empty()) break;
      // A cut row gives its whole pixels only: 10 bytes at 24 bits make 80 / 24 = 3. In a full row
      // the width keeps the padding out.
      DecodeRow(row.data(), std::min<std::uint64_t>(width, row.size() * 8 / m_bits), Row(pixels, y));
    }
    return BMP_OK;
  }

  std::uint32_t width = 0, height = 0, component_count = 3;

private:
  // Little-endian. Bytes past the end of the file are 0.
  std::uint32_t Number(std::size_t offset, std::size_t size) const {
    std::uint32_t number = 0;
    for (std::size_t i = size; i-- > 0;)
      number = number << 8 | (offset + i < m_file.size() ? m_file[offset + i] : 0U);
    return number;
  }

  // In the order of the file. The last one may be cut, and those behind it are empty.
  std::span<const std::uint8_t> GetRow(std::uint32_t y) const {
    // Rows are padded to 4 bytes: 5 pixels of 24 bits take (120 + 31) / 32 * 4 = 16 bytes, not 15.
    const std::uint64_t size = (std::uint64_t{width} * m_bits + 31) / 32 * 4;
    const std::uint64_t offset = std::min<std::uint64_t>(m_data_offset + y * size, m_file.size());
    return m_file.subspan(offset, std::min(size, m_file.size() - offset));
  }

  // Of 16 or 32 bits.
  std::uint32_t GetPixel(const std::uint8_t* bytes) const {
    const std::uint32_t low = bytes[0] | bytes[1] << 8;
    return m_bits == 16 ? low : low | bytes[2] << 16 | std::uint32_t{bytes[3]} << 24;
  }

  bool IsKnownCoding() const {
    switch (m_compression) {
      case e_none:
        return m_bits == 1 || m_bits == 4 || m_bits == 8 || m_bits == 16 || m_bits == 24 || m_bits == 32;
      case e_rle8:
        return m_bits == 8;
      case e_rle4:
        return m_bits == 4;
      case e_bit_fields:
      case e_alpha_bit_fields:
        return m_bits == 16 || m_bits == 32;
      default:
        return false;
    }
  }

  // Entries that the file doesn't have stay black.
  void ReadPalette(std::uint32_t header_size, bool is_core) {
    const std::size_t entry_size = is_core ? 3 : 4;
    const std::size_t start = 14 + std::size_t{header_size};
    // The palette ends where the pixels begin. A 40-byte header and pixels at 1078 leave 1024
    // bytes, which is 256 entries. Pixels said to start inside the header leave none. Both ends
    // lie within the file, as ReadHeader has checked.
    const std::size_t end = std::max<std::size_t>(m_data_offset, start);
    for (std::size_t i = 0; i < 256 && start + (i + 1) * entry_size <= end; ++i) {
      const std::uint8_t* const entry = &m_file[start + i * entry_size];
      m_palette[i] = {entry[2], entry[1], entry[0]};
    }
  }

  std::uint8_t* Row(std::uint8_t* pixels, std::uint32_t y) const {
    return pixels + std::size_t{m_is_top_down ? y : height - 1 - y} * width * component_count;
  }

  static std::uint8_t* Put(std::uint8_t* out, const RGB& color) {
    return std::copy(color.begin(), color.end(), out);
  }

  void DecodeRow(const std::uint8_t* row, std::size_t count, std::uint8_t* out) const {
    if (m_bits <= 8) {
      const std::uint32_t mask = (1U << m_bits) - 1;
      for (std::size_t x = 0; x < count; ++x) {
        // Pixels fill a byte from its high bits down. At 4 bits, pixel 1 starts at bit 4, so the
        // shift is 8 - 4 - 4 = 0 and the mask leaves the low half.
        const std::size_t bit = x * m_bits;
        out = Put(out, m_palette[row[bit / 8] >> (8 - m_bits - bit % 8) & mask]);
      }
    } else if (m_bits == 24 || (m_bits == 32 && m_compression == e_none && component_count == 3)) {
      const std::size_t pixel_size = m_bits / 8;
      for (std::size_t x = 0; x < count; ++x, row += pixel_size) out = Put(out, {row[2], row[1], row[0]});
    } else {
      DecodeFields(row, count, out);
    }
  }

  void DecodeFields(const std::uint8_t* row, std::size_t count, std::uint8_t* out) const {
    // The masks follow the smallest header or are part of larger ones, which is the same place.
    const bool has_masks = m_compression != e_none;
    const Channel red(has_masks ? Number(54, 4) : m_bits == 16 ? 0x7C00 : 0xFF0000);
    const Channel green(has_masks ? Number(58, 4) : m_bits == 16 ? 0x3E0 : 0xFF00);
    const Channel blue(has_masks ? Number(62, 4) : m_bits == 16 ? 0x1F : 0xFF);
    for (std::size_t x = 0; x < count; ++x, row += m_bits / 8) {
      const std::uint32_t pixel = GetPixel(row);
      out = Put(out, {red.Get(pixel), green.Get(pixel), blue.Get(pixel)});
      if (component_count == 4) *out++ = m_alpha.Get(pixel);
    }
  }

  // Pairs of a count and what to repeat; a count of 0 introduces the rest.
  Result DecodeRuns(std::uint8_t* pixels) const {
    enum Escape { e_end_of_row = 0, e_end_of_picture = 1, e_move = 2 };
    std::uint32_t x = 0, y = 0;
    std::size_t position = m_data_offset;
    while (position + 2 <= m_file.size()) {
      const std::uint8_t count = m_file[position], value = m_file[position + 1];
      position += 2;
      if (count > 0) {
        // An end-of-row code after the last row is accepted, but drawing there isn't, because Row
        // would point outside the pixels.
        if (y >= height) return BMP_DATA_ERROR;
        const std::uint8_t indexes[] = {value, value};
        x = PutRun(Row(pixels, y), x, indexes, count, 1);
      } else if (value == e_end_of_row) {
        x = 0;
        ++y;
      } else if (value == e_end_of_picture) {
        return BMP_OK;
      } else if (value == e_move) {
        if (position + 2 > m_file.size()) return BMP_OK;
        x += m_file[position];
        y += m_file[position + 1];
        position += 2;
        // A move may stop right at the edge. Beyond it, width - x in PutRun would wrap to a huge
        // count.
        if (x > width || y > height) return BMP_DATA_ERROR;
      } else {
        // Five indexes of 4 bits take (20 + 7) / 8 = 3 bytes, and the position then advances by 4,
        // as these blocks are padded to an even length.
        const std::size_t size = (value * m_bits + 7) / 8;
        if (position + size > m_file.size()) return BMP_OK;
        if (y >= height) return BMP_DATA_ERROR;
        // With at most 255 indexes, a byte count of 255 means that none is used twice.
        x = PutRun(Row(pixels, y), x, &m_file[position], value, 255);
        position += (size + 1) / 2 * 2;
      }
    }
    return BMP_OK;
  }

  // Takes the indexes from the first bytes over and over again. Returns where the run ends.
  std::uint32_t PutRun(std::uint8_t* row, std::uint32_t x, const std::uint8_t* indexes, unsigned count,
                       unsigned byte_count) const {
    // Some programs let runs cover the padding of the row too.
    count = std::min(count, width - x);
    // Three bytes are right here, since only depths of 16 and 32 bits get an alpha and runs have 4
    // or 8.
    std::uint8_t* out = row + std::size_t{x} * 3;
    for (unsigned i = 0; i < count; ++i) {
      // At 4 bits a byte holds two indexes, the high half first. A run of five with the byte 0x12
      // gives 1, 2, 1, 2, 1.
      const unsigned byte = indexes[(m_bits == 4 ? i / 2 : i) % byte_count];
      out = Put(out, m_palette[m_bits == 8 ? byte : i % 2 == 0 ? byte >> 4 : byte & 15]);
    }
    return x + count;
  }

  const std::span<const std::uint8_t> m_file;
  std::size_t m_data_offset = 0;
  std::uint32_t m_bits = 0;
  std::uint32_t m_compression = e_none;
  bool m_is_top_down = false;
  Channel m_alpha{0};
  std::array<RGB, 256> m_palette = {};
};

}  // namespace

BMPImage::BMPImage(FileBytes file, bool takes_alpha) {
  m_file = std::move(file);
  BMPDecoder decoder(*m_file);
  Result code = decoder.ReadHeader();
  if (code == BMP_OK) {
    m_has_alpha = takes_alpha && decoder.UsesAlpha();
    if (m_has_alpha) decoder.component_count = 4;
    const std::uint64_t size = std::uint64_t{decoder.width} * decoder.height * decoder.component_count;
    const bool has_memory = m_pixels.Allocate(size);
    // A failed allocation is reported like damaged data.
    code = has_memory ? decoder.Decode(m_pixels.Bytes().data()) : BMP_DATA_ERROR;
  }
  FLX_CHECK(code == BMP_OK, "BMP decoding failed!");
  m_width = decoder.width;
  m_height = decoder.height;
  m_bits_per_comp = 8;
  m_comp_num = static_cast<std::uint16_t>(decoder.component_count);
  m_color = e_rgb;
}

}  // namespace flx::Img
