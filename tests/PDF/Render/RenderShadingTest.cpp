/*
 * Draws pages that paint one shading and compares single pixels with the expected colours. The
 * content and resources refer to the shading as object 5 and to a calculator function as object 6,
 * and both are added after the page is made but before its first pixel is read. Most tests go
 * through ExpectPixels, which also demands that drawing logs no error. The hostile cases at the
 * end use slow, piled up or broken data.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Render/DrawnPage.h"
#include "PDF/Shading/MeshData.h"

namespace flx::PDF {
namespace {

constexpr RGB Gray(int value) { return {value, value, value}; }

// Without C0 and C1 the function runs from 0 to 1, so the gray equals the parameter: halfway is
// 128.
const std::string s_ramp = " /ColorSpace /DeviceGray /Function << /FunctionType 2 /Domain [0 1] /N 1 >> ";
const std::string s_resources =
    "/Shading << /S 5 0 R >> /Pattern << /P << /PatternType 2 /Shading 5 0 R >> >> /ExtGState << /Half << "
    "/ca 0.5 >> >>";
// On green, so that white isn't nothing.
const std::string sh = "0 1 0 rg 0 0 40 40 re f /S sh";
// The pattern covers only 38 of the 40 units, so pixels at 39 show whether painting stays within
// the filled path.
const std::string s_pattern_fill = "0 1 0 rg 0 0 40 40 re f /Pattern cs /P scn 0 0 38 38 re f";

struct Pixel {
  int x, y;
  RGB color;
};

struct ShadingCase {
  const char* name;
  std::string content, entries, data;
  std::vector<Pixel> pixels;
};

void ExpectPixels(std::initializer_list<ShadingCase> cases) {
  for (const ShadingCase& c : cases) {
    DrawnPage page(c.content, s_resources);
    page.AddStream(5, c.entries, c.data);
    // Takes x and y. Up to y = 0.50925 the result is x, and above that x is replaced by 1, which
    // makes a sharp edge to white. Cases that don't refer to object 6 are not affected by it.
    page.AddStream(6, "/FunctionType 4 /Domain [0 1 0 1] /Range [0 1]", "{ 0.50925 gt { pop 1 } if }");
    for (const auto& [x, y, color] : c.pixels)
      EXPECT_EQ(page.At(x, y), color) << c.name << ": " << x << " " << y;
    EXPECT_THAT(page.GetErrors(), testing::IsEmpty()) << c.name;
  }
}

TEST(RenderShading, Axial) {
  const std::string axial = "/ShadingType 2" + s_ramp;
  // A background is painted only when the shading is used as a pattern, not by sh, and only inside
  // the BBox: 0.2 gives gray 51 at (5, 5), while (5, 10) lies above the box and stays green. With
  // equal end points there is no gradient to extend, so the background alone shows.
  ExpectPixels({
      {"along x",
       sh,
       axial + "/Coords [10.4 0 30.4 0]",
       "",
       {{5, 5, green}, {20, 5, Gray(128)}, {20, 35, Gray(128)}, {35, 5, green}}},
      {"along y, extended",
       sh,
       axial + "/Coords [0 10.4 0 30.4] /Extend [true true]",
       "",
       {{5, 5, black}, {5, 20, Gray(128)}, {5, 35, white}}},
      {"slanted", sh, axial + "/Coords [0 0 20.4 20.4]", "", {{0, 20, Gray(128)}, {20, 0, Gray(128)}}},
      {"hard stop",
       sh,
       axial + "/Coords [20 0 20.001 0] /Extend [true true]",
       "",
       {{19, 5, black}, {20, 5, white}}},
      {"no background for sh", sh, axial + "/Coords [10 0 30 0] /Background [0.2]", "", {{5, 5, green}}},
      {"background in the box",
       s_pattern_fill,
       axial + "/Coords [10 0 30 0] /Background [0.2] /BBox [0 0 99 9]",
       "",
       {{5, 5, Gray(51)}, {5, 10, green}, {39, 5, green}}},
      {"no axis",
       s_pattern_fill,
       axial + "/Coords [9 9 9 9] /Background [0.2] /Extend [true true]",
       "",
       {{20, 20, Gray(51)}}},
  });
}

TEST(RenderShading, Radial) {
  const std::string radial = "/ShadingType 3" + s_ramp;
  // Where two circles pass through a point, the one with the larger parameter wins: at x = 15 both
  // the start circle around 10 and the middle one around 20 do, and the gray is that of the
  // middle. The circles that touch share their leftmost point at x = 10, so even the extension
  // never gets to x = 5. With both radii 0 not even the background is painted, unlike for an axial
  // shading without an axis.
  ExpectPixels({
      {"ring",
       sh,
       radial + "/Coords [20 20 5 20 20 15]",
       "",
       {{20, 19, green}, {30, 19, Gray(128)}, {38, 19, green}}},
      {"extended",
       sh,
       radial + "/Coords [20 20 5 20 20 15] /Extend [true true]",
       "",
       {{20, 19, black}, {38, 19, white}}},
      {"tiny units",
       "10000 0 0 10000 0 0 cm /S sh",
       radial + "/Coords [.002 .002 0 .002 .002 .001]",
       "",
       {{25, 19, Gray(128)}}},
      {"the later circle is on top",
       sh,
       radial + "/Coords [10 20 5 30 20 5]",
       "",
       {{15, 19, Gray(128)}, {15, 30, green}}},
      {"circles that touch",
       sh,
       radial + "/Coords [10.1 20 0.1 20.3 20 10.3] /Extend [false true]",
       "",
       {{20, 19, Gray(123)}, {5, 19, green}}},
      {"no radius", s_pattern_fill, radial + "/Coords [0 0 0 9 9 0] /Background [0]", "", {{20, 20, green}}},
  });
}

TEST(RenderShading, FunctionBased) {
  const std::string function = "/ShadingType 1 /ColorSpace /DeviceGray /Function 6 0 R ";
  // Pixels are taken at their centres. In the small case 5.5 / 20 = 0.275 gives gray 70. In the
  // large one the edge lies at 0.50925 * 2000 - 1000 = 18.5, so row 17 is still gray and row 19 is
  // white.
  ExpectPixels({
      {"small",
       sh,
       function + "/Matrix [20 0 0 20 0 0]",
       "",
       {{5, 5, Gray(70)}, {5, 15, white}, {25, 5, green}}},
      {"large, with a sharp edge",
       sh,
       function + "/Matrix [2000 0 0 2000 -990 -1000]",
       "",
       {{10, 17, Gray(128)}, {10, 19, white}, {37, 3, Gray(131)}}},
  });
}

TEST(RenderShading, Meshes) {
  // Each vertex is a flag, x, y and gray. The gray grows as x / 41, so the centre of pixel 20 gets
  // 20.5 / 41 = 0.5.
  const std::string triangle = MeshBytes({0, 0, 0, 0, 0, 41, 0, 255, 0, 0, 30, 0});
  // Rises to 1 at 0.5 and falls back to 0. Both ends give 0, so applying it to the vertices before
  // interpolation would make the whole triangle black. At pixel 10 the parameter is 10.5 / 41 =
  // 0.256, which gives 0.512 or gray 131.
  const std::string peak =
      "/Function << /FunctionType 3 /Domain [0 1] /Bounds [0.5] /Encode [0 1 1 0] /Functions [<< "
      "/FunctionType 2 "
      "/Domain [0 1] /N 1 >> << /FunctionType 2 /Domain [0 1] /N 1 >>] >>";
  ExpectPixels({
      {"triangle", sh, MeshDict(4), triangle, {{20, 5, Gray(128)}, {20, 25, green}}},
      {"function after interpolation", sh, MeshDict(4, peak), triangle, {{20, 5, white}, {10, 5, Gray(131)}}},
      {"later on top",
       sh,
       MeshDict(4),
       triangle + MeshBytes({0, 0, 0, 51, 0, 20, 0, 51, 0, 0, 20, 51}),
       {{5, 5, Gray(51)}}},
      {"background",
       s_pattern_fill,
       MeshDict(4, "/Background [0.2]"),
       triangle,
       {{20, 25, Gray(51)}, {39, 0, green}}},
      {"lattice",
       sh,
       MeshDict(5, "/VerticesPerRow 2"),
       MeshBytes({0, 0, 0, 41, 0, 255, 0, 30, 0, 41, 30, 255}),
       {{20, 25, Gray(128)}, {20, 35, green}}},
      {"patch",
       sh,
       MeshDict(6),
       square_patch + MeshBytes({0, 0, 255, 0}),
       {{15, 14, Gray(64)}, {32, 5, green}}},
  });
}

TEST(RenderShading, TranslucentMeshesShowNoEdges) {
  DrawnPage page("0 0 25 25 re W n /Half gs /S sh", s_resources);
  page.AddStream(5, MeshDict(7), square_patch + MeshBytes({18, 10, 18, 20, 28, 20, 28, 10, 0, 0, 0, 0}));
  // The clip lies within the patch, so each pixel should be half black. Where neighbouring
  // triangles both painted a pixel it would be 0.75 black, and a gap would leave it white.
  EXPECT_NEAR(page.GetInk(), 25 * 25 * 0.5, 1.5);
}

// A gradient by a program that takes milliseconds for each pixel.
TEST(RenderShadingHostile, ASlowFunctionIsEvaluatedForAFewPixels) {
  std::string program = "{ pop";
  // Each round leaves the stack as it was. With y popped at the start, the result is just x, only
  // slowly.
  for (int i = 0; i < 100'000; ++i) program += " dup sin pop";
  DrawnPage page(sh, s_resources);
  page.AddStream(5, "/ShadingType 1 /ColorSpace /DeviceGray /Function 6 0 R /Matrix [30 0 0 40 0 0]", "");
  page.AddStream(6, "/FunctionType 4 /Domain [0 1 0 1] /Range [0 1]", program + " }");
  EXPECT_LT(page.At(1, 20).red, page.At(28, 20).red);
  EXPECT_EQ(page.At(35, 20), green);
}

TEST(RenderShadingHostile, OfAPileOfTrianglesOnlyTheTopIsDrawn) {
  // This black triangle lies under the pile and would cover (35, 35). The green expected there
  // shows that it is left out, while the last triangles are drawn.
  std::string data = MeshBytes({0, 0, 0, 0, 0, 99, 0, 0, 0, 0, 99, 0});
  for (int i = 0; i < 10'000; ++i) data += MeshBytes({0, 0, 0, 51, 0, 40, 0, 51, 0, 0, 40, 51});
  ExpectPixels({{"pile", sh, MeshDict(4), data, {{5, 5, Gray(51)}, {35, 35, green}}}});
}

TEST(RenderShadingHostile, ABadMeshCostsOnlyItself) {
  // The fill after sh must still be painted, which shows that a failed shading doesn't end the
  // content.
  DrawnPage page("/S sh 0 0 40 40 re f", s_resources);
  page.AddStream(5, MeshDict(4, "/BBox [0 0 9 9]"), "x");
  EXPECT_EQ(page.At(30, 30), black);
  EXPECT_THAT(page.GetErrors(), testing::ElementsAre("Error: Rendering Gouraud Shading"));
}

}  // namespace
}  // namespace flx::PDF
