/*
 * Converts small XPS packages to PDF and looks at the result as a reader would: by the colours of
 * drawn pixels, by the extracted text and by the objects for links and bookmarks. Most tests hand
 * page markup to Converted, which builds the package, runs the converter and keeps the document
 * together with the errors reported. Pages are 96 units wide and high and are drawn at 96 dpi, so
 * a unit of the markup is a pixel of the bitmap. Tests of whole documents change the parts of
 * OnePage instead. The hostile cases give input that could take endless time or memory and check
 * that conversion ends as intended.
 */
#include "XPS2PDF/XPS2PDFConverter.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "FontSupport/TestFonts.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/Render/DrawnPage.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/XPSTestTools.h"
#include "XPS2PDF/PathConversion.h"

namespace flx {
namespace {

using PDF::RGB;
using Parts = std::vector<Filters::zip::Entry>;

// A square inch, since an XPS unit is 1/96 inch. In PDF that makes 72 points, hence the factor
// 0.75 in the tests that look at boxes.
std::string Page(const std::string& content) {
  return "<FixedPage Width='96' Height='96' xml:lang='en' " + std::string(xps::s_page_namespaces) + ">" +
         content + "</FixedPage>";
}

std::string Read(const char* path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Two pixels beside each other, a red and a green one, of which each is one unit wide.
std::string MakePicture() {
  std::string file = "BM";
  // Appends each number as four bytes, the lowest first, as the BMP format wants it.
  const auto add = [&](std::initializer_list<int> numbers) {
    for (const int number : numbers) {
      for (int i = 0; i < 4; ++i) file += static_cast<char>(number >> 8 * i);
    }
  };
  // The file has 62 bytes, 54 of headers and 8 of pixels. The seventh number packs two fields of
  // 16 bits, one plane and 24 bits per pixel. A resolution of 3780 pixels per metre is 96 dpi,
  // which makes a pixel one unit wide.
  add({62, 0, 54, 40, 2, 1, 1 | 24 << 16, 0, 8, 3780, 3780, 0, 0});
  // The pixels stand as blue, green, red, and two zeros fill the row up to a multiple of four
  // bytes. The length must be given because the string would otherwise end at its first zero.
  return file + std::string("\x00\x00\xFF\x00\xFF\x00\x00\x00", 8);
}

// Runs the conversion in the constructor, so an exception that the converter lets out leaves no
// object behind. Failures that the converter gets over are collected in errors and don't stop it.
class Converted {
public:
  explicit Converted(const std::string& content, const Parts& more = {}) : m_draw(96) {
    Parts parts = xps::OnePage({});
    // The page is the last part of OnePage, so it has to be replaced before any others are added.
    parts.back().data = Page(content);
    parts.insert(parts.end(), more.begin(), more.end());
    Convert(parts);
  }
  explicit Converted(const Parts& parts) : m_draw(96) { Convert(parts); }

  RGB At(int x, int y) {
    // The page is drawn at the first call and the bitmap kept, so later changes to the document
    // wouldn't show.
    if (!m_bitmap.pixels) m_bitmap = m_draw.GetBitmap(doc.GetPage(1), PDF::PDFDraw::e_rgb);
    // Three bytes make a pixel, while rows lie stride bytes apart, which can be more than three
    // times the width. Row 0 is the top of the page, as in XPS.
    const std::uint8_t* const pixel = m_bitmap.pixels + y * m_bitmap.stride + 3 * x;
    return {pixel[0], pixel[1], pixel[2]};
  }
  std::string GetText() const {
    PDF::TextExtractor extractor;
    extractor.Begin(doc.GetPage(1));
    UString text;
    extractor.GetAsText(text);
    return text.ConvertToUtf8();
  }

  PDF::PDFDoc doc;
  std::vector<std::string> errors;

private:
  void Convert(const Parts& parts) {
    // The package ends with this function, so the finished document has to do without it. What the
    // package itself reports stays in its own list and doesn't reach errors.
    xps::TestPackage package(parts);
    XPS2PDFConverter converter(
        doc.GetSDFDoc(), [this](const Common::Exception& error) { errors.push_back(error.GetMessage()); });
    converter.ConvertPackage(*package);
  }

  PDF::PDFDraw m_draw;
  PDF::PDFDraw::Bitmap m_bitmap;
};

TEST(XPS2PDF, Paints) {
  constexpr RGB white = PDF::white, black = PDF::black, red = PDF::red, green = PDF::green, blue = PDF::blue;
  // The Viewbox covers exactly the two pixels of the picture. The tag is left open for the
  // Viewport and TileMode of each case.
  const std::string picture =
      "<ImageBrush ImageSource='/p.bmp' Viewbox='0,0,2,1' ViewboxUnits='Absolute' ViewportUnits='Absolute' ";
  // Doubles what it shows, from 10 units to 20. In the nested case the red area of 5 by 10 grows
  // to fill the inner square of 10, which the outer brush then enlarges to 20. With one doubling
  // missing, the pixel at 10,10 would stay white.
  const std::string visual =
      "<VisualBrush Viewbox='0,0,10,10' Viewport='0,0,20,20' ViewboxUnits='Absolute' "
      "ViewportUnits='Absolute' ";
  // Half red and half blue.
  const std::string stops =
      "<GradientStop Offset='0' Color='#FF0000'/><GradientStop Offset='0.5' Color='#FF0000'/>"
      "<GradientStop Offset='0.5' Color='#0000FF'/><GradientStop Offset='1' Color='#0000FF'/>";
  // Only the alpha matters in a mask. The middle of pixel 48 is 48.5 of 96, so about 0.495 of the
  // red remains and white gives the other channels 255 * 0.505, or 129. Pixel 84 lies under both
  // the fill and its frame and still has the single fading of 225, so the mask must apply to the
  // two together.
  const std::string faded =
      "<GradientStop Offset='0' Color='#FF000000'/><GradientStop Offset='1' Color='#00000000'/>";
  struct Pixel {
    int x, y;
    RGB color;
  };
  // Cases of outlines: a square cap adds half the thickness, so the first line of 20 ends at 70
  // instead of 60. With a miter limit of 1 the corner at 40,20 is cut 10 units out along its
  // diagonal. Pixel 45,14 is within that cut but beyond a plain bevel, and 48,11 is past it. The
  // line that turns back at 40 has a thickness of 10 and a limit of 4, so its tip reaches 4 * 5
  // further, to 60.
  const struct {
    const char* name;
    // Cases of canvases: two black squares at half opacity give 128 even where they overlap,
    // because the canvas is blended as a whole; blending each would give about 64 there. The
    // turned canvas maps x,y to 96 - y,x, which brings its clip to 66 to 96 across and 0 to 30
    // down. The green square behind it shows that clip and transform end with the canvas.
    std::string content;
    // Cases of brushes: the stops change colour at 30, halfway from 20 to 40. Padding keeps red to
    // the left and blue to the right. Reflection makes 0 to 10 blue, 10 to 20 red, 40 to 50 blue
    // and 50 to 60 red. Tiles 4 units wide put 80 at the start of one, red, and 83 at its end,
    // green. With FlipX the tile from 20 to 40 is mirrored, so 22 is green and 38 red.
    std::vector<Pixel> pixels;
  } cases[] = {
      {"holes of figures around one that isn't filled",
       "<Path Fill='#FF0000'><Path.Data><PathGeometry>"
       "<PathFigure StartPoint='0,0' IsClosed='true'><PolyLineSegment Points='60,0 60,60 0,60'/></PathFigure>"
       "<PathFigure StartPoint='0,0' IsFilled='false'><PolyLineSegment Points='90,90'/></PathFigure>"
       "<PathFigure StartPoint='20,20' IsClosed='true'><PolyLineSegment Points='40,20 40,40 "
       "20,40'/></PathFigure>"
       "</PathGeometry></Path.Data></Path>",
       {{10, 10, red}, {30, 30, white}, {70, 70, white}}},
      {"a pen that the geometry's transform leaves alone",
       "<Path Stroke='#0000FF' StrokeThickness='4'><Path.Data>"
       "<PathGeometry Figures='M1,1 L8,1' Transform='10,0,0,10,0,0'/></Path.Data></Path>",
       {{40, 10, blue}, {40, 15, white}, {40, 5, white}}},
      {"caps that differ",
       "<Path Data='M30,20 L60,20' Stroke='#000000' StrokeThickness='20' StrokeEndLineCap='Square'/>"
       "<Path Data='M30,70 L60,70' Stroke='#000000' StrokeThickness='20' StrokeStartLineCap='Triangle'/>",
       {{65, 12, black}, {25, 20, white}, {25, 70, black}, {23, 62, white}, {65, 70, white}}},
      {"corners cut off at the miter limit",
       "<Path Data='M10,20 h30 v30' Stroke='#000000' StrokeThickness='20' StrokeMiterLimit='1'/>"
       "<Path Data='M20,80 h20 h-10' Stroke='#0000FF' StrokeThickness='10' StrokeMiterLimit='4'/>",
       {{45, 14, black}, {48, 11, white}, {57, 80, blue}, {62, 80, white}}},
      {"opacity once for a canvas",
       "<Canvas Opacity='0.5'><Path Data='M0,0h50v50h-50z' Fill='#000000'/>"
       "<Path Data='M25,25h50v50h-50z' Fill='#000000'/></Canvas>",
       {{10, 10, {128, 128, 128}}, {40, 40, {128, 128, 128}}, {70, 70, {128, 128, 128}}}},
      {"a clip in a turned canvas",
       "<Canvas RenderTransform='0,1,-1,0,96,0' Clip='M0,0h30v30h-30z'>"
       "<Path Data='M0,0h96v96h-96z' Fill='#FF0000'/></Canvas><Path Data='M0,90h5v5h-5z' Fill='#00FF00'/>",
       {{80, 10, red}, {50, 10, white}, {80, 50, white}, {2, 92, green}}},
      {"a gradient and its repetition",
       "<Path Data='M0,0h96v30h-96z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' "
       "StartPoint='20,0' "
       "EndPoint='40,0'><LinearGradientBrush.GradientStops>" +
           stops +
           "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>"
           "<Path Data='M0,40h96v30h-96z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' "
           "StartPoint='20,0' EndPoint='40,0' SpreadMethod='Reflect'><LinearGradientBrush.GradientStops>" +
           stops + "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>",
       {{5, 10, red}, {90, 10, blue}, {5, 50, blue}, {15, 50, red}, {45, 50, blue}, {55, 50, red}}},
      {"rings around a centre",
       "<Path Data='M0,0h96v96h-96z'><Path.Fill><RadialGradientBrush MappingMode='Absolute' Center='48,48' "
       "GradientOrigin='48,48' RadiusX='20' RadiusY='10' SpreadMethod='Reflect'>"
       "<RadialGradientBrush.GradientStops>" +
           stops + "</RadialGradientBrush.GradientStops></RadialGradientBrush></Path.Fill></Path>",
       {{48, 48, red}, {63, 48, blue}, {48, 55, blue}, {73, 48, blue}, {83, 48, red}}},
      {"a mask that fades, on a fill and its frame",
       "<Path Data='M10,10h76v76h-76z' Fill='#FF0000' Stroke='#FF0000' StrokeThickness='4' "
       "Opacity='0.999999'>"
       "<Path.OpacityMask><LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='96,0'>"
       "<LinearGradientBrush.GradientStops>" +
           faded + "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.OpacityMask></Path>",
       {{48, 48, {255, 129, 129}}, {84, 48, {255, 225, 225}}}},
      {"a picture, once, repeated and mirrored",
       "<Path Data='M0,0h96v20h-96z'><Path.Fill>" + picture +
           "Viewport='0,0,20,20' TileMode='None'/></Path.Fill></Path>" +
           "<Path Data='M0,30h96v20h-96z'><Path.Fill>" + picture +
           "Viewport='0,30,4,20' TileMode='Tile'/></Path.Fill></Path>" +
           "<Path Data='M0,60h80v20h-80z'><Path.Fill>" + picture +
           "Viewport='0,60,20,20' TileMode='FlipX'/></Path.Fill></Path>",
       {{2, 10, red},
        {18, 10, green},
        {40, 10, white},
        {80, 40, red},
        {83, 40, green},
        {2, 70, red},
        {18, 70, green},
        {22, 70, green},
        {38, 70, red},
        {58, 70, green}}},
      {"a picture in two rectangles",
       "<Path Data='M0,0h30v20h-30z M60,0h30v20h-30z'><Path.Fill>" + picture +
           "Viewport='0,0,90,20' TileMode='None'/></Path.Fill></Path>",
       {{10, 10, red}, {40, 10, white}, {50, 10, white}, {80, 10, green}}},
      {"a drawing in a drawing",
       "<Path Data='M0,0h20v20h-20z'><Path.Fill>" + visual +
           "><VisualBrush.Visual>"
           "<Path Data='M0,0h10v10h-10z'><Path.Fill>" +
           visual +
           "><VisualBrush.Visual>"
           "<Path Data='M0,0h5v10h-5z' Fill='#FF0000'/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>"
           "</VisualBrush.Visual></VisualBrush></Path.Fill></Path>",
       {{10, 10, red}, {30, 10, white}}},
      {"a brush from resources that stand behind an element of another program",
       "<n:a xmlns:n='urn:new'/><FixedPage.Resources><ResourceDictionary><n:a xmlns:n='urn:new'/>"
       "<SolidColorBrush x:Key='b' Color='#FF0000'/></ResourceDictionary></FixedPage.Resources>"
       "<Path Data='M0,0h50v50h-50z' Fill='{StaticResource b}'/>",
       {{10, 10, red}}},
      {"a brush without anything to show",
       "<Path Data='M0,0h50v50h-50z'><Path.Fill>" + visual + "/></Path.Fill></Path>",
       {{10, 10, white}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Converted page(c.content, {{"p.bmp", MakePicture()}});
    // The message is evaluated only when the check fails, so front is never called on an empty
    // list.
    EXPECT_TRUE(page.errors.empty()) << page.errors.front();
    for (const Pixel& pixel : c.pixels)
      EXPECT_EQ(page.At(pixel.x, pixel.y), pixel.color) << pixel.x << ' ' << pixel.y;
  }
}

TEST(XPS2PDF, WritesTextThatCanBeFound) {
  // Left open for the attributes of each case. The font is added as the part /f.ttf below.
  const std::string glyphs = "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='10' OriginX='5' Fill='#000000' ";
  // In ';(3:1)71;;' the first glyph comes from its character, then three characters share glyph
  // 71, a ligature, and the last two are looked up again. The extracted text must still hold all
  // six letters. Where Indices stand without a UnicodeString, the characters have to be found
  // through the font.
  const struct {
    const char* name;
    std::string content;
    std::string text;
  } cases[] = {
      {"by characters", glyphs + "OriginY='20' UnicodeString='plain text'/>", "plain text"},
      {"a cluster of one glyph", glyphs + "OriginY='20' UnicodeString='office' Indices=';(3:1)71;;'/>",
       "office"},
      {"glyphs without a text", glyphs + "OriginY='20' Indices='36;37;38;'/>", "ABC"},
      {"a glyph that the font lacks", glyphs + "OriginY='20' UnicodeString='ab' Indices='68;60000'/>", "ab"},
      {"invisible",
       "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='10' OriginX='5' OriginY='20' "
       "UnicodeString='hidden'/>",
       "hidden"},
      {"bold and slanted",
       glyphs + "OriginY='20' StyleSimulations='BoldItalicSimulation' UnicodeString='strong'/>", "strong"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Converted page(c.content, {{"f.ttf", Read(s_liberation_sans)}});
    EXPECT_TRUE(page.errors.empty());
    // Only the beginning is compared, so whatever the extractor adds behind the text doesn't
    // matter. A text that is too short still fails.
    EXPECT_EQ(page.GetText().substr(0, c.text.size()), c.text);
  }
}

TEST(XPS2PDF, PlacesGlyphsByTheirAdvances) {
  // Full stops, which are a tenth of the em wide, at 10 and at 60; and one from right to left that ends
  // at 90.
  const std::string glyphs = "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='40' Fill='#000000' ";
  // Advances are hundredths of the em: 125 at a size of 40 is 50 units, which leads from 10 to 60.
  // From right to left, 100 moves the second stop 40 units to the left, from 84 to 44.
  Converted page(glyphs + "OriginX='10' OriginY='40' UnicodeString='..' Indices=',125;'/>" + glyphs +
                     "OriginX='90' OriginY='90' BidiLevel='1' UnicodeString='..' Indices=',100;'/>",
                 {{"f.ttf", Read(s_liberation_sans)}});
  for (const int x : {15, 65}) EXPECT_EQ(page.At(x, 37), PDF::black) << x;
  // The second stop would cover this place if the font's own advance were used.
  EXPECT_EQ(page.At(26, 37), PDF::white);
  for (const int x : {84, 44}) EXPECT_EQ(page.At(x, 87), PDF::black) << x;
}

TEST(XPS2PDF, ADamagedElementCostsOnlyItself) {
  Converted page(
      "<Canvas><Canvas.OpacityMask><ImageBrush ImageSource='/none.png' Viewbox='0,0,1,1' Viewport='0,0,1,1' "
      "ViewboxUnits='Absolute' ViewportUnits='Absolute'/></Canvas.OpacityMask>"
      "<Path Data='M0,0h90v90h-90z' Fill='#FF0000'/></Canvas>"
      "<Glyphs FontUri='/none.ttf' FontRenderingEmSize='10' OriginX='5' OriginY='20' UnicodeString='a'/>"
      "<Path Data='M0,0h90v90h-90z' Fill='{StaticResource none}'/>"
      "<Path Data='M10,10h20v20h-20z' Fill='#00FF00'/>");
  // The green square comes last and lies over all the others, so it shows that conversion went on
  // after each failure.
  EXPECT_EQ(page.At(20, 20), PDF::green);
  // White means that neither red area was painted: a canvas whose mask can't be read is left out
  // with its content, and so is a fill whose resource doesn't exist.
  EXPECT_EQ(page.At(50, 50), PDF::white);
  EXPECT_GE(page.errors.size(), 2U);
}

// The second page has no part, but its PageContent gives a size. The third has the target Box,
// which links and the outline refer to by name.
Parts ThreePages(const std::string& first_page) {
  const std::string namespaces = xps::s_page_namespaces;
  const std::string type = "http://schemas.microsoft.com/xps/2005/06/";
  Parts parts = xps::OnePage({});
  // Index 2 is the fixed document and index 3 the page, by the order of OnePage.
  parts[2].data = "<FixedDocument " + namespaces +
                  "><PageContent Source='Pages/1.fpage'/><PageContent Source='Pages/none.fpage' Width='192' "
                  "Height='96'/><PageContent Source='Pages/3.fpage'><PageContent.LinkTargets><LinkTarget "
                  "Name='Box'/></PageContent.LinkTargets></PageContent></FixedDocument>";
  parts[3].data = Page(first_page);
  parts.push_back({"Pages/3.fpage", Page("<Path Name='Box' Data='M10,20h20v20h-20z' Fill='#00FF00'/>")});
  // Relationships of d.fdoc stand in a part of this name, and their targets are relative to
  // d.fdoc.
  parts.push_back(
      {"_rels/d.fdoc.rels", xps::Relationships(xps::Relationship(type + "documentstructure", "o.xml"))});
  parts.push_back(
      {"o.xml", "<DocumentStructure xmlns='" + type +
                    "documentstructure'><DocumentStructure.Outline>"
                    "<DocumentOutline xml:lang='en'>"
                    "<OutlineEntry OutlineLevel='2' Description='First' OutlineTarget='d.fdoc#Box'/>"
                    "<OutlineEntry OutlineLevel='3' Description='Below' OutlineTarget='d.fdoc#1'/>"
                    "</DocumentOutline></DocumentStructure.Outline></DocumentStructure>"});
  return parts;
}

TEST(XPS2PDF, LinksAndBookmarksLeadToThePagesThatWereMade) {
  // The transform moves the area from 1 to 5 across to 41 to 45, so the annotation has to follow
  // it.
  const auto link = [](const std::string& uri) {
    return "<Path Data='M1,1h4v4h-4z' RenderTransform='1,0,0,1,40,0' FixedPage.NavigateUri='" + uri + "'/>";
  };
  // The same target is named once within the document and once by a path relative to the page,
  // which lies in Pages. The third address leads outside.
  xps::TestPackage package(ThreePages(link("#Box") + link("../d.fdoc#Box") + link("http://a.b/c\xC3\xA9#2")));
  PDF::PDFDoc doc;
  // A page that is there before the conversion shifts the new ones to 2, 3 and 4. Targets must
  // lead to the pages made, not to page numbers of the XPS document.
  doc.PagePushBack(doc.PageCreate());
  XPS2PDFConverter(doc.GetSDFDoc()).ConvertPackage(*package);
  ASSERT_EQ(doc.GetPageCount(), 4U);
  // The width of 192 units from the PageContent, times 0.75.
  EXPECT_EQ(doc.GetPage(3).GetBox(PDF::Page::e_media).x2, 144);  // The page that can't be read.

  const PDF::Page first = doc.GetPage(2), last = doc.GetPage(4);
  ASSERT_EQ(first.GetNumAnnots(), 3U);
  for (const int index : {0, 1}) {
    const PDF::Destination target = PDF::Action(first.GetAnnot(index)->FindObj("A")).GetDest();
    EXPECT_TRUE(target.GetPage()->IsEqual(last.GetSDFObj()));
    EXPECT_EQ(target.GetFitType(), PDF::Destination::e_FitBH);
  }
  const PDF::Rect area(first.GetAnnot(0)->FindObj("Rect"));
  // PDF counts from the bottom, so the span from 1 to 5 down a page of 96 becomes 91 to 95.
  EXPECT_TRUE(area.IsEqual({0.75 * 41, 0.75 * 91, 0.75 * 45, 0.75 * 95}));
  const SDF::Obj* const uri = first.GetAnnot(2)->FindObj("A")->FindObj("URI");
  // The two UTF-8 bytes of the accented letter are percent-encoded, while the fragment is left as
  // it is.
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(uri->GetBuffer()), uri->Size()),
            "http://a.b/c%C3%A9#2");

  const PDF::Bookmark bookmark = doc.GetFirstBookmark();
  // The outline starts at level 2, and its first entry still becomes a bookmark at the top, with
  // the deeper one as its child.
  EXPECT_EQ(bookmark.GetTitle().ConvertToUtf8(), "First");
  EXPECT_TRUE(PDF::Action(bookmark.GetAction()).GetDest().GetPage()->IsEqual(last.GetSDFObj()));
  EXPECT_EQ(bookmark.GetFirstChild().GetTitle().ConvertToUtf8(), "Below");
}

TEST(XPS2PDF, ConvertsARepeatedPageOnce) {
  Parts parts = xps::OnePage("<Path Data='M0,0h9v9h-9z' Fill='#FF0000'/>");
  std::string& pages = parts[2].data;
  const std::string page = "<PageContent Source='Pages/1.fpage'/>";
  // The text has to match what OnePage writes; otherwise find returns npos and replace throws.
  pages.replace(pages.find(page), page.size(), page + page);
  const Converted converted(parts);
  ASSERT_EQ(converted.doc.GetPageCount(), 2U);
  const PDF::Page first = converted.doc.GetPage(1), second = converted.doc.GetPage(2);
  // Each place in the document needs a page object of its own, or the second page couldn't have
  // its own index. Only the content is shared.
  EXPECT_FALSE(first.GetSDFObj()->IsEqual(second.GetSDFObj()));
  EXPECT_TRUE(first.GetSDFObj()->FindObj("Contents")->IsEqual(second.GetSDFObj()->FindObj("Contents")));
  EXPECT_EQ(second.GetIndex(), 2);
}

TEST(XPS2PDF, FailsWithoutAReadablePage) {
  Parts parts = xps::OnePage({});
  // Without its last part the document still names the page, but there is nothing to read. In
  // ThreePages a missing page is replaced because others can be read; here none is left, so the
  // whole conversion fails.
  parts.pop_back();
  xps::TestPackage package(parts);
  PDF::PDFDoc doc;
  EXPECT_EQ(xps::FailureOf([&] { XPS2PDFConverter(doc.GetSDFDoc()).ConvertPackage(*package); }),
            "Could not find page /Pages/1.fpage");
}

// Viewers disagree on odd lists with an offset.
TEST(XPS2PDF, WritesEvenListsOfDashes) {
  xps::Path path;
  path.SetStrokeDashArray({1, 2, 5});
  path.SetStrokeDashOffset(-2);
  double phase = 0;
  // An odd list is written twice, which leaves the pattern as it was. One round is then 16 long,
  // and the offset of -2 becomes the equal but positive phase of 14.
  EXPECT_EQ(XPSImport::GetDashes(path, 1, phase), (std::vector<double>{1, 2, 5, 1, 2, 5}));
  EXPECT_EQ(phase, 14);
}

TEST(XPS2PDFHostile, ManyDashesAreNoLongerAreas) {
  auto line = std::make_shared<xps::PathGeometry>();
  line->ParseFigures("M0,0 L100,0");
  XPSImport::Shape shape;
  shape.Assign(*line);
  xps::Path path;
  path.SetStrokeDashArray({1, 1});
  XPSImport::Outline outline;
  // Shared by all three calls, each of which uses up some of it. A line of 100 with dashes and
  // gaps of 1 has about 50 dashes, so two outlines fit into 120 and a third doesn't.
  double room = 120;
  const auto is_area = [&] {
    return XPSImport::MakeStrokeOutline(shape, path, {}, PDF::Rect(0, 0, 100, 100), room, outline);
  };
  EXPECT_TRUE(is_area());
  EXPECT_TRUE(is_area());
  EXPECT_FALSE(is_area());
}

TEST(XPS2PDFHostile, HugeNumbersAndDeepNestingEnd) {
  // The line is about 1.4e9 units long. With dashes and gaps of 1e-5 times the thickness of 10 it
  // would have some 7e12 dashes, and with '0 0' a walk along it would never advance. An offset of
  // 1e300 can't be reduced by taking off one period at a time, since the subtraction is lost in
  // rounding.
  const std::string line = "<Path Data='M0,0 L1e9,1e9' Stroke='#000000' StrokeThickness='10' ";
  std::string deep, tail;
  for (int i = 0; i < 200; ++i) {
    // Each level asks for a transparency group of its own within the one before.
    deep += "<Canvas Opacity='0.5'>";
    tail += "</Canvas>";
  }
  // The gradient is 1e-9 wide, so drawing its repetitions one by one would take about 1e11 of them
  // across the page.
  const std::string gradient =
      "<Path Data='M0,0h96v96h-96z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' "
      "EndPoint='1e-9,0' SpreadMethod='Repeat'><LinearGradientBrush.GradientStops>"
      "<GradientStop Offset='0' Color='#FF0000'/><GradientStop Offset='1' Color='#0000FF'/>"
      "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>";
  for (const std::string& content :
       {line + "StrokeDashArray='0 0'/>", line + "StrokeDashArray='1e-5 1e-5' StrokeDashCap='Round'/>",
        line + "StrokeDashArray='1 1' StrokeDashOffset='1e300' StrokeEndLineCap='Triangle'/>",
        line + "RenderTransform='1e300,0,0,1e300,0,0'/>", gradient,
        deep + "<Path Data='M0,0h9v9h-9z' Fill='#000000'/>" + tail}) {
    Converted page(content + "<Path Data='M80,10h9v9h-9z' Fill='#00FF00'/>");
    // The square stands behind the content, so it appears only if the page was carried through to
    // its end. The content itself may be left out.
    EXPECT_EQ(page.At(85, 15), PDF::green) << content.substr(0, 100);
  }
}

TEST(XPS2PDFHostile, ResourcesAreNotRepeatedWithoutEnd) {
  std::string figures = "M0,0", uses;
  // One geometry of 200,000 segments, used 500 times, would make 100 million of them from a few
  // hundred kilobytes of markup.
  for (int i = 0; i < 100'000; ++i) figures += "h9v9";
  for (int i = 0; i < 500; ++i) uses += "<Path Data='{StaticResource g}'/>";
  const std::string content =
      "<Canvas><Canvas.Resources><ResourceDictionary><PathGeometry x:Key='g' Figures='" + figures +
      "'/></ResourceDictionary></Canvas.Resources>" + uses + "</Canvas>";
  // The page would lack something, and so there is none.
  EXPECT_THROW(Converted{content}, Common::BadAllocException);
}

}  // namespace
}  // namespace flx
