/*
 * Checks the LZMA decoder with data packed by liblzma as 5 property bytes followed by a raw LZMA1
 * stream. Compress builds that layout from a Pattern, the decoder reads it through a ChunkSource,
 * and FailureOf turns an exception into text that can be compared. Data that stop early still
 * deliver their good beginning, while damaged data must throw.
 */
#include "Filters/Codecs/LZMADecode.h"

#include <gtest/gtest.h>
#include <lzma.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"

namespace flx::Filters {
namespace {

ByteVector Pattern(std::size_t size) {
  ByteVector bytes;
  // The square grows slowly at first, so the data start with long runs (0 up to i = 22) and change
  // faster later.
  for (std::uint32_t i = 0; i < size; ++i) bytes.push_back(static_cast<std::uint8_t>((i * i) >> 9));
  return bytes;
}

ByteVector Compress(const ByteVector& bytes) {
  lzma_options_lzma options;
  lzma_lzma_preset(&options, 1);
  const lzma_filter filters[] = {{LZMA_FILTER_LZMA1, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
  ByteVector packed(5 + bytes.size() * 2 + 100);
  // The encoder appends at this position, right behind the properties, and advances it to the
  // final length.
  std::size_t size = 5;
  EXPECT_EQ(lzma_properties_encode(filters, packed.data()), LZMA_OK);
  EXPECT_EQ(lzma_raw_buffer_encode(filters, nullptr, bytes.data(), bytes.size(), packed.data(), &size,
                                   packed.size()),
            LZMA_OK);
  packed.resize(size);
  return packed;
}

std::string FailureOf(ByteVector bytes) {
  LZMADecode decoder(Source(std::move(bytes)));
  try {
    ReadAll(decoder);
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetFunction(), "flx::Filters::LZMADecode::Process");
    // After a failure no bytes may remain on offer.
    EXPECT_EQ(decoder.Size(), 0U);
    return e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

TEST(LZMADecode, DecodesWhateverTheWindows) {
  for (const std::size_t size : {0U, 1U, 16384U, 40000U}) {
    const ByteVector bytes = Pattern(size);
    for (const std::size_t chunk_size : {1U, 3U, 100000U}) {
      LZMADecode decoder(Source(Compress(bytes), chunk_size));
      EXPECT_LE(decoder.Size(), 16384U);
      EXPECT_EQ(ReadAll(decoder), bytes) << size << " in " << chunk_size;
    }
  }
}

TEST(LZMADecode, DataMaySimplyStop) {
  const ByteVector bytes = Pattern(40000);
  ByteVector packed = Compress(bytes);
  packed.resize(packed.size() / 2);
  LZMADecode decoder(Source(packed));
  const ByteVector decoded = ReadAll(decoder);
  ASSERT_GT(decoded.size(), 10000U);
  EXPECT_TRUE(std::equal(decoded.begin(), decoded.end(), bytes.begin()));
}

TEST(LZMADecode, RefusesDamageHostile) {
  EXPECT_EQ(FailureOf({0x5D, 0, 0, 0}), "avail >= 5|Not enough data to get lzma properties");
  const std::string damaged = "res == SZ_OK|error in lzma decoding process";
  // A valid first property byte is below 9 * 5 * 5 = 225, so 0xFF is refused.
  EXPECT_EQ(FailureOf({0xFF, 0, 0, 1, 0, 0, 0, 0, 0, 0}), damaged);
  ByteVector packed = Compress(Pattern(40000));
  packed[5] = 1;  // Always zero in good data.
  EXPECT_EQ(FailureOf(packed), damaged);
}

}  // namespace
}  // namespace flx::Filters
