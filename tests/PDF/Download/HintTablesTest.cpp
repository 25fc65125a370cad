/*
 * Parses a small set of hint tables and checks the byte ranges and object numbers that come out.
 * Hints holds the bytes and the linearization parameters; a test changes some of them and calls
 * Read, which parses them afresh. Offsets in the tables leave out the hint stream of 1000 bytes at
 * 50, so 50 in the data means 1050 in the file.
 */
#include "PDF/Download/HintTables.h"

#include <gmock/gmock.h>

#include "Common/Exception.h"

namespace flx::PDF::Download {
namespace {

using Ranges = std::vector<ByteRange>;

// Three pages, of which the second and the third share one group and have thumbnails.
struct Hints {
  // The groups start at byte 41, the destinations at 67 and the thumbnails at 83, so a byte added
  // before one of these shifts it. The 0 is for the outline, which has no table here.
  HintTables Read() const { return {data, {41, 0, 67, 83}, params}; }

  LinearizationParams params{1'000'000'000, 3, 9, {{50, 1000}}};
  // clang-format off
  std::vector<std::uint8_t> data = {
      // Pages: at least 2 objects, at 50, at least 100 bytes.
      0,0,0,2, 0,0,0,50, 0,1, 0,0,0,100, 0,4, 0,0,0,0, 0,0, 0,0,0,0, 0,0, 0,1, 0,2, 0,0, 0,0,
      0b010'00000, 0x01, 0x20, 0b011'00000, 0b01'01'0000,
      // Groups: one in the first page, one at 353, at least 7 bytes.
      0,0,0,0, 0,0,1,97, 0,0,0,1, 0,0,0,2, 0,0, 0,0,0,7, 0,1, 0b01'000000, 0,
      // Named destinations: 30 bytes at 512.
      0,0,0,0, 0,0,2,0, 0,0,0,0, 0,0,0,30,
      // Thumbnails: from object 20 on, at 768, at least 40 bytes and 1 object.
      0,0,0,20, 0,0,3,0, 0,0,0,2, 0,1, 0,0,0,40, 0,2, 0,0,0,1, 0,0, 0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,
      0b10'000000, 0b00'11'0000};
  // clang-format on
};

TEST(HintTables, LocatesTheParts) {
  const HintTables tables = Hints().Read();
  // The pages have 100 bytes plus 0, 1 and 2. Page 3 thus ends at 1251 + 102 = 1353, just where
  // the shared group of 7 + 1 bytes starts, and the two merge into one range of 110.
  EXPECT_EQ(tables.GetPageRanges(1), (Ranges{{1050, 100}}));
  EXPECT_EQ(tables.GetPageRanges(2), (Ranges{{1150, 101}, {1353, 8}}));
  EXPECT_EQ(tables.GetPageRanges(3), (Ranges{{1251, 110}}));
  EXPECT_EQ(tables.GetPageRanges(0), Ranges());
  std::vector<std::uint32_t> pages, thumbnails;
  for (std::uint32_t page = 0; page <= 4; ++page) {
    pages.push_back(tables.GetPageObjNum(page));
    thumbnails.push_back(tables.GetThumbnailObjNum(page));
  }
  // Page 1 starts at object 9 and page 2 at object 1. Page 2 has 2 + 1 objects, so page 3 starts
  // at 4. Pages 0 and 4 do not exist and give 0.
  EXPECT_THAT(pages, testing::ElementsAre(0, 9, 1, 4, 0));
  EXPECT_THAT(thumbnails, testing::ElementsAre(0, 0, 20, 21, 0));
  // The first thumbnail lies at 768 + 1000 and takes 40 bytes; the second follows with 40 + 3.
  EXPECT_EQ(tables.GetThumbnailRange(3), (ByteRange{1808, 43}));
  EXPECT_EQ(tables.GetNamedDestsRange(), (ByteRange{1512, 30}));
  EXPECT_EQ(tables.GetOutlineRange(), ByteRange());
}

TEST(HintTables, MovesOnlyWhatLiesBehindAHintStream) {
  Hints hints;
  hints.params.hint_streams.push_back({1500, 120});
  EXPECT_EQ(hints.Read().GetPageRanges(1), (Ranges{{1050, 100}}));
  // 512 becomes 1512 through the first stream. That is past 1500, so the second stream adds its
  // 120.
  EXPECT_EQ(hints.Read().GetNamedDestsRange(), (ByteRange{1632, 30}));
}

TEST(HintTables, ReadsThumbnailsWithoutPadding) {
  Hints hints;
  hints.data.pop_back();
  // The skip bits 1 and 0 and the lengths 00 and 11 now follow each other in one byte.
  hints.data.back() = 0b10'00'11'00;
  EXPECT_EQ(hints.Read().GetThumbnailRange(3), (ByteRange{1808, 43}));
}

TEST(HintTablesHostile, RefusesWhatCannotBeTrue) {
  // Where a width is set to 0 bits, the entries take no data, so the size of the table puts no
  // limit on a huge count. Bytes 29 and 64 are the low bytes of the widths of a page's reference
  // count and of a group's length.
  const struct {
    const char* name;
    void (*damage)(Hints&);
  } cases[] = {
      {"no pages", [](Hints& h) { h.params.page_count = 0; }},
      {"too many pages", [](Hints& h) { h.params.page_count = 2'000'000'000; }},
      {"33 bits", [](Hints& h) { h.data[9] = 33; }},
      {"too many references", [](Hints& h) { h.data[29] = 32, h.data[31] = 0; }},
      {"too many groups", [](Hints& h) { h.data[53] = 255, h.data[64] = 0; }},
      {"cut short", [](Hints& h) { h.data.resize(66); }},
  };
  for (const auto& c : cases) {
    Hints hints;
    c.damage(hints);
    EXPECT_THROW(hints.Read(), Common::Exception) << c.name;
  }
}

TEST(HintTablesHostile, DoesWithoutBadGroupsAndThumbnails) {
  Hints hints;
  // Page 2 now names group 2, but just 0 and 1 exist, so it loses its ranges while page 3 keeps
  // its own. The second thumbnail now skips a page and would fall on page 4 of 3, which costs page
  // 2 its thumbnail too.
  hints.data[40] = 0b10'01'0000;
  hints.data[hints.data.size() - 2] = 0b11'000000;
  const HintTables tables = hints.Read();
  EXPECT_EQ(tables.GetPageRanges(2), Ranges());
  EXPECT_EQ(tables.GetPageRanges(3), (Ranges{{1251, 110}}));
  EXPECT_EQ(tables.GetThumbnailObjNum(2), 0U);
}

}  // namespace
}  // namespace flx::PDF::Download
