/*
 * Checks what ElementBuilder makes of its calls: paths from ellipses, arcs and raw points, and
 * elements for text, images, forms and groups. Each test, or each case of a table, has a builder
 * of its own, and the calls in it share that builder's state, so a run starts where the last one
 * ended and a group's end undoes what was set since its start. Arcs are compared through
 * GetCorners, which leaves out control points. The Hostile tests pass sizes and segment lists that
 * have to end in an exception or a plain false.
 */
#include "PDF/Content/Build/ElementBuilder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numbers>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Image/Image.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;
using testing::StrEq;
using testing::ThrowsMessage;

// Where each segment ends.
std::vector<double> GetCorners(const Element& path) {
  std::vector<double> corners;
  WalkPath(path.GetPath(), [&](PathSegmentType type, const double* numbers) {
    const std::size_t count = GetCoordinateCount(type);
    // The end point is the last pair of a segment's numbers, so of a curve's six it takes the last
    // two. A segment without coordinates is skipped, as count - 2 would wrap round in the unsigned
    // type.
    if (count > 0) corners.insert(corners.end(), numbers + count - 2, numbers + count);
  });
  return corners;
}

TEST(ElementBuilder, MakesEllipsesOfFourCurves) {
  ElementBuilder builder;
  // The centre is (1, 2) and the radii are 10 and 5, so the first quarter runs from (11, 2) to (1,
  // 7). Its control points lie at y = 2 + 0.5523 * 5, about 4.761, and at x = 1 + 0.5523 * 10 =
  // 6.523.
  const Element& ellipse = *builder.CreateEllipse(1, 2, 10, 5);
  EXPECT_THAT(ellipse.GetPath().types,
              ElementsAre(e_moveto, e_lineto, e_cubicto, e_cubicto, e_cubicto, e_cubicto, e_closepath));
  // The control points lie 0.5523 radii from the ends.
  EXPECT_THAT(ellipse.GetPath().points.subspan(4, 6),
              Pointwise(DoubleNear(1e-3), {11., 4.7614, 6.523, 7., 1., 7.}));
}

TEST(ElementBuilder, CutsArcsIntoQuarters) {
  // The box is 20 wide around (0, 0), so the radius is 10. A sweep of 120 gives a line to the
  // start, one full quarter and a rest of 30 degrees. The 0.005 degrees beyond a quarter get no
  // curve of their own. A start of 450 is the same as 90, and -999 is cut to one full turn of four
  // quarters.
  const struct {
    double start, sweep;
    std::vector<double> corners;
  } cases[] = {{0, 0, {0, 0}},
               {0, 120, {0, 0, 10, 0, 0, 10, -5, 8.66}},
               {0, 90.005, {0, 0, 10, 0, 0, 10}},
               {450, -999, {0, 0, 0, 10, 10, 0, 0, -10, -10, 0, 0, 10}}};
  for (const auto& c : cases) {
    ElementBuilder builder;
    builder.MoveTo(0, 0);
    builder.PathArcTo(-10, -10, 20, 20, c.start, c.sweep);
    EXPECT_THAT(GetCorners(*builder.PathEnd()), Pointwise(DoubleNear(0.01), c.corners)) << c.sweep;
  }
}

TEST(ElementBuilder, FindsTheArcBetweenTwoPoints) {
  // Rotation is in radians. Radii of 2 and -1 can't span a distance of 20: the sign is dropped and
  // both grow by 5, to 10 and 5, which puts the top of the arc at (10, -5). Turned by a quarter,
  // the radius of 1 lies along the line and both grow by 10, which gives (10, -20). A zero radius
  // leaves a straight line.
  const struct {
    const char* name;
    double rx, ry, rotation;
    bool large_arc, sweep;
    double x, y;
    // After the two at the start.
    std::vector<double> corners;
  } cases[] = {
      {"small", 10, 10, 0, false, true, 10, 10, {10, 10}},
      {"large", 10, 10, 0, true, true, 10, 10, {10, -10, 20, 0, 10, 10}},
      {"large and clockwise", 10, 10, 0, true, false, 10, 10, {-10, 10, 0, 20, 10, 10}},
      {"radii too small", 2, -1, 0, false, true, 20, 0, {10, -5, 20, 0}},
      {"turned", 2, 1, std::numbers::pi / 2, false, true, 20, 0, {10, -20, 20, 0}},
      {"no radius", 0, 5, 0, false, true, 20, 0, {20, 0}},
  };
  for (const auto& c : cases) {
    ElementBuilder builder;
    builder.MoveTo(0, 0);
    // An arc that ends where it starts still adds one corner at (0, 0). Together with the move it
    // makes the four numbers that subspan(4) passes over.
    builder.PathArcToEndpoint(1, 1, 0, true, true, 0, 0);
    builder.PathArcToEndpoint(c.rx, c.ry, c.rotation, c.large_arc, c.sweep, c.x, c.y);
    const std::vector<double> corners = GetCorners(*builder.PathEnd());
    EXPECT_THAT(std::span(corners).subspan(4), Pointwise(DoubleNear(1e-6), c.corners)) << c.name;
  }
}

TEST(ElementBuilderHostile, RefusesWhatWouldTakeGigabytes) {
  SmallDoc doc("<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
  ElementBuilder builder;
  builder.PathBegin();
  for (int i = 0; i < 3'000'000; ++i) builder.LineTo(i, i);
  // LineTo itself accepts the lines, and the refusal comes when the path is ended.
  EXPECT_THROW(builder.PathEnd(), Common::Exception);
  builder.PathBegin();
  builder.LineTo(1, 2);
  // The builder is usable again after the exception, with nothing left of the long path. A line
  // without a move before it gets one, hence two segments.
  EXPECT_EQ(builder.PathEnd()->GetPath().types.size(), 2u);
  builder.CreateTextBegin(Font(doc.GetObj()), 1);
  EXPECT_THROW(builder.CreateTextRun(std::string(2'000'000, 'a')), Common::Exception);
}

TEST(ElementBuilderHostile, APathWithTooFewPointsHasNoBox) {
  const double points[] = {1, 2, 3, 4};
  // The move uses two of the four numbers, so at most two are left for a curve that needs six.
  // Without the curve, the unknown type 77 doesn't keep the path from having a box.
  const std::uint8_t types[] = {e_moveto, 77, e_cubicto};
  ElementBuilder builder;
  Rect box;
  EXPECT_FALSE(builder.CreatePath(points, types)->GetBBox(box));
  EXPECT_TRUE(builder.CreatePath(points, std::span(types).first(2))->GetBBox(box));
}

TEST(ElementBuilder, SetsRunAfterRun) {
  SmallDoc doc("<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
  doc.Add(3, "<< /Subtype /Type0 /Encoding /Identity-H /DescendantFonts [<< /Subtype /CIDFontType2 >>] >>");
  const Font font(doc.GetObj(2)), composite(doc.GetObj(3));
  ElementBuilder builder;
  EXPECT_THAT([&] { builder.CreateTextRun("a"); }, ThrowsMessage<Common::Exception>(StrEq("Bad font")));
  builder.CreateTextBegin(font, 10)->GetGState()->SetLeading(3);
  // A Courier character is 600 wide, so two of them at size 10 take 2 * 6 = 12, and the next run
  // starts there.
  EXPECT_EQ(builder.CreateTextRun("ab")->GetTextLength(), 12);
  EXPECT_EQ(builder.CreateTextRun("c", font, 20)->GetCharIterator()->x, 12);
  builder.CreateTextNewLine(1, -12);
  // Without arguments the move is by the leading of 3, from -12 down to -15.
  builder.CreateTextNewLine();
  // A simple font has codes of one byte, so of U+01E9 just the low byte 0xE9 is left. The
  // composite font below keeps both bytes.
  const CharData character = *builder.CreateTextRun(UString(u"\u01E9"), font)->GetCharIterator();
  EXPECT_EQ(std::tuple(character.char_code, character.x, character.y), std::tuple(0xE9U, 1, -15));
  EXPECT_THAT(builder.CreateUnicodeTextRun(u"\u01E9", composite, 1)->GetTextBytes(), ElementsAre(1, 0xE9));
  EXPECT_EQ(builder.CreateTextEnd()->GetType(), Element::e_text_end);
}

TEST(ElementBuilder, PlacesObjectsAndGroups) {
  SmallDoc doc;
  doc.AddStream(2, "/BitsPerComponent 8", "").AddStream(3, "/Subtype /Form /Subtype2 /PS", "");
  const Image image(doc.GetObj(2));
  ElementBuilder builder;
  // An end without a beginning gives a null element and no exception.
  EXPECT_EQ(builder.CreateGroupEnd()->GetType(), Element::e_null);
  builder.CreateGroupBegin()->GetGState()->SetLineWidth(5);
  builder.CreateImage(image, {2, 0, 0, 2, 0, 0});
  // The transform is that of this call alone: the matrix of the image placed before doesn't add to
  // it.
  const Element& placed = *builder.CreateImage(image, 10, 20, 100, 50);
  EXPECT_EQ(placed.GetType(), Element::e_image);
  EXPECT_EQ(placed.GetGState()->GetTransform(), Common::Matrix2D(100, 0, 0, 50, 10, 20));
  EXPECT_TRUE(image.IsValid()) << "it has got its /Subtype";
  EXPECT_EQ(builder.CreateGroupEnd()->GetGState()->GetLineWidth(), 1);
  EXPECT_EQ(builder.CreateForm(doc.GetObj(3))->GetXObject(), nullptr);
  EXPECT_THAT([&] { builder.CreateShading({}); }, ThrowsMessage<Common::Exception>(StrEq("Bad xobj")));

  GState* const own_state = builder.CreateGroupBegin()->GetGState();
  own_state->SetLineWidth(7);
  // The argument is the builder's own state, so Reset has to keep its values while it clears the
  // rest. Afterwards the open group is gone and the width of 7 is still there.
  builder.Reset(own_state);
  const Element& after_reset = *builder.CreateGroupEnd();
  EXPECT_EQ(after_reset.GetType(), Element::e_null);
  EXPECT_EQ(after_reset.GetGState()->GetLineWidth(), 7);
}

}  // namespace
}  // namespace flx::PDF
