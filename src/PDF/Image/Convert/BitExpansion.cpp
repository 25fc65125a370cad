#include "PDF/Image/Convert/BitExpansion.h"

#include <array>
#include <cstring>

namespace flx::PDF {

void MakeBitExpansionTable(std::uint8_t* table, std::uint8_t value_of_1, std::uint8_t value_of_0) {
  for (int byte = 0; byte < 256; ++byte) {
    for (int i = 0; i < 16; ++i) *table++ = byte >> (7 - i % 8) & 1 ? value_of_1 : value_of_0;
  }
}

const std::uint8_t* GetBitExpansionTable(bool bit_of_255) {
  static const auto tables = [] {
    std::array<std::array<std::uint8_t, 4096>, 2> both;
    MakeBitExpansionTable(both[0].data(), 0, 255);
    MakeBitExpansionTable(both[1].data(), 255, 0);
    return both;
  }();
  return tables[bit_of_255].data();
}

void ExpandBitRows(const BitRows& rows, const std::uint8_t* table) {
  const std::size_t row_size = (rows.bits_per_row + 7) / 8;
  for (std::size_t y = 0; y < rows.rows; ++y) {
    const std::uint8_t* const input = rows.input + y * rows.input_stride;
    std::uint8_t* const output = rows.output + y * rows.output_stride;
    for (std::size_t i = 0; i < row_size; ++i)
      std::memcpy(output + 8 * i, table + std::size_t{16} * input[i], 8);
  }
}

int ToBitsPerComponent(int bits) {
  return bits == 0 || bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16 ? bits : -16;
}

}  // namespace flx::PDF
