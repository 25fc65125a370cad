/*
 * Decodes small hand-written fax images and compares the rows, drawn as dots and hashes, with the
 * expected picture. Parameters holds the settings of a case, Decoder turns them into a filter over
 * an in-memory source, and ReadAll drains it. Further tests cover the rows produced after damage,
 * the complete set of run lengths and the bytes returned to the source. The hostile ones feed
 * impossible codes, extreme sizes and random bits, and expect bounded output or one known
 * exception.
 */
#include "Filters/Bilevel/CCITTFaxDecode.h"

#include <gtest/gtest.h>

#include <random>

#include "Common/Exception.h"
#include "Filters/BilevelTestTools.h"
#include "Filters/CodecTestTools.h"

namespace flx::Filters {

namespace {

// The defaults describe one-dimensional rows of 8 pixels, so a row is one byte, and a case names
// just what differs. With BlackIs1 set, a black pixel is a 1 bit and appears as '#'.
struct Parameters {
  // Negative for T.6, where rows are coded against the row above, 0 for one-dimensional rows,
  // positive for a mix in which a bit after each EOL tells the kind.
  std::int32_t K = 0;
  bool EndOfLine = false;
  bool EncodedByteAlign = false;
  std::int32_t Columns = 8;
  // 0 leaves the number of rows open; the data then decide where the image ends.
  std::int32_t Rows = 0;
  bool EndOfBlock = true;
  bool BlackIs1 = true;
  std::int32_t DamagedRowsBeforeError = 0;
};

// The values are passed by position, so their order must match the constructor's. A small
// chunk_size makes codes cross the border between two reads.
CCITTFaxDecode Decoder(ByteVector data, const Parameters& p, std::size_t chunk_size = 3) {
  return {Source(std::move(data), chunk_size),
          p.K,
          p.EndOfLine,
          p.EncodedByteAlign,
          p.Columns,
          p.Rows,
          p.EndOfBlock,
          p.BlackIs1,
          p.DamagedRowsBeforeError};
}

}  // namespace

// Eleven zeros and a one. These are macros because the compiler joins neighbouring string
// literals, which lets them stand in the middle of a bit string.
#define EOL "000000000001 "
#define RTC EOL EOL EOL EOL EOL EOL

TEST(CCITTFaxDecode, DecodesRows) {
  // One-dimensional codes: white 8 is 10011, 3 1000, 0 00110101, 6 1110, 2 0111; black 2 is 11, 3 10.
  // Two-dimensional ones: vertical 1, 011 (right 1), 010 (left 1); horizontal 001; pass 0001.
  const struct {
    const char* name;
    // In the first case 001 1000 11 1 gives white 3, black 2 and white to the end. 1 1 1 repeats
    // the changes at 3, 5 and 8. Then 010 moves the change at 3 to 2 and 011 the one at 5 to 6,
    // which gives ..####.. as the third row. The codes after it stay unread because Rows is 3.
    const char* bits;
    Parameters parameters;
    // An empty run must not stay as two changes, or the vertical codes of the next row would refer
    // to the wrong ones. In the row that is cut, white 3 and black 6 (0010) would reach 9, so
    // black ends at 8. Missing rows repeat the last one, or are white if there was none, but a
    // mixed image whose first row is two-dimensional gives nothing.
    const char* rows;
  } cases[] = {
      {"T.6 ends at its rows",
       "001 1000 11 1  1 1 1  010 011 1  0001 1",
       {.K = -1, .Rows = 3, .EndOfBlock = false},
       "...##... ...##... ..####.. "},
      {"T.6 ends at the end of block",
       "001 1000 11 1  0001 1 " EOL EOL "111111",
       {.K = -1},
       "...##... ........ "},
      {"T.6 ends with the data", "001 1000 11 1  1 1 1", {.K = -1}, "...##... ...##... "},
      {"several rows in the last byte",
       "001 1000 11 1 0001 1 1 1",
       {.K = -1, .Rows = 4},
       "...##... ........ ........ ........ "},
      {"T.6 starts with black",
       "1  001 00110101 11 1  1 1 1",
       {.K = -1, .Rows = 3},
       "........ ##...... ##...... "},
      {"an inner run of no length joins its neighbours",
       "001 0111 0000110111 001 0111 11 1  1 1 1",
       {.K = -1, .Rows = 2},
       "....##.. ....##.. "},
      {"T.4 without EOL", "10011 1000 10 0111", {}, "........ ...###.. "},
      {"T.4 with EOL", EOL "10011" EOL "1000 10 0111" RTC, {}, "........ ...###.. "},
      {"T.4 with EOL asked for",
       EOL "10011" EOL "1000 10 0111" RTC,
       {.EndOfLine = true},
       "........ ...###.. "},
      {"T.4 with fill before EOL",
       "0000" EOL "10011 0000000" EOL "1000 10 0111" RTC,
       {.EndOfLine = true, .EncodedByteAlign = true},
       "........ ...###.. "},
      {"rows aligned to bytes",
       "10011 000 1000 10 0111 000000 10011",
       {.EncodedByteAlign = true, .Rows = 3},
       "........ ...###.. ........ "},
      {"mixed rows",
       EOL "1 1000 11 1000" EOL "0 1 011 1" EOL "1 10011" EOL "1" EOL "1",
       {.K = 4},
       "...##... ...###.. ........ "},
      {"mixed rows can't start with a two-dimensional one", EOL "0 1" EOL "1 10011", {.K = 4, .Rows = 5}, ""},
      {"a short row is filled with white",
       EOL "1000 10" EOL "10011" RTC,
       {.EndOfLine = true, .DamagedRowsBeforeError = 1},
       "...###.. ........ "},
      {"a long row is cut",
       EOL "1000 0010"
           "0111",
       {.Rows = 1},
       "...##### "},
      {"white is 1 unless told otherwise",
       "001 1000 11 1  0001 1",
       {.K = -1, .BlackIs1 = false},
       "###..### ######## "},
      {"missing rows repeat the last", "1000 10 0111" RTC, {.Rows = 3}, "...###.. ...###.. ...###.. "},
      {"without any data rows are white", "", {.Rows = 2}, "........ ........ "},
  };
  for (const auto& c : cases) {
    // Single bytes force a refill within codes, while 100 delivers the data at once; both must
    // give the same picture.
    for (const std::size_t chunk_size : {1, 100}) {
      CCITTFaxDecode filter = Decoder(Bits(c.bits), c.parameters, chunk_size);
      EXPECT_EQ(Picture(ReadAll(filter)), c.rows) << c.name << ", " << chunk_size;
      // Once drained, the filter must keep reporting the end instead of starting another row.
      EXPECT_EQ(filter.Process(), 0u) << c.name;
    }
  }
}

TEST(CCITTFaxDecode, StopsAfterDamagedRows) {
  // Each second row has a code that doesn't exist; the rest of the row is white.
  const ByteVector data = Bits(EOL "10011" EOL "1000 11 000000001" EOL "1000 10 0111" EOL
                                   "0111 11 000000001" EOL "10011" EOL "1000 10 000000001" EOL "10011" RTC);
  // The second, fourth and sixth rows are damaged. The limit counts them in total, though good
  // rows lie between: with 2 the sixth row is the third damaged one and ends the image, but is
  // itself still delivered up to its bad code and filled with white.
  const struct {
    std::int32_t K;
    bool EndOfLine;
    std::int32_t limit;
    const char* rows;
  } cases[] = {
      {0, true, 0, "........ ...##... "},
      {0, true, 2, "........ ...##... ...###.. ..##.... ........ ...###.. "},
      {0, true, 3, "........ ...##... ...###.. ..##.... ........ ...###.. ........ "},
      {0, false, 3, "........ ...##... "},  // The limit needs EOLs to find the next row.
  };
  for (const auto& c : cases) {
    CCITTFaxDecode filter =
        Decoder(data, {.K = c.K, .EndOfLine = c.EndOfLine, .DamagedRowsBeforeError = c.limit});
    EXPECT_EQ(Picture(ReadAll(filter)), c.rows) << c.limit;
  }
}

// One row with white and black runs of 1 to 63, then of 64, 128 and so on to 2560 pixels, written by another
// program.
TEST(CCITTFaxDecode, KnowsAllRunLengths) {
  const std::string_view hex =
      "0011d3f15bc3e2f1cc5a0870880a4070c13407d431502f58309c081819c40682e1b01837080a14017560609865240cb3"
      "01980419a060d0340d2360d4240d6261a4281a62a1a82c1aa2e1ac501ae520d8540da561b4581b65a0a8080aa0a0ac14"
      "0ae160c8a40caa60a4a80a6aa0484806e4a070b004eb2050b40b0b60b29405696058640b4660cc680cfb3503c3791a86"
      "406eb9a86486edcd416c3736350330dcdcd40d03764350350dd94d40d81bb41a81b437673502506ecc3502586ecd3502"
      "606ed23502686ed33503906ed43503986ed53503a06ed63503a86ed73503b06ed83503b86ed93502906eda3502986edb"
      "3502a06e983502a86e993502d06e9a3502d86ec1a8190374d9a8194370106a020370186a0303701a6a03437012350120"
      "dc04cd404c37014350140dc054d405437016350160dc05cd405c3701c3501c0dc074d40743701e3501e0dc07cd407c37";
  ByteVector data;
  for (std::size_t i = 0; i < hex.size(); i += 2)
    data.push_back(static_cast<std::uint8_t>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));

  std::vector<bool> expected;
  for (int i = 1; i <= 103; ++i) {
    // From 64 on the runs grow in steps of 64: i = 64 gives 64 and i = 103 gives 40 * 64 = 2560.
    const int run = i < 64 ? i : (i - 63) * 64;
    expected.insert(expected.end(), run, false);
    expected.insert(expected.end(), run, true);
  }
  CCITTFaxDecode filter = Decoder(data, {.Columns = static_cast<std::int32_t>(expected.size()), .Rows = 1});
  const ByteVector row = ReadAll(filter);
  // The runs add up to 108992 pixels, or 13624 bytes. The size is asserted first because the loop
  // below indexes the row without checks.
  ASSERT_EQ(row.size(), (expected.size() + 7) / 8);
  // The highest bit is the leftmost pixel: pixel 10 is in byte 1 under the mask 0x20. The shift
  // binds more tightly than the &.
  for (std::size_t i = 0; i < expected.size(); ++i)
    ASSERT_EQ((row[i / 8] & 0x80 >> i % 8) != 0, expected[i]) << "pixel " << i;
}

TEST(CCITTFaxDecode, HandsBackWhatFollowsTheImage) {
  ByteVector data = Bits("001 1000 11 1  1 1 1");
  const std::string_view rest = "EI and much more than the decoder reads ahead";
  data.insert(data.end(), rest.begin(), rest.end());
  MemoryFilter source(data.size(), true);
  std::copy(data.begin(), data.end(), source.Begin());
  // Two rows without an end-of-block code: the decoder has to stop by count, after 13 bits, while
  // its input may already have been read further.
  CCITTFaxDecode filter(source.CreateInputIterator(), -1, false, false, 8, 2, false, true, 0);
  ReadAll(filter);
  // Must come after the last row is decoded and before the source is read, since it returns the
  // bytes that were fetched but not used. The unused bits of the last image byte don't come back,
  // so the rest starts at a whole byte.
  filter.Flush();
  const ByteVector left = ReadAll(*filter.GetAttachedFilter());
  EXPECT_EQ(std::string(left.begin(), left.end()), rest);
}

TEST(CCITTFaxDecodeHostile, ThrowsOnNegativeRuns) {
  // The second row starts with a change at 3. Code 0000010 then asks for 3 pixels left of the
  // change at 5, which is 2 and lies before the current position: 5 - 3 - 3 = -1.
  CCITTFaxDecode filter = Decoder(Bits("001 1000 11 1  1 0000010 1"), {.K = -1, .Rows = 9});
  // The intact first row must be handed out before the error is raised.
  EXPECT_EQ(filter.Size(), 1u);
  filter.Consume(1);
  try {
    filter.Size();
    ADD_FAILURE();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Bad stream");
    EXPECT_EQ(e.GetCondition(), "int(b1 - a0 - tab_entry->Param)>=0");
    EXPECT_EQ(e.GetFunction(), "flx::Filters::CCITTFaxDecode::Process");
  }
  // After the exception the filter counts as finished and doesn't throw again.
  EXPECT_EQ(filter.Size(), 0u);
}

TEST(CCITTFaxDecodeHostile, BoundsRuns) {
  std::string no_length = "001 ";
  // Horizontal mode with white 0 and black 0, thousands of times: the position never advances, so
  // the decoder needs its own way out.
  for (int i = 0; i < 5000; ++i) no_length += "00110101 0000110111 001 ";
  std::string endless;
  // The code for 2560 pixels, a million times: 2.56 billion in total, more than a signed 32-bit
  // sum can hold.
  for (int i = 0; i < 1000000; ++i) endless += "000000011111";
  for (const std::int32_t K : {-1, 0}) {
    for (const std::string& bits : {no_length, no_length.substr(4), endless, "001" + endless}) {
      CCITTFaxDecode filter = Decoder(Bits(bits), {.K = K, .Rows = 2}, 1000);
      EXPECT_EQ(ReadAll(filter).size(), 2u);
    }
  }
}

TEST(CCITTFaxDecodeHostile, BoundsSizes) {
  const struct {
    // Widths below 1 or above 2^20, and negative heights, give no output. The last case has rows
    // of 2^17 bytes and is stopped at 2^30 bytes, that is after 8192 rows.
    std::int32_t Columns, Rows;
    std::uint64_t size;
  } cases[] = {
      {0, 5, 0},          {-1, 5, 0}, {(1 << 20) + 1, 5, 0},
      {0x7FFFFFFF, 5, 0}, {8, -1, 0}, {1 << 20, 2000000000, std::uint64_t{1} << 30},
  };
  for (const auto& c : cases) {
    CCITTFaxDecode filter = Decoder({}, {.K = -1, .Columns = c.Columns, .Rows = c.Rows});
    std::uint64_t total = 0;
    // Consumes without copying, so a gigabyte of output is counted but not collected.
    for (; const std::uint64_t size = filter.Size(); total += size) filter.Consume(size);
    EXPECT_EQ(total, c.size) << c.Columns << " x " << c.Rows;
  }
}

TEST(CCITTFaxDecodeHostile, SurvivesNoise) {
  // The fixed seed makes a failing i repeatable.
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    ByteVector data(random() % 400);
    // Few ones make long codes and EOLs, many make vertical modes.
    for (std::uint8_t& byte : data)
      byte = static_cast<std::uint8_t>(i % 3 == 0   ? random()
                                       : i % 3 == 1 ? random() & random()
                                                    : random() | random());
    // K runs from -2 to 2, so the three coding schemes all occur. The high limit for damaged rows
    // keeps the decoder going through the noise.
    Parameters p{.K = i % 5 - 2,
                 .EndOfLine = i % 2 == 0,
                 .EncodedByteAlign = i % 7 == 0,
                 .Columns = static_cast<std::int32_t>(random() % 200 + 1),
                 .Rows = i % 50,
                 .DamagedRowsBeforeError = 1000};
    CCITTFaxDecode filter = Decoder(data, p, random() % 20 + 1);
    try {
      const std::size_t size = ReadAll(filter).size();
      // With a given number of rows the output is complete or empty: 17 columns and 4 rows make 3
      // * 4 = 12 bytes. With 0 rows any size is accepted.
      EXPECT_TRUE(p.Rows == 0 || size == 0 || size == (p.Columns + 7u) / 8 * p.Rows) << i;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), "Bad stream");
    }
  }
}

}  // namespace flx::Filters
