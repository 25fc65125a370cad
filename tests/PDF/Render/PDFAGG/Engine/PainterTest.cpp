/*
 * Paints shapes through a Painter onto a surface of 4 by 2 pixels and reads the bytes back. Clip,
 * anti-aliasing, strips and the cancel flag are set first, then Fill combines them with the shape.
 * The fixture gives each test its own surface, clip and painter.
 */
#include "PDF/Render/PDFAGG/Engine/Painter.h"

#include <gtest/gtest.h>

#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"

namespace flx::PDF {
namespace {

class PainterTest : public testing::Test {
protected:
  PainterTest() { pixels.State().surface = surface.View(); }

  // Every call refills the same shape, so a returned reference shows only the latest columns. A
  // clip made from it must keep its own covers.
  Rasterizer& Columns(double x1, double x2) {
    shape.Reset({-10, -10, 10, 10});
    shape.AddPolygon(std::vector<Common::Point>{{x1, -5}, {x2, -5}, {x2, 5}, {x1, 5}});
    return shape;
  }
  // The second channel starts at 0 and is 255 in black, so it shows how much was painted.
  std::vector<int> Row(int y, int channel = 1) {
    return {surface.At(0, y)[channel], surface.At(1, y)[channel], surface.At(2, y)[channel],
            surface.At(3, y)[channel]};
  }

  TestSurface surface{4, 2, {0, 0}};
  PixFmt pixels;
  ClipStack clip{{-10, -10, 10, 10}};
  Painter painter{pixels, clip};
  Rasterizer shape;
  const SpanColor black{{0, 255}};
};

TEST_F(PainterTest, MultipliesShapeAndClip) {
  clip.IntersectClipPath(Columns(0.5, 2.5), {});
  painter.Fill(Columns(-8, 2.5), black);
  // In column 2 shape and clip both cover half, and half of 128 is 64.
  EXPECT_EQ(Row(1), (std::vector{128, 255, 64, 0}));
}

TEST_F(PainterTest, PaintsTouchedPixelsFullyWithoutAntiAliasing) {
  painter.SetAntiAliasing(false);
  painter.Fill(Columns(1.9, 2.1), black);
  EXPECT_EQ(Row(0), (std::vector{0, 255, 255, 0}));
}

TEST_F(PainterTest, KeepsToTheStrips) {
  // The first strip is column 0 in both rows, the second is columns 2 and 3 in row 1 only.
  painter.SetStrips({{0, 0, 1, 2}, {2, 1, 4, 2}});
  painter.Fill(Columns(0.5, 3.5), black);
  EXPECT_EQ(Row(0), (std::vector{128, 0, 0, 0}));
  EXPECT_EQ(Row(1), (std::vector{128, 0, 255, 128}));
}

TEST_F(PainterTest, PaintsNothingOnceCancelled) {
  const std::atomic<bool> cancel = true;
  painter.SetCancelFlag(&cancel);
  painter.Fill(Columns(0, 4), black);
  EXPECT_EQ(Row(0)[0], 0);
}

TEST_F(PainterTest, AsksTheSourceOnlyForVisiblePixels) {
  struct Ramp final : ISpanGenerator {
    void generate(std::uint8_t* out, int x, int y, int n) override {
      for (count += n; n > 0; --n) {
        *out++ = 100 * y + x++;
        *out++ = 255;
      }
    }
    int count = 0;
  } ramp;
  clip.IntersectClipBox({1, 0, 3, 9});
  BoxCoverage all({-100, -100, 100, 100});
  painter.Fill(all, ramp);
  EXPECT_EQ(Row(1, 0), (std::vector{0, 101, 102, 0}));
  // The clip leaves 2 columns in 2 rows, although the shape is far larger.
  EXPECT_EQ(ramp.count, 4);
}

}  // namespace
}  // namespace flx::PDF
