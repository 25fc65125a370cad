/*
 * Fills spans from bitmaps that already have the surface's pixel layout, either by a plain copy or
 * by repeating a tile with bilinear filtering. For a tile, the span's first pixel centre goes
 * through the matrix, and two wrapping fixed-point positions step along from there. Their whole
 * parts pick four neighbouring pixels, and the top bits of their fractions are the weights that
 * mix the bytes, two at a time.
 */
#include "PDF/Render/PDFAGG/Spans/BitmapSpans.h"

#include <cmath>
#include <cstring>

#include "Common/Numbers.h"

namespace flx::PDF {

namespace {

// A position along one axis of a tile, which wraps around. It has 32 bits of fraction, so that no error adds
// up along a span.
class TileAxis {
public:
  TileAxis(double start, double step, int size)
      : m_size(size), m_period(std::int64_t{size} << 32), m_position(Wrap(start)), m_step(Wrap(step)) {}

  int Index() const { return static_cast<int>(m_position >> 32); }
  int NextIndex() const { return Index() + 1 < m_size ? Index() + 1 : 0; }
  // Of the next pixel, out of 256.
  unsigned Weight() const { return (m_position >> 24) & 255; }
  void Advance() {
    // Position and step both lie below the period, so one subtraction brings the sum back. Over 10
    // pixels a step of -0.25 is held as 9.75, which the wrap turns into a move to the left.
    m_position += m_step;
    if (m_position >= m_period) m_position -= m_period;
  }

private:
  std::int64_t Wrap(double value) const {
    const double inside = value - std::floor(value / m_size) * m_size;
    const auto fixed = static_cast<std::int64_t>(Common::Clip(inside, 0, m_size) * 0x1p32 + 0.5);
    // Rounding can land on the period itself, whose index would be one past the tile; that is the
    // same place as 0.
    return fixed < m_period ? fixed : 0;
  }

  int m_size;
  std::int64_t m_period, m_position, m_step;
};

// Two channels at once, in the even bytes of a word.
std::uint32_t MixPairs(std::uint32_t a, std::uint32_t b, unsigned weight) {
  // A 16-bit lane holds at most 255 * 256 + 128 = 65408, so nothing carries into its neighbour.
  // The 0x80 in both lanes rounds.
  return (((a & 0xFF00FF) * (256 - weight) + (b & 0xFF00FF) * weight + 0x800080) >> 8) & 0xFF00FF;
}

std::uint32_t Mix(std::uint32_t a, std::uint32_t b, unsigned weight) {
  return MixPairs(a, b, weight) | MixPairs(a >> 8, b >> 8, weight) << 8;
}

template <int count>
void MixChannels(const std::uint8_t* const (&corners)[4], int offset, unsigned right, unsigned down,
                 std::uint8_t* pixel) {
  std::uint32_t words[4] = {};
  for (int i = 0; i < 4; ++i) std::memcpy(&words[i], corners[i] + offset, count);
  // Equal corners would mix to themselves, as (v * 256 + 128) >> 8 is v, so the shortcut changes
  // no pixel.
  const bool is_flat = words[0] == words[1] && words[0] == words[2] && words[0] == words[3];
  const std::uint32_t mixed =
      is_flat ? words[0] : Mix(Mix(words[0], words[1], right), Mix(words[2], words[3], right), down);
  std::memcpy(pixel + offset, &mixed, count);
}

}  // namespace

void BufferCopySpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  std::memcpy(pixels, m_bitmap.Pixel(x - m_x, y - m_y), static_cast<std::size_t>(n) * m_bitmap.pix_bytes);
}

void PatternSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  switch (m_tile.pix_bytes) {
    case 2:
      return Sample<2>(pixels, x, y, n);
    case 4:
      return Sample<4>(pixels, x, y, n);
    case 5:
      return Sample<5>(pixels, x, y, n);
    default:
      return Sample<6>(pixels, x, y, n);
  }
}

template <int pix_bytes>
void PatternSpanGenerator::Sample(std::uint8_t* pixels, int x, int y, int n) const {
  double start_x = x + 0.5, start_y = y + 0.5;
  m_device_to_tile.Map(start_x, start_y);
  // From the centres of the tile's pixels, and rounded to the nearest weight.
  constexpr double shift = 0.5 - 0.5 / 256;
  // A centre that maps to 3.5 becomes 3 + 0.5 / 256: index 3 with weight 0, which takes that pixel
  // unmixed.
  TileAxis u(start_x - shift, m_device_to_tile.m_a, m_tile.width);
  TileAxis v(start_y - shift, m_device_to_tile.m_b, m_tile.height);
  for (int i = 0; i < n; ++i, pixels += pix_bytes, u.Advance(), v.Advance()) {
    const std::uint8_t *const upper = m_tile.Row(v.Index()), *const lower = m_tile.Row(v.NextIndex());
    const std::ptrdiff_t left = std::ptrdiff_t{u.Index()} * pix_bytes,
                         right = std::ptrdiff_t{u.NextIndex()} * pix_bytes;
    const std::uint8_t* const corners[4] = {upper + left, upper + right, lower + left, lower + right};
    MixChannels<std::min(pix_bytes, 4)>(corners, 0, u.Weight(), v.Weight(), pixels);
    if constexpr (pix_bytes > 4) MixChannels<pix_bytes - 4>(corners, 4, u.Weight(), v.Weight(), pixels);
  }
}

}  // namespace flx::PDF
