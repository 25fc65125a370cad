/*
 * Checks how a large picture is cut into overlapping strips and how a size in points becomes a
 * size in pixels.
 */
#include "PDF/Image/Draw/ImageSlices.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"

namespace flx::xps {
namespace {

TEST(ImageSlices, NeighboursShareThreeRows) {
  std::vector<PDF::Rect> slices;
  GetImageSliceDimensions(1000, 2500, slices, 1'000'000);
  ASSERT_EQ(slices.size(), 3U);
  EXPECT_TRUE(slices[1].IsEqual({0, 997, 1000, 1997}));
  EXPECT_TRUE(slices[2].IsEqual({0, 1994, 1000, 2500}));
  // A limit of 3999 allows three whole rows, which the overlap uses up, so slices could not
  // advance.
  EXPECT_THROW(GetImageSliceDimensions(1000, 2500, slices, 3999), Common::Exception);
}

// At 96 dpi 30000 by 15000 would be 40000 by 20000, so both shrink until the wider is 32768.
TEST(ImageSlices, PixelsOfAPicture) {
  const struct {
    double width, height, dpi;
    std::uint32_t pixel_width, pixel_height;
  } cases[] = {
      {720, 360, 96, 960, 480},
      {10.1, 0, 72, 11, 1},
      {30000, 15000, 96, 32768, 16384},
  };
  for (const auto& c : cases) {
    std::uint32_t width = 0, height = 0;
    GetImageDimensions(c.width, c.height, c.dpi, width, height);
    EXPECT_EQ(width, c.pixel_width) << c.width;
    EXPECT_EQ(height, c.pixel_height) << c.width;
  }
}

}  // namespace
}  // namespace flx::xps
