/*
 * Checks the PNG and TIFF predictor decoders and the PNG predictor encoder on rows small enough to
 * work out by hand. A PNG row starts with a byte for its filter type, a TIFF row has none. The
 * encoder is also run in front of Flate and its output read back. The hostile tests use zero,
 * negative and enormous dimensions, which must not lead to an exception.
 */
#include "Filters/Codecs/Predictors.h"

#include <gtest/gtest.h>

#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"

namespace flx::Filters {
namespace {

ByteVector DecodePNG(const ByteVector& input, int columns, int colors, int bits) {
  PNGPredictorDecode decoder(Source(input), columns, colors, bits);
  return ReadAll(decoder);
}

ByteVector DecodeTIFF(const ByteVector& input, int columns, int colors, int bits) {
  TIFFPredictorDecode decoder(Source(input), columns, colors, bits);
  return ReadAll(decoder);
}

TEST(Predictors, UndoesEachPNGFilter) {
  // Sums are taken modulo 256, and the row above the first one counts as zeros: in "up" 250 + 10
  // gives 4. In "average" the second row is 1 + (0 + 5) / 2 = 3 and then 1 + (3 + 8) / 2 = 6.
  const struct {
    const char* name;
    int columns, colors, bits;
    ByteVector input, output;
  } cases[] = {
      {"none", 3, 1, 8, {0, 1, 2, 3}, {1, 2, 3}},
      {"sub", 3, 1, 8, {1, 1, 2, 255}, {1, 3, 2}},
      {"sub with a distance of 3 bytes", 2, 3, 8, {1, 1, 2, 3, 10, 10, 10}, {1, 2, 3, 11, 12, 13}},
      {"sub with a distance of at least 1 byte", 16, 1, 1, {1, 0x80, 0x01}, {0x80, 0x81}},
      {"up", 2, 1, 8, {2, 250, 1, 2, 10, 1}, {250, 1, 4, 2}},
      {"average rounds down", 2, 1, 8, {0, 5, 8, 3, 1, 1}, {5, 8, 3, 6}},
      // left 1, above 9, above left 5: the distances are 4, 4 and 0; then 6, 9, 9: 0, 3, 3
      {"Paeth", 3, 1, 8, {0, 5, 9, 9, 4, 252, 1, 1}, {5, 9, 9, 1, 6, 7}},
      {"an unknown type leaves the row", 2, 1, 8, {1, 1, 1, 5, 1, 1}, {1, 2, 1, 1}},
      {"a short last row", 3, 1, 8, {2, 1, 2, 3, 2, 1, 1}, {1, 2, 3, 2, 3}},
      {"a type without a row", 1, 1, 8, {2, 1, 2}, {1}},
  };
  for (const auto& c : cases) EXPECT_EQ(DecodePNG(c.input, c.columns, c.colors, c.bits), c.output) << c.name;
}

TEST(Predictors, WritesDifferencesToTheRowAbove) {
  // Rows come out as type 2 followed by differences modulo 256, so 4 after 5 becomes 255. An
  // incomplete last row is dropped, as the two 9s show.
  const struct {
    std::size_t row_size;
    ByteVector input, output;
  } cases[] = {
      {4, {1, 2, 3, 4, 1, 2, 3, 5, 9, 9}, {2, 1, 2, 3, 4, 2, 0, 0, 0, 1}},
      {1, {5, 4}, {2, 5, 2, 255}},
      {3, {1, 2}, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(
        Encode(c.input,
               [&](auto sink) { return std::make_unique<PNGPredictorEncode>(std::move(sink), c.row_size); }),
        c.output);
  }
}

TEST(Predictors, ReadsWhatItWrites) {
  for (const int row_size : {1, 5, 255, 256, 257, 20000}) {
    ByteVector plain(static_cast<std::size_t>(row_size) * 40);
    for (std::size_t i = 0; i < plain.size(); ++i) plain[i] = static_cast<std::uint8_t>(i * i / 7);
    const ByteVector written = Encode(plain, [&](auto sink) {
      // Bytes pass the predictor first and then Flate, so decoding has to undo Flate before the
      // predictor.
      return std::make_unique<PNGPredictorEncode>(std::make_unique<FlateEncode>(std::move(sink)), row_size);
    });
    PNGPredictorDecode decoder(std::make_unique<FlateDecode>(Source(written)), row_size, 1, 8);
    EXPECT_EQ(ReadAll(decoder), plain) << row_size;
  }
}

TEST(Predictors, UndoesTheTIFFPredictor) {
  // A sample is added to the one of the same colour to its left, modulo 2 to the power of bits:
  // with 4 bits, 1, 2, 15 gives 1, 3, 2. Unlike in the PNG decoder, a short last row is filled up
  // to its full length.
  const struct {
    const char* name;
    int columns, colors, bits;
    ByteVector input, output;
  } cases[] = {
      {"1 bit", 8, 1, 1, {0b10010001}, {0b11100001}},
      {"4 bits, padded rows", 3, 1, 4, {0x12, 0xF0, 0x50, 0x00}, {0x13, 0x20, 0x55, 0x50}},
      {"4 bits, 2 colours", 2, 2, 4, {0x12, 0x34}, {0x12, 0x46}},
      {"8 bits", 3, 1, 8, {1, 2, 255, 7, 0, 0}, {1, 3, 2, 7, 7, 7}},
      {"8 bits, 3 colours", 2, 3, 8, {1, 2, 3, 1, 1, 1}, {1, 2, 3, 2, 3, 4}},
      {"16 bits wrap at 65536", 3, 1, 16, {0x00, 0xFF, 0x00, 0x01, 0xFF, 0x01}, {0, 0xFF, 1, 0, 0, 1}},
      {"32 bits", 2, 1, 32, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 2}, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 1}},
      {"missing bytes are 0", 3, 1, 8, {1, 2, 3, 4}, {1, 3, 6, 4, 4, 4}},
  };
  for (const auto& c : cases) EXPECT_EQ(DecodeTIFF(c.input, c.columns, c.colors, c.bits), c.output) << c.name;
}

TEST(PredictorsHostile, ImpossibleRowsDeliverNothing) {
  // The last rows test overflow: 0x10000 * 0x10000 is already 2^32, and the final product of about
  // 2^67 bits does not even fit into 64 bits.
  const struct {
    int columns, colors, bits;
  } cases[] = {
      {0, 1, 8},
      {-1, 1, 8},
      {1, 0, 8},
      {1, -3, 8},
      {1, 1, 0},
      {1, 1, 33},
      {1, 1, -8},
      {0x7FFFFFFF, 4, 8},
      {0x10000, 0x10000, 32},
      {0x7FFFFFFF, 0x7FFFFFFF, 32},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(DecodePNG({1, 2, 3, 4}, c.columns, c.colors, c.bits).empty()) << c.columns;
    EXPECT_TRUE(DecodeTIFF({1, 2, 3, 4}, c.columns, c.colors, c.bits).empty()) << c.columns;
  }
}

TEST(PredictorsHostile, AHugeRowDeliversWhatIsThere) {
  // A row of 2^30 bytes is possible, so the 2 bytes present are decoded as a short last row.
  EXPECT_EQ(DecodePNG({2, 7, 8}, 1 << 30, 1, 8), (ByteVector{7, 8}));
}

}  // namespace
}  // namespace flx::Filters
