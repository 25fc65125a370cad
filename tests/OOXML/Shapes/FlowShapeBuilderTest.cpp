#include "OOXML/Shapes/FlowShapeBuilder.h"

#include <gtest/gtest.h>

#include <sstream>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/PageRecorder.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"

namespace flx::OOXML {
namespace {

class ShapeRecorder : public Layout::PageRecorder {
public:
  bool m_has_fill = false;
  void SetFillColor(Layout::ARGB color) override { m_has_fill = m_has_fill || color != 0; }
};

// The pages are 400 points wide and high and have margins of 50. Only what is drawn matters, so the picture
// is no real one.
class ShapePages {
public:
  explicit ShapePages(const std::string& run, const Parts& parts = {{"image1.png", "picture"}})
      : m_package(MakePackage("<p><r>" + run +
                                  "</r></p><sectPr><pgSz w='8000' h='8000'/><pgMar left='1000' right='1000' "
                                  "top='1000' bottom='1000'/></sectPr>",
                              parts)),
        m_converter(*m_package, m_run_info) {
    m_converter.SetDefaultPageShape();
    while (m_converter.BuildNextItem()) {
    }
    EXPECT_TRUE(m_converter.GetFlowDocument().Paginate(m_converter.GetPaginationDescription(), m_recorder,
                                                       m_run_info));
  }

  // "x,y width*height" in points, for each picture of the first page.
  std::string Images() const {
    std::ostringstream text;
    for (const Layout::Rect& image : m_recorder.pages.at(0).images) {
      text << (text.tellp() > 0 ? " " : "") << image.x / 40. << ',' << image.y / 40. << ' '
           << image.width / 40. << '*' << image.height / 40.;
    }
    return text.str();
  }
  // "x,y" of each corner that lines lead to.
  std::string Corners() const {
    std::ostringstream text;
    for (const auto& line : m_recorder.pages.at(0).lines)
      text << (text.tellp() > 0 ? " " : "") << line.to.x / 40. << ',' << line.to.y / 40.;
    return text.str();
  }
  // "word x" for each word.
  std::string Words() const {
    std::ostringstream text;
    for (const auto& word : m_recorder.pages.at(0).words)
      text << (text.tellp() > 0 ? " " : "") << word.text << ' ' << word.position.x / 40.;
    return text.str();
  }
  bool HasFill() const { return m_recorder.m_has_fill; }
  std::uint32_t CountMessages() { return m_run_info.GetSink().GetMessageCount(); }

private:
  std::unique_ptr<DocxFile> m_package;
  Layout::RunInfo m_run_info;
  Word2FlowConverter m_converter;
  ShapeRecorder m_recorder;
};

// Of a picture with this size in EMU.
std::string Graphic(const std::string& size) {
  return "<graphic><graphicData><pic><blipFill><blip embed='image1'/></blipFill><spPr><xfrm>" + size +
         "</xfrm></spPr></pic></graphicData></graphic>";
}
const std::string extent = "<extent cx='914400' cy='457200'/>";
const std::string s_own_size = "<ext cx='914400' cy='457200'/>";

TEST(FlowShapeBuilder, PlacesPictures) {
  const std::string effects = "<effectExtent l='12700' t='25400' r='12700' b='12700'/>";
  const auto in_line = [](const std::string& content) {
    return "<drawing><inline>" + content + "</inline></drawing>";
  };
  const auto anchored = [&](const std::string& horizontal, const std::string& vertical,
                            const std::string& rest = {}) {
    return "<drawing><anchor>" + rest + "<positionH " + horizontal + "</positionH><positionV " + vertical +
           "</positionV>" + extent + Graphic(s_own_size) + "</anchor></drawing>";
  };
  const struct {
    const char* name;
    std::string run, images;
  } cases[] = {
      {"in the line", in_line(extent + Graphic(s_own_size)), "50,50 72*36"},
      {"room for a shadow", in_line(extent + effects + Graphic(s_own_size)), "51,52 72*36"},
      {"smaller than its frame", in_line(extent + Graphic("<ext cx='457200' cy='457200'/>")), "50,50 36*36"},
      {"larger than its frame", in_line(extent + Graphic("<ext cx='1828800' cy='914400'/>")), "50,50 72*36"},
      {"without a size", in_line(extent + Graphic("")), "50,50 72*36"},
      {"at an offset",
       anchored("relativeFrom='page'><posOffset>127000</posOffset>",
                "relativeFrom='margin'><posOffset>-127000</posOffset>"),
       "10,40 72*36"},
      {"a shadow doesn't move it",
       anchored("relativeFrom='page'><posOffset>127000</posOffset>",
                "relativeFrom='page'><posOffset>127000</posOffset>", effects),
       "10,10 72*36"},
      {"aligned",
       anchored("relativeFrom='margin'><align>center</align>",
                "relativeFrom='page'><align> bottom "
                "</align>"),
       "164,364 72*36"},
      {"in the right margin",
       anchored("relativeFrom='rightMargin'><posOffset>0</posOffset>", "relativeFrom='paragraph'>"),
       "350,50 72*36"},
      {"no position", "<drawing><anchor>" + extent + Graphic(s_own_size) + "</anchor></drawing>",
       "50,50 72*36"},
      {"a place on the page",
       "<drawing><anchor simplePos='1'><simplePos x='12700' y='25400'/>" + extent + Graphic(s_own_size) +
           "</anchor></drawing>",
       "1,2 72*36"},
      {"hidden", "<drawing><anchor hidden='1'>" + extent + Graphic(s_own_size) + "</anchor></drawing>", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(ShapePages(c.run).Images(), c.images) << c.name;
}

TEST(FlowShapeBuilder, PlacesPicturesInTheirCells) {
  const auto in_second_cell = [](const std::string& drawing) {
    const std::string cell = "<tc><tcPr><tcMar><left w='0'/></tcMar></tcPr>";
    return "</r></p><tbl><tblGrid><gridCol w='2000'/><gridCol w='2000'/></tblGrid><tr>" + cell + "<p/></tc>" +
           cell + "<p><r>" + drawing + "</r></p></tc></tr></tbl><p><r>";
  };
  const auto anchored = [&](const std::string& attributes, const std::string& area) {
    return "<drawing><anchor" + attributes + "><positionH relativeFrom='" + area +
           "'><posOffset>127000</posOffset></positionH><positionV relativeFrom='page'/>" + extent +
           Graphic(s_own_size) + "</anchor></drawing>";
  };
  const std::string shape =
      " style='position:absolute;margin-left:10pt;width:9pt;height:9pt'>"
      "<imagedata id='image1'/></rect></pict>";
  const struct {
    std::string drawing;
    int left;
  } cases[] = {{anchored("", "column"), 160},
               {anchored("", "page"), 160},
               {anchored(" layoutInCell='0'", "column"), 160},
               {anchored(" layoutInCell='0'", "page"), 10},
               {"<pict><rect" + shape, 160}};
  for (const auto& c : cases) {
    const std::string images = ShapePages(in_second_cell(c.drawing)).Images();
    EXPECT_EQ(images.substr(0, images.find(',')), std::to_string(c.left)) << c.drawing;
  }
}

TEST(FlowShapeBuilder, KeepsWhatIsAlignedInANarrowCellOnThePage) {
  const auto get_place = [](const std::string& width, const std::string& alignment) {
    const std::string cell = "<tc><tcPr><tcMar><left w='0'/><right w='0'/></tcMar></tcPr>";
    const std::string images =
        ShapePages(
            "</r></p><tbl><tblGrid><gridCol w='400'/><gridCol w='" + width + "'/></tblGrid><tr>" + cell +
            "<p/></tc>" + cell +
            "<p><r><pict><rect style='position:absolute;width:200pt;height:9pt;mso-position-horizontal:" +
            alignment + "'><imagedata id='image1'/></rect></pict></r></p></tc></tr></tbl><p><r>")
            .Images();
    return images.substr(0, images.find(','));
  };
  EXPECT_EQ(get_place("1000", "right"), "70");
  EXPECT_EQ(get_place("1000", "left"), "70");
  EXPECT_EQ(get_place("5000", "right"), "120");
}

// Some programs give the shape that stands in for a newer drawing another place, or no wrapping.
TEST(FlowShapeBuilder, PlacesShapesLikeTheDrawingsTheyStandInFor) {
  const auto with_place = [](const std::string& place, const std::string& style = {}) {
    return "<AlternateContent><Choice Requires='wpg'><drawing>" + place +
           "</drawing></Choice><Fallback><pict><rect "
           "style='position:absolute;margin-left:7pt;margin-top:-90pt;"
           "width:30pt;height:20pt;" +
           style + "'><imagedata id='image1'/></rect></pict></Fallback></AlternateContent><t>a</t>";
  };
  const auto anchored = [](const std::string& horizontal) {
    return "<anchor distR='127000'><positionH relativeFrom='column'>" + horizontal +
           "</positionH><positionV relativeFrom='paragraph'><posOffset>0</posOffset></positionV>" + extent +
           "<wrapSquare/><graphic><graphicData><pic/></graphicData></graphic></anchor>";
  };
  const struct {
    const char* name;
    std::string run, images, words;
  } cases[] = {
      {"in the line", with_place("<inline>" + extent + "</inline>"), "50,50 30*20", "a 80"},
      {"beside text", with_place(anchored("<posOffset>0</posOffset>")), "50,50 30*20", "a 90"},
      {"aligned", with_place(anchored("<align>right</align>")), "320,50 30*20", "a 50"},
      {"lying on its side", with_place(anchored("<posOffset>0</posOffset>"), "rotation:90"), "70,50 30*20",
       "a 80"},
      {"nowhere", with_place(""), "57,-40 30*20", "a 50"},
  };
  for (const auto& c : cases) {
    const ShapePages pages(c.run);
    EXPECT_EQ(pages.Images(), c.images) << c.name;
    EXPECT_EQ(pages.Words(), c.words) << c.name;
  }
}

TEST(FlowShapeBuilder, MakesRoomForTheCornersOfTurnedPictures) {
  const auto words = [](const std::string& turn, const std::string& effects) {
    std::string graphic = Graphic("<ext cx='914400' cy='914400'/>");
    graphic.replace(graphic.find("<xfrm"), 5, "<xfrm rot='" + turn + "'");
    return ShapePages("<drawing><inline><extent cx='914400' cy='914400'/>" + effects + graphic +
                      "</inline></drawing><t>a</t>")
        .Words();
  };
  // The diagonal is 101.8 points long.
  const std::string room = "<effectExtent l='190000' t='190000' r='190000' b='190000'/>";
  EXPECT_EQ(words("2700000", "").substr(0, 7), "a 151.8");
  EXPECT_EQ(words("2700000", room).substr(0, 7), "a 151.9");
  EXPECT_EQ(words("5400000", ""), "a 122");
}

TEST(FlowShapeBuilder, LowersWhatStandsInTheLine) {
  const std::string upright =
      "<object><shape style='width:9pt;height:20pt'><imagedata id='image1'/></shape></object>";
  const std::string lowered = "</r><r><rPr><position val='-10'/></rPr>";
  const std::string picture = "<drawing><inline>" + extent + Graphic(s_own_size) + "</inline></drawing>";
  EXPECT_EQ(ShapePages(upright + lowered + upright).Images(), "50,50 9*20 59,55 9*20");
  EXPECT_EQ(ShapePages(picture + lowered + picture).Images(), "50,50 72*36 122,55 72*36");
}

TEST(FlowShapeBuilder, TellsWhatIsLeftOut) {
  const struct {
    const char* name;
    std::string run;
  } cases[] = {
      {"a chart", "<drawing><inline>" + extent +
                      "<graphic><graphicData uri='urn:x/chart'/></graphic></inline></drawing>"},
      {"a lost picture",
       "<drawing><inline>" + extent +
           "<graphic><graphicData><pic><blipFill><blip link='none'/></blipFill></pic></graphicData></graphic>"
           "</inline></drawing>"},
      {"no size", "<drawing><inline/></drawing>"},
      {"no place", "<drawing><anchor simplePos='1'>" + extent + Graphic(s_own_size) + "</anchor></drawing>"},
      {"letters as a shape",
       "<pict><shape style='width:10pt;height:10pt' path='m,l9,9e'><textpath string='A'/></shape></pict>"},
  };
  for (const auto& c : cases) {
    ShapePages pages(c.run + c.run + "<t>word</t>");
    EXPECT_EQ(pages.Images() + pages.Corners(), "") << c.name;
    EXPECT_GE(pages.CountMessages(), 1u) << c.name;
    EXPECT_EQ(pages.Words().substr(0, 4), "word") << c.name;
  }
}

TEST(FlowShapeBuilder, FramesPictures) {
  const auto draw = [](const std::string& effect, const std::string& properties) {
    return ShapePages("<drawing><inline>" + extent +
                      "<effectExtent l='12700' t='12700'/><graphic><graphicData>"
                      "<pic><blipFill><blip embed='image1'>" +
                      effect + "</blip></blipFill><spPr>" + properties +
                      "</spPr></pic></graphicData></graphic></inline></drawing>");
  };
  const auto frame = [](const std::string& fill) { return "<ln w='12700'>" + fill + "</ln>"; };
  const struct {
    const char* name;
    std::string effect, properties;
    bool has_frame;
    std::uint32_t message_count;
  } cases[] = {
      {"plain", "", "<prstGeom prst='rect'/><ln><noFill/></ln>", false, 0},
      {"red", "", frame("<solidFill><srgbClr val='FF0000'/></solidFill>"), true, 0},
      {"black", "", frame("<solidFill><schemeClr val='tx1'/></solidFill>"), true, 0},
      {"in a colour of the theme", "", frame("<solidFill><schemeClr val='accent1'/></solidFill>"), false, 1},
      {"round", "", "<prstGeom prst='ellipse'/>", false, 1},
      {"gray", "<grayscl/>", "", false, 1},
  };
  for (const auto& c : cases) {
    ShapePages pages = draw(c.effect, c.properties);
    EXPECT_EQ(pages.Images(), "51,51 72*36") << c.name;
    EXPECT_EQ(pages.Corners(), c.has_frame ? "123,51 123,87 51,87 51,51" : "") << c.name;
    EXPECT_EQ(pages.CountMessages(), c.message_count) << c.name;
  }
}

TEST(FlowShapeBuilder, LeavesShapesClearThatAPictureFills) {
  const auto draw = [](const std::string& fill) {
    return ShapePages("<pict><rect id='a' stroked='f' style='width:30pt;height:20pt'><fill " + fill +
                      "/></rect></pict>");
  };
  for (const std::string type : {"frame", "tile", "pattern"}) {
    ShapePages pages = draw("id='image1' type='" + type + "'");
    EXPECT_FALSE(pages.HasFill()) << type;
    EXPECT_EQ(pages.CountMessages(), 1u) << type;
    EXPECT_EQ(draw("id='image1' on='f' type='" + type + "'").CountMessages(), 0u) << type;
  }
  for (const char* const fill : {"", "type='frame'", "id='image1' type='solid'", "type='gradient'"}) {
    ShapePages pages = draw(fill);
    EXPECT_TRUE(pages.HasFill()) << fill;
    EXPECT_EQ(pages.CountMessages(), 0u) << fill;
  }
}

TEST(FlowShapeBuilder, PlacesShapes) {
  const std::string picture = "<imagedata id='image1'/>";
  // A corner at the far side, which then shows where both ends of the shape are.
  const std::string diagonal = " coordsize='10,10' path='m,l10,10e' filled='f'/>";
  const struct {
    const char* name;
    std::string run, corners, images;
  } cases[] = {
      {"in the line", "<pict><shape style='width:30pt;height:20pt'" + diagonal + "</pict>", "80,70", ""},
      {"floating",
       "<pict><shape "
       "style='position:absolute;left:5pt;margin-left:5pt;margin-top:7pt;width:30pt;height:20pt'" +
           diagonal + "</pict>",
       "90,77", ""},
      {"aligned in the page",
       "<pict><shape style='position:absolute;margin-left:5pt;width:30pt;height:20pt;"
       "mso-position-horizontal:right;mso-position-horizontal-relative:page;mso-position-vertical:center;"
       "mso-position-vertical-relative:margin'" +
           diagonal + "</pict>",
       "400,210", ""},
      {"half of the page",
       "<pict><shape style='position:absolute;width:30pt;height:20pt;mso-width-percent:500;"
       "mso-width-relative:page'" +
           diagonal + "</pict>",
       "250,70", ""},
      {"of a type that comes before",
       "<pict><shapetype id='t' coordsize='10,10' path='m,l5,10e'/><shape type='#t' "
       "style='width:30pt;height:20pt' filled='f'/></pict>",
       "65,70", ""},
      {"mirrored", "<pict><shape style='width:30pt;height:20pt;flip:x'" + diagonal + "</pict>", "50,70", ""},
      {"a horizontal rule", "<pict><shape hr='t' style='width:0;height:20pt'" + diagonal + "</pict>",
       "350,70", ""},
      {"hidden", "<pict><shape style='width:30pt;height:20pt;visibility:hidden'" + diagonal + "</pict>", "",
       ""},
      {"a picture", "<object><shape style='width:30pt;height:20pt'>" + picture + "</shape></object>", "",
       "50,50 30*20"},
      {"an object in a rectangle",
       "<object><rect style='width:30pt;height:20pt'>" + picture + "</rect></object>", "", "50,50 30*20"},
      {"members of groups in a group, which lies in the line",
       "<pict><group style='width:100pt;height:50pt' coordorigin='100,0' coordsize='1000,1000'>"
       "<shape style='position:absolute;left:600;top:0;width:100;height:1000'>" +
           picture +
           "</shape><group style='position:absolute;left:100;top:500;width:500;height:500' coordsize='10,10'>"
           "<shape style='position:absolute;left:2;top:4;width:5;height:6'" +
           diagonal + "</group></group></pict>",
       "85,100", "100,50 10*50"},
      {"an inner group without coordinates of its own",
       "<pict><group style='width:100pt;height:50pt' coordorigin='100,0' coordsize='1000,1000'>"
       "<group style='left:300;top:200;width:500;height:500'>"
       "<group style='left:600;top:400;width:100;height:200'><shape style='left:600;top:400;width:100;"
       "height:200'>" +
           picture + "</shape></group></group></group></pict>",
       "", "100,70 10*10"},
  };
  for (const auto& c : cases) {
    const ShapePages pages(c.run);
    EXPECT_EQ(pages.Corners(), c.corners) << c.name;
    EXPECT_EQ(pages.Images(), c.images) << c.name;
  }
}

TEST(FlowShapeBuilder, PutsTextIntoItsBox) {
  const auto text_box = [](const std::string& attributes, const std::string& text) {
    return "<textbox " + attributes + "><txbxContent><p><r><t>" + text +
           "</t></r></p></txbxContent></textbox>";
  };
  const std::string size = "position:absolute;width:100pt;height:50pt";
  const struct {
    const char* name;
    std::string run, words;
  } cases[] = {
      {"usual distances", "<pict><rect id='a' style='" + size + "'>" + text_box("", "a") + "</rect></pict>",
       "a 57.2"},
      {"none in a plain frame", "<pict><rect style='" + size + "'>" + text_box("", "a") + "</rect></pict>",
       "a 50"},
      {"own distances",
       "<pict><rect style='" + size + "'>" + text_box("inset='10pt'", "a") + "</rect></pict>", "a 60"},
      {"in the line, before other text",
       "<pict><rect style='width:100pt;height:50pt'>" + text_box("inset='0'", "a") + "</rect></pict><t>b</t>",
       "a 50 b 150"},
      {"a line's own box",
       "<pict><shape style='" + size + "' type='#unknown'><imagedata/>" + text_box("inset='0'", "a") +
           "</shape></pict>",
       "a 50"},
      {"in groups",
       "<pict><group style='" + size +
           "' coordsize='100,100'><group style='left:10;top:0;width:80;height:100' "
           "coordsize='8,8'><rect style='left:3;width:4;height:8'>" +
           text_box("inset='0'", "a") + "</rect></group><rect style='left:50;width:50;height:100'>" +
           text_box("inset='0'", "b") + "</rect></group></pict>",
       "a 90 b 100"},
  };
  for (const auto& c : cases) EXPECT_EQ(ShapePages(c.run).Words(), c.words) << c.name;

  const ShapePages indented("</r><pPr><ind left='2000' right='2000'/></pPr><r><pict><rect style='" + size +
                            "'>" + text_box("inset='0'", "a") + "</rect></pict><t>b</t>");
  EXPECT_EQ(indented.Words(), "b 150 a 50") << "the paragraph's indents are not the text box's";

  const std::string full = "a</t><br/><t>a</t><br/><t>a</t><br/><t>a</t><br/><t>a</t><br/><t>a";
  EXPECT_EQ(
      ShapePages("<pict><rect style='" + size + "'>" + text_box("", "a") + "</rect></pict>").CountMessages(),
      0U);
  EXPECT_EQ(
      ShapePages("<pict><rect style='" + size + "'>" + text_box("", full) + "</rect></pict>").CountMessages(),
      1U);
}

TEST(FlowShapeBuilder, GivesPlainFramesNoBorder) {
  const std::string size = "<pict><rect filled='f' style='position:absolute;width:100pt;height:50pt' ";
  // Only the frames that fit their text leave out the lines that don't show.
  const std::string text =
      "<textbox style='mso-fit-shape-to-text:t'><txbxContent><p/></txbxContent></textbox></rect></pict>";
  EXPECT_EQ(ShapePages(size + ">" + text).Corners(), "");
  for (const char* const border :
       {"id='a'>", "stroked='t'>", "strokecolor='red'>", "strokeweight='1pt'>", "><stroke/>"})
    EXPECT_NE(ShapePages(size + border + text).Corners(), "") << border;
  EXPECT_NE(ShapePages(size + "/></pict>").Corners(), "");
}

TEST(FlowShapeBuilder, LeavesTextFramesWithoutAColourClear) {
  const auto has_fill = [](const std::string& attributes, const std::string& content) {
    return ShapePages("<pict><rect stroked='f' style='width:100pt;height:50pt' " + attributes + ">" +
                      content + "</rect></pict>")
        .HasFill();
  };
  const std::string text = "<textbox><txbxContent><p/></txbxContent></textbox>";
  EXPECT_FALSE(has_fill("", text));
  EXPECT_TRUE(has_fill("fillcolor='white'", text));
  EXPECT_TRUE(has_fill("id='a'", text));
  EXPECT_TRUE(has_fill("", ""));
}

TEST(FlowShapeBuilder, FitsFramesToTheirText) {
  const auto corners = [](const std::string& height, const std::string& text_style) {
    return ShapePages("<pict><rect filled='f' style='position:absolute;width:100pt;height:" + height +
                      "'><textbox style='" + text_style +
                      "'><txbxContent><p><r><t>a</t></r></p><p><r><t>b</t></r></p></txbxContent></textbox>"
                      "</rect></pict>")
        .Corners();
  };
  const std::string fit = "mso-fit-shape-to-text:t";
  EXPECT_EQ(corners("5pt", fit), corners("300pt", fit));
  EXPECT_NE(corners("5pt", ""), corners("300pt", ""));

  // One in the line makes room for all its text.
  std::string text;
  for (int i = 0; i < 9; ++i) text += "<p><r><t>a</t></r></p>";
  const ShapePages in_line("<pict><rect fillcolor='red' style='width:100pt;height:5pt'><textbox style='" +
                           fit + "'><txbxContent>" + text + "</txbxContent></textbox></rect></pict><t>b</t>");
  EXPECT_EQ(in_line.Words(), "a 50 a 50 a 50 a 50 a 50 a 50 a 50 a 50 a 50 b 150");
  EXPECT_EQ(in_line.Corners().substr(0, 7), "150,50 ");
}

TEST(FlowShapeBuilder, LeavesOutWhatIsNestedTooDeeplyHostile) {
  std::string run = "<pict>";
  for (int i = 0; i < 60; ++i) run += "<group style='width:9;height:9'>";
  run += "<rect style='width:9;height:9'/>";
  for (int i = 0; i < 60; ++i) run += "</group>";
  ShapePages pages(run + "</pict>");
  EXPECT_EQ(pages.Corners(), "");
  EXPECT_EQ(pages.CountMessages(), 1u);
}

}  // namespace
}  // namespace flx::OOXML
