#pragma once
#include <cstdint>

#include "PDF/Render/PDFAGG/DrawingPrices.h"

namespace flx::PDF {

// The colours of a paint that changes from pixel to pixel: a shading, a pattern, an image or a group.
class ISpanGenerator {
public:
  // Writes the n pixels from (x, y) to the right, packed in the layout of the surface; for spot colours, the
  // colorants and alpha.
  virtual void generate(std::uint8_t* pixels, int x, int y, int n) = 0;
  // Roughly, in pixels of a plain colour.
  virtual int GetPriceOfPixel() const { return Prices::s_bitmap; }

protected:
  ~ISpanGenerator() = default;
};

}  // namespace flx::PDF
