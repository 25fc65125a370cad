#pragma once
#include "PDF/Annots/Markup.h"
#include "PDF/Base/QuadPoint.h"

namespace flx::PDF::Annots {

// Marks content that is to be removed, and says what to show in its place. Neither the annotation nor
// flattening it removes anything: the Redactor does.
class Redaction : public Markup {
public:
  enum QuadForm : int { e_LeftJustified, e_Centered, e_RightJustified, e_None };

  explicit Redaction(SDF::Obj* obj = nullptr) : Markup(obj) {}
  static Redaction Create(SDF::SDFDoc& doc, const Rect& rect);

  // With the corners as stored. Without any, the rectangle stands for one.
  int GetQuadPointCount() const;
  QuadPoint GetQuadPoint(int index) const;
  void SetQuadPoint(int index, const QuadPoint& quad);

  // A form XObject to show in place of the content, or null.
  SDF::Obj* GetAppFormXO() const;
  void SetAppFormXO(SDF::Obj* form);
  // Or else a text.
  UString GetOverlayText() const;
  void SetOverlayText(const UString& text);
  bool GetUseRepeat() const;
  void SetUseRepeat(bool repeats = false);
  UString GetOverlayTextAppearance() const;
  void SetOverlayTextAppearance(const UString& appearance);
  QuadForm GetQuadForm() const;
  void SetQuadForm(QuadForm alignment = e_LeftJustified);

  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;
};

}  // namespace flx::PDF::Annots
