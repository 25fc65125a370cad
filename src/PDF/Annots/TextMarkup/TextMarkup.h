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

  // Without any, the rectangle stands for one, which a refresh stores.
  int GetQuadPointCount() const;
  // The corners run around it, in whichever order the file has them.
  QuadPoint GetQuadPoint(int index) const;
  // Stores the corners as given; the rectangle grows to hold them.
  void SetQuadPoint(int index, const QuadPoint& quad);

  void ChangeRectImpl(const Rect& rect) override;

protected:
  // Stores the rectangle as a quadrilateral if there is none. Some viewers show nothing without one, and a
  // rectangle that grows around the drawing no longer says where the text is.
  void EnsureQuadPoints();
  // Makes an appearance of the paths that `trace` adds. With `grows`, the rectangle grows to hold them.
  void StrokeQuads(const std::function<void(Appearance&, const QuadPoint&)>& trace, bool grows);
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
