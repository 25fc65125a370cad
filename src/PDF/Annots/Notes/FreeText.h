#pragma once
#include "PDF/Annots/Markup.h"
#include "PDF/Annots/Shapes/Line.h"

namespace flx::PDF::Annots {

// Text that stands on the page itself, perhaps with a line that points at something.
class FreeText : public Markup {
public:
  enum IntentName : int { e_FreeText, e_FreeTextCallout, e_FreeTextTypeWriter, e_Unknown };

  explicit FreeText(SDF::Obj* obj = nullptr) : Markup(obj) {}
  static FreeText Create(SDF::SDFDoc& doc, const Rect& rect);

  // Operators for colours and font, as in "0 g /Helv 12 Tf". Without the entry, the kit's own.
  UString GetDefaultAppearance() const;
  void SetDefaultAppearance(std::string_view operators);
  // 0 lets the text fit the box.
  double GetFontSize() const;
  void SetFontSize(double size);
  // 0 for left, 1 for centred, 2 for right.
  int GetQuaddingFormat() const;
  void SetQuaddingFormat(int quadding);
  IntentName GetIntentName() const;
  void SetIntentName(IntentName intent);

  // Entries of this kit's own. A count of 0 leaves the colour as it is. The line colour also takes the place
  // of all RGB colours in the default appearance.
  void GetLineColor(ColorPt& color, int& comp_num) const;
  void SetLineColor(const ColorPt& color, int comp_num);
  void GetTextColor(ColorPt& color, int& comp_num) const;
  void SetTextColor(const ColorPt& color, int comp_num);

  // From what is pointed at to the box. Without a callout the points stay as they are, and without a knee the
  // last two are the same. Setting them sets the intent, and lets the rectangle grow.
  void GetCalloutLinePoints(Point& p1, Point& p2, Point& p3) const;
  void SetCalloutLinePoints(const Point& p1, const Point& p2, const Point& p3);
  void SetCalloutLinePoints(const Point& p1, const Point& p2);
  // At the first point. These don't throw on a handle that isn't valid.
  Line::EndingStyle GetEndingStyle() const;
  void SetEndingStyle(Line::EndingStyle style);
  void SetEndingStyle(const char* name);

  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;

private:
  // The bytes of the default appearance.
  static std::string_view GetOperators(const SDF::Obj& annot);
  void SetCallout(std::span<const Point> points);
};

}  // namespace flx::PDF::Annots
