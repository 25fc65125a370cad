/*
 * Fills a table of 255 strengths from a formula, and notes whether it changes anything so that
 * lookups can skip it.
 */
#include "PDF/Render/PDFAGG/Coverage/CoverTable.h"

#include <cmath>

#include "Common/Numbers.h"

namespace flx::PDF {

template <class Function>
CoverTable CoverTable::Sample(Function strength) {
  CoverTable result;
  // Entry 0 stays 0: what a shape doesn't touch is never painted.
  for (int cover = 1; cover < 256; ++cover) {
    result.m_table[cover] = Common::SaturatedInteger<std::uint8_t>(strength(cover) * 255 + 0.5);
    result.m_identity &= result.m_table[cover] == cover;
  }
  return result;
}

CoverTable CoverTable::Power(double gamma) {
  return Sample([gamma](int cover) { return std::pow(cover / 255.0, gamma); });
}

// With `full` at 0.5, a cover of 128 comes to 256 and saturates to 255.
CoverTable CoverTable::Linear(double full) {
  return Sample([full](int cover) { return cover / 255.0 / full; });
}

CoverTable CoverTable::Scaled(double factor) const {
  // Reads through the operator, since a default identity has only zeros in its table.
  return Sample([&](int cover) { return (*this)[cover] / 255.0 * factor; });
}

}  // namespace flx::PDF
