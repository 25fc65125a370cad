/*
 * Turns small VML fragments into outlines and compares them as text. Build combines a shape type
 * with a shape that refines it, and ToString writes the resulting commands with their points
 * rounded to whole twips. The tests go from path syntax, arcs and formulas to the choice between
 * the type's values and the shape's, then to wrap polygons and extreme numbers. The last two cover
 * shapes with built-in outlines, alone and inside a group that scales them.
 */
#include "OOXML/Shapes/VMLShapeType.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "OOXML/Shapes/VMLTestTools.h"

namespace flx::OOXML {
namespace {
using Common::Point;

std::string ToString(Point point) {
  // Halves go away from zero, so 1.5 is printed as 2.
  return std::to_string(std::lround(point.x)) + "," + std::to_string(std::lround(point.y));
}

std::string ToString(const ShapeRect& rect) {
  return ToString(rect.top_left) + " " + ToString(rect.bottom_right);
}

// "m 0,0 l 10,0 x e": each command, and the points that it takes.
std::string ToString(const ShapeCommands& commands) {
  std::string text;
  const Point* point = commands.points.data();
  for (const ShapeCommands::Kind kind : commands.kinds) {
    text += text.empty() ? "" : " ";
    // The letters follow the order of ShapeCommands::Kind, so a change to that enum must be made
    // here too.
    text += "mlcxfse"[kind];
    // A curve takes two control points and an end. The points must be as many as the kinds call
    // for, since the pointer only moves forward with them.
    const int count = kind == ShapeCommands::e_curve ? 3 : kind <= ShapeCommands::e_line ? 1 : 0;
    for (int i = 0; i < count; ++i) text += " " + ToString(*point++);
  }
  return text;
}

// At the size of 216 by 108 twips, which makes 100 of the usual coordinates one twip wide.
ShapeCommands Build(const std::string& type_xml, const std::string& shape_xml, Point size = {216, 108}) {
  const VMLTree tree("<shapetype " + type_xml + "</shapetype><shape " + shape_xml + "</shape>");
  // The tree and the type end with this call, so the commands must hold all they need themselves.
  return VMLShapeType(tree.Get<CT::Shapetype>()).GetShapeCommands(tree.Get<CT::Shape>(1), size, {});
}

TEST(VMLShapeType, DrawsPaths) {
  // Coordinates equal twips here. Relative curve points all count from the curve's start: from
  // 16,16, v1,2,3,4,5,6 gives 17,18 19,20 21,22. A quadratic curve becomes a cubic whose control
  // points lie two thirds of the way to the single one: 0,0 by 30,30 to 60,0 gives 20,20 and
  // 40,20. Quadrants alternate between leaving level and leaving upright, with control points
  // about 0.55 of the radius along.
  const struct {
    const char* name;
    const char* path;
    const char* outline;
  } cases[] = {
      {"zeros left out", "m,l,200r100,l100,xe", "m 0,0 l 0,200 l 100,200 l 100,0 x e"},
      {"a last zero left out", "m5,l5", "m 5,0 l 5,0"},
      {"several points", "m 0 0 l 10 20 30 40", "m 0,0 l 10,20 l 30,40"},
      {"no separators", "m-1-2l3-4", "m -1,-2 l 3,-4"},
      {"decimal numbers", "m08,010l1.5,0", "m 8,10 l 2,0"},
      {"relative points", "m10,10t5,5r1,1v1,2,3,4,5,6", "m 10,10 m 15,15 l 16,16 c 17,18 19,20 21,22"},
      {"editing commands", "m5,5hal1,1hfl2,2", "m 5,5 l 1,1 l 2,2"},
      {"unknown letters", "m5,5z9,9l1,1", "m 5,5 l 1,1"},
      {"paint", "nfm,l9,ens", "f m 0,0 l 9,0 e s"},
      {"quadratic curves", "m,qb30,30,60,0", "m 0,0 c 20,20 40,20 60,0"},
      {"closing returns to the start", "m5,5l9,9xr1,1", "m 5,5 l 9,9 x l 6,6"},
      {"no move at the start", "l5,5", "m 0,0 l 5,5"},
      {"quadrants take turns", "m,qx100,100,0,200", "m 0,0 c 55,0 100,45 100,100 c 100,155 55,200 0,200"},
      {"nothing", " ", ""},
  };
  for (const auto& c : cases) {
    const ShapeCommands commands =
        Build(">", "coordsize='100,100' path='" + std::string(c.path) + "'>", {100, 100});
    EXPECT_EQ(ToString(commands), c.outline) << c.name;
  }
}

TEST(VMLShapeType, TakesOutlinesThatOnlyTheirWriterCanReadForNone) {
  // The path with -2147483635 in it counts as missing, so the type's line is drawn.
  EXPECT_EQ(ToString(Build("path='m,l21600,'>", "path='l-2147483635,0l9,9xe'>")), "m 0,0 l 216,0");
  // Ordinary negative numbers are kept: -5400 gives -54.
  EXPECT_EQ(ToString(Build("path='m,l21600,'>", "path='m-5400,l10800,'>")), "m -54,0 l 108,0");
}

TEST(VMLShapeType, DrawsArcs) {
  // The curve count tells the direction: from 200,50 to the top at 100,0 is one quarter
  // counterclockwise but three clockwise. Equal directions mean a full turn. After the centre and
  // radii, al takes a start angle and a sweep in 65536ths of a degree, with the sweep held to one
  // turn, while ae takes start and end angles.
  const struct {
    const char* name;
    const char* path;
    const char *start, *end;
    std::size_t curves;
  } cases[] = {
      // The box is 200 by 100; starts and ends are only directions.
      {"counterclockwise", "ar,,200,100,300,50,100,-50", "200,50", "100,0", 1},
      {"clockwise", "wr,,200,100,300,50,100,-50", "200,50", "100,0", 3},
      {"a whole ellipse", "wr,,200,100,200,50,200,50", "200,50", "200,50", 4},
      {"by angles", "al100,50,100,50,0,5898240", "200,50", "100,0", 1},
      {"by angles, a whole ellipse", "al100,50,100,50,0,23592960", "200,50", "200,50", 4},
      {"between angles", "m200,50ae100,50,100,50,5898240,0", "200,50", "200,50", 1},
      {"huge angles", "al100,50,100,50,0,99999999999999999999999999", "200,50", "200,50", 4},
  };
  for (const auto& c : cases) {
    const ShapeCommands commands =
        Build(">", "coordsize='100,100' path='" + std::string(c.path) + "'>", {100, 100});
    ASSERT_FALSE(commands.points.empty()) << c.name;
    EXPECT_EQ(ToString(commands.points.front()), c.start) << c.name;
    EXPECT_EQ(ToString(commands.points.back()), c.end) << c.name;
    EXPECT_EQ(std::size_t(std::count(commands.kinds.begin(), commands.kinds.end(), ShapeCommands::e_curve)),
              c.curves)
        << c.name;
  }
}

TEST(VMLShapeType, CalculatesFormulas) {
  // Some results are rounded: 10 * 1 / 3 gives 4, but the middle of 3 and 4 gives 3. References
  // that can't be resolved come out as 1000, so with no second adjustment, width + 0 - #1 is 21600
  // - 1000 = 20600. An unknown operation gives 1.
  const struct {
    const char* formula;
    double value;
  } cases[] = {
      {"sum #0 0 10", 5390},
      {"sum width 0 #1", 20600},
      {"sum -10 -5 0", -15},
      {"sum 1", 1},
      {"prod 10 1 3", 4},
      {"product 10 1 3", 4},
      {"prod 10 1 0", 0},
      {"mid 3 4", 3},
      {"if 0 1 2", 2},
      {"mod 2 3 6", 7},
      {"sqrt 10", 3},
      {"sqrt -1", 0},
      {"atan2 1 1", 45 * 65536},
      {"sin 100 5898240", 100},
      {"cosatan2 50 3 4", 30},
      {"sumangle 5 2 1", 65541},
      {"ellipse 3 5 10", 8},
      {"val 010", 10},
      {"val 0x10", 1000},
      {"val @1", 1000},
      {"val XCenter", 10800},
      {"val pixelWidth", 96},
      {"val emuHeight2", 914400},
      {"val pixelLineWidth", 1},
      {"val lineDrawn", 1},
      {"val nothing", 1000},
      {"twice 4", 1},
  };
  for (const auto& c : cases) {
    // Far from the shape, but never out of proportion.
    const ShapeCommands commands =
        Build(">", "adj='5400' path='m@0,0'><formulas><f eqn='" + std::string(c.formula) + "'/></formulas>",
              {1440, 2880});
    // The value is read back from the point's x: 1440 twips stand for 21600 coordinates, so x is
    // multiplied by 15.
    EXPECT_NEAR(commands.points.at(0).x * 21600 / 1440, c.value, 1e-6) << c.formula;
  }
}

TEST(VMLShapeType, FitsTheOutlineToEachShape) {
  const std::string type =
      "coordsize='21600,21600' adj='5400,10800' path='m@0,@1l@7,0e'><formulas><f eqn='val #0'/><f eqn='val "
      "#1'/>"
      "</formulas><path textboxrect='@0,0,@1,10800;0,0,1,1'/>";
  // The missing @7 counts as 1000, hence x = 10. An empty adjustment keeps the type's value. The
  // shape's own origin is taken off before scaling: (5400 + 5400) * 216 / 10800 = 216. Of several
  // text boxes the first is used, and a missing right or bottom reaches the shape's edge.
  const struct {
    const char* name;
    std::string shape;
    const char *outline, *text_box;
  } cases[] = {
      {"the type alone", ">", "m 54,54 l 10,0 e", "54,0 108,54"},
      {"an adjustment", "adj=',21600'>", "m 54,108 l 10,0 e", "54,0 216,54"},
      {"a path of its own", "path='m21600,@1e'>", "m 216,54 e", "54,0 108,54"},
      {"coordinates of its own", "coordorigin='-5400,0' coordsize='10800,43200'>", "m 216,27 l 128,0 e",
       "0,0 216,27"},
      {"a text box of its own", "><path textboxrect='10800,-5'/>", "m 54,54 l 10,0 e", "108,0 216,108"},
      {"a path element without one", "><path limo='1,1'/>", "m 54,54 l 10,0 e", "54,0 108,54"},
  };
  for (const auto& c : cases) {
    const ShapeCommands commands = Build(type, c.shape);
    EXPECT_EQ(ToString(commands), c.outline) << c.name;
    EXPECT_EQ(ToString(*commands.text_box), c.text_box) << c.name;
  }
}

TEST(VMLShapeType, ScalesWrapPolygons) {
  // The fifth number has no partner, so two points remain.
  EXPECT_EQ(Build("wrapcoords='-200 0 21600 10800 5'>", ">").wrap_polygon.size(), 2u);
  const ShapeCommands commands = Build("wrapcoords='1 1'>", "wrapcoords='0,0,21600,10800'>");
  // The type's polygon has a single point, so two show that the shape's replaced it.
  ASSERT_EQ(commands.wrap_polygon.size(), 2u);
  EXPECT_EQ(ToString(commands.wrap_polygon[1]), "216,54");
}

TEST(VMLShapeType, SurvivesAnyNumbers) {
  // This many nines still fit a double, but their product overflows it.
  const std::string digits(300, '9');
  const std::string path = "m" + digits + ",0r" + digits + "," + digits + "r" + digits + ",0v" + digits +
                           ",1,2,3," + digits + ",5wr0,0," + digits + ",1,2,3,4,5al0,0,1,1," + digits + "," +
                           digits + "qx@0@128@129@99999999";
  const ShapeCommands commands = Build("coordsize='-5,0'>", "path='" + path + "'><formulas><f eqn='prod " +
                                                                digits + " " + digits + " 1'/></formulas>");
  // NaN fails this check as well, since comparing it gives false.
  for (const Point& point : commands.points)
    EXPECT_TRUE(std::fabs(point.x) <= 1e9 && std::fabs(point.y) <= 1e9);
}

TEST(PredefinedShapes, HaveOutlines) {
  // Outside a group a bare number is pixels, so 10 becomes 150, and a missing end counts as
  // 1000,1000. The corner is 10% of the shorter side, 100. With a height percentage the line is
  // 100 high instead of the 200 that 10pt would give. The arc's angles run clockwise from the top,
  // so -90 to 0 leads from the left end to the top.
  const struct {
    const char* name;
    const char* xml;
    const char *outline, *box, *text_box;
  } cases[] = {
      {"rectangle", "<rect/>", "m 0,0 l 200,0 l 200,100 l 0,100 x", "0,0 200,100", "0,0 200,100"},
      {"rounded", "<roundrect arcsize='10%'/>",
       "m 10,0 l 190,0 c 196,0 200,4 200,10 l 200,90 c 200,96 196,100 190,100 l 10,100 c 4,100 0,96 0,90 l "
       "0,10 "
       "c 0,4 4,0 10,0 x",
       "0,0 200,100", "0,0 200,100"},
      {"line", "<line from='1pt,2pt' to='1in,0'/>", "m 20,40 l 1440,0", "20,0 1440,40", ""},
      {"a line along the page", "<line style='mso-height-percent:500' from='10pt,0' to='11pt,10pt'/>",
       "m 200,0 l 220,100", "200,0 220,100", ""},
      {"half a line", "<line from='10,20'/>", "m 150,300 l 1000,1000", "150,300 1000,1000", ""},
      {"polyline", "<polyline points='0,0 10pt,0,10pt 10pt 5'/>", "m 0,0 l 200,0 l 200,200", "0,0 200,200",
       ""},
      {"curve", "<curve from='1pt,0' control1='2pt,0' control2='3pt,1pt' to='4pt,1pt'/>",
       "m 20,0 c 40,0 60,20 80,20", "20,0 80,20", "20,0 80,20"},
      {"arc", "<arc startangle='-90' endangle='0'/>", "m 0,50 c 0,22 45,0 100,0", "0,0 200,100",
       "0,0 200,100"},
  };
  for (const auto& c : cases) {
    const VMLTree tree(c.xml);
    const ShapeCommands commands = GetPreDefShapeCommands(tree.Get<CT::vmlShape>(), {200, 100}, nullptr);
    EXPECT_EQ(ToString(commands), c.outline) << c.name;
    EXPECT_EQ(ToString(commands.box), c.box) << c.name;
    EXPECT_EQ(commands.text_box ? ToString(*commands.text_box) : "", c.text_box) << c.name;
  }
}

TEST(PredefinedShapes, ScaleWithTheirGroup) {
  const VMLTree tree(
      "<group coordsize='1000,500' coordorigin='100,100'><line from='100,100' to='600,100'/></group>");
  const CT::Group& group = tree.Get<CT::Group>();
  const VMLGroupTransform transform(group, {2000, 500});
  // The group's origin is taken off before scaling: (600 - 100) * 2000 / 1000 = 1000.
  EXPECT_EQ(ToString(transform.MapPosition({600, 100})), "1000,0");
  // Outlines are scaled with the origin left in: 100 * 2 = 200 and 600 * 2 = 1200.
  EXPECT_EQ(ToString(GetPreDefShapeCommands(*As<CT::Line>(group.Children()[0]), {}, &transform)),
            "m 200,100 l 1200,100");
}

}  // namespace
}  // namespace flx::OOXML
