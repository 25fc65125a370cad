#pragma once
#include <cstdint>

#include <folivex/PDF/Annot.h>

namespace folivex::PDF {
class Action;
class Field;
}  // namespace folivex::PDF

namespace folivex::PDF::Annots {

enum class WidgetHighlightingMode { e_none, e_invert, e_outline, e_push, e_toggle };
enum class IconScaleCondition { e_always, e_when_bigger, e_when_smaller, e_never };
enum class IconScaleType { e_anamorphic, e_proportional };
enum class TextPosition {
  e_caption_only,
  e_icon_only,
  e_caption_below_icon,
  e_caption_above_icon,
  e_caption_right_of_icon,
  e_caption_left_of_icon,
  e_caption_over_icon
};

// What widgets and screens say about their looks. The kit draws widgets accordingly.
class IAppearanceCharacteristics : public virtual IAnnot {
public:
  // 1 component for gray, 3 for RGB, 4 for CMYK, 0 for no colour.
  virtual std::int32_t GetBorderColorCompNum() = 0;
  virtual Ref<ColorPt> GetBorderColor() = 0;
  virtual void SetBorderColor(const Ref<ColorPt>& color, std::int32_t comp_num) = 0;
  virtual std::int32_t GetBackgroundColorCompNum() = 0;
  virtual Ref<ColorPt> GetBackgroundColor() = 0;
  virtual void SetBackgroundColor(const Ref<ColorPt>& color, std::int32_t comp_num) = 0;

  // The normal caption of a check box or radio button is the character of its mark.
  virtual String GetNormalCaption() = 0;
  virtual void SetNormalCaption(const String& caption) = 0;
  virtual String GetRolloverCaption() = 0;
  virtual void SetRolloverCaption(const String& caption) = 0;
  virtual String GetDownCaption() = 0;
  virtual void SetDownCaption(const String& caption) = 0;
  // Form XObjects, or null, which also takes the old one away when it is set.
  virtual Ref<SDF::Obj> GetNormalIcon() = 0;
  virtual void SetNormalIcon(const Ref<SDF::Obj>& icon) = 0;
  virtual Ref<SDF::Obj> GetRolloverIcon() = 0;
  virtual void SetRolloverIcon(const Ref<SDF::Obj>& icon) = 0;
  virtual Ref<SDF::Obj> GetDownIcon() = 0;
  virtual void SetDownIcon(const Ref<SDF::Obj>& icon) = 0;

  virtual IconScaleType GetIconScaleType() = 0;
  virtual void SetIconScaleType(IconScaleType type) = 0;
  virtual TextPosition GetTextPosition() = 0;
  virtual void SetTextPosition(TextPosition position) = 0;
  virtual IconScaleCondition GetIconScaleCondition() = 0;
  virtual void SetIconScaleCondition(IconScaleCondition condition) = 0;
  // In degrees, counter-clockwise.
  virtual std::int32_t GetRotation() = 0;
  virtual void SetRotation(std::int32_t degrees) = 0;
  // The share of the spare room that lies left of the icon, and below it.
  virtual double GetIconHorizontalAlignment() = 0;
  virtual void SetIconHorizontalAlignment(double share) = 0;
  virtual double GetIconVerticalAlignment() = 0;
  virtual void SetIconVerticalAlignment(double share) = 0;
  // Whether the icon may cover the border.
  virtual bool GetFitToBounds() = 0;
  virtual void SetFitToBounds(bool fits) = 0;
};

// What shows a field of the form on a page.
//
// The kit draws nothing for a signature. This lets it look like a text that was typed into the same box:
//   const auto seal = FreeText::Create(doc->GetSDFDoc(), box);
//   seal->SetContents("Signed by Ann");
//   seal->RefreshAppearance();
//   const auto widget = Widget::Create(doc->GetSDFDoc(), box, field);
//   widget->SetAppearance(seal->GetAppearance());
class Widget : public virtual IAppearanceCharacteristics {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annots.Widget";
    virtual Ref<Widget> New(const Ref<SDF::Obj>& annot_dict) = 0;
    virtual Ref<Widget> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos,
                               const Ref<Field>& field) = 0;
  };
  static Ref<Widget> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // A new widget, on no page yet. A field that has one already gets another.
  static Ref<Widget> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos, const Ref<Field>& field) {
    return Factory<Statics>().Create(doc, pos, field);
  }

  virtual Ref<Field> GetField() = 0;
  // How a click shows.
  virtual WidgetHighlightingMode GetHighlightingMode() = 0;
  virtual void SetHighlightingMode(WidgetHighlightingMode mode) = 0;
  // One that isn't valid when there is none.
  virtual Ref<Action> GetAction() = 0;
  virtual void SetAction(const Ref<Action>& action) = 0;
  // The dictionary of actions for other events. Null when there is none, which also takes the old one away
  // when it is set.
  virtual Ref<SDF::Obj> GetTriggerAction() = 0;
  virtual void SetTriggerAction(const Ref<SDF::Obj>& actions) = 0;
};

}  // namespace folivex::PDF::Annots
