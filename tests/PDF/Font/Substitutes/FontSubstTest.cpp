#include "PDF/Font/Substitutes/FontSubst.h"

#include <cstdlib>
#include <thread>

#include <freetype/freetype.h>
#include <gmock/gmock.h>

#include "Common/Text/UString.h"
#include "FontSupport/TestFonts.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/FontName.h"
#include "PDF/Font/Outlines.h"
#include "PDF/Font/Substitutes/SystemFontQuery.h"
#include "PDF/Lumora.h"
#include "Platform/Scratch.h"
#include "SDF/Obj.h"

namespace flx::PDF::Fnt {
namespace {

using testing::DoubleNear;
using testing::IsEmpty;
using testing::Not;
using testing::Pointwise;

std::string SimpleFont(const std::string& name, const std::string& descriptor = "/Flags 32") {
  return "/Subtype /TrueType /BaseFont /" + name + " /FontDescriptor << " + descriptor + " >>";
}

std::string CIDFont(const std::string& name, const std::string& ordering, int flags = 4) {
  return "/Subtype /CIDFontType0 /BaseFont /" + name + " /CIDSystemInfo << /Registry (Adobe) /Ordering (" +
         ordering + ") >> /FontDescriptor << /Flags " + std::to_string(flags) + " >>";
}

std::string Type0Font(const std::string& encoding, const std::string& descendant) {
  return "/Subtype /Type0 /Encoding /" + encoding + " /DescendantFonts [<< " + descendant + " >>]";
}

FontSubst::Kind GetKind(const Font& font) { return font.GetImpl()->LoadSubstFace().GetKind(); }

// For settings that hold to the end of the process.
void RunInNewProcess(void (*test)()) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((test(), std::exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

TEST(FontName, IsNormalized) {
  const struct {
    const char *name, *expected;
    bool italic = false;
  } cases[] = {
      {"ABCDEF+Arial,BoldItalic", "Arial-BoldItalic"},
      {"ArialMS-black", "Arial-Bold"},
      {"Arial-Narrow", "ArialNarrow"},
      {"Arial-Narrow", "Arial-Italic", true},
      {"TimesNewRomanPSMT", "TimesNewRoman"},
      {"trebuchet-Oblique", "TrebuchetMS-Italic"},
      {"My Font_2", "MyFont_2"},
      {"-Bold", "Bold"},
      {"ABCDEF+", "ABCDEF"},
      {"A 23456789012345678901234567890123", "A23456789012345678901234567890"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(AppendStyleSuffix(NormalizeFontName(c.name, false, c.italic)), c.expected);
}

TEST(SystemFonts, FitTheFont) {
  const struct {
    std::string font;
    const char* expected;
  } cases[] = {
      {SimpleFont("ABCDEF+DejaVuSans-Bold"), "DejaVuSans-Bold"},
      {SimpleFont("Calibri,BoldItalic"), "Carlito-BoldItalic"},
      {SimpleFont("Calibri-Light"), "Carlito"},
      {SimpleFont("CourierNewPS-ItalicMT"), "LiberationMono-Italic"},
      {SimpleFont("F1", "/FontFamily (Cambria) /FontWeight 950"), "Caladea-Bold"},
      {SimpleFont("Unknown"), "LiberationSans"},
      {SimpleFont("", "/Flags 262144"), "LiberationSans-Bold"},
      {SimpleFont("Unknown", "/Flags 66"), "LiberationSerif-Italic"},
      {SimpleFont("Unknown", "/Flags 3"), "LiberationMono"},
      {SimpleFont("UnknownGaramondBold"), "LiberationSerif-Bold"},
      {SimpleFont("Unknown:file=#2Fetc#2Fpasswd"), "LiberationSans"},
      {CIDFont("Unknown", "Japan1", 6), "NotoSerifCJKjp-Regular"},
      {CIDFont("UnknownGothic-Bold", "Korea1", 6), "NotoSansCJKkr-Bold"},
      {CIDFont("UnknownSong", "GB1"), "NotoSerifCJKsc-Regular"},
      {CIDFont("Unknown", "cns1"), "NotoSansCJKtc-Regular"},
  };
  for (const auto& c : cases) {
    FontDoc doc(c.font);
    const auto fonts = FontSupport::SystemFonts::Find(MakeSystemFontQuery(*doc.GetFont().GetImpl()));
    const auto* const face = fonts->GetBestFace();
    ASSERT_NE(face, nullptr) << c.font;
    EXPECT_THAT(
        FT_Get_Postscript_Name(face->handle.get()),
        testing::AnyOf(testing::StrEq(c.expected), testing::StrEq(c.expected + std::string("-Regular"))))
        << c.font;
  }
}

// The H of Liberation Sans reaches from 168 to 1312 of its advance of 1479, and is 1409 high.
TEST(FontSubst, ScalesAndSqueezesSystemGlyphs) {
  const struct {
    int width;
    double squeeze;
  } cases[] = {{1000, 1}, {0, 1}, {361, 361 / 722.168}};
  for (const auto& c : cases) {
    FontDoc doc(SimpleFont("Unknown") + " /FirstChar 72 /LastChar 72 /Widths [" + std::to_string(c.width) +
                "]");
    const Font font = doc.GetFont();
    EXPECT_EQ(font.GetUnitsPerEm(), 1000);
    EXPECT_THAT(GetBox(font, 'H'),
                Pointwise(DoubleNear(0.1), {82 * c.squeeze, 0.0, 640.6 * c.squeeze, 688.0}));
    EXPECT_EQ(font.GetSubstGlyphWidth('H'), 722);
  }
}

TEST(FontSubst, SymbolFontsShowNoLetters) {
  const std::string no_widths = " /FirstChar 0 /LastChar 0 /Widths [0]";
  FontDoc symbol("/Subtype /Type1 /BaseFont /Symbol"), symbol_mt(SimpleFont("SymbolMT", "/Flags 4"));
  EXPECT_EQ(GetPoints(symbol_mt.GetFont(), 0xB7), GetPoints(symbol.GetFont(), 0xB7));

  FontDoc by_text(Type0Font("Identity-H", CIDFont("SymbolMT", "Identity")) + " /ToUnicode 3 0 R");
  by_text.AddStream(3, "1 beginbfchar <0078> <F0B7> endbfchar");
  EXPECT_EQ(GetPoints(by_text.GetFont(), 0x78), GetPoints(symbol.GetFont(), 0xB7));

  FontDoc wingdings(SimpleFont("Wingdings-Regular", "/Flags 4") + no_widths);
  FontDoc named(SimpleFont("Unknown") + " /Encoding << /Differences [1 /uni25CF] >>" + no_widths);
  ASSERT_THAT(GetPoints(named.GetFont(), 1), Not(IsEmpty()));
  EXPECT_EQ(GetPoints(wingdings.GetFont(), 'l'), GetPoints(named.GetFont(), 1));
}

TEST(FontSubst, FindsTheCharacterOfACode) {
  FontDoc plain(
      SimpleFont("Unknown") +
      " /Encoding << /Differences [1 /H /f_i /fi] >> /ToUnicode 3 0 R /FirstChar 0 /LastChar 0 /Widths [0]");
  plain.AddStream(3, "2 beginbfchar <01> <0058> <04> <0048> endbfchar");
  const Font font = plain.GetFont();
  ASSERT_THAT(GetPoints(font, 'H'), Not(IsEmpty()));
  EXPECT_EQ(GetPoints(font, 1), GetPoints(font, 'H'));
  EXPECT_EQ(GetPoints(font, 4), GetPoints(font, 'H'));
  EXPECT_EQ(GetPoints(font, 2), GetPoints(font, 3));
  EXPECT_THAT(GetPoints(font, 9), IsEmpty());

  FontDoc all_cap(SimpleFont("Unknown", "/Flags 65568") + " /FirstChar 0 /LastChar 0 /Widths [0]");
  EXPECT_EQ(GetPoints(all_cap.GetFont(), 'h'), GetPoints(all_cap.GetFont(), 'H'));
  EXPECT_EQ(GetPoints(all_cap.GetFont(), 0xE4), GetPoints(all_cap.GetFont(), 0xC4));
}

TEST(FontSubst, KeepsItsFaceWhenAnotherHasToHelp) {
  FontDoc doc(Type0Font("Identity-H", CIDFont("Unknown", "Identity")) + " /ToUnicode /Identity-H");
  const Font font = doc.GetFont();
  const std::vector<double> before = GetPoints(font, 'H');
  std::vector<std::jthread> threads(4);
  for (std::jthread& thread : threads) {
    thread = std::jthread([&] {
      for (const char16_t character : std::u16string(u"一한ب"))
        EXPECT_THAT(GetPoints(font, character), Not(IsEmpty()));
      EXPECT_EQ(font.GetDescendant().GetSubstGlyphWidth(u'一'), 1000);
      EXPECT_THAT(GetPoints(font, 0xFFFE), IsEmpty());
      EXPECT_EQ(GetPoints(font, 'H'), before);
    });
  }
}

TEST(FontSubst, DrawsCIDsByTheirCharacterOrElseAsGlyphIndices) {
  FontDoc japanese(Type0Font("90ms-RKSJ-H", CIDFont("MS-Gothic", "Japan1")));
  // The character for "one" is a flat bar.
  EXPECT_THAT(GetBox(japanese.GetFont(), 0x88EA), Pointwise(DoubleNear(60), {40.0, 350.0, 960.0, 430.0}));
  FontDoc indices(Type0Font("Identity-H", CIDFont("Arial", "Identity")));
  EXPECT_THAT(GetBox(indices.GetFont(), 43), Pointwise(DoubleNear(0.1), {82.0, 0.0, 640.6, 688.0}));
}

TEST(FontSubst, LeavesAStandardFontForGlyphsThatItLacks) {
  const struct {
    const char *name, *glyph;
    FontSubst::Kind kind;
  } cases[] = {{"Helvetica", "Adieresis", FontSubst::e_own_standard_font},
               {"Helvetica", "apple", FontSubst::e_own_standard_font},
               {"Helvetica", "uni4E00", FontSubst::e_system_font},
               {"Symbol", "alpha", FontSubst::e_own_standard_font}};
  for (const auto& c : cases) {
    FontDoc doc(std::string("/Subtype /Type1 /BaseFont /") + c.name + " /Encoding << /Differences [1 /" +
                c.glyph + "] >>");
    EXPECT_EQ(GetKind(doc.GetFont()), c.kind) << c.glyph;
    EXPECT_THAT(GetPoints(doc.GetFont(), 1), Not(IsEmpty())) << c.glyph;
  }
}

TEST(FontSubst, TakesAStandardFontWhereNoneIsInstalled) {
  RunInNewProcess([] {
    const Scratch scratch;
    setenv("FONTCONFIG_FILE",
           scratch.Write("fonts.conf", "<fontconfig><cachedir>/none</cachedir></fontconfig>").c_str(), 1);
    FontDoc doc(SimpleFont("Unknown", "/Flags 97")), courier("/Subtype /Type1 /BaseFont /Courier-Oblique");
    Font font = doc.GetFont();
    EXPECT_EQ(GetKind(font), FontSubst::e_standard_font_of_style);
    EXPECT_EQ(GetPoints(font, 'H'), GetPoints(courier.GetFont(), 'H'));
    EXPECT_EQ(font.GetSubstGlyphWidth(0xB7), 600);
    EXPECT_EQ(font.GetSubstGlyphWidth(0x4E00), 1000);
    EXPECT_EQ(font.InitSubstFontDescriptor()->FindObj("Flags")->GetNumber(), 67);
  });
}

TEST(RegisteredFonts, AreFoundByNameAndStyle) {
  RunInNewProcess([] {
    EXPECT_TRUE(Lumora::RegisterFontFile("Heading", UString(s_dejavu_serif_bold, UString::e_utf8)));
    EXPECT_TRUE(Lumora::RegisterFontFile("Body", UString(s_dejavu_serif, UString::e_utf8)));
    for (const char* const name :
         {"Heading", "Heading,Italic", "DejaVuSerif-Bold", "DejaVu Serif,BoldItalic"})
      EXPECT_EQ(LookupRegisteredFont(name), FontFile{s_dejavu_serif_bold}) << name;
    for (const char* const name : {"ABCDEF+Body", "DejaVuSerif", "DejaVuSerif,Italic"})
      EXPECT_EQ(LookupRegisteredFont(name), FontFile{s_dejavu_serif}) << name;
    EXPECT_FALSE(LookupRegisteredFont("Other"));
  });
}

TEST(RegisteredFonts, GoBeforeAllOthers) {
  RunInNewProcess([] {
    const Scratch scratch;
    const auto write = [&](const char* name, const std::string& data) {
      return UString(scratch.Write(name, data), UString::e_utf8);
    };
    EXPECT_FALSE(Lumora::RegisterFontFile("Helvetica", write("text", "no font")));
    EXPECT_THROW(Lumora::RegisterFontFile("Helvetica", UString(u"/no/such/file")), Common::Exception);
    EXPECT_TRUE(Lumora::RegisterFontFile(
        "Helvetica", write("symbols", SmallTrueType{.char_maps = {{3, 0, {{0xF041, 2}}}}}.Build())));
    FontDoc doc("/Subtype /Type1 /BaseFont /Helvetica /FirstChar 65 /LastChar 65 /Widths [30]");
    EXPECT_EQ(doc.GetFont().GetUnitsPerEm(), 2000);
    EXPECT_EQ(doc.GetFont().GetSubstGlyphWidth('A'), 600);
    EXPECT_THAT(GetBox(doc.GetFont(), 'A'), Pointwise(DoubleNear(0.01), {0.0, 0.0, 30.0, 20.0}));

    const UString mono(s_liberation_mono_italic, UString::e_utf8);
    EXPECT_THROW(Lumora::SetOrderingFontFile(6, mono), Common::Exception);
    EXPECT_TRUE(Lumora::SetOrderingFontFile(2, mono));
    FontDoc japan1(CIDFont("Unknown", "Japan1")), japan2(CIDFont("Unknown", "japan2"));
    EXPECT_EQ(GetKind(japan1.GetFont()), FontSubst::e_system_font);
    const SDF::Obj& descriptor = *japan2.GetFont().InitSubstFontDescriptor();
    EXPECT_STREQ(descriptor.FindObj("FontName")->GetName(), "LiberationMono");
    EXPECT_EQ(descriptor.FindObj("Flags")->GetNumber(), 69);
    EXPECT_EQ(descriptor.FindObj("CapHeight")->GetNumber(), 659);
    EXPECT_EQ(japan2.GetFont().GetSDFObj()->FindObj("DW")->GetNumber(), 600);
  });
}

}  // namespace
}  // namespace flx::PDF::Fnt
