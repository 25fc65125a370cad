/*
 * Runs one table of byte and text pairs in both directions, covering both lengths of padding.
 */
#include "Common/Text/Base64.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx::Common {
namespace {

TEST(Base64, EncodesAndDecodes) {
  const struct {
    std::vector<std::uint8_t> bytes;
    const char* text;
  } cases[] = {{{}, ""},
               {{'a'}, "YQ=="},
               {{'a', 'b'}, "YWI="},
               {{'a', 'b', 'c'}, "YWJj"},
               {{0xFB, 0xFF, 0xBF, 'a'}, "+/+/YQ=="}};
  for (const auto& c : cases) {
    EXPECT_EQ(Base64Encode(c.bytes), c.text);
    EXPECT_EQ(Base64Decode(c.text), c.bytes);
  }
  // White space is skipped and the closing = may be absent: YWI still gives two bytes.
  EXPECT_EQ(Base64Decode(" Y\r\nWI"), (std::vector<std::uint8_t>{'a', 'b'}));
  EXPECT_ANY_THROW(Base64Decode("YW!j"));
}

}  // namespace
}  // namespace flx::Common
