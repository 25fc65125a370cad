#pragma once
#include "PDF/Annots/Annot.h"
#include "PDF/Base/QuadPoint.h"
#include "PDF/Navigation/Action.h"

namespace flx::PDF::Annots {

// A region that leads somewhere when it is clicked.
class Link : public Annot {
public:
  enum HighlightingMode : int { e_none, e_invert, e_outline, e_push };

  explicit Link(SDF::Obj* obj = nullptr) : Annot(obj) {}
  static Link Create(SDF::SDFDoc& doc, const Rect& rect, const Action& action = Action());
  // With "http://" in front, unless it names a scheme or is an e-mail address.
  static UString GetNormalizedUrl(const UString& url);

  // The handle may be one on a destination.
  Action GetAction() const;
  void SetAction(const Action& action);
  void RemoveAction();
  HighlightingMode GetHighlightingMode() const;
  void SetHighlightingMode(HighlightingMode mode);

  // Without any, the middle of the border around the rectangle stands for one.
  int GetQuadPointCount() const;
  QuadPoint GetQuadPoint(int index) const;
  void SetQuadPoint(int index, const QuadPoint& quad);

  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;
};

}  // namespace flx::PDF::Annots
