/*
 * Gathers a number that the current byte can't supply alone: its unread low bits come first, whole
 * bytes follow until there are enough, and the surplus stays for the next call.
 */
#include "Filters/BitStreamReader.h"

#include "Common/Exception.h"

namespace flx::Filters {

std::uint32_t BitStreamReader::GetSampleAcrossBytes(unsigned bit_count) {
  std::uint64_t bits = m_byte & ((1U << m_bits_left) - 1);
  unsigned available = m_bits_left;
  m_bits_left = 0;
  for (; available < bit_count; available += 8) {
    const int byte = m_bytes.Get();
    if (byte < 0) {
      ::flx::Common::ThrowFailedCheck<Common::Exception>("false", __LINE__, __FILE__,
                                                         "flx::Filters::BitStreamReader::GetSample",
                                                         "BitsPerSample per sample is not valid.");
    }
    m_byte = static_cast<std::uint32_t>(byte);
    // Up to 39 bits meet here, 7 of them surplus, hence the 64-bit type.
    bits = bits << 8 | m_byte;
  }
  m_bits_left = available - bit_count;
  return static_cast<std::uint32_t>(bits >> m_bits_left & ((std::uint64_t{1} << bit_count) - 1));
}

}  // namespace flx::Filters
