#include "Common/UString.h"

#include <gtest/gtest.h>

namespace flx {
namespace {

TEST(UString, SmokeRoundTrip) {
  EXPECT_EQ(UString("\xE2\x82\xAC"
                    "A",
                    UString::e_utf8),
            UString(u"\u20AC"
                    u"A"));
}

}  // namespace
}  // namespace flx
