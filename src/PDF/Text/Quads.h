#pragma once
#include <span>

#include "PDF/Base/QuadPoint.h"

namespace flx::PDF {

// Grows the quad over the others, and turns it to the average direction of all.
void MergeQuads(QuadPoint& base, std::span<const QuadPoint> others);

// The same for a quad that continues the base: it has the same direction within 2 degrees, lies at most the
// tolerance away along the text, and has its foot and head within a quarter of that. Otherwise false, and the
// base is unchanged.
bool MergeAlignedQuad(QuadPoint& base, const QuadPoint& other, double tolerance);

}  // namespace flx::PDF
