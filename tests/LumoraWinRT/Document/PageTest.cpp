/*
 * Checks single pages, their annotations and the iterator that walks over them. The tests start
 * from the sample of GetTwoPages, whose first page measures 200 by 100 and whose second is turned
 * by 90 degrees, and the expected numbers depend on that. Changes go through Page or straight into
 * its dictionary and are read back from the live page or after a save. ToText gives a rectangle as
 * its corners x1 y1 x2 y2.
 */
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"

namespace folivex::PDF {
namespace {

using PageTest = LibraryTest;
using PageIteratorTest = LibraryTest;

TEST_F(PageTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  Ref<Page> page = doc->GetPage(1);
  // A box may be used on after the one that it was read from was replaced.
  const Ref<Rect> box = page->GetMediaBox();
  // This replaces the entry that box was read from, so Update has nothing left to write to. The
  // numbers stay usable: shrunk by 10 on each side they give 10 10 190 90.
  page->SetMediaBox(box);
  EXPECT_FALSE(box->Update());
  box->Inflate(-10);
  page->SetCropBox(box);
  double margin = 20;
  for (const PageBox type : {PageBox::e_bleed, PageBox::e_trim, PageBox::e_art})
    page->SetBox(type, Rect::New(margin++, 20, 100, 80));
  page->SetRotation(PageRotate::e_270);
  page->SetUserUnitSize(2.5);
  page->GetSDFObj()->PutDict("Trans");
  EXPECT_EQ(GetFailure([&] { page->SetMediaBox(nullptr); }), E_POINTER);

  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  page = doc->GetPage(1);
  EXPECT_EQ(ToText(page->GetMediaBox()), "0 0 200 100");
  EXPECT_EQ(ToText(page->GetCropBox()), "10 10 190 90");
  EXPECT_EQ(ToText(page->GetBox(PageBox::e_bleed)), "20 20 100 80");
  EXPECT_EQ(ToText(page->GetBox(PageBox::e_trim)), "21 20 100 80");
  EXPECT_EQ(ToText(page->GetBox(PageBox::e_art)), "22 20 100 80");
  EXPECT_EQ(page->GetRotation(), PageRotate::e_270);
  EXPECT_EQ(page->GetPageWidth(), 80);
  EXPECT_EQ(page->GetPageHeight(), 180);
  EXPECT_EQ(page->GetPageWidth(PageBox::e_media), 100);
  EXPECT_EQ(page->GetPageHeight(PageBox::e_media), 200);
  // At 270 degrees a point of the crop box goes to (90 - y, x - 10), hence the 90. Flipped, the
  // second value is 180 - (x - 10) = 190 - x. The extra 90 degrees of the third call complete a
  // full turn, which leaves just the flip by the media box height of 100.
  EXPECT_EQ(page->GetDefaultMatrix()->GetH(), 90);
  EXPECT_EQ(page->GetDefaultMatrix(true)->GetV(), 190);
  EXPECT_EQ(page->GetDefaultMatrix(true, PageBox::e_media, PageRotate::e_90)->GetV(), 100);
  EXPECT_EQ(page->GetUserUnitSize(), 2.5);
  EXPECT_TRUE(page->HasTransition());

  // Assign makes the wrapper refer to page 2, so what was set on page 1 is no longer seen through
  // it.
  page->Assign(doc->GetPage(2));
  EXPECT_EQ(page->GetIndex(), 2);
  EXPECT_EQ(page->GetUserUnitSize(), 1);
  EXPECT_FALSE(page->HasTransition());
}

TEST_F(PageTest, ReadsItsContents) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1);
  EXPECT_EQ(page->GetContents(), nullptr);
  EXPECT_NE(GetFailure([&] { page->GetResourceDict(); }), S_OK);
  EXPECT_EQ(page->FindInheritedAttribute("Resources"), nullptr);
  const std::string_view content = "10 20 30 40 re f";
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
  page->GetSDFObj()->Put("Contents", SDF::SDFDoc::New(doc)->CreateIndirectStream(bytes));
  // The dictionary goes to the parent node, so both lookups have to climb the page tree to find
  // it.
  page->GetSDFObj()->FindObj("Parent")->PutDict("Resources");
  EXPECT_TRUE(page->GetResourceDict()->IsEqual(page->FindInheritedAttribute("Resources")));
  EXPECT_TRUE(page->GetContents()->IsStream());
  // The operator re takes x, y, width and height, so the far corner is 10 + 30 and 20 + 40.
  EXPECT_EQ(ToText(page->GetVisibleContentBox()), "10 20 40 60");
  page->Scale(2);
  EXPECT_EQ(ToText(page->GetVisibleContentBox()), "20 40 80 120");
  EXPECT_NE(GetFailure([&] { page->Scale(0); }), S_OK);
}

TEST_F(PageTest, ListsItsAnnotations) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1);
  EXPECT_EQ(page->GetAnnots(), nullptr);
  page->AnnotRemove(0);
  const auto create = [&](double x) {
    return Annot::Create(SDF::SDFDoc::New(doc), AnnotType::e_Square, Rect::New(x, 0, 9, 9));
  };
  // The list grows from 2 to 2 4 to 1 2 4, and 3 goes in at index 2. Left edges serve as identity.
  const Ref<Annot> second = create(2);
  page->AnnotPushBack(second);
  page->AnnotPushBack(create(4));
  page->AnnotPushFront(create(1));
  page->AnnotInsert(2, create(3));
  for (std::int32_t i = 0; i < page->GetNumAnnots(); ++i)
    EXPECT_EQ(page->GetAnnot(i)->GetRect()->GetX1(), i + 1);
  // Of 1 2 3 4 this leaves 3 4. Removing at an index past the end does nothing, whereas GetAnnot
  // fails there.
  page->AnnotRemove(second);
  page->AnnotRemove(0);
  page->AnnotRemove(7);
  ASSERT_EQ(page->GetNumAnnots(), 2);
  EXPECT_EQ(page->GetAnnot(0)->GetRect()->GetX1(), 3);
  for (const std::int32_t index : {-1, 2})
    EXPECT_NE(GetFailure([&] { page->GetAnnot(index); }), S_OK) << index;

  page->GetAnnots()->PushBackNull();
  EXPECT_FALSE(page->GetAnnot(2)->IsValid());
}

TEST_F(PageIteratorTest, WalksThroughAllPages) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<PageIterator> position = doc->GetPageIterator(), second = doc->GetPageIterator(2);
  std::string numbers;
  for (; position->HasNext(); position->Next()) {
    numbers += std::to_string(position->GetPageNumber()) + std::to_string(position->Current()->GetIndex());
    EXPECT_EQ(position->Equals(second), position->GetPageNumber() == 2);
  }
  EXPECT_EQ(numbers, "1122");
  // Past the last page the number is 0, and the position equals that of an iterator asked for page
  // 3.
  EXPECT_EQ(position->GetPageNumber(), 0);
  EXPECT_NE(GetFailure([&] { position->Next(); }), S_OK);
  // Nothing that could turn every page.
  EXPECT_FALSE(position->Current()->IsValid());
  EXPECT_NE(GetFailure([&] { position->Current()->SetRotation(PageRotate::e_90); }), S_OK);
  EXPECT_TRUE(position->Equals(doc->GetPageIterator(3)));
  EXPECT_FALSE(position->Equals(doc));
  position->Assign(second);
  EXPECT_EQ(position->Current()->GetRotation(), PageRotate::e_90);
}

}  // namespace
}  // namespace folivex::PDF
