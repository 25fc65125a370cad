/*
 * Checks that annotations keep their points, rectangle and default appearance in step when they
 * are edited. Most tests build a SmallDoc from PDF source text, wrap its object in an annotation
 * class, edit it and compare the written entry with the expected text, so the spelling of numbers
 * counts too. Erasing ink is also checked by measure: the length left must equal the length that
 * lay outside the eraser.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Annots/Interactive/Link.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Points.h"
#include "PDF/Annots/Shapes/Ink.h"
#include "PDF/Annots/Shapes/PolyLine.h"
#include "PDF/Annots/TextMarkup/Redaction.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "PDF/SmallDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF::Annots {
namespace {

// A missing key reads as "none", so the tables can also state that an edit must not create the
// entry.
std::string Entry(const Annot& annot, const char* key) {
  const SDF::Obj* const value = annot.GetSDFObj()->FindObj(key);
  return value ? SDF::WriteText(*value) : "none";
}

// Points follow the linear map from the old rectangle to the new one. For the polyline, both are
// first shrunk by half the border width: 1..99 maps to 1..197, so 99 becomes 197 and not 196.02.
// The polygon's new width of 1 can't hold a border of 2, so the border drops to 0 and the whole
// rectangles are mapped. A side of length zero is only moved.
TEST(AnnotGeometry, ResizingTakesThePointsAlong) {
  const struct {
    const char* entries;
    Rect to;
    const char *key, *points;
    double width;
  } cases[] = {
      {"/Subtype /Line /Rect [0 0 100 50] /L [10 10 90 40]", {0, 0, 200, 100}, "L", "[20 20 180 80]", 1},
      {"/Subtype /Line /Rect [0 5 100 5] /L [0 5 100 5]", {0, 9, 50, 9}, "L", "[0 9 50 9]", 1},
      {"/Subtype /Line /Rect [0 0 9 9]", {0, 0, 50, 50}, "L", "none", 1},
      {"/Subtype /PolyLine /Rect [0 0 100 100] /Border [0 0 2] /Vertices [1 1 99 99]",
       {0, 0, 198, 198},
       "Vertices",
       "[1 1 197 197]",
       2},
      {"/Subtype /Polygon /Rect [0 0 100 100] /Border [0 0 2] /Vertices [50 1]",
       {0, 0, 1, 100},
       "Vertices",
       "[0.5 1]",
       0},
      {"/Subtype /Ink /Rect [0 0 100 2] /Border [0 0 2] /InkList [[1 1 99 1]]",
       {5, 5, 105, 7},
       "InkList",
       "[[6 6 104 6]]",
       2},
      {"/Subtype /Highlight /Rect [0 0 10 10] /QuadPoints [0 10 10 10 0 0 10 0]",
       {0, 0, 20, 30},
       "QuadPoints",
       "[0 30 20 30 0 0 20 0]",
       1},
      {"/Subtype /Underline /Rect [0 0 10 10]", {0, 0, 20, 30}, "QuadPoints", "none", 1},
      {"/Subtype /Redact /Rect [0 0 10 10] /QuadPoints [0 9 9 9 0 0 9 0]",
       {1, 0, 11, 10},
       "QuadPoints",
       "[1 9 10 9 1 0 10 0]",
       1},
      {"/Subtype /Link /Rect [0 0 10 10] /QuadPoints [1 1 9 1 9 9 1 9]",
       {1, 0, 11, 10},
       "QuadPoints",
       "[2 1 10 1 10 9 2 9]",
       1},
      {"/Subtype /FreeText /Rect [0 0 100 50] /Border [0 0 0] /CL [50 25 0 0]",
       {0, 0, 200, 100},
       "CL",
       "[100 50 0 0]",
       0},
  };
  for (const auto& c : cases) {
    SmallDoc doc(std::string("<<") + c.entries + ">>");
    Annot annot(doc.GetObj());
    annot.Resize(c.to);
    EXPECT_TRUE(annot.GetRect().IsEqual(c.to)) << c.entries;
    EXPECT_EQ(Entry(annot, c.key), c.points) << c.entries;
    EXPECT_EQ(annot.GetBorderStyle().width, c.width) << c.entries;
  }
}

// Three of the four entries are the same object, so there are two distinct paths. Resizing takes x
// = 8 to about 16.4; mapping the shared path again for each reference would give 34 or more.
TEST(InkHostile, TakesEachPathOnce) {
  SmallDoc doc("<< /Rect [0 0 9 9] /Subtype /Ink /InkList [3 0 R 3 0 R [5 5 6 6] 3 0 R] >>");
  doc.Add(3, "[1 1 8 8]");
  Ink ink(doc.GetObj());
  EXPECT_EQ(ListInkPaths(*ink.GetSDFObj()).size(), 2u);
  ink.Resize({0, 0, 18, 9});
  EXPECT_NEAR(ink.GetPoint(3, 1).x, 16.5, 1);
}

// The swapped corners are put in order, and the points are stored as top left, top right, bottom
// left, bottom right. An index equal to the count appends, and Rect then grows around the new
// quadrilateral.
TEST(AnnotGeometry, QuadrilateralsAreStoredZigzagAndReadAround) {
  SmallDoc doc;
  Highlight highlight = Highlight::Create(doc.GetDoc(), Rect(110, 40, 10, 20));
  EXPECT_EQ(Entry(highlight, "QuadPoints"), "[10 40 110 40 10 20 110 20]");
  EXPECT_TRUE(highlight.GetQuadPoint(0) == ToQuad(Rect(10, 20, 110, 40)));
  EXPECT_THROW(highlight.GetQuadPoint(1), Common::Exception);
  highlight.SetQuadPoint(1, ToQuad(Rect(0, 0, 5, 5)));
  EXPECT_TRUE(highlight.GetQuadPoint(1) == ToQuad(Rect(0, 0, 5, 5)));
  EXPECT_EQ(Entry(highlight, "Rect"), "[0 0 110 40]");
}

// A setter must refuse the index before it touches the dictionary, or IsModified would be true.
// With eight numbers to a quadrilateral, 1 << 30 would overflow a 32-bit position.
TEST(AnnotGeometry, WildIndicesChangeNothing) {
  SmallDoc doc("<< /Rect [0 0 1 1] >>");
  EXPECT_THROW(Ink(doc.GetObj()).SetPoint(0, -1, {}), Common::Exception);
  EXPECT_THROW(PolyLine(doc.GetObj()).SetVertex(-1, {}), Common::Exception);
  EXPECT_THROW(Link(doc.GetObj()).SetQuadPoint(1 << 30, {}), Common::Exception);
  EXPECT_THROW(Annot(doc.GetObj()).SetColor(ColorPt(1), 2'000'000'000), Common::Exception);
  EXPECT_FALSE(doc.GetDoc().IsModified());
}

// Setting one half of a pair fills in the other: 0 0 as the end point, /None as the start style, 0
// as the first offset. Rect grows to the point that was set, not to the filled-in 0 0.
TEST(Line, CompletesItsArrays) {
  SmallDoc doc("<< /Subtype /Line /Rect [50 50 60 60] >>");
  Line line(doc.GetObj());
  EXPECT_THROW(line.GetEndPoint(), Common::Exception);
  line.SetStartPoint({5, 6});
  line.SetEndStyle(Line::e_open_arrow);
  line.SetTextVOffset(3);
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()),
            "<</CO[0 3]/L[5 6 0 0]/LE[/None /OpenArrow]/Rect[5 6 60 60]/Subtype/Line>>");
}

TEST(Link, HasEitherAnActionOrADestination) {
  SmallDoc doc("<< /A << /S /URI >> >>");
  Link link(doc.Add(3, "<< /Dest [0 /Fit] >>").GetObj());
  // The action read from object 3 stands for its /Dest, so setting it writes /Dest and drops the
  // /A that object 2 had.
  link.SetAction(Link(doc.GetObj(3)).GetAction());
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()), "<</Dest[0 /Fit]>>");
  EXPECT_EQ(Link::GetNormalizedUrl(UString(u"a.org")), UString(u"http://a.org"));
  EXPECT_EQ(Link::GetNormalizedUrl(UString(u"me@a.org")), UString(u"me@a.org"));
}

// Blanks and other operators stay as they are. A color of three components changes RG and rg but
// not g, a lower-case tf counts as Tf, and an operator with too few operands is left alone.
TEST(FreeText, EditsOnlyTheOperandsOfItsDefaultAppearance) {
  const struct {
    const char16_t *before, *after;
  } cases[] = {{u" 1 0 0 RG 0 0 1 rg  /Helv 12 Tf ", u" 0 0.5 1 RG 0 0.5 1 rg  /Helv 9.5 Tf "},
               {u"/Helv 12  Tf\n0 g", u"/Helv 9.5  Tf\n0 g"},
               {u"1 1 1 rg/F1 8\ntf", u"0 0.5 1 rg/F1 9.5\ntf"},
               {u"1 rg /F1 Tf", u"1 rg /F1 Tf"}};
  for (const auto& c : cases) {
    SmallDoc doc("<< >>");
    FreeText text(doc.GetObj());
    text.SetDefaultAppearance(UString(c.before).ConvertToUtf8());
    text.SetLineColor(ColorPt(0, 0.5, 1), 3);
    text.SetFontSize(9.5);
    EXPECT_EQ(text.GetDefaultAppearance().ConvertToUtf8(), UString(c.after).ConvertToUtf8());
  }
  SmallDoc doc("<< >>");
  EXPECT_EQ(FreeText(doc.GetObj()).GetFontSize(), 12);
  EXPECT_FALSE(doc.GetDoc().IsModified());
}

// The eraser reaches 3 to each side and beyond its ends, hence the cuts at 117, 123 and 87. The
// piece before a cut keeps its place and the rest goes to the end of the list. An emptied path is
// removed, but the only one stays as []. The last path just touches the edge: Erase returns true
// and the points stay.
TEST(Ink, Erases) {
  const struct {
    const char *before, *after;
  } cases[] = {
      {"[[100 100 110 100 120 100 130 100] [0 0]]", "[[100 100 110 100 117 100] [0 0] [123 100 130 100]]"},
      {"[[100 100 140 100]]", "[[100 100 117 100] [123 100 140 100]]"},
      {"[[120 80 120 100]]", "[[120 80 120 87]]"},
      {"[[120 100] [0 0]]", "[[0 0]]"},
      {"[[120 100]]", "[[]]"},
      {"[[119 100 121 100 121 101]]", "[[]]"},
      {"[[10 10 100 100 117 100]]", "[[10 10 100 100 117 100]]"}};
  for (const auto& c : cases) {
    SmallDoc doc(std::string("<< /Rect [0 0 145 105] /InkList ") + c.before + " >>");
    Ink ink(doc.GetObj());
    EXPECT_TRUE(ink.Erase({120, 90}, {120, 110}, 3));
    EXPECT_EQ(Entry(ink, "InkList"), c.after);
    EXPECT_FALSE(ink.Erase({120, 200}, {120, 210}, 3));
  }
}

// The length of the ink that passes the test, by small steps.
template <class Test>
double Measure(const Ink& ink, Test counts) {
  double length = 0;
  for (int path = 0; path < ink.GetPathCount(); ++path) {
    for (int i = 1; i < ink.GetPointCount(path); ++i) {
      const Point from = ink.GetPoint(path, i - 1), to = ink.GetPoint(path, i);
      // Each step is judged at its middle, and the bool counts as 0 or 1.
      for (int step = 0; step < 2000; ++step)
        length += counts(Lerp(from, to, (step + 0.5) / 2000)) * Length(to - from) / 2000;
    }
  }
  return length;
}

TEST(Ink, LosesExactlyWhatLiesUnderTheEraser) {
  std::mt19937 random(1);
  // The fixed seed gives the same points in each run. They lie between -50 and 49.9, so a step in
  // Measure is at most about 0.07 long.
  const auto point = [&] { return Point{random() % 1000 / 10.0 - 50, random() % 1000 / 10.0 - 50}; };
  for (int round = 0; round < 50; ++round) {
    SmallDoc doc;
    Ink ink = Ink::Create(doc.GetDoc(), Rect());
    for (int i = 0; i < 8; ++i) ink.SetPoint(0, i, point());
    const Point from = point(), to = point(), along = (to - from) * (1 / Length(to - from));
    // The eraser's area is a rectangle with square ends, 6 beyond the line on all sides.
    const auto is_outside = [&](Point p) {
      return std::abs(Cross(along, p - from)) > 6 || Dot(along, p - from) < -6 || Dot(along, p - to) > 6;
    };
    // This has to be measured before Erase changes the ink.
    const double expected = Measure(ink, is_outside);
    ink.Erase(from, to, 6);
    EXPECT_NEAR(Measure(ink, [](Point) { return true; }), expected, 0.3) << round;
  }
}

}  // namespace
}  // namespace flx::PDF::Annots
