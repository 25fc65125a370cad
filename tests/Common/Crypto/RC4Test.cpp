/*
 * Checks RC4 against published key streams, split over calls and after a restart.
 */
#include "Common/Crypto/RC4.h"

#include <gtest/gtest.h>

#include "Common/HexBytes.h"

namespace flx::Common {
namespace {

TEST(RC4, GivesThePublishedKeyStreams) {
  // RFC 6229, offset 0.
  const struct {
    const char *key, *stream;
  } cases[] = {
      {"0102030405", "b2396305f03dc027ccc3524a0a1118a8 6982944f18fc82d589c403a47a0d0919"},
      {"0102030405060708090a0b0c0d0e0f10",
       "9ac7cc9a609d1ef7b2932899cde41b97 5248c4959014126a6e8a84f11d1a9e1c"},
  };
  for (const auto& c : cases) {
    const auto key = HexBytes(c.key);
    // Encrypting zeros yields the key stream itself.
    std::vector<std::uint8_t> bytes(32);
    RC4 cipher(key.data(), key.size());
    cipher.Process(bytes.data(), bytes.data(), 10);
    // The cipher keeps its position, so 10 and 22 bytes give the same as 32 at once.
    cipher.Process(bytes.data() + 10, bytes.data() + 10, 22);
    EXPECT_EQ(bytes, HexBytes(c.stream)) << c.key;

    // Starts the stream again; applying it twice gives the zeros back.
    cipher.Init(key.data(), key.size());
    cipher.Process(bytes.data(), bytes.data(), 32);
    EXPECT_EQ(bytes, std::vector<std::uint8_t>(32)) << "back: " << c.key;
  }
}

}  // namespace
}  // namespace flx::Common
