#pragma once
#include <array>
#include <cstdint>

namespace flx::PDF {

// Maps the covered share of a pixel to the strength that it is painted with. Starts as the identity.
class CoverTable {
public:
  // (cover / 255) ^ gamma
  static CoverTable Power(double gamma);
  // Rises evenly from 0 and reaches full strength at a share of `full`.
  static CoverTable Linear(double full);
  CoverTable Scaled(double factor) const;

  bool IsIdentity() const { return m_identity; }
  std::uint8_t operator[](std::uint8_t cover) const { return m_identity ? cover : m_table[cover]; }

private:
  template <class Function>
  static CoverTable Sample(Function strength);

  bool m_identity = true;
  std::array<std::uint8_t, 256> m_table{};
};

}  // namespace flx::PDF
