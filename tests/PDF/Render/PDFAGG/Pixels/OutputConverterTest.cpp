/*
 * Checks the last step of drawing, where a finished pixel buffer is turned into the layout of the
 * output. ConvertPixelBuffer merges the spot planes first, then composites or copies, and changes
 * between BGRA, gray and inks on the way. Convert runs it on a short row and checks the bounds as
 * well. The other tests cover filling behind a page, undoing premultiplication and the grid that
 * stands for transparency.
 */
#include "PDF/Render/PDFAGG/Pixels/OutputConverter.h"

#include <gmock/gmock.h>

#include "PDF/Render/PDFAGG/Pixels/CheckerboardPixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using Bytes = TestSurface::Bytes;
using testing::ElementsAre;

Bytes Convert(const Bytes& pixel, const Bytes& before, const OutputConversion& conversion) {
  TestSurface source(3, 1, pixel), output(3, 1, before);
  // The box spans two of three pixels and nine rows where there is one, so it must be cut to the
  // row and leave the third pixel as it was.
  EXPECT_TRUE(ConvertPixelBuffer(source.View(), output.View(), {0, 0, 2, 9}, conversion));
  EXPECT_EQ(output.At(0), output.At(1));
  EXPECT_EQ(output.At(2), before);
  return output.At(0);
}

TEST(OutputConverter, ConvertsBetweenLayouts) {
  const Bytes half_red = {0, 0, 128, 128}, white = {255, 255, 255, 255}, paper = {0, 0, 0, 0, 255};
  const OutputConversion plain, on_white = {.composite = true};
  // Half red on white keeps 255 * 127 / 255 = 127 of the white, which gives 127, 127, 255. On the
  // gray 204 of the grid it keeps 102. Ink output holds plain amounts, so red becomes 128 of
  // magenta and yellow, unless keep_complemented asks for the premultiplied form.
  const struct {
    const char* name;
    Bytes source, before;
    OutputConversion conversion;
    Bytes result;
  } cases[] = {
      {"copy", half_red, white, plain, half_red},
      {"empty, copied", {0, 0, 0, 0}, paper, plain, {0, 0, 0, 0, 0}},
      {"empty, composited", {0, 0, 0, 0}, {1, 2, 3, 4}, on_white, {1, 2, 3, 4}},
      {"on white", half_red, white, on_white, {127, 127, 255, 255}},
      {"on transparency", half_red, {0, 0, 0, 0}, on_white, half_red},
      {"on blue", half_red, white, {.composite = true, .background = {0, 0, 255, 255}}, {127, 0, 128, 255}},
      {"on the grid", half_red, white, {.composite = true, .transparency_grid = true}, {102, 102, 230, 255}},
      {"to gray", {0, 0, 255, 255}, {0, 0}, plain, {76, 255}},
      {"to inks", half_red, paper, on_white, {0, 128, 128, 0, 255}},
      {"to a CMYK group", half_red, paper, {.keep_complemented = true}, {128, 0, 0, 128, 128}},
      {"inks on paper", {128, 128, 128, 0, 128}, paper, on_white, {0, 0, 0, 128, 255}},
      {"paper to BGRA", {128, 128, 128, 128, 128}, white, plain, {128, 128, 128, 128}},
      {"paper to gray", {128, 128, 128, 128, 128}, {0, 255}, on_white, {255, 255}},
  };
  for (const auto& c : cases) EXPECT_EQ(Convert(c.source, c.before, c.conversion), c.result) << c.name;
}

TEST(OutputConverter, MergesPlanesBeforeTheBackground) {
  SmallDoc doc(
      "[/Separation /Red /DeviceRGB <</FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] /C1 [1 0 0]>>]");
  SeparationPlanes planes;
  planes.FindOrAddSpotPlane("Red", ColorSpace(doc.GetObj()), 0, {nullptr, 0, 3, 1, 4});
  // Both pixels that Convert compares need the tint. Merged after the white background, the red
  // would take blue and green down to 0 instead of 127.
  planes[0].At(0, 0) = planes[0].At(1, 0) = 255;
  for (const Bytes& half_paper : {Bytes(4, 128), Bytes(5, 128)}) {
    EXPECT_THAT(Convert(half_paper, Bytes(4, 255), {.composite = true, .planes = &planes}),
                ElementsAre(127, 127, 255, 255));
  }
}

TEST(OutputConverter, LeavesTheOutputWhenStoppedOrOfAnotherSize) {
  TestSurface source(2, 1, {9, 9, 9, 9}), output(2, 1, {0, 0, 0, 0}), wider(3, 1, {0, 0, 0, 0});
  // A null entry among the stop flags is passed over, and the set one beside it still stops the
  // conversion.
  const std::atomic<bool> stop = true;
  EXPECT_FALSE(
      ConvertPixelBuffer(source.View(), output.View(), {0, 0, 2, 1}, {.stop_flags = {nullptr, &stop}}));
  EXPECT_FALSE(ConvertPixelBuffer(source.View(), wider.View(), {0, 0, 2, 1}, {}));
  EXPECT_THAT(output.bytes, testing::Each(0));
}

TEST(OutputConverter, FillsBehindAndUnpremultiplies) {
  TestSurface page(9, 1, {0, 0, 0, 0});
  // Nine pixels leave one over after groups of two, four or eight, and pixel 8 must come out like
  // pixel 5.
  page.bytes[4 * 5 + 3] = page.bytes[4 * 8 + 3] = 128;
  FillBehind(page.View(), {0, 0, 9, 1}, {255, 0, 0, 255});
  EXPECT_THAT(page.At(0), ElementsAre(0, 0, 255, 255));
  EXPECT_THAT(page.At(5), ElementsAre(0, 0, 127, 255));
  EXPECT_EQ(page.At(8), page.At(5));

  // Light is scaled up from 0 and clamped: 200 * 255 / 128 ends at 255. Ink is scaled down from
  // 255: 191 lies 64 below, which grows to 127 and gives 128.
  TestSurface light(1, 1, {64, 0, 200, 128}), ink(1, 1, {127, 255, 191, 127, 128});
  Unpremultiply(light.View());
  Unpremultiply(ink.View());
  EXPECT_THAT(light.bytes, ElementsAre(127, 0, 255, 128));
  EXPECT_THAT(ink.bytes, ElementsAre(0, 255, 128, 0, 128));
}

TEST(CheckerboardPixFmt, FillsWithSquaresOrColor) {
  TestSurface surface(16, 8, {0, 0, 0, 0});
  for (const int y : {0, 7}) CheckerboardPixFmt(surface.View(), true, 1, 0).copy_hline(0, y, 16, {});
  // Shifted by 1, the columns change at x = 1, 8 and 15, as squares seven wide do, and row 7 turns
  // 253 into 204. Only rows 0 and 7 are filled.
  const struct {
    int x, y, gray;
  } cases[] = {{0, 0, 253}, {1, 0, 204}, {8, 0, 253}, {8, 7, 204}, {15, 0, 204}};
  for (const auto& c : cases) EXPECT_THAT(surface.At(c.x, c.y), ElementsAre(c.gray, c.gray, c.gray, 255));
  CheckerboardPixFmt(surface.View(), false, 0, 0).copy_hline(2, 1, 1, {10, 20, 30, 255});
  EXPECT_THAT(surface.At(2, 1), ElementsAre(30, 20, 10, 255));
}

}  // namespace
}  // namespace flx::PDF
