/*
 * Checks the scaling of packed images with 1 to 16 bits per component. Image holds the arguments
 * that ImageResample reads and updates, so after Scale its width, height and depth describe the
 * new data. Plain colours show that components and row padding do not mix, a scale of 1 must
 * return the same bytes, and impossible descriptions must throw before the image changes.
 */
#include "Common/Pixels/ImageResample.h"

#include <gtest/gtest.h>

#include <limits>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

struct Image {
  void Scale(double scale, std::uint32_t stride) {
    Bytes out;
    // The result goes to a separate buffer because the source is still being read; if the call
    // throws, data keeps its old contents.
    ImageResample(data, width, height, stride, components, bpc, scale, out);
    data = out;
  }

  std::uint32_t width, height, components, bpc;
  Bytes data;
};

// Rows that repeat the given bytes.
Image MakeImage(std::uint32_t width, std::uint32_t height, std::uint32_t components, std::uint32_t bpc,
                const Bytes& pattern, std::uint32_t stride) {
  Image image{width, height, components, bpc, Bytes(std::size_t{stride} * height)};
  // Taking the remainder by stride first starts the pattern anew in each row.
  for (std::size_t i = 0; i < image.data.size(); ++i) image.data[i] = pattern[i % stride % pattern.size()];
  return image;
}

TEST(ImageResample, KeepsComponentsApart) {
  const struct {
    const char* name;
    std::uint32_t components, bpc;
    // Whole pixels of one colour, before and after.
    Bytes source, result;
    std::uint32_t result_bpc;
  } cases[] = {
      {"gray", 1, 8, {77}, {77}, 8},
      {"RGB", 3, 8, {10, 100, 200}, {10, 100, 200}, 8},
      {"CMYK", 4, 8, {10, 100, 200, 250}, {10, 100, 200, 250}, 8},
      {"spot colours", 5, 8, {10, 100, 200, 250, 0}, {10, 100, 200, 250, 0}, 8},
      {"16 bits", 3, 16, {10, 99, 100, 99, 200, 99}, {10, 100, 200}, 8},
      {"4 bits", 2, 4, {0x3C}, {0x33, 0xCC}, 8},
      {"2 bits", 4, 2, {0b00011011}, {0, 0x55, 0xAA, 0xFF}, 8},
      {"1 bit", 4, 1, {0b01010101}, {0b01010101}, 1},
  };
  for (const auto& c : cases) {
    // Two bytes of padding end each row.
    const std::uint32_t row_size = 100 * c.components * c.bpc / 8;
    // A resampler that ignored the stride would shift each row by two bytes and mix up the
    // components.
    Image image = MakeImage(100, 60, c.components, c.bpc, c.source, row_size + 2);
    image.Scale(0.5, row_size + 2);
    EXPECT_EQ(image.width, 50u) << c.name;
    EXPECT_EQ(image.height, 30u) << c.name;
    ASSERT_EQ(image.bpc, c.result_bpc) << c.name;
    // The rows of the result carry no padding.
    ASSERT_EQ(image.data.size(), 50u * c.components * c.result_bpc / 8 * 30) << c.name;
    for (std::size_t i = 0; i < image.data.size(); ++i)
      ASSERT_EQ(image.data[i], c.result[i % c.result.size()]) << c.name << " " << i;
  }
}

TEST(ImageResample, KeepsImagesAsTheyAreAtFullSize) {
  for (const std::uint32_t bpc : {1, 2, 4, 8, 16}) {
    for (const std::uint32_t components : {1, 3, 4, 5}) {
      // Rounds the row up to whole bytes: 7 pixels of 3 one-bit components are 21 bits, so 3
      // bytes.
      const std::uint32_t stride = (7 * components * bpc + 7) / 8;
      Image image{7, 3, components, bpc, {}};
      for (std::uint32_t i = 0; i < 3 * stride; ++i)
        image.data.push_back(static_cast<std::uint8_t>(i * 89 + 5));
      // The unused bits at the end of a row.
      const std::uint32_t unused = 8 * stride - 7 * components * bpc;
      // The result has zeros in these bits, so the source needs them too. With 21 bits in 3 bytes,
      // 3 are unused and the mask is 0xF8.
      for (std::uint32_t y = 1; y <= 3; ++y) image.data[y * stride - 1] &= 0xFF << unused;
      const Bytes source = image.data;
      image.Scale(1, stride);
      EXPECT_EQ(image.data, source) << components << " of " << bpc;
      // At full size even 16 bits are kept, unlike when scaling down.
      EXPECT_EQ(image.bpc, bpc);
    }
  }
}

TEST(ImageResample, LeavesAFewPixels) {
  const struct {
    std::uint32_t width, height;
    double scale;
    std::uint32_t new_width, new_height;
  } cases[] = {
      {100, 100, 0.01, 5, 5}, {3, 100, 0.5, 3, 50},
      {100, 4, 0.01, 5, 4},   {40, 80, 0, 5, 5},
      {10, 10, 2, 20, 20},    {100, 100, std::numeric_limits<double>::quiet_NaN(), 5, 5},
  };
  for (const auto& c : cases) {
    Image image = MakeImage(c.width, c.height, 3, 8, {1, 2, 3}, 3 * c.width);
    image.Scale(c.scale, 3 * c.width);
    EXPECT_EQ(image.width, c.new_width) << c.scale;
    EXPECT_EQ(image.height, c.new_height) << c.scale;
  }
}

TEST(ImageResampleHostile, RefusesImagesWithoutTheirData) {
  constexpr std::uint32_t highest = std::numeric_limits<std::uint32_t>::max();
  const struct {
    const char* name;
    std::uint32_t width, height, stride, components, bpc;
    double scale;
  } cases[] = {
      {"one byte short", 33, 10, 99, 3, 8, 0.5},
      {"product of 2^32", 65536, 65536, 0, 1, 8, 0.5},
      {"highest numbers", highest, highest, highest, highest, 16, 0.5},
      {"many components", 8, 8, 0, highest, 8, 0.5},
      {"no width", 0, 10, 1, 1, 8, 0.5},
      {"no height", 10, 0, 10, 1, 8, 0.5},
      {"no components", 10, 10, 10, 0, 8, 0.5},
      {"no depth", 10, 10, 10, 1, 0, 0.5},
      {"odd depth", 10, 10, 10, 1, 3, 0.5},
      {"huge result", 10, 10, 10, 1, 8, 1e9},
      {"endless result", 10, 10, 10, 1, 8, std::numeric_limits<double>::infinity()},
  };
  for (const auto& c : cases) {
    // For the cases of 10 by 10 pixels this is plenty, so they fail because of the one odd value
    // they contain.
    Image image{c.width, c.height, c.components, c.bpc, Bytes(989)};
    try {
      image.Scale(c.scale, c.stride);
      ADD_FAILURE() << c.name;
    } catch (const Exception& error) {
      EXPECT_EQ(error.GetMessage(), "Failed to downsample image.") << c.name;
      EXPECT_EQ(error.GetCondition(), "pout") << c.name;
      EXPECT_EQ(error.GetFunction(), "flx::Common::ImageResample") << c.name;
    }
    EXPECT_EQ(image.width, c.width) << c.name;
  }
}

}  // namespace
}  // namespace flx::Common
