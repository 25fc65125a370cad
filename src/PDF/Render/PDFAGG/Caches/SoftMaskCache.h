#pragma once
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Render/PDFAGG/Pixels/PaintState.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// The soft mask that an engine drew last. One mask often serves thousands of elements in a row.
struct SoftMaskCache {
  void Forget() { mask = nullptr; }

  const SDF::Obj* mask = nullptr;
  // From the space of the mask's form to the surface.
  Common::Matrix2D to_device;
  // The pixels that the bitmap is right for.
  IntBox valid_box;
  // How often this mask was drawn, for ever larger boxes.
  int uses = 0;
  SoftMaskBitmap bitmap;
  SurfaceBuffer memory{SurfaceBuffer::e_filled_whole};
};

}  // namespace flx::PDF
