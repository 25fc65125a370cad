/*
 * Drives Font handles over small documents built in memory and checks what they report: type,
 * descriptor values, outlines, measures and errors. FontDoc writes a font dictionary from a string
 * of entries, and SmallTrueType builds a program whose glyph numbers, widths and shapes are known
 * beforehand, so results can be compared exactly. A program is opened late, when a question needs
 * it, so the order of questions matters in some tests. The last tests feed oversized or damaged
 * programs and expect a refusal or a substitute.
 */
#include "PDF/Font/Font.h"

#include <gmock/gmock.h>

#include <thread>

#include "PDF/Font/FontImpl.h"
#include "PDF/Font/SmallFonts.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const std::string s_true_type =
    "/Subtype /TrueType /FontDescriptor 3 0 R /Encoding /WinAnsiEncoding /Widths [] ";
const SmallTrueType s_program{.char_maps = {{3, 1, {{' ', 1}, {'A', 2}, {'B', 3}}}, {1, 0, {}}}};

TEST(Font, TakesItsTypeFromTheSubtype) {
  // An unknown or absent subtype falls back to Type 1, and OpenType counts as TrueType, so a
  // flawed dictionary still has a type.
  const std::pair<const char*, Font::Type> cases[] = {
      {"/Subtype /Foo", Font::e_Type1},
      {"", Font::e_Type1},
      {"/Subtype /OpenType", Font::e_TrueType},
      {"/Subtype /MMType1", Font::e_MMType1},
      {"/Subtype /Type3 /CharProcs << >>", Font::e_Type3},
      {"/Subtype /Type0 /DescendantFonts [<< /Subtype /CIDFontType0 >>]", Font::e_Type0},
      {"/Subtype /CIDFontType0", Font::e_CIDType0},
      {"/Subtype /CIDFontType2", Font::e_CIDType2},
  };
  for (const auto& [entries, type] : cases) EXPECT_EQ(FontDoc(entries).GetFont().GetType(), type) << entries;
}

TEST(Font, IsSharedByTheHandlesOfADictionary) {
  FontDoc doc("/BaseFont /Courier");
  doc.Add(3, "<< /BaseFont /Courier >>");
  // Sharing goes by dictionary object, not by content: the second dictionary has the same entries
  // but a serial of its own.
  EXPECT_EQ(doc.GetFont().GetImpl(), doc.GetFont().GetImpl());
  EXPECT_NE(doc.GetFont().GetSerial(), doc.GetFont(3).GetSerial());
}

TEST(Font, RefusesWhenEmptyOrOfTheWrongKind) {
  const Font empty(nullptr);
  EXPECT_EQ(empty.GetSDFObj(), nullptr);
  try {
    empty.GetWidth(1);
    ADD_FAILURE();
  } catch (const Common::Exception& failure) {
    EXPECT_EQ(failure.GetMessage(), "Bad font");
    EXPECT_EQ(failure.GetCondition(), "mp_impl");
    EXPECT_EQ(failure.GetFunction(), "flx::PDF::Font::GetWidth");
  }
  FontDoc doc(s_true_type);
  EXPECT_EQ(GetFailure([&] { doc.GetFont().MapToCID(1); }), "This method can be used only on Type0 font");
  EXPECT_EQ(GetFailure([&] { Font::CreateStandardType1Font(doc.GetDoc(), Font::e_null); }),
            "Not a base14 font");
}

TEST(Font, ReadsTheDescriptor) {
  // Flags 262245 is 262144 + 64 + 32 + 4 + 1: force bold, italic, nonsymbolic, symbolic and fixed
  // width. With both 32 and 4 set, nonsymbolic wins; further down, 4 alone makes the font
  // symbolic.
  FontDoc doc(
      "/FontDescriptor << /Flags 262245 /Ascent 0 /Descent 200 /FontBBox [500 400 -100 -200] /MissingWidth 7 "
      "/FontFamily (Sch\\366n) >> /BaseFont (Base)");
  Font font = doc.GetFont();
  EXPECT_TRUE(font.IsFixedWidth() && font.IsItalic() && font.IsForceBold());
  EXPECT_FALSE(font.IsSymbolic() || font.IsSerif() || font.IsAllCap() || font.IsEmbedded());
  // An Ascent of 0 counts as missing and becomes 950. A positive Descent has its sign turned, as
  // it lies below the baseline.
  EXPECT_EQ(font.GetAscent(), 950);
  EXPECT_EQ(font.GetDescent(), -200);
  EXPECT_EQ(font.GetMissingWidth(), 7);
  const Rect& box = font.GetBBox();
  EXPECT_THAT((std::array{box.x1, box.y1, box.x2, box.y2}), ElementsAre(-100, -200, 500, 400));
  EXPECT_STREQ(font.GetName(), "Base");
  EXPECT_STREQ(font.GetFamilyName(), "Sch\\U00F6n");

  font.GetDescriptor()->PutNumber("Flags", 4);
  font.ReadFontDescriptor();
  EXPECT_TRUE(font.IsSymbolic());
  EXPECT_STREQ(FontDoc("/BaseFont /Foo").GetFont().GetFamilyName(), "unknown");
}

TEST(Font, KnowsTheTagOfASubset) {
  EXPECT_TRUE(FontDoc("/BaseFont /ABCDEF+A").GetFont().IsSubsetted());
  EXPECT_FALSE(FontDoc("/BaseFont /ABCDE+Arial").GetFont().IsSubsetted());
  EXPECT_FALSE(FontDoc("/BaseFont /ABCDEF+").GetFont().IsSubsetted());
}

TEST(Font, FlawsAreErrorsOnlyForPDFA) {
  const std::string missing = "The dictionary does not contain required key: ";
  const std::string described = "/Subtype /Type1 /FontDescriptor << >> ";
  const std::pair<std::string, std::string> cases[] = {
      {"/BaseFont /Courier", missing + "Subtype"},
      {"/Subtype /Type1 /Widths []", "Non-standard font is missing the descriptor"},
      {"/Subtype /TrueType /Widths []", "Non-standard font is missing the descriptor"},
      {described, "Non-standard font is missing 'Widths' array"},
      {described + "/FirstChar -1 /Widths []", "Font has invalid advance widths."},
      {described + "/Widths [] /Encoding << /Differences [32 (x)] >>",
       "Font has invalid encoding differences."},
      {"/Subtype /CIDFontType2", "The font is missing a FontDescriptor"},
      {"/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [<< /Subtype /CIDFontType2 /FontDescriptor << "
       ">> >>]",
       missing + "CIDSystemInfo"},
  };
  for (const auto& c : cases) {
    // The second argument makes flaws fatal, and GetFont itself throws. Without it the same
    // dictionary must still give a width, for which GetFailure returns an empty string.
    EXPECT_EQ(GetFailure([&] { FontDoc(c.first, 1).GetFont(); }), c.second) << c.first;
    EXPECT_EQ(GetFailure([&] { FontDoc(c.first).GetFont().GetWidth(32); }), "") << c.first;
  }
}

TEST(EmbeddedFont, GivesOutlinesWithYDown) {
  FontDoc doc(s_true_type, 32, s_program.Build());
  const Font font = doc.GetFont();
  EXPECT_EQ(font.GetUnitsPerEm(), 2000);
  GlyphOutline outline;
  std::uint32_t glyph = 0;
  ASSERT_TRUE(font.GetGlyphPath('B', outline, false, nullptr, false, &glyph));
  EXPECT_EQ(glyph, 3u);
  // The operators take one, two, one and no points: a move, a quadratic curve, a line and a close.
  // The curve's control point has y -60 because up is negative here.
  EXPECT_THAT(outline.operators, ElementsAre(1, 4, 2, 6));
  EXPECT_THAT(outline.points, ElementsAre(0, 0, 30, -60, 90, 0, 0, 0));

  // Asked for cubics, the curve with control (30, -60) and end (90, 0) gets the controls (20, -40)
  // and (50, -40), two thirds of the way from either end to the old control. The matrix then
  // doubles x and adds 5 to y, giving (40, -35) and (100, -35). The last argument makes 7 a glyph
  // index, not a code.
  const Common::Matrix2D transform(2, 0, 0, 1, 0, 5);
  ASSERT_TRUE(font.GetGlyphPath(7, outline, true, &transform, true));
  EXPECT_THAT(outline.operators, ElementsAre(1, 3, 2, 6));
  EXPECT_THAT(outline.points, ElementsAre(0, 5, 40, -35, 100, -35, 180, 5, 0, 5));

  // A blank glyph succeeds with a lone close, while glyph 8, past the last, fails and empties the
  // outline filled by the call before.
  ASSERT_TRUE(font.GetGlyphPath(' ', outline, true));
  EXPECT_THAT(outline.operators, ElementsAre(6));
  EXPECT_FALSE(font.IsVisible(' '));
  EXPECT_TRUE(font.IsVisible('A'));
  EXPECT_FALSE(font.GetGlyphPath(8, outline, true, nullptr, true));
  EXPECT_THAT(outline.operators, IsEmpty());
}

TEST(EmbeddedFont, GivesGlyphZeroForAnUnknownName) {
  FontDoc doc(s_true_type, 32, SmallTrueType{.names = {"blank"}}.Build());
  GlyphOutline outline;
  EXPECT_TRUE(doc.GetFont().GetGlyphPath("blank", outline, true));
  EXPECT_THAT(outline.points, IsEmpty());
  // False means here that the name wasn't found, not that the outline is empty: it holds the four
  // operators of glyph zero.
  EXPECT_FALSE(doc.GetFont().GetGlyphPath("other", outline, true));
  EXPECT_EQ(outline.operators.size(), 4u);
}

TEST(EmbeddedFont, RunsTheHintsOfTrickyFontsAtTheirTrueSize) {
  // Along x, shift point 1 by two pixels.
  const std::string program = SmallTrueType{.hints = "\x01\xB1\x01\x80\x38"}.Build();
  const auto control_x = [&](const std::string& entries) {
    GlyphOutline outline;
    FontDoc(entries, 32, program).GetFont().GetGlyphPath(2, outline, false, nullptr, true);
    EXPECT_EQ(outline.points.at(4), 90);
    return outline.points.at(2);
  };
  // The shift of two pixels moves 30 to 32, so the hints run at one pixel per font unit. For a
  // plain font they have no effect and 30 stays.
  EXPECT_EQ(control_x(s_true_type + "/BaseFont /Plain"), 30);
  EXPECT_EQ(control_x(s_true_type + "/BaseFont /ABCDEF+MingLiU"), 32);
  const std::string cid_font = "/Subtype /CIDFontType2 /FontDescriptor 3 0 R ";
  EXPECT_EQ(control_x(cid_font + "/CIDSystemInfo << /Registry (Adobe) >>"), 30);
  EXPECT_EQ(control_x(cid_font + "/CIDSystemInfo << /Registry (Adobe) >> /BaseFont /#B7#A2#C5#E9"), 32);
  EXPECT_EQ(control_x(cid_font + "/CIDSystemInfo << /Ordering (WinCharSetFFFF) >>"), 32);
}

TEST(EmbeddedFont, GivesTheMeasuresAndMapsOfItsProgram) {
  FontDoc doc(s_true_type, 32, s_program.Build());
  const Font font = doc.GetFont();
  // This question doesn't open the program, but those after it do, so moving the line down would
  // change its answer.
  EXPECT_EQ(font.GetBuiltInWidth('A'), -1) << "the program isn't open yet";
  EXPECT_EQ(font.GetAscent(), 800);
  EXPECT_EQ(font.GetDescent(), -200);
  // Built-in widths are in program units, 2000 to the em, while advances are in thousandths: 1200
  // * 1000 / 2000 = 600.
  EXPECT_EQ(font.GetBuiltInWidth('A'), 1200);
  EXPECT_EQ(font.GetGIDHorzAdvance(2), 600);
  EXPECT_EQ(font.GetGIDVertAdvance(2), 1000);
  EXPECT_EQ(font.GetGIDDescender(2), 200);
  EXPECT_EQ(GetFailure([&] { font.GetGIDHorzAdvance(8); }), "Font does not contain the given glyph index.");

  std::uint32_t count = 0, flags = 0;
  font.GetCmapInfo(count, flags);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(flags, 5u);
  std::vector<std::uint32_t> codes;
  for (auto code = font.CharCodeBegin(); code != font.CharCodeEnd(); ++code) codes.push_back(*code);
  EXPECT_THAT(codes, ElementsAre(' ', 'A', 'B'));
}

TEST(EmbeddedFont, YieldsToASubstituteWhenUnreadable) {
  FontDoc doc("/Subtype /Type1 /BaseFont /Helvetica /FontDescriptor 3 0 R /Encoding /WinAnsiEncoding", 32,
              "junk", 1);
  const Font font = doc.GetFont();
  // Until an outline is needed, the answer rests on the dictionary. IsVisible then tries the
  // program, can't read it and turns to a substitute, after which the same handle reports no
  // embedding.
  EXPECT_TRUE(font.IsEmbedded());
  EXPECT_TRUE(font.IsVisible('A'));
  EXPECT_FALSE(font.IsEmbedded());
  EXPECT_EQ(font.GetEmbeddedFont(), nullptr);
  EXPECT_TRUE(doc.GetDoc().GetImpl().GetPDFAErrors().HasError(321));
  EXPECT_TRUE(doc.GetDoc().GetImpl().GetPDFAErrors().HasError(341)) << "FontFile2 in a Type 1 font";
}

TEST(EmbeddedFont, SharesAProgramUntilItsDataChange) {
  FontDoc doc(s_true_type, 32, s_program.Build());
  doc.Add(5, "<< " + s_true_type + " >>").Add(6, "<< " + s_true_type + " >>");
  EXPECT_EQ(doc.GetFont().GetImpl()->LoadFontFace(), doc.GetFont(5).GetImpl()->LoadFontFace());
  doc.GetDoc().GetObj(4)->SetStreamData(
      SDF::AsBytes(SmallTrueType{.char_maps = {{3, 1, {{'A', 5}}}}}.Build()), nullptr);
  // Font 6 is asked for here for the first time. If sharing went by the stream object alone, it
  // would get the old face, with glyph 2 for A.
  EXPECT_EQ(GetGlyph(doc.GetFont(6), 'A'), 5);
}

TEST(EmbeddedFont, ServesManyThreadsAtOnce) {
  SDF::SDFDoc shared_doc, own_doc;
  const auto describe = [](const std::vector<SDF::Obj*>& dicts) {
    std::vector<double> numbers;
    GlyphOutline outline;
    for (SDF::Obj* const dict : dicts) {
      const Font font(dict);
      for (std::uint32_t code = 32; code < 256; ++code) {
        font.GetGlyphPath(code, outline, true);
        numbers.insert(numbers.end(), outline.points.begin(), outline.points.end());
        numbers.insert(numbers.end(), {font.GetWidth(code), static_cast<double>(GetText(font, code).back())});
      }
    }
    return numbers;
  };
  // More than a document keeps while they are idle, half of them without a program.
  const auto add_fonts = [](SDF::SDFDoc& doc) {
    std::vector<SDF::Obj*> dicts;
    for (int i = 0; i < 28; ++i)
      dicts.push_back(Font::CreateStandardType1Font(doc, Font::StandardType1Font(i / 2), i % 2).GetSDFObj());
    return dicts;
  };
  const std::vector<SDF::Obj*> dicts = add_fonts(shared_doc);
  std::vector<std::vector<double>> results(8);
  {
    // Each thread writes to its own element, and the end of the block joins them before the
    // results are read.
    std::vector<std::jthread> threads;
    for (std::vector<double>& result : results) threads.emplace_back([&] { result = describe(dicts); });
  }
  // Computed in one thread on a separate document, so the comparison doesn't lean on anything the
  // threads left behind.
  const std::vector<double> expected = describe(add_fonts(own_doc));
  for (const std::vector<double>& result : results) EXPECT_TRUE(result == expected);
}

TEST(FontHostile, GivesUpOnAProgramWithoutEnd) {
  // Each pair of bytes decodes to 128, and the second pass makes 64 times as many of those.
  std::string runs = "\x81\x81";
  while (runs.size() < 80000) runs += runs;
  // The text doubles from 2 to 131072 bytes, so decoding it twice would give 131072 * 64 * 64
  // bytes, half a gibibyte, and Length1 claims still more.
  FontDoc doc(s_true_type);
  doc.Add(3, "<< /FontFile2 4 0 R >>")
      .AddStream(4, runs, "/Length1 4000000000 /Filter [/RunLengthDecode /RunLengthDecode]");
  EXPECT_EQ(GetGlyph(doc.GetFont(), 'A'), -1);
  EXPECT_FALSE(doc.GetFont().IsEmbedded());
}

TEST(FontHostile, RefusesAGlyphOfCountlessParts) {
  const std::string program = SmallTrueType{.glyph_count = 40, .copies = 10}.Build();
  for (const char* const name : {"/BaseFont /Plain", "/BaseFont /MingLiU"}) {
    FontDoc doc(s_true_type + name, 32, program);
    GlyphOutline outline;
    EXPECT_TRUE(doc.GetFont().GetGlyphPath(3, outline, true, nullptr, true));
    EXPECT_FALSE(doc.GetFont().GetGlyphPath(39, outline, true, nullptr, true));
  }
}

TEST(FontHostile, SurvivesEachDamagedByteOfAProgram) {
  const std::string intact =
      SmallTrueType{.glyph_count = 4, .char_maps = s_program.char_maps, .names = {"A"}}.Build();
  for (std::size_t i = 0; i < intact.size(); ++i) {
    std::string program = intact;
    // Flips the eight bits of one byte. A new document in each round keeps the damaged programs
    // apart.
    program[i] = static_cast<char>(~program[i]);
    FontDoc doc(s_true_type + "/BaseFont /Helvetica", 32, program);
    const Font font = doc.GetFont();
    // No outcome is prescribed beyond a positive em and no exception, since a damaged program may
    // still be readable or give way to a substitute.
    EXPECT_GT(font.GetUnitsPerEm(), 0);
    EXPECT_NO_THROW(font.IsVisible('A')) << i;
  }
}

}  // namespace
}  // namespace flx::PDF
