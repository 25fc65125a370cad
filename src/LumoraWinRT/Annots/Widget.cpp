/*
 * Exposes the core's widget and screen annotations to apps. Both classes inherit the methods for
 * borders, backgrounds, captions and icons from AppearanceCharacteristicsImpl, and add their own
 * actions through their own core class. State stays in the annotation's object, which the calls
 * read and write through the core. Registrations at the end of each part connect the classes to
 * their subtype numbers.
 */
#include "PDF/Annots/Interactive/Widget.h"

#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annots/Screen.h>
#include <folivex/PDF/Annots/Widget.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Annots/Interactive/Screen.h"

namespace folivex::Internal {

namespace {

using CoreWidget = core::Annots::Widget;
using CoreScreen = core::Annots::Screen;

// The core's widget reads and writes the looks of screens too.
class AppearanceCharacteristicsImpl : public AnnotImpl,
                                      public virtual PDF::Annots::IAppearanceCharacteristics {
public:
  using AnnotImpl::AnnotImpl;
  // A color point doesn't tell how many of its components count, so the number is asked for
  // separately. By the PDF format, 1 means gray, 3 RGB and 4 CMYK.
  std::int32_t GetBorderColorCompNum() override { return CallAs(&CoreWidget::GetBorderColorCompNum); }
  Ref<PDF::ColorPt> GetBorderColor() override { return CallAs(&CoreWidget::GetBorderColor); }
  // Color and count go together through SetColorAs. For an RGB color the caller passes 3, and with
  // another count the same point would mean another color.
  void SetBorderColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override {
    SetColorAs(&CoreWidget::SetBorderColor, color, comp_num);
  }
  std::int32_t GetBackgroundColorCompNum() override { return CallAs(&CoreWidget::GetBackgroundColorCompNum); }
  Ref<PDF::ColorPt> GetBackgroundColor() override { return CallAs(&CoreWidget::GetBackgroundColor); }
  void SetBackgroundColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override {
    SetColorAs(&CoreWidget::SetBackgroundColor, color, comp_num);
  }

  String GetNormalCaption() override { return CallAs(&CoreWidget::GetNormalCaption); }
  void SetNormalCaption(const String& caption) override { CallAs(&CoreWidget::SetNormalCaption, caption); }
  String GetRolloverCaption() override { return CallAs(&CoreWidget::GetRolloverCaption); }
  void SetRolloverCaption(const String& caption) override {
    CallAs(&CoreWidget::SetRolloverCaption, caption);
  }
  String GetDownCaption() override { return CallAs(&CoreWidget::GetDownCaption); }
  void SetDownCaption(const String& caption) override { CallAs(&CoreWidget::SetDownCaption, caption); }
  Ref<SDF::Obj> GetNormalIcon() override { return CallAs(&CoreWidget::GetNormalIcon); }
  // Setters that take an SDF object go through SetObjAs, unlike those for texts, numbers and
  // enumerations, which use CallAs. Keep to this when adding one.
  void SetNormalIcon(const Ref<SDF::Obj>& icon) override { SetObjAs(&CoreWidget::SetNormalIcon, icon); }
  Ref<SDF::Obj> GetRolloverIcon() override { return CallAs(&CoreWidget::GetRolloverIcon); }
  void SetRolloverIcon(const Ref<SDF::Obj>& icon) override { SetObjAs(&CoreWidget::SetRolloverIcon, icon); }
  Ref<SDF::Obj> GetDownIcon() override { return CallAs(&CoreWidget::GetDownIcon); }
  void SetDownIcon(const Ref<SDF::Obj>& icon) override { SetObjAs(&CoreWidget::SetDownIcon, icon); }

  PDF::Annots::IconScaleType GetIconScaleType() override { return CallAs(&CoreWidget::GetIconScaleType); }
  void SetIconScaleType(PDF::Annots::IconScaleType type) override {
    CallAs(&CoreWidget::SetIconScaleType, type);
  }
  // The cast is needed because the position is a plain integer on the core's side, and C++ has no
  // implicit conversion from an integer to a scoped enumeration. The other enumerations here need
  // none.
  PDF::Annots::TextPosition GetTextPosition() override {
    return static_cast<PDF::Annots::TextPosition>(CallAs(&CoreWidget::GetTextPosition));
  }
  // The way back needs a cast as well: EnumValue, which carries enumerators across, converts only
  // to enumeration types and not to std::int32_t. The numbers must therefore agree with those the
  // core stores.
  void SetTextPosition(PDF::Annots::TextPosition position) override {
    CallAs(&CoreWidget::SetTextPosition, static_cast<std::int32_t>(position));
  }
  PDF::Annots::IconScaleCondition GetIconScaleCondition() override {
    return CallAs(&CoreWidget::GetIconScaleCondition);
  }
  void SetIconScaleCondition(PDF::Annots::IconScaleCondition condition) override {
    CallAs(&CoreWidget::SetIconScaleCondition, condition);
  }
  std::int32_t GetRotation() override { return CallAs(&CoreWidget::GetRotation); }
  void SetRotation(std::int32_t degrees) override { CallAs(&CoreWidget::SetRotation, degrees); }
  // The core calls this the leftover: the share of the unused width that goes to the left of the
  // icon. If an icon 60 wide sits in a space of 100, a share of 0.25 puts 10 of the remaining 40
  // on its left, and 0.5 centers it.
  double GetIconHorizontalAlignment() override { return CallAs(&CoreWidget::GetIconHorizontalLeftover); }
  void SetIconHorizontalAlignment(double share) override {
    CallAs(&CoreWidget::SetIconHorizontalLeftover, share);
  }
  // The same for the height, where the share is the part below the icon.
  double GetIconVerticalAlignment() override { return CallAs(&CoreWidget::GetIconVerticalLeftover); }
  void SetIconVerticalAlignment(double share) override {
    CallAs(&CoreWidget::SetIconVerticalLeftover, share);
  }
  // Concerns the icon only, as the core's name for it says.
  bool GetFitToBounds() override { return CallAs(&CoreWidget::GetIconFitToBounds); }
  void SetFitToBounds(bool fits) override { CallAs(&CoreWidget::SetIconFitToBounds, fits); }
};

// Adds what only widgets have here, the form field and the highlighting mode, to the shared looks.
// The actions are implemented separately in each class, since they are bound to different core
// classes.
class WidgetImpl final : public AppearanceCharacteristicsImpl, public virtual PDF::Annots::Widget {
public:
  using AppearanceCharacteristicsImpl::AppearanceCharacteristicsImpl;
  Ref<PDF::Field> GetField() override { return CallAs(&CoreWidget::GetField); }
  PDF::Annots::WidgetHighlightingMode GetHighlightingMode() override {
    return CallAs(&CoreWidget::GetHighlightingMode);
  }
  void SetHighlightingMode(PDF::Annots::WidgetHighlightingMode mode) override {
    CallAs(&CoreWidget::SetHighlightingMode, mode);
  }
  // Uses Call with a lambda because the result has to go through MakeAction. The lambda builds a
  // temporary CoreWidget over the annotation's object, so nothing but the action outlives the
  // call.
  Ref<PDF::Action> GetAction() override {
    return Call([](const Core& annot) { return MakeAction(CoreWidget(annot.GetSDFObj()).GetAction()); });
  }
  void SetAction(const Ref<PDF::Action>& action) override { CallAs(&CoreWidget::SetAction, action); }
  Ref<SDF::Obj> GetTriggerAction() override { return CallAs(&CoreWidget::GetTriggerAction); }
  void SetTriggerAction(const Ref<SDF::Obj>& actions) override {
    SetObjAs(&CoreWidget::SetTriggerAction, actions);
  }
};

// Written out instead of using SubtypeStatics, as the screen does; its Create takes a field
// besides the document and the position.
struct WidgetStatics final : PDF::Annots::Widget::Statics {
  Ref<PDF::Annots::Widget> New(const Ref<SDF::Obj>& annot_dict) override {
    return NewAnnot<WidgetImpl>(annot_dict);
  }
  Ref<PDF::Annots::Widget> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos,
                                  const Ref<PDF::Field>& field) override {
    // The calls of Use stay inside the lambda, since they may only run within a guard. Moved out
    // into locals before it, they would find no frame to pin their objects to.
    return Guard(doc,
                 [&] { return MakeAnnot<WidgetImpl>(CoreWidget::Create(Use(doc), Use(pos), Use(field))); });
  }
  // Returns the general interface, so a caller that has only a core annotation can get the
  // widget's class without naming it.
  static Ref<PDF::IAnnot> Make(const core::Annot& annot) { return MakeAnnot<WidgetImpl>(annot); }
};
SubtypeRegistration<WidgetStatics> widget_registration(core::Annot::e_Widget);

// The inherited methods work on a screen through CoreWidget, while title and actions go through
// CoreScreen. A change to the shared base therefore affects both subtypes.
class ScreenImpl final : public AppearanceCharacteristicsImpl, public virtual PDF::Annots::Screen {
public:
  using AppearanceCharacteristicsImpl::AppearanceCharacteristicsImpl;
  String GetTitle() override { return CallAs(&CoreScreen::GetTitle); }
  void SetTitle(const String& title) override { CallAs(&CoreScreen::SetTitle, title); }
  Ref<PDF::Action> GetAction() override {
    // Built like the widget's, but over CoreScreen.
    return Call([](const Core& annot) { return MakeAction(CoreScreen(annot.GetSDFObj()).GetAction()); });
  }
  void SetAction(const Ref<PDF::Action>& action) override { CallAs(&CoreScreen::SetAction, action); }
  Ref<SDF::Obj> GetTriggerAction() override { return CallAs(&CoreScreen::GetTriggerAction); }
  void SetTriggerAction(const Ref<SDF::Obj>& actions) override {
    SetObjAs(&CoreScreen::SetTriggerAction, actions);
  }
};

SubtypeRegistration<SubtypeStatics<ScreenImpl, PDF::Annots::Screen, CoreScreen>> screen_registration(
    core::Annot::e_Screen);

}  // namespace

}  // namespace folivex::Internal
