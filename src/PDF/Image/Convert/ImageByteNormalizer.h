#pragma once
#include "Filters/Filter.h"

namespace flx::PDF {

// Delivers a byte for each sample of an image and drops the padding of its rows. Samples of 16 bits keep
// their high byte. The flag spreads smaller ones over 0 to 255; without it they keep their value. Samples of
// other depths than 1, 2, 4, 8 and 16 bits give nothing.
class ImageByteNormalizer final : public Filters::BufFilter {
public:
  ImageByteNormalizer(std::unique_ptr<Filters::Filter> data, int width, int components,
                      int bits_per_component, bool scale);

  const char* GetName() const override { return "ImageByteNormalizer"; }
  void Flush() override { GetAttachedFilter()->Flush(); }
  std::uint64_t Process() override;

private:
  std::size_t UnpackBlock(const std::uint8_t* bytes, std::size_t size, std::uint8_t*& out);

  int m_bits;
  std::uint64_t m_row_samples;
  // Samples left in the row; for 16 bits, whether the next byte is a low one.
  std::uint64_t m_row_left;
  bool m_is_low_byte = false;
  // The samples of each byte value, most significant first.
  std::unique_ptr<std::uint8_t[][8]> m_samples;
};

}  // namespace flx::PDF
