#include "OOXML/Tables/FlowTableBuilder.h"

#include <gtest/gtest.h>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/Model/SimpleTextRun.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"

namespace flx::OOXML {
namespace {

using Layout::SimpleTable;
using Layout::SimpleTableCell;

// The first table of the type below the node, or null.
const SimpleTable* FindTable(const Layout::iContentNode* node) {
  for (const auto* child = node ? node->Children() : nullptr; child; child = child->GetNext()) {
    if (const auto* const table = child->As<SimpleTable>()) return table;
    if (const SimpleTable* const table = FindTable(child->AsContentNode())) return table;
  }
  return nullptr;
}

std::string TextOf(const Layout::iContentNode& node) {
  std::string text;
  for (const auto* child = node.Children(); child; child = child->GetNext()) {
    if (const auto* const run = child->As<Layout::SimpleTextRun>()) text += run->Text();
    if (child->AsContentNode()) text += TextOf(*child->AsContentNode());
  }
  return text;
}

// Pages leave 100 points, 2000 twips, for the text.
class TableConversion {
public:
  explicit TableConversion(const std::string& table, const Parts& parts = {})
      : m_package(MakePackage("<tbl>" + table +
                                  "</tbl><sectPr><pgSz w='4000' h='15840'/>"
                                  "<pgMar left='1000' right='1000'/></sectPr>",
                              parts)),
        m_converter(*m_package, m_run_info) {
    while (m_converter.BuildNextItem()) {
    }
    mp_table = FindTable(&m_converter.GetFlowDocument().GetBody());
  }

  const SimpleTable& Table() const { return *mp_table; }
  const SimpleTableCell& Cell(std::uint32_t column, std::uint32_t row) const {
    return *mp_table->Cell(column, row);
  }
  // What `describe` says of each place: columns follow each other, and rows end in a bar.
  template <class Describe>
  std::string Map(Describe describe) const {
    std::string map;
    for (std::uint32_t row = 0; mp_table && row < mp_table->NumRows(); ++row) {
      for (std::uint32_t column = 0; column < mp_table->NumColumns(); ++column) {
        const SimpleTableCell* const cell = mp_table->Cell(column, row);
        map += cell ? describe(*cell) : ".";
      }
      map += "|";
    }
    return map;
  }

private:
  std::unique_ptr<DocxFile> m_package;
  Layout::RunInfo m_run_info;
  Word2FlowConverter m_converter;
  const SimpleTable* mp_table;
};

std::string Cell(const std::string& text, const std::string& properties = {}) {
  return "<tc><tcPr>" + properties + "</tcPr><p><r><t>" + text + "</t></r></p></tc>";
}
std::string Row(const std::string& content) { return "<tr>" + content + "</tr>"; }
std::string InControl(const std::string& content) {
  return "<sdt><sdtContent>" + content + "</sdtContent></sdt>";
}

TEST(FlowTable, LaysOutTheGrid) {
  const std::string start = "<vMerge val='restart'/>", more = "<vMerge/>", wide = "<gridSpan val='2'/>";
  const struct {
    const char* name;
    std::string rows, map;
  } cases[] = {
      {"single cells", Row(Cell("a") + Cell("b")) + Row(Cell("c") + Cell("d")), "ab|cd|"},
      {"a wide cell", Row(Cell("a", wide) + Cell("b")) + Row(Cell("c") + Cell("d") + Cell("e")), "aab|cde|"},
      {"a cell of three rows",
       Row(Cell("a", start) + Cell("b")) + Row(Cell("", more) + Cell("c")) +
           Row(Cell("", "<vMerge val='continue'/>") + Cell("d")) + Row(Cell("e")),
       "ab|ac|ad|e.|"},
      {"merges that nothing continues", Row(Cell("a", start) + Cell("b")) + Row(Cell("c") + Cell("d", start)),
       "ab|cd|"},
      {"merges that nothing began",
       Row(Cell("a") + Cell("b")) + Row(Cell("c", more) + Cell("d", more)) + Row(Cell("e", more) + Cell("f")),
       "ab|cd|ef|"},
      {"a merge of another width", Row(Cell("a", start + wide)) + Row(Cell("b", more) + Cell("c", more)),
       "aa|bc|"},
      {"columns left out",
       Row(Cell("a") + Cell("b") + Cell("c")) + Row("<trPr><gridBefore val='2'/></trPr>" + Cell("d")),
       "abc|d|"},
      {"content controls", InControl(Row(Cell("a") + InControl(Cell("b")))) + Row(Cell("c") + Cell("d")),
       "ab|cd|"},
      {"deleted rows", Row(Cell("a")) + Row("<trPr><del/></trPr>" + Cell("x")) + Row(Cell("b")), "a|b|"},
      {"rows without cells", Row("") + Row(Cell("a")), "a|"},
      {"no rows", "", ""},
      {"useless spans", Row(Cell("a", "<gridSpan/>") + Cell("b", "<gridSpan val='0'/>")), "ab|"},
  };
  for (const auto& c : cases) {
    const auto text_of = [](const SimpleTableCell& cell) { return TextOf(cell); };
    EXPECT_EQ(TableConversion(c.rows).Map(text_of), c.map) << c.name;
  }

  const TableConversion huge(Row("<trPr><gridBefore val='2147483647'/></trPr>" +
                                 Cell("a", "<gridSpan val='2147483647'/>") + Cell("b")));
  EXPECT_EQ(huge.Table().NumColumns(), 1024U);
  EXPECT_EQ(TextOf(huge.Cell(1022, 0)) + TextOf(huge.Cell(1023, 0)), "ab");
}

TEST(FlowTable, FindsWidths) {
  const std::string fixed = "<tblLayout type='fixed'/>";
  const auto grid = [](std::initializer_list<const char*> widths) {
    std::string text;
    for (const char* const width : widths) text += "<gridCol w='" + std::string(width) + "'/>";
    return "<tblGrid>" + text + "</tblGrid>";
  };
  const auto width = [](const char* w) { return "<tcW w='" + std::string(w) + "' type='dxa'/>"; };
  const struct {
    const char* name;
    std::string properties, grid, cells;
    std::vector<double> widths;
  } cases[] = {
      {"the grid's", "", grid({"400", "600"}), Cell("", width("900")) + Cell(""), {20, 30}},
      {"a missing one keeps its place",
       "",
       grid({"400", "", "600"}),
       Cell("") + Cell("", width("200")) + Cell(""),
       {20, 10, 30}},
      {"the rest of a wide cell",
       "",
       grid({"400", "0"}),
       Cell("", "<gridSpan val='2'/>" + width("1000")),
       {20, 30}},
      {"equal shares of the room", "", "", Cell("") + Cell("") + Cell("", width("400")), {40, 40, 20}},
      {"a part of the room",
       "",
       "",
       Cell("", "<tcW w='1250' type='pct'/>") + Cell("", "<tcW w='75%'/>"),
       {25, 75}},
      {"equal shares of a narrower table", "<tblW w='2500' type='pct'/>", "", Cell("") + Cell(""), {25, 25}},
      {"a grid without room for text",
       "",
       grid({"100", "100"}),
       Cell("", width("400")) + Cell("", width("600")),
       {20, 30}},
      {"no room left", "", grid({"3000", "0"}), Cell("") + Cell(""), {100, 50}},
      {"fitted to a fixed width",
       fixed + "<tblW w='400' type='dxa'/>",
       grid({"300", "500"}),
       Cell("") + Cell(""),
       {7.5, 12.5}},
      {"never stretched",
       fixed + "<tblW w='900' type='dxa'/>",
       grid({"300", "500"}),
       Cell("") + Cell(""),
       {15, 25}},
      {"a share never leaves the room",
       "<tblW w='5000' type='pct'/>",
       grid({"6648", "2216"}),
       Cell("") + Cell(""),
       {83.1, 27.7}},
      {"a table that is narrower than its share",
       "<tblW w='4000' type='pct'/>",
       grid({"300", "500"}),
       Cell("") + Cell(""),
       {30, 50}},
      {"distances between the cells",
       "<tblCellSpacing w='40' type='dxa'/>",
       grid({"400", "500", "400"}),
       Cell("") + Cell("") + Cell(""),
       {14, 21, 14}},
      {"distances that a narrow column has no room for",
       "<tblCellSpacing w='40' type='dxa'/>",
       grid({"400", "500", "400", "100"}),
       Cell("") + Cell("") + Cell("") + Cell(""),
       {14.25, 17.85, 14.25, 3.55}},
      {"hardly any room left", "", grid({"900", "900"}), Cell("") + Cell("") + Cell(""), {37.5, 37.5, 25}},
      {"columns without room for a letter",
       "",
       grid({"900", "900", "40", "40"}),
       Cell("") + Cell("") + Cell("") + Cell("a"),
       {39.1, 39.1, 1.7, 20}},
      {"a cell wider than the grid",
       "",
       grid({"900", "900"}),
       Cell("") + Cell("", "<gridSpan val='3'/>"),
       {45, 45, 5, 5}},
      {"no fixed width",
       fixed + "<tblW w='1000' type='pct'/>",
       grid({"300", "500"}),
       Cell("") + Cell(""),
       {15, 25}},
  };
  for (const auto& c : cases) {
    const TableConversion conversion("<tblPr>" + c.properties + "</tblPr>" + c.grid + Row(c.cells));
    ASSERT_EQ(conversion.Table().NumColumns(), c.widths.size()) << c.name;
    for (std::uint32_t i = 0; i < c.widths.size(); ++i)
      EXPECT_NEAR(conversion.Table().ColumnWidth(i), c.widths[i], 0.051) << c.name << " " << i;
  }
}

// A page begins with the whole row.
TEST(FlowTable, BeginsPagesWithItsRows) {
  const std::string plain = "<p><r><t>a</t></r></p>", begins = "<p><pPr><pageBreakBefore/></pPr></p>";
  const auto row = [](const std::string& first, const std::string& second) {
    return Row("<tc>" + first + "</tc><tc>" + second + "</tc>");
  };
  const std::string table =
      row(plain, plain) + row(plain, begins) + row(plain, plain + begins) + row(begins, plain);
  const auto find_rows = [](const SimpleTable& found) {
    std::string rows;
    for (std::uint32_t i = 0; i < found.NumRows(); ++i) rows += found.Row(i)->BeginsPage() ? "1" : "0";
    return rows;
  };
  EXPECT_EQ(find_rows(TableConversion(table).Table()), "0101");
  EXPECT_EQ(find_rows(TableConversion("<tblPr><tblpPr tblpX='500' tblpY='500'/></tblPr>" + table).Table()),
            "0000");
}

// A style with a shading for each part, which is the part's number.
Parts StyleWithParts(std::initializer_list<const char*> types, const std::string& more = {}) {
  std::string formats;
  int number = 0;
  for (const char* const type : types) {
    formats += "<tblStylePr type='" + std::string(type) + "'><tcPr><shd val='clear' fill='00000" +
               std::to_string(++number) + "'/></tcPr></tblStylePr>";
  }
  return {{"styles.xml", "<styles><style type='table' styleId='base'>" + formats +
                             "</style><style type='table' styleId='t'><basedOn val='base'/>" + more +
                             "</style></styles>"}};
}

TEST(FlowTable, AppliesThePartsOfItsStyle) {
  const Parts edges = StyleWithParts({"firstRow", "lastRow", "firstCol", "lastCol"});
  const Parts bands = StyleWithParts({"firstRow", "band1Horz", "band2Horz", "band1Vert", "band2Vert"});
  const Parts corners = StyleWithParts({"nwCell", "neCell", "swCell", "seCell", "odd", "wholeTable"});
  const struct {
    const char* name;
    const Parts& parts;
    std::string look, map;
  } cases[] = {
      {"no look", edges, "", "000|000|000|000|"},
      {"the usual look", edges, "<tblLook/>", "111|300|300|300|"},
      {"all edges", edges, "<tblLook firstRow='1' lastRow='1' firstColumn='1' lastColumn='1'/>",
       "111|304|304|222|"},
      {"as one number", edges, "<tblLook val='0140'/>", "004|004|004|222|"},
      {"row bands", bands, "<tblLook/>", "111|222|333|222|"},
      {"bands from the first row on", bands, "<tblLook firstRow='0'/>", "222|333|222|333|"},
      {"column bands", bands, "<tblLook noHBand='1' noVBand='0'/>", "111|454|454|454|"},
      {"bands of two rows", bands, "<tblStyleRowBandSize val='2'/><tblLook/>", "111|222|222|333|"},
      {"corners", corners, "<tblLook val='01E0'/>", "162|666|666|364|"},
      {"not all corners", corners, "<tblLook/>", "166|666|666|666|"},
  };
  const std::string row = Row(Cell("") + Cell("") + Cell(""));
  for (const auto& c : cases) {
    const TableConversion conversion(
        "<tblPr><tblStyle val='t'/>" + c.look + "</tblPr>" + row + row + row + row, c.parts);
    const auto shading = [](const SimpleTableCell& cell) {
      return std::to_string(cell.GetBackGroundColor() & 0xFF);
    };
    EXPECT_EQ(conversion.Map(shading), c.map) << c.name;
  }
}

TEST(FlowTable, RepeatsItsHead) {
  const std::string head = "<trPr><tblHeader/></trPr>", none = "<trPr><tblHeader val='0'/></trPr>";
  const Parts style = {{"styles.xml", "<styles><style type='table' styleId='t'><tblStylePr type='firstRow'>" +
                                          head + "</tblStylePr></style></styles>"}};
  const struct {
    std::string look, first_row;
    std::uint32_t count;
  } cases[] = {{"", head, 1},
               {"", "", 0},
               {"<tblLook/>", "", 1},
               {"<tblLook/>", none, 0},
               {"<tblLook firstRow='0'/>", "", 0}};
  for (const auto& c : cases) {
    const TableConversion conversion(
        "<tblPr><tblStyle val='t'/>" + c.look + "</tblPr>" + Row(c.first_row + Cell("")) + Row(Cell("")),
        style);
    EXPECT_EQ(conversion.Table().NumHeadRows(), c.count) << c.look << c.first_row;
  }
}

std::string Border(const std::string& side, const std::string& size, const std::string& color = "auto") {
  return "<" + side + " val='" + (size == "0" ? "nil" : "single") + "' sz='" + size + "' color='" + color +
         "'/>";
}

// The thicknesses in eighths of a point, from the left side on clockwise. Hidden lines are 0.
std::string Lines(const SimpleTableCell& cell) {
  std::string text;
  for (const Layout::Direction side : Layout::s_all_sides) {
    const Layout::SimpleBorder border = cell.Border(side);
    text += std::to_string(Layout::IsVisible(border.GetColor()) ? border.GetThickness() / 5 : 0);
  }
  return text + " ";
}

TEST(FlowTable, DrawsEachLineOnce) {
  const std::string two_rows = Row(Cell("") + Cell("")) + Row(Cell("") + Cell(""));
  const std::string all =
      Border("start", "4") + Border("top", "4") + Border("end", "4") + Border("bottom", "4");
  const std::string inside = Border("insideH", "2") + Border("insideV", "2");
  const auto borders = [](const std::string& sides) {
    return "<tblPr><tblBorders>" + sides + "</tblBorders></tblPr>";
  };
  const auto own = [](const std::string& sides) { return "<tcBorders>" + sides + "</tcBorders>"; };
  const struct {
    const char* name;
    std::string table, lines;
  } cases[] = {
      {"none", two_rows, "0000 0000 |0000 0000 |"},
      {"outside", borders(all) + two_rows, "4400 0440 |4004 0044 |"},
      {"also inside", borders(all + inside) + two_rows, "4422 2442 |4224 2244 |"},
      {"the thicker one wins", borders(inside) + Row(Cell("", own(Border("right", "8"))) + Cell("")),
       "0080 0000 |"},
      {"the darker one wins",
       Row(Cell("", own(Border("right", "8", "FF0000"))) + Cell("", own(Border("left", "8")))),
       "0000 8000 |"},
      {"no line at the edge", borders(all) + Row(Cell("", own(Border("top", "0"))) + Cell("")),
       "4004 0444 |"},
      {"no line against one", borders(inside) + Row(Cell("", own(Border("right", "0"))) + Cell("")),
       "0000 2000 |"},
      {"the lower line of a merged cell",
       Row(Cell("", "<vMerge val='restart'/>" + own(Border("bottom", "2"))) + Cell("")) +
           Row(Cell("", "<vMerge/>" + own(Border("bottom", "6"))) + Cell("")),
       "0006 0000 |0006 0000 |"},
      {"exceptions of a row",
       borders(all) +
           Row("<tblPrEx><tblBorders>" + Border("top", "8") + "</tblBorders></tblPrEx>" + Cell("")) +
           Row(Cell("")),
       "4840 |4044 |"},
      {"thin and thick ones", Row(Cell("", own(Border("left", "1") + Border("top", "200")))),
       "2"
       "9600 |"},
  };
  for (const auto& c : cases) EXPECT_EQ(TableConversion(c.table).Map(Lines), c.lines) << c.name;
}

TEST(FlowTable, FormatsRegionsAsAWhole) {
  // A band has a frame, and lines between columns only if it says so.
  const std::string frame =
      Border("left", "4") + Border("top", "4") + Border("right", "4") + Border("bottom", "4");
  const auto style = [&](const std::string& type, const std::string& sides) {
    return StyleWithParts(
        {}, "<tblStylePr type='" + type + "'><tcPr><tcBorders>" + sides + "</tcBorders></tcPr></tblStylePr>");
  };
  const std::string table = "<tblPr><tblStyle val='t'/><tblLook/></tblPr>" +
                            Row(Cell("") + Cell("") + Cell("")) + Row(Cell("") + Cell("") + Cell(""));
  EXPECT_EQ(TableConversion(table, style("firstRow", frame)).Map(Lines), "4404 0404 0444 |0000 0000 0000 |");
  EXPECT_EQ(TableConversion(table, style("firstRow", frame + Border("insideV", "2"))).Map(Lines),
            "4424 2424 2444 |0000 0000 0000 |");
  EXPECT_EQ(TableConversion(table, style("firstCol", frame + Border("insideH", "2"))).Map(Lines),
            "4442 0000 0000 |4244 0000 0000 |");
}

// Bands format only the cells.
TEST(FlowTable, FormatsTextByItsStyle) {
  const auto part = [](const char* type, const char* size) {
    return "<tblStylePr type='" + std::string(type) + "'><rPr><sz val='" + size + "'/></rPr></tblStylePr>";
  };
  const Parts parts =
      StyleWithParts({}, "<pPr><jc val='center'/></pPr><rPr><sz val='10'/></rPr>" + part("band1Horz", "12") +
                             part("firstRow", "14") + part("firstCol", "16"));
  const TableConversion conversion("<tblPr><tblStyle val='t'/><tblLook/></tblPr>" +
                                       Row(Cell("a") + Cell("b")) + Row(Cell("c") + Cell("d")),
                                   parts);
  const auto size_of = [](const SimpleTableCell& cell) {
    const auto& paragraph = static_cast<const Layout::iContentNode&>(
        *static_cast<const Layout::iContentNode*>(cell.Children())->Children());
    EXPECT_EQ(paragraph.GetParagraphStyle().GetJustificationMode(), Layout::TextJustifyCenter);
    const double size = paragraph.Children()->GetTextStyle()->GetPointSize();
    return std::to_string(static_cast<int>(size));
  };
  EXPECT_EQ(conversion.Map(size_of), "77|85|");
}

TEST(FlowTable, PadsCells) {
  const auto margin = [](const std::string& side, const std::string& width) {
    return "<" + side + " w='" + width + "' type='dxa'/>";
  };
  const TableConversion conversion(
      "<tblPr><tblInd w='200' type='dxa'/><tblCellMar>" + margin("left", "40") + margin("bottom", "60") +
      "</tblCellMar></tblPr>" +
      Row(Cell("", "<tcMar>" + margin("end", "80") + "</tcMar><tcBorders>" + Border("top", "24") +
                       Border("left", "96") + "</tcBorders>") +
          Cell("")) +
      Row("<tblPrEx><tblCellMar>" + margin("left", "0") + "</tblCellMar></tblPrEx>" + Cell("")) +
      Row(Cell("")));
  const auto padding = [](const SimpleTableCell& cell) {
    std::string text;
    for (const Layout::Direction side : Layout::s_all_sides)
      text += std::to_string(static_cast<int>(cell.GetInnerPadding(side) * 20)) + " ";
    return text;
  };
  // Half of a thick line lies in the cell. All text of a row begins below its thickest line.
  EXPECT_EQ(padding(conversion.Cell(0, 0)), "120 60 80 60 ");
  EXPECT_EQ(padding(conversion.Cell(1, 0)), "40 60 108 60 ");
  EXPECT_EQ(padding(conversion.Cell(0, 1)), "0 0 108 60 ");
  EXPECT_EQ(padding(conversion.Cell(0, 2)), "40 0 108 60 ");
  // The text is indented, not the cell.
  EXPECT_NEAR(conversion.Table().LeftIndent(), 10 - 6, 0.01);

  const Parts newer = {{"settings.xml",
                        "<settings><compat><compatSetting name='compatibilityMode' val='15'/></compat>"
                        "</settings>"}};
  EXPECT_EQ(TableConversion(Row(Cell("")), newer).Table().LeftIndent(), 0);
}

TEST(FlowTable, StandsWhereItsPositionSays) {
  using Layout::PageArea;
  const auto float_around = [](const TableConversion& conversion) {
    const Layout::iContentNode* node = conversion.Table().GetParent();
    while (node && node->GetType() != Layout::eFloatingBox) node = node->GetParent();
    return static_cast<const Layout::SimpleFloatingBox*>(node);
  };
  const auto table_at = [](const std::string& position) {
    return "<tblPr><tblInd w='100'/><tblpPr " + position + "/></tblPr>" + Row(Cell("a"));
  };
  const struct {
    std::string position;
    std::int32_t x, y;
    Layout::ContentAlignment horizontal, vertical;
    PageArea horizontal_range, vertical_range;
  } cases[] = {
      {"tblpY='1440'", 0, 2880, Layout::AlignmentBegin, Layout::AlignmentBegin, PageArea::Paragraph,
       PageArea::Content},
      {"tblpX='500' tblpXSpec='center' horzAnchor='page' vertAnchor='text'", 0, 0, Layout::AlignmentMiddle,
       Layout::AlignmentBegin, PageArea::Page, PageArea::Paragraph},
      {"tblpX='-20' tblpYSpec='bottom' horzAnchor='margin' vertAnchor='odd'", -40, 0, Layout::AlignmentBegin,
       Layout::AlignmentEnd, PageArea::Content, PageArea::Content},
  };
  for (const auto& c : cases) {
    const TableConversion conversion(table_at(c.position + " leftFromText='180'"));
    const Layout::SimpleFloatingBox* const box = float_around(conversion);
    ASSERT_TRUE(box) << c.position;
    EXPECT_EQ(box->GetXPosition(), c.x) << c.position;
    EXPECT_EQ(box->GetYPosition(), c.y) << c.position;
    EXPECT_EQ(box->GetHorizontalAlignment(), c.horizontal) << c.position;
    EXPECT_EQ(box->GetVerticalAlignment(), c.vertical) << c.position;
    EXPECT_EQ(box->GetHorizontalRange(), c.horizontal_range) << c.position;
    EXPECT_EQ(box->GetVerticalRange(), c.vertical_range) << c.position;
    EXPECT_EQ(box->GetExtraOuterPadding(Layout::eLeftDir), 360) << c.position;
    EXPECT_NEAR(conversion.Table().LeftIndent(), -5.4, 0.01) << c.position;
  }

  // In the flow, the offset counts from the text: the left margin is 50 points.
  const TableConversion in_flow(table_at("tblpX='1200' tblpYSpec='inline' horzAnchor='page'"));
  EXPECT_FALSE(float_around(in_flow));
  EXPECT_NEAR(in_flow.Table().LeftIndent(), 60 - 50 - 5.4, 0.01);

  const TableConversion nested(Row("<tc><tbl>" + table_at("tblpX='400'") + "</tbl><p/></tc>"));
  const SimpleTable* const inner = FindTable(&nested.Cell(0, 0));
  ASSERT_TRUE(inner);
  EXPECT_EQ(inner->GetParent()->GetType(), Layout::eGroup);
  EXPECT_NEAR(inner->LeftIndent(), 20, 0.01);
}

}  // namespace
}  // namespace flx::OOXML
