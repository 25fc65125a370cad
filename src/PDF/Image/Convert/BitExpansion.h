#pragma once
#include <cstddef>
#include <cstdint>

namespace flx::PDF {

// Fills a table of 4096 bytes. For each value of a byte it has the bytes that the bits stand for, from the
// highest bit on, twice.
void MakeBitExpansionTable(std::uint8_t* table, std::uint8_t value_of_1, std::uint8_t value_of_0);

// Such a table that makes 255 of the one bit and 0 of the other. It lasts as long as the process.
const std::uint8_t* GetBitExpansionTable(bool bit_of_255);

struct BitRows {
  std::size_t rows, bits_per_row;
  const std::uint8_t* input;
  std::size_t input_stride;
  std::uint8_t* output;
  std::size_t output_stride;
};
// Writes 8 bytes for each byte of a row, also for its last.
void ExpandBitRows(const BitRows& rows, const std::uint8_t* table);

// The depth, or -16 when it is none of 0, 1, 2, 4, 8 and 16.
int ToBitsPerComponent(int bits);

}  // namespace flx::PDF
