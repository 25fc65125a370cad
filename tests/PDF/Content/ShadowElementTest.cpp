/*
 * Edits a path and a text run through a shadow attached to an element, and checks that the element
 * itself stays as it was built.
 */
#include "PDF/Content/ShadowElement.h"

#include <gtest/gtest.h>

#include "Common/Text/UString.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

TEST(ShadowElement, ChangesAPathAndLeavesItsSource) {
  ElementBuilder builder;
  Element& source = *builder.CreateRect(0, 0, 10, 10);
  ShadowElement shadow;
  shadow.Attach(source);
  shadow.SetPathPoints({{1, 2, 3, 4}});
  shadow.SetPathFill(true);
  // The points are read as x, y, width and height, so the box runs from (1, 2) to (4, 6), and
  // doubling gives (2, 4) to (8, 12).
  shadow.GetGState()->Concat(2, 0, 0, 2, 0, 0);
  Rect box;
  ASSERT_TRUE(shadow.GetBBox(box));
  EXPECT_TRUE(box.IsEqual({2, 4, 8, 12}));
  EXPECT_TRUE(shadow.IsFilled());
  EXPECT_FALSE(source.IsFilled());

  // Attaching again drops the held changes, even for the same source.
  shadow.Attach(source);
  ASSERT_TRUE(shadow.GetBBox(box));
  EXPECT_TRUE(box.IsEqual({0, 0, 10, 10}));
  EXPECT_FALSE(shadow.IsFilled());
}

TEST(ShadowElement, LaysNewTextOutOnlyWhenAsked) {
  SmallDoc doc("<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
  ElementBuilder builder;
  builder.CreateTextBegin(Font(doc.GetObj()), 10);
  Element& source = *builder.CreateTextRun("abc");
  ShadowElement shadow;
  shadow.Attach(source);
  // A part of its own text, twice, so that the second time it is the held one.
  for (int i = 0; i < 2; ++i) shadow.SetTextData(shadow.GetTextBytes().subspan(1));
  // A Courier glyph is 0.6 of the font size wide, so three take 18 at size 10. The old length
  // stays until UpdateTextLength() measures the remaining "c" as 6.
  EXPECT_DOUBLE_EQ(shadow.GetTextLength(), 18);
  shadow.UpdateTextLength();
  EXPECT_DOUBLE_EQ(shadow.GetTextLength(), 6);
  EXPECT_EQ(shadow.GetTextString(), UString(u"c"));
  EXPECT_EQ(source.GetTextString(), UString(u"abc"));
}

}  // namespace
}  // namespace flx::PDF
