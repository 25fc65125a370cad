/*
 * Paints one pixel with solid colours of several PDF colour spaces and compares the bytes that
 * come out. A pixel holds premultiplied colour bytes and then alpha: blue, green and red for a
 * screen, or inks stored as 255 minus their amount. A test calls Begin for a fresh surface and
 * state, then Paint, and reads either m_surface or Merged. With overprint simulated, spot inks
 * collect in planes beside the surface, so a spot shows only after the merge.
 */
#include <gmock/gmock.h>

#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using Bytes = TestSurface::Bytes;
using testing::ElementsAre;

const Bytes s_white = {255, 255, 255, 255}, s_paper = {255, 255, 255, 255, 255};
const ColorSpace& s_rgb = ColorSpace::CreateDeviceRGB();
const ColorSpace& s_cmyk = ColorSpace::CreateDeviceCMYK();

class DeviceColor : public testing::Test {
protected:
  DeviceColor() {
    // The function in object 5 gets Lemon and Cyan in that order and leaves cyan, 0, lemon, 0 on
    // the stack, so Lemon prints as yellow.
    m_doc
        .Add(2,
             "[/Separation /Red /DeviceRGB <</FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] /C1 [1 0 0]>>]")
        .Add(3, "[/Separation /None /DeviceGray <</FunctionType 2 /Domain [0 1] /N 1>>]")
        .Add(4, "[/DeviceN [/Lemon /Cyan] /DeviceCMYK 5 0 R]")
        .AddStream(5, "/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1 0 1]", "{exch 0 exch 0}")
        .Add(6, "[/Indexed /DeviceGray 3 <00102030>]");
  }
  ColorSpace Space(unsigned obj_num) { return ColorSpace(m_doc.GetObj(obj_num)); }
  void Begin(const Bytes& backdrop, bool simulate = true) {
    // The view points into the bytes of m_surface, so the surface has to be replaced before the
    // state takes its address.
    m_surface = TestSurface(1, 1, backdrop);
    m_planes.Clear();
    m_pixfmt.State() = {};
    m_pixfmt.State().surface = m_surface.View();
    m_pixfmt.State().overprint_sim = simulate;
    m_pixfmt.State().planes = &m_planes;
  }
  void Paint(const ColorSpace& space, const ColorPt& color, double alpha = 1, Overprint overprint = {}) {
    const SpanColor& device_color = m_pixfmt.PrepareSolidColor(space, color, alpha, &overprint);
    m_pixfmt.BeginPaint({0, 0, 1, 1});
    m_pixfmt.blend_hline(0, 0, 1, device_color, 255);
  }
  Bytes Merged() {
    // The planes are merged into a copy, so m_surface stays free of spots and a test can go on
    // painting.
    TestSurface merged = m_surface;
    m_planes.CompositeSpotPlanes(merged.View());
    return merged.bytes;
  }

  SmallDoc m_doc;
  TestSurface m_surface{0, 0, {}};
  SeparationPlanes m_planes;
  PixFmt m_pixfmt;
};

TEST_F(DeviceColor, ConvertsProcessColors) {
  // Values out of range are clamped: alpha 2 counts as 1 and the index 300 as 3, while 1.6 rounds
  // to 2 and finds 0x20.
  const struct {
    ColorSpace space;
    ColorPt color;
    double alpha;
    Bytes result;
  } cases[] = {
      {s_rgb, ColorPt(1, 0, 0.999), 1, {255, 0, 255, 255}},
      {s_rgb, ColorPt(1.2, -1, 0), 2, {0, 0, 255, 255}},
      {s_rgb, ColorPt(1.2, -1, 0), -1, {0, 0, 0, 0}},
      {s_cmyk, ColorPt(0, 0, 0, 1), 1, {255, 255, 255, 0, 255}},
      {s_cmyk, ColorPt(0, 0, 0, 1), 0.5, {128, 128, 128, 0, 128}},
      {Space(2), ColorPt(1), 1, {0, 0, 255, 255}},
      {Space(2), ColorPt(1), 1, {76, 255}},
      {Space(3), ColorPt(1), 1, {0, 0}},
      {Space(6), ColorPt(1.6), 1, {0x20, 255}},
      {Space(6), ColorPt(300), 1, {0x30, 255}},
  };
  for (const auto& c : cases) {
    // The length of the expected bytes picks the surface: red is 0, 0, 255 on four bytes, but the
    // gray 0.3 * 255 = 76 on two.
    Begin(Bytes(c.result.size()), false);
    Paint(c.space, c.color, c.alpha);
    EXPECT_EQ(m_surface.bytes, c.result);
    EXPECT_TRUE(m_planes.IsEmpty());
  }
  EXPECT_ANY_THROW(Paint(ColorSpace(), ColorPt()));
}

TEST_F(DeviceColor, KeepsSpotsInPlanes) {
  Begin(s_white);
  Paint(Space(2), ColorPt(1));
  Paint(Space(3), ColorPt(1));
  EXPECT_EQ(m_surface.bytes, s_white);
  EXPECT_THAT(Merged(), ElementsAre(0, 0, 255, 255));

  m_pixfmt.SetBlendMode(BlendCode::e_multiply);
  Paint(s_rgb, ColorPt(0.4, 0.4, 0.4));
  EXPECT_THAT(Merged(), ElementsAre(0, 0, 102, 255));
  m_pixfmt.SetBlendMode(BlendCode::e_normal);
  // Overprinted yellow leaves the red plane alone, so the merge gives red. The same yellow without
  // overprint clears the plane.
  Paint(s_rgb, ColorPt(1, 1, 0), 1, {.is_on = true});
  EXPECT_THAT(Merged(), ElementsAre(0, 0, 255, 255));
  Paint(s_rgb, ColorPt(1, 1, 0));
  EXPECT_THAT(Merged(), ElementsAre(0, 255, 255, 255));
  // Without overprint even a tint of 0 knocks out the yellow below.
  Paint(Space(2), ColorPt(0));
  EXPECT_EQ(Merged(), s_white);

  Begin({0, 0, 0, 0});
  Paint(Space(2), ColorPt(1), 0.5);
  EXPECT_THAT(Merged(), ElementsAre(0, 0, 128, 128));
}

TEST_F(DeviceColor, OverprintsInks) {
  // Black has a cyan of 0, which spares the cyan below only when overprint is on and its mode is
  // 1.
  const struct {
    Overprint overprint;
    int cyan;
  } cases[] = {{{true, 1}, 0}, {{true, 0}, 255}, {{false, 1}, 255}};
  for (const auto& c : cases) {
    Begin({0, 255, 255, 255, 255});
    Paint(s_cmyk, ColorPt(0, 0, 0, 1), 1, c.overprint);
    EXPECT_THAT(m_surface.bytes, ElementsAre(c.cyan, 255, 255, 0, 255));
  }
}

TEST_F(DeviceColor, OverprintsScreenColors) {
  // The backdrop is a screen gray of 51. A process ink laid over it moves the gray into the black
  // byte, so 0.4 of yellow gives 0.6 * 255 = 153 beside a black of 51.
  const struct {
    const char* name;
    ColorSpace space;
    ColorPt color;
    Bytes result;
  } cases[] = {
      {"no ink", s_cmyk, ColorPt(0, 0, 0, 0), {51, 51, 51, 255, 51, 255}},
      {"a spot ink alone", Space(2), ColorPt(1), {51, 51, 51, 255, 51, 255}},
      {"a process ink", s_cmyk, ColorPt(0, 0, 0.4, 0), {255, 255, 153, 51, 255, 255}},
      {"a process ink by name", Space(4), ColorPt(0, 0.4), {153, 255, 255, 51, 255, 255}},
      {"another colour of a screen", s_rgb, ColorPt(0.2, 0.4, 0.6), {51, 102, 153, 255, 102, 255}},
  };
  for (const auto& c : cases) {
    Begin({51, 51, 51, 255, 51, 255});
    Paint(c.space, c.color, 1, {true, 1});
    EXPECT_EQ(m_surface.bytes, c.result) << c.name;
  }
}

TEST_F(DeviceColor, SplitsProcessAndSpotColorants) {
  Begin({255, 0, 255, 255, 255});
  // Cyan goes to the surface as 153 and Lemon to a plane; the magenta below stays, as this space
  // does not name it.
  Paint(Space(4), ColorPt(1, 0.4), 1, {.is_on = true});
  EXPECT_THAT(m_surface.bytes, ElementsAre(153, 0, 255, 255, 255));
  EXPECT_THAT(Merged(), ElementsAre(153, 0, 0, 255, 255));
  Paint(Space(4), ColorPt(0, 0));
  EXPECT_EQ(Merged(), s_paper);

  Begin(s_white);
  EXPECT_EQ(m_pixfmt.GetSpotColorantCount(Space(4)), 0);
  EXPECT_EQ(m_pixfmt.GetSpotColorantCount(Space(2)), 1);
  // With 64 planes taken under other names, Red no longer counts as a spot.
  for (int i = 0; i < 64; ++i) m_planes.FindOrAddSpotPlane(std::to_string(i), Space(2), 0, m_surface.View());
  EXPECT_EQ(m_pixfmt.GetSpotColorantCount(Space(2)), 0);
}

}  // namespace
}  // namespace flx::PDF
