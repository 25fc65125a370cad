/*
 * Checks how a char map is picked, how one member is cut out of a TrueType collection, and which
 * names mark a tricky font. The fonts are built in memory, and the tests patch them at fixed
 * offsets: in a collection of one font the member starts at byte 16, and its table records start
 * at byte 28 and take 16 bytes each. A record holds tag, checksum, offset and length, 4 bytes
 * apiece.
 */
#include "FontSupport/FontCommon.h"

#include <gmock/gmock.h>

#include "Common/HexBytes.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "FontSupport/TestFonts.h"

namespace flx::FontSupport {
namespace {

using PDF::GetFailure;
using PDF::SmallTrueType;

TEST(CharMaps, TheOneClosestToUnicodeIsFound) {
  const struct {
    std::vector<std::pair<int, int>> maps;
    int index;
    // Of two (3, 10) maps the first wins, at index 1, but of two (3, 1) maps the last does, at
    // index 2. Without a usable map the index is 0 as well, so only the kind tells the two results
    // apart.
    CharMapKind kind;
  } cases[] = {
      {{{3, 1}, {3, 10}, {3, 10}}, 1, e_windows_ucs4},
      {{{3, 1}, {0, 3}, {3, 1}}, 2, e_windows_unicode},
      {{{3, 2}, {3, 4}, {3, 3}}, 1, e_windows_big5},
      {{{3, 0}, {0, 3}, {1, 0}}, 0, e_windows_symbol},
      {{{1, 0}, {0, 1}}, 1, e_unicode_platform},
      {{{3, 6}, {1, 0}}, 1, e_mac_roman},
      {{{1, 1}, {3, 6}}, 0, e_no_char_map},
  };
  for (const auto& c : cases) {
    SmallTrueType font;
    for (const auto& [platform, encoding] : c.maps)
      font.char_maps.emplace_back(platform, encoding).glyphs['A'] = 2;
    const std::string bytes = font.Build();
    CharMapKind kind;
    EXPECT_EQ(FindUnicodeCharMap(FT::GetGlobalFreeTypeLibrary().OpenMemoryFace(BytesOf(bytes)).get(), kind),
              c.index);
    EXPECT_EQ(kind, c.kind);
  }
}

TEST(TrueTypeCollection, GivesAMemberWithChecksums) {
  const std::string second = SmallTrueType{.glyph_count = 5}.Build();
  std::vector<std::uint8_t> font;
  ExtractTtfFromTtc(BytesOf(MakeCollection({SmallTrueType().Build(), second})), font, 1);
  ASSERT_EQ(font.size(), second.size());
  // The third table is "hhea", of 36 bytes: 0x00010000 + 0x0640FE70 + 5.
  EXPECT_THAT(std::span(font).subspan(12 + 2 * 16, 8),
              testing::ElementsAreArray(HexBytes("68686561 0641FE75")));
  // The built font has zeros for checksums. Clearing those of the extracted font lets the
  // comparison cover the other bytes, table offsets included.
  for (int table = 0; table < second[5]; ++table) std::fill_n(&font[12 + 16 * table + 4], 4, 0);
  EXPECT_EQ(font, TextBytes(second));
  // The sum wraps at 32 bits and a last partial word is filled up with zeros: FFFFFFFF + 3 gives
  // 2, and 01 counts as 01000000.
  EXPECT_EQ(CalcTableChecksum(HexBytes("FFFFFFFF 00000003 01")), 0x01000002);

  std::string with_cff_outlines = MakeCollection({SmallTrueType().Build()});
  ExtractTtfFromTtc(BytesOf(with_cff_outlines.replace(16, 4, "OTTO")), font, 0);
  EXPECT_EQ(std::string(font.begin(), font.begin() + 4), "OTTO");
}

TEST(TrueTypeCollectionHostile, IsRefused) {
  const std::string good = MakeCollection({SmallTrueType().Build()});
  const auto changed = [&](std::size_t offset, const std::string& bytes) {
    return std::string(good).replace(offset, bytes.size(), bytes);
  };
  std::string overlapping = good;
  // Each table fits in the data by itself, but the three together claim three times its size.
  for (int table = 0; table < 3; ++table)
    overlapping.replace(28 + 16 * table + 8, 8, PDF::Words({0, 0, 0, good.size()}));
  const std::string not_found = "Error: Did not find desired font in TTC data";
  const struct {
    const char* name;
    std::string data;
    // The count case asks for 0x40000000 because 4 times that wraps to 0 in 32 bits, which would
    // lead back to the first member's offset.
    std::uint32_t index;
    std::string message;
  } cases[] = {
      {"empty", "", 0, "Font data does not have the TTCF tag."},
      {"version", changed(5, "\3"), 0, "TTC font data is in an unsupported version."},
      {"index", good, 1, not_found},
      {"count", changed(8, "\xFF\xFF\xFF\xFF"), 0x40000000, not_found},
      {"member's offset", changed(12, "\xFF\xFF\xFF\xF8"), 0, not_found},
      {"table count", changed(20, "\xFF\xFF"), 0, not_found},
      {"table length", changed(28 + 12, "\xFF\xFF\xFF\xFF"), 0, not_found},
      {"overlapping tables", overlapping, 0, not_found},
  };
  for (const auto& c : cases) {
    // The 7 shows that a failed call leaves the caller's bytes alone.
    std::vector<std::uint8_t> font = {7};
    EXPECT_EQ(GetFailure([&] { ExtractTtfFromTtc(BytesOf(c.data), font, c.index); }), c.message) << c.name;
    EXPECT_THAT(font, testing::ElementsAre(7)) << c.name;
  }
}

TEST(TrickyFonts, AreKnownByPartOfTheirName) {
  EXPECT_TRUE(IsTrickyFontName("ABCDEF+PMingLiU-Bold"));
  EXPECT_FALSE(IsTrickyFontName("mingliu"));
  EXPECT_FALSE(IsTrickyFontName(nullptr));
}

}  // namespace
}  // namespace flx::FontSupport
