/*
 * Checks how the encoding of raw bytes is found, by a byte order mark where there is one and
 * otherwise by the pattern of the bytes. The second test feeds the marks from GetBOM back into
 * DetectBOM.
 */
#include "Common/Text/TextEncoding.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx {
namespace {

TEST(TextEncoding, Detects) {
  const struct {
    const char* name;
    std::vector<std::uint8_t> bytes;
    // Even codes below 10 mean a mark, the odd code after each the same encoding without one. FF
    // FE 00 00 must give 6, though its first two bytes alone give 2. A single stray zero in longer
    // text doesn't make it UTF-16.
    int encoding;
  } cases[] = {
      {"UTF-8 mark", {0xEF, 0xBB, 0xBF, 'A'}, 0},
      {"UTF-32LE mark, not UTF-16LE", {0xFF, 0xFE, 0, 0, 'A', 0, 0, 0}, 6},
      {"UTF-32BE mark", {0, 0, 0xFE, 0xFF}, 8},
      {"UTF-16LE mark", {0xFF, 0xFE}, 2},
      {"UTF-16BE mark", {0xFE, 0xFF, 0}, 4},
      {"ASCII", {'A', 'B'}, 1},
      {"cut UTF-8", {'A', 0xC3}, 1},
      {"all lengths of UTF-8", {0xC3, 0xA9, 0xE2, 0x82, 0xAC, 0xF0, 0x9F, 0x98, 0x80}, 1},
      {"Latin-1", {0xE9, 'A', 'B'}, 10},
      {"UTF-16LE", {'A', 0, 'B', 0}, 3},
      {"UTF-16BE", {0, 'A', 0, 'B'}, 5},
      {"UTF-16LE, Cyrillic", {0x1F, 4, 0x40, 4, 0x38, 4, ' ', 0, 0x3C, 4}, 3},
      {"UTF-16LE, Chinese", {0x2D, 0x4E, 0x87, 0x65, 0x57, 0x5B, '\n', 0}, 3},
      {"ASCII with a stray zero", {'B', 'e', 'l', 'e', 'g', ' ', '1', '\r', '\n', 0}, 1},
      {"Latin-1 with a stray zero", {'T', 0xFC, 'r', ' ', 'u', 'n', 'd', ' ', 'T', 'o', 'r', 0}, 10},
      {"UTF-32LE", {'A', 0, 0, 0, 'B', 0, 0, 0}, 7},
      {"UTF-32BE", {0, 0, 0, 'A'}, 9},
      {"UTF-32BE, cut", {0, 0, 0, 'A', 0}, 9},
      {"continuation bytes", {0x80, 0x81, 0x82, 0x83}, 10},
      {"one zero", {0}, 5},
      {"empty", {}, 10},
  };
  for (const auto& c : cases) EXPECT_EQ(static_cast<int>(DetectTextEncoding(c.bytes)), c.encoding) << c.name;
}

TEST(TextEncoding, MarksIdentifyTheirEncoding) {
  for (int code = 0; code <= 10; ++code) {
    const auto encoding = static_cast<TextEncoding>(code);
    // Codes 0, 2, 4, 6 and 8 have a mark; for the others the result must read as unknown.
    const bool marked = code % 2 == 0 && code < 10;
    EXPECT_EQ(DetectBOM(GetBOM(encoding)), marked ? encoding : TextEncoding::e_unknown) << code;
  }
}

}  // namespace
}  // namespace flx
