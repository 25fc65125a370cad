#include "PDF/Image/BitExpansion.h"

namespace flx::PDF {

void MakeBitExpansionTable(std::uint8_t* table, std::uint8_t value_of_1, std::uint8_t value_of_0) {
  for (int byte = 0; byte < 256; ++byte) {
    for (int i = 0; i < 16; ++i) *table++ = byte >> (7 - i % 8) & 1 ? value_of_1 : value_of_0;
  }
}

}  // namespace flx::PDF
