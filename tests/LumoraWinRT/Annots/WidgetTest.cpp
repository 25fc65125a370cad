/*
 * Checks that what is set on widget and screen annotations survives saving and opening the
 * document again. SetLooks and CheckLooks work through the shared IAppearanceCharacteristics
 * interface, so one pair of helpers serves both annotation types: the first writes the values, the
 * second expects the same values after the reload. A value changed in one has to be changed in the
 * other. Another test covers how a new widget gets its print flag.
 */
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annots/Screen.h>
#include <folivex/PDF/Annots/Widget.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF::Annots {
namespace {

using WidgetTest = LibraryTest;

// Both classes have these.
void SetLooks(const Ref<PDFDoc>& doc, const Ref<IAppearanceCharacteristics>& annot) {
  // The annotation must be freshly created, as these are the defaults: no border colour, and an
  // icon centred at 0.5.
  EXPECT_EQ(annot->GetBorderColorCompNum(), 0);
  EXPECT_EQ(annot->GetIconHorizontalAlignment(), 0.5);
  EXPECT_EQ(annot->GetNormalIcon(), nullptr);
  // Reading changes nothing.
  EXPECT_EQ(annot->GetSDFObj()->FindObj("MK"), nullptr);
  // The second argument is the number of components that count. CheckLooks later finds component 2
  // of the border to be 1, and the single background component to be 0.5.
  annot->SetBorderColor(ColorPt::New(0.25, 0.5, 1), 3);
  annot->SetBackgroundColor(ColorPt::New(0.5), 1);
  // The euro sign lies outside Latin-1, so a conversion that kept just the low byte of each
  // character would show up in CheckLooks.
  annot->SetNormalCaption("normal \u20AC");
  annot->SetRolloverCaption("rollover");
  annot->SetDownCaption("down");
  // Name objects serve as icons, because GetName can then tell the three apart after the reload.
  annot->SetNormalIcon(doc->CreateIndirectName("normal"));
  annot->SetRolloverIcon(doc->CreateIndirectName("rollover"));
  annot->SetDownIcon(doc->CreateIndirectName("down"));
  annot->SetIconScaleType(IconScaleType::e_anamorphic);
  annot->SetTextPosition(TextPosition::e_caption_left_of_icon);
  annot->SetIconScaleCondition(IconScaleCondition::e_when_smaller);
  annot->SetRotation(90);
  // This differs from the default of 0.5 checked above, so a setter without effect would be
  // noticed.
  annot->SetIconHorizontalAlignment(0.25);
  annot->SetIconVerticalAlignment(1);
  annot->SetFitToBounds(true);
  // Five components are refused, and the refusal must leave the earlier border as it was:
  // CheckLooks still expects three.
  EXPECT_EQ(GetFailure([&] { annot->SetBorderColor(ColorPt::New(), 5); }), E_INVALIDARG);
}

void CheckLooks(const Ref<IAppearanceCharacteristics>& annot) {
  EXPECT_EQ(annot->GetBorderColorCompNum(), 3);
  EXPECT_EQ(annot->GetBorderColor()->GetComponent(2), 1);
  EXPECT_EQ(annot->GetBackgroundColorCompNum(), 1);
  EXPECT_EQ(annot->GetBackgroundColor()->GetComponent(0), 0.5);
  EXPECT_EQ(annot->GetNormalCaption(), "normal \u20AC");
  EXPECT_EQ(annot->GetRolloverCaption(), "rollover");
  EXPECT_EQ(annot->GetDownCaption(), "down");
  EXPECT_EQ(annot->GetNormalIcon()->GetName(), "normal");
  EXPECT_EQ(annot->GetRolloverIcon()->GetName(), "rollover");
  EXPECT_EQ(annot->GetDownIcon()->GetName(), "down");
  EXPECT_EQ(annot->GetIconScaleType(), IconScaleType::e_anamorphic);
  EXPECT_EQ(annot->GetTextPosition(), TextPosition::e_caption_left_of_icon);
  EXPECT_EQ(annot->GetIconScaleCondition(), IconScaleCondition::e_when_smaller);
  EXPECT_EQ(annot->GetRotation(), 90);
  EXPECT_EQ(annot->GetIconHorizontalAlignment(), 0.25);
  EXPECT_EQ(annot->GetIconVerticalAlignment(), 1);
  EXPECT_TRUE(annot->GetFitToBounds());
  // Null removes the icon. This comes last because it changes the annotation, so a second
  // CheckLooks on it would fail.
  annot->SetNormalIcon(nullptr);
  EXPECT_EQ(annot->GetNormalIcon(), nullptr);
}

TEST_F(WidgetTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Field> field = doc->FieldCreate("name", FieldType::e_button);
  // The widget belongs to the document and its field from here on, but is on the page only after
  // AnnotPushBack.
  Ref<Widget> widget = Widget::Create(doc->GetSDFDoc(), Rect::New(10, 20, 50, 60), field);
  doc->GetPage(1)->AnnotPushBack(widget);
  EXPECT_EQ(widget->GetHighlightingMode(), WidgetHighlightingMode::e_invert);
  // A missing action is an object that is not valid, while a missing trigger action is null, so
  // callers have to test the two differently.
  EXPECT_FALSE(widget->GetAction()->IsValid());
  EXPECT_EQ(widget->GetTriggerAction(), nullptr);
  SetLooks(doc, widget);
  widget->SetHighlightingMode(WidgetHighlightingMode::e_toggle);
  widget->SetAction(Action::CreateResetForm(doc->GetSDFDoc()));
  widget->SetTriggerAction(doc->CreateIndirectDict());

  // The document and the widget are both replaced, so the checks below read the saved bytes and
  // not the objects still in memory. Pages count from 1, annotations from 0.
  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  widget = doc->GetPage(1)->GetAnnot(0).As<Widget>();
  ASSERT_TRUE(widget);
  CheckLooks(widget);
  EXPECT_EQ(widget->GetField()->GetType(), FieldType::e_button);
  EXPECT_EQ(widget->GetHighlightingMode(), WidgetHighlightingMode::e_toggle);
  EXPECT_EQ(widget->GetAction()->GetType(), ActionType::e_ResetForm);
  EXPECT_TRUE(widget->GetTriggerAction()->IsDict());
  widget->SetTriggerAction(nullptr);
  EXPECT_EQ(widget->GetTriggerAction(), nullptr);
  const Ref<PDFDoc> other = PDFDoc::New(GetTwoPages());
  // A field can't get a widget in another document. Which code this gives is left open.
  EXPECT_NE(GetFailure([&] { Widget::Create(other->GetSDFDoc(), Rect::New(), widget->GetField()); }), S_OK);
}

TEST_F(WidgetTest, PrintsUnlessTheAppSaysOtherwise) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Field> field = doc->FieldCreate("signature", FieldType::e_signature);
  const auto create = [&](const Ref<Field>& of) {
    return Widget::Create(doc->GetSDFDoc(), Rect::New(10, 20, 50, 60), of);
  };
  EXPECT_TRUE(create(field)->GetFlag(AnnotFlag::e_print));
  const Ref<Field> hidden = doc->FieldCreate("hidden", FieldType::e_text);
  // The flags are put on the field's dictionary before it has a widget. 2 lacks the print bit,
  // which is 4 in PDF, and the first widget keeps the flags it finds there instead of getting the
  // print default.
  hidden->GetSDFObj()->PutNumber("F", 2);
  EXPECT_FALSE(create(hidden)->GetFlag(AnnotFlag::e_print));
  // Its second widget.
  EXPECT_TRUE(create(hidden)->GetFlag(AnnotFlag::e_print));
}

TEST_F(WidgetTest, SharesItsLooksWithScreens) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  Ref<Screen> screen = Screen::Create(doc->GetSDFDoc(), Rect::New(10, 20, 50, 60));
  doc->GetPage(1)->AnnotPushBack(screen);
  EXPECT_EQ(screen->GetTitle(), "");
  EXPECT_FALSE(screen->GetAction()->IsValid());
  EXPECT_EQ(screen->GetTriggerAction(), nullptr);
  SetLooks(doc, screen);
  screen->SetTitle("title \u20AC");
  screen->SetAction(Action::CreateResetForm(doc->GetSDFDoc()));
  // An empty dictionary is enough, as the check after the reload asks for nothing but its type.
  screen->SetTriggerAction(doc->CreateIndirectDict());

  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  screen = doc->GetPage(1)->GetAnnot(0).As<Screen>();
  ASSERT_TRUE(screen);
  CheckLooks(screen);
  EXPECT_EQ(screen->GetTitle(), "title \u20AC");
  EXPECT_EQ(screen->GetAction()->GetType(), ActionType::e_ResetForm);
  EXPECT_TRUE(screen->GetTriggerAction()->IsDict());
}

}  // namespace
}  // namespace folivex::PDF::Annots
