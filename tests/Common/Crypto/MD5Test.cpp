/*
 * Compares MD5 digests with known ones, written both to a separate buffer and over the message
 * itself.
 */
#include "Common/Crypto/MD5.h"

#include <gtest/gtest.h>

#include "Common/HexBytes.h"

namespace flx::Common {
namespace {

TEST(MD5, GivesThePublishedDigests) {
  // RFC 1321, A.5; the last two end just before and behind the room for the length.
  const struct {
    std::string text;
    const char* digest;
  } cases[] = {
      {"", "d41d8cd98f00b204e9800998ecf8427e"},
      {"abc", "900150983cd24fb0d6963f7d28e17f72"},
      {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
      {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
       "57edf4a22be3c955ac49da2e2107b67a"},
      {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65"},
      {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218"},
  };
  for (const auto& c : cases) {
    std::vector<std::uint8_t> bytes = TextBytes(c.text), digest(16);
    const auto length = static_cast<std::int32_t>(bytes.size());
    MD5Digest(bytes.data(), length, digest.data());
    EXPECT_EQ(digest, HexBytes(c.digest)) << c.text;

    // Makes room for the digest even behind an empty message; the length passed stays the old one.
    bytes.resize(bytes.size() + 16);
    MD5Digest(bytes.data(), length, bytes.data());
    bytes.resize(16);
    EXPECT_EQ(bytes, HexBytes(c.digest)) << "in place: " << c.text;
  }
}

TEST(MD5, NegativeLengthDoesNothing) {
  std::uint8_t digest[16] = {7};
  // The call must return before writing, so the 7 stays.
  MD5Digest(digest, -1, digest);
  EXPECT_EQ(digest[0], 7);
}

}  // namespace
}  // namespace flx::Common
