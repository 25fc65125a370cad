/*
 * Takes one link through its life: made without an action, given a target, a highlighting mode and
 * quads, saved, reopened and changed again. The later steps build on the earlier ones, so their
 * order matters.
 */
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annots/Link.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF::Annots {
namespace {

using LinkTest = LibraryTest;

TEST_F(LinkTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Rect> rect = Rect::New(10, 20, 50, 60);
  Ref<Link> link = Link::Create(doc->GetSDFDoc(), rect);
  doc->GetPage(1)->AnnotPushBack(link);
  EXPECT_FALSE(link->GetAction()->IsValid());
  EXPECT_EQ(link->GetHighlightingMode(), LinkHighlightingMode::e_none);
  EXPECT_EQ(link->GetQuadPointCount(), 1);
  link->SetAction(Action::CreateGoto(Destination::CreateFit(doc->GetPage(2))));
  link->SetHighlightingMode(LinkHighlightingMode::e_outline);
  // No quads are stored yet, so this one comes from the rectangle. Storing it at 0 and then at 1
  // makes two.
  const Ref<QuadPoint> quad = link->GetQuadPoint(0);
  link->SetQuadPoint(0, quad);
  link->SetQuadPoint(1, quad);

  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  link = doc->GetPage(1)->GetAnnot(0).As<Link>();
  ASSERT_TRUE(link);
  EXPECT_EQ(link->GetAction()->GetDest()->GetPage()->GetIndex(), 2);
  EXPECT_EQ(link->GetHighlightingMode(), LinkHighlightingMode::e_outline);
  EXPECT_EQ(link->GetQuadPointCount(), 2);
  EXPECT_EQ(link->GetQuadPoint(1)->GetP1()->GetX(), quad->GetP1()->GetX());
  // A value outside the enumeration is written as "N", the name for no highlighting.
  link->SetHighlightingMode(static_cast<LinkHighlightingMode>(7));
  EXPECT_EQ(link->GetSDFObj()->FindObj("H")->GetName(), "N");
  // The way most documents have it.
  link->SetAction(Action::New(link->GetAction()->GetDest()->GetSDFObj()));
  // The target is kept without an action dictionary, and GetAction still has to present it as a
  // GoTo action.
  EXPECT_EQ(link->GetSDFObj()->FindObj("A"), nullptr);
  EXPECT_EQ(link->GetAction()->GetType(), ActionType::e_GoTo);
  EXPECT_EQ(link->GetAction()->GetDest()->GetPage()->GetIndex(), 2);
  link->RemoveAction();
  EXPECT_FALSE(link->GetAction()->IsValid());
  const Ref<Action> action = Action::CreateURI(doc->GetSDFDoc(), Link::NormalizeUrl("a.org"));
  EXPECT_EQ(
      Link::Create(doc->GetSDFDoc(), rect, action)->GetAction()->GetSDFObj()->FindObj("URI")->GetAsPDFText(),
      "http://a.org");
}

}  // namespace
}  // namespace folivex::PDF::Annots
