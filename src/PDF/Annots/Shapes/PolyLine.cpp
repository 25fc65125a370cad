/*
 * Stores and draws chains of straight lines, open or closed. Both kinds keep their points in the
 * Vertices array, and a new annotation has a single vertex, so nothing is drawn until SetVertex
 * has added a second. The open chain draws its first and last segments through DrawLineEnding and
 * strokes the rest as one path, while the closed one paints a single polygon and has no endings.
 */
#include "PDF/Annots/Shapes/PolyLine.h"

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::PolyLine::IntentName>() {
  using enum PDF::Annots::PolyLine::IntentName;
  static constexpr EnumName names[] = {{int(e_polygon_cloud), "PolygonCloud"},
                                       {int(e_polyline_dimension), "PolyLineDimension"},
                                       {int(e_polygon_dimension), "PolygonDimension"},
                                       {int(e_unknown), "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

PolyLine PolyLine::Create(SDF::SDFDoc& doc, const Rect& rect) {
  PolyLine annot(Annot::Create(doc, e_Polyline, rect).GetSDFObj());
  annot.SetVertex(0, {rect.x1, rect.y1});
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

Polygon Polygon::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Polygon annot(Annot::Create(doc, e_Polygon, rect).GetSDFObj());
  annot.SetVertex(0, {(rect.x1 + rect.x2) / 2, (rect.y1 + rect.y2) / 2});
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

int PolyLine::GetVertexCount() const { return CountPoints(ANNOT_DICT.FindObj("Vertices")); }

Point PolyLine::GetVertex(int index) const {
  const SDF::Obj* const vertices = ANNOT_DICT.FindObj("Vertices");
  // Keeps the dereference below from being reached without an array, since there are no points to
  // count then.
  if (index < 0 || index >= CountPoints(vertices))
    FLX_CHECK(false, "PolyLine::GetVertex(): vertex index out of bounds.");
  return GetPointAt(*vertices, index);
}

void PolyLine::SetVertex(int index, const Point& point) {
  SDF::Obj& annot = ANNOT_DICT;
  // The index is checked before FindOrPutArray can add an array to the annotation.
  CheckIndex(index);
  SetPointAt(FindOrPutArray(annot, "Vertices"), index, point);
  ExpandRectToPoint(point);
}

PolyLine::IntentName PolyLine::GetIntentName() const {
  return SimpleEnumMapper<IntentName>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_IT, ""));
}
void PolyLine::SetIntentName(IntentName intent) {
  // Unlike Line::SetIntentType this writes e_unknown too, as the name Unknown.
  ANNOT_DICT.PutName(SDF::e_IT, SimpleEnumMapper<IntentName>::GetName(intent));
}

void PolyLine::RefreshAppearanceImpl() {
  if (!IsValid() || GetVertexCount() < 2) return;
  const std::vector<Point> vertices = ReadPoints(mp_obj->FindObj("Vertices"));
  // Each ending needs a segment of its own.
  const Point middle = Lerp(vertices.front(), vertices.back(), 0.5);
  // These are the vertices without the first and last. Two vertices leave none, so the middle of
  // the segment stands in and each half carries one ending. The span owns nothing: middle and
  // vertices must outlive it.
  const std::span<const Point> inner =
      vertices.size() == 2 ? std::span(&middle, 1) : std::span(vertices).subspan(1, vertices.size() - 2);

  Appearance appearance(*this);
  appearance.UsePen();
  appearance.SetOpacity(GetOpacity());
  appearance.UseWindingRule();
  const bool is_filled = appearance.UseInteriorColor(*this);
  // Both calls go from the inner vertex outwards, so that the ending lies at the tip of the chain.
  appearance.Cover(DrawLineEnding(appearance, inner.front(), vertices.front(), GetStartStyle(), is_filled));
  appearance.Cover(DrawLineEnding(appearance, inner.back(), vertices.back(), GetEndStyle(), is_filled));
  // With three vertices the two end segments meet at the only inner one and nothing is left to
  // stroke. With four, this is the segment between the second and the third.
  if (inner.size() > 1) {
    appearance.AddPolyline(inner);
    appearance.Cover(appearance.Stroke());
  }
  appearance.Install();
}

void Polygon::RefreshAppearanceImpl() {
  if (!IsValid() || GetVertexCount() < 2) return;
  Appearance appearance(*this, Appearance::e_new_stream);
  // UsePen stands first so that it is called even when there is no colour; the other way round, &&
  // would skip it.
  const bool is_stroked = appearance.UsePen() > 0 && GetColorCompNum() > 0;
  const bool is_filled = appearance.UseInteriorColor(*this);
  appearance.SetOpacity(GetOpacity());
  appearance.UseWindingRule();
  appearance.AddPolygon(ReadPoints(mp_obj->FindObj("Vertices")));
  appearance.Cover(appearance.Paint(is_stroked, is_filled));
  appearance.Install();
}

void PolyLine::ChangeRectImpl(const Rect& rect) {
  SDF::Obj* const vertices = ANNOT_DICT.FindObj("Vertices");
  // ResizeStroke is called only when there are points to map.
  if (CountPoints(vertices) > 0) MapPoints(vertices, ResizeStroke(rect), *this);
}

}  // namespace flx::PDF::Annots
