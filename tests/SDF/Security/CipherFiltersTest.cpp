/*
 * Checks the filters that encipher and decipher streams with RC4 and AES in CBC mode, down to the
 * sizes of the pieces they hand out. Data flows from a memory source through a filter, then either
 * into a vector for comparison or through a loop that notes each window. Encipher calls the AES
 * functions directly, which lets the tests feed the decrypting filter with damaged padding.
 */
#include "SDF/Security/CipherFilters.h"

#include <gtest/gtest.h>

#include "Common/HexBytes.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::Filters {
namespace {

using Bytes = std::vector<std::uint8_t>;

std::unique_ptr<Filter> Source(const Bytes& bytes) {
  auto source = std::make_unique<MemoryFilter>(bytes.size(), true);
  std::copy(bytes.begin(), bytes.end(), source->Begin());
  return source;
}

Bytes ReadAll(Filter& filter) {
  Bytes bytes;
  FilterReader(filter).ReadAll(bytes);
  return bytes;
}

// The sizes of the windows that the filter offers.
std::vector<std::uint64_t> Windows(Filter& filter) {
  std::vector<std::uint64_t> sizes;
  // A size of 0 marks the end. Without Consume the loop would see the same window again and again.
  while (const std::uint64_t size = filter.Size()) {
    sizes.push_back(size);
    filter.Consume(size);
  }
  return sizes;
}

Bytes Data(std::size_t size) {
  Bytes bytes(size);
  // The product alone repeats after 256 bytes; the shifted term makes the next 256 differ, so
  // swapped or repeated buffers are noticed. Byte 1 is 7, while byte 257 is 8.
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 + (i >> 8));
  return bytes;
}

const Bytes key_128 = HexBytes("2b7e151628aed2a6abf7158809cf4f3c");
const Bytes key_256 = HexBytes("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");

// An IV and the data in CBC mode, without any padding.
Bytes Encipher(Bytes data, const Bytes& key) {
  Bytes iv = HexBytes("000102030405060708090a0b0c0d0e0f");
  Bytes result = iv;
  Common::AESContext context;
  (key.size() == 32 ? Common::AESExpandEncryptKey256 : Common::AESExpandEncryptKey128)(key.data(), context);
  // Works in place and needs a multiple of 16 bytes, since nothing is padded here.
  Common::AESEncryptCBC(data.data(), data.data(), static_cast<std::int32_t>(data.size()), iv.data(), context);
  result.insert(result.end(), data.begin(), data.end());
  return result;
}

TEST(CipherFilters, RC4GoesBothWays) {
  for (std::size_t size : {0, 1, 1024, 5000}) {
    CryptoFilter encrypt(Source(Data(size)), key_128);
    const Bytes cipher = ReadAll(encrypt);
    CryptoFilter decrypt(Source(cipher), key_128);
    EXPECT_EQ(ReadAll(decrypt), Data(size)) << size;
  }
  // A wrong keystream would still pass the round trip above, so this compares with known bytes.
  // Sixteen zeros come out as the bare keystream.
  CryptoFilter filter(Source(Bytes(16)), HexBytes("0102030405"));
  EXPECT_EQ(ReadAll(filter), HexBytes("b2396305f03dc027ccc3524a0a1118a8"));
}

TEST(CipherFilters, AESPadsToWholeBlocks) {
  // The output is a 16-byte IV, the data, and 1 to 16 bytes of padding. So 15 bytes give 16 + 16 =
  // 32, but 16 bytes give 16 + 32 = 48. For 2001 bytes it is 16 + 2016 = 2032, in windows of 1008,
  // 1008 and 16.
  const struct {
    std::size_t size;
    std::vector<std::uint64_t> windows;
  } cases[] = {
      {0, {32}},
      {15, {32}},
      {16, {48}},
      {992, {1024}},
      {1008, {1008, 32}},
      {2000, {1008, 1024}},
      {2001, {1008, 1008, 16}},
  };
  for (const auto& c : cases) {
    for (const Bytes& key : {key_128, key_256}) {
      // Measuring uses a filter up, so a second one delivers the bytes.
      AESEncryptFilter measured(Source(Data(c.size)), key), encrypt(Source(Data(c.size)), key);
      EXPECT_EQ(Windows(measured), c.windows) << c.size;
      const Bytes cipher = ReadAll(encrypt);
      AESDecryptFilter decrypt(Source(cipher), key);
      EXPECT_EQ(ReadAll(decrypt), Data(c.size)) << c.size;
    }
  }
}

TEST(CipherFilters, EachStreamHasItsOwnIV) {
  AESEncryptFilter first(Source({}), key_128), second(Source({}), key_128);
  EXPECT_NE(ReadAll(first), ReadAll(second));
}

TEST(CipherFilters, AESHoldsTheLastBlockBack) {
  const struct {
    std::size_t size;
    // The final block carries the padding and can't be passed on before the filter knows that it
    // is the last. For 1040 bytes the first window is 1008, and the second has the other 32 less 5
    // of padding.
    std::vector<std::uint64_t> windows;
  } cases[] = {{1024, {1024 - 5}}, {1040, {1008, 32 - 5}}, {2048, {1008, 1024 - 16, 32 - 5}}};
  for (const auto& c : cases) {
    Bytes data = Data(c.size);
    data.back() = 5;
    AESDecryptFilter filter(Source(Encipher(data, key_256)), key_256);
    EXPECT_EQ(Windows(filter), c.windows) << c.size;
  }
}

TEST(CipherFiltersHostile, AESKeepsWhatDamagedStreamsHave) {
  // Padding lengths of 0 and 0x20 lie outside 1 to 16, so all the data is kept. A partial block at
  // the end is ignored, and valid padding before it still counts: 1040 - 3 = 1037.
  const struct {
    const char* name;
    std::size_t size;
    std::uint8_t last_byte;
    // Bytes behind the last block.
    std::size_t rest;
    std::size_t delivered;
  } cases[] = {
      {"no padding", 1040, 0, 0, 1040},          {"invalid padding", 1040, 0x20, 0, 1040},
      {"a line end too many", 1040, 3, 1, 1037}, {"a line end behind a full buffer", 1024, 3, 2, 1021},
      {"nothing but padding", 16, 16, 15, 0},
  };
  for (const auto& c : cases) {
    Bytes data = Data(c.size);
    data.back() = c.last_byte;
    Bytes cipher = Encipher(data, key_128);
    cipher.insert(cipher.end(), c.rest, '\n');
    AESDecryptFilter filter(Source(cipher), key_128);
    data.resize(c.delivered);
    EXPECT_EQ(ReadAll(filter), data) << c.name;
  }
  // An IV without a whole block behind it holds no data; 20 bytes are an IV and 4 more.
  for (std::size_t size : {0, 7, 16, 20}) {
    AESDecryptFilter filter(Source(Bytes(size)), key_128);
    EXPECT_EQ(filter.Size(), 0u) << size;
  }
}

}  // namespace
}  // namespace flx::Filters
