/*
 * Checks how a bitmap info record and its pixel bytes become a complete BMP file. Info builds
 * records whose trailing bytes count 1, 2, 3, so the tests can see that masks and palette arrive
 * whole and in order. The file always gets a 40-byte header in these cases, even if the record has
 * a longer one.
 */
#include "Common/Pixels/BMPBuffer.h"

#include <gtest/gtest.h>

#include <string>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

// A header of the given size for 2 x 1 pixels, and after it the given number of bytes 1, 2, 3...
Bytes Info(std::uint8_t size, std::uint8_t bit_count, std::uint8_t compression, std::uint8_t colors_used,
           std::size_t rest) {
  Bytes info(size);
  info[0] = size;
  info[4] = 2;
  info[8] = 1;
  info[12] = 1;
  info[14] = bit_count;
  info[16] = compression;
  // A wrong image size, to show that the writer puts in the real one.
  info[20] = 99;
  info[32] = colors_used;
  for (std::size_t i = 1; i <= rest; ++i) info.push_back(static_cast<std::uint8_t>(i));
  return info;
}

TEST(CreateBMPBuffer, WritesTheWholeFile) {
  // The file has 14 + 40 + 8 = 62 bytes with pixels from 54. The image size becomes 8 instead of
  // 99, and both resolutions, 0 in the record, become 72.
  EXPECT_EQ(CreateBMPBuffer(Info(40, 24, 0, 0, 0), Bytes{1, 2, 3, 4, 5, 6, 0, 0}),
            (Bytes{'B', 'M', 62, 0, 0,  0, 0, 0, 0, 0, 54, 0, 0, 0,                                 //
                   40,  0,   0,  0, 2,  0, 0, 0, 1, 0, 0,  0, 1, 0, 24, 0, 0, 0, 0, 0, 8, 0, 0, 0,  //
                   72,  0,   0,  0, 72, 0, 0, 0, 0, 0, 0,  0, 0, 0, 0,  0,                          //
                   1,   2,   3,  4, 5,  6, 0, 0}));
}

TEST(CreateBMPBuffer, KeepsMasksAndPalette) {
  Bytes with_masks = Info(108, 16, 3, 0, 0);
  // These masks sit inside the long header, yet must come out right after the short one.
  for (std::uint8_t i = 0; i < 12; ++i) with_masks[40U + i] = i + 1;
  const struct {
    const char* name;
    Bytes info;
    std::size_t bits_position;
  } cases[] = {
      {"palette of given size", Info(40, 8, 0, 3, 12), 66},
      {"full palette", Info(40, 4, 0, 0, 64), 118},
      {"palette after a long header", Info(124, 1, 0, 0, 8), 62},
      {"masks after the header", Info(40, 16, 3, 0, 12), 66},
      {"masks and colour hints", Info(40, 16, 3, 2, 20), 74},
      {"masks in a long header", with_masks, 66},
  };
  for (const auto& c : cases) {
    const Bytes file = CreateBMPBuffer(c.info, Bytes{200, 201});
    ASSERT_EQ(file.size(), c.bits_position + 2) << c.name;
    EXPECT_EQ(file[10], c.bits_position) << c.name;
    EXPECT_EQ(file[14], 40) << c.name;
    EXPECT_EQ(file[c.bits_position], 200) << c.name;
    for (std::size_t i = 54; i < c.bits_position; ++i) EXPECT_EQ(file[i], i - 53) << c.name;
  }
}

TEST(CreateBMPBufferHostile, RefusesWhatTheRecordDoesNotHold) {
  Bytes huge_header = Info(40, 8, 0, 0, 1024);
  huge_header[3] = 0xFF;
  Bytes huge_palette = Info(40, 8, 0, 1, 1024);
  huge_palette[35] = 0xFF;
  // 1023 and 11 are one byte short of 256 colours and three masks. The changed top bytes claim
  // sizes of about four billion.
  for (const Bytes& info : {Bytes{}, Bytes(39, 40), Info(40, 8, 0, 0, 1023), Info(40, 16, 3, 0, 11),
                            Bytes(40, 0), huge_header, huge_palette}) {
    EXPECT_THROW(CreateBMPBuffer(info, Bytes{1}), Exception) << info.size();
  }
}

}  // namespace
}  // namespace flx::Common
