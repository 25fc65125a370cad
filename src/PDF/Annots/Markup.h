#pragma once
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/Popup.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::PDF::Annots {

// What all comments have in common: notes, shapes, highlights and the like.
class Markup : public Annot {
public:
  enum BorderEffect : std::uint32_t { e_none, e_cloudy };

  explicit Markup(SDF::Obj* obj = nullptr) : Annot(obj) {}

  // The author.
  UString GetTitle() const;
  void SetTitle(const UString& title);
  UString GetSubject() const;
  void SetSubject(const UString& subject);
  Date GetCreationDates() const;
  void SetCreationDates(const Date& date);
  Popup GetPopup() const;
  void SetPopup(const Popup& popup);

  double GetOpacity() const;
  void SetOpacity(double opacity);
  BorderEffect GetBorderEffect() const;
  double GetBorderEffectIntensity() const;
  void SetBorderEffectIntensity(double intensity);
  // Gray, RGB or CMYK by the number of components; 0 stands for no colour.
  ColorPt GetInteriorColor() const;
  int GetInteriorColorCompNum() const;
  ColorSpace GetInteriorColorSpace() const;
  void SetInteriorColor(const ColorPt& color, int comp_num = 3);

  // The rectangle less the padding. The rectangle grows to hold what is set.
  Rect GetContentRect() const;
  void SetContentRect(const Rect& inner);
  // At the left, bottom, right and top. Neither throws on a handle that isn't valid.
  Rect GetPadding() const;
  void SetPadding(const Rect& padding);

  // The content rectangle is scaled along by the first, and stays where it is in the second.
  void ChangeRectImpl(const Rect& rect) override;
  void ExpandRect(const Rect& rect) override;

protected:
  // Markup's ChangeRectImpl that also takes an array of points along, which may be null.
  void ResizeWithPoints(SDF::Obj* points, const Rect& rect);
  // The same for points that are stroked; returns the matrix for them.
  Common::Matrix2D ResizeStroke(const Rect& rect);
};

}  // namespace flx::PDF::Annots
