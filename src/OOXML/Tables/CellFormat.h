#pragma once
#include <cstdint>
#include <optional>

#include "OOXML/Base/FlowProperties.h"

namespace flx::Layout {
class SimpleBorder;
class SimpleTable;
class SimpleTableCell;
}  // namespace flx::Layout

namespace flx::OOXML {

// In twips.
using FlowMargins = Layout::PerSide<std::optional<std::int32_t>>;

// What the layers of a document say about a cell: the table's style, its parts for some cells, and the cell
// itself.
struct FlowCellProperties {
  std::optional<Layout::ContentAlignment> m_vertical_alignment;
  FlowMargins m_margins;
  // Also those inside, where the layer speaks of several cells.
  FlowBorders m_borders;
  std::optional<Layout::ARGB> m_shading;  // 0 for none.
};

FlowCellProperties ReadCellProperties(const CT::TcPrBase& element);
// Of a table or a cell. Null gives nothing.
FlowBorders ReadCellBorders(const CT::TblBorders* borders);
FlowMargins ReadCellMargins(const ParserBranch* margins);

// Put a later layer over an earlier one. Borders need to know where the cell stands in the layer's area: at
// its edges and inside there are different ones.
void MergeMargins(FlowMargins& into, const FlowMargins& layer);
void MergeCellProperties(FlowCellProperties& into, const FlowCellProperties& layer,
                         const Layout::PerSide<bool>& is_at_edge);
void MergeCellBorders(FlowBorders& into, const FlowBorders& layer, const Layout::PerSide<bool>& is_at_edge);

// Gives the cell its look. Its margins are all set.
void ApplyCellProperties(const FlowCellProperties& properties, Layout::SimpleTableCell& cell);
// The cell doesn't even take the table's.
void HideBorders(Layout::SimpleTableCell& cell);

// Of two lines in one place, whether the first one shows: 1, or -1 for the second. 0 when they are alike.
int CompareBorders(const Layout::SimpleBorder& a, const Layout::SimpleBorder& b);
// Leaves only the stronger one of two lines between neighbours.
void ResolveCellBorderConflicts(Layout::SimpleTable& table);

}  // namespace flx::OOXML
