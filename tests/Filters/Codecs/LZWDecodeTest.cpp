/*
 * Checks the LZW decoder with a known example, with long data packed by an encoder written here,
 * and with impossible codes. Compress has to keep in step with the decoder's table, because both
 * must change the code width at the same code; early_change shifts that point by one. Pack writes
 * chosen codes without any table, so a test can give sequences that Compress would not.
 */
#include "Filters/Codecs/LZWDecode.h"

#include <gtest/gtest.h>

#include <map>

#include "Filters/BitStreamWriter.h"
#include "Filters/CodecTestTools.h"

namespace flx::Filters {
namespace {

ByteVector Decode(const ByteVector& input, int early_change = 1) {
  LZWDecode decoder(Source(input), early_change);
  return ReadAll(decoder);
}

// Codes of 9 bits.
ByteVector Pack(const std::vector<std::uint32_t>& codes) {
  // This leaves 1 to 8 zero bits after the codes, too few to be read as another code of 9 bits.
  ByteVector bytes(codes.size() * 9 / 8 + 1);
  BitStreamBufWriter writer(bytes.data(), 9);
  for (const std::uint32_t code : codes) writer.WriteBits(code);
  writer.Flush();
  return bytes;
}

// The text-book encoder. It clears the table before that is full.
ByteVector Compress(const ByteVector& input, unsigned early_change) {
  std::string bits;
  std::map<std::string, unsigned> table;
  unsigned next = 258, width = 9;
  const auto write = [&](unsigned code) {
    for (unsigned i = width; i-- > 0;) bits += static_cast<char>('0' + (code >> i & 1));
  };
  const auto code_of = [&](const std::string& s) {
    return s.size() == 1 ? static_cast<std::uint8_t>(s[0]) : table.at(s);
  };
  write(256);
  std::string sequence;
  for (const std::uint8_t byte : input) {
    const std::string longer = sequence + static_cast<char>(byte);
    if (longer.size() == 1 || table.count(longer)) {
      sequence = longer;
      continue;
    }
    write(code_of(sequence));
    // With early_change 1 codes grow to 10 bits when next reaches 512, with 0 when it reaches 513.
    table[longer] = next++;
    // The decoder is one entry behind.
    if (next - 1 + early_change == 1U << width) ++width;
    if (next == 4094) {
      // The clear code still has the old width; the reset to 9 bits applies after it.
      write(256);
      table.clear();
      next = 258, width = 9;
    }
    sequence = std::string(1, static_cast<char>(byte));
  }
  if (!sequence.empty()) write(code_of(sequence));
  // The last code adds no entry here, but the decoder still adds its outstanding one, which can
  // widen the end code.
  if (next + early_change == 1U << width) ++width;
  write(257);
  ByteVector bytes((bits.size() + 7) / 8);
  for (std::size_t i = 0; i < bits.size(); ++i) {
    if (bits[i] == '1') bytes[i / 8] |= static_cast<std::uint8_t>(0x80 >> i % 8);
  }
  return bytes;
}

// The example of the PDF standard.
TEST(LZW, DecodesTheStandardsExample) {
  EXPECT_EQ(Decode({0x80, 0x0B, 0x60, 0x50, 0x22, 0x0C, 0x0C, 0x85, 0x01}),
            (ByteVector{45, 45, 45, 45, 45, 65, 45, 45, 45, 66}));
}

TEST(LZW, DecodesLongData) {
  ByteVector plain(300000);
  std::uint32_t state = 1;
  for (std::uint8_t& byte : plain) {
    state = state * 1664525 + 1013904223;
    byte = static_cast<std::uint8_t>((state >> 28) * (state >> 31));
  }
  for (const unsigned early_change : {0, 1}) {
    EXPECT_EQ(Decode(Compress(plain, early_change), static_cast<int>(early_change)), plain) << early_change;
  }
  // In a run of one byte a new code is used right after its entry is made, before the decoder has
  // that entry.
  EXPECT_EQ(Decode(Compress(ByteVector(100000, 'x'), 1)), ByteVector(100000, 'x'));
}

TEST(LZWHostile, AnImpossibleCodeEndsTheData) {
  // After 256 and 65 the next free code is 258, which may refer to the entry being built, as in
  // the last case; 259 cannot exist yet and ends the data.
  const struct {
    const char* name;
    std::vector<std::uint32_t> codes;
    ByteVector output;
  } cases[] = {
      {"beyond the next code", {256, 65, 259, 66, 257}, {65}},
      {"no previous sequence", {256, 258, 65, 257}, {}},
      {"no previous sequence at the start", {258, 65, 257}, {}},
      {"only clears", {256, 256, 256}, {}},
      {"no end", {65, 258}, {65, 65, 65}},
  };
  for (const auto& c : cases) EXPECT_EQ(Decode(Pack(c.codes)), c.output) << c.name;
}

}  // namespace
}  // namespace flx::Filters
