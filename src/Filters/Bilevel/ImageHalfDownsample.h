#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "Filters/CodecFilter.h"

namespace flx::Filters {

// Halves an image of 8-bit gray samples in both directions, one output row at a time. Sizes may be negative,
// as in bottom-up bitmaps; only their amount counts.
class ImageHalfDownsampleGrayscale : public CodecFilter<FilterReader> {
public:
  ImageHalfDownsampleGrayscale(std::unique_ptr<Filter> attached, std::int32_t width, std::int32_t height,
                               std::int32_t row_stride);

  const char* GetName() const override { return "ImageHalfDownsampleGrayscale"; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  std::int64_t m_width;
  std::int64_t m_rows_left;
  std::size_t m_row_stride;
  std::vector<std::uint8_t> m_upper;
  std::vector<std::uint8_t> m_lower;
};

// Shrinks an image of 8-bit samples by 2^level in both directions.
class ImageHalfDownsample : public CodecFilter<FilterReader> {
public:
  ImageHalfDownsample(std::unique_ptr<Filter> attached, std::int32_t components, std::int32_t width,
                      std::int32_t height, std::int32_t row_stride, std::int32_t level);

  const char* GetName() const override { return "ImageHalfDownsample"; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  bool ReadRowSums();

  std::int64_t m_components;
  std::int64_t m_width;
  std::int64_t m_rows_left;
  int m_level;
  std::size_t m_row_stride;
  std::vector<std::uint8_t> m_row;
  std::vector<std::uint64_t> m_row_sums;  // Of the last row, for each output sample.
  std::vector<std::uint64_t> m_sums;
};

}  // namespace flx::Filters
