/*
 * Checks elements as ElementReader hands them out: the points of paths, the places of characters,
 * bounding boxes, colour spaces, extended graphics states and marked content. Nearly every test
 * writes a short content stream, lets Content put it on a page with fixed resources, and steps to
 * the element it wants with Next. Expected places and boxes follow from the font sizes, widths and
 * matrices in those strings, so a change to the fixed resources shifts many of them. A graphics
 * state that a test holds by reference changes as the reader moves on, and some tests read it
 * again for that reason.
 */
#include "PDF/Content/Element.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Content/Read/ElementReader.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::Pointwise;
using testing::StrEq;
using testing::ThrowsMessage;

// Reads a page. In /F "a" is 500 wide, "b" 1000 and the blank 250; /H and /V have codes of two bytes.
class Content {
public:
  // The resources go inside the page's own dictionary, so a test can add categories such as
  // /ExtGState, but not a second /Font or /XObject. /H and /V share the descendant font 101 and
  // differ in their encoding, which makes one horizontal and the other vertical.
  explicit Content(std::string_view content, const std::string& resources = "") {
    const std::string composite = "<< /Type /Font /Subtype /Type0 /DescendantFonts [101 0 R] /Encoding ";
    m_doc =
        PagesDoc()
            .AddPage(content, "/StructParents 0 /Resources << /Font << /F 100 0 R /T3 102 0 R /H " +
                                  composite + "/Identity-H >> /V " + composite + "/Identity-V >> >> " +
                                  resources + " /XObject << /Im 104 0 R /Fm 105 0 R /Bare 106 0 R >> >>")
            .Add(100,
                 "<< /Type /Font /Subtype /Type1 /BaseFont /X /FirstChar 97 /LastChar 98 /Widths [500 1000] "
                 "/FontDescriptor << /Flags 32 /MissingWidth 250 /Ascent 800 /Descent -200 >> >>")
            .Add(101,
                 "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /X /DW 600 /DW2 [900 -1000] "
                 "/FontDescriptor << /Flags 4 /Ascent 800 /Descent -200 >> >>")
            .AddType3Font(102, "", "/FirstChar 97 /LastChar 97 /Widths [2]")
            .AddImage(104)
            .AddForm(105, "", "/Matrix [0 2 -2 0 0 0]")
            .AddStream(106, "/ImageMask true /Width 1 /Height 1", "x")
            .Add(107, "[/CalRGB << /WhitePoint [1 1 1] >>]")
            .Add(108, "[/Indexed /DeviceRGB 0 <000000>]")
            .Add(109, "[/Separation /Ink /DeviceGray << /FunctionType 2 /N 1 /Domain [0 1] >>]")
            .Open("", "/StructTreeRoot << /ParentTree << /Nums [0 [null << /S /P >>]] >> >>");
    m_reader.Begin(m_doc.GetPage(1));
  }
  // Elements of other types are passed over for good, so a test has to ask in the order of the
  // content. At the end it throws, and a missing element fails the test instead of being read
  // through a null pointer.
  Element& Next(Element::Type type) {
    while (Element* const element = m_reader.Next()) {
      if (element->GetType() == type) return *element;
    }
    throw std::runtime_error("No such element");
  }
  ElementReader& GetReader() { return m_reader; }
  SDF::SDFDoc& GetDoc() { return m_doc.GetSDFDoc(); }

private:
  // Declared before the reader, so that it is destroyed after it.
  PDFDoc m_doc;
  ElementReader m_reader;
};

TEST(Element, BuildsPaths) {
  // A second h adds nothing, and v repeats the current point as its first control point where y
  // repeats the end as its second. A line without a move starts at its own end, (5, 6). After a
  // rectangle that n has ended, it starts at the rectangle's corner (1, 2) instead. A text object
  // between a path and its S doesn't lose the path.
  const struct {
    const char* content;
    std::vector<std::uint8_t> types;
    std::vector<double> points;
  } cases[] = {
      {"1 2 m 3 4 l h h S", {e_moveto, e_lineto, e_closepath}, {1, 2, 3, 4}},
      {"h S", {}, {}},
      {"2 2 m 0 0 1 1 v f", {e_moveto, e_cubicto}, {2, 2, 2, 2, 0, 0, 1, 1}},
      {"2 2 m 0 0 1 1 y f", {e_moveto, e_cubicto}, {2, 2, 0, 0, 1, 1, 1, 1}},
      {"5 6 l S", {e_moveto, e_lineto}, {5, 6, 5, 6}},
      {"1 2 3 4 re n 5 6 l S", {e_moveto, e_lineto}, {1, 2, 5, 6}},
      {"1 2 3 4 re BT /F 1 Tf (a) Tj ET S", {e_rect}, {1, 2, 3, 4}},
  };
  for (const auto& c : cases) {
    Content content(c.content);
    const Element* path = &content.Next(Element::e_path);
    // In one case an n comes first and gives a path element that paints nothing, so the next one
    // is meant.
    if (!IsPaintingElement(*path)) path = &content.Next(Element::e_path);
    EXPECT_THAT(path->GetPath().types, ElementsAreArray(c.types)) << c.content;
    EXPECT_THAT(path->GetPath().points, ElementsAreArray(c.points)) << c.content;
  }
}

TEST(Element, PlacesCharacters) {
  // At size 10 "a" advances by 5, "b" by 10 and the blank by 2.5. With 1 Tc, 2 Tw and 50 Tz, "a"
  // takes (5 + 1) / 2 = 3 and the blank (2.5 + 1 + 2) / 2 = 2.75, so "b" is at 5.75. In a TJ array
  // 100 moves back by 1, and a name is passed over. A number after the last string is worth what
  // it was under the old font and scale, so -500 stays 5 at size 20 or 0. Td drops it.
  const struct {
    const char* content;
    const char* characters;
  } cases[] = {
      {"(ab) Tj (a) Tj", "97@0,0 98@5,0 97@15,0 "},
      {"1 Tc 2 Tw 50 Tz 3 Ts (a b) Tj", "97@0,3 32@3,3 98@5.75,3 "},
      {"[(a) 100 /x 100 (b) -500] TJ (a) Tj", "97@0,0 98@3,0 97@18,0 "},
      {"[-500] TJ /F 20 Tf 50 Tz (a) Tj", "97@5,0 "},
      {"[-500] TJ /F 0 Tf (a) Tj", "97@5,0 "},
      {"[-500] TJ /V 10 Tf <0001> Tj", "1@2,-9 "},
      {"[(a) -500] TJ 0 -1 Td (a) Tj", "97@0,0 97@0,-1 "},
      {"1 -4 TD (a) Tj (b) ' 0 1 (aa) \"", "97@1,-4 98@1,-8 97@1,-12 97@7,-12 "},
      {"(a) Tj 9 9 m 8 8 l S (a) Tj 1 0 0 1 7 7 Tm (b) Tj", "97@0,0 97@5,0 98@0,0 "},
      {"/H 10 Tf 9 Tw <00200102 03> Tj", "32@0,0 258@6,0 3@12,0 "},
      {"/V 10 Tf 5 Ts 50 Tz [<0001> 100 <0002>] TJ", "1@-1.5,-4 2@-1.5,-15 "},
      {"/T3 10 Tf (aa) Tj", "97@0,0 97@20,0 "},
  };
  for (const auto& c : cases) {
    // Text that comes before a font is set places no characters and leaves the position at the
    // start, which each case relies on.
    Content content(std::string("BT (no font) Tj (none) ' /F 10 Tf ") + c.content);
    std::ostringstream found;
    while (const Element* const element = content.GetReader().Next()) {
      // Adding 0.0 turns a y of -0 into 0, which would otherwise be printed with its sign.
      for (CharIterator it = element->GetCharIterator(); it.HasNext(); ++it)
        found << it->char_code << '@' << it->x << ',' << it->y + 0.0 << ' ';
    }
    EXPECT_EQ(found.str(), c.characters) << c.content;
  }
}

TEST(Element, CarriesNumbersAfterTheLastStringInTheNextRun) {
  Content content("BT /F 10 Tf [(a) -500] TJ /F 20 Tf [-50 (b)] TJ");
  EXPECT_EQ(content.Next(Element::e_text).GetPosAdjustment(), 0);
  // The -500 moved by 5 at size 10. At size 20 the same distance is -250, and with the -50 of the
  // second array it makes -300.
  EXPECT_EQ(content.Next(Element::e_text).GetPosAdjustment(), -300);
  EXPECT_TRUE(content.GetReader().IsChanged(GState::e_text_pos_offset));
}

TEST(Element, TakesOtherText) {
  Content content("BT /F 10 Tf [(aaa) (b)] TJ");
  Element& text = content.Next(Element::e_text);
  // The new text is a part of the element's own bytes, so source and target may overlap.
  text.SetTextData(text.GetTextBytes().first(1));
  std::vector<std::uint32_t> codes;
  for (auto it = text.GetCharIterator(); it != text.GetCharIteratorEnd(); ++it)
    codes.push_back(it->char_code);
  EXPECT_THAT(codes, ElementsAre('a', 0, 0)) << "the layout is still that of the old text";
  text.UpdateTextLength();
  EXPECT_EQ(text.GetTextLength(), 5);
  EXPECT_EQ(text.GetTextString(), UString(u"a"));
  // Unicode text is stored as two bytes a character, the high byte first.
  text.SetTextData(UString(u"A\u0142"));
  EXPECT_THAT(text.GetTextBytes(), ElementsAre(0, 0x41, 1, 0x42));
  // The second run started at 15 behind three characters. It now follows the length last measured,
  // which is 5, since no UpdateTextLength came after the later SetTextData.
  EXPECT_EQ(content.Next(Element::e_text).GetCharIterator()->x, 5);
}

TEST(Element, MeasuresItself) {
  // A stroke adds half its width, but a mitred corner can reach ten times as far with the default
  // limit, so 2 w gives a margin of 10. A width of 0 still gets 0.001. A filled curve counts its
  // control points and ignores the width. Text goes from descent to ascent: at size 10, scaled by
  // 2 and moved by 1, that is from 1 - 4 = -3 to 1 + 16 = 17. The form's matrix turns its unit box
  // into -2 to 0 by 0 to 2, and cm then moves it by 5.
  const struct {
    const char* content;
    Element::Type type;
    std::vector<double> box;
  } cases[] = {
      {"2 w 0 0 9 9 re S", Element::e_path, {-1, -1, 10, 10}},
      {"2 w 0 0 m 9 9 l S", Element::e_path, {-1, -1, 10, 10}},
      {"2 w 0 0 m 9 9 l 9 0 l S", Element::e_path, {-10, -10, 19, 19}},
      {"2 w 1 j 0 0 m 9 9 l 9 0 l S", Element::e_path, {-1, -1, 10, 10}},
      {"0 w 2 0 0 2 0 0 cm 0 0 m 1 0 l S", Element::e_path, {-0.001, -0.001, 2.001, 0.001}},
      {"9 w 1 1 m 5 -1 0 7 2 2 c f", Element::e_path, {0, -1, 5, 7}},
      {"n", Element::e_path, {}},
      {"BT /F 10 Tf 2 0 0 2 1 1 Tm (ab) Tj", Element::e_text, {1, -3, 31, 17}},
      {"BT /F 10 Tf 1 Tr 1 j 4 w (a) Tj", Element::e_text, {-2, -4, 7, 10}},
      {"BT /V 10 Tf <00010002> Tj", Element::e_text, {-3, -21, 7, -1}},
      {"BT /T3 10 Tf (aa) Tj", Element::e_text, {0, 0, 30, 10}},
      {"BT /F 10 Tf () Tj", Element::e_text, {}},
      {"100 0 0 -50 10 70 cm /Im Do", Element::e_image, {10, 20, 110, 70}},
      {"1 0 0 1 5 0 cm /Fm Do", Element::e_form, {3, 0, 5, 2}},
      {"/Sh sh", Element::e_shading, {1, 2, 3, 4}},
      {"q", Element::e_group_begin, {}},
  };
  for (const auto& c : cases) {
    Content content(c.content, "/Shading << /Sh << /BBox [1 2 3 4] /Matrix [9 0 0 9 0 0] >> >>");
    Rect box;
    std::vector<double> found;
    if (content.Next(c.type).GetBBox(box)) found = {box.x1, box.y1, box.x2, box.y2};
    EXPECT_THAT(found, Pointwise(DoubleNear(1e-9), c.box)) << c.content;
  }
}

TEST(Element, PutsDefaultColorSpacesOnlyIntoCopies) {
  // Components are cut to the range from 0 to 1, so 2 0.5 -1 becomes 1, 0.5, 0. The /Default
  // spaces take the place of device spaces wherever these are used, also as the base of /Palette,
  // in an image and in a shading.
  Content content("2 0.5 -1 rg /Palette CS n /Ink cs 0.5 G n /Im Do /Sh sh",
                  "/ColorSpace << /DefaultRGB 107 0 R /DefaultGray 109 0 R /Palette 108 0 R /Ink 109 0 R >> "
                  "/Shading << /Sh << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 1 1] /Function << "
                  "/FunctionType 2 /N 1 /Domain [0 1] /C0 [0 0 0] /C1 [1 1 1] >> >> >>");
  const GState& state = *content.Next(Element::e_path).GetGState();
  EXPECT_EQ(state.GetFillColorSpace().GetType(), ColorSpace::e_cal_rgb);
  EXPECT_EQ(state.GetFillColor(), ColorPt(1, 0.5, 0));
  EXPECT_EQ(state.GetStrokeColorSpace().GetBaseColorSpace().GetType(), ColorSpace::e_cal_rgb);
  // The replaced base is in the state's copy, and the array in the document still has /DeviceRGB.
  EXPECT_EQ(ColorSpace(content.GetDoc().GetObj(108)).GetBaseColorSpace().GetType(), ColorSpace::e_device_rgb);

  // The state is held by reference and now shows the values for the second path.
  content.Next(Element::e_path);
  // /DefaultGray is this same separation, so putting it in place of its own alternate would nest
  // it within itself.
  EXPECT_EQ(state.GetFillColorSpace().GetAlternateColorSpace().GetType(), ColorSpace::e_device_gray);
  EXPECT_EQ(state.GetStrokeColorSpace().GetType(), ColorSpace::e_separation);
  EXPECT_EQ(content.Next(Element::e_image).GetImageColorSpace().GetType(), ColorSpace::e_separation);
  EXPECT_EQ(content.Next(Element::e_shading).GetShading().GetColorSpace().GetType(), ColorSpace::e_cal_rgb);
}

TEST(ElementHostile, ColorSpacesOutliveTheirOperands) {
  Content content("q [/Indexed /DeviceRGB 0 <010203>] cs n Q BT");
  // The array stands in the content and not in an object of the document. The copy is read after Q
  // and BT, when the operands of cs are gone, so the colour space has to keep the array alive
  // itself.
  const ColorSpace space = content.Next(Element::e_path).GetGState()->GetFillColorSpace();
  content.Next(Element::e_text_begin);
  EXPECT_STREQ(space.GetSDFObj()->GetAt(0)->GetName(), "Indexed");
}

TEST(Element, AppliesAnExtGState) {
  // Opacities are cut to the range from 0 to 1, and a string as /LW leaves the width alone. Of
  // several blend modes the first known one counts, here /Multiply. /BG2 wins over /BG although it
  // comes first. A line cap of 2.7 becomes 2. /OP without /op sets the overprint for filling as
  // well, while /B gives the two separately.
  Content content(
      "2 0 0 2 0 0 cm /A gs n /B gs n",
      "/ExtGState << /A << /AIS 0 /CA 1.5 /ca -1 /LW (x) /BM [/Foo /Multiply /Screen] /OP true /BG2 /Two "
      "/BG /One /D [[1 2] 3] /LC 2.7 /Font [100 0 R 12] /RI /Saturation "
      "/SMask << /S /Alpha /G 105 0 R >> >> /B << /op false /OP true /BM /Foo /SMask /None >> >>");
  const GState& state = *content.Next(Element::e_path).GetGState();
  EXPECT_EQ(state.GetStrokeOpacity(), 1);
  EXPECT_EQ(state.GetFillOpacity(), 0) << "entries of a wrong kind cost only themselves";
  EXPECT_EQ(state.GetLineWidth(), 1);
  EXPECT_EQ(state.GetBlendMode(), GState::e_bl_multiply);
  EXPECT_TRUE(state.GetFillOverprint());
  EXPECT_STREQ(state.GetBlackGenFunct()->GetName(), "Two");
  EXPECT_THAT(state.GetDashes(), ElementsAre(1, 2));
  EXPECT_EQ(state.GetLineCap(), GState::e_square_cap);
  EXPECT_EQ(state.GetFontSize(), 12);
  EXPECT_EQ(state.GetRenderingIntent(), e_saturation);
  // The mask keeps the matrix in force when gs was run, here the scale of 2. /SMask /None puts the
  // identity back.
  EXPECT_EQ(state.GetSoftMaskTransform().m_a, 2);

  content.Next(Element::e_path);
  EXPECT_TRUE(state.GetStrokeOverprint());
  EXPECT_FALSE(state.GetFillOverprint());
  EXPECT_EQ(state.GetBlendMode(), GState::e_bl_compatible);
  EXPECT_TRUE(state.GetSoftMaskTransform().IsIdentity());
}

TEST(Element, RepairsAnExtGStateOnlyForPDFA) {
  const std::string file = SDF::PDFFile()
                               .Add(1, "<< /Type /Catalog >>")
                               .Add(2, "<< /BM [/Screen /Foo] /TR /Default >>")
                               .AddStream(3, "/Resources << /ExtGState << /A 2 0 R >> >>", "/A gs")
                               .AddXRef()
                               .Text();
  // Level 0 leaves the file's objects alone. Level 1 replaces the /TR name, and level 3 also
  // replaces the unknown blend mode and notes an error for it.
  for (const std::uint32_t level : {0, 1, 3}) {
    SDF::SDFDoc doc(std::make_unique<Filters::ExtBufInputFilter>(SDF::AsBytes(file)), false, level);
    ElementReader reader;
    reader.Begin(doc.GetObj(3));
    // The repair happens while gs is run, so the reader has to take this step before the objects
    // are looked at.
    reader.Next();
    EXPECT_STREQ(doc.GetObj(2)->FindObj("TR")->GetName(), level == 0 ? "Default" : "Bad");
    EXPECT_STREQ(doc.GetObj(2)->FindObj("BM")->GetAt(1)->GetName(), level == 3 ? "Normal" : "Foo");
    EXPECT_EQ(doc.GetImpl().GetPDFAErrors().HasError(21021), level == 3);
  }
}

TEST(Element, BelongsToTheInnermostSequenceWithAnID) {
  // /Span has no ID, so the path inside it belongs to the enclosing sequence 1. A marked point
  // such as /X opens nothing. The parent array has entries for 0 and 1, so 2 has an ID but no
  // parent, and properties that aren't found give no ID.
  Content content(
      "n /P << /MCID 1 >> BDC /Span BMC n EMC /X MP n EMC /P << /MCID 2 >> BDC n EMC /P /No BDC n");
  for (const auto& [mcid, has_parent] :
       {std::pair{-1, false}, {1, true}, {1, true}, {2, false}, {-1, false}}) {
    const Element& path = content.Next(Element::e_path);
    EXPECT_EQ(path.GetStructMCID(), mcid);
    EXPECT_EQ(path.GetParentStructElement().IsValid(), has_parent) << mcid;
  }
}

TEST(Element, AnswersOnlyForWhatItIs) {
  Content content("n /Saturation ri /Bare Do");
  Element& path = content.Next(Element::e_path);
  // A path has no object to exchange, so this throws. An image accepts a form below, and from then
  // on answers as one.
  EXPECT_THAT([&] { path.SetXObject(content.GetDoc().GetObj(104)); },
              ThrowsMessage<Common::Exception>(StrEq("Bad xobj")));
  EXPECT_THROW(path.GetImageWidth(), Common::Exception);

  Element& image = content.Next(Element::e_image);
  EXPECT_FALSE(content.GetDoc().IsModified()) << "a missing /Subtype is only guessed";
  // The image has no intent of its own, so it takes the one that ri has set in the graphics state.
  EXPECT_EQ(image.GetImageRenderingIntent(), e_saturation);
  EXPECT_THAT([&] { image.GetFormXObj(); }, ThrowsMessage<Common::Exception>(StrEq("Not an e_form")));
  image.SetXObject(content.GetDoc().GetObj(105));
  EXPECT_EQ(image.GetFormXObj()->GetMatrix().m_b, 2);
}

TEST(ElementHostile, InlineImagesHoldOnlyWhatArrives) {
  // The first image claims 1.6 thousand million bytes but brings two. The size becomes one full
  // row of 40000, the least that holds them. The second claims 18 thousand million and is refused.
  Content content(
      "BI /W 40000 /H 40000 /BPC 8 /CS /G /F /AHx ID 4142> EI BI /W 2000000000 /H 9 /BPC 8 /CS /G ID x");
  EXPECT_EQ(content.Next(Element::e_inline_image).GetImageDataSize(), 40000U);
  EXPECT_THROW(content.GetReader().Next(), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF
