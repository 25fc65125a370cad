/*
 * Paints random scenes twice, once through PaintScene and once with a slow painter that works in
 * doubles, and compares the bytes. Scenes supplies random numbers and bitmaps, SceneBuilder turns
 * them into items, and both painters read the same items. Two further tests hold the blending of
 * enlarged pixels and the damage between two scenes against fixed values.
 */
#include "Platform/Xaml/Compositor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "Platform/Xaml/Element.h"
#include "Platform/Xaml/Image.h"
#include "Platform/Xaml/Picture.h"

namespace folivex::Xaml {
namespace {

class Scenes {
public:
  int Pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_random); }

  // Premultiplied, and often opaque.
  std::uint32_t PickPixel() {
    const std::uint32_t alpha = Pick(0, 2) ? 255 : Pick(0, 255);
    // No channel may exceed alpha in a premultiplied pixel.
    const auto channel = [&] { return static_cast<std::uint32_t>(Pick(0, static_cast<int>(alpha))); };
    return alpha << 24 | channel() << 16 | channel() << 8 | channel();
  }

  Ref<WriteableBitmapImpl> MakeBitmap(int width, int height) {
    const bool is_opaque = Pick(0, 1);
    std::vector<std::uint8_t> bytes(std::size_t{4} * width * height);
    for (std::size_t i = 0; i < bytes.size(); i += 4) {
      const std::uint32_t pixel = PickPixel() | (is_opaque ? 0xFF000000 : 0);
      std::memcpy(&bytes[i], &pixel, 4);
    }
    return Make<WriteableBitmapImpl>(width, height, std::move(bytes));
  }

private:
  // The fixed seed gives the same scenes on each run, so a failing round can be repeated.
  std::mt19937 m_random{7};
};

// One layer after the other, from the back, in numbers without rounding.
void PaintPlainly(std::span<const SceneItem> items, int width, int height, std::vector<double>& picture) {
  picture.assign(std::size_t{4} * width * height, 0);
  for (const SceneItem& item : items) {
    for (int y = item.visible.top; y < item.visible.bottom; ++y) {
      for (int x = item.visible.left; x < item.visible.right; ++x) {
        std::uint32_t pixel = item.color;
        if (item.first_pixel) {
          // The centre of a target pixel is carried back into the bitmap. With 2 pixels over a box
          // of 8, x = 3 gives 3.5 * 2 / 8 = 0.875, pixel 0, and x = 4 gives 1.125, pixel 1.
          const double u = (x - item.box.left + 0.5) * item.width / item.box.GetWidth();
          const double v = (y - item.box.top + 0.5) * item.height / item.box.GetHeight();
          // Turns need no case of their own: they are in the first pixel and the two steps.
          pixel = item.first_pixel[static_cast<int>(u) * item.step_x + static_cast<int>(v) * item.step_y];
        }
        const double alpha = (pixel >> 24) * item.opacity / 255.0;
        double* target = &picture[(std::size_t(y) * width + x) * 4];
        // Alpha is mixed like the colours. White at opacity 128 over 100 gives 128 + 100 * (1 -
        // 128 / 255), about 177.8.
        for (int k = 0; k < 4; ++k)
          target[k] = (pixel >> 8 * k & 0xFF) * item.opacity / 255.0 + target[k] * (1 - alpha / 255);
      }
    }
  }
}

TEST(Compositor, AgreesWithPlainLayers) {
  constexpr int width = 200, height = 70;
  Scenes scenes;
  for (int round = 0; round < 60; ++round) {
    SceneBuilder builder;
    // Keeps the bitmaps alive until both painters have read their pixels.
    std::vector<Ref<WriteableBitmapImpl>> bitmaps;
    for (int i = scenes.Pick(1, 12); i > 0; --i) {
      SceneSpace space;
      space.clip = {scenes.Pick(0, 40), scenes.Pick(0, 20), scenes.Pick(100, width), scenes.Pick(40, height)};
      space.opacity = scenes.Pick(0, 2) ? 1 : 0.5;
      // Whole factors, at which no sample lies on the border of two pixels.
      space.is_zoomed = true;
      const Rect box = {double(scenes.Pick(-50, 150)), double(scenes.Pick(-20, 50)), 0, 0};
      if (scenes.Pick(0, 2) == 0) {
        builder.AddFill(space, {box.x, box.y, double(scenes.Pick(1, 150)), double(scenes.Pick(1, 60))},
                        ToColor(scenes.PickPixel()));
        continue;
      }
      const int turns = scenes.Pick(0, 3), factor = scenes.Pick(1, 3);
      bitmaps.push_back(scenes.MakeBitmap(scenes.Pick(4, 90), scenes.Pick(4, 60)));
      double sides[] = {double(bitmaps.back()->GetPixelWidth() * factor),
                        double(bitmaps.back()->GetPixelHeight() * factor)};
      // An odd number of quarter turns swaps the sides: 20 x 10 at factor 2 fills 20 x 40.
      if (turns & 1) std::swap(sides[0], sides[1]);
      builder.AddBitmap(space, {box.x, box.y, sides[0], sides[1]}, *bitmaps.back(), turns);
    }
    const std::vector<SceneItem> items = builder.Take();
    // Starts from 99 and not 0, so that a pixel which PaintScene fails to clear is noticed.
    std::vector<std::uint8_t> pixels(std::size_t{4} * width * height, 99);
    PaintScene(items, {0, 0, width, height}, {pixels.data(), width, height, 4 * width});
    std::vector<double> expected;
    PaintPlainly(items, width, height, expected);
    double largest = 0;
    for (std::size_t i = 0; i < pixels.size(); ++i)
      largest = std::max(largest, std::abs(pixels[i] - expected[i]));
    // Each layer rounds once or twice.
    EXPECT_LT(largest, 5) << "round " << round;
  }
}

TEST(Compositor, BlendsBetweenPixelsUnlessZoomed) {
  std::vector<std::uint8_t> two_pixels = {0, 0, 0, 255, 200, 200, 200, 255};
  const Ref<WriteableBitmapImpl> bitmap = Make<WriteableBitmapImpl>(2, 1, std::move(two_pixels));
  const struct {
    bool is_zoomed;
    int values[8];
  } cases[] = {
      {true, {0, 0, 0, 0, 200, 200, 200, 200}},
      {false, {0, 0, 25, 75, 125, 175, 200, 200}},
  };
  for (const auto& c : cases) {
    SceneSpace space;
    space.clip = {0, 0, 8, 4};
    space.is_zoomed = c.is_zoomed;
    SceneBuilder builder;
    builder.AddBitmap(space, {0, 0, 8, 4}, *bitmap, 0);
    std::vector<std::uint8_t> pixels(8 * 4 * 4);
    PaintScene(builder.Take(), {0, 0, 8, 4}, {pixels.data(), 8, 4, 32});
    // Row 2 begins at byte 2 * 32 = 64. Unzoomed, the centre of x = 2 lies at 2.5 / 4 = 0.625 in
    // the bitmap, 0.125 past the centre of the black pixel, and 0.125 * 200 = 25. Beyond the outer
    // centres the outer pixel goes on unchanged.
    for (int x = 0; x < 8; ++x) EXPECT_NEAR(pixels[64 + 4 * x], c.values[x], 1) << c.is_zoomed << " at " << x;
  }
}

TEST(Compositor, PaintsOnlyTheDamage) {
  SceneItem left, middle, right;
  left.box = left.visible = {0, 0, 10, 10};
  middle.box = middle.visible = {20, 0, 30, 10};
  right.box = right.visible = {40, 0, 50, 10};
  SceneItem moved = middle;
  moved.box = moved.visible = {22, 5, 32, 15};
  const std::vector<SceneItem> scene = {left, middle, right};
  const struct {
    const char* name;
    std::vector<SceneItem> items;
    PixelRect damage;
  } cases[] = {
      {"nothing", {left, middle, right}, {}},
      {"moved", {left, moved, right}, {20, 0, 32, 15}},
      {"removed", {left, right}, {20, 0, 30, 10}},
      {"added", {left, middle, right, moved}, {22, 5, 32, 15}},
  };
  // A moved item damages the union of its old and new places. When middle is removed, right has a
  // new index but the same place, and so adds nothing.
  for (const auto& c : cases) EXPECT_EQ(GetDamage(scene, c.items), c.damage) << c.name;
}

}  // namespace
}  // namespace folivex::Xaml
