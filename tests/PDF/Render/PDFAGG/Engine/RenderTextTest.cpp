/*
 * Draws text with an ordinary font and a Type 3 font and checks painting, clipping and placement
 * at single pixels, then tests the glyph cache on its own. The page tests share one page type that
 * holds the fonts, a pattern and a mask; its colours are set before the content, so text is filled
 * red and stroked blue unless a test says otherwise.
 */
#include <gtest/gtest.h>

#include "PDF/Font/Font.h"
#include "PDF/Render/DrawnPage.h"
#include "PDF/Render/PDFAGG/Caches/GlyphCache.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// In /F, "n" is a black square. In /T, "a" is one of half the size that leaves a clip behind.
struct TextPage : DrawnPage {
  // The procedure starts with d1, so the glyph takes the colour of the text. It also leaves a clip
  // and an empty text object behind, which must not affect the text around it.
  explicit TextPage(const std::string& content,
                    const std::string& procedure = "10 0 0 0 5 5 d1 0 0 5 5 re W f BT ET")
      : DrawnPage("1 0 0 rg 0 0 1 RG " + content,
                  "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >> /T 5 0 R >> "
                  "/Pattern << /P 7 0 R >> /ExtGState << /Hide << /SMask << /S /Alpha /G 8 0 R >> >> >>") {
    // A width of 10 times the matrix's 0.1 moves on by the full font size. /b is encoded but has
    // no procedure.
    Add(5,
        "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 5 5] /FontMatrix [0.1 0 0 0.1 0 0] /FirstChar 97 "
        "/LastChar 98 /Widths [10 10] /Encoding << /Differences [97 /a /b] >> /CharProcs << /a 6 0 R >> >>");
    AddStream(6, "", procedure);
    AddStream(7,
              "/PatternType 1 /TilingType 1 /PaintType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 /Resources << >>",
              "0 1 0 rg 0 0 9 9 re f");
    // The form paints nothing, so its alpha is 0 everywhere and /Hide hides whatever is drawn with
    // it.
    AddStream(8, "/Subtype /Form /BBox [0 0 1 1] /Group << /S /Transparency >>", "");
  }
};

TEST(RenderText, RenderingModes) {
  const struct {
    int mode;
    RGB inside, edge;
    bool clips;
  } cases[] = {{0, red, white, false},   {1, white, blue, false}, {2, red, blue, false},
               {3, white, white, false}, {4, red, white, true},   {5, white, blue, true},
               {6, red, blue, true},     {7, white, white, true}};
  for (const auto& c : cases) {
    const std::string text = "6 w BT /F 30 Tf " + std::to_string(c.mode) + " Tr 10 10 Td (n) Tj ET ";
    // The second page is covered with black after the text. Where the mode adds to the clip, from
    // 4 on, the black stays inside the glyph and the corner remains white.
    TextPage page(text), covered(text + "0 g 0 0 40 40 re f");
    EXPECT_EQ(page.At(20, 20), c.inside) << c.mode;
    EXPECT_EQ(page.At(20, 8), c.edge) << c.mode;
    EXPECT_EQ(covered.At(20, 20), black) << c.mode;
    EXPECT_EQ(covered.At(2, 2), c.clips ? white : black) << c.mode;
  }
}

TEST(RenderText, PaintsAndClips) {
  const struct {
    const char *name, *content;
    RGB left, right;
  } cases[] = {
      {"only clipping text clips", "BT /F 20 Tf 7 Tr (n) Tj 0 Tr 20 0 Td (n) Tj ET 0 g 0 0 40 40 re f", black,
       red},
      {"a blank clip hides all", "BT /F 20 Tf 7 Tr ( ) Tj ET 0 0 40 40 re f", white, white},
      {"a missing ET", "BT /F 20 Tf 7 Tr (n) Tj BT ET 0 0 40 40 re f", red, white},
      {"pattern", "/Pattern cs /P scn BT /F 20 Tf (n) Tj ET", green, white},
      {"large glyph", "BT /F 900 Tf -200 -200 Td (n) Tj ET", red, red},
      {"horizontal scale", "BT /F 20 Tf 200 Tz (n) Tj ET", red, red},
      {"soft mask", "q /Hide gs BT /F 20 Tf (n) Tj ET Q BT /F 20 Tf 20 0 Td (n) Tj ET", white, red},
      {"Type 3 keeps its clip to itself", "BT /T 20 Tf (aa) Tj ET", red, red},
      {"Type 3 without a glyph", "BT /T 20 Tf (ba) Tj ET", white, red},
      {"Type 3 never clips", "BT /T 20 Tf 7 Tr (a) Tj ET 0 g 20 0 20 20 re f", red, black},
      {"Type 3 between clipping text and its end",
       "BT /F 20 Tf 7 Tr (n) Tj /T 20 Tf 20 0 Td (a) Tj ET 0 g 0 0 40 40 re f", black, red},
  };
  for (const auto& c : cases) {
    TextPage page(c.content);
    EXPECT_EQ(page.At(5, 5), c.left) << c.name;
    EXPECT_EQ(page.At(25, 5), c.right) << c.name;
    // The missing ET and the missing glyph are tolerated without a report.
    EXPECT_EQ(page.GetErrors().empty(), true) << c.name;
  }
}

// Moving the glyph by a tenth of a pixel must change the coverage of its edge pixel by a tenth,
// 25.5 of 255. Placement rounded to coarser steps would fail here.
TEST(RenderText, GlyphsLieAtTheirExactPositions) {
  const auto edge = [](const std::string& x) {
    return TextPage("BT /F 20 Tf " + x + " 0 Td (n) Tj ET").At(0, 5).green;
  };
  EXPECT_NEAR(edge("-0.3") - edge("-0.4"), 25.5, 1.5);
}

TEST(RenderText, SimpleType3GlyphsPaintWhatTheirProceduresSay) {
  const std::string stencil = "10 0 0 0 5 5 d1 q 5 0 0 5 0 0 cm BI /IM true /W 2 /H 2 /F /AHx ";
  // In a stencil a 0 bit paints, unless /D [1 0] turns that around. The rows run from the top, so
  // C0 leaves the upper row empty and 40 paints the lower left quarter. A procedure with d0 brings
  // its own colours, so it comes out green although the text is red.
  const struct {
    std::string procedure;
    RGB lower_left, upper_right;
  } cases[] = {
      {stencil + "ID C0 40> EI Q", red, white},
      {stencil + "/D [1 0] ID 40 00> EI Q", white, red},
      {"10 0 0 0 5 5 d1 0 0 2.5 2.5 re f", red, white},
      {"10 0 0 0 5 5 d1 0 0 2.5 2.5 re f 2.5 2.5 2.5 2.5 re f", red, red},
      {"10 0 0 0 5 5 d1 0 0 5 5 re 0 0 2.5 2.5 re f*", white, red},
      {"10 0 d0 0 1 0 rg 0 0 5 5 re f", green, green},
      {"10 0 d0", white, white},
  };
  for (const auto& c : cases) {
    // The second glyph comes from the cache, and the first is of another size and colour.
    TextPage page("0 g BT /T 7 Tf 0 1 -1 0 9 30 Tm (a) Tj ET 1 0 0 rg BT /T 20 Tf 20 0 Td (a) Tj ET",
                  c.procedure);
    // At size 20 the glyph spans 20 to 30 across and 0 to 10 upwards, so the two points lie in
    // opposite quarters of it.
    EXPECT_EQ(page.At(22, 2), c.lower_left) << c.procedure;
    EXPECT_EQ(page.At(27, 7), c.upper_right) << c.procedure;
  }
}

TEST(GlyphCache, KeepsToItsBudget) {
  SDF::SDFDoc doc;
  // The size may pass the budget by up to a tenth.
  GlyphCache cache(50'000);
  for (int type = Font::e_times_roman; type < Font::e_symbol; ++type) {
    const Font font = Font::CreateStandardType1Font(doc, static_cast<Font::StandardType1Font>(type));
    for (std::uint32_t code = 'A'; code <= 'z'; ++code) {
      GlyphCache::Glyph& glyph = cache.GetCachedGlyph(font, code);
      ASSERT_LE(cache.byte_size(), 55'000u);
      // Eleven matrices make eleven outlines of the same glyph. The reference is used throughout,
      // so keeping outlines must not drop the glyph they belong to.
      for (int size = 1; size < 12; ++size) cache.GetKeptOutline(glyph, {size * 0.001, 0, 0, 0.01, 0, 0});
      GlyphOutline expected;
      font.GetGlyphPath(code, expected, true);
      // Compares with the font's own path, to show that a glyph fetched after others were dropped
      // is still the right one.
      ASSERT_EQ(cache.GetCachedGlyph(font, code).path().points.size(), expected.points.size());
    }
  }
}

}  // namespace
}  // namespace flx::PDF
