#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// Freehand strokes.
class Ink : public Markup {
public:
  explicit Ink(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // Red, and without paths.
  static Ink Create(SDF::SDFDoc& doc, const Rect& rect);

  // What isn't there reads as 0, or (0, 0).
  int GetPathCount() const;
  int GetPointCount(std::uint32_t path) const;
  Point GetPoint(std::uint32_t path, std::uint32_t index) const;
  // Paths and points before it that are missing are added. The rectangle grows to hold the point.
  void SetPoint(std::uint32_t path, std::uint32_t index, const Point& point);
  // Whether curves are fitted to the points, which they are at first.
  bool GetSmoothing() const;
  void SetSmoothing(bool smooths);

  // Removes the ink that lies under an Eraser. The first piece of a cut path keeps its place, the others are
  // appended. False when the eraser is beside the rectangle.
  bool Erase(const Point& from, const Point& to, double half_width);

  // With smoothing the rectangle becomes that of the ink; without, it only grows.
  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;
};

}  // namespace flx::PDF::Annots
