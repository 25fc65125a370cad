/*
 * Renders small pages written as content streams and compares their ink and single pixels with
 * values that can be worked out by hand. Each test builds a DrawnPage, adds the numbered objects
 * that its resources refer to, and then asks for ink or colours; errors are read last, after the
 * drawing has been asked for. The shared strings fix the object numbers, so a test that uses a
 * name from them has to add the object under that number. The page is 40 by 40, pixels are
 * addressed from the lower left, and a fully covered pixel counts as 1 of ink.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

const std::string s_page_form = "/Subtype /Form /BBox [0 0 40 40] ";
// The group dictionary is left open: users append further entries, if any, and then the closing
// brackets.
const std::string group = s_page_form + "/Group << /S /Transparency ";
// /Mask refers to object 9, so a test that sets it must add that object and the form it names.
const std::string s_states =
    "/ExtGState << /Half << /ca 0.5 /CA 0.5 >> /Multiply << /BM /Multiply >> /Mask << /SMask 9 0 R >> "
    "/NoMask << /SMask /None >> >> ";
const std::string s_resources = s_states + "/XObject << /A 5 0 R /B 6 0 R >> /Pattern << /P 7 0 R >>";
// Names no blend mode and no soft mask, so that a page can also be tested whose resources ask for
// nothing but opacity.
const std::string s_no_blending = "/ExtGState << /Half << /ca 0.5 >> >> /XObject << /A 5 0 R /B 6 0 R >>";

// The entries must supply the box and the steps. Paint type 2 makes a pattern without colours of
// its own, which takes the colour given with scn.
std::string Tiling(const std::string& entries, int paint_type = 1) {
  return "/PatternType 1 /TilingType 1 /PaintType " + std::to_string(paint_type) + " /Resources << >> " +
         entries;
}

// The two squares of 100 on either side of the unknown name must both appear, with a single error
// for the name.
TEST(RenderPage, ADamagedElementCostsOnlyItself) {
  DrawnPage page("0 0 10 10 re f /Missing Do 20 0 10 10 re f");
  EXPECT_EQ(page.GetInk(), 200);
  EXPECT_EQ(page.GetErrors().size(), 1u);
}

// Object 5 has a box of 10 by 10, so a form that paints far beyond it leaves 100. The unbalanced q
// and Q inside a form must not reach the page's own stack: three extra Q still leave the page's
// clip of 5 by 5, which gives 25. In the last case the projecting cap adds half the width of 20 to
// a line that ends at -5, so it covers 0 to 5 across and 10 to 30 upwards, which is 100.
TEST(RenderPage, Clips) {
  const struct {
    const char* name;
    const char *content, *form;
    double ink;
  } cases[] = {
      {"a form's box", "/A Do", "-9 -9 99 99 re f", 100},
      {"a turned form's box", "0.6 0.8 -0.8 0.6 20 5 cm /A Do", "-9 -9 99 99 re f", 100},
      {"a form leaves its clip open", "/A Do 0 0 40 20 re f", "q 0 0 1 1 re W n", 800},
      {"a form restores too often", "q 0 0 5 5 re W n /A Do 0 0 40 40 re f Q", "Q Q Q", 25},
      {"a clip off the page", "q 50 50 5 5 re W n q 0 0 9 9 re f Q 0 0 9 9 re f Q 0 0 2 2 re f", "", 4},
      {"a form draws itself", "/A Do", "0 0 2 2 re f 1 0 0 1 4 0 cm /A Do", 4},
      {"a cap reaches in from outside", "2 J 20 w -30 20 m -5 20 l S", "", 100},
  };
  for (const auto& c : cases) {
    DrawnPage page(c.content, s_resources);
    page.AddStream(5, "/Subtype /Form /BBox [0 0 10 10]", c.form);
    EXPECT_NEAR(page.GetInk(), c.ink, 1) << c.name;
  }
}

// A box without area has to clip everything away and must not be taken for a missing box.
TEST(RenderPage, AFormWithoutAreaShowsNothing) {
  DrawnPage page("/A Do", s_resources);
  page.AddStream(5, "/Subtype /Form /BBox [5 5 5 5]", "0 0 40 40 re f");
  EXPECT_EQ(page.GetInk(), 0);
}

// The layer is off, so its fill is not shown, but the clip and the colour set inside it stay in
// force. The later square starts at 5 and the clip ends at 10, which leaves 5 by 5 in red.
TEST(RenderPage, HiddenContentStillClips) {
  DrawnPage page("/OC /L BDC 0 0 10 10 re W f 1 0 0 rg EMC 5 5 30 30 re f", "/Properties << /L 5 0 R >>", "",
                 "/OCProperties << /OCGs [5 0 R] /D << /OFF [5 0 R] >> >>");
  page.Add(5, "<< /Type /OCG /Name (L) >>");
  EXPECT_EQ(page.GetInk(), 25);
  EXPECT_EQ(page.At(7, 7), red);
}

TEST(RenderPage, TextOutsideATextObjectIsReportedAndDrawn) {
  DrawnPage page("/F 30 Tf 5 5 Td (H) Tj", "/Font << /F << /Subtype /Type1 /BaseFont /Helvetica >> >>");
  EXPECT_GT(page.GetInk(), 50);
  EXPECT_THAT(page.GetErrors(), ElementsAre("Bad text block"));
}

// The page is yellow. Each group has a square at 0 to 20 and one at 10 to 30.
TEST(RenderGroup, Composites) {
  // The forms have no resources of their own, so /Half, /Multiply and /B are looked up in those of
  // the page.
  const char* const opaque = "1 0 0 rg 0 0 20 20 re f 0 0 1 rg 10 10 20 20 re f";
  const char* const translucent = "/Half gs 1 0 0 rg 0 0 20 20 re f 0 0 1 rg 10 10 20 20 re f";
  const char* const multiplied = "/Multiply gs 0.5 g 0 0 20 20 re f 10 10 20 20 re f";
  // With opacity 0.5, red on yellow gives 255, 127, 0, and blue on top of that gives 127, 64, 128.
  // In a knockout group the blue meets the yellow page instead and gives 127, 127, 128. The 0.5
  // gray multiplied with yellow gives 128, and 64 where it is applied twice; at half opacity these
  // are mixed with 255 to 191 and 159.
  const struct {
    const char *name, *before, *entries, *content;
    RGB first, overlap;
  } cases[] = {
      {"opacity is the group's", "/Half gs", "", opaque, {255, 127, 0}, {127, 127, 128}},
      {"so is the blend mode", "/Multiply gs", "", opaque, red, black},
      {"objects show through each other", "", "", translucent, {255, 127, 0}, {127, 64, 128}},
      {"unless they knock out", "", "/K true", translucent, {255, 127, 0}, {127, 127, 128}},
      {"also when isolated", "", "/K true /I true", translucent, {255, 127, 0}, {127, 127, 128}},
      {"objects blend with the page", "/Half gs", "", multiplied, {191, 191, 0}, {159, 159, 0}},
      {"unless isolated", "", "/I true", multiplied, {128, 128, 128}, {64, 64, 64}},
      {"knocked out, with the page alone", "", "/K true", multiplied, {128, 128, 0}, {128, 128, 0}},
      {"in a group in a group", "/Half gs", "", "/B Do", {191, 191, 0}, {159, 159, 0}},
      {"in another colour space",
       "/Half gs",
       "/I true /CS /DeviceCMYK",
       "0 0 0 0 k 0 0 20 20 re f",
       {255, 255, 128},
       {255, 255, 128}},
  };
  for (const auto& c : cases) {
    DrawnPage page(std::string("1 1 0 rg 0 0 40 40 re f ") + c.before + " /A Do", s_resources);
    page.AddStream(5, group + c.entries + " >>", c.content).AddStream(6, group + ">>", multiplied);
    EXPECT_EQ(page.At(5, 5), c.first) << c.name;
    EXPECT_EQ(page.At(15, 15), c.overlap) << c.name;
    // This point lies outside both squares, so a group must leave the page as it was there.
    EXPECT_EQ(page.At(25, 5), (RGB{255, 255, 0})) << c.name;
  }
}

// On pages and in groups that blend in CMYK, next to something that does blend.
TEST(RenderGroup, ColorsThatNothingBlendsWithStayAsTheyAre) {
  // The black of a screen stays 0, 0, 0 while black ink shows as 35, 31, 32, so the two must be
  // told apart even though the page blends in CMYK. Multiplying with white ink changes nothing,
  // and multiplying 0, 255, 255 by a gray of 0.2 gives 0, 51, 51.
  const struct {
    const char *name, *content;
    RGB color;
  } cases[] = {
      {"dark blue", "0 0.2 0.4 rg 0 0 20 20 re f", {0, 51, 102}},
      {"the blue of a screen", "0 0 1 rg 0 0 20 20 re f", {0, 0, 255}},
      {"gray", "0 g 0 0 20 20 re f", black},
      {"an image", "20 0 0 20 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /RGB /F /AHx ID 3366FF> EI", {51, 102, 255}},
      {"a gray image", "20 0 0 20 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 33> EI", {51, 51, 51}},
      {"a spot colour", "/S cs 1 sc 0 0 20 20 re f", {0, 255, 0}},
      {"black ink", "0 0 0 1 k 0 0 20 20 re f", {35, 31, 32}},
      {"cyan ink", "1 0 0 0 k 0 0 20 20 re f", {0, 173, 239}},
      {"white multiplied with it",
       "0 0 1 rg 0 0 20 20 re f /Multiply gs 0 0 0 0 k 0 0 20 20 re f",
       {0, 0, 255}},
      {"gray multiplied with it", "0 1 1 rg 0 0 20 20 re f /Multiply gs 0.2 g 0 0 20 20 re f", {0, 51, 51}},
  };
  // The tint function runs from white at 0 to green at 1, so the full tint used above must come
  // out as pure green.
  const std::string resources =
      s_resources +
      "/ColorSpace << /S [/Separation /Spot /DeviceRGB << /FunctionType 2 /Domain [0 1] /N 1 "
      "/C0 [1 1 1] /C1 [0 1 0] >>] >>";
  for (const auto& c : cases) {
    // Forces real blending in CMYK on the same page without touching the point that is tested.
    const std::string blending = " q /Multiply gs 0 0 0.5 0 k 30 30 9 9 re f Q";
    DrawnPage page(c.content + blending, resources, "/Group << /S /Transparency /CS /DeviceCMYK >>");
    EXPECT_EQ(page.At(5, 5), c.color) << c.name;
    // The same content again inside an isolated CMYK group, on a page that has no group itself.
    // The form carries its own resources because /S is not among those of this page.
    DrawnPage outer("/A Do", s_resources);
    outer.AddStream(5, group + "/I true /CS /DeviceCMYK >> /Resources << " + resources + " >>",
                    c.content + blending);
    EXPECT_EQ(outer.At(5, 5), c.color) << c.name << " in a group";
  }
}

// The gray of a screen meets that of black ink where both blend as inks.
TEST(RenderGroup, BlacksOfDifferentKindsBlendAsOne) {
  // Black can be held as black ink alone or as a mix of the other inks. Lighten keeps the lesser
  // amount of each ink, so blending one kind with the other would leave no ink at all and come out
  // white. The limits are loose because black ink is not shown as 0 in any channel.
  const struct {
    const char *name, *mode, *below, *above;
    int darkest, lightest;
  } cases[] = {
      {"black on black ink", "Screen", "0 0 0 1 k", "0 g", 0, 40},
      {"black ink on black", "Lighten", "0 0 0 rg", "0 0 0 1 k", 0, 40},
      {"gray on gray ink", "Lighten", "0 0 0 0.5 k", "0.5 g", 120, 155},
      {"gray ink on gray", "Darken", "0.5 g", "0 0 0 0.5 k", 120, 155},
      {"gray ink on white", "Darken", "1 g", "0 0 0 0.5 k", 120, 155},
  };
  for (const auto& c : cases) {
    DrawnPage page(std::string(c.below) + " 0 0 20 20 re f /B gs " + c.above + " 0 0 20 20 re f",
                   "/ExtGState << /B << /BM /" + std::string(c.mode) + " >> >>",
                   "/Group << /S /Transparency /CS /DeviceCMYK >>");
    const RGB color = page.At(5, 5);
    for (const int channel : {color.red, color.green, color.blue}) {
      EXPECT_GE(channel, c.darkest) << c.name;
      EXPECT_LE(channel, c.lightest) << c.name;
    }
  }
}

TEST(RenderGroup, AnEarlierGroupLeavesNothingInTheBuffers) {
  // Runs with and without blend modes in the resources, since both kinds of page must start each
  // group with empty buffers.
  for (const std::string& names : {s_resources, s_no_blending}) {
    DrawnPage page("/Half gs /A Do /B Do", names);
    page.AddStream(5, group + ">>", "1 g 0 0 40 40 re f");
    // The squares cover 16 + 4 + 4 = 24 pixels, and half opacity makes that 12. The white group
    // before them adds no ink of its own.
    page.AddStream(6, group + ">>", "18 18 4 4 re f 0 0 2 2 re f 38 38 2 2 re f");
    EXPECT_NEAR(page.GetInk(), 12, 0.1);
  }
}

// The page is filled with black through the mask, whose form spans 0 to 20 and paints 0 to 10.
TEST(RenderSoftMask, Masks) {
  const char* const invert = "/TR << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1] /C1 [0] >>";
  // The expected values are the green left by black seen through the mask, 255 * (1 - mask). Red
  // has a luminosity of 0.3, which leaves 178; a green backdrop has 0.59, which leaves 105 both in
  // the unpainted part and outside the form. Without /BC the backdrop is black, so white
  // multiplied with it stays black and hides everything, unless the group is isolated. The
  // inverting function turns the empty part from 0 into 1, even outside the form's box.
  const struct {
    const char *name, *space, *paint;
    std::string entries;
    int painted, unpainted, outside;
  } cases[] = {
      {"luminosity", "/DeviceRGB", "1 0 0 rg", "/S /Luminosity", 178, 255, 255},
      {"of gray", "/DeviceGray", "0.5 0 0 rg", "/S /Luminosity", 217, 255, 255},
      {"of inks", "/DeviceCMYK", "0 0 0 0.5 k", "/S /Luminosity", 128, 255, 255},
      {"backdrop", "/DeviceRGB", "0 g", "/S /Luminosity /BC [0 1 0]", 255, 105, 105},
      {"blending over the backdrop", "/DeviceRGB", "/Multiply gs 1 g", "/S /Luminosity", 255, 255, 255},
      {"blending in an isolated group", "/DeviceRGB /I true", "/Multiply gs 1 g", "/S /Luminosity", 0, 255,
       255},
      {"which has a backdrop", "/DeviceRGB /I true", "/Multiply gs 0 g", "/S /Luminosity /BC [0 1 0]", 255,
       105, 105},
      {"alpha", "/DeviceRGB", "/Half gs", "/S /Alpha /BC [1 1 1]", 128, 255, 255},
      {"transfer function", "/DeviceRGB", "1 g", std::string("/S /Luminosity ") + invert, 255, 0, 0},
  };
  for (const auto& c : cases) {
    DrawnPage page("/Mask gs 0 0 40 40 re f", s_resources);
    page.Add(9, "<< /G 8 0 R " + c.entries + " >>");
    page.AddStream(
        8, std::string("/Subtype /Form /BBox [0 0 20 20] /Group << /S /Transparency /CS ") + c.space + " >>",
        std::string(c.paint) + " 0 0 10 10 re f");
    // The three points lie in the painted part of the mask's form, in its unpainted part and
    // outside its box.
    EXPECT_NEAR(page.At(5, 5).green, c.painted, 2) << c.name;
    EXPECT_NEAR(page.At(15, 15).green, c.unpainted, 2) << c.name;
    EXPECT_NEAR(page.At(30, 30).green, c.outside, 2) << c.name;
  }
}

// The mask is placed with the matrix in force when it is set, so its strip covers 10 to 20 across
// although the matrix is moved back before anything is painted.
TEST(RenderSoftMask, StaysWhereItWasSetAndServesManyElements) {
  DrawnPage page(
      "1 0 0 1 10 0 cm /Mask gs 1 0 0 1 -10 0 cm q 0 0 40 3 re W n 0 0 12 1 re f 0 1 40 1 re f Q 0 5 40 5 re "
      "f "
      "/NoMask gs 0 30 40 1 re f",
      s_resources);
  page.Add(9, "<< /S /Alpha /G 8 0 R >>").AddStream(8, group + ">>", "0 0 10 40 re f");
  // The square from 0 to 12 shows 2 pixels, the row below the clip's edge 10 and the block of five
  // rows 50. The last row is painted after the mask has been removed and keeps all 40.
  EXPECT_EQ(page.GetInk(), 2 + 10 + 50 + 40);
  EXPECT_EQ(page.At(15, 7), black);
}

TEST(RenderPattern, Tiles) {
  // Sixteen cells of 10 by 10 fit on the page, so a square of 5 by 5 in each gives 400. In the
  // overlapping case the paint at 12 to 14 lands in the next cell, so cells that start outside the
  // page must be drawn too. The tiny triangle covers 0.04 of a cell of 0.16, a quarter of the
  // page. The large cell shows a piece of 10 by 10 at heights 0 and 20, together 200.
  const struct {
    const char *name, *entries, *cell;
    double ink;
  } cases[] = {
      {"whole pixels", "/BBox [0 0 10 10] /XStep 10 /YStep -10", "0 0 5 5 re f", 400},
      {"a box far from the origin", "/BBox [-100 -100 -90 -90] /XStep 10 /YStep 10", "-100 -100 5 5 re f",
       400},
      {"the box clips", "/BBox [0 0 2 2] /XStep 10 /YStep 10", "0 0 9 9 re f", 64},
      {"cells overlap", "/BBox [0 0 15 15] /XStep 10 /YStep 10", "12 12 2 2 re f", 64},
      {"a cell below a pixel", "/BBox [0 0 0.4 0.4] /XStep 0.4 /YStep 0.4", "0 0 m 0.4 0 l 0 0.2 l f", 400},
      {"turned", "/BBox [0 0 4 4] /XStep 4 /YStep 4 /Matrix [0.6 0.8 -0.8 0.6 0 0]", "0 0 2 4 re f", 800},
      {"larger than the page", "/BBox [0 0 50 10] /XStep 50 /YStep 20", "30 0 20 10 re f", 200},
      {"no step", "/BBox [0 0 10 10] /XStep 0 /YStep 10", "0 0 5 5 re f", 0},
  };
  for (const auto& c : cases) {
    DrawnPage page("/Pattern cs /P scn 0 0 40 40 re f", s_resources);
    page.AddStream(7, Tiling(c.entries), c.cell);
    // The tolerance is 2 percent of the ink, so the pattern without a step must leave exactly
    // nothing.
    EXPECT_NEAR(page.GetInk(), c.ink, c.ink / 50) << c.name;
  }
}

// Ten cells span eleven pixels, so cells drawn one by one on whole pixels would show as bands. The
// rows at the page's edges are left out.
TEST(RenderPattern, TooFineToShowIsEven) {
  DrawnPage page("/Pattern cs /P scn 0 0 40 40 re f", s_resources);
  page.AddStream(7, Tiling("/BBox [0 0 1.1 1.1] /XStep 1.1 /YStep 1.1"), "0 0 1.1 0.55 re f");
  for (int y = 1; y < 39; ++y) EXPECT_NEAR(page.At(20, y).green, 127, 20) << y;
}

// Both fills use the same pattern object. A cell kept from the first fill must not be reused for
// the second without regard to the colour, or the right half would be red too.
TEST(RenderPattern, AnUncolouredOneTakesEachColour) {
  DrawnPage page("/C cs 1 0 0 /P scn 0 0 20 40 re f 0 0 1 /P scn 20 0 20 40 re f",
                 s_resources + "/ColorSpace << /C [/Pattern /DeviceRGB] >>");
  page.AddStream(7, Tiling("/BBox [0 0 10 10] /XStep 10 /YStep 10", 2), "0 0 5 5 re f");
  EXPECT_EQ(page.At(12, 2), red);
  EXPECT_EQ(page.At(22, 2), blue);
  EXPECT_EQ(page.At(27, 2), white);
}

// The pattern starts where the form /A starts, at 2, 3 after the shifts of page and mask, and
// ignores the scaling inside the form. So one pixel is painted, at half opacity, for an ink of
// 0.5; with the scaling it would be four. The quarter turn takes x, y to y, 40 - x, which moves
// that pixel to 3, 37.
TEST(RenderPattern, LiesInTheSpaceOfItsFormInAGroupInAMaskOnATurnedPage) {
  DrawnPage page("1 0 0 1 2 0 cm /Mask gs 0 0 38 40 re f", s_resources, "/Rotate 90");
  page.Add(9, "<< /S /Alpha /G 8 0 R >>").AddStream(8, group + ">>", "/Half gs 1 0 0 1 0 3 cm /A Do");
  page.AddStream(5, group + ">>", "2 0 0 2 0 0 cm /Pattern cs /P scn 0 0 5 5 re f");
  page.AddStream(7, Tiling("/BBox [0 0 10 10] /XStep 10 /YStep 10"), "0 0 1 1 re f");
  EXPECT_NEAR(page.GetInk(), 0.5, 0.01);
  EXPECT_EQ(page.At(3, 37), (RGB{127, 127, 127}));
}

// With a box of 30000 and a step of 1, each point lies under 30000 * 30000 cells. The pattern is
// dropped as a whole with one error, and the black square after it is still painted.
TEST(RenderPageHostile, APatternOfEndlessCellsIsLeftOut) {
  DrawnPage page("/Pattern cs /P scn 0 0 40 40 re f 0 g 0 0 2 2 re f", s_resources);
  page.AddStream(7, Tiling("/BBox [0 0 30000 30000] /XStep 1 /YStep 1"), "0 0 1 1 re f");
  EXPECT_EQ(page.GetInk(), 4);
  EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr("too many cells in pattern")));
}

// Operators stuck to their numbers, an unknown colour space in a group and an inline image whose
// EI runs into Q must all leave the 2 by 2 square. The image itself is white and adds no ink.
TEST(RenderPage, ForgivesSlipsOfWriters) {
  for (const char* const content : {"0 0 2 2re f", "2 0 0 2 0 0cm 0 0 1 1 re f", "/A Do",
                                    "q BI /W 1 /H 1 /BPC 8 /CS /G ID \xFF EIQ 0 0 2 2 re f"}) {
    DrawnPage page(content, s_resources);
    page.AddStream(5, s_page_form + "/Group << /S /Transparency /I true /CS /Unknown >>", "0 0 2 2 re f");
    EXPECT_EQ(page.GetInk(), 4) << content;
  }
}

// The unreadable colour space must not disable the mask: black comes through the white 2 by 2
// square alone, not over the whole page.
TEST(RenderPage, AMaskWithADamagedColorSpaceStillMasks) {
  DrawnPage page("/M gs 0 0 40 40 re f", "/ExtGState << /M << /SMask << /S /Luminosity /G 5 0 R >> >> >>");
  page.AddStream(5, s_page_form + "/Group << /S /Transparency /CS /Unknown >>", "1 g 0 0 2 2 re f");
  EXPECT_EQ(page.GetInk(), 4);
}

TEST(RenderPageHostile, CellsThatLieOnEachOtherEnd) {
  // An image right on the page is still drawn.
  DrawnPage page(
      "/Pattern cs /P scn 0 0 40 40 re f q 40 0 0 40 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G ID \x01 EI Q",
      s_resources);
  // Some 250 * 250 cells overlap at each point, and each runs a hundred pairs of q and Q that
  // paint nothing. The limit therefore has to count the work done and not the paint.
  std::string busy_cell;
  for (int i = 0; i < 100; ++i) busy_cell += "q Q ";
  page.AddStream(7, Tiling("/BBox [0 0 250 250] /XStep 1 /YStep 1"), busy_cell);
  // The image has a gray of 1 out of 255, so a full page of it comes to about 1594 and not to
  // 1600.
  EXPECT_GT(page.GetInk(), 1590);
  EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr("takes too long")));
}

TEST(RenderPageHostile, FormsThatMultiplyEnd) {
  DrawnPage page("/A Do 0 0 2 2 re f", s_resources);
  // Each form draws the next one twice, so the 55 forms from 5 to 59 would draw the empty form 60
  // 2^55 times. No form draws itself, so a check for recursion alone would not stop this.
  for (int number = 5; number < 60; ++number)
    page.AddStream(number,
                   s_page_form + "/Resources << /XObject << /A " + std::to_string(number + 1) + " 0 R >> >>",
                   "/A Do /A Do");
  page.AddStream(60, s_page_form, "");
  EXPECT_EQ(page.GetInk(), 4);
  EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr("takes too long")));
}

// At 2600 DPI the page is about 1444 pixels wide, and each of the 200 fills blends all of them.
// The last fill is red, so a black pixel shows that drawing stopped before it.
TEST(RenderPageHostile, TooMuchRightOnThePageEnds) {
  std::string content = "0 0 40 40 re f /M gs ";
  for (int i = 0; i < 200; ++i) content += "0 0 40 40 re f ";
  DrawnPage page(content + "/N gs 1 0 0 rg 0 0 40 40 re f",
                 "/ExtGState << /M << /BM /Hue >> /N << /BM /Normal >> >>");
  page.draw.SetDPI(2600);
  EXPECT_EQ(page.At(9, 9), black);
  EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr("takes too long")));
}

}  // namespace
}  // namespace flx::PDF
