/*
 * Checks PathGeometry from parsing to writing, and GeometryWalker, which gives its steps in
 * absolute points. Geometry is filled by ParseFigures or call by call, then written as path data
 * or, where a transform rules that out, as elements. The local Walk prints the steps of a walker
 * as letters and points.
 */
#include "XPS/Elements/PathGeometry.h"

#include <gtest/gtest.h>

#include <sstream>

#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

std::string WrittenData(const PathGeometry& geometry) {
  PackageWriterContext context;
  return Written([&](auto& output) { geometry.WriteAsAttribute(context, output); });
}

TEST(XPSPathGeometry, ReadsPathData) {
  // A sign or a second decimal point starts a new number, so ".5.25" is 0.5 and 0.25. Numbers that
  // do not complete a command are dropped: C with four of its six leaves nothing. The fill rule
  // moves to the front wherever it stood, and F0, the default, is not written.
  const struct {
    const char *name, *data, *written;
  } cases[] = {
      {"plain", "M 0,0 L 10,0 10,10 Z", "M0,0 L10,0 10,10 Z "},
      {"two moves", "M1,2 3,4", "M1,2 M3,4 "},
      {"any separators", "M10 20 L30,40,50\n60H7v-8.5", "M10,20 L30,40 50,60 H7 v-8.5 "},
      {"no separators", "M1-2L.5.25 3e1+4", "M1,-2 L0.5,0.25 30,4 "},
      {"curves", "C1,2 3,4 5,6 s1,2 3,4 Q1,2 3,4", "C1,2 3,4 5,6 s1,2 3,4 Q1,2 3,4 "},
      {"an arc", "A 10,20 45 1 0 30,40", "A10,20 45 1 0 30,40 "},
      {"the fill rule anywhere", "M0,0 l 5,5 z F1", "F1 M0,0 l5,5 z "},
      {"the other fill rule", "F0 M0,0", "M0,0 "},
      {"an unfinished command", "M0,0 L1,1 2 C1,2 3,4 Z", "M0,0 L1,1 Z "},
      {"what is no path data", "7 M0,0 k5 Z 3,4 L1,#1 x0 y0", "M0,0 Z L1,1 "},
      {"nothing", " ", ""},
  };
  // One geometry serves all cases, so parsing has to replace the figures and the fill rule of the
  // case before.
  PathGeometry geometry;
  for (const auto& c : cases) {
    geometry.ParseFigures(c.data);
    EXPECT_EQ(WrittenData(geometry), '"' + std::string(c.written) + '"') << c.name;
  }
}

TEST(XPSPathGeometry, IsBuiltStepByStep) {
  PathGeometry geometry;
  geometry.SetFillRule(true);
  geometry.Rect(1, 2, 3, 4);
  geometry.MoveTo(0, 0);
  geometry.CurveTo(1, 2, 3, 4, 5, 6);
  geometry.LineTo(7, 8);
  geometry.ClosePath();
  EXPECT_EQ(WrittenData(geometry), "\"F1 M1,2 h3 v4 h-3 Z M0,0 C1,2 3,4 5,6 L7,8 Z \"");
  // Clearing takes the fill rule away too, or "F1" would still be written.
  geometry.ClearGeometry();
  EXPECT_EQ(WrittenData(geometry), "\"\"");
}

// Each step by a letter, with its points.
std::string Walk(const std::string& data) {
  PathGeometry geometry;
  geometry.ParseFigures(data);
  std::ostringstream steps;
  for (GeometryWalker walker(geometry); walker.Next();) {
    // Both this table and the letters below are indexed by the step, so they must keep the order
    // of its values. Closing a figure has no points.
    constexpr int point_counts[] = {1, 1, 3, 2, 1, 0};
    // Whether a figure is closed is known at its start, before the closing step is reached.
    steps << (walker.GetStep() == GeometryWalker::e_figure && walker.IsClosed() ? 'F'
                                                                                : "flcqaz"[walker.GetStep()]);
    for (int i = 0; i < point_counts[walker.GetStep()]; ++i)
      steps << walker.GetPoint(i).x << ',' << walker.GetPoint(i).y << ' ';
  }
  return steps.str();
}

TEST(XPSPathGeometry, WalkerGivesAbsolutePoints) {
  // After a curve, the first control point of a smooth one mirrors the last: 2,2 about 3,1 gives
  // 4,0. After a line it is the current point. Closing returns to the start of the figure, so m1,1
  // then leads from 10,10 to 11,11, and a segment without a move opens a new figure at 10,10.
  const struct {
    const char *name, *data, *steps;
  } cases[] = {
      {"relative lines", "m10,10 l5,0 h5 v5 H1 V2", "f10,10 l15,10 l20,10 l20,15 l1,15 l1,2 "},
      {"a move from the start of a closed figure", "M10,10 l5,5 z m1,1 l1,1",
       "F10,10 l15,15 zf11,11 l12,12 "},
      {"a segment after a closed figure", "M10,10 l5,5 z l1,1 z", "F10,10 l15,15 zF10,10 l11,11 z"},
      {"no move", "L5,5", "f0,0 l5,5 "},
      {"a smooth curve after a curve", "M0,0 c1,1 2,2 3,1 s1,1 2,2", "f0,0 c1,1 2,2 3,1 c4,0 4,2 5,3 "},
      {"a smooth curve after a line", "M0,0 L3,1 S4,4 5,5", "f0,0 l3,1 c3,1 4,4 5,5 "},
      {"others", "M1,1 q1,1 2,2 a5,5 0 0 1 1,1", "f1,1 q2,2 3,3 a4,4 "},
      {"closed twice", "M1,1 z z", "F1,1 z"},
  };
  for (const auto& c : cases) EXPECT_EQ(Walk(c.data), c.steps) << c.name;
}

TEST(XPSPathGeometry, OneWithTransformIsAPropertyInWebPackages) {
  PathGeometry geometry;
  geometry.ParseFigures("M1,1 h4 z");
  PackageWriterContext context;
  context.SetLayout(false);
  EXPECT_TRUE(geometry.CanWriteAsAttribute(context));
  // Path data has no place for a transform, so from here on the geometry needs the element form.
  geometry.SetTransform(Matrix2D(Common::Matrix2D(2, 0, 0, 2, 0, 0)));
  EXPECT_FALSE(geometry.CanWriteAsAttribute(context));
  // h4 from 1,1 becomes the absolute point 5,1, and z becomes IsClosed instead of a segment.
  EXPECT_EQ(Written([&](auto& output) { geometry.Write(context, output); }),
            "<PathGeometry Transform=\"2,0,0,2,0,0\">\n<PathFigure StartPoint=\"1,1\" IsClosed=\"true\">\n"
            "<PolyLineSegment Points=\"5,1 \"/>\n</PathFigure>\n</PathGeometry>\n");
}

}  // namespace
}  // namespace flx::xps
