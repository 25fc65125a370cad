/*
 * Exercises colour spaces, functions, shadings and pattern colours by wrapping PDF objects and
 * comparing what the wrappers report with what the objects hold. The first test needs no document;
 * the others take one from MakeResourceDoc, fetch an object with GetResource and wrap it with New
 * or Create. A wrapper and its object share state, so some tests edit the dictionary and ask
 * again. Calls that must be refused go through GetFailure, whose result is compared with S_OK.
 */
#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementBuilder.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/Function.h>
#include <folivex/PDF/Content/GState.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/PDF/Content/Shading.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Content/ResourceDoc.h"
#include "LumoraWinRT/RectText.h"

namespace folivex::PDF {
namespace {

using ColorSpaceHostile = LibraryTest;
using ColorSpaceTest = LibraryTest;
using FunctionTest = LibraryTest;
using PatternColorTest = LibraryTest;
using ShadingTest = LibraryTest;

// Always prints four components, so a test also sees those that a conversion should have left
// alone.
std::string ToText(const Ref<ColorPt>& color) {
  std::ostringstream text;
  for (int i = 0; i < 4; ++i) text << (i > 0 ? " " : "") << color->GetComponent(i);
  return text.str();
}

TEST_F(ColorSpaceTest, DeviceSpacesBelongToNoDocument) {
  const struct {
    Ref<ColorSpace> space;
    ColorSpaceType type;
    std::int32_t component_num;
    const char* name;
  } cases[] = {{ColorSpace::CreateDeviceGray(), ColorSpaceType::e_device_gray, 1, "DeviceGray"},
               {ColorSpace::CreateDeviceRGB(), ColorSpaceType::e_device_rgb, 3, "DeviceRGB"},
               {ColorSpace::CreateDeviceCMYK(), ColorSpaceType::e_device_cmyk, 4, "DeviceCMYK"},
               {ColorSpace::CreatePattern(), ColorSpaceType::e_pattern, 0, "Pattern"}};
  for (const auto& c : cases) {
    EXPECT_EQ(c.space->GetType(), c.type) << c.name;
    EXPECT_EQ(c.space->GetComponentNum(), c.component_num) << c.name;
    // The space is named by a bare name object that has no document, and New must get the same
    // type back from that name alone.
    const Ref<SDF::Obj> name = c.space->GetSDFObj();
    EXPECT_EQ(name->GetName(), c.name);
    EXPECT_EQ(name->GetDoc(), nullptr);
    EXPECT_EQ(ColorSpace::New(name)->GetType(), c.type) << c.name;
  }
  EXPECT_EQ(cases[3].space->GetBaseColorSpace(), nullptr);
  // Only an indexed space has a highest index, so asking DeviceGray for one has to fail instead of
  // giving a number.
  EXPECT_NE(GetFailure([&] { cases[0].space->GetHighVal(); }), S_OK);
  EXPECT_EQ(ColorSpace::Create(nullptr), nullptr);
}

TEST_F(ColorSpaceTest, ConvertsColors) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<ColorPt> in = ColorPt::New(0, 1, 0, 0), out = ColorPt::New(9, 9, 9, 9);
  // Pure green has a luminance of 0.587. Only the first component may be written: the three nines
  // in the expected text show that the rest stays as it was.
  ColorSpace::CreateDeviceRGB()->Convert2Gray(in, out);
  EXPECT_EQ(ToText(out), "0.587 9 9 9");
  EXPECT_EQ(ToText(in), "0 1 0 0");

  const Ref<ColorSpace> separation = ColorSpace::New(GetResource(doc, e_separation));
  out->Set(0.25);
  // The same object is input and output, so the tint must be read before the result is written
  // over it. A tint of 0.25 becomes 0.25 magenta.
  separation->Convert2CMYK(out, out);
  EXPECT_EQ(ToText(out), "0 0.25 0 0");
  separation->InitColor(out);
  EXPECT_EQ(out->GetComponent(0), 1);

  // The colour has room for fewer inks than there are.
  const Ref<ColorSpace> six_inks = ColorSpace::New(GetResource(doc, e_six_inks));
  // The inks add up to 0.125 + 0.25 + 0.125 = 0.5. These fractions are exact in binary, which lets
  // the next line compare with EXPECT_EQ.
  six_inks->Convert2Gray(ColorPt::New(0.125, 0.25, 0.125), out);
  EXPECT_EQ(out->GetComponent(0), 0.5);
  six_inks->InitColor(out);
  // Components count from zero, so 5 is the last of the six inks.
  EXPECT_EQ(out->GetComponent(5), 1);
}

TEST_F(ColorSpaceTest, ShowsItsParts) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<ColorSpace> indexed = ColorSpace::New(GetResource(doc, e_indexed));
  // The highest index is 1, not the number of entries: the palette has the entries 0 and 1.
  EXPECT_EQ(indexed->GetHighVal(), 1);
  EXPECT_EQ(indexed->GetBaseColorSpace()->GetType(), ColorSpaceType::e_device_rgb);
  EXPECT_EQ(indexed->GetAlternateColorSpace(), nullptr);
  EXPECT_TRUE(indexed->GetSDFObj()->IsEqual(GetResource(doc, e_indexed)));

  const Ref<ColorSpace> separation = ColorSpace::New(GetResource(doc, e_separation));
  EXPECT_EQ(separation->GetAlternateColorSpace()->GetType(), ColorSpaceType::e_device_cmyk);
  EXPECT_EQ(separation->GetTintFunction()->GetType(), FunctionType::e_exponential);
  EXPECT_FALSE(separation->IsAll());
  EXPECT_FALSE(separation->IsNone());

  EXPECT_EQ(ColorSpace::GetTypeOfObj(GetResource(doc, e_six_inks)), ColorSpaceType::e_device_n);
  // The type alone can't tell the size of a DeviceN space, because it depends on how many inks the
  // object lists. That is why the object is passed too.
  EXPECT_EQ(ColorSpace::GetComponentNum(ColorSpaceType::e_device_n, GetResource(doc, e_six_inks)), 6);
  const Ref<SDF::Obj> number = doc->GetSDFDoc()->CreateIndirectNumber(1);
  EXPECT_EQ(ColorSpace::GetTypeOfObj(number), ColorSpaceType::e_null);
  // Wrapping an object that is no colour space succeeds; the failure comes when the wrapper is
  // first asked for its type.
  const Ref<ColorSpace> none = ColorSpace::New(number);
  EXPECT_NE(GetFailure([&] { none->GetType(); }), S_OK);
}

TEST_F(ColorSpaceTest, RefusesWhatIsNoProfile) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  // An ICC header takes 128 bytes, so 200 bytes are enough for one and must be refused for what
  // they contain.
  const std::vector<std::uint8_t> bytes(200, 'x');
  EXPECT_NE(GetFailure([&] { ColorSpace::CreateICC(doc->GetSDFDoc(), bytes); }), S_OK);
  EXPECT_NE(GetFailure([&] { ColorSpace::CreateICC(doc->GetSDFDoc(), "/no/such/file"); }), S_OK);
  const Ref<Filters::IFilter> output = Filters::MemoryFilter::New(9, false);
  EXPECT_NE(GetFailure([&] { ColorSpace::CreateICC(doc->GetSDFDoc(), output); }), S_OK);
}

TEST_F(FunctionTest, TellsItsSizes) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<Function> calculator = Function::New(GetResource(doc, e_calculator));
  EXPECT_EQ(calculator->GetType(), FunctionType::e_postscript);
  EXPECT_EQ(calculator->GetInputSize(), 6);
  EXPECT_EQ(calculator->GetOutputSize(), 1);
  EXPECT_TRUE(calculator->GetSDFObj()->IsStream());
  EXPECT_NE(GetFailure([&] { Function::New(GetResource(doc, e_indexed))->GetType(); }), S_OK);
}

TEST_F(ShadingTest, ReadsItsDictionary) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<SDF::Obj> dict = GetResource(doc, e_axial);
  const Ref<Shading> shading = Shading::Create(dict);
  EXPECT_EQ(shading->GetColorSpace()->GetType(), ColorSpaceType::e_separation);
  EXPECT_TRUE(shading->HasBBox());
  EXPECT_EQ(ToText(shading->GetBBox()), "1 2 3 4");
  EXPECT_TRUE(shading->HasBackground());
  // Each call gives a new colour. Setting this one to 1 must not reach the shading, which still
  // answers 0.5 on the next line.
  shading->GetBackground()->Set(1);
  EXPECT_EQ(shading->GetBackground()->GetComponent(0), 0.5);
  EXPECT_TRUE(shading->GetAntialias());
  EXPECT_TRUE(shading->GetSDFObj()->IsEqual(dict));

  EXPECT_EQ(Shading::GetShadingType(dict), ShadingType::e_axial_shading);
  // PDF numbers its shading types from 1 to 7. An unknown number gives e_null, whereas a missing
  // key, tried below, is a failure.
  dict->PutNumber("ShadingType", 9);
  EXPECT_EQ(Shading::GetShadingType(dict), ShadingType::e_null);
  dict->Erase("ShadingType");
  EXPECT_NE(GetFailure([&] { Shading::GetShadingType(dict); }), S_OK);
}

TEST_F(PatternColorTest, KnowsItsType) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<PatternColor> shading = PatternColor::New(GetResource(doc, e_shading_pattern));
  EXPECT_EQ(shading->GetType(), PatternType::e_shading);
  EXPECT_EQ(shading->GetMatrix()->GetD(), 3);
  const Ref<SDF::Obj> tiling = GetResource(doc, e_tiling);
  EXPECT_EQ(PatternColor::New(tiling)->GetMatrix()->GetA(), 1);

  EXPECT_EQ(PatternColor::GetTypeOfObj(shading->GetSDFObj()), PatternType::e_shading);
  EXPECT_EQ(PatternColor::GetTypeOfObj(tiling), PatternType::e_uncolored_tiling_pattern);
  // In a tiling pattern, PaintType 1 means coloured and 2 uncoloured. The type is read from the
  // dictionary at each call, so the edit shows at once.
  tiling->PutNumber("PaintType", 1);
  EXPECT_EQ(PatternColor::GetTypeOfObj(tiling), PatternType::e_colored_tiling_pattern);
  // The keys go one after the other and aren't put back: the first round lacks PaintType, the
  // second lacks both. Unlike a shading without its type, neither is a failure.
  for (const char* const key : {"PaintType", "PatternType"}) {
    tiling->Erase(key);
    EXPECT_EQ(PatternColor::GetTypeOfObj(tiling), PatternType::e_null) << key;
  }
  EXPECT_EQ(PatternColor::GetTypeOfObj(GetResource(doc, e_indexed)), PatternType::e_null);
}

// The core would take the object over, and the state of a builder keep the builder.
TEST_F(ColorSpaceHostile, DeviceSpacesGoAnywhere) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<SDF::Obj> name = ColorSpace::CreateDeviceRGB()->GetSDFObj();
  const Ref<Annot> annot = Annot::Create(doc->GetSDFDoc(), AnnotType::e_Square, Rect::New(0, 0, 1, 1));
  // Whether the call is refused isn't tested, so the result is dropped. What counts is that the
  // name can still be read after both calls.
  GetFailure([&] { annot->SetAppearance(name); });
  GetFailure([&] { annot->SetOptionalContent(name); });
  EXPECT_EQ(String(name->GetName()), "DeviceRGB");

  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<GState> state = builder->CreateRect(0, 0, 1, 1)->GetGState();
  // The state is handed its own colour space, and below its own font, so source and target are the
  // same state.
  state->SetStrokeColorSpace(state->GetFillColorSpace());
  state->SetFont(state->GetFont(), 12);
}

}  // namespace
}  // namespace folivex::PDF
