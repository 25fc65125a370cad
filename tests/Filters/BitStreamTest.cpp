/*
 * Checks the bit writer and the bit reader against one table of samples and bytes, most
 * significant bit first. Writing goes into a plain buffer and needs Flush for a last, partly
 * filled byte; reading pulls windows from a ChunkSource. The later tests cover reads of changing
 * width, a sample cut off by the end of input, and handing the rest of the source to another
 * reader.
 */
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/BitStreamReader.h"
#include "Filters/BitStreamWriter.h"
#include "Filters/CodecTestTools.h"

namespace flx::Filters {
namespace {

TEST(BitStream, ReadsAndWritesSamplesOfAnyWidth) {
  const struct {
    unsigned width;
    std::vector<std::uint32_t> samples;
    ByteVector bytes;
  } cases[] = {
      {1, {1, 0, 1, 1, 0, 0, 0, 0, 1}, {0xB0, 0x80}},
      {4, {0x1, 0x2, 0xF}, {0x12, 0xF0}},
      {5, {0x1F, 0, 0x1F}, {0xF8, 0x3E}},
      {8, {0x12, 0xFF}, {0x12, 0xFF}},
      {12, {0x123, 0x456}, {0x12, 0x34, 0x56}},
      {16, {0x1234, 0xABCD}, {0x12, 0x34, 0xAB, 0xCD}},
      {31, {0x7FFFFFFF, 0, 0x40000001}, {0xFF, 0xFF, 0xFF, 0xFE, 0, 0, 0, 0x02, 0, 0, 0, 0x08}},
      {32, {0xFFFFFFFF, 0x01020304}, {0xFF, 0xFF, 0xFF, 0xFF, 1, 2, 3, 4}},
  };
  for (const auto& c : cases) {
    // The extra 0xEE must survive, which shows that Flush pads the last byte but writes nothing
    // beyond it.
    ByteVector written(c.bytes.size() + 1, 0xEE);
    BitStreamBufWriter writer(written.data(), c.width);
    for (const std::uint32_t sample : c.samples) writer.WriteBits(sample);
    writer.Flush();
    EXPECT_EQ(written.back(), 0xEE) << c.width;
    written.pop_back();
    EXPECT_EQ(written, c.bytes) << c.width;

    const auto source = Source(c.bytes, 1);
    BitStreamReader reader(*source, c.width);
    for (const std::uint32_t sample : c.samples) EXPECT_EQ(reader.GetSample(), sample) << c.width;
  }
}

TEST(BitStream, WidthsMayChangeBetweenSamples) {
  const auto source = Source({0x9F, 0xFF, 0xFF, 0xFF, 0xFE, 0x81});
  BitStreamReader reader(*source, 1);
  EXPECT_EQ(reader.GetSample(), 1U);
  EXPECT_EQ(reader.GetSample(0), 0U);
  EXPECT_EQ(reader.GetSample(2), 0U);
  // After 1, 0 and 2 bits, this sample takes 5 bits of 0x9F, 24 from the next three bytes and 3 of
  // 0xFE.
  EXPECT_EQ(reader.GetSample(32), 0xFFFFFFFFU);
  reader.SkipToByte();
  EXPECT_FALSE(reader.IsAtEnd());
  reader.SetBitsPerSample(8);
  EXPECT_EQ(reader.GetSample(), 0x81U);
  EXPECT_TRUE(reader.IsAtEnd());
}

TEST(BitStream, ASampleMustBeComplete) {
  const auto source = Source({0xFF});
  BitStreamReader reader(*source, 6);
  reader.GetSample();
  EXPECT_FALSE(reader.IsAtEnd());
  try {
    reader.GetSample();
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "BitsPerSample per sample is not valid.");
    EXPECT_EQ(e.GetFunction(), "flx::Filters::BitStreamReader::GetSample");
  }
  // The failed read has used up the 2 bits that were left.
  EXPECT_TRUE(reader.IsAtEnd());
}

TEST(BitStream, TheSourceContinuesAfterTheBytesRead) {
  const auto source = Source({0xFF, 'a'});
  BitStreamReader reader(*source, 3);
  reader.GetSample();
  // The byte of which only 3 bits were read counts as consumed.
  reader.ConsumeWindow();
  EXPECT_EQ(ReadAll(*source), Bytes("a"));
}

}  // namespace
}  // namespace flx::Filters
