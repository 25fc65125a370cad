#pragma once
#include <functional>

#include "PDF/Annots/Markup.h"
#include "PDF/Base/QuadPoint.h"

namespace flx::PDF::Annots {
class Appearance;

// What marks runs of text, each with a quadrilateral.
class TextMarkup : public Markup {
public:
  explicit TextMarkup(SDF::Obj* obj = nullptr) : Markup(obj) {}

  // Without any, the rectangle stands for one.
  int GetQuadPointCount() const;
  // The corners run around it, in whichever order the file has them.
  QuadPoint GetQuadPoint(int index) const;
  // Stores the corners as given; the rectangle grows to hold them.
  void SetQuadPoint(int index, const QuadPoint& quad);

  void ChangeRectImpl(const Rect& rect) override;

protected:
  // Makes the appearance of a line along the foot of each quadrilateral. `trace` adds its path, which reaches
  // below the foot by `depth` times the height.
  void StrokeFeet(double depth, const std::function<void(Appearance&, const QuadPoint&)>& trace);
};

class Highlight : public TextMarkup {
public:
  using TextMarkup::TextMarkup;
  static Highlight Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

class Underline : public TextMarkup {
public:
  using TextMarkup::TextMarkup;
  static Underline Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

class Squiggly : public TextMarkup {
public:
  using TextMarkup::TextMarkup;
  static Squiggly Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

class StrikeOut : public TextMarkup {
public:
  using TextMarkup::TextMarkup;
  static StrikeOut Create(SDF::SDFDoc& doc, const Rect& rect);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
