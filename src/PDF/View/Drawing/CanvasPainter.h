#pragma once
#include <span>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {
struct RenderJob;

// Paints the background, and the paper, frame and shadow of each page, within the job's clips.
void PaintPageBackdrops(const RenderJob& job);

// Inverts the colour of every pixel that a quadrilateral touches, within the clips, which lie inside the BGRA
// surface. Doing it again undoes it, and so does an overlap.
void InvertQuads(const Surface& canvas, std::span<const IntBox> clips, std::span<const QuadPoint> quads,
                 const Common::Matrix2D& to_pixels);

}  // namespace flx::PDF
