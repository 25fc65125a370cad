#include "OOXML/Tables/TableStyle.h"

#include <algorithm>

#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentStyles.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Tables/TableGrid.h"

namespace flx::OOXML {
namespace {

TableLook ReadTableLook(const CT::TblLook& element) {
  // Older files have all switches in one number.
  const auto read = [&](const Value::OnOff& flag, std::uint32_t bit, bool otherwise) {
    return flag.given ? flag.value : element.val.given ? (element.val.value & bit) != 0 : otherwise;
  };
  const TableLook usual;
  TableLook look;
  look.first_row = read(element.firstRow, 0x20, usual.first_row);
  look.last_row = read(element.lastRow, 0x40, usual.last_row);
  look.first_column = read(element.firstColumn, 0x80, usual.first_column);
  look.last_column = read(element.lastColumn, 0x100, usual.last_column);
  look.row_bands = !read(element.noHBand, 0x200, !usual.row_bands);
  look.column_bands = !read(element.noVBand, 0x400, !usual.column_bands);
  return look;
}

Layout::ContentAlignment DetermineTableAlignment(Token jc) {
  switch (jc) {
    case Token::e_center:
      return Layout::AlignmentMiddle;
    case Token::e_right:
    case Token::e_end:
      return Layout::AlignmentEnd;
    default:
      return Layout::AlignmentBegin;
  }
}

std::optional<std::uint32_t> DetermineBandSize(const CT::DecimalNumber* size) {
  if (!size || size->val.Or(0) <= 0) return std::nullopt;
  return static_cast<std::uint32_t>(size->val.value);
}

template <class T>
void Overlay(std::optional<T>& into, const std::optional<T>& layer) {
  if (layer) into = layer;
}

}  // namespace

std::optional<TableRegion> DetermineCNFObjectType(Token type) {
  switch (type) {
    case Token::e_wholeTable:
      return TableRegion::e_whole_table;
    case Token::e_band1Horz:
      return TableRegion::e_odd_row_band;
    case Token::e_band2Horz:
      return TableRegion::e_even_row_band;
    case Token::e_band1Vert:
      return TableRegion::e_odd_column_band;
    case Token::e_band2Vert:
      return TableRegion::e_even_column_band;
    case Token::e_firstCol:
      return TableRegion::e_first_column;
    case Token::e_lastCol:
      return TableRegion::e_last_column;
    case Token::e_firstRow:
      return TableRegion::e_first_row;
    case Token::e_lastRow:
      return TableRegion::e_last_row;
    case Token::e_nwCell:
      return TableRegion::e_first_row_first_column;
    case Token::e_neCell:
      return TableRegion::e_first_row_last_column;
    case Token::e_swCell:
      return TableRegion::e_last_row_first_column;
    case Token::e_seCell:
      return TableRegion::e_last_row_last_column;
    default:
      return std::nullopt;
  }
}

void ApplyTableProperties(const CT::TblPrBase& element, FlowTableProperties& into) {
  if (const CT::TblLook* const look = element.Child_tblLook()) into.m_look = ReadTableLook(*look);
  if (const CT::TblWidth* const width = element.Child_tblW()) {
    into.m_is_width_relative = width->type == Token::e_pct || width->w.text.view().ends_with('%');
    into.m_width = width->w.Or(0);
  }
  if (const CT::TblLayoutType* const layout = element.Child_tblLayout())
    into.m_has_fixed_layout = layout->type == Token::e_fixed;
  Overlay(into.m_indent, DetermineWidth(element.Child_tblInd()));
  if (const CT::JcTable* const jc = element.Child_jc()) into.m_alignment = DetermineTableAlignment(jc->val);
  Overlay(into.m_cell_spacing, DetermineWidth(element.Child_tblCellSpacing()));
  MergeMargins(into.m_cell_margins, ReadCellMargins(element.Child_tblCellMar()));
  for (const auto& [side, border] : ReadCellBorders(element.Child_tblBorders()))
    into.m_borders[side] = border;
  Overlay(into.m_row_band_size, DetermineBandSize(element.Child_tblStyleRowBandSize()));
  Overlay(into.m_column_band_size, DetermineBandSize(element.Child_tblStyleColBandSize()));
}

std::vector<TableRegion> FindCellRegions(const TableStyle& style, const FlowTableProperties& table,
                                         const CellPosition& position) {
  using enum TableRegion;
  std::vector<TableRegion> regions;
  if (!table.m_look) return regions;
  const TableLook& look = *table.m_look;
  const auto add = [&](TableRegion region, bool applies = true) {
    if (applies && style.GetFormat(region)) regions.push_back(region);
  };
  // What is both first and last counts as the first.
  const bool is_first_row = position.is_first_row && look.first_row;
  const bool is_last_row = position.is_last_row && !position.is_first_row && look.last_row;
  const bool is_first_column = position.is_first_column && look.first_column;
  const bool is_last_column = position.is_last_column && !position.is_first_column && look.last_column;

  add(e_whole_table);
  // Where the style has nothing for the first row, the bands begin with it.
  const auto add_band = [&](std::uint32_t index, bool has_first, std::optional<std::uint32_t> size,
                            TableRegion odd, TableRegion even) {
    add((index - (has_first ? 1 : 0)) / size.value_or(1) % 2 == 0 ? odd : even);
  };
  const bool is_row_apart =
      (is_first_row && style.GetFormat(e_first_row)) || (is_last_row && style.GetFormat(e_last_row));
  if (look.row_bands && !is_row_apart) {
    add_band(position.row, look.first_row && style.GetFormat(e_first_row), table.m_row_band_size,
             e_odd_row_band, e_even_row_band);
  }
  const bool is_column_apart = (is_first_column && style.GetFormat(e_first_column)) ||
                               (is_last_column && style.GetFormat(e_last_column));
  if (look.column_bands && !is_column_apart) {
    add_band(position.column, look.first_column && style.GetFormat(e_first_column), table.m_column_band_size,
             e_odd_column_band, e_even_column_band);
  }
  add(e_first_column, is_first_column);
  add(e_last_column, is_last_column);
  add(e_first_row, is_first_row);
  add(e_last_row, is_last_row);
  add(e_first_row_first_column, is_first_row && is_first_column);
  add(e_first_row_last_column, is_first_row && is_last_column);
  add(e_last_row_first_column, is_last_row && is_first_column);
  add(e_last_row_last_column, is_last_row && is_last_column);
  return regions;
}

Layout::PerSide<bool> FindRegionEdges(TableRegion region, const CellPosition& position) {
  const auto& [left, up, right, down] = position.is_at_edge;
  switch (region) {
    case TableRegion::e_whole_table:
      return position.is_at_edge;
    case TableRegion::e_odd_row_band:
    case TableRegion::e_even_row_band:
    case TableRegion::e_first_row:
    case TableRegion::e_last_row:
      return {left, true, right, true};
    case TableRegion::e_odd_column_band:
    case TableRegion::e_even_column_band:
    case TableRegion::e_first_column:
    case TableRegion::e_last_column:
      return {true, up, true, down};
    default:
      return {true, true, true, true};
  }
}

const TableStyle& TableStyles::GetStyle(std::string_view id) {
  const OOXMLElementGetter& getter = m_context.GetElementGetter();
  const CT::Style* const element = id.empty() ? nullptr : getter.GetStyleInstance(id, Token::e_table);
  const auto [found, is_new] = m_styles.try_emplace(element);
  if (is_new) {
    for (const CT::Style* const style : getter.GetStyleChain(element)) ApplyStyle(*style, found->second);
  }
  return found->second;
}

void TableStyles::ApplyStyle(const CT::Style& element, TableStyle& into) {
  constexpr Layout::PerSide<bool> everywhere = {true, true, true, true};
  if (const CT::TblPrBase* const properties = element.Child_tblPr())
    ApplyTableProperties(*properties, into.m_table);
  const auto merge = [&](FlowCellProperties& cell, const CT::TcPr* properties) {
    if (!properties) return;
    const FlowCellProperties layer = ReadCellProperties(*properties);
    MergeCellProperties(cell, layer, everywhere);
    for (const std::uint32_t side : {s_inside_horizontal, s_inside_vertical})
      if (const auto border = layer.m_borders.find(side); border != layer.m_borders.end())
        cell.m_borders[side] = border->second;
  };
  merge(into.m_cell, element.Child_tcPr());
  ApplyTextProperties(element.Child_pPr(), element.Child_rPr(), into.m_paragraph);

  for (const ParserBranch* const child : element.Children()) {
    const auto* const part = As<CT::TblStylePr>(child);
    if (!part) continue;
    const std::optional<TableRegion> region = DetermineCNFObjectType(part->type);
    if (!region) {
      m_context.Warn("What else do you have!?");
      continue;
    }
    const CT::TcPr* const cell = part->Child_tcPr();
    const CT::PPrGeneral* const paragraph = part->Child_pPr();
    const CT::RPr* const run = part->Child_rPr();
    const CT::TrPr* const row = part->Child_trPr();
    const CT::OnOff* const head = row ? row->Child_tblHeader() : nullptr;
    if (!cell && !paragraph && !run && !head) continue;
    auto& format = into.m_formats[static_cast<std::size_t>(*region)];
    if (!format) format.emplace();
    if (head) format->m_is_head = IsOn(head);
    merge(format->m_cell, cell);
    ApplyTextProperties(paragraph, run, format->m_paragraph);
  }
}

void TableStyles::ApplyTextProperties(const CT::PPrBase* paragraph, const CT::RPr* run,
                                      FlowParagraphProperties& into) {
  auto& styles = m_context.GetState<DocumentStyles>();
  if (paragraph) styles.ApplyParagraphProperties(*paragraph, into);
  if (run) styles.ApplyRunPropertiesWithStyle(*run, into.m_run_props);
}

}  // namespace flx::OOXML
