#pragma once
#include <cstdint>

#include "Filters/FilterReader.h"

namespace flx::Filters {

// Reads unsigned numbers of 1 to 32 bits, packed most significant bit first.
class BitStreamReader {
public:
  explicit BitStreamReader(Filter& source, unsigned bits_per_sample = 8)
      : m_bytes(source), m_bits_per_sample(bits_per_sample) {}

  // Throws "BitsPerSample per sample is not valid." when the data end inside the sample.
  std::uint32_t GetSample() { return GetSample(m_bits_per_sample); }
  // The next bits, whatever the sample width; 0 bits read nothing.
  std::uint32_t GetSample(unsigned bit_count) {
    if (bit_count > m_bits_left) return GetSampleAcrossBytes(bit_count);
    m_bits_left -= bit_count;
    return (m_byte >> m_bits_left) & ((1U << bit_count) - 1);
  }
  void SetBitsPerSample(unsigned bits) { m_bits_per_sample = bits; }

  // The next sample starts at a byte boundary.
  void SkipToByte() { m_bits_left = 0; }
  // Whether not a single bit is left.
  bool IsAtEnd() { return m_bits_left == 0 && m_bytes.Peek() < 0; }
  // Tells the source which of its bytes have been used. Call it before anybody else reads there.
  void ConsumeWindow() { m_bytes.ConsumeWindow(); }

private:
  std::uint32_t GetSampleAcrossBytes(unsigned bit_count);

  FilterReader m_bytes;
  unsigned m_bits_per_sample;
  std::uint32_t m_byte = 0;
  unsigned m_bits_left = 0;  // Of the byte: 0 to 8, its lowest ones.
};

}  // namespace flx::Filters
