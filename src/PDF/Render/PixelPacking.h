#pragma once
#include "PDF/Render/PDFDraw.h"

namespace flx::PDF {

int GetPixelSize(PDFDraw::PixelFormat format);

// Rewrites what the rasterizer has drawn, BGRA or for e_cmyk inks and alpha, in place. Returns the new
// stride.
int PackPixels(const Surface& drawn, PDFDraw::PixelFormat format);

}  // namespace flx::PDF
