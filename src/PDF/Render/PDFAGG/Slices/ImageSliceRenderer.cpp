#include "PDF/Render/PDFAGG/Slices/ImageSliceRenderer.h"

#include "Common/Numbers.h"

namespace flx::PDF {

std::pair<int, int> SliceScratch::FindPixels(double origin, double step, int first, int end) const {
  if (step == 0) return {first, origin >= top && origin < bottom ? end : first};
  // Neighbouring slices compute their common boundary from the same numbers.
  const auto find_boundary = [&](double row) {
    return static_cast<int>(Common::Clip(std::ceil((row - origin) / step - 0.5), first, end));
  };
  return {find_boundary(step > 0 ? top : bottom), find_boundary(step > 0 ? bottom : top)};
}

}  // namespace flx::PDF
