/*
 * Checks the small value classes of the PDF part: points, rectangles, colours, page sets,
 * redaction records and dates. The main question is what is copied and what stays linked. Points
 * are copied in and out, while rectangles and dates can be attached to an object in the document,
 * which Update writes to. The tests also cover what happens to that link when the object is erased
 * or the document closed, and which input is refused.
 */
#include <folivex/Common/Boxes.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Date.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/PageSet.h>
#include <folivex/PDF/Tools/RedactorRecords.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"

namespace folivex::PDF {
namespace {

using ColorPtTest = LibraryTest;
using DateTest = LibraryTest;
using PageSetTest = LibraryTest;
using PointTest = LibraryTest;
using RectTest = LibraryTest;
using RedactorRecordsTest = LibraryTest;
using RectHostile = LibraryTest;

TEST_F(PointTest, QuadPointsHoldCopies) {
  const Ref<Point> point = Point::New(3, 4);
  const Ref<QuadPoint> points = QuadPoint::New(Point::New(1, 2), point, Point::New(5, 6), Point::New(7, 8));
  // Neither change may reach the quad: point was copied when the quad was made, and GetP2 hands
  // out a copy. So P2 stays at 3, 4.
  point->SetX(9);
  points->GetP2()->SetY(9);
  EXPECT_EQ(points->GetP2()->GetX(), 3);
  EXPECT_EQ(points->GetP2()->GetY(), 4);
  points->SetP3(point);
  EXPECT_EQ(points->GetP3()->GetX(), 9);
  EXPECT_EQ(points->GetP1()->GetY(), 2);
  EXPECT_EQ(points->GetP4()->GetX(), 7);
  EXPECT_EQ(GetFailure([&] { points->SetP1(nullptr); }), E_POINTER);
}

TEST_F(RectTest, Calculates) {
  // The corners are given in reverse on purpose. Width, Height and Contains must cope with that,
  // and Get returns them as given until Normalize swaps them.
  const Ref<Rect> rect = Rect::New(10, 20, 0, 5);
  EXPECT_EQ(rect->Width(), 10);
  EXPECT_EQ(rect->Height(), 15);
  EXPECT_TRUE(rect->Contains(5, 10));
  const Ref<Common::DoubleRef> x1 = Common::DoubleRef::New(), y1 = Common::DoubleRef::New(),
                               x2 = Common::DoubleRef::New(), y2 = Common::DoubleRef::New();
  rect->Get(x1, y1, x2, y2);
  EXPECT_EQ(ToText(Rect::New(x1->GetValue(), y1->GetValue(), x2->GetValue(), y2->GetValue())), "10 20 0 5");
  rect->Normalize();
  EXPECT_EQ(ToText(rect), "0 5 10 20");
  // The first call gives -1 2 11 23, and the second, with one amount for both directions, -2 1 12
  // 24.
  rect->Inflate(1, 3);
  rect->Inflate(1);
  EXPECT_EQ(ToText(rect), "-2 1 12 24");
  // The rectangle is replaced by the overlap of the two arguments, and its former value plays no
  // part.
  EXPECT_TRUE(rect->IntersectRect(Rect::New(0, 0, 10, 10), Rect::New(5, 5, 20, 20)));
  EXPECT_EQ(ToText(rect), "5 5 10 10");
  // It was never attached to an array, so there is nowhere to write.
  EXPECT_FALSE(rect->Update());
}

TEST_F(RectTest, WritesBackToItsArray) {
  // No variable holds the document, so the page object has to keep it alive.
  const Ref<SDF::Obj> page = PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  const Ref<Rect> rect = Rect::New(page->FindObj("MediaBox")), copy = Rect::New();
  // Assign takes over the link to the array along with the numbers, so the Update of copy changes
  // the page's MediaBox. The other rectangle sees that once it attaches again.
  copy->Assign(rect);
  copy->Set(1, 2, 3, 4);
  EXPECT_TRUE(copy->Update());
  EXPECT_TRUE(rect->Attach(page->FindObj("MediaBox")));
  EXPECT_EQ(ToText(rect), "1 2 3 4");

  // What isn't four numbers changes nothing, and the rectangle stays with its array.
  EXPECT_FALSE(rect->Update(page->PutArray("Short")));
  EXPECT_NE(GetFailure([&] { rect->Attach(page->FindObj("Short")); }), S_OK);
  // Writing to MediaBox shows that the two failed calls above left the link in place. The other
  // three numbers are still 2 3 4.
  rect->SetX1(0);
  EXPECT_TRUE(rect->Update());
  EXPECT_EQ(ToText(Rect::New(page->FindObj("MediaBox"))), "0 2 3 4");
  EXPECT_TRUE(rect->Update(page->PutRect("CropBox", 0, 0, 0, 0)));
  EXPECT_EQ(ToText(Rect::New(page->FindObj("CropBox"))), "0 2 3 4");
  // The page has no TrimBox. Attaching to nothing is no failure, but it answers false and sets the
  // rectangle to zeros.
  EXPECT_FALSE(rect->Attach(page->FindObj("TrimBox")));
  EXPECT_EQ(ToText(rect), "0 0 0 0");
}

TEST_F(RectHostile, OutlivesItsArray) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<SDF::Obj> page = doc->GetPage(1)->GetSDFObj();
  const Ref<Rect> rect = Rect::New(page->FindObj("MediaBox")), copy = Rect::New();
  // Erasing the array cuts the link but leaves the numbers. Update answers false instead of
  // failing, also for a copy that was assigned afterwards.
  page->Erase("MediaBox");
  copy->Assign(rect);
  EXPECT_FALSE(rect->Update());
  EXPECT_FALSE(copy->Update());
  EXPECT_EQ(ToText(copy), "0 0 200 100");

  const Ref<Rect> other = Rect::New(page->PutRect("MediaBox", 1, 2, 3, 4));
  // Closing the document has the same effect as erasing the array.
  doc->Close();
  EXPECT_FALSE(other->Update());
  EXPECT_EQ(ToText(other), "1 2 3 4");
}

TEST_F(ColorPtTest, ChecksItsComponents) {
  const Ref<ColorPt> color = ColorPt::New(0.5), copy = ColorPt::New(1, 2, 3, 4);
  // Six colorants make index 5 valid. Set covers the first four components, so component 5 keeps
  // its 0.25.
  color->SetColorantNum(6);
  color->SetComponent(5, 0.25);
  color->Set(1, 2);
  EXPECT_EQ(color->GetComponent(1), 2);
  EXPECT_EQ(color->GetComponent(5), 0.25);
  // Assign carries over the larger count too, and it replaces the 4 that copy had in component 3
  // with 0.
  copy->Assign(color);
  EXPECT_EQ(copy->GetComponent(3), 0);
  EXPECT_EQ(copy->GetComponent(5), 0.25);
  // Four components remain usable even with a count of 1, but index 4, valid while there were six,
  // is now refused.
  color->SetColorantNum(1);
  color->Set(1, 2, 3, 4);
  EXPECT_EQ(color->GetComponent(3), 4);
  for (const std::int32_t index : {-1, 4})
    EXPECT_EQ(GetFailure([&] { color->SetComponent(index, 1); }), E_INVALIDARG) << index;
  for (const std::int32_t count : {-1, 65'536})
    EXPECT_EQ(GetFailure([&] { color->SetColorantNum(count); }), E_INVALIDARG) << count;
}

TEST_F(PageSetTest, RefusesPageZero) {
  const Ref<PageSet> pages = PageSet::New(1, 6, PageSetFilter::e_even);
  // Page 2 is in the set already, and adding it again is accepted.
  pages->AddPage(2);
  // Starting at 0 is accepted here because the odd filter picks 1 and 3 and passes over 0. Without
  // the filter, the same range would include page 0 and fails.
  pages->AddRange(0, 3, PageSetFilter::e_odd);
  EXPECT_NE(GetFailure([&] { pages->AddRange(0, 3); }), S_OK);
  EXPECT_NE(GetFailure([&] { PageSet::New(0); }), S_OK);
  EXPECT_NE(GetFailure([&] { PageSet::New(1, -1); }), S_OK);
}

TEST_F(RedactorRecordsTest, HoldWhatIsSet) {
  const Ref<Rect> rect = Rect::New(1, 2, 3, 4);
  const Ref<RedactorRedaction> redaction = RedactorRedaction::New(5, rect, true, "gone");
  EXPECT_EQ(redaction->GetPageNumber(), 5);
  // The record gives back the very rectangle it was given, unlike a quad, which holds copies.
  EXPECT_EQ(redaction->GetRect(), rect);
  EXPECT_TRUE(redaction->GetNegative());
  EXPECT_EQ(redaction->GetText(), "gone");

  const Ref<RedactorAppearance> appearance = RedactorAppearance::New();
  // A new appearance has these defaults, with grey for removed content and white for the negative
  // fill.
  EXPECT_EQ(appearance->GetRemovedContentColor(), (Color{255, 128, 128, 128}));
  EXPECT_EQ(appearance->GetHorizontalTextAlignment(), -1);
  EXPECT_EQ(appearance->GetVerticalTextAlignment(), 1);
  // Different numbers for the two sizes would reveal a setter that writes to the wrong one.
  appearance->SetMinimumFontSize(3);
  appearance->SetMaximumFontSize(4);
  appearance->SetRegionFillColor({1, 2, 3, 4});
  EXPECT_EQ(appearance->GetMinimumFontSize(), 3);
  EXPECT_EQ(appearance->GetMaximumFontSize(), 4);
  EXPECT_EQ(appearance->GetRegionFillColor(), (Color{1, 2, 3, 4}));
  EXPECT_EQ(appearance->GetNegativeFillColor(), (Color{255, 255, 255, 255}));
}

TEST_F(DateTest, WritesBackToItsString) {
  const Ref<SDF::Obj> page = PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  const Ref<SDF::Obj> string = page->PutString("LastModified", "D:2019");
  const Ref<Date> date = Date::New(2024, 2, 29, 13, 5, 9);
  EXPECT_FALSE(date->Update());
  // A dictionary can't hold a date, so this fails, and the date must not become attached to it.
  // The next line checks that.
  EXPECT_NE(GetFailure([&] { date->Update(page); }), S_OK);
  EXPECT_FALSE(date->Update());
  // The whole string is replaced, so nothing of "D:2019" is left. With no time zone set, the date
  // ends in Z.
  EXPECT_TRUE(date->Update(string));
  EXPECT_EQ(string->GetAsPDFText(), "D:20240229130509Z");

  // The copy is attached to the same string, which is why its Update needs no argument.
  const Ref<Date> copy = Date::New(date);
  // For a moment the copy says 29 February 2025, a day that doesn't exist. The setters therefore
  // have to take each part without checking the whole date.
  copy->SetYear(2025);
  copy->SetMonth(11);
  copy->SetDay(12);
  copy->SetHour(1);
  copy->SetMinute(2);
  copy->SetSecond(3);
  copy->SetUTRelation('-');
  copy->SetUTHour(5);
  copy->SetUTMinutes(30);
  EXPECT_TRUE(copy->Update());
  EXPECT_EQ(string->GetAsPDFText(), "D:20251112010203-05'30'");
  // Attaching reads the string again, so date now has what copy wrote.
  date->Attach(string);
  EXPECT_EQ(date->GetYear(), 2025);
  EXPECT_EQ(date->GetMonth(), 11);
  EXPECT_EQ(date->GetDay(), 12);
  EXPECT_EQ(date->GetHour(), 1);
  EXPECT_EQ(date->GetMinute(), 2);
  EXPECT_EQ(date->GetSecond(), 3);
  EXPECT_EQ(date->GetUTRelation(), '-');
  EXPECT_EQ(date->GetUTHour(), 5);
  EXPECT_EQ(date->GetUTMinutes(), 30);
  page->Erase("LastModified");
  EXPECT_FALSE(date->Update());
}

}  // namespace
}  // namespace folivex::PDF
