/*
 * Rearranges and converts decoded samples, mostly inside the buffer that holds them. The functions
 * that shrink the data write from the front and never ahead of what they still have to read, so
 * they must run forwards; they return the new size and leave it to the caller to cut the buffer.
 * Samples that aren't whole bytes go through GetBits and PutBits, which address single bits, while
 * wider ones are handled as bytes. Conversions from fixed-point and floating-point numbers share
 * ToBytes, which reads them in the machine's byte order.
 */
#include "Image/ImageImportUtils.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "Common/Exception.h"
#include "Common/Numbers.h"

namespace flx::Img {

namespace {

// 1 to 8 bits from any position.
unsigned GetBits(const std::uint8_t* data, std::size_t position, unsigned count) {
  // Builds a 16-bit window from two bytes and shifts the field down. Position 6 with 4 bits gives
  // offset 6 and a shift of 6. The second byte is read only when the field reaches into it, so a
  // field at the very end of the data doesn't read past it.
  const std::uint8_t* const byte = data + position / 8;
  const auto offset = static_cast<unsigned>(position % 8);
  unsigned bits = unsigned{byte[0]} << 8;
  if (offset + count > 8) bits |= byte[1];
  return bits >> (16 - offset - count) & ((1U << count) - 1);
}

// Leaves the bits around them alone.
void PutBits(std::uint8_t* data, std::size_t position, unsigned count, unsigned value) {
  // The value must fit in count bits, or it would spill into the bits before it. For position 6
  // and 4 bits the mask is 0x3C0: the low two bits of the first byte and the high two of the
  // second. The second byte is touched only if the mask reaches it.
  std::uint8_t* const byte = data + position / 8;
  const unsigned shift = 16 - static_cast<unsigned>(position % 8) - count;
  const unsigned mask = ((1U << count) - 1) << shift;
  value <<= shift;
  byte[0] = static_cast<std::uint8_t>((byte[0] & ~(mask >> 8)) | value >> 8);
  if (mask & 255) byte[1] = static_cast<std::uint8_t>((byte[1] & ~mask) | (value & 255));
}

// Moves bits to a place that isn't behind them.
void MoveBits(const std::uint8_t* from, std::size_t from_bit, std::uint8_t* to, std::size_t to_bit,
              std::size_t count) {
  // Each step reads its bits before writing them and goes forwards, so source and target may
  // overlap as long as the target doesn't start later.
  while (count > 0) {
    const auto step = static_cast<unsigned>(std::min<std::size_t>(count, 8));
    PutBits(to, to_bit, step, GetBits(from, from_bit, step));
    from_bit += step;
    to_bit += step;
    count -= step;
  }
}

std::uint16_t GetShort(const std::uint8_t* bytes) {
  return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
}

void PutShort(std::uint8_t* bytes, unsigned value) {
  bytes[0] = static_cast<std::uint8_t>(value >> 8);
  bytes[1] = static_cast<std::uint8_t>(value);
}

// Samples of up to 8 bits by their position, or 16-bit ones.
unsigned GetSample(const std::uint8_t* row, std::size_t index, unsigned bits) {
  // Wide samples are indexed by whole bytes, because GetBits can't deliver more than 8 bits.
  return bits == 16 ? GetShort(row + 2 * index) : GetBits(row, index * bits, bits);
}

void PutSample(std::uint8_t* row, std::size_t index, unsigned bits, unsigned value) {
  if (bits == 16) {
    PutShort(row + 2 * index, value);
  } else {
    PutBits(row, index * bits, bits, value);
  }
}

// The two maxima are separate because an 8-bit alpha may belong to 16-bit samples. A sample of 64
// with alpha 128 of 255 gives 127.5, cut to 127. Even 65535 with an alpha of 1 in 65535 stays
// below 2 to the 32nd, so the limit can be applied after the cast.
unsigned Unpremultiply(unsigned sample, unsigned alpha, unsigned largest_alpha, unsigned largest) {
  // Avoids a division by zero; the largest value in each colour sample makes the pixel white.
  if (alpha == 0) return largest;
  const float opacity = static_cast<float>(alpha) / static_cast<float>(largest_alpha);
  // Damaged pixels are brighter than their alpha allows.
  return std::min(static_cast<unsigned>(static_cast<float>(sample) / opacity), largest);
}

float HalfToFloat(std::uint16_t half) {
  const int exponent = half >> 10 & 31;
  const int mantissa = half & 1023;
  // Exponent 0 means a number without the implicit leading 1, which is the 1024 added otherwise.
  // 0x3C00 has exponent 15 and mantissa 0, so it gives 1024 / 1024 = 1. Exponent 31 gets no
  // special treatment: infinities and NaNs come out as finite numbers from 65536 up.
  const float magnitude = exponent == 0 ? std::ldexp(static_cast<float>(mantissa), -24)
                                        : std::ldexp(static_cast<float>(mantissa + 1024), exponent - 25);
  return half & 0x8000 ? -magnitude : magnitude;
}

// Numbers of the type become bytes, packed from the start.
template <class Number, class Convert>
std::size_t ToBytes(std::span<std::uint8_t> data, Convert convert) {
  // Bytes at the end that don't make up a whole number are dropped.
  const std::size_t count = data.size() / sizeof(Number);
  for (std::size_t i = 0; i < count; ++i) {
    Number number;
    // Copied because the data needn't be aligned for the type. Byte i is written after number i
    // has been read, and later numbers start beyond it, so nothing unread is lost.
    std::memcpy(&number, &data[i * sizeof number], sizeof number);
    data[i] = Common::ToByte(convert(number));
  }
  return count;
}

// ToBytes copies little-endian numbers straight into variables, which gives the right values only
// on such a machine.
static_assert(std::endian::native == std::endian::little);

}  // namespace

// A pixel is taken as three runs: leading colour, extra samples and, with last_is_color, one more
// colour sample. Five 8-bit samples with one extra and the flag split into 24, 8 and 8 bits, and
// the two colour runs close up. The extra samples and that last one must not outnumber the samples
// of a pixel, as the sizes are unsigned.
std::size_t SeparateES(std::vector<std::uint8_t>* plane, std::span<std::uint8_t> data,
                       const SampleLayout& layout, unsigned extra_count, bool last_is_color) {
  const std::size_t bits = layout.bits_per_sample;
  const std::size_t row_size = layout.RowSize(), extra_row_size = layout.RowSize(extra_count);
  const std::size_t color_row_size = layout.RowSize(layout.samples_per_pixel - extra_count);
  if (layout.height * row_size > data.size())
    FLX_CHECK(false, "The image is invalid because it does not contain enough data.");
  // Old contents are replaced. The unused bits at the end of a plane row stay 1, as nothing is
  // written over them.
  if (plane) plane->assign(layout.height * extra_row_size, 0xFF);

  const std::size_t last_bits = last_is_color ? bits : 0;
  const std::size_t extra_bits = extra_count * bits;
  const std::size_t first_bits = layout.samples_per_pixel * bits - extra_bits - last_bits;
  const std::size_t pixel_bits = first_bits + extra_bits + last_bits;
  for (std::size_t y = 0; y < layout.height; ++y) {
    const std::uint8_t* const row = &data[y * row_size];
    // Rows without the extra samples may be shorter, so they move up too. The target row never
    // starts behind its source, which lets both share the buffer.
    std::uint8_t* const color_row = &data[y * color_row_size];
    std::uint8_t* const extra_row = plane ? plane->data() + y * extra_row_size : nullptr;
    if (bits % 8 == 0) {
      const std::size_t first = first_bits / 8, extra = extra_bits / 8, last = last_bits / 8;
      const std::uint8_t* pixel = row;
      std::uint8_t* color = color_row;
      for (std::size_t x = 0; x < layout.width; ++x) {
        // The extra samples must be saved first: in the first pixel, the trailing colour sample
        // lands right on them.
        if (extra_row) std::memcpy(extra_row + x * extra, pixel + first, extra);
        for (std::size_t i = 0; i < first; ++i) *color++ = pixel[i];
        for (std::size_t i = 0; i < last; ++i) *color++ = pixel[first + extra + i];
        pixel += first + extra + last;
      }
      continue;
    }
    std::size_t color_bit = 0;
    for (std::size_t x = 0; x < layout.width; ++x) {
      const std::size_t pixel_bit = x * pixel_bits;
      if (extra_row) MoveBits(row, pixel_bit + first_bits, extra_row, x * extra_bits, extra_bits);
      MoveBits(row, pixel_bit, color_row, color_bit, first_bits);
      MoveBits(row, pixel_bit + first_bits + extra_bits, color_row, color_bit + first_bits, last_bits);
      color_bit += first_bits + last_bits;
    }
    // Clears what old samples left in the last byte of the row. Three pixels of three 1-bit
    // colours fill 9 bits, so 7 are set to 0.
    if (color_bit % 8 != 0) PutBits(color_row, color_bit, static_cast<unsigned>(8 - color_bit % 8), 0);
  }
  return layout.height * color_row_size;
}

// Treats the data as one run of pixels without rows, which works because samples of whole bytes
// need no padding. Samples must have at least 8 bits, or the pixel size used as a divisor would be
// 0.
std::size_t SplitExtraSamples(std::vector<std::uint8_t>& extra, std::span<std::uint8_t> data,
                              unsigned bits_per_sample, unsigned samples_per_pixel, unsigned extra_count) {
  const std::size_t sample_size = bits_per_sample / 8;
  const std::size_t pixel_size = samples_per_pixel * sample_size;
  const std::size_t color_size = pixel_size - extra_count * sample_size;
  extra.clear();
  extra.reserve(data.size() / pixel_size * (pixel_size - color_size));
  std::size_t size = 0;
  for (std::size_t pixel = 0; pixel < data.size(); pixel += pixel_size) {
    // The last pixel may be cut off. With 10 bytes of four 8-bit samples, one of them extra, the
    // third pixel has just two colour bytes: extra receives 2 bytes in total and the result is 8.
    const std::size_t color_end = std::min(pixel + color_size, data.size());
    const std::size_t end = std::min(pixel + pixel_size, data.size());
    extra.insert(extra.end(), data.data() + color_end, data.data() + end);
    for (std::size_t i = pixel; i < color_end; ++i) data[size++] = data[i];
  }
  return size;
}

void SwapSampleBytes(std::span<std::uint8_t> data, unsigned bits_per_sample) {
  const std::size_t sample_size = bits_per_sample / 8;
  if (sample_size < 2) return;
  // An incomplete sample at the end keeps its bytes as they are.
  const std::size_t size = data.size() / sample_size * sample_size;
  if (sample_size == 2) {
    for (std::size_t i = 0; i < size; i += 2) std::swap(data[i], data[i + 1]);
    return;
  }
  for (std::size_t i = 0; i < size; i += sample_size)
    std::reverse(data.data() + i, data.data() + i + sample_size);
}

// Reading the first 8 bits of a wide sample yields its high byte, as that comes first. Narrow ones
// are scaled: 2 of 3 in 2 bits becomes 2 * 255 / 3 = 170. The output has no padding between rows.
// It stops before the first row that the data doesn't hold completely, and the rest of the output
// stays unwritten.
void ExpandSamplesTo8Bits(std::span<const std::uint8_t> data, const SampleLayout& layout, std::uint8_t* out) {
  const std::size_t bits = layout.bits_per_sample;
  const auto kept_bits = static_cast<unsigned>(std::min<std::size_t>(bits, 8));
  const unsigned largest = (1U << kept_bits) - 1;
  const std::size_t row_size = layout.RowSize();
  const std::size_t row_samples = layout.width * layout.samples_per_pixel;
  for (std::size_t y = 0; y < layout.height && (y + 1) * row_size <= data.size(); ++y) {
    const std::uint8_t* const row = data.data() + y * row_size;
    for (std::size_t i = 0; i < row_samples; ++i)
      *out++ = static_cast<std::uint8_t>(GetBits(row, i * bits, kept_bits) * 255 / largest);
  }
}

void UnpremultiplyWithAlphaPlane(std::span<std::uint8_t> data, std::span<const std::uint8_t> alpha,
                                 unsigned bits_per_sample, unsigned samples_per_pixel) {
  if (bits_per_sample != 8 && bits_per_sample != 16) return;
  const std::size_t color_count = samples_per_pixel - 1;
  // The shorter of the two inputs sets the limit, so surplus samples or alphas are left alone.
  // Dividing the index by the number of colours finds the pixel: with three, sample 7 uses alpha
  // 2.
  const std::size_t sample_count = std::min(data.size() / (bits_per_sample / 8), alpha.size() * color_count);
  const unsigned largest = (1U << bits_per_sample) - 1;
  for (std::size_t i = 0; i < sample_count; ++i) {
    const unsigned sample = GetSample(data.data(), i, bits_per_sample);
    PutSample(data.data(), i, bits_per_sample, Unpremultiply(sample, alpha[i / color_count], 255, largest));
  }
}

// Needs all rows in full, since the size of the data isn't checked. The alpha itself isn't
// changed.
void UnpremultiplyInterleaved(std::span<std::uint8_t> data, const SampleLayout& layout) {
  const unsigned bits = layout.bits_per_sample;
  const unsigned largest = (1U << bits) - 1;
  const std::size_t row_size = layout.RowSize();
  for (std::size_t y = 0; y < layout.height; ++y) {
    std::uint8_t* const row = &data[y * row_size];
    for (std::size_t x = 0; x < layout.width; ++x) {
      const std::size_t first = x * layout.samples_per_pixel;
      const std::size_t last = first + layout.samples_per_pixel - 1;
      const unsigned alpha = GetSample(row, last, bits);
      // Full opacity would leave the colours as they are.
      if (alpha == largest) continue;
      for (std::size_t i = first; i < last; ++i)
        PutSample(row, i, bits, Unpremultiply(GetSample(row, i, bits), alpha, largest, largest));
    }
  }
}

void InvertSamples(std::span<std::uint8_t> data, const SampleLayout& layout, bool has_alpha) {
  // Inverts padding and alpha as well, because whole bytes are quicker to handle than fields; the
  // loop below then turns the alpha back. A 4-bit alpha of 10 becomes 5 here and 15 - 5 = 10
  // there.
  for (std::uint8_t& byte : data) byte = static_cast<std::uint8_t>(~byte);
  if (!has_alpha) return;
  const unsigned bits = layout.bits_per_sample;
  const unsigned largest = (1U << bits) - 1;
  const std::size_t row_size = layout.RowSize();
  for (std::size_t y = 0; y < layout.height; ++y) {
    std::uint8_t* const row = &data[y * row_size];
    for (std::size_t x = 1; x <= layout.width; ++x) {
      const std::size_t alpha = x * layout.samples_per_pixel - 1;
      PutSample(row, alpha, bits, largest - GetSample(row, alpha, bits));
    }
  }
}

// A 16-bit 4096 stands for 4096 / 8192 = 0.5. For other widths the data and its size stay the
// same.
std::size_t FixedToBytes(std::span<std::uint8_t> data, unsigned bits_per_sample) {
  if (bits_per_sample == 16)
    return ToBytes<std::int16_t>(data, [](std::int16_t fixed) { return fixed / 8192.0; });
  if (bits_per_sample == 32)
    return ToBytes<std::int32_t>(data, [](std::int32_t fixed) { return fixed / 16777216.0; });
  return data.size();
}

std::size_t FloatToBytes(std::span<std::uint8_t> data, unsigned bits_per_sample) {
  if (bits_per_sample == 16) return ToBytes<std::uint16_t>(data, HalfToFloat);
  if (bits_per_sample == 32) return ToBytes<float>(data, [](float number) { return number; });
  return data.size();
}

std::size_t RGBEToBytes(std::span<std::uint8_t> data) {
  std::size_t size = 0;
  for (std::size_t pixel = 0; pixel + 4 <= data.size(); pixel += 4) {
    // One scale serves all three colours. With exponent 129 it is 2 to the power of -7, so a byte
    // of 128 gives 1, full intensity. Three bytes are written for four read, so the output never
    // reaches an exponent that is still needed.
    const float scale = std::ldexp(1.0F, data[pixel + 3] - 136);
    for (std::size_t i = 0; i < 3; ++i)
      data[size++] = Common::ToByte(static_cast<float>(data[pixel + i]) * scale);
  }
  return size;
}

}  // namespace flx::Img
