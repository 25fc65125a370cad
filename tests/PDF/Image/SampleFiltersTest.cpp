/*
 * Runs packed samples through two filters. ImageByteNormalizer unpacks them to one byte per sample
 * and drops the padding of rows; PDFImageDecode applies a Decode array and keeps the packed
 * layout. Both pull from a source that delivers small chunks, so that samples and rows are split
 * across reads. Unusable parameters mostly give empty output instead of an exception.
 */
#include <gtest/gtest.h>

#include "PDF/Image/Convert/ImageByteNormalizer.h"
#include "PDF/Image/Convert/PDFImageDecode.h"
#include "PDF/Image/SmallImage.h"

namespace flx::PDF {
namespace {

TEST(ImageByteNormalizer, DeliversAByteForEachSample) {
  // Scaling maps the highest value to 255, so 2 bits are multiplied by 85 and 4 bits by 17: 0x1F
  // gives 17 and 255. Of 16 bits the high byte is kept, and so is a lone one at the end. Nine
  // 4-bit samples fill 4.5 bytes, which makes the F of 0x9F padding.
  const struct {
    const char* name;
    int width, components, bits;
    bool scale;
    ByteVector data, samples;
  } cases[] = {
      {"1 bit, rows of 10", 10, 1, 1, false, {0b10101010, 0b11111111, 0b00000001, 0b01000000}, {1, 0, 1, 0,
                                                                                                1, 0, 1, 0,
                                                                                                1, 1, 0, 0,
                                                                                                0, 0, 0, 0,
                                                                                                0, 1, 0, 1}},
      {"1 bit, scaled", 2, 1, 1, true, {0b01111111}, {0, 255}},
      {"2 bits", 4, 1, 2, true, {0b00011011}, {0, 85, 170, 255}},
      {"4-bit RGB, rows of 3",
       3,
       3,
       4,
       false,
       {0x12, 0x34, 0x56, 0x78, 0x9F, 0x12},
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2}},
      {"4 bits, scaled", 2, 1, 4, true, {0x1F}, {17, 255}},
      {"8 bits", 2, 1, 8, true, {1, 2, 3}, {1, 2, 3}},
      {"16 bits", 1, 2, 16, true, {0x12, 0x34, 0xAB, 0xCD, 0x77}, {0x12, 0xAB, 0x77}},
      {"3 bits", 1, 1, 3, true, {1, 2}, {}},
      {"0 bits", 1, 1, 0, true, {1, 2}, {}},
      {"no width", 0, 1, 1, true, {1, 2}, {}},
  };
  for (const auto& c : cases) {
    for (const std::size_t chunk_size : {1, 2, 100}) {
      ImageByteNormalizer normalizer(Filters::Source(c.data, chunk_size), c.width, c.components, c.bits,
                                     c.scale);
      EXPECT_EQ(Filters::ReadAll(normalizer), c.samples) << c.name;
    }
  }
}

TEST(ImageByteNormalizer, KeepsRowsApartAcrossRefills) {
  // An odd width leaves padding at each depth: 3, 6 and 4 bits at the end of a row.
  constexpr int width = 1021, height = 5;
  for (const int bits : {1, 2, 4}) {
    const int row_size = (width * bits + 7) / 8;
    ByteVector data, expected;
    for (int y = 0; y < height; ++y) {
      for (int i = 0; i < row_size; ++i) data.push_back(static_cast<std::uint8_t>(i * 7 + y));
      for (int x = 0; x < width; ++x) {
        // The current row is the last one in the data, so its bytes are found from the end. For x
        // = 5 at 2 bits that is byte 1 of the row, shifted right by 8 - 2 - 2 = 4.
        const int byte = data[data.size() - static_cast<std::size_t>(row_size - x * bits / 8)];
        expected.push_back(static_cast<std::uint8_t>(byte >> (8 - bits - x * bits % 8) & ((1 << bits) - 1)));
      }
    }
    ImageByteNormalizer normalizer(Filters::Source(data, 64), width, 1, bits, false);
    EXPECT_EQ(Filters::ReadAll(normalizer), expected) << bits;
  }
}

TEST(PDFImageDecode, AppliesTheDecodeArray) {
  // With [0.2 0.8] a sample of 100 becomes 51 + 100 * 0.6 = 111. In the 4-bit RGB case 1 stays, 2
  // turns into 13 and 3 into 12, while the padding is cleared; in the 1-bit case the padding is
  // inverted along with the pixels.
  const struct {
    const char* name;
    int width, components, bits;
    const char* decode;
    ByteVector data, out;
  } cases[] = {
      {"1 bit, inverted", 10, 1, 1, "[1 0]", {0x0F, 0x40, 0xFF, 0x80}, {0xF0, 0xBF, 0x00, 0x7F}},
      {"1 bit, as it is", 8, 1, 1, "[0 1]", {0x0F}, {0x0F}},
      {"8 bits", 3, 1, 8, "[0.2 0.8]", {255, 0, 100}, {204, 51, 111}},
      {"beyond the range", 3, 1, 8, "[-0.5 1.5]", {0, 128, 255}, {0, 128, 255}},
      {"4-bit RGB with padding",
       1,
       3,
       4,
       "[0 1 1 0 1 0]",
       {0x12, 0x3F, 0xF0, 0x00},
       {0x1D, 0xC0, 0xFF, 0xF0}},
      {"16 bits", 1, 1, 16, "[1 0]", {0x12, 0x34}, {0xED, 0xCB}},
      {"cut between pixels", 3, 1, 16, "[0 1]", {1, 2, 3, 4}, {1, 2, 3, 4}},
      {"no array", 1, 1, 8, "", {1}, {}},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    if (*c.decode) doc.Add(2, c.decode);
    PDFImageDecode filter(Filters::Source(c.data, 3), c.width, c.components, c.bits,
                          *c.decode ? doc.GetObj() : nullptr);
    EXPECT_EQ(Filters::ReadAll(filter), c.out) << c.name;
  }
}

TEST(PDFImageDecodeHostile, CutSamplesAndSizes) {
  SmallDoc doc("[0 1]");
  // The second 16-bit sample has just one byte. Data that end between samples, as in the table
  // above, are no error.
  PDFImageDecode cut(Filters::Source({1, 2, 3}), 2, 1, 16, doc.GetObj());
  EXPECT_THROW(Filters::ReadAll(cut), Common::Exception);
  for (const int bits : {0, -1, 17, 2000000000}) {
    PDFImageDecode filter(Filters::Source({1, 2, 3}), 2, 1, bits, doc.GetObj());
    EXPECT_EQ(Filters::ReadAll(filter), ByteVector());
  }
  // The bits of such a row, about 2 to the power of 66, don't fit into 64 bits.
  PDFImageDecode wide(Filters::Source({1, 2, 3}), 0x7FFFFFFF, 0x7FFFFFFF, 16, doc.GetObj());
  EXPECT_EQ(Filters::ReadAll(wide), ByteVector());
  // Two components need four numbers in the array, and the constructor already refuses two.
  EXPECT_THROW(PDFImageDecode(Filters::Source({1, 2, 3}), 1, 2, 8, doc.GetObj()), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF
