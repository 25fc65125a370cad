/*
 * Checks how UTFEncodingFilter finds the encoding of a text and cuts the text into chunks without
 * splitting a character. Detection calls DetectEncoding until it returns 0, records the sizes, and
 * only then asks for the result. ReadChunk is tested apart from that, with the encoding given by
 * the caller. Encodings appear as plain numbers in the tables, where the case names tell which
 * text belongs to them.
 */
#include "Filters/Codecs/UTFEncodingFilter.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Filters {
namespace {

using Sizes = std::vector<std::size_t>;

std::string UTF16(std::u16string_view text, bool big_endian) {
  std::string bytes;
  for (const char16_t unit : text) {
    const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit);
    bytes += {big_endian ? high : low, big_endian ? low : high};
  }
  return bytes;
}

std::string Repeat(std::size_t count, char letter) { return std::string(count, letter); }

// A text file, its reader, and what its detection returned step by step.
struct Detection {
  explicit Detection(const std::string& text) : bytes(Bytes(text)), source(bytes), reader(source) {
    while (const std::size_t size = reader.DetectEncoding()) sizes.push_back(size);
    // Read after the loop because a later chunk can change the answer, as ASCII followed by UTF-16
    // does.
    encoding = static_cast<int>(reader.GetEncoding());
  }

  // Members are initialised in this order: source is built from bytes and reader from source, so
  // the three must not be rearranged.
  std::vector<std::uint8_t> bytes;
  ExtBufInputFilter source;
  UTFEncodingFilter reader;
  Sizes sizes;
  int encoding;
};

std::string FailureOf(const std::string& text) {
  try {
    Detection detection(text);
  } catch (const Common::Exception& e) {
    return e.GetFunction() + "|" + e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

TEST(UTFEncodingFilter, DetectsTheEncoding) {
  using namespace std::string_literals;
  const std::u16string letters(4095, u'a');
  // A chunk of 8192 bytes grows until its last character is whole: 8191 letters and both bytes of
  // \xC3\xA9 make 8193. A mark settles the encoding without a step, and detection can stop before
  // the end of the text, as in the binary case. The s suffix keeps zeros that would end a plain
  // literal.
  const struct {
    const char* name;
    std::string text;
    int encoding;
    Sizes sizes;
  } cases[] = {
      {"UTF-8 mark",
       "\xEF\xBB\xBF"
       "A",
       0,
       {}},
      {"UTF-32LE mark", "\xFF\xFE\0\0A\0\0\0"s, 6, {}},
      {"empty", "", 10, {}},
      {"ASCII", Repeat(10000, 'a'), 1, {8192, 1808}},
      {"UTF-8 cut by the chunk", Repeat(8191, 'a') + "\xC3\xA9" + Repeat(1807, 'a'), 1, {8193, 1807}},
      {"UTF-8 with a zero, cut", Repeat(8190, 'a') + "\0\xC3\xA9"s + Repeat(1807, 'a'), 1, {8193, 1807}},
      {"UTF-16LE cut", UTF16(letters + u"\U0001F600aa", false), 3, {8194, 4}},
      {"UTF-16BE cut", UTF16(letters + u"\U0001F600aa", true), 5, {8194, 4}},
      {"UTF-16BE whose bytes look like surrogates", UTF16(u"a\u00DF\u00DFbcdef", true), 5, {16}},
      {"UTF-32LE", "A\0\0\0B\0\0\0"s, 7, {8}},
      {"ASCII, then UTF-16", Repeat(8192, 'a') + UTF16(letters + letters + letters, false), 3, {8192, 8192}},
      {"ASCII, then zeros", Repeat(8192, 'a') + Repeat(9000, '\0'), 9, {8192, 8192}},
      {"binary", "\0\0\xFF\xFF"s + Repeat(9000, '\x90'), 10, {8192}},
  };
  for (const auto& c : cases) {
    const Detection detection(c.text);
    EXPECT_EQ(detection.encoding, c.encoding) << c.name;
    EXPECT_EQ(detection.sizes, c.sizes) << c.name;
  }
}

TEST(UTFEncodingFilter, ThrowsOnMalformedTextHostile) {
  // \xE9 announces two more bytes, but a space follows.
  EXPECT_EQ(
      FailureOf("caf\xE9 au lait"),
      "flx::Uni::CodePoint_from_UTF8_Multi|!( (inUnit & UInt8(0xC0)) != UInt8(0x80) )|Invalid UTF8 data");
  // In this case and the next the input ends inside a character: after 2 of 3 bytes, then after a
  // high surrogate.
  EXPECT_EQ(FailureOf("abc\xE2\x82"),
            "flx::Filters::UTFEncodingFilter::CorrectBufferUTF8|next != -1|I don't think it is possible");
  EXPECT_EQ(FailureOf(UTF16(u"abcdef", false) + "\x3D\xD8"),
            "flx::Filters::UTFEncodingFilter::CorrectBufferUTF16|next != -1|I don't think it is possible");
}

TEST(UTFEncodingFilter, ReadsWholeCharacters) {
  const std::u16string letters(511, u'a');
  const std::u16string utf16 = letters + u"\U0001F600\u00DFz";
  // A hint of 1025 becomes 1026, or 1028 for UTF-32, and 0 acts as 1024. A character cut at that
  // point is completed, so 1022 letters and a 4-byte character make 1026.
  const struct {
    const char* name;
    std::string text;
    int encoding;
    std::size_t hint;
    Sizes sizes;
  } cases[] = {
      {"UTF-8", Repeat(1022, 'a') + "\xF0\x9F\x98\x80z", 1, 0, {1026, 1}},
      {"UTF-16LE", UTF16(utf16, false), 3, 1023, {1026, 4}},
      {"UTF-16BE", UTF16(utf16, true), 4, 1024, {1026, 4}},
      {"odd hint", Repeat(3000, 'a'), 0, 1025, {1026, 1026, 948}},
      {"UTF-32", Repeat(3000, 'a'), 8, 1025, {1028, 1028, 944}},
      {"unknown", "abc", 10, 0, {}},
  };
  for (const auto& c : cases) {
    const std::vector<std::uint8_t> bytes = Bytes(c.text);
    ExtBufInputFilter source(bytes);
    UTFEncodingFilter reader(source);
    std::vector<std::uint8_t> chunk;
    std::string text;
    Sizes sizes;
    while (const std::size_t size = reader.ReadChunk(chunk, static_cast<TextEncoding>(c.encoding), c.hint)) {
      sizes.push_back(size);
      // The joined chunks must equal the input, so no byte may be lost or delivered twice at a
      // cut.
      text.append(chunk.begin(), chunk.end());
    }
    EXPECT_EQ(sizes, c.sizes) << c.name;
    EXPECT_EQ(text, c.encoding == 10 ? "" : c.text) << c.name;
  }
}

}  // namespace
}  // namespace flx::Filters
