#pragma once
#include <span>
#include <vector>

#include "Layout/Model/SimpleBox.h"
#include "Layout/Style/SimpleParagraphStyle.h"

namespace flx::Layout {
class SimpleTable;
class SimpleTableRow;

// A box whose place and size come from the table's grid. It may cover several columns and rows.
class SimpleTableCell final : public SimpleBox {
public:
  static constexpr ElementType s_type = eTableCell;

  SimpleTableCell(iContentNode& row, SimpleTable& table, std::uint32_t column, std::uint32_t row_index,
                  std::uint32_t column_span, std::uint32_t row_span);

  // Of the column and row in which the cell begins.
  std::uint32_t GetColumn() const { return m_column; }
  std::uint32_t GetRow() const { return m_row; }
  std::uint32_t ColumnSpan() const { return m_column_span; }
  // At most up to the last row there is. A cell whose end isn't known yet reaches as far.
  std::uint32_t RowSpan() const;

  // Of all columns and rows that the cell covers.
  double GetWidth() const override;
  double GetHeight() const override;
  // These set the width of the cell's first column, and the height of its first row.
  void SetWidth(double points) override;
  void SetHeight(double points) override;

  // The cell that covers the whole edge on that side, or null.
  const SimpleTableCell* Neighbour(Direction d) const;
  // Ends a cell that was begun with BeginVMergedCell in the table's last row.
  void FinalizeVMergedCell();

  ElementType GetType() const override { return s_type; }
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  friend class SimpleTable;
  friend class SimpleTableRow;
  static constexpr std::uint32_t s_open_span = 0xFFFFFFFF;

  SimpleTable& m_table;
  std::uint32_t m_column, m_row, m_column_span, m_row_span;
};

// A row. Its children are the cells that begin in it.
class SimpleTableRow final : public iContentNode {
public:
  static constexpr ElementType s_type = eTableRow;

  SimpleTableRow(iContentNode& parent, SimpleTable& table, std::uint32_t index)
      : iContentNode(&parent), m_table(table), m_index(index) {}

  std::uint32_t GetIndex() const { return m_index; }
  // The first rows of a table can be its head, which stands above the rest on each page.
  bool IsHead() const { return m_is_head; }
  void SetIsHead(bool on) { m_is_head = on; }
  // Whether the row is the first on its page.
  bool BeginsPage() const { return m_begins_page; }
  void SetBeginsPage(bool on) { m_begins_page = on; }
  SimpleTable& GetTable() const { return m_table; }

  // New cells go to the first free columns, and widen the table where that is needed.
  SimpleTableCell& AddCell() { return AddCell(1, 1); }
  SimpleTableCell& AddHMergedCell(std::uint32_t num);
  SimpleTableCell& AddVMergedCell(std::uint32_t x_span, std::uint32_t y_span);
  // The cell reaches into all further rows, until it is finalized.
  SimpleTableCell& BeginVMergedCell(std::uint32_t x_span);
  // Ends the open cell at this column in the table's last row. Null when there is none.
  SimpleTableCell* FinalizeVMergedCell(std::uint32_t column);

  // The cell that covers the column, wherever it begins, or null.
  const SimpleTableCell* Cell(std::uint32_t column) const;
  SimpleTableCell* Cell(std::uint32_t column);
  // Up to the first free one.
  std::uint32_t NumColumns() const;
  // Adds cells until there are so many columns.
  void SetNumColumns(std::uint32_t count);

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  SimpleTableCell& AddCell(std::uint32_t column_span, std::uint32_t row_span);

  SimpleTable& m_table;
  std::uint32_t m_index;
  bool m_is_head = false, m_begins_page = false;
};

// A table. Columns are as wide and rows at least as high as they were set. Lengths are in points.
class SimpleTable final : public iContentNode {
public:
  static constexpr ElementType s_type = eTable;
  // More are refused with a LayoutException.
  static constexpr std::uint32_t s_max_columns = 1024;

  SimpleTable(iContentNode& parent, SimpleParagraphStyle& default_cell_style);

  SimpleTableRow& AddRow();
  // Null behind the last one.
  const SimpleTableRow* Row(std::uint32_t index) const;
  SimpleTableRow* Row(std::uint32_t index);
  // The cell that covers the place, wherever it begins, or null.
  const SimpleTableCell* Cell(std::uint32_t column, std::uint32_t row) const;
  SimpleTableCell* Cell(std::uint32_t column, std::uint32_t row);

  std::uint32_t NumColumns() const { return m_column_count; }
  // Never takes columns away, but forgets the widths of those beyond.
  void SetNumColumns(std::uint32_t count);
  std::uint32_t NumRows() const { return static_cast<std::uint32_t>(m_rows.size()); }
  // Adds rows until there are so many.
  void SetNumRows(std::uint32_t count);
  // 0 when all rows are marked as the head, since there is nothing to stand above.
  std::uint32_t NumHeadRows() const;
  double ColumnWidth(std::uint32_t column_index) const;
  void SetColumnWidth(std::uint32_t column_index, double points);
  double RowHeight(std::uint32_t row_index) const;
  void SetRowHeight(std::uint32_t row_index, double points);
  // In layout units. Columns without one have the width 0.
  std::span<const std::int32_t> GetColumnWidths() const { return m_sizes.x; }

  // For the text in cells. It belongs to the table.
  const SimpleParagraphStyle& DefaultCellStyle() const { return m_default_cell_style; }
  SimpleParagraphStyle& DefaultCellStyle() { return m_default_cell_style; }
  void SetDefaultCellStyle(const SimpleParagraphStyle& style) { m_default_cell_style = style; }

  double SpaceBefore() const { return ToPoints(m_space_before); }
  void SetSpaceBefore(double points) { m_space_before = ToLayoutUnits(points); }
  double SpaceAfter() const { return ToPoints(m_space_after); }
  void SetSpaceAfter(double points) { m_space_after = ToLayoutUnits(points); }
  double CellSpacing() const { return ToPoints(m_cell_spacing); }
  void SetCellSpacing(double points) { m_cell_spacing = ToLayoutUnits(points); }
  double LeftIndent() const { return ToPoints(m_left_indent); }
  void SetLeftIndent(double points) { m_left_indent = ToLayoutUnits(points); }
  ContentAlignment HorizontalAlignment() const { return m_horizontal_alignment; }
  void SetHorizontalAlignment(ContentAlignment value) { m_horizontal_alignment = value; }

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  friend class SimpleTableCell;
  friend class SimpleTableRow;

  // Where a cell of the row can begin. Checks that it has room, and makes columns for it.
  std::uint32_t FindPlace(std::uint32_t row_index, std::uint32_t column_span, std::uint32_t row_span);
  void PlaceCell(SimpleTableCell& cell);
  void FinalizeVMergedCell(SimpleTableCell& cell);

  std::vector<SimpleTableRow*> m_rows;
  // For each row, the cells that cover its columns.
  std::vector<std::vector<SimpleTableCell*>> m_cell_array;
  // The widths of columns and the heights of rows, in layout units.
  struct {
    std::vector<std::int32_t> x, y;
  } m_sizes;
  SimpleParagraphStyle& m_default_cell_style;
  std::uint32_t m_column_count = 0;
  std::int32_t m_space_before = 0, m_space_after = 0, m_cell_spacing = 0, m_left_indent = 0;
  ContentAlignment m_horizontal_alignment = AlignmentBegin;
};

}  // namespace flx::Layout
