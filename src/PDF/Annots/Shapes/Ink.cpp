/*
 * Keeps freehand strokes as arrays of points in the annotation's /InkList, and edits, erases,
 * resizes and draws them. A refresh turns each distinct path into a dot, a polyline or fitted
 * curves, depending on its number of points and the smoothing flag, and gathers the area they
 * cover. Erase changes the stored points but not the drawing, which takes a later refresh.
 */
#include "PDF/Annots/Shapes/Ink.h"

#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"
#include "PDF/Annots/Shapes/Eraser.h"

namespace flx::PDF::Annots {

namespace {

constexpr const char* s_smoothing_key = "__smooth_with_bezier_curve";
// The square of the distance by which a curve may miss a point.
constexpr double s_smoothing_error = 4;

// Null for an index past the end and for an element that isn't an array, so the getters can treat
// both as an empty path.
SDF::Obj* FindPath(const SDF::Obj& annot, std::size_t index) {
  const SDF::Obj* const paths = SDF::FindArray(&annot, SDF::e_InkList);
  return paths && index < paths->Size() && paths->GetAt(index)->IsArray() ? paths->GetAt(index) : nullptr;
}

// These two return the box around the points that shape the path.
Rect AddSmoothStroke(Appearance& appearance, const std::vector<Point>& points) {
  std::vector<Common::BezierSegment> curves;
  Common::FitBezierCurves(points, s_smoothing_error, curves);
  Rect box = GetBoxAround({points.data(), 1}, 0);
  appearance.MoveTo(points[0]);
  for (const Common::BezierSegment& curve : curves) {
    // The first control point is left out, since the curve starts where the pen already is.
    appearance.CurveTo(curve[1], curve[2], curve[3]);
    // A Bézier curve never leaves the hull of its control points, so a box around these holds the
    // curve as well.
    box.Unite(GetBoxAround(curve, 0));
  }
  return box;
}

Rect AddStroke(Appearance& appearance, const std::vector<Point>& points, bool is_smooth) {
  if (points.size() == 1) {
    // The round pen makes a dot of it. Some viewers would draw only a sliver if the circle were closed.
    const Rect circle = GetBoxAround(points, 0.01);
    // The arc begins at 0 degrees, the rightmost point of the circle.
    appearance.MoveTo({circle.x2, points[0].y});
    appearance.ArcTo(circle, 0, 360);
  } else if (is_smooth) {
    return AddSmoothStroke(appearance, points);
  } else {
    appearance.AddPolyline(points);
  }
  return GetBoxAround(points, 0);
}

}  // namespace

Ink Ink::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Ink annot(Annot::Create(doc, e_Ink, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  annot.mp_obj->PutArray(SDF::e_InkList);
  return annot;
}

int Ink::GetPathCount() const {
  const SDF::Obj* const paths = SDF::FindArray(&ANNOT_DICT, SDF::e_InkList);
  return paths ? static_cast<int>(paths->Size()) : 0;
}

int Ink::GetPointCount(std::uint32_t path) const { return CountPoints(FindPath(ANNOT_DICT, path)); }

Point Ink::GetPoint(std::uint32_t path, std::uint32_t index) const {
  const SDF::Obj* const points = FindPath(ANNOT_DICT, path);
  // Both coordinates must be there: in an array of 5 numbers, index 2 would need a sixth and gives
  // the default point. The wider type keeps a large index from wrapping around.
  return points && std::size_t{2} * index + 1 < points->Size() ? GetPointAt(*points, index) : Point();
}

void Ink::SetPoint(std::uint32_t path, std::uint32_t index, const Point& point) {
  SDF::Obj& annot = ANNOT_DICT;
  // Checked before anything is added, so an index that is refused leaves the annotation unchanged.
  CheckIndex(std::max(path, index));
  SDF::Obj& paths = FindOrPutArray(annot, SDF::e_InkList);
  while (paths.Size() <= path) paths.PushBackArray();
  // An element that isn't an array is not overwritten: a new array is inserted in its place.
  SetPointAt(paths.GetAt(path)->IsArray() ? *paths.GetAt(path) : *paths.InsertArray(path), index, point);
  ExpandRectToPoint(point);
}

bool Ink::GetSmoothing() const {
  const SDF::Obj* const looks = SDF::FindDict(&ANNOT_DICT, SDF::e_MK);
  const SDF::Obj* const smooths = looks ? looks->FindObj(s_smoothing_key) : nullptr;
  // Smoothing is on unless a boolean says otherwise; an entry of another type is ignored.
  return !smooths || !smooths->IsBool() || smooths->GetBool();
}

void Ink::SetSmoothing(bool smooths) {
  FindOrPutDict(ANNOT_DICT, SDF::e_MK).PutBool(s_smoothing_key, smooths);
}

bool Ink::Erase(const Point& from, const Point& to, double half_width) {
  SDF::Obj* const paths = SDF::FindArray(&ANNOT_DICT, SDF::e_InkList);
  const Eraser eraser(from, to, half_width);
  if (!eraser.MayTouch(GetRect())) return false;
  // Runs backwards because the loop changes the list: erasing here doesn't shift the paths still
  // to come, and pieces added at the end aren't visited again.
  for (std::size_t i = paths ? paths->Size() : 0; i-- > 0;) {
    const SDF::Obj* const path = paths->GetAt(i);
    // Spares paths out of reach the cost of copying and cutting their points.
    if (!MayMeet(path, eraser.GetBox())) continue;
    const std::vector<Point> points = ReadPoints(path);
    const std::optional<Eraser::Pieces> pieces = eraser.Cut(points);
    if (!pieces) continue;
    // From here on `path` must not be used; the pieces hold copies of the points.
    paths->EraseAt(i);
    // The first piece takes the place of the old path and the others go to the end. If path 1 of 3
    // is cut in two, the pieces become paths 1 and 3.
    for (const std::vector<Point>& piece : *pieces)
      AppendPoints(&piece == &pieces->front() ? *paths->InsertArray(i) : *paths->PushBackArray(), piece);
    // A refresh leaves the appearance of an annotation without any path as it is.
    if (pieces->empty() && (points.size() > 1 || paths->Size() == 0)) paths->InsertArray(i);
  }
  return true;
}

void Ink::RefreshAppearanceImpl() {
  if (!IsValid() || GetPathCount() == 0) return;
  const bool is_smooth = GetSmoothing();
  Appearance appearance(*this);
  // The pen reaches half its width beyond the points, and smoothing adds 0.5: a pen of 3 gives
  // 1.5, or 2 with smoothing.
  const double margin = appearance.UsePen() / 2 + (is_smooth ? 0.5 : 0);
  appearance.SetOpacity(GetOpacity());
  appearance.GetState().SetLineCap(GState::e_round_cap);
  appearance.GetState().SetLineJoin(GState::e_round_join);
  for (const SDF::Obj* const path : ListInkPaths(*mp_obj)) {
    const std::vector<Point> points = ReadPoints(path);
    if (points.empty()) continue;
    Rect box = AddStroke(appearance, points, is_smooth);
    box.Inflate(margin);
    appearance.Cover(box);
    // Without a colour the path isn't stroked, though its box has been covered all the same.
    appearance.Paint(GetColorCompNum() > 0, false);
  }
  // With smoothing the rectangle is set anew from what was covered, so it can shrink as well as
  // grow.
  if (is_smooth) SetRect(appearance.GetCovered().value_or(Rect()));
  appearance.Install();
}

void Ink::ChangeRectImpl(const Rect& rect) {
  if (!IsValid()) return;
  const Common::Matrix2D matrix = ResizeStroke(rect);
  // ListInkPaths names a shared array once, so its points are mapped a single time.
  for (SDF::Obj* const path : ListInkPaths(*mp_obj)) MapPoints(path, matrix, *this);
}

}  // namespace flx::PDF::Annots
