/*
 * Decodes JBIG2 streams, both the examples of the standard and ones put together from segments,
 * and compares the resulting bitmaps. FromHex, Number, Segment, Page, Region and Join build the
 * bytes; Decode runs the filter and returns rows in which black is 1, while Fails tells whether
 * decoding throws and checks the exception. The arithmetic decoder is also tested on its own. The
 * hostile tests claim huge sizes, cut data off or change random bytes.
 */
#include "Filters/Bilevel/JBIG2Decode.h"

#include <gtest/gtest.h>

#include <random>

#include "Common/Exception.h"
#include "Filters/Bilevel/JBIG2Coder.h"
#include "Filters/BilevelTestTools.h"

namespace flx::Filters {

namespace {

// The examples of ITU-T T.88, H.1. The first page is made of prefix codes and fax data; the second looks the
// same but is coded arithmetically. The third has refined symbols and symbols made of others.
constexpr std::string_view s_shared_symbols =
    "000000000001000000001800010000000100000001E9CBF40026AF04BFF0782FE00040";
// Not complete by itself: the tests put the shared symbols in front of it or, for the second page,
// also pass them as globals.
constexpr std::string_view s_first_page =
    "000000013000010000001300000040000000380000000000000000010000000000020001010000001C000100000002000000"
    "02E5CDF80079E0841081F08210861079F000800000000307420002010000003100000025000000080000000400000001000C"
    "0900100000000501100000000000000000000000000000000C4007087041D0000000042700010000002C000000360000002C"
    "000000040000000B000126A071CEA7FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF8F0000000051001010000002D010404"
    "0000000F20D184611845F2F97C8F11C39E45F2F97D42850AAA84622FEEEC446222352A0A83B9DCEE77800000000617200501"
    "000000570000002000000024000000100000000F00010000000800000009000000000000000004000000AAAAAAAA80080080"
    "36D5556B5AD40040042EE952D2D2D28AA54A00200223E09524B4928A4A925492D24A292A4940040040000000073100010000"
    "0000";
constexpr std::string_view s_second_page =
    "000000083000020000001300000040000000380000000000000000010000000000090001020000001B080002FF0000000200"
    "0000024FE78C200E1DC7CF0111C4B26FFFAC0000000A07400009020000001F00000025000000080000000400000001000C08"
    "000000058D6E5A124085FFAC0000000B27000200000023000000360000002C000000040000000B000803FFFDFF02FEFEFE04"
    "EEED87FBCB2BFFAC0000000C1001020000001C0604040000000F90716B6D99A7AA497DF2E5481FDC68BC6E40BBFFAC000000"
    "0D17200C020000003E0000002000000024000000100000000F0002000000080000000900000000000000000400000087CB82"
    "1E66A414EB3C4A15FACCD6F3B16F4CEDBFA7BFFFAC0000000E31000200000000";
constexpr std::string_view s_third_page =
    "0000000F30000300000013000000250000000800000000000000000100000000001000010000000016080002FF0000000100"
    "0000014FE78D681B142F3FFFAC000000110021100300000020080202FFFFFFFFFF00000003000000024FE9D7D590C3B526A7"
    "FB6D14983FFFAC00000012072011030000002500000025000000080000000000000000008C1200000004A95C8BF4C37D966A"
    "28E5768FFFAC0000001331000300000000";
// 64 x 56 pixels in rows of 8 bytes, with black as 1, the form that Decode returns.
constexpr std::string_view s_picture =
    "000000000000000007878F0F0F00000008404880908000000807C88F90000000080848909000000008484F1090800000"
    "0787C80F8F00000000000800000000000000080000000000000000000000000000000000000000000FFFFFFFFFFFFFC0"
    "0FFFFFFFFFFFFFC00C000000000000C00C000000000000C00C000000022200C00C00026666EE00C00C000002666600C0"
    "0C000000000400C00C000000222200C00C0026666EEE00C00C000026666700C00C000000004400C00C000002222600C0"
    "0C006666EEEE00C00C000266667F00C00C000000044400C00C000022226600C00C00666EEEEE00C00C00266667FF00C0"
    "0C000000444600C00C000222266600C00C0066EEEEEF00C00C0066667FFF00C00C000004446600C00C002222666E00C0"
    "0C006EEEEEFF00C00C006667FFFF00C00C000044466600C00C00222666EF00C00C00EEEEEFFF00C00C00667FFFFF00C0"
    "0C000444666600C00C0022666EFF00C00C00EEEEFFFF00C00C0067FFFFFF00C00C004446666700C00C002666EFFF00C0"
    "0C00EEEFFFFF00C00C007FFFFFFF00C00C004466667F00C00C000000000000C00C000000000000C00FFFFFFFFFFFFFC0"
    "0FFFFFFFFFFFFFC00000000000000000";

// Two digits make a byte; a single digit left at the end is ignored.
ByteVector FromHex(std::string_view text) {
  ByteVector bytes;
  for (std::size_t i = 0; i + 1 < text.size(); i += 2)
    bytes.push_back(static_cast<std::uint8_t>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16)));
  return bytes;
}

ByteVector Join(std::initializer_list<ByteVector> parts) {
  ByteVector all;
  for (const ByteVector& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

// Big-endian, as JBIG2 stores its numbers: 0x01020304 becomes 01 02 03 04.
ByteVector Number(std::uint32_t value) {
  return {static_cast<std::uint8_t>(value >> 24), static_cast<std::uint8_t>(value >> 16),
          static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
}

// Marks a page height or segment length that is known only later. Elsewhere it simply serves as
// the largest possible number.
constexpr std::uint32_t s_unknown = 0xFFFFFFFF;

// Writes the short header: the number, the type, the count of referred segments in the top three
// bits of a byte (one gives 0x20), their numbers in one byte each, page 1 and the length. A size
// other than 0 replaces the real length, which lets a test claim an unknown one.
ByteVector Segment(std::uint8_t number, std::uint8_t type, const ByteVector& referred, const ByteVector& data,
                   std::uint32_t size = 0) {
  return Join({Number(number),
               {type, static_cast<std::uint8_t>(referred.size() << 5)},
               referred,
               {1},
               Number(size ? size : static_cast<std::uint32_t>(data.size())),
               data});
}

// Takes segment number 0, so the other segments of a test start at 1. The two zeros after the
// height are the resolutions; the flags contain the page's default colour, where 4 means black.
ByteVector Page(std::uint32_t width, std::uint32_t height, std::uint8_t flags = 0) {
  return Segment(0, 48, {}, Join({Number(width), Number(height), Number(0), Number(0), {flags, 0, 0}}));
}

// The 17 bytes that start the data of a region segment; op says how its pixels are combined with
// the page.
ByteVector Region(std::uint32_t width, std::uint32_t height, std::uint32_t x, std::uint32_t y,
                  std::uint8_t op) {
  return Join({Number(width), Number(height), Number(x), Number(y), {op}});
}

// White 4 and black 4 in T.6.
const ByteVector s_half_black_row = {0x01, 0b00110110, 0b11000000};

// An empty globals vector means that the filter gets no globals at all, not an empty source.
ByteVector Decode(const ByteVector& data, std::uint32_t width, std::uint32_t height,
                  const ByteVector& globals = {}) {
  JBIG2Decode filter(Source(data), globals.empty() ? nullptr : Source(globals), width, height);
  ByteVector rows = ReadAll(filter);
  EXPECT_EQ(filter.Process(), 0u);
  // The filter delivers white as 1. Flipping the bits makes black 1, as in the expected pictures
  // and in Picture.
  for (std::uint8_t& byte : rows) byte = ~byte;
  return rows;
}

// Asking for the size is enough to start the decoding, so nothing needs to be read. Returns true
// just for the expected exception, after checking that the filter then reports its end; an
// exception of another type would leave the function and fail the test.
bool Fails(const ByteVector& data, std::uint32_t width = 8, std::uint32_t height = 8) {
  JBIG2Decode filter(Source(data, 1000), nullptr, width, height);
  try {
    filter.Size();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "An error occurred while decoding JBIG2 stream");
    EXPECT_EQ(e.GetCondition(), "m_dec_ok");
    EXPECT_EQ(e.GetFunction(), "flx::Filters::JBIG2Decode::Process");
    EXPECT_EQ(filter.Size(), 0u);
    return true;
  }
  return false;
}

}  // namespace

// The test sequence of T.88, H.2.
TEST(JBIG2Decode, DecodesArithmeticCode) {
  const ByteVector coded = FromHex("84C73BFCE1A1430402200000410DBB86F4317FFF88FF37471ADB6ADFFFAC");
  const ByteVector expected = FromHex("00020051000000C00352872AAAAAAAAA82C02000FCD79EF6BF7FED904F46A3BF");
  JBIG2::ArithmeticDecoder decoder(coded);
  // One context serves all 256 decisions. The decoder adapts it after each bit, so resetting it
  // within the loop would change the result.
  std::uint8_t context = 0;
  ByteVector decoded;
  for (int i = 0; i < 256; ++i) {
    // Starts a new byte before every eighth bit, the first one included, so back() below is valid.
    // Bits fill a byte from the top.
    if (i % 8 == 0) decoded.push_back(0);
    decoded.back() = static_cast<std::uint8_t>(decoded.back() << 1 | decoder.Decode(context));
  }
  EXPECT_EQ(decoded, expected);
}

TEST(JBIG2Decode, DecodesStandardExamples) {
  const ByteVector shared = FromHex(s_shared_symbols);
  const ByteVector expected = FromHex(s_picture);
  EXPECT_EQ(Decode(Join({shared, FromHex(s_first_page)}), 64, 56), expected);
  EXPECT_EQ(Decode(Join({shared, FromHex(s_second_page)}), 64, 56), expected);
  // The shared symbols must work in front of the page and equally as a separate globals stream.
  EXPECT_EQ(Decode(FromHex(s_second_page), 64, 56, shared), expected);
  EXPECT_EQ(Decode(FromHex(s_third_page), 37, 8),
            FromHex("7878F0F0F08404880908807C88F90080848909008484F10908787C80F8F000008000000000800000"));
  // A stream embedded in a PDF has no file header; one that is present anyway must be skipped.
  const ByteVector file_header = FromHex("974A42320D0A1A0A0100000003");
  EXPECT_EQ(Decode(Join({file_header, shared, FromHex(s_first_page)}), 64, 56), expected) << "a whole file";
}

TEST(JBIG2Decode, GivesUpWhenCancelled) {
  JBIG2Decode decoder(Source(FromHex(s_third_page), 1000), nullptr, 37, 8);
  // Already set before decoding starts, so the first check has to end the work. The decoder gets a
  // pointer, hence the flag must exist during the call to Size.
  const std::atomic<bool> cancel = true;
  decoder.SetCancelFlag(&cancel);
  EXPECT_THROW(decoder.Size(), Common::Exception);
}

// With its 12 adaptive pixels in their usual places, the extended pattern knows the same pixels as the plain
// one.
TEST(JBIG2Decode, KnowsTheExtendedPattern) {
  const ByteVector region = Region(54, 44, 0, 0, 0);
  const ByteVector code = FromHex("04EEED87FBCB2BFFAC");
  const ByteVector plain = Segment(1, 38, {}, Join({region, FromHex("0803FFFDFF02FEFEFE"), code}));
  // The same code bytes serve both patterns. Contexts start out equal, so numbering the same
  // pixels in another order doesn't alter the decoded bits.
  const ByteVector extended =
      Segment(1, 38, {}, Join({region, FromHex("18FE0000FEFEFFFFFE01FE02FFFD00FC0002FE03FFFEFEFDFF"), code}));
  const ByteVector page = Decode(Join({Page(54, 44), plain}), 54, 44);
  // Makes sure that there is a picture: two blank pages would be equal as well.
  EXPECT_EQ(page[0], 0xFF);
  EXPECT_EQ(Decode(Join({Page(54, 44), extended}), 54, 44), page);
}

TEST(JBIG2Decode, CombinesRegionsWithThePage) {
  const struct {
    // The operators are 0 or, 1 and, 2 xor, 3 xnor and 4 replace. At x = 2 the row's white part
    // covers columns 2 to 5 and its black part 6 and 7; the rest is cut off. With xnor on a white
    // page, white meets white and turns black, which gives ..####.. there.
    std::uint8_t op, page_flags;
    const char* rows;
  } cases[] = {
      // A row with a black right half painted at x = 2, below a row of the page's own colour.
      {0, 0, "........ ......## "}, {0, 4, "######## ######## "}, {1, 0, "........ ........ "},
      {1, 4, "######## ##....## "}, {2, 4, "######## ######.. "}, {3, 0, "........ ..####.. "},
      {4, 4, "######## ##....## "},
  };
  for (const auto& c : cases) {
    const ByteVector region = Segment(1, 38, {}, Join({Region(8, 1, 2, 1, c.op), s_half_black_row}));
    EXPECT_EQ(Picture(Decode(Join({Page(8, 2, c.page_flags), region}), 8, 2)), c.rows)
        << int{c.op} << ' ' << int{c.page_flags};
  }
}

TEST(JBIG2Decode, FindsSizesWhileDecoding) {
  // The page grows with its stripes; the region's size is only known at its end, after a marker.
  const ByteVector region = Join({Region(8, 100, 0, 1, 0), s_half_black_row, {0, 0}, Number(1)});
  // The region claims 100 rows, but the number after its end marker reduces them to 1. The stripe
  // then ends at row 2, so the page has grown when the last region is painted at row 3. The fifth
  // row lies beyond the page and is white.
  const ByteVector data =
      Join({Page(8, s_unknown), Segment(1, 38, {}, region, s_unknown), Segment(2, 50, {}, Number(2)),
            Segment(3, 38, {}, Join({Region(8, 1, 0, 3, 0), s_half_black_row}))});
  EXPECT_EQ(Picture(Decode(data, 8, 5)), "........ ....#### ........ ....#### ........ ");
}

TEST(JBIG2Decode, KeepsTheImageSize) {
  const ByteVector region = Segment(1, 38, {}, Join({Region(8, 1, 0, 0, 0), s_half_black_row}));
  // The size passed to the filter decides, not the page's. 20 pixels need 3 bytes a row, and what
  // the page doesn't cover stays white.
  EXPECT_EQ(Decode(Join({Page(8, 1), region}), 20, 2), (ByteVector{0x0F, 0, 0, 0, 0, 0})) << "smaller page";
  // Cut to 6 pixels, ....#### becomes ....##, and the two unused bits are cleared: 0x0C.
  EXPECT_EQ(Decode(Join({Page(80, 10), region}), 6, 1), (ByteVector{0x0C})) << "larger page";
}

TEST(JBIG2Decode, PlacesSymbolsByTheirCorners) {
  // One symbol of 3 x 2 pixels, all black but for two below.
  const ByteVector dictionary = Segment(1, 0, {},
                                        Join({{0, 1},
                                              Number(1),
                                              Number(1),
                                              Bits("10 1110000 111111 00000"),
                                              {0xE0, 0x80},
                                              Bits("00000 00001")}));
  // Two instances in strip 3, at 1 and one pixel after the first one's end.
  ByteVector codes = Bits("0000 0001" + std::string(33 * 4, '0') + "0");
  const ByteVector instances = Bits("0 1100 00 0000001 0 00 1 0 01");
  const struct {
    // Bits 4 and 5 choose the corner that is placed: 0 bottom left, 1 top left, 2 bottom right, 3
    // top right. Bit 6 swaps the axes, so strip 3 is column 3 and the instances follow each other
    // downwards. With 0x00 the symbol's bottom is on row 3, with 0x10 its top; with 0x40 its left
    // edge is in column 3, with 0x60 its right one.
    std::uint8_t flags;
    const char* rows;
  } cases[] = {
      {0x00, "........ ........ .######. .#..#... ........ ........ "},
      {0x10, "........ ........ ........ .######. .#..#... ........ "},
      {0x20, "........ ........ .######. .#..#... ........ ........ "},
      {0x30, "........ ........ ........ .######. .#..#... ........ "},
      {0x40, "........ ...###.. ...#.... ...###.. ...#.... ........ "},
      {0x50, "........ ...###.. ...#.... ...###.. ...#.... ........ "},
      {0x60, "........ .###.... .#...... .###.... .#...... ........ "},
      {0x70, "........ .###.... .#...... .###.... .#...... ........ "},
  };
  for (const auto& c : cases) {
    // Refers to segment 1, the dictionary. The lowest flag bit, set for each case, selects prefix
    // codes, in which the tables and instances above are written.
    const ByteVector text = Segment(2, 6, {1},
                                    Join({Region(8, 6, 0, 0, 0),
                                          {0, static_cast<std::uint8_t>(c.flags | 1), 0, 0},
                                          Number(2),
                                          codes,
                                          instances}));
    EXPECT_EQ(Picture(Decode(Join({Page(8, 6), dictionary, text}), 8, 6)), c.rows) << int{c.flags};
  }
}

TEST(JBIG2DecodeHostile, RefusesBadPages) {
  const ByteVector region = Join({Region(8, 1, 0, 0, 0), s_half_black_row});
  const ByteVector good = Join({Page(8, 8), Segment(1, 38, {}, region)});
  // Shows that the stream decodes at a proper size, so the failures below come from the sizes
  // alone.
  EXPECT_FALSE(Fails(good));
  EXPECT_TRUE(Fails(good, 0, 8));
  EXPECT_TRUE(Fails(good, 8, 0));
  // 8192 bytes a row times 524288 rows is 2^32 bytes, which would wrap to 0 in 32 bits.
  EXPECT_TRUE(Fails(good, 0x10000, 0x80000));
  EXPECT_TRUE(Fails(good, 0xFFFFFFFF, 0xFFFFFFFF));
  EXPECT_TRUE(Fails({}));
  EXPECT_TRUE(Fails(Segment(1, 38, {}, region))) << "no page";
  EXPECT_TRUE(Fails(Page(0xFFFFFFFE, 0xFFFFFFFE)));
  EXPECT_TRUE(Fails(Page(80000, 80000))) << "800 MB for a tiny picture";
  EXPECT_TRUE(Fails(Join(
      {Page(8, 8), Segment(1, 38, {}, Join({Region(s_unknown, s_unknown, 0, 0, 0), s_half_black_row}))})));
  // The last row of the stripe has the highest 32-bit number, so one more for the height would
  // wrap to 0.
  EXPECT_TRUE(Fails(Join({Page(8, s_unknown), Segment(1, 50, {}, Number(s_unknown))}))) << "endless stripes";
  // The highest pattern index is given, so the count is one more and would also wrap.
  EXPECT_TRUE(Fails(Join({Page(8, 8), Segment(1, 16, {}, Join({{0, 255, 255}, Number(s_unknown)}))})))
      << "patterns";
  EXPECT_TRUE(Fails(
      Join({Page(8, 8), Segment(1, 0, {}, Join({{8, 0, 2, 255}, Number(s_unknown), Number(s_unknown)}))})))
      << "symbols";
  const ByteVector tall = Join({Region(0, 100'000'000, 0, 0, 0), s_half_black_row});
  // Type 36 is an intermediate region that has to be kept as a bitmap, so its claimed size matters
  // even if the width is 0.
  EXPECT_TRUE(Fails(Join({Page(8, 8), Segment(1, 36, {}, tall)}))) << "rows without pixels";
  // Type 38 is painted onto the page at once, so rows below the page's 8 don't count against it.
  EXPECT_FALSE(Fails(Join({Page(8, 8), Segment(1, 38, {}, tall)}))) << "rows below the page";
  EXPECT_TRUE(Fails(Join({Page(8, 8), Segment(1, 16, {}, Join({{0, 1, 1}, Number(2'000'000), {0}}))})))
      << "millions of patterns";
  const ByteVector large =
      Join({Region(20000, 20000, 0, 0, 0), {8, 3, 255, 253, 255, 2, 254, 254, 254, 255, 172}});
  // 20000 x 20000 pixels would have to be kept for a page of 8 x 8.
  EXPECT_TRUE(Fails(Join({Page(8, 8), Segment(1, 36, {}, large)}))) << "400 million pixels for 64";
}

TEST(JBIG2DecodeHostile, KeepsWhatWasPaintedBeforeTheDamage) {
  const ByteVector region = Join({Region(8, 1, 0, 0, 0), s_half_black_row});
  // A symbol dictionary that breaks off within its header, so decoding fails after the region has
  // been painted.
  const ByteVector symbols = Segment(2, 0, {}, {8, 0, 2, 255});
  JBIG2Decode filter(Source(Join({Page(8, 2), Segment(1, 38, {}, region), symbols})), nullptr, 8, 2);
  // Raw filter output, with white as 1: the half black row is 0xF0, the untouched one 0xFF. No
  // exception comes here, so HasFailed is the way to learn of the damage.
  EXPECT_EQ(ReadAll(filter), (ByteVector{0xF0, 0xFF}));
  EXPECT_TRUE(filter.HasFailed());
}

// An encoder may leave out any number of pairs 7F FF before the marker (T.88, E.2.9).
TEST(JBIG2Decode, DecodesAllRowsThatAMarkerStandsFor) {
  const auto decode = [](int pair_count) {
    ByteVector region = Join({Region(400, 400, 0, 0, 0), {0, 3, 255, 253, 255, 2, 254, 254, 254}, {255}});
    // The pairs go between the 255 and the 172 of the end marker, so the code reads FF 7F FF ...
    // 7F FF AC and still ends with a proper marker.
    for (int i = 0; i < pair_count; ++i) region.insert(region.end(), {127, 255});
    region.push_back(172);
    return Decode(Join({Page(400, 400), Segment(1, 38, {}, region)}), 400, 400);
  };
  // Compared with == inside EXPECT_TRUE, so a failure doesn't print two pictures of 20000 bytes.
  EXPECT_TRUE(decode(0) == decode(10000));
}

// A few bytes of arithmetic code can stand for any number of white pixels, but not for hundreds of megabytes.
TEST(JBIG2DecodeHostile, StopsAfterTheData) {
  // The region stands for 200 MB of pixels, while the page has 64. It must end without an error
  // and without decoding all its rows.
  const ByteVector region =
      Join({Region(40000, 40000, 0, 0, 0), {0, 3, 255, 253, 255, 2, 254, 254, 254}, {0, 0, 255, 172}});
  EXPECT_FALSE(Fails(Join({Page(8, 8), Segment(1, 38, {}, region)})));
}

TEST(JBIG2DecodeHostile, SurvivesNoise) {
  std::mt19937 random(1);
  const ByteVector pages[] = {Join({FromHex(s_shared_symbols), FromHex(s_first_page)}),
                              Join({FromHex(s_shared_symbols), FromHex(s_second_page)}),
                              FromHex(s_third_page)};
  int failures = 0;
  for (int i = 0; i < 300; ++i) {
    ByteVector data = pages[i % 3];
    // Changes one to four bytes; two of them may hit the same place.
    for (int changes = 1 + i % 4; changes > 0; --changes)
      data[random() % data.size()] = static_cast<std::uint8_t>(random());
    // Every fifth stream is also cut, possibly to nothing. The remainder is taken before resizing,
    // so it is never a division by zero.
    if (i % 5 == 0) data.resize(random() % data.size());
    failures += Fails(data, 64, 56);
  }
  // A damaged stream may still decode, so single results aren't checked. At least one failure
  // proves that the changes reach the error path.
  EXPECT_GT(failures, 0);
}

}  // namespace flx::Filters
