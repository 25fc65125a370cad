/*
 * Prepares the mask, shifted in 64 bits so that a width of 32 works, and pads the last byte.
 */
#include "Filters/BitStreamWriter.h"

namespace flx::Filters {

BitStreamWriterBase::BitStreamWriterBase(unsigned bits_per_value)
    : m_mask(static_cast<std::uint32_t>((std::uint64_t{1} << bits_per_value) - 1)), m_width(bits_per_value) {}

void BitStreamWriterBase::Flush() {
  if (m_pending_bits > 0) PutByte(static_cast<std::uint8_t>(m_pending << (8 - m_pending_bits)));
  m_pending_bits = 0;
}

}  // namespace flx::Filters
