#pragma once
#include <cstdint>

namespace flx::Filters {

// Packs numbers of one width, 1 to 32 bits, most significant bit first. Flush before you destroy it.
class BitStreamWriterBase {
public:
  explicit BitStreamWriterBase(unsigned bits_per_value);
  virtual ~BitStreamWriterBase() = default;
  // Completes the last byte with zero bits.
  virtual void Flush();

  // Only the low bits of the value count.
  void WriteBits(std::uint32_t value) {
    m_pending = m_pending << m_width | (value & m_mask);
    for (m_pending_bits += m_width; m_pending_bits >= 8; m_pending_bits -= 8) {
      PutByte(static_cast<std::uint8_t>(m_pending >> (m_pending_bits - 8)));
    }
  }

protected:
  virtual void PutByte(std::uint8_t byte) = 0;

private:
  std::uint64_t m_pending = 0;
  unsigned m_pending_bits = 0;
  std::uint32_t m_mask;
  unsigned m_width;
};

// Writes into memory that its caller made large enough.
class BitStreamBufWriter final : public BitStreamWriterBase {
public:
  BitStreamBufWriter(std::uint8_t* output, unsigned bits_per_value)
      : BitStreamWriterBase(bits_per_value), mp_output(output) {}

protected:
  void PutByte(std::uint8_t byte) override { *mp_output++ = byte; }

private:
  std::uint8_t* mp_output;
};

}  // namespace flx::Filters
