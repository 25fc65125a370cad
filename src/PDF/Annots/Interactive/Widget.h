#pragma once
#include "PDF/Annots/Annot.h"
#include "PDF/Forms/Field.h"
#include "PDF/Navigation/Action.h"

namespace flx::PDF::Annots {

// What shows a field of the form on a page.
class Widget : public Annot {
public:
  enum HighlightingMode : int { e_none, e_invert, e_outline, e_push, e_toggle };
  enum ScaleCondition : int { e_always, e_when_bigger, e_when_smaller, e_never };
  enum ScaleType : int { e_anamorphic, e_proportional };

  explicit Widget(SDF::Obj* obj = nullptr) : Annot(obj) {}
  // A field that has a widget already gets another. The widget is on no page yet.
  static Widget Create(SDF::SDFDoc& doc, const Rect& rect, Field field);

  Field GetField() const;
  // How a click shows.
  HighlightingMode GetHighlightingMode() const;
  void SetHighlightingMode(HighlightingMode mode);
  Action GetAction() const;
  void SetAction(const Action& action);
  // The dictionary of actions for other events, or null.
  SDF::Obj* GetTriggerAction() const;
  void SetTriggerAction(SDF::Obj* actions);
  // The widget's own, not that of its field.
  UString GetDefaultAppearance() const;

  // --- Looks

  // Gray, RGB or CMYK by the number of components; 0 stands for no colour.
  ColorPt GetBorderColor() const;
  int GetBorderColorCompNum() const;
  void SetBorderColor(const ColorPt& color, int comp_num);
  ColorPt GetBackgroundColor() const;
  int GetBackgroundColorCompNum() const;
  void SetBackgroundColor(const ColorPt& color, int comp_num);
  // The normal caption of a check box or radio button is the character of its mark.
  UString GetNormalCaption() const;
  void SetNormalCaption(const UString& caption);
  UString GetRolloverCaption() const;
  void SetRolloverCaption(const UString& caption);
  UString GetDownCaption() const;
  void SetDownCaption(const UString& caption);
  // Form XObjects, or null.
  SDF::Obj* GetNormalIcon() const;
  void SetNormalIcon(SDF::Obj* icon);
  SDF::Obj* GetRolloverIcon() const;
  void SetRolloverIcon(SDF::Obj* icon);
  SDF::Obj* GetDownIcon() const;
  void SetDownIcon(SDF::Obj* icon);
  // Where the caption stands beside the icon: 0 to 6, as /TP has it.
  int GetTextPosition() const;
  void SetTextPosition(int position);
  // In degrees, counter-clockwise.
  int GetRotation() const;
  void SetRotation(int degrees);

  // --- How an icon fits the widget

  ScaleCondition GetIconScaleCondition() const;
  void SetIconScaleCondition(ScaleCondition condition);
  ScaleType GetIconScaleType() const;
  void SetIconScaleType(ScaleType type);
  // The share of the spare room that lies left of the icon, and below it.
  double GetIconHorizontalLeftover() const;
  void SetIconHorizontalLeftover(double share);
  double GetIconVerticalLeftover() const;
  void SetIconVerticalLeftover(double share);
  // Without regard to the border.
  bool GetIconFitToBounds() const;
  void SetIconFitToBounds(bool fits);

  void PrepareRefresh() override { m_current_state_only = true; }
  void RefreshAppearanceImpl() override;

private:
  bool m_current_state_only = false;
};

}  // namespace flx::PDF::Annots
