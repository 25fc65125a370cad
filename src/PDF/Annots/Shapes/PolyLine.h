#pragma once
#include "PDF/Annots/Shapes/Line.h"

namespace flx::PDF::Annots {

// A chain of straight lines. Of a line's entries it has the two endings.
class PolyLine : public Line {
public:
  enum class IntentName : int { e_polygon_cloud, e_polyline_dimension, e_polygon_dimension, e_unknown };

  explicit PolyLine(SDF::Obj* obj = nullptr) : Line(obj) {}
  // Red, with the first corner as its only vertex.
  static PolyLine Create(SDF::SDFDoc& doc, const Rect& rect);

  int GetVertexCount() const;
  Point GetVertex(int index) const;
  // Vertices before it that are missing become (0, 0). The rectangle grows to hold the point.
  void SetVertex(int index, const Point& point);
  IntentName GetIntentName() const;
  void SetIntentName(IntentName intent);

  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;
};

// A closed one.
class Polygon : public PolyLine {
public:
  using PolyLine::PolyLine;
  // Red, with the centre as its only vertex.
  static Polygon Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
