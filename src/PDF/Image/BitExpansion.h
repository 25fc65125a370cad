#pragma once
#include <cstdint>

namespace flx::PDF {

// Fills a table of 4096 bytes. For each value of a byte it has the bytes that the bits stand for, from the
// highest bit on, twice.
void MakeBitExpansionTable(std::uint8_t* table, std::uint8_t value_of_1, std::uint8_t value_of_0);

}  // namespace flx::PDF
