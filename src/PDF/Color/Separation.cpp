/*
 * Converts tints of a single ink. For the name All the result comes straight from the tint,
 * without the function or the alternate; other names go to TintedSpace.
 */
#include "PDF/Color/Separation.h"

#include <algorithm>

#include "PDF/Base/ColorPt.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

Separation::Separation(SDF::Obj* obj) : TintedSpace(obj), m_name(obj->GetAt(1)->GetName()) {}

void Separation::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  if (!IsAll()) return TintedSpace::Convert2Gray(in, out);
  // Tints count ink and gray counts light, so a tint of 0.25 becomes gray 0.75.
  out[0] = 1 - in[0];
}

void Separation::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  if (!IsAll()) return TintedSpace::Convert2RGB(in, out);
  out[0] = out[1] = out[2] = 1 - in[0];
}

void Separation::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  if (!IsAll()) return TintedSpace::Convert2CMYK(in, out);
  // Each of the four process inks gets the same amount.
  std::fill_n(out.Data(), 4, double{in[0]});
}

void Separation::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (!IsAll()) return TintedSpace::Convert2RGB(pixels, out);
  ConvertPixels2RGB(pixels, out);
}

void Separation::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (!IsAll()) return TintedSpace::Convert2CMYK(pixels, out);
  ConvertPixels2CMYK(pixels, out);
}

}  // namespace flx::PDF::Color
