/*
 * Writes rows as differences to the row above, and turns PNG or TIFF differences back into rows.
 * The decoders own their row memory and offer it as the filter's window through UseBuffer. Their
 * constructors check the measures with RowSize; a result of 0 sets m_finished, so that Process
 * delivers nothing. RowFilters undoes the differences, except in TIFF samples of neither 8 nor 16
 * bits, which DecodeRowByBits handles.
 */
#include "Filters/Codecs/Predictors.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "Filters/BitStreamReader.h"
#include "Filters/BitStreamWriter.h"
#include "Filters/Codecs/RowFilters.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Filters {
namespace {

constexpr std::size_t s_row_buf_size = 256;
constexpr std::size_t s_decode_block_size = 8192;
constexpr std::uint64_t s_max_row_size = 1U << 30;
// Keeps the sums in DecodeRowByBits below 256 KiB. Without a limit, 1-bit colors could ask for 32
// times the size of the row itself.
constexpr int s_max_tiff_colors = 0xFFFF;
constexpr std::uint8_t s_png_up = 2;

// The bytes of a row; 0 when the numbers, which come from a file, make no sense.
std::size_t RowSize(int columns, int colors, int bits_per_component) {
  if (columns < 1 || colors < 1 || bits_per_component < 1 || bits_per_component > 32) return 0;
  // Neither of the two products can overflow: the first is below 2^37.
  const std::uint64_t pixel_bits = std::uint64_t{static_cast<unsigned>(colors)} * bits_per_component;
  if (pixel_bits > s_max_row_size * 8 / columns) return 0;
  // Rounds up to whole bytes: 10 columns of one 1-bit color give (10 + 7) / 8 = 2.
  return (pixel_bits * columns + 7) / 8;
}

// Damaged files ask for enormous rows.
ZeroedArray<std::uint8_t> AllocateRows(std::size_t size) {
  auto rows = MakeZeroedArray<std::uint8_t>(size);
  if (!rows) throw std::bad_alloc();
  return rows;
}

}  // namespace

// The row size is a divisor here and must not be 0. With 100 the buffer holds 2 rows, with 300
// one. The previous row starts as zeros, so the first row is written unchanged.
PNGPredictorEncode::PNGPredictorEncode(std::unique_ptr<Filter> attached, std::size_t row_size)
    // The buffer holds whole rows, so that none is cut when it is full.
    : CodecFilter(std::move(attached), std::max(s_row_buf_size / row_size, std::size_t{1}) * row_size, false),
      m_row_size(row_size),
      m_previous_row(std::make_unique<std::uint8_t[]>(row_size)),
      m_differences(std::make_unique<std::uint8_t[]>(row_size)) {}

std::uint64_t PNGPredictorEncode::Process() {
  std::uint8_t* row = mp_buf_begin;
  for (; static_cast<std::size_t>(mp_position - row) >= m_row_size; row += m_row_size) {
    // Bytes wrap: 5 below 10 gives 251, and when decoded 10 + 251 gives 5 again.
    std::transform(row, row + m_row_size, m_previous_row.get(), m_differences.get(),
                   std::minus<std::uint8_t>());
    std::copy_n(row, m_row_size, m_previous_row.get());
    m_attached_stream.WriteUChar(s_png_up);
    m_attached_stream.WriteBuffer({m_differences.get(), m_row_size});
  }
  const auto rest = static_cast<std::size_t>(mp_position - row);
  // A rest remains only when the buffer isn't full. BufFilter::Begin, which calls Process on a
  // full one, then sets the position back to the start, where a rest would be overwritten.
  std::memmove(mp_buf_begin, row, rest);
  mp_position = mp_buf_begin + rest;
  m_available = static_cast<std::uint64_t>(mp_buf_end - mp_position);
  return m_available;
}

void PNGPredictorEncode::Flush() {
  Process();
  CodecFilter::Flush();
}

PNGPredictorDecode::PNGPredictorDecode(std::unique_ptr<Filter> attached, int columns, int colors,
                                       int bits_per_component)
    : CodecFilter(std::move(attached), 0, true),
      m_row_size(RowSize(columns, colors, bits_per_component)),
      m_bytes_per_pixel((std::size_t{static_cast<unsigned>(colors)} * bits_per_component + 7) / 8),
      m_finished(m_row_size == 0) {
  if (m_finished) return;
  // Rows of 300 bytes give blocks of 27 rows, or 8100 bytes; a row above 4096 bytes gets a block
  // of its own.
  m_block_size = std::max(s_decode_block_size / m_row_size, std::size_t{1}) * m_row_size;
  m_blocks = AllocateRows(2 * m_block_size);
  mp_block = m_blocks.get();
  // The first row has none above it. It is decoded against the last row of the second block, which
  // is still zero then.
  mp_previous_row = m_blocks.get() + 2 * m_block_size - m_row_size;
}

std::uint64_t PNGPredictorDecode::Process() {
  std::size_t size = 0;
  while (!m_finished && size < m_block_size) {
    std::uint8_t* const row = mp_block + size;
    // At the end of the data count is 0, so nothing is decoded and the loop ends. A last row that
    // is cut is delivered as far as it goes.
    const int type = m_attached_stream.Get();
    const std::size_t count = m_attached_stream.Read({row, m_row_size});
    UndoPNGFilter(type, {row, count}, mp_previous_row, m_bytes_per_pixel);
    mp_previous_row = row;
    m_finished = count < m_row_size;
    size += count;
  }
  UseBuffer(mp_block, size);
  mp_block = mp_block == m_blocks.get() ? mp_block + m_block_size : m_blocks.get();
  return size;
}

TIFFPredictorDecode::TIFFPredictorDecode(std::unique_ptr<Filter> attached, int columns, int colors,
                                         int bits_per_component)
    : CodecFilter(std::move(attached), 0, true),
      m_row_size(colors <= s_max_tiff_colors ? RowSize(columns, colors, bits_per_component) : 0),
      m_columns(static_cast<unsigned>(columns)),
      m_colors(static_cast<unsigned>(colors)),
      m_bits_per_component(static_cast<unsigned>(bits_per_component)),
      m_finished(m_row_size == 0) {
  if (m_finished) return;
  m_row = AllocateRows(m_row_size);
  UseBuffer(m_row.get(), m_row_size);
}

std::uint64_t TIFFPredictorDecode::Process() {
  if (m_finished) return 0;
  const std::size_t count = m_attached_stream.Read({m_row.get(), m_row_size});
  m_finished = count < m_row_size;
  if (count == 0) return 0;
  // The buffer still holds the row before, whose bytes would otherwise be taken for differences.
  std::fill(m_row.get() + count, m_row.get() + m_row_size, std::uint8_t{0});
  if (m_bits_per_component == 8) {
    AddLeftBytes({m_row.get(), m_row_size}, m_colors);
  } else if (m_bits_per_component == 16) {
    AddLeftShorts({m_row.get(), m_row_size}, m_colors);
  } else {
    DecodeRowByBits();
  }
  return m_row_size;
}

void TIFFPredictorDecode::DecodeRowByBits() {
  ExtBufInputFilter row({m_row.get(), m_row_size});
  BitStreamReader reader(row, m_bits_per_component);
  // The writer never overtakes the reader: it stores a byte when all its bits have been read.
  BitStreamBufWriter writer(m_row.get(), m_bits_per_component);
  std::vector<std::uint32_t> sums(m_colors);
  for (std::size_t column = 0; column < m_columns; ++column) {
    // Each color has its own sum, which starts from 0 in every row. The sum isn't reduced to the
    // sample's width here, so this relies on the writer taking only the low bits.
    for (std::uint32_t& sum : sums) writer.WriteBits(sum += reader.GetSample());
  }
  writer.Flush();
}

}  // namespace flx::Filters
