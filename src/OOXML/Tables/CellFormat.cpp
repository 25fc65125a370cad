/*
 * Turns the borders, margins, shading and alignment of table elements into settings of layout
 * cells. The Read functions leave unset what an element doesn't say, so that the Merge functions
 * can lay one layer over another, with the later one winning. ApplyCellProperties writes the
 * merged result into a cell and fills in defaults. ResolveCellBorderConflicts has to come after
 * that, since it compares the lines that neighbouring cells already have and takes weaker ones
 * away.
 */
#include "OOXML/Tables/CellFormat.h"

#include <algorithm>
#include <tuple>

#include "Common/Numbers.h"
#include "Layout/Model/SimpleTable.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Tables/TableGrid.h"

namespace flx::OOXML {
namespace {

using Layout::Direction;
using Layout::SimpleBorder;

// The sides have two names each.
constexpr struct {
  // The four outer sides must come first, because ReadCellMargins stops at the first inside one.
  ElementId name, other_name;
  std::uint32_t side;
} sides[] = {
    {ElementId::e_left, ElementId::e_start, Layout::eLeftDir},
    {ElementId::e_top, ElementId::e_top, Layout::eUpDir},
    {ElementId::e_right, ElementId::e_end, Layout::eRightDir},
    {ElementId::e_bottom, ElementId::e_bottom, Layout::eDownDir},
    {ElementId::e_insideH, ElementId::e_insideH, s_inside_horizontal},
    {ElementId::e_insideV, ElementId::e_insideV, s_inside_vertical},
};

template <class T>
const T* FindSide(const ParserBranch& container, ElementId name, ElementId other_name) {
  // The other name is tried only if there is no element with the first.
  const ParserBranch* const child = container.FindChild(name);
  return As<T>(child ? child : container.FindChild(other_name));
}

Layout::ContentAlignment DetermineVerticalAlignment(Token align) {
  switch (align) {
    case Token::e_center:
      return Layout::AlignmentMiddle;
    case Token::e_bottom:
      return Layout::AlignmentEnd;
    default:
      return Layout::AlignmentBegin;
  }
}

// A cell that says it has no line there doesn't take the table's.
SimpleBorder MakeHiddenBorder() {
  SimpleBorder border;
  border.SetThickness(1);
  return border;
}

}  // namespace

FlowBorders ReadCellBorders(const CT::TblBorders* borders) {
  FlowBorders result;
  if (!borders) return result;
  for (const auto& [name, other_name, side] : sides) {
    const auto border = OOXMLDeterminant::DetermineBorder(FindSide<CT::Border>(*borders, name, other_name));
    // A side without an entry is one that nothing was said about, and merging passes it over.
    if (border) result[side] = *border;
  }
  return result;
}

FlowMargins ReadCellMargins(const ParserBranch* margins) {
  FlowMargins result;
  if (!margins) return result;
  for (const auto& [name, other_name, side] : sides) {
    if (side > Layout::eDownDir) break;
    result[static_cast<Direction>(side)] = DetermineWidth(FindSide<CT::TblWidth>(*margins, name, other_name));
  }
  return result;
}

FlowCellProperties ReadCellProperties(const CT::TcPrBase& element) {
  FlowCellProperties properties;
  if (const CT::VerticalJc* const align = element.Child_vAlign())
    properties.m_vertical_alignment = DetermineVerticalAlignment(align->val);
  properties.m_margins = ReadCellMargins(element.Child_tcMar());
  properties.m_borders = ReadCellBorders(element.Child_tcBorders());
  properties.m_shading = OOXMLDeterminant::DetermineShadingColor(element.Child_shd());
  return properties;
}

void MergeMargins(FlowMargins& into, const FlowMargins& layer) {
  // A margin of 0 is set as well and replaces the one before.
  for (const Direction side : Layout::s_all_sides)
    if (layer[side]) into[side] = layer[side];
}

void MergeCellBorders(FlowBorders& into, const FlowBorders& layer, const Layout::PerSide<bool>& is_at_edge) {
  for (const Direction side : Layout::s_all_sides) {
    // In a table of several columns, a cell in the left one between the first and last rows takes
    // the layer's left border, but insideH above and below and insideV on the right. Where all
    // sides are at the edge, the layer's outer borders are taken as they are.
    const std::uint32_t inside = Layout::IsHorizontal(side) ? s_inside_vertical : s_inside_horizontal;
    const auto border = layer.find(is_at_edge[side] ? side : inside);
    if (border != layer.end()) into[side] = border->second;
  }
}

void MergeCellProperties(FlowCellProperties& into, const FlowCellProperties& layer,
                         const Layout::PerSide<bool>& is_at_edge) {
  if (layer.m_vertical_alignment) into.m_vertical_alignment = layer.m_vertical_alignment;
  MergeMargins(into.m_margins, layer.m_margins);
  MergeCellBorders(into.m_borders, layer.m_borders, is_at_edge);
  if (layer.m_shading) into.m_shading = layer.m_shading;
}

void ApplyCellProperties(const FlowCellProperties& properties, Layout::SimpleTableCell& cell) {
  cell.SetVerticalJustification(properties.m_vertical_alignment.value_or(Layout::AlignmentBegin));
  cell.SetBackGroundColor(properties.m_shading.value_or(0));
  // Only the four outer sides may be among the borders here, which are what MergeCellBorders
  // writes. The cast below would not notice an inside one.
  for (const auto& [side, flow_border] : properties.m_borders) {
    SimpleBorder border = OOXMLDeterminant::ToSimpleBorder(flow_border);
    if (border.GetThickness() == 0) border = MakeHiddenBorder();
    // Lines between rows stand below the edge, and the lower row makes room for them.
    const std::int32_t half = border.GetThickness() / 2;
    // A hidden border is 1 thick, and half of that is 0 here, so it isn't moved.
    border.SetOffset(side == Layout::eUpDir ? -half : side == Layout::eDownDir ? half : 0);
    cell.SetBorder(static_cast<Direction>(side), border);
  }
  for (const Direction side : Layout::s_all_sides) {
    const double margin = Layout::TwipsToPoints(properties.m_margins[side].value_or(0));
    // Half of a line at the left or right needs room in the cell, so with a line of 6 points a
    // margin of 0 becomes 3. This reads the borders back from the cell, so they must be set by
    // now.
    const double line =
        Layout::IsHorizontal(side) ? Layout::ToPoints(cell.Border(side).GetThickness() / 2) : 0;
    cell.SetInnerPadding(side, std::max(margin, line));
  }
}

void HideBorders(Layout::SimpleTableCell& cell) {
  for (const Direction side : Layout::s_all_sides) cell.SetBorder(side, MakeHiddenBorder());
}

// Above 0 if a is the stronger one, below 0 if b is. An invisible line counts as having no
// thickness.
int CompareBorders(const SimpleBorder& a, const SimpleBorder& b) {
  const auto thickness = [](const SimpleBorder& border) {
    return Layout::IsVisible(border.GetColor()) ? border.GetThickness() : 0;
  };
  if (thickness(a) != thickness(b)) return thickness(a) > thickness(b) ? 1 : -1;
  // The darker one is the stronger one.
  const auto brightness = [](const SimpleBorder& border) {
    const int red = border.GetColor() >> 16 & 0xFF, green = border.GetColor() >> 8 & 0xFF;
    const int blue = border.GetColor() & 0xFF;
    // Compared from left to right, later values only breaking ties. Red, FF0000, gives 255,0,0 and
    // blue, 0000FF, gives 255,255,0, so red counts as darker.
    return std::tuple(red + 2 * green + blue, blue + 2 * green, green);
  };
  if (brightness(a) == brightness(b)) return 0;
  return brightness(a) < brightness(b) ? 1 : -1;
}

void ResolveCellBorderConflicts(Layout::SimpleTable& table) {
  for (std::uint32_t row = 0; row < table.NumRows(); ++row) {
    for (std::uint32_t column = 0; column < table.NumColumns(); ++column) {
      Layout::SimpleTableCell* const cell = table.Cell(column, row);
      // A cell that spans several places is handled once, at its own row and column.
      if (!cell || cell->GetRow() != row || cell->GetColumn() != column) continue;
      for (const Direction side : Layout::s_all_sides) {
        const Layout::SimpleTableCell* const found = cell->Neighbour(side);
        if (!found) continue;
        // Neighbour gives a const cell, so the table is asked for one that can be changed.
        Layout::SimpleTableCell& neighbour = *table.Cell(found->GetColumn(), found->GetRow());
        const int winner = CompareBorders(neighbour.Border(Layout::Opposite(side)), cell->Border(side));
        // Cells side by side share an edge along their rows, cells above one another one along
        // their columns.
        const bool covers_same = Layout::IsHorizontal(side) ? neighbour.RowSpan() == cell->RowSpan()
                                                            : neighbour.ColumnSpan() == cell->ColumnSpan();
        // Lines of equal strength both stay.
        if (winner > 0) cell->SetBorder(side, {});
        // A neighbour over two rows beside a cell of one row keeps its line, as that also runs
        // along the next row.
        if (winner < 0 && covers_same) neighbour.SetBorder(Layout::Opposite(side), {});
      }
    }
  }
}

}  // namespace flx::OOXML
