#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// A rectangle that fills the content rectangle.
class Square : public Markup {
public:
  explicit Square(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // Red.
  static Square Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

// An ellipse that does.
class Circle : public Markup {
public:
  explicit Circle(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // Red.
  static Circle Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
