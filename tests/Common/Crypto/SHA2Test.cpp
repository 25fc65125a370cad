/*
 * Checks SHA-256, SHA-384 and SHA-512 against published digests, then compares the two SHA-256
 * kernels. Each digest is made by an init, any number of updates and a final call on one context.
 * Every message is fed in several piece sizes, because the context has to buffer what does not
 * fill a block, and the result must not depend on the split.
 */
#include "Common/Crypto/SHA2.h"

#include <gtest/gtest.h>

#include "Common/Crypto/CipherKernels.h"
#include "Common/HexBytes.h"

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Hands over the data in pieces of the given size.
template <class Context, class Update>
void Feed(Context& context, Update update, const Bytes& data, std::size_t piece) {
  // The piece must not be 0, or the loop would not end. Empty data leads to no update at all, so
  // the final call then works on a freshly initialized context.
  for (std::size_t at = 0; at < data.size(); at += piece)
    update(context, data.data() + at, std::min(piece, data.size() - at));
}

Bytes SHA256(const Bytes& data, std::size_t piece) {
  SHA256Context context;
  SHA256Init(context);
  Feed(context, SHA256Update, data, piece);
  Bytes digest(32);
  SHA256Final(context, digest.data());
  return digest;
}

// SHA-384 and SHA-512 share update and final and differ in their starting state and in how many
// 8-byte words are given out: 6 make 48 bytes, 8 make 64.
Bytes LongSHA(const Bytes& data, std::size_t piece, int words) {
  SHA512Context context;
  (words == 6 ? SHA384Init : SHA512Init)(context);
  Feed(context, SHA512Update, data, piece);
  Bytes digest(8 * static_cast<std::size_t>(words));
  SHA512Final(context, digest.data(), words);
  return digest;
}

TEST(SHA2, GivesThePublishedDigests) {
  // 56 characters, the end mark and an 8-byte length make 65 bytes, one more than a block holds.
  const std::string two_blocks_of_64 = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
  // The same for the long hashes: 112 characters, the end mark and a 16-byte length make 129
  // bytes.
  const std::string two_blocks_of_128 =
      "abcdefghbcdefghicdefghijdefghijkefghijklfghijklmghijklmnhijklmnoijklmnopjklmnopqklmnopqrlmnopqrsmnopqr"
      "st"
      "nopqrstu";
  const struct {
    std::string text;
    const char *sha256, *sha384, *sha512;
  } cases[] = {
      {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
       "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b",
       "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
       "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e"},
      {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
       "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed8086072ba1e7cc2358baeca134c825a7",
       "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
       "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
      {two_blocks_of_64, "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1", nullptr,
       nullptr},
      {two_blocks_of_128, nullptr,
       "09330c33f71147e83d192fc782cd1b4753111b173b3b05d22fa08086e3b0f712fcc7c71a557e2db966c3e9fa91746039",
       "8e959b75dae313da8cf4f72814fc143f8f7779c6eb9f7fa17299aeadb6889018"
       "501d289e4900f7e4331b99dec4b5433ac7d329eeb6dd26545e96e55b874be909"},
      {std::string(1000000, 'a'), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0",
       "9d0e1809716474cb086e834e310a4a1ced149e9c00f248527972cec5704c2a5b07b8b3dc38ecc4ebae97ddd87f3d8985",
       "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973eb"
       "de0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4eadb217ad8cc09b"},
  };
  for (const auto& c : cases) {
    const Bytes data = TextBytes(c.text);
    // 150 after a part-full buffer: the buffer comes first.
    for (std::size_t piece : {data.size() + 1, std::size_t{150}, std::size_t{7}}) {
      if (c.sha256) {
        // Only the start of the text is shown, as one message has a million characters.
        EXPECT_EQ(SHA256(data, piece), HexBytes(c.sha256)) << c.text.substr(0, 9) << " by " << piece;
      }
      // A null digest marks a message that isn't meant for that block size; the SHA-384 entry
      // stands for both long hashes.
      if (!c.sha384) continue;
      EXPECT_EQ(LongSHA(data, piece, 6), HexBytes(c.sha384)) << c.text.substr(0, 9) << " by " << piece;
      EXPECT_EQ(LongSHA(data, piece, 8), HexBytes(c.sha512)) << c.text.substr(0, 9) << " by " << piece;
    }
  }
}

TEST(SHA2, BothKernelsAgree) {
  if (!Kernels::HasSHAInstructions()) GTEST_SKIP() << "This processor has no SHA instructions.";
  Bytes blocks(64 * 5);
  for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = static_cast<std::uint8_t>(i * 37 >> 2);
  SHA256Context portable, fast;
  // Both kernels update a state in place, so they must start from the same one.
  SHA256Init(portable);
  SHA256Init(fast);
  // Works on five whole blocks without padding, so the bare states are compared, not digests.
  Kernels::SHA256Portable(blocks.data(), 5, portable.state);
  Kernels::SHA256Fast(blocks.data(), 5, fast.state);
  for (int i = 0; i < 8; ++i) EXPECT_EQ(portable.state[i], fast.state[i]) << i;
}

}  // namespace
}  // namespace flx::Common
