/*
 * Converts small PDF pages to XPS and compares the markup, the parts and the reported errors with
 * what is expected. The work goes through ConvertedDoc, except in the last three tests, which
 * drive PDF2XPS or a PartSink themselves. Objects and settings have to be in place before the
 * first GetMarkup() or GetPackage(), since that call converts. Coordinates inside a page are
 * expected in PDF units, whereas the page's Width and Height are in XPS units, 4/3 as many. The
 * ToXpsHostile tests check that damaged or endlessly repeated content still ends in a usable page
 * with few reports.
 */
#include "PDF2XPS/PDF2XPS.h"

#include <map>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Image/ImageTools.h"
#include "PDF2XPS/ConvertedDoc.h"
#include "PDF2XPS/Package/PartSink.h"
#include "Platform/Scratch.h"
#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/PackageRelationship.h"

namespace flx::pdf2xps {
namespace {

// In "fill", x becomes 2 * 5 + 10 = 20 and y becomes 2 * 5 = 10, and the sides double to 40 and
// 20. An even scale goes into the numbers, so a pen of 3 becomes 6; an uneven one stays in
// RenderTransform, with the pen and the points as they were.
TEST(ToXps, WritesPathsInThePagesSpace) {
  // The dash [3] with phase 1 and a pen of 2 gives 3 / 2 = 1.5 and 1 / 2 = 0.5. A line that turns
  // back at 90 is drawn to 89, half of the pen's width earlier.
  const struct {
    const char* name;
    std::string content, markup;
  } cases[] = {
      {"fill", "1 0 0 rg 2 0 0 2 10 0 cm 5 5 20 10 re f",
       "<Path Data=\"F1 M20,10 h40 v20 h-40 Z \" Fill=\"#FF0000\"/>"},
      // Such frames show what lies below their middle.
      {"rectangles that run against each other", "1 0 0 rg 0 0 30 10 re 28 2 -26 6 re 3 7 24 -4 re f",
       "<Path Data=\"F1 M0,0 h30 v10 h-30 Z M28,2 h-26 v6 h26 Z M3,7 h24 v-4 h-24 Z \" Fill=\"#FF0000\"/>"},
      {"and on their side", "1 0 0 rg 0 1 -1 0 30 0 cm 0 0 10 30 re 2 28 6 -26 re f",
       "<Path Data=\"F1 M30,10 h-30 v-10 h30 Z M2,8 h26 v-6 h-26 Z \" Fill=\"#FF0000\"/>"},
      {"even pen", "2 0 0 2 0 0 cm 3 w 5 5 m 9 5 l S",
       "<Path Data=\"M10,10 L18,10 \" StrokeThickness=\"6\" Stroke=\"#000000\"/>"},
      {"slanted pen", "2 0 0 1 0 0 cm 3 w 5 5 m 9 5 l S",
       "<Path Data=\"M5,5 L9,5 \" StrokeThickness=\"3\" Stroke=\"#000000\" "
       "RenderTransform=\"2,0,0,1,0,0\"/>"},
      // Both count in multiples of the width.
      {"dashes", "2 w [3] 1 d 5 5 m 9 5 l S",
       "<Path Data=\"M5,5 L9,5 \" StrokeThickness=\"2\" Stroke=\"#000000\" StrokeDashArray=\"1.5 1.5\" "
       "StrokeDashOffset=\"0.5\"/>"},
      // Where PDF has a bevel, XPS would have a spike.
      {"bevels", "1 M 0 0 m 9 0 l 9 9 l S",
       "<Path Data=\"M0,0 L9,0 9,9 \" StrokeLineJoin=\"Bevel\" Stroke=\"#000000\"/>"},
      {"sharp corner", "2 w 0 0 m 90 0 l 0 0 l S",
       "<Path Data=\"M0,0 L89,0 89,-0.04 0,0 \" StrokeThickness=\"2\" Stroke=\"#000000\"/>"},
      {"line that is a rectangle", "2 w 0 0 90 0 re S",
       "<Path Data=\"M0.99978,0.03955 L89,0 89,-0.04 0.99978,-0.00045 Z \""},
      {"dot", "1 J 2 w 5 5 m h S", "<Path Data=\"M5,5 L5.0005,5 \""},
      {"dot of several lines", "1 J 2 w 5 5 m 5 5 l 5 5 l h S", "<Path Data=\"M5,5 L5.0005,5 \""},
      {"line that begins twice", "1 J 2 w 5 5 m 5 5 l 5 9 l S", "<Path Data=\"M5,5 L5,9 \""},
      {"hidden", "/Separation cs 0 0 5 5 re n", ""},
  };
  for (const auto& c : cases) {
    const std::string markup = ConvertedDoc(c.content).GetMarkup();
    // An empty expectation is found in any text, so for "hidden" only the count below proves that
    // nothing was drawn.
    EXPECT_NE(markup.find(c.markup), std::string::npos) << c.name << markup;
    EXPECT_EQ(Count(markup, "<Path"), c.markup.empty() ? 0 : 1) << c.name;
  }
}

// XPS has one Opacity for the whole path, so it takes the larger value, 0.5, and the stroke makes
// up the rest in its colour: 0.25 / 0.5 = 0.5, which is an alpha of 7F.
TEST(ToXps, SharesTheOpacityOfFillAndStroke) {
  ConvertedDoc doc("/G gs 0 0 50 50 re B", "/ExtGState << /G << /ca 0.5 /CA 0.25 >> >>");
  const std::string markup = doc.GetMarkup();
  EXPECT_EQ(GetAttribute(markup, "Opacity"), "0.5");
  EXPECT_EQ(GetAttribute(markup, "Fill"), "#000000");
  EXPECT_EQ(GetAttribute(markup, "Stroke"), "#7F000000");
}

// The first clip spans 10 to 60 both ways, the second 30 to 129 across and 0 to 99 up. Together
// they leave 30 to 60 by 10 to 60, a rectangle of 30 by 50 at 30,10.
TEST(ToXps, ClipsAsFarAsTheStateReaches) {
  // A rectangle in another is a third, and a surplus "Q" does nothing.
  const std::string markup =
      ConvertedDoc("q 10 10 50 50 re W n 30 0 99 99 re W n 0 0 99 99 re f Q Q 1 1 5 5 re f q q").GetMarkup();
  const std::size_t clip = markup.find("<Canvas Clip=\"F1 M30,10 h30 v50 h-30 Z \">");
  // The search for the end starts at the clip, so it finds the first canvas closed after it. The
  // second rectangle is drawn after both "Q" and must come later than that.
  const std::size_t end = markup.find("</Canvas>", clip), second = markup.find("M1,1 h5");
  ASSERT_NE(clip, std::string::npos) << markup;
  EXPECT_LT(end, second) << markup;
  // The content ends with two "q" that nothing restores, and canvases must still be closed as
  // often as opened.
  EXPECT_EQ(Count(markup, "<Canvas"), Count(markup, "</Canvas>"));
}

// Indices hold advances in hundredths of the font size, and are left out where the font's own
// widths do. Kerning by 70 thousandths gives 66.7 - 7 = 59.7; a spacing of 5 at size 10 is 50
// hundredths, so 66.7 + 50 = 116.7.
TEST(ToXps, KeepsTextAsText) {
  const struct {
    const char* name;
    std::string content, text, indices;
  } cases[] = {
      {"one run", "(AV) Tj", "AV", "none"},
      // Helvetica's A is 667 wide.
      {"kerned", "[(A) 70 (V)] TJ", "AV", ",59.7;"},
      {"spaced", "5 Tc (AV) Tj", "AV", ",116.7;"},
      {"invisible", "3 Tr (AV) Tj", "AV", "none"},
      {"markup", "(<&\">) Tj", "&lt;&amp;&quot;&gt;", "none"},
  };
  for (const auto& c : cases) {
    const std::string markup = ConvertedDoc("BT /F 10 Tf 20 30 Td " + c.content + " ET").GetMarkup();
    EXPECT_EQ(Count(markup, "<Glyphs"), 1) << c.name;
    EXPECT_EQ(GetAttribute(markup, "UnicodeString"), c.text) << c.name;
    EXPECT_EQ(GetAttribute(markup, "Indices"), c.indices) << c.name;
    // The matrix carries the font size of 10 and the position. Its negative fourth number turns
    // the glyphs over, since they are laid out with y downwards and the page has y upwards.
    EXPECT_NE(markup.find("RenderTransform=\"10,0,-0,-10,20,30\""), std::string::npos) << markup;
  }
}

// Its characters are drawings, with text to read above them.
TEST(ToXps, KeepsTheTextOfDrawnCharacters) {
  // "ab" starts at 20 and each character advances by 10 * 0.5 * 2 = 10, so it ends at 40. The next
  // "a" is moved by 20 from the start of the line, also to 40, which is why the readable text is
  // one run, "aba".
  ConvertedDoc doc("BT /T 2 Tf 20 30 Td (ab) Tj 20 0 Td (a) Tj ET BT /F 9 Tf (c) Tj ET",
                   "/Font << /F 5 0 R /T 6 0 R >>");
  doc.Add(
      6,
      "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 9 9] /FontMatrix [0.5 0 0 0.5 0 0] /FirstChar 97 "
      "/LastChar 98 /Widths [10 10] /Encoding << /Differences [97 /a /b] >> /CharProcs << /a 7 0 R /b 7 0 "
      "R >> >>");
  doc.AddStream(7, "", "10 0 0 0 9 9 d1 0 0 9 9 re f");
  const std::string markup = doc.GetMarkup();
  // One drawing for each of the three characters shown in the Type 3 font; "c" is in Helvetica and
  // stays a glyph.
  EXPECT_EQ(Count(markup, "<Path"), 3) << markup;
  EXPECT_EQ(Count(markup, "<Glyphs"), 2) << markup;
  EXPECT_EQ(GetAttribute(markup, "UnicodeString"), "aba") << markup;
  // The widest character is an em wide: 10 units, at half the size and twice the font size.
  EXPECT_NE(markup.find("RenderTransform=\"10,0,-0,-10,20,30\""), std::string::npos) << markup;
  // The transparent text must be written before the text that follows it on the page, so that the
  // reading order is kept.
  EXPECT_LT(markup.find("#00000000"), markup.find("\"c\"")) << markup;
}

// Mode 7 paints nothing but adds the text to the clip, which takes effect at "ET". The canvas that
// clips must therefore open before the rectangle, and the letter must still be there once as text.
TEST(ToXps, ClipsToText) {
  const std::string markup = ConvertedDoc("BT /F 40 Tf 7 Tr 20 30 Td (I) Tj ET 0 0 99 99 re f").GetMarkup();
  const std::size_t clip = markup.find("<Canvas Clip="), fill = markup.find("h99");
  EXPECT_EQ(Count(markup, "<Glyphs"), 1) << markup;
  EXPECT_LT(clip, fill) << markup;
}

// Each part that a page names must be there, and be listed by the page's relationships.
TEST(ToXps, ListsWhatPagesNeed) {
  for (const bool is_open_xps : {false, true}) {
    ConvertedDoc doc("BT /F 9 Tf (a) Tj ET /I Do /P cs /T scn 0 0 9 9 re f",
                     "/XObject << /I 6 0 R >> /ColorSpace << /P /Pattern >> /Pattern << /T 7 0 R >>");
    // One pixel of DeviceRGB needs three bytes, here "abc".
    doc.AddStream(6, "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB", "abc");
    doc.AddStream(7,
                  "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4 "
                  "/Resources << /Font << /F 8 0 R >> >>",
                  "BT /F 4 Tf (b) Tj ET");
    // The tile's /F is Courier, while the page's /F is Helvetica, so the same resource name must
    // lead to two font parts.
    doc.Add(8, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
    doc.m_is_open_xps = is_open_xps;
    const auto relationships = doc.GetPackage().GetRelationships("/Documents/1/Pages/1.fpage");
    // Two fonts and one image. The font that only the pattern uses counts as well, because the
    // tile is written into the page's markup.
    ASSERT_EQ(relationships.size(), 3u);
    const std::string markup = doc.GetMarkup();
    for (const xps::PackageRelationship& relationship : relationships) {
      EXPECT_NE(markup.find("\"" + relationship.target + "\""), std::string::npos) << relationship.target;
      EXPECT_NE(doc.GetPackage().GetPart(relationship.target), nullptr) << relationship.target;
      EXPECT_EQ(relationship.type.find("openxps") != std::string::npos, is_open_xps);
    }
    EXPECT_EQ(doc.GetPackage().GetPageCount(), 1);
    // Converting must leave the source document untouched.
    EXPECT_FALSE(doc.GetDoc().IsModified());
  }
}

TEST(ToXps, PaintsGradientsAndPatternsAsBrushes) {
  const std::string function = "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0] /C1 [0 0 1] >>";
  // Gives the resources for a shading /S that runs from red to blue, with the entries that tell
  // its type, ends and extension.
  const auto shading = [&](const std::string& entries) {
    return "/Shading << /S << /ColorSpace /DeviceRGB " + function + entries + " >> >>";
  };
  // Each end without /Extend needs a further, transparent stop, so an axial shading has 2 + 2 = 4.
  // One that starts from a circle of radius 0 has nothing inside that, which leaves 2 + 1 = 3. Two
  // circles of one size at different places are no radial brush, so that shading becomes a picture
  // without stops.
  const struct {
    const char* name;
    std::string entries, brush;
    int stops;
  } cases[] = {
      {"extended", "/ShadingType 2 /Coords [0 0 9 0] /Extend [true true]", "<LinearGradientBrush ", 2},
      // Beyond its ends it is transparent.
      {"axial", "/ShadingType 2 /Coords [0 0 9 0]", "<LinearGradientBrush ", 4},
      {"radial", "/ShadingType 3 /Coords [5 5 0 5 5 9] /Extend [true true]", "<RadialGradientBrush ", 2},
      {"from a point", "/ShadingType 3 /Coords [5 5 0 5 5 9]", "<RadialGradientBrush ", 3},
      {"cylinder", "/ShadingType 3 /Coords [5 5 9 50 5 9]", "<ImageBrush ", 0},
  };
  for (const auto& c : cases) {
    const std::string markup = ConvertedDoc("/S sh", shading(c.entries)).GetMarkup();
    EXPECT_EQ(Count(markup, c.brush), 1) << c.name << markup;
    EXPECT_EQ(Count(markup, "<GradientStop "), c.stops) << c.name;
    // Of two in one place, viewers choose one.
    EXPECT_LE(Count(markup, " Offset=\"0\""), 1) << c.name << markup;
    EXPECT_LE(Count(markup, " Offset=\"1\""), 1) << c.name << markup;
  }

  // Some viewers forget what transforms a brush, so only slanted ones have that.
  const std::string axial = shading(cases[1].entries);
  // The matrix takes x, y to 30 - 2y, 2x + 1. So the ends 0,0 and 9,0 come to 30,1 and 30,19, and
  // the points alone say all about the turn.
  const std::string turned = ConvertedDoc("0 2 -2 0 30 1 cm /S sh", axial).GetMarkup();
  EXPECT_EQ(GetAttribute(turned, "StartPoint"), "30,1") << turned;
  EXPECT_EQ(GetAttribute(turned, "EndPoint"), "30,19");
  EXPECT_EQ(Count(turned, " Transform="), 0);
  // A slant can't be put into two points, so here the matrix has to stay on the brush.
  EXPECT_EQ(Count(ConvertedDoc("1 0 1 1 0 0 cm /S sh", axial).GetMarkup(), " Transform=\"1,0,1,1,0,0\""), 1);

  std::vector<std::string> reports;
  // Each call replaces the reports of the one before, so a check of them is about the latest
  // conversion only.
  const auto convert_tiles = [&](const std::string& step) {
    ConvertedDoc doc("/Pattern cs /T scn 0 0 99 99 re f", "/Pattern << /T 6 0 R >>");
    doc.AddStream(6,
                  "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep " + step + " /YStep 20",
                  "0 0 5 5 re f");
    std::string markup = doc.GetMarkup();
    reports = doc.m_reports;
    return markup;
  };
  // The sign of a step doesn't matter to where the tiles lie, so -20 gives a tile 20 wide. It is
  // larger than the box of 10 by 10, and the gap between tiles belongs to it.
  EXPECT_EQ(GetAttribute(convert_tiles("-20"), "Viewport"), "0,0,20,20");
  // Tiles that overlap become a picture.
  EXPECT_EQ(Count(convert_tiles("5"), "<ImageBrush "), 1);
  EXPECT_TRUE(reports.empty());
  // A step of 0 would never get across the area, so the fill is dropped and reported.
  EXPECT_EQ(Count(convert_tiles("0"), "<Path"), 0);
  EXPECT_EQ(reports, std::vector<std::string>{"Error: Invalid XStep in Tiling pattern."});
}

// The mask's form covers 20 by 20 and is white in its left half. The black backdrop /BC hides what
// lies outside the form, so the mask's picture needs to be no larger than its box, though the
// filled area is 99 by 99.
TEST(ToXps, MasksAndBlendsWithPictures) {
  const std::string resources =
      "/ExtGState << /G << /SMask << /S /Luminosity /BC [0] /G 6 0 R >> >> /M << /BM /Multiply >> >>";
  const auto convert = [&](const std::string& content) {
    ConvertedDoc doc(content, resources);
    doc.AddStream(6, "/Subtype /Form /BBox [0 0 20 20] /Group << /S /Transparency /CS /DeviceGray >>",
                  "1 g 0 0 10 20 re f");
    return doc.GetMarkup();
  };
  const std::string masked = convert("/G gs 0 0 99 99 re f");
  EXPECT_EQ(Count(masked, "<Canvas.OpacityMask>"), 1) << masked;
  EXPECT_EQ(GetAttribute(masked, "Viewport"), "0,0,20,20");
  // What multiplies with white needs no picture.
  EXPECT_EQ(Count(convert("/M gs 1 0 0 rg 0 0 50 50 re f"), "<ImageBrush "), 0);
  // Red multiplied with the green below it is neither of the two colours, and XPS has no such
  // blending, so the overlap has to become a picture.
  const std::string blended = convert("0 1 0 rg 0 0 50 50 re f /M gs 1 0 0 rg 0 0 20 20 re f");
  EXPECT_EQ(Count(blended, "<ImageBrush "), 1) << blended;
}

// The colours around it didn't go through those of the page's group.
TEST(ToXps, BlendsInTheColorsOfTheMarkup) {
  // Green multiplied with a gray of 0.8 gives 0, 255 * 0.8 = 204, 0. If the blending had gone
  // through the group's CMYK, the green would not match the plain green around the picture.
  ConvertedDoc doc("0 1 0 rg 0 0 99 99 re f /M gs 0.8 g 20 20 50 50 re f",
                   "/ExtGState << /M << /BM /Multiply >> >>",
                   "/Group << /S /Transparency /CS /DeviceCMYK >>");
  const std::string picture = doc.GetPart(GetAttribute(doc.GetMarkup(), "ImageSource"));
  const auto image = Img::Import(Filters::Bytes(picture));
  // The start of the pixel in the middle, at four bytes a pixel. It is compared without its fourth
  // byte.
  const std::size_t middle = (image->m_height / 2 * image->m_width + image->m_width / 2) * std::size_t{4};
  const Filters::ByteVector samples = Img::Samples(*image);
  EXPECT_EQ(Filters::ByteVector(&samples.at(middle), &samples.at(middle + 3)),
            (Filters::ByteVector{0, 204, 0}));
}

TEST(ToXps, KeepsImagesWhole) {
  Filters::MemoryFilter jpeg(64, false);
  // Six gray samples for a JPEG of 2 by 3, while the image's dictionary below says 1 by 1. The
  // size in the data has to win.
  const std::vector<std::uint8_t> pixels(6, 99);
  Filters::ExtBufInputFilter source(pixels);
  Filters::FilterReader reader(source);
  Filters::JPEG::JPEGCompress(jpeg, reader, 3, 2, 2, 0);
  const std::string file(jpeg.GetData().begin(), jpeg.GetData().end());
  // A mask with more samples than its image keeps its own picture, so none are lost: 2 by 1 for
  // the mask and 1 by 1 for the image. With equal sizes both fit in one picture. Data that can't
  // be decoded leave no picture at all.
  const struct {
    const char* name;
    std::string entries, data, view_boxes;
  } cases[] = {
      {"a finer mask", "/SMask 7 0 R", "a", "0,0,2,1 0,0,1,1 "},
      {"a mask of its size", "/SMask 8 0 R", "a", "0,0,1,1 "},
      {"JPEG data of another size", "/Filter /DCTDecode", file, "0,0,2,3 "},
      {"other data", "/Filter /DCTDecode", "a", ""},
  };
  for (const auto& c : cases) {
    const std::string gray = "/Subtype /Image /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray ";
    ConvertedDoc doc("/I Do 9 0 0 9 0 0 cm /I Do", "/XObject << /I 6 0 R >>");
    doc.AddStream(6, gray + "/Width 1 " + c.entries, c.data);
    doc.AddStream(7, gray + "/Width 2", "ab").AddStream(8, gray + "/Width 1", "a");
    const std::string markup = doc.GetMarkup();
    std::string view_boxes;
    // Looks only as far as the end of the first path, so the second drawing of the image isn't
    // counted. Without a view box the search gives the largest position, and the loop doesn't
    // start.
    for (std::size_t at = markup.find("Viewbox="); at < markup.find("</Path>");
         at = markup.find("Viewbox=", at + 1))
      view_boxes += GetAttribute(markup.substr(at - 1), "Viewbox") + " ";
    EXPECT_EQ(view_boxes, c.view_boxes) << c.name << markup;
    // Once, however often it is drawn.
    EXPECT_EQ(doc.m_reports.size(), c.view_boxes.empty() ? 1U : 0U) << c.name;
  }

  // What the mask has blended with black is drawn without it.
  ConvertedDoc matte("9 0 0 9 0 0 cm /I Do", "/XObject << /I 6 0 R >>");
  const std::string gray = "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray ";
  matte.AddStream(6, gray + "/SMask 7 0 R", "\x40").AddStream(7, gray + "/Matte [0]", "\x80");
  const auto drawn =
      Img::Import(Filters::Bytes(matte.GetPart(GetAttribute(matte.GetMarkup(), "ImageSource"))));
  const std::size_t middle = (drawn->m_height / 2 * drawn->m_width + drawn->m_width / 2) * std::size_t{4};
  EXPECT_NEAR(Img::Samples(*drawn).at(middle), 0x80, 2);

  // The rest of the area stays as it is, which no file of the image could do.
  ConvertedDoc cut_off("9 0 0 9 0 0 cm /I Do /I Do", "/XObject << /I 6 0 R >>");
  // Eight rows of two samples need 16 bytes, but there are 4, which are the first two rows.
  cut_off.AddStream(6, "/Subtype /Image /Width 2 /Height 8 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                    "abcd");
  const std::string markup = cut_off.GetMarkup();
  EXPECT_EQ(Count(markup, "<ImageBrush"), 2);
  EXPECT_EQ(Count(markup, "\"0,0,2,8\""), 0) << markup;
  // The image is drawn twice but reported once.
  EXPECT_EQ(cut_off.m_reports, std::vector<std::string>{"Error: A part of an image is missing"});
}

// Viewers smooth all images of XPS packages.
TEST(ToXps, KeepsTheEdgesOfLargeSamples) {
  // Draws one black and one white sample with the matrix and gives the picture that was written.
  // The length of the data is stated because its first byte is zero, which would end a plain
  // string.
  const auto convert = [](const std::string& entries, const char* matrix) {
    ConvertedDoc doc(matrix + std::string(" cm /I Do"), "/XObject << /I 6 0 R >>");
    doc.AddStream(6,
                  "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray " + entries,
                  {"\0\xFF", 2});
    return Img::Import(Filters::Bytes(doc.GetPart(GetAttribute(doc.GetMarkup(), "ImageSource"))));
  };
  EXPECT_EQ(convert("/Interpolate true", "30 0 0 30 30 30")->m_width, 2);
  // At a width of 5 points each sample takes 2.5 points, and the image stays as it is. At 30
  // points each takes 15, where smoothing would show, so the picture is made with more pixels.
  EXPECT_EQ(convert("", "5 0 0 30 30 30")->m_width, 2);
  const auto drawn = convert("", "30 0 0 30 30 30");
  const std::size_t middle = (drawn->m_height / 2 * drawn->m_width + drawn->m_width / 2) * std::size_t{4};
  const Filters::ByteVector samples = Img::Samples(*drawn);
  // Eight bytes are two pixels. So close to the middle on either side, the samples must be fully
  // black and fully white, with no ramp between them.
  EXPECT_EQ(samples.at(middle - 8), 0);
  EXPECT_EQ(samples.at(middle + 8), 255);
}

// The palette ends at index 1, so 9 is taken as 1, whose colour is 00FF00.
TEST(ToXps, TakesTheNearestColorOfAPalette) {
  const std::string spaces = "/ColorSpace << /I [/Indexed /DeviceRGB 1 <FF000000FF00>] >>";
  EXPECT_EQ(GetAttribute(ConvertedDoc("/I cs 9 sc 0 0 9 9 re f", spaces).GetMarkup(), "Fill"), "#00FF00");
}

// "cd" is turned by 90 degrees against the page. With /Rotate 90 it is the one that reads upright,
// and "ab" becomes the outline, so what counts is the direction as shown, not as written in the
// content.
TEST(ToXps, MakesOutlinesOfTurnedText) {
  for (const bool is_turned_page : {false, true}) {
    ConvertedDoc doc("BT /F 10 Tf 1 0 0 1 20 30 Tm (ab) Tj 0 1 -1 0 90 30 Tm (cd) Tj ET", "",
                     is_turned_page ? "/Rotate 90" : "");
    doc.m_settings.m_removes_rotated_text = true;
    const std::string markup = doc.GetMarkup();
    EXPECT_EQ(GetAttribute(markup, "UnicodeString"), is_turned_page ? "cd" : "ab");
    EXPECT_EQ(Count(markup, "<Glyphs"), 1) << markup;
    EXPECT_EQ(Count(markup, "<Path"), 1) << markup;
  }
}

// The link's rectangle from 10,20 to 40,30 becomes a path 30 wide and 10 high, and the space in
// its address is escaped. The second link has the hidden flag, /F 2, and must not appear.
TEST(ToXps, KeepsLinksOutlineAndProperties) {
  ConvertedDoc doc("", "", "/Annots [6 0 R 7 0 R]", "/Outlines 8 0 R");
  doc.Add(6, "<< /Type /Annot /Subtype /Link /Rect [10 20 40 30] /A << /S /URI /URI (http://a.b/c d) >> >>");
  doc.Add(7, "<< /Type /Annot /Subtype /Link /Rect [10 20 40 30] /F 2 /Dest [3 0 R /Fit] >>");
  doc.Add(8, "<< /First 9 0 R /Last 10 0 R >>");
  doc.Add(9, "<< /Title (One) /Parent 8 0 R /Next 10 0 R /Dest [3 0 R /Fit] >>");
  doc.Add(10, "<< /Title (Two) /Parent 8 0 R /Prev 9 0 R /First 11 0 R /Last 11 0 R >>");
  doc.Add(11, "<< /Title (Below) /Parent 10 0 R /A << /S /URI /URI (http://a.b/) >> >>");
  doc.Add(12, "<< /Title (A title) /CreationDate (D:20130501102000+02'00') /ModDate (D:20131331) >>");
  // The space at the end separates this from the /Root entry that is put after it.
  doc.m_trailer_entries = "/Info 12 0 R ";

  const std::string markup = doc.GetMarkup();
  EXPECT_EQ(GetAttribute(markup, "FixedPage.NavigateUri"), "http://a.b/c%20d");
  EXPECT_EQ(GetAttribute(markup, "Data"), "F1 M10,20 h30 v10 h-30 Z ");
  EXPECT_EQ(Count(markup, "NavigateUri"), 1) << "a hidden link";

  const auto structure =
      doc.GetPackage().GetSequence().GetDocuments()[0].GetDocumentStructure(doc.GetPackage());
  ASSERT_TRUE(structure);
  // The level tells the depth in the tree, from 1 at the top, and the entries stand in reading
  // order, with a child right after its parent.
  const struct {
    int level;
    std::string title;
  } entries[] = {{1, "One"}, {1, "Two"}, {2, "Below"}};
  ASSERT_EQ(structure->m_entries.size(), 3u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(structure->m_entries[i].level, entries[i].level);
    EXPECT_EQ(structure->m_entries[i].description, entries[i].title);
  }
  EXPECT_EQ(structure->m_entries[1].page_number, 1) << "leads where the one before does";

  const xps::CoreProperties* const properties = doc.GetPackage().GetCoreProperties();
  ASSERT_TRUE(properties);
  EXPECT_EQ(properties->GetTitle(), "A title");
  // 10:20 at two hours ahead of UTC is 08:20 UTC.
  EXPECT_EQ(properties->GetCreated(), "2013-05-01T08:20:00Z");
  EXPECT_EQ(properties->GetModified(), "") << "there is no such month";
}

// A picture of text and highlight would be blurred.
TEST(ToXps, KeepsTextAboveHighlights) {
  // Yellow multiplied with white paper is yellow, and with black text it is black. So the
  // highlight can be drawn plainly below the text with the same result. On a coloured area that
  // would give another colour, so there the highlight stays above and becomes a picture.
  const struct {
    const char* name;
    std::string content;
    bool is_below;
  } cases[] = {
      {"black text on paper", "", true},
      {"text on a coloured area", "0.8 1 1 rg 0 0 99 99 re f 0 g ", false},
  };
  for (const auto& c : cases) {
    ConvertedDoc doc(c.content + "BT /F 20 Tf 10 10 Td (marked) Tj ET", "", "/Annots [6 0 R]");
    doc.Add(6, "<< /Type /Annot /Subtype /Highlight /Rect [0 0 80 40] /AP << /N 7 0 R >> >>");
    doc.AddStream(7,
                  "/Subtype /Form /BBox [0 0 80 40] /Resources << /ExtGState << /M << /BM /Multiply >> >> >>",
                  "/M gs 1 1 0 rg 0 0 80 40 re f");
    const std::string markup = doc.GetMarkup();
    const std::size_t highlight = markup.find("#FFFF00"), text = markup.find("<Glyphs");
    ASSERT_NE(highlight, std::string::npos) << c.name;
    EXPECT_EQ(highlight < text, c.is_below) << c.name << markup;
    EXPECT_EQ(Count(markup, "<ImageBrush"), c.is_below ? 0 : 1) << c.name;
  }
}

// The crop box is 200 by 100 points. Turned, it is 100 by 200, which is 100 * 4 / 3 = 133.33333 by
// 266.66667 units.
TEST(ToXps, TurnsPages) {
  ConvertedDoc doc("0 0 10 10 re f", "", "/Rotate 90 /CropBox [100 50 300 150]");
  const std::string markup = doc.GetMarkup();
  EXPECT_EQ(GetAttribute(markup, "Width"), "133.33333");
  EXPECT_EQ(GetAttribute(markup, "Height"), "266.66667");
  EXPECT_EQ(Count(markup, "<Path"), 0) << "outside the crop box";
}

// A box without area gives way to one of 612 by 792 points, which is 816 by 1056 units. The
// rectangle is then drawn as usual.
TEST(ToXps, ShowsPagesWhoseBoxesHaveNoArea) {
  const std::string markup = ConvertedDoc("0 0 10 10 re f", "", "/MediaBox [0 0 0 0]").GetMarkup();
  EXPECT_EQ(GetAttribute(markup, "Width") + " " + GetAttribute(markup, "Height"), "816 1056");
  EXPECT_EQ(Count(markup, "<Path"), 1) << markup;
}

// The image has an unknown colour space and the form draws itself. Both paths must survive: the
// form's own rectangle, drawn once despite the two calls of itself before it, and the page's
// rectangle after it.
TEST(ToXpsHostile, LosesOnlyWhatIsDamaged) {
  ConvertedDoc doc("/I Do /F Do 5 5 9 9 re f", "/XObject << /I 6 0 R /F 7 0 R >>");
  doc.AddStream(6, "/Subtype /Image /Width 9 /Height 9 /BitsPerComponent 8 /ColorSpace /Nothing", "");
  doc.AddStream(7, "/Subtype /Form /Resources << /XObject << /F 7 0 R >> >>", "/F Do /F Do 1 1 2 2 re f q q");
  const std::string markup = doc.GetMarkup();
  EXPECT_EQ(Count(markup, "<Path"), 2) << markup;
  EXPECT_FALSE(doc.m_reports.empty());
}

TEST(ToXpsHostile, EndsWithFormsThatMultiply) {
  // Each of 30 forms draws the next one ten times.
  std::string resources = "/XObject << /F 10 0 R >>";
  // Drawn in full, this would be ten to the power of 30 forms. The limit has to stop the whole
  // page, with one report and not one for every level that is left.
  ConvertedDoc doc("/F Do", resources);
  for (int i = 10; i < 40; ++i) {
    const std::string next = std::to_string(i + 1);
    doc.AddStream(i, "/Subtype /Form /Resources << /XObject << /F " + next + " 0 R >> >>",
                  "/F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do");
  }
  doc.AddStream(40, "/Subtype /Form", "");
  doc.GetMarkup();
  EXPECT_EQ(doc.m_reports, std::vector<std::string>{"Error: Page 1 draws too much in forms"});
}

TEST(ToXpsHostile, DrawsAPageOfEndlessMasksOnce) {
  std::string content;
  // Each round moves the page by another fraction, from .100 to .249, so no mask is the same as an
  // earlier one and none can be shared.
  for (int i = 0; i < 150; ++i)
    content += "q 1 0 0 1 0 ." + std::to_string(100 + i) + " cm /G gs 0 0 300 150 re f Q ";
  ConvertedDoc doc(content, "/ExtGState << /G << /SMask << /S /Luminosity /G 6 0 R >> >> >>");
  doc.AddStream(6, "/Subtype /Form /BBox [0 0 300 150] /Group << /S /Transparency /CS /DeviceGray >>",
                "1 g 0 0 200 150 re f");
  const std::string markup = doc.GetMarkup();
  // The page ends up as one picture, with one part to match and one report, instead of 150 masks.
  EXPECT_EQ(Count(markup, "<ImageBrush"), 1) << markup;
  EXPECT_EQ(doc.GetPackage().GetRelationships("/Documents/1/Pages/1.fpage").size(), 1u);
  EXPECT_EQ(doc.m_reports.size(), 1u);
}

// What blends becomes a picture, in which a page that is painted over and over has fewer pixels.
TEST(ToXpsHostile, DrawsAPageOfEndlessBlendingCoarsely) {
  std::string content = "/G gs 1 0 0 rg 0 0 300 150 re f 0 1 0 rg 0 0 150 150 re f ";
  for (const int group_count : {1, 2000}) {
    // The content isn't reset between the rounds, so the second has 2001 groups in all.
    for (int i = 0; i < group_count; ++i) content += "/F Do ";
    ConvertedDoc doc(content, "/ExtGState << /G << /BM /Multiply >> >> /XObject << /F 6 0 R >>");
    doc.AddStream(6, "/Subtype /Form /BBox [0 0 300 150] /Group << /S /Transparency >>", "");
    const std::string markup = doc.GetMarkup();
    // The whole page at 300 pixels an inch: 300 / 72 * 300 = 1250 by 625. Only the page with a
    // single group may keep that many.
    const std::string all_pixels = "0,0,1250,625";
    EXPECT_EQ(GetAttribute(markup, "Viewbox") == all_pixels, group_count == 1) << markup;
  }
}

// Keeps all parts, as a package of another layout would.
class KeptParts final : public PartSink {
public:
  // Each part gets a buffer of its own, and the writer that is returned stays valid until the next
  // part begins.
  Filters::FilterWriter& PartBegin(const std::string& name) override {
    m_name = name;
    m_filter = std::make_unique<Filters::MemoryFilter>(64, false);
    return m_writer = Filters::FilterWriter(*m_filter);
  }
  void PartEnd() override {
    // What the writer still holds must reach the filter before its data are copied.
    m_writer.FlushAll();
    const auto data = m_filter->GetData();
    m_parts[m_name].assign(data.begin(), data.end());
  }
  void DiscardPart() override { m_parts.erase(m_name); }

  std::map<std::string, std::string> m_parts;

private:
  std::string m_name;
  std::unique_ptr<Filters::MemoryFilter> m_filter;
  Filters::FilterWriter m_writer;
};

TEST(ToXps, ServesOtherPackages) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.Add(2,
           "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 99 99] /Resources << /Font << /F 7 0 "
           "R >> >> >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 5 0 R >>");
  file.Add(4, "<< /Type /Page /Parent 2 0 R /Contents 6 0 R >>");
  file.AddStream(5, "", "BT /F 9 Tf (a) Tj ET");
  file.AddStream(6, "", "BT /F 9 Tf 0 50 Td (ab) Tj ET 0 0 9 9 re f 9 9 9 9 re f");
  file.Add(7, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  PDF::PDFDoc doc(file.AddXRef("/Root 1 0 R").Bytes());

  // The second page has text and two rectangles, which is too much for a limit of 2 but not for 3.
  // The first page has only its text and stays markup under both.
  for (const std::uint32_t element_limit : {2, 3}) {
    PDF2XPS converter;
    converter.GetContext().SetLayout(false);
    converter.GetContext().m_settings.m_element_limit = element_limit;
    KeptParts sink;
    converter.BeginDocument(doc, sink);
    converter.ProcessPage(doc.GetPage(1));
    // The font's part is complete now, so the next page needs another.
    while (converter.WriteNextResource()) {
    }
    converter.ProcessPage(doc.GetPage(2));
    while (converter.WriteNextResource()) {
    }
    const std::string first = sink.m_parts["Pages/1.xaml"], second = sink.m_parts["Pages/2.xaml"];
    EXPECT_EQ(Count(first, "<Glyphs"), 1);
    // A page of too many elements becomes a picture.
    EXPECT_EQ(Count(second, "<ImageBrush"), element_limit == 2 ? 1 : 0) << second;
    EXPECT_EQ(Count(second, "<Glyphs"), element_limit == 2 ? 0 : 2) << second;
    for (const std::string& page : {first, second}) {
      const std::string name =
          GetAttribute(page, page == first || element_limit == 3 ? "FontUri" : "ImageSource");
      // Names in the markup begin with a slash, while the sink is given them without one.
      EXPECT_TRUE(sink.m_parts.contains(name.substr(1))) << name;
    }
  }
}

// A name leads to the same folder with or without a slash in front. The PNG is stored as it is,
// whereas the markup is stored as deflated data without a zlib header, which is why it is read
// back with raw set.
TEST(ToXps, WritesPartsAsFiles) {
  const Scratch scratch;
  FolderPartSink sink(scratch.Path("package") + "/");
  sink.PartBegin("/A/1.png").WriteString("pixels");
  sink.PartEnd();
  sink.PartBegin("A/2.xaml").WriteString("markup");
  sink.PartEnd();
  EXPECT_EQ(scratch.Read("package/A/1.png"), "pixels");
  const std::vector<std::uint8_t> deflated = Filters::Bytes(scratch.Read("package/A/2.xaml"));
  Filters::FlateDecode text(std::make_unique<Filters::ExtBufInputFilter>(deflated), /*raw=*/true);
  EXPECT_EQ(Filters::ReadText(text), "markup");
}

TEST(ToXps, FailsWithItsOutput) {
  // Takes no more than its buffer.
  class FullDisk final : public Filters::MemoryFilter {
  public:
    FullDisk() : MemoryFilter(16, false) {}
    std::uint64_t Process() override { return 0; }
    // Reports no room once 64 bytes are reached, so that the writing fails in the middle of a
    // package.
    std::uint64_t Size() override { return Tell() < 64 ? MemoryFilter::Size() : 0; }
  };
  PDF::PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  PDF2XPS converter;
  converter.BeginDocument(doc, std::make_unique<FullDisk>());
  // The failure may show with the page or only when the rest is written at the end, so both calls
  // stand in the block. BeginDocument() is outside and must not throw.
  EXPECT_THROW(
      {
        converter.ProcessPage(doc.GetPage(1));
        converter.FinishDocument();
      },
      Common::Exception);
}

}  // namespace
}  // namespace flx::pdf2xps
