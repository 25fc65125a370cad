#pragma once
#include <optional>
#include <vector>

#include "PDF/Render/PDFAGG/Slices/ImageSliceRenderer.h"
#include "PDF/Render/PDFAGG/Slices/Sampling.h"

namespace flx::PDF::ImageSliceRenderers {

// How the pixels along an axis of the device meet the samples along one of the image.
struct Axis {
  double Centre(int pixel) const { return origin + (pixel + 0.5) * step; }
  Axis Halved() const { return {first, end, origin / 2, step / 2, footprint}; }

  int first = 0, end = 0;
  double origin = 0, step = 0, footprint = 0;
};

// Scales one level into lines of pixels that run along its rows: it mixes rows, then columns through a table.
class AxisScaler {
public:
  // For another image. Keeps its memory.
  void Reset(const Axis& columns, const Axis& rows, int channels);
  // The sampled pixels of a line, padded to whole blocks. Valid until the next call.
  const std::uint8_t* Scale(const SliceLevel& level, int line);

private:
  void BuildAxisTable(const IntBox& samples);
  void MixRows(const SliceLevel& level, const Taps& taps);
  template <class Group, int known_count>
  void MixColumns(int first_channel);

  Axis m_columns, m_rows;
  int m_channels = 0;

  // For each pixel, the offset of its first sample in the mixed row, and `m_tap_count` weights.
  std::vector<std::uint32_t> m_offsets;
  std::vector<std::uint16_t> m_weights;
  int m_tap_count = 0;
  // The part of the level's rows that the table reads.
  std::size_t m_first_byte = 0, m_row_size = 0;

  std::vector<std::uint16_t> m_sums;
  std::vector<std::uint8_t> m_mixed_row, m_line;
  // What the line was made of; a magnified image repeats it.
  std::optional<Taps> m_line_taps;
};

}  // namespace flx::PDF::ImageSliceRenderers
