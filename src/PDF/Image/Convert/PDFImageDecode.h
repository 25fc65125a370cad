#pragma once
#include <vector>

#include "Filters/Filter.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// Applies the /Decode array of an image to its samples, which keep their depth. Delivers nothing without one.
class PDFImageDecode final : public Filters::BufFilter {
public:
  PDFImageDecode(std::unique_ptr<Filters::Filter> data, int width, int components, int bits_per_component,
                 const SDF::Obj* decode);

  const char* GetName() const override { return ""; }
  std::uint64_t SetStreamLength(std::uint64_t) override { return m_available; }
  void Flush() override {}
  // One row.
  std::uint64_t Process() override;

private:
  std::uint64_t DecodeBits();
  std::uint64_t DecodeSamples();

  int m_bits;
  int m_width;
  std::size_t m_components;
  std::vector<double> m_low, m_range;
  bool m_is_finished;
};

}  // namespace flx::PDF
