#include "PDF/Font/Substitutes/StandardFonts.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Fnt {
namespace {

TEST(StandardFonts, AreKnownByTheirOtherNames) {
  const std::pair<const char*, Font::StandardType1Font> cases[] = {
      {"Arial,Bold", Font::e_helvetica_bold},
      {"Arial-BoldItalicMT", Font::e_helvetica_bold_oblique},
      {"TimesNewRomanPS-BoldItalicMT", Font::e_times_bold_italic},
      {"Courier New", Font::e_courier},
      {"symbol,Italic", Font::e_symbol},
      {"SymbolMT", Font::e_null},
      {"Times", Font::e_null},
      {"ABCDEF+Arial", Font::e_null},
      {"ArialNarrow", Font::e_null},
      {"Bold", Font::e_null},
      {nullptr, Font::e_null},
  };
  for (const auto& [name, type] : cases) EXPECT_EQ(Base14FromName(name), type) << (name ? name : "null");
  EXPECT_THROW(GetBase14Font(Font::e_null), Common::Exception);
}

TEST(StandardFonts, DrawEveryGlyphOfTheirEncodings) {
  for (int number = 0; number < Font::e_null; ++number) {
    const auto type = static_cast<Font::StandardType1Font>(number);
    const Base14FontRecord& font = *GetBase14Font(type);
    EXPECT_EQ(Base14FromName(font.name), type);
    for (const char* name : GetEncodingTable(number < Font::e_symbol ? e_win_ansi_encoding : font.encoding)) {
      GlyphOutline outline;
      ASSERT_TRUE(GetStdFontGlyphPath(type, name, outline, true)) << font.name << ' ' << name;
      if (!name || name == std::string_view("space")) continue;
      Rect box;
      ASSERT_TRUE(GetPathBBox({outline.operators, outline.points}, box)) << font.name << ' ' << name;
      if (name == std::string_view("Euro")) {
        EXPECT_LT(box.x2, *font.widths->FindWidth(name) * 1.3) << font.name;
      }
    }
  }
}

TEST(StandardFonts, OnlyLatinOnesGetTheWindowsEncoding) {
  SDF::SDFDoc doc;
  EXPECT_STREQ(CreateStdFontDict(doc, Font::e_courier, false)->FindObj("Encoding")->GetName(),
               "WinAnsiEncoding");
  EXPECT_FALSE(CreateStdFontDict(doc, Font::e_symbol, false)->FindObj("Encoding"));
  const Font embedded(CreateStdFontDict(doc, Font::e_symbol, true));
  EXPECT_EQ(embedded.GetSDFObj()->GetDoc(), &doc);
  EXPECT_TRUE(embedded.IsEmbedded());
  EXPECT_STREQ(embedded.GetEncoding()['a'], "alpha");
  EXPECT_EQ(embedded.GetWidth('a'), 631);
}

}  // namespace
}  // namespace flx::PDF::Fnt
