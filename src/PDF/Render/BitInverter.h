#pragma once
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// Inverts the colours of BGRA pixels, for reading at night.
class BitInverter {
public:
  explicit BitInverter(const Surface& bitmap);
  // The box lies inside the bitmap.
  void Invert(const IntBox& box) const;

private:
  std::ptrdiff_t Stride() const { return m_bitmap.stride; }

  Surface m_bitmap;
};

}  // namespace flx::PDF
