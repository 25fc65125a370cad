#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"

#include <gtest/gtest.h>

namespace flx::PDF::Fnt {

TEST(StdGlyphWidthTable, MeasuresTheStandardFonts) {
  const struct {
    const char *font, *glyph;
    std::optional<std::uint16_t> width;
  } cases[] = {
      {"Courier", "space", 600},
      {"Courier-BoldOblique", "at", 600},
      {"Courier", "alpha", {}},
      {"Helvetica", "space", 278},
      {"Helvetica", "A", 667},
      {"Helvetica-Oblique", "at", 1015},
      {"Helvetica", "Euro", 556},
      {"Helvetica", "Space", {}},
      {"Helvetica", "Aacut", {}},
      {"Helvetica", "", {}},
      {"Helvetica-Bold", "A", 722},
      {"Times-Roman", "space", 250},
      {"Times-Roman", "A", 722},
      {"Times-Roman", "a", 444},
      {"Times-Roman", "at", 921},
      {"Times-Bold", "a", 500},
      {"Times-Italic", "A", 611},
      {"Times-BoldItalic", "A", 667},
      {"Symbol", "alpha", 631},
      {"Symbol", "Euro", 750},
      {"ZapfDingbats", "a1", 974},
      {"ZapfDingbats", "a206", 410},
      {"Times-Roman", "quotedblright", 444},
      {"Times-Roman", "zero", 500},
  };
  for (const auto& c : cases)
    EXPECT_EQ(StdGlyphWidthTable::FindTable(c.font)->FindWidth(c.glyph), c.width) << c.font << " " << c.glyph;
  EXPECT_EQ(StdGlyphWidthTable::FindTable("Arial"), nullptr);
}

}  // namespace flx::PDF::Fnt
