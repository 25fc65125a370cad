/*
 * Checks that ExpandBitRows turns each bit, highest first, into a byte of 0 or 255 and leaves the
 * byte between two rows, here 7, untouched.
 */
#include "PDF/Image/Convert/BitExpansion.h"

#include <gmock/gmock.h>

namespace flx::PDF {

TEST(BitExpansion, WritesWholeBytesOfEachRow) {
  const std::uint8_t bits[] = {0xA5, 9, 0x01};
  std::vector<std::uint8_t> bytes(17, 7);
  ExpandBitRows({2, 3, bits, 2, bytes.data(), 9}, GetBitExpansionTable(true));
  EXPECT_THAT(bytes, testing::ElementsAre(255, 0, 255, 0, 0, 255, 0, 255, 7, 0, 0, 0, 0, 0, 0, 0, 255));
}

}  // namespace flx::PDF
