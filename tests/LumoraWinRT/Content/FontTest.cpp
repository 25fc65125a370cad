/*
 * Checks fonts made from the standard set, from a font file and from other fonts, then checks that
 * handles to fonts, colour spaces, functions and shadings go on working once their document is
 * saved. Each test makes its own document and creates its fonts in it. Calls that must be refused
 * run inside GetFailure, whose result is compared with S_OK. The last test takes its objects from
 * the document built in ResourceDoc.h, so its expected numbers follow from the PDF text there.
 */
#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/Function.h>
#include <folivex/PDF/Content/Shading.h>
#include <folivex/PDF/Rect.h>
#include <folivex/Runtime/Streams.h>

#include "LumoraWinRT/Content/ResourceDoc.h"

namespace folivex::PDF {
namespace {

using FontTest = LibraryTest;
using ResourcesHostile = LibraryTest;

// scripts/setup installs it.
constexpr const char* s_font_path = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

TEST_F(FontTest, StandardFontsNeedNoProgram) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Font> font = Font::CreateStandardType1Font(doc, StandardType1Font::e_helvetica);
  EXPECT_EQ(font->GetType(), FontType::e_Type1);
  EXPECT_EQ(font->GetStandardType1FontType(), StandardType1Font::e_helvetica);
  EXPECT_EQ(font->GetName(), "Helvetica");
  EXPECT_FALSE(font->IsEmbedded());
  EXPECT_EQ(font->GetEmbeddedFont(), nullptr);
  EXPECT_TRUE(font->IsSimple());
  EXPECT_EQ(font->GetWidth('A'), 667);
  EXPECT_EQ(font->GetType3FontMatrix()->GetA(), 1);
  EXPECT_EQ(font->GetType3GlyphStream('A'), nullptr);
  const std::vector<std::optional<String>> names = font->GetEncoding();
  // The encoding has one slot for each one-byte code, 0 to 255. A code without a glyph name, such
  // as 0, holds nullopt and not an empty string.
  ASSERT_EQ(names.size(), 256u);
  EXPECT_EQ(names['A'], String("A"));
  EXPECT_EQ(names[0], std::nullopt);

  // Of composite fonts alone.
  const Ref<Common::DoubleRef> x = Common::DoubleRef::New(), y = Common::DoubleRef::New();
  EXPECT_NE(GetFailure([&] { font->GetDescendant(); }), S_OK);
  EXPECT_NE(GetFailure([&] { font->MapToCID('A'); }), S_OK);
  EXPECT_NE(GetFailure([&] { font->GetVerticalAdvance('A', x, y); }), S_OK);
  EXPECT_NE(GetFailure([&] { Font::CreateStandardType1Font(doc, StandardType1Font::e_null); }), S_OK);

  // With the last argument true even a standard font is embedded, unlike the Helvetica above.
  const Ref<Font> symbols =
      Font::CreateStandardType1Font(doc->GetSDFDoc(), StandardType1Font::e_zapf_dingbats, true);
  EXPECT_TRUE(symbols->IsEmbedded());
  EXPECT_TRUE(symbols->IsSymbolic());
  EXPECT_EQ(Font::GetTypeOfObj(symbols->GetSDFObj()), FontType::e_Type1);
}

TEST_F(FontTest, ComesFromAFile) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Font> simple = Font::CreateTrueTypeFont(doc, s_font_path, false, false);
  EXPECT_EQ(simple->GetType(), FontType::e_TrueType);
  EXPECT_FALSE(simple->IsEmbedded());
  EXPECT_EQ(simple->GetStandardType1FontType(), StandardType1Font::e_null);

  const Ref<Font> composite = Font::CreateCIDTrueTypeFont(doc->GetSDFDoc(), s_font_path);
  EXPECT_EQ(composite->GetType(), FontType::e_Type0);
  EXPECT_TRUE(composite->IsEmbedded());
  EXPECT_EQ(composite->GetUnitsPerEm(), 2048);
  EXPECT_TRUE(composite->GetEncoding().empty());
  // The character code comes back unchanged as the CID, also beyond one byte.
  EXPECT_EQ(composite->MapToCID(0x416), 0x416u);
  const Ref<Common::DoubleRef> x = Common::DoubleRef::New(), y = Common::DoubleRef::New();
  // One overload fills x and y, the other takes plain numbers in their place; both must return the
  // same advance.
  EXPECT_EQ(composite->GetVerticalAdvance('A', x, y), composite->GetVerticalAdvance('A', 5, 7));
  EXPECT_NE(x->GetValue(), 0);
  EXPECT_NE(y->GetValue(), 0);
  const Ref<Font> descendant = composite->GetDescendant();
  EXPECT_EQ(descendant->GetType(), FontType::e_CIDType2);
  EXPECT_NE(descendant->GetEmbeddedFont(), nullptr);

  EXPECT_TRUE(Font::CreateFromName(doc, "D\u00e9j\u00e0Vu", "A\u0416")->IsValid());
  EXPECT_TRUE(Font::CreateFromFont(doc, simple, "A")->IsValid());
  EXPECT_NE(GetFailure([&] { Font::CreateType1Font(doc, "/no/such/font"); }), S_OK);
}

TEST_F(FontTest, ListsItsCodes) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Font> font = Font::CreateTrueTypeFont(doc, s_font_path);
  const Ref<FontCharCodeIterator> code = font->GetCharCodeIterator();
  // Goes on after a save, which empties the fonts of a document.
  EXPECT_EQ(code->Current(), 32u);
  doc->SaveToBufferAsync(0)->Get();
  std::uint32_t count = 0, last = 0;
  // Codes have to rise strictly, which also rules out duplicates. The first has no predecessor, so
  // count == 0 lets it pass.
  for (; code->HasNext(); code->Next(), ++count) {
    EXPECT_TRUE(count == 0 || code->Current() > last);
    last = code->Current();
  }
  EXPECT_GT(count, 100u);
  // Stepping on from the end does not fail; the iterator then gives 0xFFFFFFFF.
  code->Next();
  EXPECT_EQ(code->Current(), 0xFFFFFFFF);
}

// Whatever a document had built when it was saved is built anew.
TEST_F(ResourcesHostile, OutliveASave) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<Font> font = Font::CreateStandardType1Font(doc, StandardType1Font::e_courier);
  const Ref<ColorSpace> separation = ColorSpace::New(GetResource(doc, e_separation)),
                        device = ColorSpace::New(GetResource(doc, e_indexed))->GetBaseColorSpace();
  const Ref<Function> tint = separation->GetTintFunction();
  const Ref<Shading> shading = Shading::New(GetResource(doc, e_axial));
  const Ref<ColorSpace> shading_space = shading->GetColorSpace();
  const Ref<IRandomAccessStream> file = InMemoryRandomAccessStream::New();
  // The first round uses the handles and then saves; the second repeats the checks on the same
  // handles after that save. With a single round the effect of saving would go untested.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(font->GetWidth('A'), 600);
    // The tint function runs linearly from 0 0 0 0 to 0 1 0 0, so a tint of 0.5 gives 0 0.5 0 0.
    // The same ColorPt is source and target, so each round needs a new one: the old one holds the
    // CMYK result.
    const Ref<ColorPt> color = ColorPt::New(0.5);
    separation->Convert2CMYK(color, color);
    EXPECT_EQ(color->GetComponent(1), 0.5);
    // The base of the indexed space is DeviceRGB, hence three components.
    EXPECT_EQ(device->GetComponentNum(), 3);
    EXPECT_EQ(tint->GetOutputSize(), 4);
    EXPECT_TRUE(shading->HasBackground());
    EXPECT_EQ(shading_space->GetComponentNum(), 1);
    doc->SaveAsync(file, 0)->Get();
  }
}

}  // namespace
}  // namespace folivex::PDF
