/*
 * Checks what is measured and kept for a font: the cells of its glyphs, the boxes of text drawn
 * with them, and how long the cached measurements live. The first two tests share a page with a
 * Type 3 font whose ink and advances differ on purpose, so that each edge shows which of them it
 * came from. The last one works on bare font dictionaries.
 */
#include "PDF/Content/Read/FontInfoCache.h"

#include <gtest/gtest.h>

#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Text/TextPage.h"

namespace flx::PDF {
namespace {

// "a" draws from -50 to 600, "b" from 20 to 500, and "c" has no procedure.
TextPage MakePage(const std::string& content) {
  TextPage page(content);
  page.Add(5,
           "<< /Subtype /Type3 /FontMatrix [.001 0 0 .001 0 0] /FirstChar 97 /Widths [556 556 300] "
           "/Encoding << /Differences [97 /a /b] >> /CharProcs << /a 9 0 R /b 10 0 R >> >>");
  // The procedure of a also shows a itself, so measuring the glyph has to end despite the loop.
  page.AddStream(9, "", "556 0 d0 -50 0 650 700 re f BT /F 1 Tf (a) Tj ET");
  page.AddStream(10, "", "556 0 d0 20 -100 480 400 re f");
  return page;
}

TEST(FontInfoCache, CellsReachFromThePenToTheAdvanceOrBeyond) {
  TextPage page = MakePage("");
  const Font font(page.GetDoc().GetSDFDoc().GetObj(5));
  const auto cache = FontInfoCache::Get(font);
  // The right edge is the larger of advance and ink: 0.6 for a, whose ink passes its advance of
  // 0.556, and 0.556 for b, whose ink ends at 0.5.
  for (const auto& [code, right] : {std::pair('a', 0.6), {'b', 0.556}, {'c', 0.3}}) {
    const GlyphInfo& glyph = cache->GetGlyphMetrics(font, code);
    EXPECT_EQ(glyph.has_outline, code != 'c');
    EXPECT_EQ(glyph.cell.x1, 0);
    EXPECT_NEAR(glyph.cell.x2, right, 1e-9) << code;
  }
  // The code is kept whole, not cut to its lower 16 bits.
  EXPECT_EQ(cache->GetGlyphMetrics(font, 0x10000 + 'a').code, 0x10000u + 'a');
}

TEST(FontInfoCache, TextBoxesHoldInkAndStrokes) {
  // Only mode 2 strokes, and half of the line width of 2 falls outside the outline, which gives
  // the margin of 1.
  for (const auto& [mode, margin] : {std::pair("0", 0), {"3", 0}, {"2", 1}}) {
    TextPage page = MakePage(std::string("2 w /F 100 Tf ") + mode + " Tr " + At(100, 200, "abc"));
    ElementReader reader;
    reader.Begin(page.GetPage());
    const Element* element = reader.Next();
    while (element->GetType() != Element::e_text) element = reader.Next();
    Rect box;
    ASSERT_TRUE(GetTextBBox(*element, box));
    EXPECT_NEAR(box.x1, 95 - margin, 1e-6);
    EXPECT_NEAR(box.y1, 190 - margin, 1e-6);
    // This edge follows the ink, not the advance: b starts at 155.6 and its ink ends 50 further
    // on.
    EXPECT_NEAR(box.x2, 205.6 + margin, 1e-6);
    EXPECT_NEAR(box.y2, 270 + margin, 1e-6);
  }
}

TEST(FontInfoCache, OutlastsItsFontButNotTheDictionary) {
  SDF::SDFDoc doc;
  SDF::Obj* const fonts = doc.CreateIndirectArray();
  // A weak pointer watches the entry without keeping it alive.
  const auto get_cache = [](SDF::Obj* dict) { return std::weak_ptr(FontInfoCache::Get(Font(dict))); };
  const std::weak_ptr<FontInfoCache> first = get_cache(fonts->PushBackDict());
  for (int i = 0; i < 50; ++i) get_cache(fonts->PushBackDict());
  EXPECT_FALSE(first.expired());
  fonts->EraseAt(0);
  EXPECT_TRUE(first.expired());

  const std::weak_ptr<FontInfoCache> second = get_cache(fonts->GetAt(0));
  // So many newer fonts push out an entry whose dictionary still exists, while 50 did not.
  for (int i = 0; i < 1000; ++i) get_cache(fonts->PushBackDict());
  EXPECT_TRUE(second.expired());
}

}  // namespace
}  // namespace flx::PDF
