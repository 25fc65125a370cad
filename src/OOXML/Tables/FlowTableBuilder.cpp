/*
 * Builds one table of the document into the layout model, all from the constructor. The table's
 * properties are settled first, over those of its style, and a TableGrid then gives the rows, the
 * cells and the widths of the columns. Rows are built from top to bottom. In each, the cells get
 * their look before their content, because the content needs their final width and padding. What
 * style, table and row say about a cell is merged once for cells of the same kind and kept in
 * m_layers.
 */
#include "OOXML/Tables/FlowTableBuilder.h"

#include <algorithm>
#include <numeric>

#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleTable.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Tables/FloatingTable.h"
#include "OOXML/Tables/TableGrid.h"

namespace flx::OOXML {
namespace {

// The order is left, up, right, down, so text keeps 108 twips (5.4 points) from the sides. All
// four are set here, which gives the later layers a complete base.
constexpr FlowMargins s_default_cell_margins = {108, 0, 108, 0};
constexpr Layout::PerSide<bool> s_everywhere = {true, true, true, true};

// A twip has two layout units: 10 points are 400 units, and so 200 twips.
std::int32_t ToTwips(double points) { return Layout::ToLayoutUnits(points) / 2; }

// The bands of a table don't format its text.
bool FormatsText(TableRegion region) {
  // This relies on the order of TableRegion: what stands before e_first_column is refused, apart
  // from the whole table.
  return region == TableRegion::e_whole_table || region >= TableRegion::e_first_column;
}

// Leaves out what isn't there, and the cell's own borders inside a merged one.
FlowCellProperties ReadOwnProperties(const GridCell& cell) {
  FlowCellProperties own;
  if (const CT::TcPr* const properties = cell.mp_element->Child_tcPr()) own = ReadCellProperties(*properties);
  if (cell.mp_last_element == cell.mp_element) return own;
  // The lower border must go before the insert below, which wouldn't replace an existing one.
  own.m_borders.erase(Layout::eDownDir);
  // Another last element is only set for a cell with a vMerge, so its tcPr can't be null here.
  FlowBorders last = ReadCellBorders(cell.mp_last_element->Child_tcPr()->Child_tcBorders());
  // If the lowest cell has no lower border, the extracted node is empty and nothing is inserted.
  // The layers beneath then decide.
  own.m_borders.insert(last.extract(Layout::eDownDir));
  return own;
}

void WarnOfLosses(const CT::TcPr* properties, ConversionContext& context) {
  if (!properties) return;
  OOXMLDeterminant::WarnOfStripes(properties->Child_shd(), context);
  OOXMLDeterminant::WarnOfVerticalText(properties->Child_textDirection(), context);
  const CT::TcBorders* const borders = properties->Child_tcBorders();
  if (!borders) return;
  for (const CT::Border* const diagonal : {borders->Child_tl2br(), borders->Child_tr2bl()}) {
    if (OOXMLDeterminant::DetermineBorder(diagonal).value_or(FlowBorder()).thickness.value_or(0) > 0)
      context.Warn("Diagonal lines through cells are left out");
  }
}

// Lines between two rows need room above the text: those of the cell, or of the one above it.
double FindTopPadding(const Layout::SimpleTableCell& cell) {
  // Rows are built downwards, so the cell above already has its borders. Conflicts aren't resolved
  // yet, and the thicker of the two lines counts.
  const Layout::SimpleTableCell* const above = cell.Neighbour(Layout::eUpDir);
  const std::int32_t line = std::max(cell.Border(Layout::eUpDir).GetThickness(),
                                     above ? above->Border(Layout::eDownDir).GetThickness() : 0);
  return cell.GetInnerPaddingTop() + Layout::ToPoints(line);
}

}  // namespace

FlowTableBuilder::FlowTableBuilder(ConversionContext& context, Layout::iContentNode& parent,
                                   const CT::Tbl& table)
    : m_context(context) {
  const CT::TblPr* const properties = table.Child_tblPr();
  const CT::String* const style_id = properties ? properties->Child_tblStyle() : nullptr;
  mp_style = &context.GetState<TableStyles>().GetStyle(style_id ? style_id->val.view() : "");
  // The style comes first and the table's own properties go over it. Later steps can then ask
  // m_properties alone, save for what the style says about cells and regions.
  m_properties = mp_style->m_table;
  if (properties) ApplyTableProperties(*properties, m_properties);
  if (properties && IsOn(properties->Child_bidiVisual()))
    context.Warn("Tables that run from right to left have their first column on the left");

  const std::int32_t room = ToTwips(context.GetStory().m_content_width);
  const CT::TblWidth* const own_width = properties ? properties->Child_tblW() : nullptr;
  // A width that is missing, automatic or nil becomes 0 here, and the grid then gets the whole
  // room instead.
  const std::int32_t width = DetermineWidth(own_width, room).value_or(0);
  TableGrid grid(table, width > 0 ? width : room);
  if (grid.HasLostCells()) context.Warn("Cells are left out where a table has more than 1024 columns");
  // Past this point there is at least one row, one column and a cell in the first row.
  // SetColumnWidths and the indent below rely on that.
  if (grid.GetRows().empty()) return;
  const bool is_fixed = m_properties.m_has_fixed_layout.value_or(false) && !m_properties.m_is_width_relative;
  // A fixed layout makes an absolute width binding: with columns of 12000 twips in a table of
  // 9000, one of 4000 becomes 3000.
  if (is_fixed && m_properties.m_width.value_or(0) > 0) grid.ShrinkTo(*m_properties.m_width);

  // Some programs write widths that only count beside each other. Word lets the padding stand out.
  constexpr std::int32_t whole = 5000;
  // 5000 stands for the full room. With a room of 9000 twips, the columns may take 9216, which is
  // the room and the padding of both sides.
  if (m_properties.m_is_width_relative && m_properties.m_width.value_or(whole) <= whole)
    grid.ShrinkTo(room + *s_default_cell_margins[Layout::eLeftDir] +
                  *s_default_cell_margins[Layout::eRightDir]);
  // This only widens: at half of a room of 9000, columns of 3000 in total grow to 4500, but those
  // of 5000 stay.
  if (m_properties.m_is_width_relative) grid.StretchTo(std::min(width, room));

  const CT::TblPPr* const position = properties ? properties->Child_tblpPr() : nullptr;
  // Text runs only round tables that don't stand in others.
  const bool is_floating =
      position && IsFloatingPosition(*position) && context.GetStory().GetTableDepth() == 0;
  // BuildRow reads this, so it must be set before the rows are built.
  m_is_in_body = !is_floating && context.GetStory().GetKind() == Story::e_body;
  mp_table = &(is_floating ? ConstructFloatingBox(*position, parent) : parent).AddTable();
  ApplyProperties();
  if (!is_floating) ApplyPlace(position);
  SetColumnWidths(grid.GetColumnWidths());
  for (std::uint32_t row = 0; row < grid.GetRows().size(); ++row) BuildRow(grid, row);
  // Cells with a distance between them don't share a line. The others have to wait until all rows
  // are there, since a line may also belong to the row below.
  if (mp_table->CellSpacing() <= 0) ResolveCellBorderConflicts(*mp_table);
  // The padding of the first cell is known only after its row is built. With an indent of 0 and a
  // padding of 5.4 points, the table moves to -5.4 and its text stands at 0.
  if (IsIndentOfText()) {
    mp_table->SetLeftIndent(mp_table->LeftIndent() - mp_table->Cell(0, 0)->GetInnerPaddingLeft());
  }
}

// Whether the text of the first cell stands at the indent, rather than the cell's edge. Word has given this
// up in documents of its newer kind, and never did it for tables in tables.
bool FlowTableBuilder::IsIndentOfText() const {
  constexpr int first_without = 15;
  if (m_context.GetStory().GetTableDepth() > 0) return false;
  // Without a compatibility mode, or with one that can't be read, the document counts as an older
  // one. Mode 14 gives true, 15 gives false.
  const CT::Compat* const compat = m_context.GetSettings().Child_compat();
  if (!compat) return true;
  for (const ParserBranch* const child : compat->FirstChildren()) {
    const auto* const setting = As<CT::CompatSetting>(child);
    if (setting && setting->name == "compatibilityMode")
      return ParseDecimalNumber(setting->val).value_or(0) < first_without;
  }
  return true;
}

// A position that doesn't float can still move the table: a tblpX other than 0 replaces the
// indent. Counted from the page it includes the left margin, which is taken off: 1440 twips are 72
// points, and with a margin of 72 the indent is 0.
void FlowTableBuilder::ApplyPlace(const CT::TblPPr* position) {
  double indent = Layout::TwipsToPoints(m_properties.m_indent.value_or(0));
  if (position && position->tblpX.Or(0) != 0) {
    indent = Layout::TwipsToPoints(position->tblpX.value);
    if (position->horzAnchor == Token::e_page) indent -= m_context.Section().mp_description->GetLeftMargin();
  }
  mp_table->SetLeftIndent(indent);
  mp_table->SetHorizontalAlignment(m_properties.m_alignment.value_or(Layout::AlignmentBegin));
}

// Only the outer sides are set on the table. The lines inside reach the cells through FindLayers.
void FlowTableBuilder::ApplyProperties() {
  for (const Layout::Direction side : Layout::s_all_sides) {
    const auto border = m_properties.m_borders.find(side);
    if (border == m_properties.m_borders.end()) continue;
    Layout::SimpleBorder line = OOXMLDeterminant::ToSimpleBorder(border->second);
    line.SetOffset(0);
    mp_table->SetBorder(side, line);
  }
}

// The document's widths include the distances between the cells, which the engine adds.
void FlowTableBuilder::SetColumnWidths(const std::vector<std::int32_t>& widths) {
  // Two columns of 3000 twips with a half distance of 60 give up 120 each, and 60 more at the
  // edges. Both end at 2820, and their sum of 5640 is what room gives below.
  const std::int64_t total = std::accumulate(widths.begin(), widths.end(), std::int64_t{0});
  const auto count = static_cast<std::int64_t>(widths.size());
  // The document has half of the distance between two cells. They get at least half of the table.
  const auto half_distance = static_cast<std::int32_t>(
      std::clamp<std::int64_t>(m_properties.m_cell_spacing.value_or(0), 0, total / (4 * (count + 1))));
  mp_table->SetCellSpacing(2 * Layout::TwipsToPoints(half_distance));

  std::vector<std::int32_t> own_widths = widths;
  for (std::int32_t& width : own_widths) width -= 2 * half_distance;
  // At the table's edges there is a whole one.
  own_widths.front() -= half_distance;
  own_widths.back() -= half_distance;
  // True as soon as one column would lose more than half of its width. A total of 0 leaves no
  // distance to take off, so this stays false and nothing is divided by 0 below.
  const bool is_narrow = !std::equal(own_widths.begin(), own_widths.end(), widths.begin(),
                                     [](std::int32_t own, std::int32_t width) { return own >= width / 2; });
  const std::int64_t room = total - 2 * half_distance * (count + 1);
  mp_table->SetNumColumns(static_cast<std::uint32_t>(count));
  // For widths of 100 and 5900 and a half distance of 60, the first would fall to -80. Scaled by
  // 5640 / 6000 they become 94 and 5546.
  for (std::uint32_t i = 0; i < widths.size(); ++i) {
    // What narrow columns can't give comes from all.
    const std::int64_t width = is_narrow ? widths[i] * room / total : own_widths[i];
    mp_table->SetColumnWidth(i, Layout::TwipsToPoints(static_cast<std::int32_t>(width)));
  }
}

// The row's own tblHeader decides, also when it says no. Without it, only the first row can be a
// head, and only if the style's format for it says so and the table's look turns that format on.
bool FlowTableBuilder::IsHead(const CT::TrPr* row, std::uint32_t index) const {
  if (const CT::OnOff* const own = row ? row->Child_tblHeader() : nullptr) return IsOn(own);
  const ConditionalFormat* const format = mp_style->GetFormat(TableRegion::e_first_row);
  return index == 0 && format && format->m_is_head && m_properties.m_look && m_properties.m_look->first_row;
}

void FlowTableBuilder::BuildRow(const TableGrid& grid, std::uint32_t index) {
  const GridRow& row = grid.GetRows()[index];
  Layout::SimpleTableRow& flow_row = mp_table->AddRow();
  const CT::TrPr* const properties = row.mp_element->Child_trPr();
  const CT::Height* const height = properties ? properties->Child_trHeight() : nullptr;
  if (height) mp_table->SetRowHeight(index, Layout::TwipsToPoints(height->val.Or(0)));
  flow_row.SetIsHead(IsHead(properties, index));
  // The calls that add cells take spans but no column, so the columns left out at the start need a
  // hidden cell to move the others to their place.
  if (row.first_column > 0) HideBorders(flow_row.AddHMergedCell(row.first_column));

  const CT::TblPrEx* const exceptions = row.mp_element->Child_tblPrEx();
  // Exceptions belong to this row alone, and the key in FindLayers doesn't include them. The
  // layers are dropped before the row and after it, so that neither side sees those of the other.
  if (exceptions) m_layers.clear();
  double top_padding = 0;
  std::vector<Layout::SimpleTableCell*> cells;
  // These point into m_layers. A map doesn't move its elements when it grows, and it isn't cleared
  // until the row's content is built.
  std::vector<const CellLayers*> layers;
  for (const GridCell& cell : row.cells) {
    // A merged cell is at the lower edge if its last row is: in a table of 3 rows, one that begins
    // in row 1 and spans 2 ends at 3.
    const std::uint32_t end_row = index + cell.row_span, end_column = cell.column + cell.column_span;
    const bool is_first = cell.column == row.first_column, is_last = end_column == row.end_column;
    const CellPosition position = {
        .row = index,
        .column = cell.column,
        .is_first_row = index == 0,
        .is_last_row = index + 1 == grid.GetRows().size(),
        .is_first_column = is_first,
        .is_last_column = is_last,
        .is_at_edge = {is_first, index == 0, is_last, end_row == grid.GetRows().size()}};
    layers.push_back(&FindLayers(position, exceptions));
    FlowCellProperties format = layers.back()->cell;
    MergeCellProperties(format, ReadOwnProperties(cell), s_everywhere);
    WarnOfLosses(cell.mp_element->Child_tcPr(), m_context);
    cells.push_back(&flow_row.AddVMergedCell(cell.column_span, cell.row_span));
    ApplyCellProperties(format, *cells.back());
    top_padding = std::max(top_padding, FindTopPadding(*cells.back()));
  }
  // This needs a second pass, as the largest padding is known only when the whole row has its
  // look.
  for (std::size_t i = 0; i < cells.size(); ++i) {
    // The first lines of all cells stand at one height.
    cells[i]->SetInnerPaddingTop(top_padding);
    const bool begins_page = BuildContent(*row.cells[i].mp_element, layers[i]->paragraph, *cells[i]);
    if (begins_page && m_is_in_body) flow_row.SetBeginsPage(true);
  }
  if (exceptions) m_layers.clear();
}

bool FlowTableBuilder::BuildContent(const CT::Tc& element, const FlowParagraphProperties& paragraph,
                                    Layout::SimpleTableCell& cell) {
  // The width is that of the cell without its side paddings, and a table inside takes it as its
  // room. Columns and paddings must therefore be set before. Paddings wider than the cell give 0.
  Story story(Story::e_cell, m_context.GetStory(), element);
  story.m_content_width =
      std::max(cell.GetWidth() - cell.GetInnerPaddingLeft() - cell.GetInnerPaddingRight(), 0.0);
  if (Layout::IsVisible(cell.GetBackGroundColor())) story.m_background = cell.GetBackGroundColor();
  story.m_table_style_props = paragraph;
  m_context.BuildStory(story, cell.AddGroup());
  return story.m_begins_page;
}

const FlowTableBuilder::CellLayers& FlowTableBuilder::FindLayers(const CellPosition& position,
                                                                 const CT::TblPrEx* exceptions) {
  const std::vector<TableRegion> regions = FindCellRegions(*mp_style, m_properties, position);
  // The edges take the lowest four bits and the regions those from 16 up: a cell at all four edges
  // in the region of value 1 has 15 + 32 = 47. Whatever tells two cells' layers apart must be in
  // this key.
  std::uint32_t key = 0;
  for (const Layout::Direction side : Layout::s_all_sides)
    key = key * 2 + (position.is_at_edge[side] ? 1 : 0);
  for (const TableRegion region : regions) key |= 16U << static_cast<std::uint32_t>(region);
  const auto [found, is_new] = m_layers.try_emplace(key);
  CellLayers& layers = found->second;
  if (!is_new) return layers;

  FlowCellProperties& cell = layers.cell;
  // Each merge goes over the ones before it, so the order of these calls decides which layer wins.
  cell.m_margins = s_default_cell_margins;
  MergeMargins(cell.m_margins, m_properties.m_cell_margins);
  if (exceptions) MergeMargins(cell.m_margins, ReadCellMargins(exceptions->Child_tblCellMar()));
  MergeCellProperties(cell, mp_style->m_cell, s_everywhere);
  MergeCellBorders(cell.m_borders, mp_style->m_cell.m_borders, position.is_at_edge);
  // The table's outer lines reach only cells at its edges. The others get its inside lines.
  MergeCellBorders(cell.m_borders, m_properties.m_borders, position.is_at_edge);
  if (exceptions)
    MergeCellBorders(cell.m_borders, ReadCellBorders(exceptions->Child_tblBorders()), position.is_at_edge);

  layers.paragraph = mp_style->m_paragraph;
  // Later regions go over earlier ones. FindCellRegions must name only regions for which the style
  // has a format, as the pointer isn't checked.
  for (const TableRegion region : regions) {
    const ConditionalFormat& format = *mp_style->GetFormat(region);
    // Here the edges are those of the region, not of the table: the line below a first row is an
    // outer one of its region.
    MergeCellProperties(cell, format.m_cell, FindRegionEdges(region, position));
    if (FormatsText(region)) MergeParagraphProperties(layers.paragraph, format.m_paragraph);
  }
  return layers;
}

}  // namespace flx::OOXML
