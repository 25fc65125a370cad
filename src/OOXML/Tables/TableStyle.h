#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "OOXML/Tables/CellFormat.h"

namespace flx::OOXML {
class ConversionContext;

// The parts of a table that its style can format apart. A later one shows over an earlier one.
enum class TableRegion : std::uint32_t {
  e_whole_table,
  e_odd_row_band,
  e_even_row_band,
  e_odd_column_band,
  e_even_column_band,
  e_first_column,
  e_last_column,
  e_first_row,
  e_last_row,
  e_first_row_first_column,
  e_first_row_last_column,
  e_last_row_first_column,
  e_last_row_last_column,
  e_count,
};
// None for an unknown word.
std::optional<TableRegion> DetermineCNFObjectType(Token type);

// Which of its style's parts a table uses.
struct TableLook {
  bool first_row = true, last_row = false, first_column = true, last_column = false;
  bool row_bands = true, column_bands = false;
};

// What the layers of a document say about a table. Lengths are in twips.
struct FlowTableProperties {
  std::optional<TableLook> m_look;
  std::optional<std::int32_t> m_width, m_indent, m_cell_spacing;
  bool m_is_width_relative = false;
  std::optional<bool> m_has_fixed_layout;
  std::optional<Layout::ContentAlignment> m_alignment;
  FlowMargins m_cell_margins;
  FlowBorders m_borders;
  // Rows and columns in a band.
  std::optional<std::uint32_t> m_row_band_size, m_column_band_size;
};

// Put what the element says over the properties.
void ApplyTableProperties(const CT::TblPrBase& element, FlowTableProperties& into);

struct ConditionalFormat {
  FlowCellProperties m_cell;
  // With that of the text.
  FlowParagraphProperties m_paragraph;
  // Whether its row stands on each page.
  bool m_is_head = false;
};

// A style together with those that it is based on.
struct TableStyle {
  FlowTableProperties m_table;
  FlowCellProperties m_cell;
  FlowParagraphProperties m_paragraph;
  std::array<std::optional<ConditionalFormat>, static_cast<std::size_t>(TableRegion::e_count)> m_formats;

  const ConditionalFormat* GetFormat(TableRegion region) const {
    const auto& format = m_formats[static_cast<std::size_t>(region)];
    return format ? &*format : nullptr;
  }
};

// A cell's place among those that it is formatted with.
struct CellPosition {
  std::uint32_t row, column;
  bool is_first_row, is_last_row, is_first_column, is_last_column;
  // Sides on the table's edge. A merged cell can reach the last row without beginning there.
  Layout::PerSide<bool> is_at_edge;
};

// The formats that apply to the cell, in order. Without a look there are none.
std::vector<TableRegion> FindCellRegions(const TableStyle& style, const FlowTableProperties& table,
                                         const CellPosition& position);
// Which sides of the cell lie on the edge of the region.
Layout::PerSide<bool> FindRegionEdges(TableRegion region, const CellPosition& position);

// The table styles of a document. Each is read once. `GetState` of the context gives them.
class TableStyles {
public:
  explicit TableStyles(ConversionContext& context) : m_context(context) {}

  // Empty for an unknown one.
  const TableStyle& GetStyle(std::string_view id);

private:
  void ApplyStyle(const CT::Style& element, TableStyle& into);
  void ApplyTextProperties(const CT::PPrBase* paragraph, const CT::RPr* run, FlowParagraphProperties& into);

  ConversionContext& m_context;
  std::map<const CT::Style*, TableStyle> m_styles;
};

}  // namespace flx::OOXML
