#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"

namespace flx::PDF::Annots {

namespace {

constexpr double s_arcs_per_height = 5;
// A flat quadrilateral would have no end of them.
constexpr int s_max_arcs_per_quad = 5'000, s_max_arcs_per_annot = 200'000;
// The control points of an arc stand this share of its length along it, and as far aside.
constexpr double s_bulge = 0.5 / std::numbers::sqrt2;

// The first arc bulges to the right.
void AddWave(Appearance& appearance, const Point& start, const Point& end, int arc_count) {
  const Point step = (end - start) * (1.0 / arc_count), along = step * s_bulge;
  Point aside = {along.y, -along.x};
  appearance.MoveTo(start);
  for (int arc = 0; arc < arc_count; ++arc, aside = -aside) {
    const Point from = start + step * arc, to = from + step;
    appearance.CurveTo(from + along + aside, to - along + aside, to);
  }
}

}  // namespace

Squiggly Squiggly::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Squiggly(Annot::Create(doc, e_Squiggly, rect).GetSDFObj());
}

void Squiggly::RefreshAppearanceImpl() {
  ANNOT_DICT;
  int arcs_left = s_max_arcs_per_annot;
  const auto trace = [&](Appearance& appearance, const QuadPoint& quad) {
    const double wanted =
        std::ceil(Length(quad[1] - quad[0]) / (Length(quad[2] - quad[1]) / s_arcs_per_height));
    if (!(wanted <= std::min(s_max_arcs_per_quad, arcs_left)))
      return appearance.AddPolyline({quad.data(), 2});
    const int arc_count = std::max(static_cast<int>(wanted), 2);
    arcs_left -= arc_count;
    AddWave(appearance, quad[0], quad[1], arc_count);
  };
  StrokeQuads(trace, /*grows=*/true);
}

}  // namespace flx::PDF::Annots
