#pragma once
#include <array>
#include <atomic>
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/Surface.h"

// From the pixels that the engine draws to those that the caller gets. Both are premultiplied, but CMYK is
// drawn as 255 less the ink and handed out as ink.
namespace flx::PDF {
class SeparationPlanes;

// Red, green, blue and alpha, not premultiplied.
using PageColor = std::array<std::uint8_t, 4>;

struct OutputConversion {
  // False: every pixel is converted as it is. True: empty pixels leave the output alone, and the others are
  // laid over the background wherever the output isn't transparent.
  bool composite = false;
  PageColor background = {255, 255, 255, 255};
  // The checkerboard in place of the background colour.
  bool transparency_grid = false;
  int grid_x = 0, grid_y = 0;
  // CMYK output stays as the engine draws it: for a group that is to be composited.
  bool keep_complemented = false;
  const SeparationPlanes* planes = nullptr;
  // Each ends the conversion before the next row. May be null.
  std::array<const std::atomic<bool>*, 2> stop_flags = {};
};

// Converts the pixels inside the box from BGRA or CMYK into any layout. False when the surfaces differ in
// size, are the same or empty, or a flag stopped it.
bool ConvertPixelBuffer(const Surface& source, const Surface& output, const IntBox& box,
                        const OutputConversion& conversion);
// The result of a compositing conversion into a BGRA buffer full of the colour, without a second buffer: for
// pixels that were drawn on transparency.
void FillBehind(const Surface& bgra, const IntBox& box, const PageColor& color);

// Turns ink into what the engine draws, and back.
void ComplementColors(const Surface& surface, const IntBox& box);
// Divides the colours of finished output by their alpha; CMYK is taken as ink.
void Unpremultiply(const Surface& output);

}  // namespace flx::PDF
