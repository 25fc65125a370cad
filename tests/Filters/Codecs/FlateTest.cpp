/*
 * Checks the Flate encoder and decoder against zlib itself: what one side compresses the other
 * must restore, and at equal levels the encoder's bytes must match those of compress2. Sample
 * makes repeatable input, ZlibCompress is the reference, and FlateCompress and FlateDecompress run
 * the filters over memory. Further tests cover restarting, raw data, level limits and the state
 * after Flush or a failed write. The hostile test expects damaged input to end quietly after the
 * bytes decoded so far.
 */
#include "Filters/Codecs/Flate.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::Filters {
namespace {

// Neither constant nor random, as page content is.
ByteVector Sample(std::size_t size) {
  ByteVector bytes(size);
  std::uint32_t state = 1;
  for (std::uint8_t& byte : bytes) {
    // The fixed seed makes repeated calls return the same bytes, which the comparisons below rely
    // on; the upper bits of the state choose one of 14 characters.
    state = state * 1664525 + 1013904223;
    byte = static_cast<std::uint8_t>("0123456789 .Tj"[(state >> 24) % 14]);
  }
  return bytes;
}

ByteVector ZlibCompress(const ByteVector& input, int level = 6) {
  // compressBound gives the worst-case size; compress2 then replaces it with the real one.
  uLongf size = compressBound(input.size());
  ByteVector output(size);
  EXPECT_EQ(compress2(output.data(), &size, input.data(), input.size(), level), Z_OK);
  output.resize(size);
  return output;
}

ByteVector FlateCompress(const ByteVector& input, int level = -1, bool raw = false) {
  return Encode(input, [&](auto sink) { return std::make_unique<FlateEncode>(std::move(sink), level, raw); });
}

ByteVector FlateDecompress(const ByteVector& input, std::size_t chunk_size, bool raw = false) {
  FlateDecode decoder(Source(input, chunk_size), raw);
  return ReadAll(decoder);
}

TEST(Flate, DecodesWhatZlibWrote) {
  for (const std::size_t size : {0, 1, 4095, 4096, 4097, 200000}) {
    const ByteVector plain = Sample(size);
    for (const std::size_t chunk_size : {1, 7, 100000}) {
      EXPECT_EQ(FlateDecompress(ZlibCompress(plain), chunk_size), plain) << size << ", " << chunk_size;
    }
  }
}

TEST(Flate, RestartsAsIfItWereNew) {
  FlateEncode encoder(std::make_unique<MemoryFilter>(64, false));
  auto& output = static_cast<MemoryFilter&>(*encoder.GetAttachedFilter());
  // The empty round must still give a complete stream. The output is emptied after each round, so
  // the next one is compared on its own bytes only.
  for (const std::size_t size : {9000, 0, 100}) {
    FilterWriter writer(encoder);
    writer.WriteBuffer(Sample(size));
    writer.FlushAll();
    EXPECT_THAT(output.GetData(), testing::ElementsAreArray(ZlibCompress(Sample(size)))) << size;
    output.ResetBuffer();
    encoder.Restart();
  }
}

// One window of input can fill several buffers: the last of it is then still inside zlib.
TEST(Flate, DeliversWhatZlibHoldsBackAtTheEndOfInput) {
  const ByteVector plain(1000000, 'x');
  ByteVector compressed = ZlibCompress(plain);
  compressed.resize(compressed.size() - 5);  // neither checksum nor end of the last block
  // A deflate match covers at most 258 bytes, so the margin of 300 leaves room for one match lost
  // in the cut.
  EXPECT_GT(FlateDecompress(compressed, 100000).size(), plain.size() - 300);
}

TEST(Flate, WritesWhatZlibReads) {
  for (const std::size_t size : {0, 1, 4096, 200000}) {
    const ByteVector plain = Sample(size);
    const ByteVector compressed = FlateCompress(plain);
    // One byte more than needed keeps the buffer non-empty for size 0 and lets surplus output show
    // up as a longer vector.
    ByteVector output(size + 1);
    uLongf output_size = output.size();
    ASSERT_EQ(uncompress(output.data(), &output_size, compressed.data(), compressed.size()), Z_OK) << size;
    output.resize(output_size);
    EXPECT_EQ(output, plain);
  }
}

TEST(Flate, RawDataHaveNoHeader) {
  const ByteVector plain = Sample(1000);
  const ByteVector raw = FlateCompress(plain, -1, true);
  // The zlib wrapper is a 2-byte header and a 4-byte checksum.
  EXPECT_EQ(raw.size() + 6, FlateCompress(plain).size());
  EXPECT_EQ(FlateDecompress(raw, 7, true), plain);
}

TEST(Flate, LevelsAreCutToWhatZlibKnows) {
  const ByteVector plain = Sample(50000);
  EXPECT_EQ(FlateCompress(plain, 12), ZlibCompress(plain, 9));
  EXPECT_EQ(FlateCompress(plain, -1), ZlibCompress(plain, -1));
  // The level -3 used below falls back to the global default, which is itself limited: 100 acts as
  // 9 and -7 as -1.
  const struct { int default_level, level; } cases[] = {{1, 1}, {100, 9}, {-7, -1}};
  for (const auto& c : cases) {
    gl_default_compression_level = c.default_level;
    EXPECT_EQ(FlateCompress(plain, -3), ZlibCompress(plain, c.level)) << c.default_level;
  }
  // The global outlives this test, so later encoders would otherwise run with -7 as their default.
  gl_default_compression_level = -1;
}

TEST(Flate, AnEncoderTakesNoMoreAfterFlush) {
  FlateEncode encoder(std::make_unique<MemoryFilter>(0, false));
  encoder.Flush();
  EXPECT_EQ(encoder.Size(), 0U);
  EXPECT_THROW(FilterWriter(encoder).WriteUChar('x'), Common::Exception);
  // A second Flush must do nothing rather than throw.
  encoder.Flush();
}

TEST(Flate, AFullOutputIsAnError) {
  // A finished encoder offers no room.
  auto full = std::make_unique<FlateEncode>(std::make_unique<MemoryFilter>(0, false));
  // After this Flush the inner encoder has Size() 0, so the outer one finds no space for its
  // compressed bytes.
  full->Flush();
  FlateEncode encoder(std::move(full));
  FilterWriter writer(encoder);
  try {
    writer.WriteBuffer(Sample(1000));
    writer.Flush();
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "The attached stream is corrupt");
    EXPECT_EQ(e.GetCondition(), "avail_out != 0");
  }
  EXPECT_EQ(encoder.Size(), 0U);
}

TEST(FlateHostile, DamagedDataEndAfterWhatCouldBeDecoded) {
  const ByteVector plain = Sample(100000);
  const ByteVector whole = ZlibCompress(plain);

  ByteVector half = whole;
  half.resize(half.size() / 2);
  const ByteVector prefix = FlateDecompress(half, 100);
  EXPECT_GT(prefix.size(), plain.size() / 3);
  EXPECT_TRUE(std::equal(prefix.begin(), prefix.end(), plain.begin()));

  ByteVector wrong_checksum = whole;
  wrong_checksum.back() ^= 1;
  // Only the checksum at the end differs, so the whole plain text is still delivered.
  EXPECT_EQ(FlateDecompress(wrong_checksum, 100), plain);

  EXPECT_TRUE(FlateDecompress(Bytes("no Flate data"), 100).empty());
  EXPECT_TRUE(FlateDecompress({}, 100).empty());
}

}  // namespace
}  // namespace flx::Filters
