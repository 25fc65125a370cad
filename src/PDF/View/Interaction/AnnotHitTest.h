#pragma once
#include "Common/Geometry/Geometry.h"
#include "PDF/Pages/Page.h"

namespace flx::PDF {

// A click or a touch, in the space of its page.
struct HitProbe {
  Common::Point point;
  // By how much it may miss.
  double tolerance = 0;
  // Thinner strokes count as this wide.
  double min_line_width = 0;
};

// The topmost annotation that draws something at the point, or else the one that comes closest within the
// tolerance. So a frame is hit on its stroke, and not in its empty middle. Null for none; never a pop-up or a
// hidden one.
SDF::Obj* HitTestAnnots(const Page& page, const HitProbe& probe);

}  // namespace flx::PDF
