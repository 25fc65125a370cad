#pragma once
#include <cstddef>
#include <memory>

#include "Common/Memory/ZeroedArray.h"
#include "Filters/CodecFilter.h"

// Predictors turn the samples of an image, or the columns of a table, into differences that compress better.
namespace flx::Filters {

// Writes each row as its difference to the row above. Bytes that don't fill a row are dropped.
class PNGPredictorEncode final : public CodecFilter<FilterWriter> {
public:
  PNGPredictorEncode(std::unique_ptr<Filter> attached, std::size_t row_size);

  const char* GetName() const override { return "PNGPredictorEncode"; }
  std::uint64_t Process() override;
  void Flush() override;

private:
  std::size_t m_row_size;
  std::unique_ptr<std::uint8_t[]> m_previous_row;
  std::unique_ptr<std::uint8_t[]> m_differences;
};

// Undoes the PNG predictors. Each row tells which one it was written with.
class PNGPredictorDecode final : public CodecFilter<FilterReader> {
public:
  PNGPredictorDecode(std::unique_ptr<Filter> attached, int columns, int colors, int bits_per_component);

  const char* GetName() const override { return "PNGPredictorDecode"; }
  std::uint64_t Process() override;

private:
  std::size_t m_row_size;
  std::size_t m_bytes_per_pixel;
  std::size_t m_block_size = 0;
  // Two blocks of rows, filled in turn: the last row of one is needed to decode the next.
  ZeroedArray<std::uint8_t> m_blocks;
  std::uint8_t* mp_block = nullptr;
  const std::uint8_t* mp_previous_row = nullptr;
  bool m_finished;
};

// Undoes the TIFF predictor: each sample holds the difference to the one on its left. The last row is
// completed with zero differences.
class TIFFPredictorDecode final : public CodecFilter<FilterReader> {
public:
  TIFFPredictorDecode(std::unique_ptr<Filter> attached, int columns, int colors, int bits_per_component);

  const char* GetName() const override { return "TIFFPredictorDecode"; }
  std::uint64_t Process() override;

private:
  void DecodeRowByBits();

  std::size_t m_row_size;
  std::size_t m_columns;
  std::size_t m_colors;
  unsigned m_bits_per_component;
  ZeroedArray<std::uint8_t> m_row;
  bool m_finished;
};

}  // namespace flx::Filters
