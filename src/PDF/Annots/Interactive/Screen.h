#pragma once
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/Interactive/Widget.h"

namespace flx::PDF::Annots {

// A region in which media are played.
class Screen : public Annot {
public:
  explicit Screen(SDF::Obj* obj = nullptr) : Annot(obj) {}
  static Screen Create(SDF::SDFDoc& doc, const Rect& rect);

  UString GetTitle() const;
  void SetTitle(const UString& title);
  Action GetAction() const;
  void SetAction(const Action& action);
  // The dictionary of actions for other events, or null.
  SDF::Obj* GetTriggerAction() const;
  void SetTriggerAction(SDF::Obj* actions);

  // As those of a widget.
  ColorPt GetBorderColor() const { return Widget(mp_obj).GetBorderColor(); }
  ColorPt GetBackgroundColor() const { return Widget(mp_obj).GetBackgroundColor(); }
  UString GetNormalCaption() const { return Widget(mp_obj).GetNormalCaption(); }
  UString GetRolloverCaption() const { return Widget(mp_obj).GetRolloverCaption(); }
  UString GetDownCaption() const { return Widget(mp_obj).GetDownCaption(); }
};

}  // namespace flx::PDF::Annots
