/*
 * Checks padding for each remainder of a length divided by three, and the last two alphabet
 * characters.
 */
#include "Common/Base64.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx::Common {
namespace {

TEST(Base64, Encodes) {
  const struct {
    std::vector<std::uint8_t> bytes;
    const char* text;
  } cases[] = {{{}, ""},
               {{'a'}, "YQ=="},
               {{'a', 'b'}, "YWI="},
               {{'a', 'b', 'c'}, "YWJj"},
               {{0xFB, 0xFF, 0xBF, 'a'}, "+/+/YQ=="}};
  // FB FF BF splits into the six-bit values 62, 63, 62, 63, hence +/+/.
  for (const auto& c : cases) EXPECT_EQ(Base64Encode(c.bytes), c.text);
}

}  // namespace
}  // namespace flx::Common
