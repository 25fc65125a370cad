/*
 * Checks how much ink paths leave when filled, stroked and used as clips, and how borders and
 * fills are put on a surface directly. The first tests go through a DrawnPage and its content
 * stream. The fixture further down calls the RenderPage engine itself, with a request that ties it
 * to a small surface.
 */
#include <gtest/gtest.h>

#include "PDF/Render/DrawnPage.h"
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"

namespace flx::PDF {
namespace {

TEST(RenderPath, PutsInkOnThePage) {
  // An area thinner than a pixel is widened to one, so a rule without height gives 40 and two that
  // cross give 40 + 40 - 1 = 79. At a scale of 2 the dashes are 2 long with gaps of 8, four of
  // them on the line, for 8 in all. A stroke of 4 around a square of 20 covers 24 * 24 - 16 * 16 =
  // 320; clipped by its own path it would lose the outer half.
  const struct {
    const char *name, *content;
    double ink;
  } cases[] = {
      {"non-zero", "0 0 20 20 re 5 5 10 10 re f", 400},
      {"even-odd", "0 0 20 20 re 5 5 10 10 re f*", 300},
      {"a thin frame stays", "10 10 20 20 re 10.25 29.75 19.5 -19.5 re f", 400 - 19.5 * 19.5},
      {"a rule without height", "0 10.3 40 0 re f", 40},
      {"rules without area don't cancel where they cross", "0 10.3 40 0 re 10.3 0 0 40 re f", 79},
      {"hairline", "0 w 0 20.5 m 40 20.5 l S", 14},
      {"hairline, stretched", "100 0 0 1 0 0 cm 0 w 0 20.5 m 1 20.5 l S", 14},
      {"thin line", "0.5 w 0 20.3 m 40 20.3 l S", 40},
      {"a negative width is not widened", "-0.5 w 0 20.5 m 40 20.5 l S", 20},
      {"dashes scale", "2 0 0 2 0 0 cm 0.1 w [1 4] 0 d 0 10 m 20 10 l S", 8},
      {"no scale", "0 0 0 0 20 20 cm 1 J 0 0 m 9 9 l S", 0},
      {"even-odd clip", "0 0 20 20 re 5 5 10 10 re W* n 0 0 40 40 re f", 300},
      {"slanted clip", "0 0 m 20 0 l 0 20 l W n 0 0 40 40 re f", 200},
      {"a path is painted before it clips", "4 w 10 10 20 20 re W S", 320},
      {"an empty clip", "5 5 m W n 0 0 40 40 re f", 0},
  };
  for (const auto& c : cases) EXPECT_NEAR(DrawnPage(c.content).GetInk(), c.ink, 0.5) << c.name;
}

TEST(RenderPath, FollowsTheOptionsForThinLines) {
  // The dashes are 4 long on the page and five fit on the line, so 20 means that the width of 0.8
  // became one full row.
  DrawnPage fitted("2 0 0 2 0 0 cm 0.4 w [2] 0 d 0 10.1 m 20 10.1 l S");
  fitted.draw.GetRasterizer().SetThinLineRules(true, true);
  EXPECT_EQ(fitted.At(3, 20), black);
  EXPECT_EQ(fitted.GetInk(), 20);

  // Here the true width counts: 0.25 * 40 = 10.
  DrawnPage exact("0.25 w 0 20.5 m 40 20.5 l S");
  exact.draw.GetRasterizer().SetThinLineRules(false, false);
  EXPECT_NEAR(exact.GetInk(), 10, 0.2);

  // At 18 DPI the line is 10 pixels long and far thinner than one, yet it must keep half the ink
  // of a full row.
  DrawnPage small("0.1 w 0 22 m 40 22 l S");
  small.draw.SetDPI(18);
  EXPECT_NEAR(small.GetInk(), 5, 0.1);
}

// The stroke covers 6 to 14 and the fill starts at 10, so both lie under the second point. It must
// show blue on white; blue over the fill would give a green of 64.
TEST(RenderPath, AFillDoesNotShowThroughItsStroke) {
  DrawnPage page("/Half gs 1 0 0 rg 0 0 1 RG 8 w 10 10 20 20 re B",
                 "/ExtGState << /Half << /ca 0.5 /CA 0.5 >> >>");
  EXPECT_EQ(page.At(20, 20), (RGB{255, 128, 128}));
  EXPECT_EQ(page.At(12, 20), (RGB{128, 128, 255}));
}

class RectDecoration : public testing::Test {
protected:
  // Rows of the picture; '#' is black.
  std::string DrawBorder(const RectBorder& border) {
    // Rows without ink are dropped, so the picture shows the shape but not its height on the
    // surface. A '?' is a pixel that is partly covered.
    engine.DrawRectBorder({1.5, 1.5, 6.5, 3.5}, request, ColorPt(0, 0, 0, 1), border);
    std::string picture;
    for (int y = 0; y < 8; ++y) {
      std::string row;
      for (int x = 0; x < 8; ++x)
        row += surface.At(x, y)[0] == 0 ? '#' : surface.At(x, y)[0] == 200 ? '.' : '?';
      if (row != "........") picture += row + " ";
    }
    return picture;
  }

  TestSurface surface{8, 8, {200, 200, 200, 255}};
  RenderRequest request;
  RenderPage engine;

  // The matrix turns y around, because rows of the surface run downwards.
  RectDecoration() {
    request.output = surface.View();
    request.device_matrix = {1, 0, 0, -1, 0, 8};
    request.area = {0, 0, 8, 8};
  }
};

TEST_F(RectDecoration, Frame) {
  EXPECT_EQ(DrawBorder({.width = 0.5, .dashes = {}}), ".######. .#....#. .######. ");
}

// The turn swaps the axes, so the side from 1.5 to 3.5 now lies level and the line must run along
// it, over pixels 1 to 3.
TEST_F(RectDecoration, UnderlineOnATurnedPage) {
  request.device_matrix = {0, 1, 1, 0, 0, 0};
  EXPECT_EQ(DrawBorder({.is_underline = true, .dashes = {}}), ".###.... ");
}

// The dashes run from 1.5 to 3.5 and from 5.5 to 6.5, which leaves half pixels at their ends and
// pixel 4 empty. Longer caps would fill these.
TEST_F(RectDecoration, DashesHaveButtCaps) {
  const double dashes[] = {2};
  EXPECT_EQ(DrawBorder({.is_underline = true, .dashes = dashes}), ".?#?.??. ");
}

// Yellow times the gray of 200 clears the blue, which is the first byte, and keeps the rest. Pixel
// 4 lies just past the edge.
TEST_F(RectDecoration, FillMultiplies) {
  engine.FillRect({0, 0, 4, 8}, request, ColorPt(1, 1, 0, 1));
  EXPECT_EQ(surface.At(3), (TestSurface::Bytes{0, 200, 200, 255}));
  EXPECT_EQ(surface.At(4), (TestSurface::Bytes{200, 200, 200, 255}));
}

}  // namespace
}  // namespace flx::PDF
