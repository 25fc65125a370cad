/*
 * Draws on PDF pages through the flow writer and checks the result as content operators, as
 * extracted text or as objects in the page's resources. A page begins, takes relative moves,
 * paths, glyphs and images, and joins the document when it ends; problems go as messages to the
 * run info that writer and tests share. Positions come in fortieths of a point with y running
 * down, while the PDF counts points from the bottom, so most expected numbers are the input
 * divided by 40 and turned over.
 */
#include "Layout/ToPDF/FlowToPDFStream.h"

#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/HexBytes.h"
#include "Common/Text/UString.h"
#include "EMF2PDF/DrawnMetafile.h"
#include "FontSupport/FontFinders.h"
#include "FontSupport/FreeTypeFace.h"
#include "FontSupport/TestFonts.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Style/SimpleTextStyle.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {
namespace {

using Layout::SimpleTextStyle;
using testing::ElementsAre;
using testing::HasSubstr;

// Colors are ARGB. An alpha of zero means that nothing is painted, whatever the other bytes say.
constexpr std::uint32_t s_black = 0xFF000000, s_none = 0;

// The writer keeps hold of the document and the run info, so both are declared before it and
// outlive it. Tests may draw several pages with the same writer, and messages add up over them.
class FlowToPDF : public testing::Test {
protected:
  // On a page of 100 by 100 points.
  template <class Draw>
  std::string DrawPage(const Draw& draw) {
    m_writer.BeginPage(4000, 4000);
    draw(m_writer);
    m_writer.EndPage();
    // Pages count from 1, so the page count is also the number of the page that has just ended.
    return GetContentText(m_doc.GetPage(m_doc.GetPageCount()).GetContents());
  }
  void Write(const SimpleTextStyle& style, std::string_view text) {
    // Must live as long as the loop, because the spans below only point into its glyphs.
    const Layout::ShapedText shaped = m_fonts.GetFont(style)->ShapeText(text);
    std::span<const ShapedGlyph> glyphs = shaped.glyphs;
    // Shaping may split a text between several faces. The pieces hold just a face and a count, so
    // the glyphs are consumed from the front, piece by piece, and the face is set anew for each.
    for (const Layout::ShapedText::Piece& piece : shaped.pieces) {
      m_writer.SetTextStyle(&style);
      m_writer.SetFontFace(piece.face);
      m_writer.AddGlyphs(glyphs.first(piece.glyph_count));
      glyphs = glyphs.subspan(piece.glyph_count);
    }
  }
  // Returns the size of the saved file. The save also changes the document in memory, which is why
  // tests read the text again after it.
  std::size_t Save() { return m_doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7").size(); }
  std::string GetText(int page_number) {
    TextExtractor extractor;
    extractor.Begin(m_doc.GetPage(page_number));
    UString text;
    extractor.GetAsText(text);
    return text.ConvertToUtf8();
  }

  PDFDoc m_doc;
  Layout::RunInfo m_run_info;
  FlowToPDFStream m_writer{m_doc, &m_run_info};
  Layout::LayoutFonts m_fonts;
  const SimpleTextStyle m_arial = SimpleTextStyle().SetFontFace("Arial").SetPointSize(10);
};

TEST_F(FlowToPDF, DrawsPathsWithTheirPaint) {
  const struct {
    const char* name;
    void (*draw)(FlowToPDFStream&);
    const char* content;
  } cases[] = {
      {"a closed triangle, whose last side is missing",
       [](FlowToPDFStream& writer) {
         writer.SetStrokeColor(s_none);
         writer.SetFillColor(s_black);
         // 400 units are 10 points, and 10 points down from the top of 100 is y 90, hence "10 90
         // m".
         writer.MoveBy(400, 400);
         writer.LineBy(400, 0);
         writer.LineBy(0, 400);
         writer.ClosePath();
       },
       "10 90 m|20 90 l|20 80 l|h|f*|"},
      {"two outlines, and a move that draws nothing",
       [](FlowToPDFStream& writer) {
         writer.LineBy(40, 0);
         writer.LineBy(-40, 0);
         writer.MoveBy(0, 40);
         writer.LineBy(0, 40);
         writer.MoveBy(40, 0);
         // Two moves without a line between them leave no outline, so neither they nor the
         // ClosePath behind them may show in the content.
         writer.MoveBy(0, 0);
         writer.ClosePath();
       },
       "0 100 m|1 100 l|0 100 l|h|0 99 m|0 98 l|h|f*|"},
      {"all points of a curve count from its start",
       [](FlowToPDFStream& writer) {
         writer.CubicBy({40, 40}, {80, 80}, {120, 120});
         // Becomes a cubic curve from 3 to 6. The control point lies at 4.5, and the cubic ones go
         // two thirds of the way to it from either end, to 4 and 5.
         writer.QuadraticBy({60, 0}, {120, 0});
         // Comes after the outline on purpose: the paint operator has to follow the curve
         // directly, with no color operator between them.
         writer.SetFillColor(0xFFFF0000);
       },
       "0 100 m|1 99 2 98 3 97 c|4 97 5 97 6 97 c|f*|"},
      {"nothing is painted",
       [](FlowToPDFStream& writer) { writer.SetFillColor(s_none), writer.LineBy(40, 0); },
       "0 100 m|1 100 l|n|"},
  };
  for (const auto& c : cases) EXPECT_THAT(DrawPage(c.draw), HasSubstr(c.content)) << c.name;
}

TEST_F(FlowToPDF, SetsALineStyleForEachPath) {
  const std::vector<std::int32_t> dashes = {80, 40};
  const std::string content = DrawPage([&](FlowToPDFStream& writer) {
    writer.SetStrokeColor(0x800000FF);
    writer.SetLineWidth(80);
    // Repeated values and the cap that is replaced below must leave no trace: the content has a
    // single "2 w" and only the round cap, "1 J".
    writer.SetLineWidth(80);
    writer.SetCapStyle(Layout::eCapSquare);
    writer.SetLineCap(Layout::eCapRound);
    writer.SetLineJoin(Layout::eJoinBevel);
    // PDF allows no miter limit below 1, so this is raised to "1 M".
    writer.SetMiterLimit(0.5);
    writer.SetDashArray(dashes);
    writer.LineBy(40, 0);
    // The same width again doesn't break the path: both lines end up in one stroke, from 0 over 1
    // to 2.
    writer.SetLineWidth(80);
    writer.LineBy(40, 0);
    // Setting dashes does end the path, even if they are the same. No second dash operator is
    // written, though, since the pattern hasn't changed.
    writer.SetDashArray(dashes);
    writer.LineBy(40, 0);
    writer.SetDashArray({});
    writer.LineBy(40, 0);
    // Endless, so no pattern at all.
    writer.SetDashArray(std::vector<std::int32_t>{0, 0});
    writer.LineBy(40, 0);
  });
  EXPECT_THAT(content, HasSubstr("1 J|2 j|2 w|1 M|[2 1 ] 0 d|"));
  EXPECT_THAT(content,
              HasSubstr("0 100 m|1 100 l|2 100 l|S|2 100 m|3 100 l|S|[] 0 d|3 100 m|4 100 l|S|4 100 m|"));
}

// Half circles from left to right: types 1 and 3 pass below.
TEST_F(FlowToPDF, DrawsArcsTheRightWayRound) {
  // The end lies 50 points away and the radius is 25, so large and small arcs are the same half
  // circles and only the direction tells them apart.
  for (const auto type : {Layout::CWLarge, Layout::CCWLarge, Layout::CWSmall, Layout::CCWSmall}) {
    DrawPage([&](FlowToPDFStream& writer) {
      writer.SetStrokeColor(s_black);
      writer.SetLineWidth(0);
      writer.MoveBy(1000, 2000);
      writer.ArcBy({.radii = {1000, 1000}, .end = {2000, 0}, .rotation = 0, .curve_type = type});
      // Draws the diameter back from the end of the arc, at y 50. The box then reaches to about 25
      // for an arc below and to about 75 for one above, well past the limits of 30 and 70.
      writer.LineBy(-2000, 0);
    });
    const Rect box = IMPL_FLX_PageGetVisibleContentBox(m_doc.GetPage(m_doc.GetPageCount()).GetSDFObj());
    const bool is_below = type == Layout::CWLarge || type == Layout::CWSmall;
    EXPECT_EQ(box.y1 < 30, is_below) << type;
    EXPECT_EQ(box.y2 > 70, !is_below) << type;
  }
}

TEST_F(FlowToPDF, GivesItsWordsBack) {
  // Ligatures, several scripts, a soft hyphen, a combining accent without a composed form, a
  // no-break space and a Lao vowel sign: cases where glyphs and characters don't match one to one.
  const char* const texts[] = {"office",          "Привет, мир",          "漢字 and kana",
                               "co\u00ADoperate", "x\u0302 – 1\u00A0000", "ນ້ຳ"};
  DrawPage([&](FlowToPDFStream& writer) {
    const SimpleTextStyle style =
        SimpleTextStyle(m_arial).SetFontFace("DejaVu Sans").SetStandardLigatures(true);
    for (const char* const text : texts) {
      // 15 points further down, so that the extractor sees a line for each text.
      writer.MoveBy(0, 600);
      Write(style, text);
    }
  });
  // The soft hyphen is gone and the no-break space has become a plain one. All else has to come
  // back as it was written.
  const std::string expected = "office\nПривет, мир\n漢字 and kana\ncooperate\nx\u0302 – 1 000\nນ້ຳ";
  EXPECT_THAT(GetText(1), HasSubstr(expected));
  // The save leaves only the glyphs that were used.
  EXPECT_LT(Save(), 60000);
  EXPECT_THAT(GetText(1), HasSubstr(expected));

  // Text after a save needs fonts of its own.
  DrawPage([&](FlowToPDFStream&) { Write(m_arial, "later"); });
  Save();
  EXPECT_THAT(GetText(2), HasSubstr("later"));
}

TEST_F(FlowToPDF, WritesLinesAsLongStrings) {
  const std::string content = DrawPage([&](FlowToPDFStream& writer) {
    writer.MoveBy(400, 400);
    Write(m_arial, "The same line");
    Write(m_arial, " of text");
    writer.MoveBy(0, 400);
    Write(SimpleTextStyle(m_arial).SetSpacingAdjust(4), "a b");
  });
  // First and last "BT" are the same one, so all three pieces share a text object in spite of the
  // move and the new style.
  EXPECT_EQ(content.find("BT"), content.rfind("BT"));
  EXPECT_THAT(content, HasSubstr("1 0 0 1 10 90 Tm"));
  // A tenth of a point is ten thousandths of the font size, but the places are rounded to quarters of that.
  EXPECT_THAT(content, HasSubstr("[(\\000D)-9(\\000\\003)-12(\\000E)] TJ"));
}

TEST_F(FlowToPDF, StoresAPictureOnce) {
  // A PNG file of one red pixel.
  const std::vector<std::uint8_t> png = HexBytes(
      "89504E47 0D0A1A0A 0000000D 49484452 00000001 00000001 08020000 00907753 DE000000 0C494441 5408D763 "
      "F8CFC000"
      "00030101 0018DD8D B0000000 0049454E 44AE4260 82");
  const std::vector<std::uint8_t> damaged(100, 'x');
  SDF::Obj* images[2];
  // Two pages with the same pictures, to see that the second refers to the image object of the
  // first.
  for (SDF::Obj*& image : images) {
    const std::string content = DrawPage([&](FlowToPDFStream& writer) {
      writer.SetFillColor(0x80000000);
      writer.LineBy(40, 0);
      writer.MoveBy(400, 400);
      writer.AddImage({.data = png, .width = 20, .height = 10});
      // This and the next two can't be drawn. Over both pages they may cause just one message.
      writer.AddImage({.data = png, .width = 0, .height = 10});
      writer.AddImage({.data = damaged, .width = 20, .height = 10});
      writer.AddImage({});
      writer.AddImage({.data = png, .width = 20, .height = 10, .crop = {0.5, 0.25, 0, 0.25}});
    });
    // The line moved the position by 1 point and the move by 10, so the left edge is at 11. The
    // picture hangs below y 90 and its lower edge is at 80.
    EXPECT_THAT(content, HasSubstr("20 0 0 10 11 80 cm"));
    // Twice as large, behind a hole of the size that was asked for.
    EXPECT_THAT(content, HasSubstr("11 90 m|31 90 l|31 80 l|11 80 l|h|W*|n|"));
    // Half the width and half the height remain, so the whole picture is 40 by 20. It begins 20
    // points left of the hole, at -9, and reaches a quarter of 20 below it, from 80 to 75.
    EXPECT_THAT(content, HasSubstr("40 0 0 20 -9 75 cm"));
    SDF::Obj* const page = m_doc.GetPage(m_doc.GetPageCount()).GetSDFObj();
    image = page->FindObj("Resources")->FindObj("XObject")->DictBegin().Value();
  }
  EXPECT_EQ(images[0]->GetObjNum(), images[1]->GetObjNum());
  ASSERT_EQ(m_run_info.GetSink().GetMessageCount(), 1);
  EXPECT_THAT(m_run_info.GetSink().GetMessageText(0), HasSubstr("left out"));
}

TEST_F(FlowToPDF, DrawsMetafilesAsLargeAsTheyAreShown) {
  const std::string picture = EMF::MakeEMF(EMF::Record(EMF::e_emr_rectangle, {0, 0, 40, 40}));
  const std::span<const std::uint8_t> data = Common::AsBytes(picture);
  const std::string content = DrawPage([&](FlowToPDFStream& writer) {
    writer.AddImage({.data = data, .width = 20, .height = 10});
    writer.AddImage({.data = data, .width = 20, .height = 10, .crop = {0.5, 0, 0, 0}});
    // Damaged in its version.
    writer.AddImage({.data = data.first(46), .width = 20, .height = 10});
  });
  // Forms have their size already.
  EXPECT_THAT(content, HasSubstr("1 0 0 1 0 90 cm|/Fm0 Do"));
  EXPECT_THAT(content, HasSubstr("1 0 0 1 -20 90 cm|/Fm1 Do"));
  SDF::Obj* const page = m_doc.GetPage(m_doc.GetPageCount()).GetSDFObj();
  const Rect box(page->FindObj("Resources")->FindObj("XObject")->FindObj("Fm0")->FindObj("BBox"));
  EXPECT_TRUE(box.IsEqual({0, 0, 20, 10}));
  ASSERT_EQ(m_run_info.GetSink().GetMessageCount(), 1);
  EXPECT_THAT(m_run_info.GetSink().GetMessageText(0), HasSubstr("left out"));
}

TEST_F(FlowToPDF, ReportsWhatMetafilesLackOnce) {
  const std::string picture =
      EMF::MakeEMF(EMF::SelectFont(-8, 0, u"No Such Symbols", 2) + EMF::Text(0, 0, "ab"));
  DrawPage([&](FlowToPDFStream& writer) {
    // Two sizes of one picture lack the same font, and the message about it still comes once.
    writer.AddImage({.data = Common::AsBytes(picture), .width = 20, .height = 10});
    writer.AddImage({.data = Common::AsBytes(picture), .width = 40, .height = 20});
  });
  ASSERT_EQ(m_run_info.GetSink().GetMessageCount(), 1);
  EXPECT_THAT(m_run_info.GetSink().GetMessageText(0), HasSubstr("No Such Symbols"));
}

TEST_F(FlowToPDF, ReportsWhatNoFontHas) {
  // The private use character has no glyph in any font and is counted. The zero width space needs
  // none, so the count stays at 1.
  DrawPage([&](FlowToPDFStream&) { Write(m_arial, "a\U000F1234\u200B"); });
  ASSERT_EQ(m_run_info.GetSink().GetMessageCount(), 1);
  EXPECT_EQ(m_run_info.GetSink().GetMessageText(0), "1 character on page 1 is in no installed font");
}

TEST_F(FlowToPDF, AddsOnlyPagesThatEnd) {
  m_writer.BeginPage(4000, 4000);
  const ShapedGlyph glyph;
  // No font has been set yet. The failure leaves the page begun but not ended, so it isn't in the
  // document, and the next BeginPage starts over without any of its text.
  EXPECT_EQ(GetFailure([&] { m_writer.AddGlyphs({&glyph, 1}); }), "Bad font");
  EXPECT_EQ(m_doc.GetPageCount(), 0);
  EXPECT_THAT(DrawPage([](FlowToPDFStream&) {}), testing::Not(HasSubstr("BT")));
  EXPECT_EQ(m_doc.GetPageCount(), 1);
  EXPECT_EQ(IMPL_FLX_PageGetPageWidth(m_doc.GetPage(1).GetSDFObj(), Page::e_media), 100);
}

// A font that only measures text, named "Calibri".
std::string MakeBoxFont() {
  std::string font = SmallTrueType{.char_maps = {{3, 1, {{'A', 2}, {'a', 3}}}}}.Build();
  // One 16-bit unit for each char, which is right for ASCII only.
  const auto to_utf16 = [](std::string_view text) {
    std::string units;
    for (const char c : text) units += Words({static_cast<std::size_t>(c)});
    return units;
  };
  const std::string name = to_utf16("Calibri"), description = to_utf16("folivex box font");
  // A name table with two records: a header of 6 bytes and two records of 12 put the strings at
  // 30. Name 6 is the PostScript name and name 10 the description, which begins where the first
  // string ends.
  const std::string names =
      Words({0, 2, 30, 3, 1, 0x409, 6, name.size(), 0, 3, 1, 0x409, 10, description.size(), name.size()}) +
      name + description;
  // Turns the directory entry of "post" into one for "name": a tag, then checksum, offset and
  // length of 4 bytes each, 16 in all. The table itself goes to the end, so its offset is the old
  // size. The upper halves are written as 0, so sizes must stay below 65536.
  font.replace(font.find("post"), 16, "name" + Words({0, 0, 0, font.size(), 0, names.size()})) += names;
  return font;
}

TEST_F(FlowToPDF, ReplacesFontsThatOnlyMeasure) {
  FT::FreeTypeLibrary library;
  const std::string font = MakeBoxFont();
  // Declared after the library and the font data, so that it is destroyed before them.
  FT::FreeTypeFace face(library, BytesOf(font), 640, 72);
  // The second glyph claims a Chinese character that Helvetica doesn't have, which gives the
  // message about one character below.
  const ShapedGlyph glyphs[] = {{.glyph_index = 2, .code_point = 'A', .byte_count = 1},
                                {.x = 300, .glyph_index = 3, .code_point = U'一', .byte_count = 3}};
  const auto draw = [&](FlowToPDFStream& writer) {
    writer.SetFontFace(&face);
    writer.AddGlyphs(glyphs);
  };
  DrawPage(draw);
  const auto get_font_name = [&](int page_number) {
    const SDF::Obj* const resources = m_doc.GetPage(page_number).GetSDFObj()->FindObj("Resources");
    return std::string(resources->FindObj("Font")->DictBegin().Value()->FindObj("BaseFont")->GetName());
  };
  EXPECT_EQ(get_font_name(1), "Helvetica");
  EXPECT_THAT(GetText(1), HasSubstr("A"));
  EXPECT_EQ(m_run_info.GetSink().GetMessageText(0), "1 character on page 1 is in no installed font");

  // With installed fonts to choose from, the replacement is embedded and reported, where page 1
  // had to do with a standard font.
  FontSupport::SystemFontProvider provider(library);
  m_writer.BeginDoc();
  m_writer.AddFontProvider(provider);
  DrawPage(draw);
  EXPECT_THAT(get_font_name(2), HasSubstr("Carlito"));
  EXPECT_EQ(m_run_info.GetSink().GetMessageText(1), "Embedded Carlito in place of Calibri");
}

}  // namespace
}  // namespace flx::PDF
