/*
 * Turns a glyph procedure into an outline when it paints no more than one thing, in the inherited
 * paint. TraceType3Outline takes the elements one by one, TraceElement picks the way to trace a
 * filled path or an inline stencil, and the points are then brought through the element's CTM into
 * the outline's space. It gives up as soon as anything doesn't fit, and may then leave the outline
 * half made.
 */
#include "PDF/Render/PDFAGG/Caches/Type3Outline.h"

#include <algorithm>
#include <vector>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "Filters/FilterReader.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/IElementReader.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

constexpr int s_max_stencil_side = 256;

bool InheritsPaint(const GState& gs) {
  // Paint set by the procedure itself would be lost, as the outline holds only shapes.
  static constexpr GState::Attribute attributes[] = {
      GState::e_fill_cs,   GState::e_fill_color,     GState::e_opacity_fill,   GState::e_blend_mode,
      GState::e_soft_mask, GState::e_alpha_is_shape, GState::e_fill_overprint, GState::e_overprint_mode};
  return std::none_of(std::begin(attributes), std::end(attributes),
                      [&](auto attribute) { return gs.IsSet(attribute); });
}

void AddBox(double x1, double y1, double x2, double y2, GlyphOutline& outline) {
  outline.operators.insert(outline.operators.end(), {e_moveto, e_lineto, e_lineto, e_lineto, e_closepath});
  outline.points.insert(outline.points.end(), {x1, y1, x2, y1, x2, y2, x1, y2});
}

// A box for each run of painted samples, in the unit square.
bool TraceStencil(const Element& image, GlyphOutline& outline) {
  const int width = image.GetImageWidth(), height = image.GetImageHeight();
  if (!image.IsImageMask() || std::min(width, height) < 1 || std::max(width, height) > s_max_stencil_side)
    return false;
  const SDF::Obj* const decode = image.GetDecodeArray();
  // By default a sample of 0 paints; a decode array that starts with 1 turns this round.
  const bool ones_paint = decode && decode->GetAt(0)->GetNumber() == 1;

  const std::unique_ptr<Filters::Filter> samples = image.GetImageData();
  Filters::FilterReader reader(*samples);
  std::vector<std::uint8_t> row((width + 7) / 8);
  // Samples run from the high bit: x = 10 is bit 5 of byte 1. The test of the width keeps out the
  // padding bits.
  const auto paints = [&](int x) { return x < width && (row[x / 8] >> (7 - x % 8) & 1) == ones_paint; };
  // The first row of the image is the top one, while y points up.
  for (int y = height; y > 0; --y) {
    if (reader.Read(row) < row.size()) return false;
    for (int x = 0; x < width; ++x) {
      const int start = x;
      while (paints(x)) ++x;
      // Samples 2 to 4 in the top row of 8 give a box from 2 to 5 across and from 7 to 8 upwards.
      if (x > start) AddBox(start, y - 1, x, y, outline);
    }
  }
  outline.Transform({1.0 / width, 0, 0, 1.0 / height, 0, 0});
  return true;
}

bool TraceFill(const Element& element, GlyphOutline& outline) {
  // The outline has no place for a fill rule, so even-odd fills are refused.
  if (!element.IsFilled() || !element.IsWindingFill() || element.IsStroked() || element.IsClippingPath())
    return false;
  return WalkPath(element.GetPath(), [&](PathSegmentType type, const double* n) {
    if (type == e_rect) return AddBox(n[0], n[1], n[0] + n[2], n[1] + n[3], outline);
    outline.operators.push_back(type);
    outline.points.insert(outline.points.end(), n, n + GetCoordinateCount(type));
  });
}

bool TraceElement(const Element& element, GlyphOutline& outline) {
  if (element.GetType() == Element::e_path) return TraceFill(element, outline);
  return element.GetType() == Element::e_inline_image && TraceStencil(element, outline);
}

}  // namespace

bool TraceType3Outline(IElementReader& reader, const Common::Matrix2D& to_outline,
                       GlyphOutline& outline) try {
  outline.Clear();
  while (const Element* const element = reader.Next()) {
    if (element->GetType() == Element::e_group_begin || element->GetType() == Element::e_group_end) continue;
    // Points left by an earlier element mean that this would be a second one.
    if (!outline.points.empty() || !InheritsPaint(*element->GetGState()) || !TraceElement(*element, outline))
      return false;
    outline.Transform(to_outline * element->GetCTM());
  }
  return true;
} catch (const Common::Exception&) {
  // Running the procedure will report it.
  return false;
}

}  // namespace flx::PDF
