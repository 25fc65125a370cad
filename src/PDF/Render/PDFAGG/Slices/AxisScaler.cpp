/*
 * Resamples an image level to one output line at a time, first across the rows and then along the
 * columns. Scale builds the table of column taps on its first call after Reset, mixes the needed
 * rows into one, then mixes that row's samples for each output pixel. Neither the table nor the
 * finished line is checked against the level, so Reset has to come before a level with another box
 * or other samples.
 */
#include "PDF/Render/PDFAGG/Slices/AxisScaler.h"

#include "Common/Pixels/PixelKernels.h"

namespace flx::PDF::ImageSliceRenderers {

void AxisScaler::Reset(const Axis& columns, const Axis& rows, int channels) {
  m_columns = columns;
  m_rows = rows;
  m_channels = channels;
  m_offsets.clear();
  m_line_taps.reset();
}

void AxisScaler::BuildAxisTable(const IntBox& samples) {
  const std::size_t count = m_columns.end - m_columns.first, channels = m_channels;
  const auto find_taps = [&](std::size_t i) {
    return Taps(m_columns.Centre(m_columns.first + static_cast<int>(i)), m_columns.footprint, samples.x1,
                samples.x2);
  };
  // With a negative step the last column takes the leftmost samples.
  const Taps left = find_taps(m_columns.step < 0 ? count - 1 : 0),
             right = find_taps(m_columns.step < 0 ? 0 : count - 1);
  // Rounded down to a block of 16 bytes: sample 7 of 3 channels, at byte 21, makes the row start
  // at 16.
  m_first_byte = (left.first - samples.x1) * channels & ~std::size_t{15};
  m_row_size = (right.first + right.count - samples.x1) * channels - m_first_byte;
  // Taps without weight read beyond the row.
  m_mixed_row.resize(16 * CountBlocks(m_row_size) + Taps::s_max_count * channels);
  m_line.resize(std::size_t{16} * CountBlocks(count * GetSampleSize(m_channels)));

  const int max_count = std::min(static_cast<int>(std::ceil(m_columns.footprint)) + 1, Taps::s_max_count);
  m_weights.clear();
  bool is_nearest = true;
  for (std::size_t i = 0; i < count; ++i) {
    const Taps taps = find_taps(i);
    m_offsets.push_back(static_cast<std::uint32_t>((taps.first - samples.x1) * channels - m_first_byte));
    // Each column gets the same number of weights, so that MixColumns can step through them
    // without a count for each.
    m_weights.insert(m_weights.end(), taps.weights.begin(), taps.weights.begin() + max_count);
    is_nearest = is_nearest && taps.count == 1;
  }
  // With one tap for each column, MixColumns doesn't read the weights.
  m_tap_count = is_nearest ? 1 : max_count;
}

void AxisScaler::MixRows(const SliceLevel& level, const Taps& taps) {
  const auto row = [&](int i) { return level.Row(taps.first + i) + m_first_byte; };
  const std::uint32_t blocks = CountBlocks(m_row_size);
  const std::size_t size = std::size_t{16} * blocks;
  std::uint8_t* __restrict const mixed = m_mixed_row.data();
  if (taps.count == 1) {
    std::memcpy(mixed, row(0), size);
  } else if (taps.count == 2) {
    Common::SSE2BlendBytes(row(0), taps.weights[0], row(1), taps.weights[1], mixed, blocks);
  } else {
    m_sums.assign(size, 0);
    std::uint16_t* __restrict const sums = m_sums.data();
    for (int i = 0; i < taps.count; ++i) {
      const std::uint8_t* const samples = row(i);
      const std::uint16_t weight = taps.weights[i];
      // Weights that total 256 keep the sum within 16 bits, at most 65280. Samples of 100, 200 and
      // 100 with weights of 64, 128 and 64 sum to 38400, which gives 150.
      for (std::size_t x = 0; x < size; ++x) sums[x] += samples[x] * weight;
    }
    for (std::size_t x = 0; x < size; ++x) mixed[x] = sums[x] >> 8;
  }
  // The padding of a level was never written.
  std::fill(mixed + m_row_size, mixed + size, 0);
}

template <class Group, int known_count>
void AxisScaler::MixColumns(int first_channel) {
  const std::size_t count = known_count > 0 ? known_count : m_tap_count;
  const std::size_t in_size = m_channels, out_size = GetSampleSize(m_channels);
  const std::uint8_t* const row = m_mixed_row.data() + first_channel;
  const std::uint16_t* weights = m_weights.data();
  std::uint8_t* out = m_line.data() + first_channel;
  for (const std::uint32_t offset : m_offsets) {
    std::uint64_t sum = 0;
    for (std::size_t i = 0; i < count; ++i) {
      // One multiplication weights all channels of the group, which share the 64 bits.
      sum += Group::LoadPadded(row + offset + i * in_size) * (known_count == 1 ? 256 : weights[i]);
    }
    Group::Store(Group::Normalize(sum), out);
    weights += count;
    out += out_size;
  }
}

const std::uint8_t* AxisScaler::Scale(const SliceLevel& level, int line) {
  if (m_offsets.empty()) BuildAxisTable(level.box);
  const Taps taps(m_rows.Centre(line), m_rows.footprint, level.box.y1, level.box.y2);
  // Neighbouring lines of an enlarged image often have the same taps, and share the result. The
  // pointer is to m_line, which a later call may overwrite.
  if (taps == m_line_taps) return m_line.data();
  m_line_taps = taps;
  MixRows(level, taps);
  ForEachChannelGroup(m_channels, [this]<class Group>(Group, int first) {
    if (m_tap_count == 1) return MixColumns<Group, 1>(first);
    m_tap_count == 2 ? MixColumns<Group, 2>(first) : MixColumns<Group, 0>(first);
  });
  return m_line.data();
}

}  // namespace flx::PDF::ImageSliceRenderers
