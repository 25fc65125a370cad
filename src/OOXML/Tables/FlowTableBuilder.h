#pragma once
#include <map>
#include <vector>

#include "OOXML/Tables/TableStyle.h"

namespace flx::Layout {
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {
class TableGrid;

// Builds a table of the current story into the node. Odd values count as if they weren't there.
class FlowTableBuilder {
public:
  FlowTableBuilder(ConversionContext& context, Layout::iContentNode& parent, const CT::Tbl& table);

private:
  // What the table says about a cell and its text.
  struct CellLayers {
    FlowCellProperties cell;
    FlowParagraphProperties paragraph;
  };

  bool IsIndentOfText() const;
  // In the flow of the text.
  void ApplyPlace(const CT::TblPPr* position);
  void ApplyProperties();
  void SetColumnWidths(const std::vector<std::int32_t>& widths);
  void BuildRow(const TableGrid& grid, std::uint32_t index);
  bool IsHead(const CT::TrPr* row, std::uint32_t index) const;
  // Returns whether its text asks for a new page.
  bool BuildContent(const CT::Tc& element, const FlowParagraphProperties& paragraph,
                    Layout::SimpleTableCell& cell);
  const CellLayers& FindLayers(const CellPosition& position, const CT::TblPrEx* exceptions);

  ConversionContext& m_context;
  const TableStyle* mp_style = nullptr;
  FlowTableProperties m_properties;
  Layout::SimpleTable* mp_table = nullptr;
  // Whether it stands in the flow of pages.
  bool m_is_in_body = false;
  // By the cell's regions and edges: most cells are like others.
  std::map<std::uint32_t, CellLayers> m_layers;
};

}  // namespace flx::OOXML
