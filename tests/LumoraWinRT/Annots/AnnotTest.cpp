/*
 * Sets properties of annotations through the Windows Runtime classes and reads them back, mostly
 * from a copy that was saved to memory and opened again, so that a value counts only if it reached
 * the file. AddSquare puts the annotation on page 1 and SaveAndFind takes the first one from page
 * 1 of the copy, so the square has to be the first there. Where the classes have no setter, or an
 * entry should vanish, the tests go to the dictionary behind the annotation.
 */
#include <folivex/PDF/Annots/Markup.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Date.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF::Annots {
namespace {

using AnnotTest = LibraryTest;
using MarkupTest = LibraryTest;

Ref<Annot> AddSquare(const Ref<PDFDoc>& doc) {
  const Ref<Annot> annot =
      Annot::Create(SDF::SDFDoc::New(doc), AnnotType::e_Square, Rect::New(10, 20, 50, 60));
  doc->GetPage(1)->AnnotPushBack(annot);
  return annot;
}
// The reopened document has no other reference here, so the annotation that is returned must keep
// it usable by itself. Changes made to it don't touch the document that was passed in.
Ref<IAnnot> SaveAndFind(const Ref<PDFDoc>& doc) {
  return PDFDoc::New(doc->SaveToBufferAsync(0)->Get())->GetPage(1)->GetAnnot(0);
}

TEST_F(AnnotTest, KeepsWhatIsSet) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  Ref<IAnnot> annot = AddSquare(doc);
  annot->SetContents("Caf\u00E9");
  annot->SetUniqueID("id");
  annot->SetDate(Date::New(2024, 1, 2, 3, 4, 5));
  annot->SetFlag(AnnotFlag::e_locked, true);
  annot->SetFlag(AnnotFlag::e_print, false);
  annot->SetBorderStyle(AnnotBorderStyle::New(3, 1.5, 4, 5));
  annot->SetColor(ColorPt::New(0.25, 0.5, 0.75));
  annot->SetStructParent(7);
  // Any indirect object will do to see that the reference survives, and a page is easy to
  // recognize afterwards.
  annot->SetOptionalContent(doc->GetPage(2)->GetSDFObj());
  // The corners are given in reverse. They come back in order, with 90 as the larger x.
  annot->Resize(Rect::New(90, 80, 10, 20));
  annot->RefreshAppearance();
  // Needs the appearance that RefreshAppearance has just made. The rollover state is left unset
  // and must read as null, not as the normal appearance.
  annot->SetAppearance(annot->GetAppearance(), AnnotState::e_down);

  annot = SaveAndFind(doc);
  EXPECT_EQ(annot->GetType(), AnnotType::e_Square);
  EXPECT_TRUE(annot->IsMarkup());
  EXPECT_EQ(annot->GetPage()->GetIndex(), 1);
  EXPECT_EQ(annot->GetContents(), "Caf\u00E9");
  EXPECT_EQ(annot->GetUniqueID()->GetAsPDFText(), "id");
  EXPECT_EQ(annot->GetDate()->GetSecond(), 5);
  EXPECT_TRUE(annot->GetFlag(AnnotFlag::e_locked));
  EXPECT_FALSE(annot->GetFlag(AnnotFlag::e_print));
  const Ref<AnnotBorderStyle> border = annot->GetBorderStyle();
  EXPECT_EQ(border->GetStyle(), 3);
  EXPECT_EQ(border->GetWidth(), 1.5);
  EXPECT_EQ(border->GetHorizontalCornerRadius(), 4);
  EXPECT_EQ(border->GetVerticalCornerRadius(), 5);
  EXPECT_EQ(annot->GetColorCompNum(), 3);
  EXPECT_FLOAT_EQ(static_cast<float>(annot->GetColorAsRGB()->GetComponent(2)), 0.75F);
  EXPECT_EQ(annot->GetStructParent(), 7);
  EXPECT_TRUE(Page::New(annot->GetOptionalContent())->IsValid());
  EXPECT_EQ(annot->GetRect()->GetX2(), 90);
  EXPECT_TRUE(annot->GetAppearance(AnnotState::e_down)->IsStream());
  EXPECT_EQ(annot->GetAppearance(AnnotState::e_rollover), nullptr);
  annot->RemoveAppearance();
  EXPECT_EQ(annot->GetAppearance(), nullptr);
  // A color has four components at most. A count of -1 in the next call removes the color instead,
  // which leaves 0 components.
  EXPECT_EQ(GetFailure([&] { annot->SetColor(ColorPt::New(), 5); }), E_INVALIDARG);
  annot->SetColor(ColorPt::New(), -1);
  EXPECT_EQ(annot->GetColorCompNum(), 0);
}

TEST_F(AnnotTest, BordersKeepTheirDashes) {
  const Ref<Annot> annot = AddSquare(PDFDoc::New(GetTwoPages()));
  annot->SetBorderStyle(AnnotBorderStyle::New(1, 1));
  // Written straight into the dictionary. The style object read next has to carry the dashes
  // along, so that setting it again with another width doesn't lose them.
  annot->GetSDFObj()->FindObj("BS")->PutArray("D")->PushBackNumber(6);
  const Ref<AnnotBorderStyle> border = annot->GetBorderStyle();
  border->SetWidth(2);
  annot->SetBorderStyle(border);
  EXPECT_EQ(annot->GetSDFObj()->FindObj("BS")->FindObj("D")->GetAt(0)->GetNumber(), 6);
  // Style 0 has no use for dashes, so setting it takes the array out.
  border->SetStyle(0);
  annot->SetBorderStyle(border);
  EXPECT_EQ(annot->GetSDFObj()->FindObj("BS")->FindObj("D"), nullptr);
}

TEST_F(AnnotTest, BecomesPartOfThePage) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Annot> annot = AddSquare(doc);
  // Flattening draws the appearance into the page, so there must be one first.
  annot->RefreshAppearance();
  annot->Flatten(doc->GetPage(1));
  EXPECT_EQ(doc->GetPage(1)->GetNumAnnots(), 0);
  EXPECT_NE(doc->GetPage(1)->GetContents(), nullptr);
}

TEST_F(AnnotTest, RefusesPagesOfOtherDocuments) {
  const Ref<Annot> annot = AddSquare(PDFDoc::New(GetTwoPages()));
  // The refused call must leave the annotation on its page. The page is read from the entry "P",
  // so it becomes null once that is erased.
  EXPECT_NE(GetFailure([&] { annot->SetPage(PDFDoc::New(GetTwoPages())->GetPage(2)); }), S_OK);
  EXPECT_EQ(annot->GetPage()->GetIndex(), 1);
  annot->GetSDFObj()->Erase("P");
  EXPECT_EQ(annot->GetPage(), nullptr);
}

TEST_F(MarkupTest, KeepsWhatIsSet) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  AddSquare(doc);
  Ref<IMarkup> markup = doc->GetPage(1)->GetAnnot(0).As<IMarkup>();
  // Without a popup the getter returns an object that isn't valid, not null, so calls on it still
  // work.
  EXPECT_FALSE(markup->GetPopup()->IsValid());
  EXPECT_EQ(markup->GetOpacity(), 1);
  markup->SetTitle("Zo\u00EB");
  markup->SetSubject("Subject");
  markup->SetCreationDates(Date::New(2023, 1, 2, 3, 4, 5));
  markup->SetOpacity(0.5);
  markup->SetBorderEffectIntensity(2);
  markup->GetSDFObj()->FindObj("BE")->PutName("S", "C");
  markup->SetInteriorColor(ColorPt::New(0.1, 0.2, 0.3, 0.4), 4);
  // Stored as distances from the rectangle 10 20 50 60, here 1, 2, 3 and 4: the last is 60 - 56.
  // The other way round, a distance of 5 makes the inner edge 55.
  markup->SetInnerRect(Rect::New(11, 22, 47, 56));
  const Ref<Popup> popup = Popup::Create(SDF::SDFDoc::New(doc), Rect::New(0, 0, 9, 9));
  EXPECT_FALSE(popup->GetParent()->IsValid());
  popup->SetParent(markup);
  popup->SetOpen(true);
  // Parent and popup each hold their own reference, so both directions are set and checked.
  markup->SetPopup(popup);

  markup = SaveAndFind(doc).As<IMarkup>();
  EXPECT_EQ(markup->GetTitle(), "Zo\u00EB");
  EXPECT_EQ(markup->GetSubject(), "Subject");
  EXPECT_EQ(markup->GetCreationDates()->GetYear(), 2023);
  EXPECT_EQ(markup->GetOpacity(), 0.5);
  EXPECT_EQ(markup->GetBorderEffect(), BorderEffect::e_cloudy);
  EXPECT_EQ(markup->GetBorderEffectIntensity(), 2);
  EXPECT_EQ(markup->GetInteriorColorCompNum(), 4);
  EXPECT_EQ(markup->GetInteriorColor()->GetComponent(3), 0.4);
  EXPECT_EQ(markup->GetInnerRect()->GetY1(), 22);
  EXPECT_EQ(markup->GetRectDifferences()->GetY2(), 4);
  markup->SetRectDifferences(Rect::New(1, 2, 3, 5));
  EXPECT_EQ(markup->GetInnerRect()->GetY2(), 55);
  EXPECT_TRUE(markup->GetPopup()->IsOpen());
  EXPECT_TRUE(markup->GetPopup()->GetParent()->GetSDFObj()->IsEqual(markup->GetSDFObj()));
  markup->GetSDFObj()->Erase("Popup");
  // The popup isn't valid after the erase, and setting it must not bring the entry back.
  markup->SetPopup(markup->GetPopup());
  EXPECT_EQ(markup->GetSDFObj()->FindObj("Popup"), nullptr);
}

}  // namespace
}  // namespace folivex::PDF::Annots
