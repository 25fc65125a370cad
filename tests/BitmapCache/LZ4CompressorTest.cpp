/*
 * Checks that bitmaps survive packing and unpacking, and that unpacking refuses data that does not
 * give exactly the described picture.
 */
#include "BitmapCache/LZ4Compressor.h"

#include <vector>

#include <gtest/gtest.h>

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(LZ4Compressor, BringsPixelsBack) {
  // Height 0 leaves an empty buffer, which must also make the round trip; height 200 gives 200,000
  // bytes that repeat every 7.
  for (const std::uint32_t height : {0, 200}) {
    Bytes pixels(1000 * height);
    for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i] = i % 7;
    CachedBitmap bitmap = {pixels.data(), 250, height, 1000, 4, pixels.size(), false, nullptr, 0};
    LZ4Compressor().Compress(bitmap);
    EXPECT_LT(bitmap.byte_size, 2000u);
    EXPECT_EQ(bitmap.raw_size, pixels.size());
    ASSERT_TRUE(LZ4Compressor().Decompress(bitmap));
    EXPECT_EQ(Bytes(bitmap.pixels, bitmap.pixels + bitmap.byte_size), pixels);
  }
}

// A side of 65536 needs 65536 * 65536 * 4 = 2^34 bytes, which is 0 in 32 bits, so an empty payload
// would seem to fit it.
TEST(LZ4CompressorHostile, TakesOnlyAWholePicture) {
  const struct {
    const char* name;
    Bytes data;
    std::uint32_t side;
    bool is_whole;
  } cases[] = {
      {"one pixel", {0x02, 0x21, 0x4C, 0x18, 0x40, 1, 2, 3, 4}, 1, true},
      {"another tag", {0x04, 0x22, 0x4D, 0x18, 0x40, 1, 2, 3, 4}, 1, false},
      {"half a tag", {0x02, 0x21}, 1, false},
      {"cut off", {0x02, 0x21, 0x4C, 0x18, 0x40, 1, 2}, 1, false},
      {"too few pixels", {0x02, 0x21, 0x4C, 0x18, 0x40, 1, 2, 3, 4}, 2, false},
      {"a size that wraps to 0", {0x02, 0x21, 0x4C, 0x18, 0}, 65536, false},
  };
  for (const auto& c : cases) {
    CachedBitmap bitmap = {c.data.data(), c.side, c.side, c.side * 4, 4, c.data.size(), true, nullptr, 0};
    EXPECT_EQ(LZ4Compressor().Decompress(bitmap), c.is_whole) << c.name;
  }
}

}  // namespace
}  // namespace flx::Common
