/*
 * Reads pages from test packages and checks the elements that come out, the errors reported and
 * the markup written back. Rewrite and GetKinds pull elements from a FixedPageReader until it
 * returns null and reduce them to a string. The reader turns nesting into a flat sequence, in
 * which a Canvas appears as a beginning and an end. Errors gather in the package during reading,
 * so they are looked at after the loop.
 */
#include "XPS/Elements/Element.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "FontSupport/TestFonts.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Canvas.h"
#include "XPS/Elements/Glyphs.h"
#include "XPS/Elements/Path.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/FixedPage.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

// The page's markup as it is written again, without its own tag, and the errors in brackets.
std::string Rewrite(const std::string& content) {
  TestPackage package(OnePage(content));
  PackageWriterContext context;
  FixedPageReader reader(*package, package->GetPageContents().front());
  std::string written = Written([&](auto& output) {
    while (const Element* const element = reader.GetNextSkippingErrors()) element->Write(context, output);
  });
  // Line feeds are dropped so that the expected markup can be written without them.
  std::erase(written, '\n');
  for (const std::string& error : package.m_errors) written += "[" + error + "]";
  return written;
}

// The kinds of all elements: "C" and "/" for a Canvas, "P" and "G" for what can be drawn.
std::string GetKinds(const std::string& content) {
  TestPackage package(OnePage(content));
  FixedPageReader reader(*package, package->GetPageContents().front());
  // The element type is an index into "C/GP", so the string must keep the order of the type
  // values: Canvas, its end, Glyphs, Path.
  std::string kinds;
  while (const Element* const element = reader.GetNextSkippingErrors()) kinds += "C/GP"[element->GetType()];
  return kinds;
}

TEST(XPSElements, PageIsAFlatSequence) {
  const std::string path = "<Path/>";
  const std::string glyphs = "<Glyphs FontRenderingEmSize='1' FontUri='a' OriginX='0' OriginY='0'/>";
  const std::string compatibility =
      "<mc:AlternateContent xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006'>";
  // A Canvas without drawable content leaves no trace, not even its end. Unknown elements vanish
  // with their content, while AlternateContent and Choice vanish but let their content through. A
  // Canvas that fails takes its content with it, whereas a failing Glyphs is dropped alone and its
  // siblings stay.
  const struct {
    const char* name;
    std::string content, kinds;
  } cases[] = {
      {"nested", "<Canvas>" + path + "<Canvas>" + glyphs + "</Canvas>" + path + "</Canvas>" + path,
       "CPCG/P/P"},
      {"empty canvases", "<Canvas/><Canvas><Canvas.Resources/></Canvas>" + path, "P"},
      {"unknown elements",
       "<new xmlns='urn:new'><Path/></new><FixedPage.Resources/><Canvas>" + path + "<Other/>" + path +
           "</Canvas>" + path,
       "CPP/P"},
      {"wrappers",
       compatibility + "</mc:AlternateContent>" + "<Canvas>" + compatibility + "<mc:Choice>" + path +
           "<Canvas>" + path + "</Canvas></mc:Choice></mc:AlternateContent>" + path + "</Canvas>" + path,
       "CPCP/P/P"},
      {"errors",
       "<Canvas Clip='{StaticResource no}'>" + path + "</Canvas><Glyphs/><Canvas><Glyphs/>" + path +
           "</Canvas>" + path,
       "CP/P"},
  };
  for (const auto& c : cases) EXPECT_EQ(GetKinds(c.content), c.kinds) << c.name;
}

TEST(XPSElements, ReadBackWhatTheyWrite) {
  const std::string glyphs =
      "<Glyphs FontUri=\"/f.ttf#1\" FontRenderingEmSize=\"12\" OriginX=\"1\" OriginY=\"2\"";
  // These strings are in the writer's own form, with its attribute order and the blank after path
  // data, since the comparison is exact. The {} in front of UnicodeString marks the brace after it
  // as plain text and has to be written again.
  const std::string cases[] = {
      "<Path Data=\"M0,0 L5,5 \" Fill=\"#80FF0000\"/>",
      "<Path Data=\"M0,0 L5,5 \" StrokeEndLineCap=\"Round\" StrokeStartLineCap=\"Triangle\" "
      "StrokeLineJoin=\"Bevel\" StrokeMiterLimit=\"4\" StrokeThickness=\"0.5\" Stroke=\"#00FF00\" "
      "StrokeDashArray=\"1 2.5\" StrokeDashCap=\"Square\" StrokeDashOffset=\"3\" "
      "AutomationProperties.Name=\"a&amp;b\" FixedPage.NavigateUri=\"x#y#z\" xml:lang=\"de\" Name=\"n\" "
      "RenderTransform=\"2,0,0,2,0,0\" Clip=\"M1,1 L2,2 \" Opacity=\"0.25\"/>",
      "<Path Data=\"M0,0 L5,5 \" FixedPage.NavigateUri=\"#Target\"/>",
      "<Canvas RenderOptions.EdgeMode=\"Aliased\" Opacity=\"0.5\"><Path Data=\"M0,0 L5,5 \"/></Canvas>",
      glyphs +
          " Indices=\"(2:1)17,50;;3,,10,-5;0\" UnicodeString=\"{}{a&lt;b}\" "
          "StyleSimulations=\"BoldItalicSimulation\"/>",
      "<Glyphs FontUri=\"/f.ttf\" BidiLevel=\"1\" IsSideways=\"true\" FontRenderingEmSize=\"12\" "
      "OriginX=\"1\" OriginY=\"2\"/>",
  };
  for (const std::string& markup : cases) EXPECT_EQ(Rewrite(markup), markup);
}

TEST(XPSElements, FoldASolidMaskIntoTheOpacity) {
  // The mask's alpha is 0x80, so the result is 0.5 * 128 / 255 = 0.25098, and the mask itself
  // disappears.
  EXPECT_EQ(Rewrite("<Path Data='M0,0L5,5' Opacity='0.5' OpacityMask='#80000000'/>"),
            "<Path Data=\"M0,0 L5,5 \" Opacity=\"0.25098\"/>");
}

TEST(XPSElements, FindResourcesFromTheInsideOut) {
  // The colour is completed where it is used: 0001 makes it #000001, so the blue component tells
  // which dictionary the brush came from.
  const std::string brush = "<SolidColorBrush x:Key='k' Color='#00";
  const auto resources = [](const std::string& element, const std::string& entries) {
    return "<" + element + ".Resources><ResourceDictionary>" + entries + "</ResourceDictionary></" + element +
           ".Resources>";
  };
  // The same path stands before, inside and after the Canvas. It should find the page's brush,
  // then the one of the Canvas, then the page's again, hence "121".
  const std::string path = "<Path Data='M0,0' Fill='{StaticResource k}'/>";
  TestPackage package(OnePage(resources("FixedPage", brush + "0001'/>") + path + "<Canvas>" +
                              resources("Canvas", brush + "0002'/>") + path + "</Canvas>" + path));
  FixedPageReader reader(*package, package->GetPageContents().front());
  std::string colors;
  while (const Element* const element = reader.GetNextSkippingErrors()) {
    // The beginning and end of the Canvas come through the same loop and have no fill to cast to.
    if (element->GetType() != Element::e_path) continue;
    const Brush* const fill = static_cast<const Path*>(element)->GetFill();
    colors += std::to_string(
        static_cast<int>(static_cast<const SolidColorBrush*>(fill)->GetColor().m_components[2] * 255 + 0.5));
  }
  EXPECT_EQ(colors, "121");
  EXPECT_TRUE(package.m_errors.empty());
}

TEST(XPSElements, TellWhatIsMissing) {
  // As the faulty element is the whole content, nothing is written and the bracketed error is all
  // that remains.
  const struct {
    const char *markup, *error;
  } cases[] = {
      {"<Path RenderTransform='{StaticResource k}'/>",
       "Path: RenderTransform with the given xKey was not found in the Resource Dictionary"},
      {"<Path Data='{StaticResource k}'/>",
       "Path: Data with the given xKey was not found in the Resource Dictionary"},
      {"<Glyphs/>", "FixedPage: Glyphs: Font Size is not specified"},
      {"<Glyphs FontRenderingEmSize='1' FontUri='a' OriginX='0'/>",
       "FixedPage: Glyphs: OriginY is not specified"},
  };
  for (const auto& c : cases) EXPECT_EQ(Rewrite(c.markup), "[" + std::string(c.error) + "]");
}

TEST(XPSGlyphs, ParsesIndices) {
  // An index given as 0 must differ from one left out, so the first field records that it was
  // given.
  const GlyphIndex given_zero{true};
  // In "(2:1)17,50" the cluster counts are 2 and 1, the index 17 and the advance 50. "3,,10,-5"
  // has no advance but two offsets. A semicolon separates entries, so a trailing one adds an empty
  // entry and an empty text is one empty entry. A count of 0 becomes 1, and 70000, too large for
  // 16 bits, becomes index 0.
  const struct {
    const char* text;
    std::vector<GlyphIndex> entries;
  } cases[] = {
      {"(2:1)17,50;;3,,10,-5", {{true, true, 2, 1, 17, 50}, {}, {true, false, 1, 1, 3, 0, 10, -5}}},
      {"0; 68 ;", {given_zero, {true, false, 1, 1, 68}, {}}},
      {"(0:3)70000", {{true, false, 1, 3, 0}}},
      {"(2) 5", {{true, false, 2, 1, 5}}},
      {"", {{}}},
  };
  for (const auto& c : cases) EXPECT_EQ(ParseIndices(c.text), c.entries) << c.text;
  EXPECT_EQ(FailureOf([] { ParseIndices(std::string(1'000'000, ';')); }), "Glyphs: Too many indices");
}

// Web packages know neither direction: the glyphs get offsets, which begin at the origin.
TEST(XPSGlyphs, PlacesTurnedTextForWebPackages) {
  std::ifstream file(s_liberation_sans, std::ios::binary);
  const std::string font{std::istreambuf_iterator<char>(file), {}};
  const std::string glyphs =
      "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='10' OriginX='3' OriginY='4' UnicodeString='Ai' ";
  auto parts = OnePage(glyphs + "BidiLevel='1'/>" + glyphs + "IsSideways='true' Clip='M0,0 L9,9'/>");
  parts.push_back({"f.ttf", font});
  TestPackage package(parts);
  PackageWriterContext context;
  context.SetLayout(false);
  // The offsets depend on glyph widths, and the font that holds them is a part of this package.
  context.mp_source_package = &*package;
  FixedPageReader reader(*package, package->GetPageContents().front());
  // Each call takes the next element from the reader, so the two calls must follow the order in
  // the page.
  const auto write_next = [&] {
    return Written([&](auto& output) { reader.GetNext()->Write(context, output); });
  };
  // In this font "A" is 66.7 hundredths of the em wide, and "i" 22.2.
  const std::string level = write_next();
  // The advances are 0, so both offsets count from the origin: "A" moves left by its own width,
  // 66.7, and "i" by both widths, 66.7 + 22.2 = 88.9.
  EXPECT_NE(level.find(" Indices=\",0,-66.69922;,0,-88.91602\""), std::string::npos) << level;
  EXPECT_EQ(level.find("BidiLevel"), std::string::npos);
  const std::string sideways = write_next();
  // The clip moves to a Canvas around the glyphs, where their added transform does not turn it.
  EXPECT_EQ(sideways.find("<Canvas Clip=\"M0,0 L9,9 \">"), 0U) << sideways;
  // The transform maps x,y to y,-x, so the origin -4,3 lands on the given 3,4. The offset of "A"
  // is half its width: 66.69922 / 2 = 33.34961.
  EXPECT_NE(sideways.find(" OriginX=\"-4\" OriginY=\"3\" Indices=\",0,-33.34961,"), std::string::npos);
  EXPECT_NE(sideways.find(" RenderTransform=\"0,-1,1,0,0,0\"/>\n</Canvas>\n"), std::string::npos);
}

TEST(XPSFixedPage, WritesWhatItRead) {
  TestPackage package(OnePage(""));
  PackageWriterContext context;
  const auto write = [&](const FixedPage& page) {
    return Written([&](auto& output) { page.Write(context, output); });
  };
  FixedPageReader reader(*package, package->GetPageContents().front());
  const std::string start =
      "<FixedPage xmlns=\"http://schemas.microsoft.com/xps/2005/06\" "
      "xmlns:x=\"http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key\" xml:lang=\"";
  EXPECT_EQ(write(reader.GetPage()), start + "en\" Width=\"816\" Height=\"1056\">\n");
  FixedPage page(10, 20, "");
  // The rectangle is given by two corners but written as position and size: 4 - 1 = 3 wide and 6 -
  // 2 = 4 high. The empty language above is written as "und".
  page.m_content_box = PDF::Rect(1, 2, 4, 6);
  page.m_name = "\"";
  EXPECT_EQ(write(page),
            start + "und\" Width=\"10\" Height=\"20\" ContentBox=\"1,2,3,4\" Name=\"&quot;\">\n");
}

}  // namespace
}  // namespace flx::xps
