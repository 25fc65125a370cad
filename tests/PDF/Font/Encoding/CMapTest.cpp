/*
 * Parses small CMap programs and loads predefined ones, then checks how bytes become codes, codes
 * become CIDs, and codes or CIDs become text. Decode and GetText wrap the calls under test and
 * turn their output parameters into values that can be compared. The fixture's document owns the
 * streams that the programs are parsed from. The last test takes the table of code ranges alone
 * and compares it with a plain map of all codes.
 */
#include "PDF/Font/Encoding/CMap.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <tuple>

#include "PDF/Font/Encoding/CodeTable.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Fnt {
namespace {

using Code = std::tuple<int, std::uint32_t, std::uint32_t>;

// The length, the code and its CID.
Code Decode(const CMap& cmap, std::string_view bytes) {
  // A 99 in the result would show that Decode left a value unset.
  std::uint32_t code = 99, cid = 99;
  const int length = cmap.Decode(reinterpret_cast<const std::uint8_t*>(bytes.data()),
                                 static_cast<int>(bytes.size()), code, cid);
  return {length, code, cid};
}

// A code without text yields U+FFFD, and the return value has to agree with that. The count must
// stay within the capacity, as it is used to cut the buffer to size.
std::u16string GetText(const CMap& cmap, std::uint32_t code, int capacity = 8) {
  std::u16string text(capacity, 0);
  int count = 0;
  const bool found = cmap.GetUnicode(code, text.data(), capacity, count);
  EXPECT_LE(count, capacity);
  text.resize(count);
  EXPECT_EQ(found, text != u"\uFFFD");
  return text;
}

class CMapTest : public testing::Test {
protected:
  SDF::Obj* MakeStream(std::string_view program) {
    return m_doc.CreateIndirectStream(
        {reinterpret_cast<const std::uint8_t*>(program.data()), program.size()});
  }
  std::shared_ptr<const CMap> Parse(std::string_view program) { return CMap::Create(MakeStream(program)); }

  SDF::SDFDoc m_doc;
};
using CMapHostile = CMapTest;

TEST_F(CMapTest, IdentityReadsTwoBytes) {
  const auto cmap = CMap::CreateFromName("Identity-V");
  EXPECT_EQ(cmap->GetName(), "Identity-V");
  EXPECT_FALSE(cmap->IsHorizontal());
  EXPECT_EQ(Decode(*cmap, "\x12\x34\x56"), Code(2, 0x1234, 0x1234));
  // A single byte at the end is a code of its own, so reading still moves on.
  EXPECT_EQ(Decode(*cmap, "\x12"), Code(1, 0x12, 0x12));
  EXPECT_EQ(GetText(*cmap, 0x4E00), u"一");
}

TEST_F(CMapTest, MapsText) {
  // In the first case 42 is one past the start of the range, so the last unit of 0066 0066 grows
  // by one and gives "fg". An entry for a single code beats a range, and the first of two equal
  // entries wins. Bad entries are skipped without losing the good ones around them.
  const struct {
    const char* name;
    const char* program;
    std::uint32_t code;
    std::u16string text;
  } cases[] = {
      {"only the last unit grows", "1 beginbfrange <0041> <0043> <00660066> endbfrange", 0x42, u"fg"},
      {"beyond a range", "1 beginbfrange <0041> <0043> <0066> endbfrange", 0x44, u"\uFFFD"},
      {"array", "1 beginbfrange <01> <02> [<0041> <D835DC00>] endbfrange", 2, u"𝐀"},
      {"short array", "1 beginbfrange <01> <03> [<0041> <0042>] endbfrange", 2, u"B"},
      {"long array", "1 beginbfrange <01> <01> [<0041> <0042>] endbfrange", 2, u"\uFFFD"},
      {"odd last byte", "1 beginbfchar <01> <004142> endbfchar", 1, u"AB"},
      {"first definition", "2 beginbfchar <01> <41> <01> <42> endbfchar", 1, u"A"},
      {"code in a range", "1 beginbfrange <00> <09> <30> endbfrange 1 beginbfchar <05> <41> endbfchar", 5,
       u"A"},
      {"shorter code", "2 beginbfchar <0041> <31> <41> <32> endbfchar", 0x41, u"2"},
      {"bad entries", "4 beginbfchar <01> <> <> <41> <0102030405> <41> 7 /A <02> <42> endbfchar", 2, u"B"},
      {"before an error", "1 beginbfchar <01> <41> <0x> <42> endbfchar", 1, u"A"},
      {"after an error", ") 1 beginbfchar <01> <41> oops 1 beginbfchar <02> <42> endbfchar", 2, u"B"},
      {"after the end", "1 beginbfchar <01> <41> endbfchar endcmap 1 beginbfchar <02> <42>", 2, u"\uFFFD"},
  };
  for (const auto& c : cases) {
    const auto cmap = Parse(c.program);
    ASSERT_TRUE(cmap) << c.name;
    EXPECT_EQ(GetText(*cmap, c.code), c.text) << c.name;
  }
  // With room for two units, the third letter is cut off.
  EXPECT_EQ(GetText(*Parse("1 beginbfchar <01> <004100420043> endbfchar"), 1, 2), u"AB");
}

TEST_F(CMapTest, StaysInStepAfterCodesThatAreNotMapped) {
  const auto cmap = Parse(
      "3 begincodespacerange <00> <7F> <8140> <9FFC> <81308130> <8439FE39> endcodespacerange "
      "2 begincidrange <20> <7E> 1 <8200> <8241> 500 endcidrange");
  // A is 41, which is 21 after the start of its range in hexadecimal, so its CID is 1 + 33 = 34.
  // Unmapped codes get CID 0 but still use up the bytes of the range they resemble: 81 30 leads to
  // four bytes, and 81 01 to two. A lone 82 counts as two bytes with a zero for the missing one,
  // so the length can exceed the input.
  const std::pair<std::string_view, Code> cases[] = {
      {"AB", {1, 0x41, 34}},
      {"\x7F\x41", {1, 0x7F, 0}},
      {"\x82\x41", {2, 0x8241, 565}},
      {"\x82", {2, 0x8200, 500}},
      {"\x90\x41\x41", {2, 0x9041, 0}},
      {"\x81\x30\x81\x30", {4, 0x81308130, 0}},
      {"\x81\x30\x01\x01", {4, 0x81300101, 0}},
      {"\x81\x01\x41", {2, 0x8101, 0}},
      {"\xFF\x41", {1, 0xFF, 0}},
  };
  for (const auto& [bytes, code] : cases) EXPECT_EQ(Decode(*cmap, bytes), code);
}

TEST_F(CMapTest, AsksItsParent) {
  const auto cmap = Parse("/90ms-RKSJ-H usecmap 1 begincidchar <41> 7 endcidchar");
  EXPECT_EQ(cmap->Lookup('A'), 7u);
  // The program defines no code space of its own, so the two-byte length comes from the parent
  // along with the CID.
  EXPECT_EQ(Decode(*cmap, "\x88\x9F"), Code(2, 0x889F, 1125));
  EXPECT_EQ(Decode(*cmap, "\xFC\xFC"), Code(2, 0xFCFC, 0));

  SDF::Obj* const stream = MakeStream("/90ms-RKSJ-H usecmap");
  // The stream's UseCMap entry goes before the usecmap in its program, so the CID is now the code
  // itself.
  stream->PutName("UseCMap", "Identity-H");
  EXPECT_EQ(Decode(*CMap::Create(stream), "\x88\x9F"), Code(2, 0x889F, 0x889F));
}

TEST_F(CMapTest, TheStreamOverrulesTheWritingModeOfItsProgram) {
  SDF::Obj* const stream = MakeStream("/WMode 1 def /Identity-H usecmap");
  EXPECT_FALSE(CMap::Create(stream)->IsHorizontal());
  stream->PutNumber("WMode", 0);
  EXPECT_TRUE(CMap::Create(stream)->IsHorizontal());
  // The program's own writing mode can still be asked for after the stream has overruled it.
  EXPECT_FALSE(CMap::Create(stream)->IsProgramHorizontal());
}

TEST_F(CMapTest, IsNullWhenNothingIsMapped) {
  EXPECT_FALSE(CMap::CreateFromName("Unknown-H"));
  EXPECT_FALSE(CMap::Create(m_doc.CreateIndirectNumber(1)));
  // The last range ends before it begins, so it maps nothing.
  for (const char* program : {"", "/Unknown usecmap", "1 begincidrange <02> <01> 5 endcidrange"})
    EXPECT_FALSE(Parse(program)) << program;
}

TEST_F(CMapTest, AllPredefinedOnesLoad) {
  const SDF::Obj* const names = SDF::SDFDoc::GetResourceDoc()->GetTrailer()->FindObj("C");
  EXPECT_GE(names->Size(), 239u);
  for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry) {
    const std::string name = entry.Key().GetName();
    const auto cmap = CMap::CreateFromName(name);
    ASSERT_TRUE(cmap) << name;
    // A second request for a name answers the same shared object.
    EXPECT_EQ(cmap, CMap::CreateFromName(name));
    // Despite its name, this one doesn't set the writing mode.
    const bool is_vertical = name.ends_with('V') && name != "Adobe-Japan1-PS-V";
    EXPECT_EQ(cmap->IsHorizontal(), !is_vertical) << name;
  }
}

TEST_F(CMapTest, LeadsFromLegacyEncodingsToUnicode) {
  const struct {
    const char* encoding;
    const char* collection;
    std::string_view bytes;
    std::u16string text;
  } cases[] = {
      {"90ms-RKSJ-V", "Adobe-Japan1-UCS2", "\x93\xFA", u"日"},
      {"GBK-EUC-H", "Adobe-GB1-UCS2", "\xD6\xD0", u"中"},
      {"ETen-B5-H", "Adobe-CNS1-UCS2", "\xA4\xA4", u"中"},
      {"KSCms-UHC-H", "Adobe-Korea1-UCS2", "\xC7\xD1", u"한"},
      {"UniJIS-UTF16-H", "Adobe-Japan1-UCS2", "\xD8\x42\xDF\xB7", u"𠮷"},
  };
  for (const auto& c : cases) {
    // The first CMap leads from bytes to a CID, which then serves as the code in the second one,
    // where the text is found.
    const auto [length, code, cid] = Decode(*CMap::CreateFromName(c.encoding), c.bytes);
    EXPECT_EQ(length, std::ssize(c.bytes)) << c.encoding;
    EXPECT_EQ(GetText(*CMap::CreateFromName(c.collection), cid), c.text) << c.encoding;
  }
}

TEST_F(CMapHostile, EndsLoopsAndHugeRanges) {
  SDF::Obj* const stream =
      MakeStream("2 begincidrange <00000000> <FFFFFFFF> 1 <FFFFFFF0> <FFFFFFFF> 5 endcidrange");
  // The stream names itself as its parent, so following the parents has to end somewhere.
  stream->Put("UseCMap", stream);
  const auto cmap = CMap::Create(stream);
  // The first range wins here too: 1 + FFFFFFFE is FFFFFFFF, the highest value, while the second
  // would give 13 in hexadecimal.
  EXPECT_EQ(cmap->Lookup(0xFFFFFFFE), 0xFFFFFFFF);
  // A range must be stored as a range and not code by code.
  EXPECT_LT(cmap->GetByteSize(), 10000u);
  // A million unmatched brackets must neither exhaust the stack nor count as a mapping.
  EXPECT_FALSE(Parse(std::string(1 << 20, ')')));
  EXPECT_FALSE(Parse(std::string(1 << 20, '[')));
}

TEST(CodeTable, ResolvesOverlapsAsATableOfAllCodesWould) {
  // The fixed seed makes a failing round come back on the next run.
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    CodeTable table;
    // The expected answers, with single codes apart from ranges since they take precedence.
    // emplace keeps the first value of a code, just as the first entry wins in the table.
    std::map<std::uint32_t, std::uint32_t> singles, ranges;
    for (std::uint32_t i = 0; i < 12; ++i) {
      // The factor random() % 2 makes many entries a single code, so both kinds overlap often.
      const std::uint32_t low = random() % 50, high = low + random() % 2 * (random() % 20);
      table.Add(low, high, {{}, i * 100});
      for (std::uint32_t code = low; code <= high; ++code)
        (low == high ? singles : ranges).emplace(code, i * 100 + code - low);
    }
    table.Finish();
    // merge moves just the codes that singles lacks, so ranges fill the gaps and override nothing.
    singles.merge(ranges);
    // The highest possible code is 49 + 19 = 68, so this also looks beyond the last entry.
    for (std::uint32_t code = 0; code < 75; ++code) {
      const auto target = table.Find(code);
      ASSERT_EQ(target.has_value(), singles.contains(code));
      if (target) {
        ASSERT_EQ(target->last, singles[code]);
      }
    }
  }
}

}  // namespace
}  // namespace flx::PDF::Fnt
