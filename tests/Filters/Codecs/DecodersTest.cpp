/*
 * Runs small tables of encoded input through the ASCII85, hexadecimal and run-length decoders, and
 * plain input through the Base64 encoder. Decoders pull from a ChunkSource whose windows default
 * to 7 bytes, so groups and runs can be cut in the middle; the encoder pushes into a memory sink
 * through Encode. The tables also fix what happens to input that ends early or goes on after its
 * end marker. The last test joins two sources.
 */
#include <gtest/gtest.h>

#include "Filters/ChainedFilter.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/ASCIIDecode.h"
#include "Filters/Codecs/Base64Encode.h"
#include "Filters/Codecs/RunLengthDecode.h"

namespace flx::Filters {
namespace {

template <class Decoder>
ByteVector DecodeText(const ByteVector& input, std::size_t chunk_size = 7) {
  Decoder decoder(Source(input, chunk_size));
  return ReadAll(decoder);
}

TEST(ASCII85, Decodes) {
  // A full group turns 5 digits into 4 bytes, and a last group of n characters gives n - 1 bytes,
  // so "DZ" gives "o" and a lone character nothing. Inside a group z counts as the digit 122 - 33
  // = 89.
  const struct {
    const char* name;
    std::string_view input;
    ByteVector output;
  } cases[] = {
      {"whole group", "87cUR~>", Bytes("Hell")},
      {"last group of 2 characters", "87cURDZ~>", Bytes("Hello")},
      {"last group of 4 characters", "87cURD]i,~>", Bytes("Hello W")},
      {"no end marker", "87cURDZ", Bytes("Hello")},
      {"white space in a group", " 8 7\ncU\tR D\fZ\r~>", Bytes("Hello")},
      {"z", "z~>", {0, 0, 0, 0}},
      {"z is a digit inside a group", "!!!!z~>", {0, 0, 0, 89}},
      {"a lone last character", "87cUR!~>", Bytes("Hell")},
      {"nothing after the end", "~>87cUR", {}},
      {"empty", "", {}},
      {"modulo 2^32", "uuuuu~>", {0x08, 0x78, 0x0E, 0xC4}},  // 85^5 - 1 - 2^32 is 142,085,828
  };
  for (const auto& c : cases) EXPECT_EQ(DecodeText<ASCII85Decode>(Bytes(c.input)), c.output) << c.name;
}

TEST(ASCII85, LeavesWhatFollowsTheEnd) {
  ASCII85Decode decoder(nullptr);
  // With a window of 100 bytes "rest" is already buffered when the end marker is met; after Flush
  // the attached filter must continue right behind the marker.
  decoder.AttachFilter(Source(Bytes("z~>rest"), 100));
  EXPECT_EQ(ReadAll(decoder).size(), 4U);
  decoder.Flush();
  EXPECT_EQ(ReadAll(*decoder.GetAttachedFilter()), Bytes("rest"));
}

TEST(ASCIIHex, Decodes) {
  // A missing second digit counts as 0, so a final 4 becomes 0x40.
  const struct {
    const char* name;
    ByteVector input, output;
  } cases[] = {
      {"both cases", Bytes("41 4a\n4A>42"), {0x41, 0x4A, 0x4A}},
      {"odd number of digits", Bytes("414>"), {0x41, 0x40}},
      {"no end marker", Bytes("414"), {0x41, 0x40}},
      {"another letter ends the data", Bytes("41G42>"), {0x41}},
      {"NUL ends the data", {'4', '1', 0, '4', '2'}, {0x41}},
  };
  for (const auto& c : cases) EXPECT_EQ(DecodeText<ASCIIHexDecode>(c.input), c.output) << c.name;
}

TEST(RunLength, Decodes) {
  // A length byte n below 128 copies the next n + 1 bytes; one above 128 repeats the next byte 257
  // - n times, so 255 gives 2 copies and 129 gives 128. Bytes missing from the input come out as
  // 255.
  const struct {
    const char* name;
    ByteVector input, output;
  } cases[] = {
      {"literal run", {1, 'a', 'b', 128}, {'a', 'b'}},
      {"one literal byte", {0, 'a', 128}, {'a'}},
      {"shortest repeat", {255, 'x', 128}, {'x', 'x'}},
      {"longest repeat", {129, 'x', 128}, ByteVector(128, 'x')},
      {"nothing after the end", {128, 0, 'a'}, {}},
      {"cut literal run", {3, 'a'}, {'a', 255, 255, 255}},
      {"cut repeat", {254}, {255, 255, 255}},
  };
  for (const auto& c : cases) EXPECT_EQ(DecodeText<RunLengthDecode>(c.input), c.output) << c.name;
}

TEST(RunLength, RunsCrossBuffers) {
  ByteVector input, output;
  for (int i = 0; i < 1000; ++i) {
    const auto byte = static_cast<std::uint8_t>(i);
    input.insert(input.end(), {157, byte, 2, 1, byte, 3});  // 100 times the byte, then three others
    output.insert(output.end(), 100, byte);
    output.insert(output.end(), {1, byte, 3});
  }
  EXPECT_EQ(DecodeText<RunLengthDecode>(input), output);
}

std::string ToBase64(const ByteVector& input, int line_length, std::uint64_t buf_size) {
  const ByteVector text = Encode(input, [&](auto sink) {
    return std::make_unique<Base64Encode>(std::move(sink), line_length, buf_size);
  });
  return {text.begin(), text.end()};
}

TEST(Base64, Encodes) {
  // A line is closed after the group with which it reaches the limit, so length 5 breaks after 8
  // characters. A shorter last line gets no newline.
  const struct {
    std::string_view input, output;
    int line_length = -1;
  } cases[] = {
      {"", ""},
      {"f", "Zg=="},
      {"fo", "Zm8="},
      {"foo", "Zm9v"},
      {"foobar", "Zm9vYmFy"},
      {"foobar", "Zm9v\nYmFy\n", 4},
      {"foobar", "Zm9vYmFy\n", 5},
      {"foobarf", "Zm9vYmFy\nZg==", 8},
  };
  for (const auto& c : cases) EXPECT_EQ(ToBase64(Bytes(c.input), c.line_length, 256), c.output) << c.output;
}

TEST(Base64, LinesDontDependOnTheBuffer) {
  const ByteVector input(58, 'f');  // 19 groups fill a line
  const std::string expected = ToBase64(input, 76, 256);
  // 19 groups are 57 bytes and 76 characters; the 58th byte starts a second line, so the newline
  // stands at index 76.
  EXPECT_EQ(expected.find('\n'), 76U);
  for (const std::uint64_t buf_size : {1, 2, 3, 4, 50}) EXPECT_EQ(ToBase64(input, 76, buf_size), expected);
}

TEST(Base64, TakesNoMoreAfterFlush) {
  Base64Encode encoder(std::make_unique<MemoryFilter>(0, false), -1, 256);
  FilterWriter writer(encoder);
  writer.WriteUChar('f');
  writer.Flush();
  EXPECT_EQ(encoder.Size(), 0U);
}

TEST(ChainedFilter, DeliversOneAfterTheOther) {
  const struct {
    std::string first, second;
  } cases[] = {
      {"ab", "cd"}, {"", "cd"}, {"ab", ""}, {"", ""}, {std::string(3000, 'x'), std::string(3000, 'y')}};
  for (const auto& c : cases) {
    const auto first = Source(Bytes(c.first)), second = Source(Bytes(c.second));
    // The chain gets plain pointers, so both sources stay owned here and must outlive it.
    ChainedFilter chained({first.get(), second.get()});
    EXPECT_EQ(ReadText(chained), c.first + c.second);
  }
}

}  // namespace
}  // namespace flx::Filters
