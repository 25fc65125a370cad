/*
 * Checks composite fonts, where bytes form a code, the encoding gives its CID, and the descendant
 * font turns the CID into widths, vertical metrics and glyphs. Text is asked of the composite
 * font, which goes by ToUnicode first and by the character collection after that. Some simple
 * fonts with a Chinese name take the same path while their dictionary stays as it was. The hostile
 * cases use dictionaries that are oversized or refer to themselves and must still end in an answer
 * or, where flaws are errors, in an exception.
 */
#include "PDF/Font/Kinds/Type0Font.h"

#include <gmock/gmock.h>

#include <random>

#include "Common/HexBytes.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/Font/Kinds/CIDFont.h"
#include "PDF/Font/SmallFonts.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;

std::string Composite(const std::string& entries, const std::string& descendant_entries,
                      const std::string& subtype = "CIDFontType2") {
  return "/Subtype /Type0 " + entries + " /DescendantFonts [<< /Subtype /" + subtype + " " +
         descendant_entries + " >>]";
}

const std::string s_identity = "/Encoding /Identity-H";
const std::string s_japanese = "/CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) >>";

TEST(Type0Font, UnicodeCodesAreTextWithoutACollection) {
  FontDoc doc(Composite("/Encoding /UniGB-UTF16-H", ""));
  EXPECT_EQ(GetText(doc.GetFont(), 0x4E2D), u"\u4E2D");
}

TEST(Type0Font, GoesFromCodeToCIDToWidthAndText) {
  FontDoc doc(Composite("/Encoding /90ms-RKSJ-H", s_japanese + "/W [843 [700]] /DW 500"));
  const Font font = doc.GetFont();
  const std::uint8_t bytes[] = {0x82, 0xA0, 'A'};
  std::uint32_t code = 0, cid = 0;
  // 0x82 starts a two-byte code, so two of the three bytes are used and the code is 0x82A0. Its
  // CID 843 has the width 700 in W, while A has none there and gets DW.
  EXPECT_EQ(font.MapToCID(bytes, 3, code, cid), 2);
  EXPECT_EQ(code, 0x82A0u);
  EXPECT_EQ(cid, 843u);
  EXPECT_EQ(font.GetWidth(0x82A0), 700);
  EXPECT_EQ(font.GetWidth('A'), 500);
  EXPECT_EQ(GetText(font, 0x82A0), u"\u3042");
  EXPECT_TRUE(font.IsHorizontalMode());
  EXPECT_EQ(GetFailure([&] { font.GetEncoding(); }), "GetEncoding() can't be applied to Type0 font.");
  EXPECT_EQ(GetFailure([&] { GetText(font.GetDescendant(), 1); }),
            "MapToUnicode() can't be applied to CIDFont font.");
}

TEST(Type0Font, TakesTextFromToUnicodeThenFromTheCollection) {
  FontDoc doc(Composite(s_identity + "/ToUnicode 3 0 R", s_japanese));
  doc.AddStream(3, "1 beginbfchar <0001> <0078> endbfchar");
  EXPECT_EQ(GetText(doc.GetFont(), 1), u"x");
  EXPECT_EQ(GetText(doc.GetFont(), 843), u"\u3042");
  FontDoc unknown(Composite(s_identity, ""));
  // Without a collection the text is a question mark and 0xE000 plus the code, 0xE041 for 65. For
  // 7000 that would be 0xFB58, past the end of the private-use area at 0xF8FF, so U+FFFD is given.
  EXPECT_EQ(GetText(unknown.GetFont(), 65), u"?\uE041");
  EXPECT_EQ(GetText(unknown.GetFont(), 7000), u"?\uFFFD");
}

TEST(Type0Font, DrawsASubstituteByCharacterFromTheFirstGlyphOn) {
  FontDoc doc(Composite(s_identity + "/ToUnicode 5 0 R", "/FontDescriptor 3 0 R"), 4, "junk");
  // Crosses A and space, so drawing the substitute by code would fail both checks. The junk
  // program hasn't been tried when A is asked for, so the very first answer must already go by
  // character.
  doc.AddStream(5, "2 beginbfchar <0041> <0020> <0020> <0041> endbfchar");
  EXPECT_FALSE(doc.GetFont().IsVisible('A'));
  EXPECT_TRUE(doc.GetFont().IsVisible(' '));
}

const std::string s_song = "/Subtype /TrueType /Encoding /WinAnsiEncoding /BaseFont /#CB#CE#CC#E5";
const std::string s_symbolic = "/FontDescriptor << /Flags 4 >>";

TEST(Type0Font, StandsInForASimpleFontWithTextInGBK) {
  FontDoc doc(s_song + s_symbolic + "/FirstChar 64 /Widths [0 450]");
  const Font font = doc.GetFont();
  EXPECT_EQ(GetText(font, 0xD6D0), u"\u4E2D");
  // FirstChar 64 puts the width 450 at code 65. It serves for x and space too, which the array
  // doesn't cover, and is doubled to 900 for a two-byte code.
  EXPECT_EQ(font.GetWidth(0xD6D0), 900);
  EXPECT_EQ(GetText(font, 'x'), u"x");
  EXPECT_EQ(font.GetWidth('x'), 450);
  EXPECT_EQ(font.GetWidth(' '), 450);
  EXPECT_STREQ(font.GetSDFObj()->FindObj("Subtype")->GetName(), "TrueType");

  WriteEmbeddedFont(*doc.GetDoc().GetObj(2), Fnt::CodeSet{{0xD6D0, 2}}, "0");
  EXPECT_TRUE(doc.GetFont().IsEmbedded());
  EXPECT_EQ(doc.GetFont().GetWidth(0xD6D0), 900);
}

TEST(Type0Font, StandsInForNoOtherSimpleFont) {
  // Each case breaks one condition: no descriptor, not symbolic, a program present, a ToUnicode
  // map, another encoding, another name. The last two repeat a key and count on the later value
  // being read.
  const std::string cases[] = {
      s_song,
      s_song + "/FontDescriptor << /Flags 32 >>",
      s_song + "/FontDescriptor << /Flags 4 /FontFile2 1 0 R >>",
      s_song + s_symbolic + "/ToUnicode 1 0 R",
      s_song + s_symbolic + "/Encoding /MacRomanEncoding",
      s_song + s_symbolic + "/BaseFont /SimSun",
  };
  for (const std::string& entries : cases) EXPECT_TRUE(FontDoc(entries).GetFont().IsSimple()) << entries;
}

TEST(CIDFont, GivesWidths) {
  // W holds either a first CID and a list, or a first CID, a last CID and one width. Widths are
  // cut to whole numbers, 600.9 to 600, and where entries overlap the earlier wins. The name y in
  // a list still uses up CID 1, so 600 is for CID 2. Ranges are cut off at 65535, and 65536 gets
  // the default 1000.
  const struct {
    const char* widths;
    std::uint32_t cid;
    double width;
  } cases[] = {
      {"1 [500 600.9] 10 20 250", 2, 600}, {"1 [500 600] 10 20 250", 20, 250},
      {"1 [500 600] 10 20 250", 21, 1000}, {"5 5 300 5 [400]", 5, 300},
      {"0 9 300 5 [400]", 5, 300},         {"/x 1 [/y 600] 7", 2, 600},
      {"1 /x 2 [600] 3 4", 2, 600},        {"-1 [500 600]", 0, 600},
      {"0 4294967295 500", 65535, 500},    {"0 4294967295 500", 65536, 1000},
  };
  for (const auto& c : cases)
    EXPECT_EQ(FontDoc(Composite(s_identity, "/W [" + std::string(c.widths) + "]")).GetFont().GetWidth(c.cid),
              c.width)
        << c.widths;
  // The 900 is overridden for CID 2 and doesn't count, and neither does the default 1000.
  EXPECT_EQ(FontDoc(Composite(s_identity, "/W [1 [500 600] 2 2 900]")).GetFont().GetMaxWidth(), 600);
}

TEST(CIDFont, ResolvesOverlapsAsASearchFromTheStartWould) {
  using Metrics = Fnt::CIDMetrics<1>;
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    std::vector<Metrics::Range> ranges;
    for (int i = 0; i < 12; ++i) {
      const std::uint16_t first = random() % 50;
      ranges.push_back({first, static_cast<std::uint16_t>(first + random() % 10), {i}});
    }
    const Metrics metrics(ranges);
    for (std::uint32_t cid = 0; cid < 62; ++cid) {
      // The plain search in list order is the rule to match: the first range that holds the CID
      // gives the value, and -1 stands for none. CIDs run to 61, beyond the highest possible end,
      // 49 + 9 = 58, so misses are covered too.
      const auto first = std::find_if(ranges.begin(), ranges.end(),
                                      [&](auto& r) { return r.first <= cid && cid <= r.last; });
      ASSERT_EQ(metrics.Find(cid) ? metrics.Find(cid)->front() : -1,
                first != ranges.end() ? first->values[0] : -1);
    }
  }
}

TEST(CIDFont, GivesVerticalMetrics) {
  FontDoc doc(Composite("/Encoding /Identity-V",
                        "/DW 501 /DW2 [900 -1100] /W2 [10 [-1000 250 880 -900 300 870 1] 20 30 -5 6 7]"));
  const Font font = doc.GetFont();
  const auto metrics = [&](std::uint32_t code) {
    std::array<double, 3> numbers{};
    numbers[0] = font.GetVerticalAdvance(code, numbers[1], numbers[2]);
    return numbers;
  };
  EXPECT_FALSE(font.IsHorizontalMode() || font.GetDescendant().IsHorizontalMode());
  EXPECT_THAT(metrics(11), ElementsAre(-900, 300, 870));
  // The lone 1 after two full triples is incomplete, so CID 12 takes the defaults: -1100 and 900
  // from DW2, and 250 as half of DW 501, cut to a whole number.
  EXPECT_THAT(metrics(12), ElementsAre(-1100, 250, 900));
  EXPECT_THAT(metrics(25), ElementsAre(-5, 6, 7));
}

TEST(CIDFont, MeasuresAFontMadeByNameWithoutChangingTheDocument) {
  FontDoc doc(Composite(s_identity, "/BaseFont /Helvetica /_CharSet []"));
  // There is no W, so without measuring, i would get the default 1000. The measured width must not
  // be written into the document.
  EXPECT_LT(doc.GetFont().GetWidth('i'), 400);
  EXPECT_FALSE(doc.GetDoc().IsModified());
}

TEST(CIDFont, MapsCIDsToGlyphsThroughTheStream) {
  FontDoc doc(Composite(s_identity, "/FontDescriptor 3 0 R /CIDToGIDMap 5 0 R"), 4, SmallTrueType().Build());
  // The map has two bytes per CID. The x is half an entry for CID 4, which therefore has no glyph.
  doc.AddStream(5, Words({0, 5, 1, 9}) + "x");
  const Font font = doc.GetFont();
  EXPECT_EQ(GetGlyph(font, 1), 5);
  EXPECT_EQ(GetGlyph(font, 4), -1);
  EXPECT_EQ(font.GetBuiltInWidth(1), 1500);
  EXPECT_EQ(font.GetAscent(), 800);
  EXPECT_EQ(font.GetEmbeddedFont(), nullptr);
  const auto& descendant = dynamic_cast<const Fnt::CIDFont&>(*font.GetDescendant().GetImpl());
  // CID 2 leads to the blank glyph 1 and CID 3 to glyph 9, which the program lacks, so 0 and 1
  // remain. With true, 0 drops out as well.
  EXPECT_THAT(descendant.GetPresentGlyphs(font, false), ElementsAre(0, 1));
  EXPECT_THAT(descendant.GetPresentGlyphs(font, true), ElementsAre(1));
}

TEST(CIDFont, FollowsTheStreamInAnOpenTypeFileWithoutCIDs) {
  FontDoc doc(Composite(s_identity, "/FontDescriptor 3 0 R /CIDToGIDMap 5 0 R", "CIDFontType0"), 4,
              SmallTrueType().Build());
  EXPECT_EQ(GetGlyph(doc.AddStream(5, Words({0, 5})).GetFont(), 1), 5);
}

TEST(CIDFont, FindsTheGlyphOfACIDInAnyCFFProgram) {
  // Three glyphs for the CIDs 0, 7 and 9. Only that of CID 9 isn't blank.
  const std::vector<std::uint8_t> bytes = HexBytes(
      "01000401 0001 01 0102 41"                                         // header, name
      "0001 01 0118 8B8B8B0C1E 1C002A0F 1C002F0C25 1C003311 1C00460C24"  // top dictionary
      "0000 0000"                                                        // strings, subroutines
      "00 0007 0009 00 000000"                                           // CIDs, and their font dictionaries
      "0003 01 0102030D 0E 0E 8B8B15 EF8B05 8BEF05 0E"                   // glyphs
      "0001 01 0104 8B8B12");                                            // font dictionary
  const std::string cff(bytes.begin(), bytes.end());
  for (const std::string& program : {cff, SmallTrueType{.glyph_count = 3, .cff = cff}.Build()}) {
    FontDoc doc(Composite(s_identity, "/FontDescriptor 3 0 R", "CIDFontType0"), 4, program);
    const Font font = doc.GetFont();
    EXPECT_TRUE(font.IsVisible(9));
    // Glyph 2 belongs to CID 9. Taking a CID for a glyph index would make CID 2 visible.
    EXPECT_FALSE(font.IsVisible(2) || font.IsVisible(7));
    EXPECT_TRUE(font.IsEmbedded());
  }
}

TEST(CIDSet, HasABitForEachCID) {
  // CID 0 is the highest bit of the first byte, and CID 9 the second highest of the next.
  EXPECT_THAT(Fnt::BuildCIDSet({0, 9}), ElementsAre(0x80, 0x40));
  EXPECT_THAT(Fnt::BuildCIDSet({}), ElementsAre());
  FontDoc doc("/Subtype /CIDFontType2 /FontDescriptor << /CIDSet 3 0 R >>");
  EXPECT_THAT(Fnt::ReadCIDSet(*doc.AddStream(3, "\x80\x40").GetFont().GetImpl()), ElementsAre(0x80, 0x40));
}

TEST(CIDFontHostile, EndsOnWidthsThatRepeatWithoutEnd) {
  std::string list, entries;
  for (int i = 0; i < 50000; ++i) {
    list += "7 ";
    entries += "1 3 0 R 0 65535 9 ";
  }
  // Expanding the list at each reference would give 50000 * 50000 = 2.5 billion widths. The list
  // covers CIDs 1 to 50000, so 60000 falls to the range and gives 9.
  FontDoc doc(Composite(s_identity, "/W [" + entries + "]"));
  EXPECT_EQ(doc.Add(3, "[" + list + "]").GetFont().GetWidth(60000), 9);
}

TEST(Type0FontHostile, AlwaysHasACIDFontBelowIt) {
  // Object 2 is the font itself, so the first case loops. Like the others, it must end with the
  // default width of 1000.
  for (const std::string descendants : {"[2 0 R]", "[null]", "[]", "null", "[<< /Subtype /Type1 >>]"})
    EXPECT_EQ(FontDoc("/Subtype /Type0 /DescendantFonts " + descendants).GetFont().GetWidth(300), 1000)
        << descendants;
  const std::string own_descendant = "/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [2 0 R]";
  EXPECT_EQ(GetFailure([&] { FontDoc(own_descendant, 1).GetFont(); }), "Bad font");
}

}  // namespace
}  // namespace flx::PDF
