/*
 * Checks the conversion of XPS packages, whose pages are markup from the start, into web packages.
 * TwoPages assembles the source from parts in memory; WebCopy converts it while being constructed,
 * collects the reports and opens the result. The tests then compare parts, relationships and
 * links, or draw both sides with DrawPage. That takes source and copy through the same conversion
 * to PDF and the same rasterizer, so unequal pixels point to the packages.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <regex>

#include "../Platform/Scratch.h"
#include "FontSupport/TestFonts.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "WebPackage/WebConverter.h"
#include "WebPackage/WebOptions.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/XPSTestTools.h"
#include "XPS2PDF/XPS2PDFConverter.h"

namespace flx::webpackage {
namespace {

using SourceParts = std::vector<Filters::zip::Entry>;

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::string ReadPart(xps::Package& package, const std::string& name) {
  const auto part = package.GetPart(name);
  // A part that isn't there gives this text instead of a crash, and it then shows up in the
  // message of the failed check.
  return part ? Filters::ReadText(*part) : "no part";
}

// A red and a green pixel beside each other.
std::string MakeBitmap() {
  std::string file = "BM";
  // After "BM" come 13 numbers of 4 bytes, which makes a header of 2 + 52 = 54 bytes, and 62 is
  // that plus 8 bytes of pixels. The term with the shift packs two 16-bit fields: one plane and 24
  // bits a pixel.
  for (const int number : {62, 0, 54, 40, 2, 1, 1 | 24 << 16, 0, 8, 3780, 3780, 0, 0}) {
    // BMP numbers have their low byte first.
    for (int i = 0; i < 4; ++i) file += static_cast<char>(number >> 8 * i);
  }
  // Pixels are stored as blue, green, red, and the row's 6 bytes are padded to 8. The length is
  // given because the text contains zero bytes, at which it would otherwise end.
  return file + std::string("\x00\x00\xFF\x00\xFF\x00\x00\x00", 8);
}

std::string MakePage(const std::string& content) {
  return "<FixedPage Width='96' Height='96' xml:lang='en' " + std::string(xps::s_page_namespaces) + ">" +
         content + "</FixedPage>";
}

std::string PaintImage(const std::string& name, int y) {
  // The view box of 2 by 1 is stretched to 20 by 10, so a pixel of MakeBitmap's picture becomes a
  // square of 10.
  const std::string top = std::to_string(y);
  return "<Path Data='M0," + top + "h20v10h-20z'><Path.Fill><ImageBrush ImageSource='" + name +
         "' Viewbox='0,0,2,1' Viewport='0," + top +
         ",20,10' ViewboxUnits='Absolute' ViewportUnits='Absolute'/></Path.Fill></Path>";
}

// Two pages with the same font; one image is on the first, and on the second is one that is damaged.
SourceParts TwoPages() {
  const std::string text =
      "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='20' OriginX='5' OriginY='80' Fill='#0000FF' "
      "UnicodeString='text'/>";
  // The code below relies on the order of these parts: number 2 is the document and number 3, the
  // last, its page.
  SourceParts parts = xps::OnePage({});
  // The first reference gives no size, so the width of 96 that is expected later has to come from
  // the page itself.
  parts[2].data = "<FixedDocument " + std::string(xps::s_page_namespaces) +
                  "><PageContent Source='Pages/1.fpage'/><PageContent Source='Pages/2.fpage' Width='96' "
                  "Height='96'><PageContent.LinkTargets><LinkTarget Name='Box'/></PageContent.LinkTargets>"
                  "</PageContent></FixedDocument>";
  // This page has what a plain copy would break: a color from a shared dictionary, a link by name
  // relative to the page's folder, and a color with a profile that isn't in the package.
  parts[3].data =
      MakePage("<FixedPage.Resources><ResourceDictionary Source='/shared.xml'/></FixedPage.Resources>" +
               text + PaintImage("/p.bmp", 10) +
               "<Canvas RenderTransform='1,0,0,1,40,0' FixedPage.NavigateUri='../d.fdoc#Box'>"
               "<Path Data='M0,0h20v20h-20z' Fill='{StaticResource shade}'/></Canvas>"
               "<Path Data='M70,0h20v20h-20z' Fill='ContextColor /none.icc 1.0,0.5,0.5,0.5'/>");
  parts.push_back({"Pages/2.fpage", MakePage(text + PaintImage("/j.jpg", 10) + PaintImage("/bad.png", 30))});
  parts.push_back(
      {"shared.xml", "<ResourceDictionary " + std::string(xps::s_page_namespaces) +
                         "><SolidColorBrush x:Key='shade' Color='#FF8000'/></ResourceDictionary>"});
  parts.push_back({"f.ttf", ReadFile(s_liberation_sans)});
  parts.push_back({"p.bmp", MakeBitmap()});
  // This is no JPEG, so it can arrive unchanged only if the converter passes the bytes on without
  // decoding them.
  parts.push_back({"j.jpg", "as it is"});
  parts.push_back({"bad.png", "damaged"});
  return parts;
}

// Holds a source package and its converted copy. The conversion runs in the constructor, so an
// error in it leaves as an exception from there, which the tests for failures count on.
class WebCopy {
public:
  explicit WebCopy(const SourceParts& parts, WebOptions options = {}) : source(parts) {
    // The callback holds this object's address, which is sound because options is a local copy
    // that ends with the constructor.
    options.report = [this](const std::string& text) { reports.push_back(text); };
    const std::string path = m_folder.Path("package.qdx");
    WebConverter::Convert(*source, UString(path, UString::e_utf8), options);
    package = std::make_unique<xps::Package>(path);
  }

  xps::TestPackage source;
  std::vector<std::string> reports;
  std::unique_ptr<xps::Package> package;

private:
  Scratch m_folder;
};

std::vector<std::uint8_t> DrawPage(xps::Package& package, int number) {
  PDF::PDFDoc doc;
  // The new document gets just the page asked for, so that is its page 1 whatever its number was.
  XPS2PDFConverter(doc.GetSDFDoc()).ConvertPages(package, {number});
  // XPS units are 1/96 inch, so at 96 dpi a page of 96 units is 96 pixels wide.
  PDF::PDFDraw draw(96);
  const PDF::PDFDraw::Bitmap bitmap = draw.GetBitmap(doc.GetPage(1), PDF::PDFDraw::e_gray);
  // Copied while draw still exists, with full rows of stride bytes.
  return {bitmap.pixels, bitmap.pixels + static_cast<std::ptrdiff_t>(bitmap.stride) * bitmap.height};
}

TEST(SourcePages, LookTheSameWithAllTheirParts) {
  for (const bool is_compatible : {false, true}) {
    WebOptions options;
    options.is_compatible = is_compatible;
    WebCopy copy(TwoPages(), options);
    ASSERT_EQ(copy.package->GetPageCount(), 2);
    EXPECT_EQ(copy.package->GetPageContents()[0].width, 96);
    for (const int page : {1, 2}) {
      SCOPED_TRACE(page);
      EXPECT_EQ(DrawPage(*copy.package, page), DrawPage(*copy.source, page));
      const std::string name = "/Pages/" + std::to_string(page) + ".xaml",
                        markup = ReadPart(*copy.package, name);
      const std::vector<xps::PackageRelationship> related = copy.package->GetRelationships(name);
      // Takes each quoted path to a font or image, without the quote.
      const std::regex reference("\"(/(?:Fonts|Images)/[^\"]+)");
      int count = 0;
      for (std::sregex_iterator it(markup.begin(), markup.end(), reference), end; it != end; ++it, ++count) {
        const std::string part = (*it)[1];
        EXPECT_TRUE(copy.package->GetPart(part)) << part;
        EXPECT_TRUE(std::any_of(related.begin(), related.end(), [&](const auto& relationship) {
          return relationship.target == part;
        })) << part;
      }
      // Page 1 names the font and one image. Page 2 names the font and two images, as the damaged
      // one keeps its reference.
      EXPECT_EQ(count, page == 1 ? 2 : 3) << markup;
      EXPECT_TRUE(copy.package->GetPart("/Thumbs/" + std::to_string(page) + ".jpg"));
    }
    // The characters themselves are in the part for compatible packages; the other kind refers to
    // glyphs by number.
    const std::string text = ReadPart(*copy.package, is_compatible ? "/Text/2.xml" : "/Struct/2.xml");
    EXPECT_EQ(text.find("text") != std::string::npos, is_compatible) << text;
  }
}

TEST(SourcePages, KeepFontsAndLinks) {
  WebCopy copy(TwoPages());
  const std::string markup = ReadPart(*copy.package, "/Pages/1.xaml");
  std::smatch font;
  ASSERT_TRUE(std::regex_search(markup, font, std::regex("FontUri=\"([^\"]+)")));
  EXPECT_EQ(copy.package->ReadFont(font[1].str()), copy.source->ReadFont("/f.ttf"));
  // The source names the target "Box", which is on the second page, so the link becomes that
  // page's number.
  EXPECT_NE(markup.find("NavigateUri=\"/FixedDocumentSequence.fdseq#2\""), std::string::npos) << markup;
  // The bitmap of page 1 took number 1, so the first image of page 2 is number 2.
  EXPECT_EQ(ReadPart(*copy.package, "/Images/2.jpg"), "as it is");
}

TEST(SourcePages, ReportWhatTheyLack) {
  WebCopy copy(TwoPages());
  // The profile, and the damaged image.
  EXPECT_NE(ReadPart(*copy.package, "/Pages/1.xaml").find("Fill=\"#00000000\""), std::string::npos);
  // The conversion goes on after such a lack and reports it once.
  EXPECT_EQ(std::count(copy.reports.begin(), copy.reports.end(), "ICC profile: /none.icc was not found."), 1);
  EXPECT_EQ(std::count(copy.reports.begin(), copy.reports.end(), "Image /bad.png could not be loaded"), 1);

  SourceParts parts = TwoPages();
  // An image that is absent altogether ends the conversion, unlike one whose data is damaged.
  std::erase_if(parts, [](const Filters::zip::Entry& part) { return part.name == "p.bmp"; });
  EXPECT_EQ(xps::FailureOf([&] { WebCopy{parts}; }), "Part is not valid Images/1.png");
  parts = xps::OnePage({});
  // Removes the page, which is the last part, while the document still refers to it.
  parts.pop_back();
  EXPECT_EQ(xps::FailureOf([&] { WebCopy{parts}; }), "Could not find page /Pages/1.fpage");
}

TEST(SourcePages, BecomePicturesWithTooManyElements) {
  WebOptions options;
  // Page 1 has five elements, counting its canvas, and page 2 has three, so the limit should turn
  // just the first into a picture.
  options.element_limit = 4;
  options.dpi = 192;
  WebCopy copy(TwoPages(), options);
  const std::string first = ReadPart(*copy.package, "/Pages/1.xaml");
  EXPECT_EQ(first.find("<Glyphs"), std::string::npos) << first;
  EXPECT_NE(ReadPart(*copy.package, "/Pages/2.xaml").find("<Glyphs"), std::string::npos);
  const std::vector<std::uint8_t> drawn = DrawPage(*copy.package, 1), wanted = DrawPage(*copy.source, 1);
  // Has to stop the test if it fails, as the loop below uses one index for both.
  ASSERT_EQ(drawn.size(), wanted.size());
  int difference = 0;
  for (std::size_t i = 0; i < drawn.size(); ++i) difference += std::abs(drawn[i] - wanted[i]);
  // The total is less than the number of bytes drawn, so the average difference is below one gray
  // level.
  EXPECT_LT(difference, static_cast<int>(drawn.size())) << "of 255 a pixel";
}

}  // namespace
}  // namespace flx::webpackage
