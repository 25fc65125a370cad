/*
 * Tests how pixels are blended onto a surface, from the plain blend routines up to soft masks,
 * knockout groups and the tracking of overlaps for flattening. A test points the state of a PixFmt
 * at buffers it owns and then paints through Paint, which announces the box with BeginPaint before
 * it blends. Expected values are written out where the PDF formulas give them. Elsewhere a fast
 * way over a whole span must equal the slow way pixel by pixel.
 */
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"

#include <gmock/gmock.h>

#include <random>

#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"

namespace flx::PDF {
namespace {

using Bytes = TestSurface::Bytes;
using enum BlendCode;
using testing::ElementsAre;

// The source bytes are a premultiplied pixel in the layout of the surface, alpha last, and are
// copied as they stand.
void Paint(PixFmt& pixfmt, int x, int n, const Bytes& source, std::uint8_t cover = 255) {
  SpanColor color;
  std::copy(source.begin(), source.end(), color.bytes);
  pixfmt.BeginPaint({x, 0, x + n, 1});
  pixfmt.blend_hline(x, 0, n, color, cover);
}

// Rows pass over what repeats, which must not show.
TEST(PixFmt, BlendsRowsAsSinglePixels) {
  std::mt19937 random(1);
  for (const int colors : {1, 3, 4, 5}) {
    for (const BlendCode mode : {e_multiply, e_soft_light, e_hue, e_luminosity}) {
      SCOPED_TRACE(colors * 100 + static_cast<int>(mode));
      const std::size_t size = colors + 1, count = 500;
      const auto make_row = [&] {
        Bytes row;
        for (std::size_t i = 0; i < count; ++i) {
          // Alpha is 0, 127 or 254 and a colour is either alpha or half of it. With so few values
          // neighbours often repeat, and no colour exceeds its alpha.
          const auto alpha = static_cast<std::uint8_t>(random() % 3 * 127);
          for (int c = 0; c < colors; ++c) row.push_back(random() % 2 ? alpha : alpha / 2);
          row.push_back(alpha);
        }
        return row;
      };
      // Both copies start from the same backdrop, since blending overwrites it.
      Bytes row = make_row(), pixels = row;
      const Bytes source = make_row();
      const BlendRoutine blend = FindBlendRoutine(mode, colors);
      blend(row.data(), source.data(), count);
      for (std::size_t i = 0; i < count; ++i) blend(&pixels[i * size], &source[i * size], 1);
      EXPECT_EQ(row, pixels);
    }
  }
}

TEST(PixFmt, BlendsAsTheStandardSays) {
  // An empty backdrop gives nothing to the result, and an empty source leaves even the colours
  // under a zero alpha. Multiply gives 51 * 102 / 255 = 20. With both alphas at 128, gray 0 under
  // 128 gives 128 * 127 / 255 = 64 and an alpha of 128 + 64 = 192. With inks, the black byte comes
  // from the backdrop for e_color and from the source for e_luminosity. A single gray has no hue,
  // so e_hue keeps the backdrop.
  const struct {
    BlendCode mode;
    Bytes backdrop, source, result;
  } cases[] = {
      {e_normal, {9, 9, 9, 0}, {10, 20, 30, 128}, {10, 20, 30, 128}},
      {e_normal, {255, 100, 0, 255}, {0, 64, 128, 128}, {127, 114, 128, 255}},
      {e_normal, {1, 2, 3, 0}, {0, 0, 0, 0}, {1, 2, 3, 0}},
      // The backdrop is 0.2, 0.6 and 0.8; the source 0.4, 0.8 and 0.2.
      {e_multiply, {51, 153, 204, 255}, {102, 204, 51, 255}, {20, 122, 41, 255}},
      {e_screen, {51, 153, 204, 255}, {102, 204, 51, 255}, {133, 235, 214, 255}},
      {e_overlay, {51, 153, 204, 255}, {102, 204, 51, 255}, {41, 214, 173, 255}},
      {e_darken, {51, 153, 204, 255}, {102, 204, 51, 255}, {51, 153, 51, 255}},
      {e_lighten, {51, 153, 204, 255}, {102, 204, 51, 255}, {102, 204, 204, 255}},
      {e_color_dodge, {51, 153, 204, 255}, {102, 204, 51, 255}, {85, 255, 255, 255}},
      {e_color_burn, {51, 153, 204, 255}, {102, 204, 51, 255}, {0, 127, 0, 255}},
      {e_hard_light, {51, 153, 204, 255}, {102, 204, 51, 255}, {41, 214, 82, 255}},
      {e_soft_light, {51, 153, 204, 255}, {102, 204, 51, 255}, {43, 180, 180, 255}},
      {e_difference, {51, 153, 204, 255}, {102, 204, 51, 255}, {51, 51, 153, 255}},
      {e_exclusion, {51, 153, 204, 255}, {102, 204, 51, 255}, {112, 112, 173, 255}},
      {e_multiply, {0, 128}, {128, 128}, {64, 192}},
      // Red has the luminosity 77.
      {e_luminosity, {200, 200, 200, 255}, {0, 0, 255, 255}, {77, 77, 77, 255}},
      {e_color, {77, 77, 77, 255}, {0, 0, 255, 255}, {0, 0, 255, 255}},
      {e_hue, {90, 90, 90, 255}, {0, 0, 255, 255}, {90, 90, 90, 255}},
      {e_saturation, {0, 0, 255, 255}, {90, 90, 90, 255}, {77, 77, 77, 255}},
      {e_color, {77, 77, 77, 10, 255}, {255, 0, 0, 20, 255}, {255, 0, 0, 10, 255}},
      {e_luminosity, {200, 200, 200, 10, 255}, {255, 0, 0, 20, 255}, {77, 77, 77, 20, 255}},
      {e_hue, {200, 255}, {30, 255}, {200, 255}},
      {e_luminosity, {200, 255}, {30, 255}, {30, 255}},
  };
  for (const auto& c : cases) {
    TestSurface surface(1, 1, c.backdrop);
    PixFmt pixfmt;
    pixfmt.State().surface = surface.View();
    pixfmt.SetBlendMode(c.mode);
    Paint(pixfmt, 0, 1, c.source);
    EXPECT_EQ(surface.bytes, c.result) << "mode " << static_cast<int>(c.mode);
  }
}

// Any bytes, also colours above their alpha, with runs of 0 and 255 for the short cuts.
Bytes RandomBytes(std::mt19937& random, int count) {
  Bytes bytes(count);
  unsigned kind = 0;
  for (std::uint8_t& byte : bytes) {
    // A run lasts 24 bytes on average. Two of the four kinds are random, so about half of the
    // bytes are.
    if (random() % 24 == 0) kind = random() % 4;
    byte = static_cast<std::uint8_t>(kind == 0 ? 0 : kind == 1 ? 255 : random());
  }
  return bytes;
}

TEST(PixFmt, SpansEqualSinglePixels) {
  // Normal mode is listed three times to be drawn more often, as is the size of four bytes below.
  const BlendCode modes[] = {e_normal, e_normal, e_normal, e_multiply, e_color_burn, e_soft_light, e_hue};
  const int sizes[] = {2, 4, 4, 5};
  std::mt19937 random(1);
  for (int round = 0; round < 4000; ++round) {
    // One round in twenty may reach 1200 pixels. The others stay within 40, which keeps 4000
    // rounds quick.
    const int size = sizes[random() % 4], n = 1 + static_cast<int>(random() % (round % 20 ? 40 : 1200));
    // Seven spare pixels follow the span, and the solid colour is taken from the last of them.
    const Bytes source = RandomBytes(random, (n + 7) * size), covers = RandomBytes(random, n);
    const Bytes mask = RandomBytes(random, n);
    const std::uint8_t cover = random() % 2 ? 255 : static_cast<std::uint8_t>(random());
    const bool is_plain = random() % 2, is_solid = random() % 2, has_covers = random() % 2;
    // A plain round keeps the default state and has no group buffers.
    const bool has_alpha = !is_plain && random() % 2, has_shape = !is_plain && random() % 2;
    PaintState state;
    if (!is_plain) {
      state.blend_mode = modes[random() % std::size(modes)];
      state.opacity = static_cast<std::uint8_t>(random());
      state.opacity_in_color = random() % 2;
      state.alpha_is_shape = has_shape && random() % 2;
      // The mask has n pixels but is shifted by up to two either way, so that pixels at an end of
      // the span can fall outside it and take the value 99.
      state.soft_mask = {random() % 2 == 0, mask.data(), static_cast<int>(random() % 5) - 2, 0, n, 1, n, 99};
    }
    SpanColor color;
    std::copy_n(source.end() - size, size, color.bytes);

    // The pixels, then the group's alphas and shapes.
    Bytes by_span = RandomBytes(random, n * (size + 2)), by_pixel = by_span;
    PixFmt pixfmt;
    // The pixels and the group's alphas and shapes lie in one buffer, so the comparison at the end
    // also finds a wrong write to the group. The state has to be set again for the second buffer,
    // because it holds pointers into the first.
    const auto begin = [&](Bytes& bytes) {
      state.surface = {bytes.data(), 0, n, 1, size};
      state.group_alpha = has_alpha ? &bytes[n * size] : nullptr;
      state.group_shape = has_shape ? &bytes[n * (size + 1)] : nullptr;
      pixfmt.State() = state;
      pixfmt.BeginPaint({0, 0, n, 1});
    };
    begin(by_span);
    if (!is_solid) {
      pixfmt.blend_color_hspan(0, 0, n, source.data(), has_covers ? covers.data() : nullptr, cover);
    } else if (has_covers) {
      pixfmt.blend_solid_hspan(0, 0, n, color, covers.data());
    } else {
      pixfmt.blend_hline(0, 0, n, color, cover);
    }
    begin(by_pixel);
    for (int x = 0; x < n; ++x) {
      // BlendPixel takes its cover from the same place as the span call above: the list if there
      // is one, else the single value.
      pixfmt.BlendPixel(x, 0, is_solid ? color.bytes : &source[x * size], has_covers ? covers[x] : cover);
    }
    // The seed is fixed, so the number of a failed round leads back to the same input.
    ASSERT_EQ(by_span, by_pixel) << "round " << round;
  }
}

TEST(PixFmt, AppliesSoftMaskAndOpacityInsideAndOutsideTheBitmap) {
  TestSurface surface(3, 1, {0, 0});
  const std::uint8_t mask[] = {102};
  PixFmt pixfmt;
  pixfmt.State().surface = surface.View();
  {
    const PaintStateGuard guard(pixfmt);
    // The offset -1 is added to x, so only pixel 1 meets the one mask byte, 102. Pixels 0 and 2
    // take the outside value 204. The opacity of 0.5 halves these to 51 and 102.
    pixfmt.State().soft_mask = {true, mask, -1, 0, 1, 1, 1, 204};
    pixfmt.SetConstantAlpha(false, 0.5, false);
    Paint(pixfmt, 0, 3, {0, 255});
  }
  EXPECT_THAT(surface.bytes, ElementsAre(0, 102, 0, 51, 0, 102));
  // The guard has put the state back, so neither mask nor opacity touches this pixel.
  Paint(pixfmt, 0, 1, {7, 255});
  EXPECT_THAT(surface.At(0), ElementsAre(7, 255));
}

TEST(PixFmt, KnocksOutEarlierElementsOfTheGroup) {
  // In a knockout group an element replaces earlier ones by its shape. If alpha is opacity, the
  // shape is full: blue vanishes and half red lies on white, 127 + 128 = 255 beside 128, 128. If
  // alpha is shape, half of the blue remains. The invisible element still has a full shape and
  // uncovers the backdrop. Sources at 127 already contain the opacity; those at 255 get it while
  // painting.
  const struct {
    const char* name;
    bool alpha_is_shape, opacity_in_color;
    Bytes source, result;
    int alpha;
    double opacity = 0.5;
  } cases[] = {
      {"half red on the white backdrop", false, true, {0, 0, 127, 127}, {128, 128, 255, 255}, 127},
      {"opacity of an image", false, false, {0, 0, 255, 255}, {128, 128, 255, 255}, 127},
      {"half red on the blue element", true, true, {0, 0, 127, 127}, {128, 0, 127, 255}, 255},
      {"the same of an image", true, false, {0, 0, 255, 255}, {128, 0, 127, 255}, 255},
      {"an invisible element", false, true, {0, 0, 0, 0}, {255, 255, 255, 255}, 0, 0},
  };
  for (const auto& c : cases) {
    TestSurface backdrop(1, 1, {255, 255, 255, 255}), result = backdrop;
    std::uint8_t alpha = 0, shape = 0;
    PixFmt pixfmt;
    pixfmt.State().surface = backdrop.View();
    // Colours are read from the surface as the backdrop and written to the knockout buffer, so the
    // surface must still be white at the end.
    pixfmt.State().knockout = result.bytes.data();
    pixfmt.State().group_alpha = &alpha;
    pixfmt.State().group_shape = &shape;
    Paint(pixfmt, 0, 1, {255, 0, 0, 255});
    pixfmt.SetConstantAlpha(c.alpha_is_shape, c.opacity, c.opacity_in_color);
    Paint(pixfmt, 0, 1, c.source);
    EXPECT_EQ(result.bytes, c.result) << c.name;
    EXPECT_EQ(alpha, c.alpha) << c.name;
    EXPECT_THAT(backdrop.bytes, testing::Each(255)) << c.name;
  }
}

// Draws gray elements on a row of 20 pixels while a FlattenTracker records who covers whom. Draw
// gives the tracker the number and class of an element before painting, because the painting
// itself reports the pixels. Classes then shows what the tracker has made of the classes.
class Flattening : public testing::Test {
protected:
  Flattening() {
    m_pixfmt.State().surface = m_surface.View();
    m_pixfmt.State().flatten_tracker = &m_tracker;
  }
  void Draw(int id, std::int8_t element_class, int x, int n, std::uint8_t alpha = 255) {
    m_tracker.SetElementId(id);
    m_tracker.SetClass(id, element_class);
    Paint(m_pixfmt, x, n, {0, alpha});
  }
  // The count must not exceed the number of classes the tracker holds, as the end of the range is
  // not checked.
  auto Classes(std::size_t count) {
    return std::vector<int>(m_tracker.GetClasses().begin(), m_tracker.GetClasses().begin() + count);
  }

  TestSurface m_surface{20, 1, {0, 0}};
  FlattenTracker m_tracker{20, 1, {.overlap_count = 3, .overlap_ratio = 0.9}};
  PixFmt m_pixfmt;
};

TEST_F(Flattening, MarksBlendedCandidatesWithTheirGroup) {
  // Element 1 shares pixel 1 with element 0, and the blended element 3 falls on pixel 2 of element
  // 1. Marking 3 therefore reaches 1 and through it 0, while element 2 at pixel 10 stays as it
  // was.
  Draw(0, 1, 0, 2);
  Draw(1, 1, 1, 2);
  Draw(2, 1, 10, 1);
  EXPECT_THAT(Classes(3), ElementsAre(1, 1, 1));
  m_pixfmt.SetBlendMode(e_multiply);
  Draw(3, 1, 2, 1);
  m_tracker.MarkFlattenGroup(3, FlattenTracker::e_clipped);
  EXPECT_THAT(Classes(4), ElementsAre(-7, -7, 1, -3));
  EXPECT_THAT(m_tracker.GetMarks().first(4), ElementsAre(1, 1, 255, 0));
  EXPECT_THAT(m_tracker.GetElementIds().first(4), ElementsAre(0, 1, 3, -1));
}

TEST_F(Flattening, CountsOnlyCoversThatHide) {
  // Ten pixels under an alpha of 40 do not count as hidden. Three opaque ones just meet
  // overlap_count, and the fourth turns the class to -1.
  Draw(0, 1, 0, 20);
  Draw(1, 0, 0, 10, 40);
  Draw(2, 0, 10, 3);
  EXPECT_THAT(Classes(1), ElementsAre(1));
  Draw(3, 0, 13, 1);
  EXPECT_THAT(Classes(1), ElementsAre(-1));
}

TEST_F(Flattening, FollowsLongChains) {
  constexpr int last = 200000;
  // Each element lies on the one before, so the group is a chain of 200000 links. A search that
  // called itself for each link would go as deep.
  for (int id = 0; id <= last; ++id) Draw(id, 1, 0, 1);
  m_tracker.MarkFlattenGroup(last, FlattenTracker::e_clipped);
  EXPECT_THAT(Classes(1), ElementsAre(-7));
}

}  // namespace
}  // namespace flx::PDF
