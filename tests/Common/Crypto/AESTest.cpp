/*
 * Checks AES on single blocks and in CBC mode against published vectors. A key is first expanded
 * into a context for one direction, which the block and CBC functions then use; they return 0 on
 * success and 1 on refusal. CBC calls also share the IV buffer, which they update so that the next
 * call can carry on. The last test runs the portable and the accelerated kernels directly, as the
 * public functions leave no choice between them.
 */
#include "Common/Crypto/AES.h"

#include <gtest/gtest.h>

#include "Common/Crypto/CipherKernels.h"
#include "Common/HexBytes.h"

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Expands the key for one direction, since encrypting and decrypting use different schedules. Any
// length but 16 is read as 32 bytes, so other keys must not be passed.
AESContext Keyed(const Bytes& key, bool encrypt) {
  AESContext context;
  if (key.size() == 16)
    EXPECT_EQ((encrypt ? AESExpandEncryptKey128 : AESExpandDecryptKey128)(key.data(), context), 0);
  else
    EXPECT_EQ((encrypt ? AESExpandEncryptKey256 : AESExpandDecryptKey256)(key.data(), context), 0);
  return context;
}

TEST(AES, BlocksMatchTheStandard) {
  // FIPS 197, C.1 and C.3.
  const Bytes plain = HexBytes("00112233445566778899aabbccddeeff");
  const struct {
    const char *key, *cipher;
  } cases[] = {
      {"000102030405060708090a0b0c0d0e0f", "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {"000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f",
       "8ea2b7ca516745bfeafc49904b496089"},
  };
  for (const auto& c : cases) {
    Bytes block = plain;
    // Source and target are the same buffer, so the block must be read before it is overwritten.
    EXPECT_EQ(AESEncryptBlock(block.data(), block.data(), Keyed(HexBytes(c.key), true)), 0);
    EXPECT_EQ(block, HexBytes(c.cipher));
    EXPECT_EQ(AESDecryptBlock(block.data(), block.data(), Keyed(HexBytes(c.key), false)), 0);
    EXPECT_EQ(block, plain);
  }
}

TEST(AES, ContextWithoutKeyIsRefused) {
  Bytes block(16, 7), iv(16, 1);
  const AESContext unkeyed;
  EXPECT_EQ(AESEncryptBlock(block.data(), block.data(), unkeyed), 1);
  EXPECT_EQ(AESDecryptBlock(block.data(), block.data(), unkeyed), 1);
  EXPECT_EQ(AESEncryptCBC(block.data(), block.data(), 16, iv.data(), unkeyed), 1);
  EXPECT_EQ(AESDecryptCBC(block.data(), block.data(), 16, iv.data(), unkeyed), 1);
  // A refused call must not have touched the data.
  EXPECT_EQ(block, Bytes(16, 7));
}

// NIST SP 800-38A, F.2.1 and F.2.5.
const struct {
  const char *key, *cipher;
} cbc_cases[] = {
    {"2b7e151628aed2a6abf7158809cf4f3c",
     "7649abac8119b246cee98e9b12e9197d 5086cb9b507219ee95db113a917678b2"
     "73bed6b8e3c1743b7116e69e22229516 3ff1caa1681fac09120eca307586e1a7"},
    {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
     "f58c4c04d6e5f1ba779eabfb5f7bfbd6 9cfc4e967edb808d679f777bc6702c7d"
     "39f23369a9d9bacfa530e26304231461 b2eb05e2c39be9fcda6c19078c6a9d1b"},
};
const Bytes s_cbc_plain = HexBytes(
    "6bc1bee22e409f96e93d7e117393172a ae2d8a571e03ac9c9eb76fac45af8e51"
    "30c81c46a35ce411e5fbc1191a0a52ef f69f2445df4f9b17ad2b417be66c3710");
const Bytes s_cbc_iv = HexBytes("000102030405060708090a0b0c0d0e0f");

TEST(AES, CBCContinuesAcrossCalls) {
  for (const auto& c : cbc_cases) {
    const Bytes key = HexBytes(c.key), cipher = HexBytes(c.cipher);
    Bytes bytes = s_cbc_plain, iv = s_cbc_iv;
    EXPECT_EQ(AESEncryptCBC(bytes.data(), bytes.data(), 16, iv.data(), Keyed(key, true)), 0);
    // Carries on from the first 16 bytes: the IV now holds the last cipher block, and a fresh
    // context with the same key does, as the chaining state lives in the IV alone.
    EXPECT_EQ(AESEncryptCBC(bytes.data() + 16, bytes.data() + 16, 48, iv.data(), Keyed(key, true)), 0);
    EXPECT_EQ(bytes, cipher);
    EXPECT_EQ(iv, Bytes(cipher.end() - 16, cipher.end()));
    // Decrypting starts the chain anew and so needs the original IV, not the one left by
    // encrypting.
    iv = s_cbc_iv;
    EXPECT_EQ(AESDecryptCBC(bytes.data(), bytes.data(), 32, iv.data(), Keyed(key, false)), 0);
    EXPECT_EQ(AESDecryptCBC(bytes.data() + 32, bytes.data() + 32, 32, iv.data(), Keyed(key, false)), 0);
    EXPECT_EQ(bytes, s_cbc_plain);
    // When decrypting in place, the last cipher block must be saved for the IV before plain text
    // replaces it.
    EXPECT_EQ(iv, Bytes(cipher.end() - 16, cipher.end()));
  }
}

TEST(AES, CBCTakesOnlyWholeBlocks) {
  const AESContext context = Keyed(HexBytes(cbc_cases[0].key), true);
  // 15 is no whole block and -16 is negative, so both are refused; 0 succeeds without doing
  // anything. In each case data and IV stay as they were.
  for (const auto& [length, result] : {std::pair{15, 1}, {-16, 1}, {0, 0}}) {
    Bytes bytes = s_cbc_plain, iv = s_cbc_iv;
    EXPECT_EQ(AESEncryptCBC(bytes.data(), bytes.data(), length, iv.data(), context), result) << length;
    EXPECT_EQ(AESDecryptCBC(bytes.data(), bytes.data(), length, iv.data(), context), result) << length;
    EXPECT_EQ(bytes, s_cbc_plain);
    EXPECT_EQ(iv, s_cbc_iv);
  }
}

// Runs on any processor what the public functions run on those without AES instructions.
TEST(AES, BothKernelsAgree) {
  Bytes plain(16 * 21);
  for (std::size_t i = 0; i < plain.size(); ++i) plain[i] = static_cast<std::uint8_t>(i * i >> 3);
  // The first four of the 21 blocks are the published text. A CBC block depends only on those
  // before it, so the first 64 cipher bytes can be compared with the published ones whatever
  // follows.
  std::copy(s_cbc_plain.begin(), s_cbc_plain.end(), plain.begin());
  for (const auto& c : cbc_cases) {
    const Bytes key = HexBytes(c.key), cipher_start = HexBytes(c.cipher);
    Bytes cipher(plain.size()), iv = s_cbc_iv;
    Kernels::EncryptCBCPortable(plain.data(), cipher.data(), 21, iv.data(), Keyed(key, true));
    EXPECT_EQ(Bytes(cipher.begin(), cipher.begin() + 64), cipher_start);
    Bytes restored = cipher;
    iv = s_cbc_iv;
    Kernels::DecryptCBCPortable(restored.data(), restored.data(), 21, iv.data(), Keyed(key, false));
    EXPECT_EQ(restored, plain);

    // Without the instructions the fast kernels can't run, but the portable results above still
    // count for both keys.
    if (!Kernels::HasAESInstructions()) continue;
    Bytes fast = plain;
    iv = s_cbc_iv;
    Kernels::EncryptCBCFast(fast.data(), fast.data(), 21, iv.data(), Keyed(key, true));
    EXPECT_EQ(fast, cipher);
    iv = s_cbc_iv;
    Kernels::DecryptCBCFast(fast.data(), fast.data(), 21, iv.data(), Keyed(key, false));
    EXPECT_EQ(fast, plain);
  }
}

}  // namespace
}  // namespace flx::Common
