/*
 * Checks the tables that tie character codes to glyph names and glyph names to Unicode text. Whole
 * encoding tables are walked and their names looked up in the name lists and, where a font is
 * given, in its width table, so a misspelt name in one table shows up against another. The other
 * tests look up single names and characters in both directions, where an empty string, nullopt or
 * nullptr means no match.
 */
#include "PDF/Font/Encoding/Encodings.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"

namespace flx::PDF::Fnt {
namespace {

TEST(Encodings, NameOnlyKnownGlyphs) {
  const struct {
    EncodingKind kind;
    int count;
    int last_code;
    const char* last_name;
    const char* font = nullptr;
  } cases[] = {
      {FindEncodingKind("StandardEncoding"), 149, 251, "germandbls", "Courier"},
      {FindEncodingKind("WinAnsiEncoding"), 224, 255, "ydieresis", "Courier"},
      {FindEncodingKind("MacRomanEncoding"), 223, 255, "caron"},
      {FindEncodingKind("MacExpertEncoding"), 165, 251, "Ringsmall"},
      {e_symbol_encoding, 189, 254, "bracerightbt", "Symbol"},
      {e_zapf_dingbats_encoding, 202, 254, "a191", "ZapfDingbats"},
  };
  for (const auto& c : cases) {
    const GlyphNameTable& names = GetEncodingTable(c.kind);
    // An unused code holds nullptr, so 149 names mean 107 unused codes among the 256.
    EXPECT_EQ(256 - std::count(names.begin(), names.end(), nullptr), c.count) << c.kind;
    EXPECT_STREQ(names[c.last_code], c.last_name);
    for (const char* name : names) {
      if (!name) continue;
      // One list is enough: dingbat names such as a1 are missing from the general one.
      EXPECT_NE(GlyphNameToUnicode(name).size() + DingbatNameToUnicode(name).size(), 0u) << name;
      EXPECT_TRUE(!c.font || StdGlyphWidthTable::FindTable(c.font)->FindWidth(name)) << name;
    }
  }
  EXPECT_EQ(GetEncodingTable(FindEncodingKind("PDFDocEncoding")), GlyphNameTable{});
}

TEST(Encodings, WinAnsiAgreesWithLatin1) {
  // Skips 0x7F to 0x9F, where Windows codes differ from Unicode, as 128 does for the Euro sign.
  for (char16_t code = 0x20; code <= 0xFF; code = code == 0x7E ? 0xA0 : code + 1)
    EXPECT_STREQ(GetEncodingTable(e_win_ansi_encoding)[code], UnicodeToGlyphName(code));
}

TEST(Encodings, FindNames) {
  EXPECT_EQ(FindMacRomanCode("space"), 32);
  EXPECT_EQ(FindMacRomanCode("apple"), 240);
  EXPECT_EQ(FindMacRomanCode("Euro"), std::nullopt);
  for (const char* name : {"A", "Euro", "Lslash", "apple", "minus"})
    EXPECT_TRUE(IsStandardGlyphName(name)) << name;
  for (const char* name : {"", "uni4E00", "Abreve", "infinity"})
    EXPECT_FALSE(IsStandardGlyphName(name)) << name;
}

TEST(GlyphNames, MapBothWays) {
  EXPECT_EQ(GlyphNameToUnicode("A"), u"A");
  EXPECT_EQ(GlyphNameToUnicode("zukatakana"), u"ズ");
  EXPECT_EQ(GlyphNameToUnicode("dalethatafpatah"), u"\u05D3\u05B2");
  for (const char* name : {"", "A.sc", "a1", "zz"}) EXPECT_EQ(GlyphNameToUnicode(name), u"") << name;
  EXPECT_EQ(DingbatNameToUnicode("a1"), u"✁");
  EXPECT_STREQ(UnicodeToGlyphName(U'˜'), "tilde");
  EXPECT_STREQ(UnicodeToGlyphName(U'Ż'), "Zdotaccent");
  EXPECT_EQ(UnicodeToGlyphName(U'一'), nullptr);
  // Cut to 16 bits, 0x10041 would become 0x41 and wrongly give A.
  EXPECT_EQ(UnicodeToGlyphName(0x10041), nullptr);
}

TEST(GlyphNames, VariantsBecomePlainCharacters) {
  const std::pair<char16_t, char16_t> cases[] = {{0xF730, u'0'}, {0xF761, u'a'}, {0xF7E6, u'æ'},
                                                 {0xF8E8, u'®'}, {0xF8EA, u'™'}, {0xF8FF, 0xF8FF},
                                                 {u'A', u'A'}};
  for (const auto& [variant, plain] : cases) EXPECT_EQ(RemapPrivateUse(variant), plain);
}

}  // namespace
}  // namespace flx::PDF::Fnt
