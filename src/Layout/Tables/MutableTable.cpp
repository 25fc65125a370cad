/*
 * Places a table page by page. PlaceContent asks m_row for one row after another until the table
 * ends, a row doesn't fit or is split, or a row wants a new page. Each row is first placed into a
 * Placement and reaches the result only through FinishRow, one step behind, because its height may
 * still change. What is left over is this same object, handed back as the successor, with m_row
 * and m_has_begun remembering where to go on.
 */
#include "Layout/Tables/MutableTable.h"

#include <algorithm>
#include <utility>

#include "Layout/Base/LayoutException.h"
#include "Layout/Boxes/TempSimpleBox.h"
#include "Layout/Model/SimpleTable.h"

namespace flx::Layout {

iMutableElement* SimpleTable::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  // At the beginning of the line a table can stand by itself. For other alignments a box without
  // borders is put around it, which fills the width and justifies the table within it.
  if (m_horizontal_alignment == AlignmentBegin) {
    return &MakeWorkingCopy<MutableTable>(*this, prev, context, *this);
  }
  BoxProperties properties;
  properties.justification.horizontal = m_horizontal_alignment;
  properties.scalability = {BoxExpandToFill, BoxExpandToContents};
  return &MakeWorkingCopy<TempSimpleBox>(*this, prev, context, properties, nullptr,
                                         &context.Make<MutableTable>(*this));
}

iMutableElement* SimpleTableRow::AsMutable(iMutableElement*, const PaginationCtx&) const {
  FLX_CHECK_AS(LayoutAssertException, false, "Only its table can place a row");
}

// The head doesn't stay alone.
MutableTable::MutableTable(PoolSlot& slot, const SimpleTable& table)
    : iMutableElement(slot), m_table(table), m_row(table), m_begins_page(false) {
  // The bound includes the first row after the head. With one head row, a page break wanted by row
  // 1 moves the whole table, head included.
  for (std::uint32_t row = 0; row <= table.NumHeadRows() && row < table.NumRows(); ++row) {
    m_begins_page = m_begins_page || table.Row(row)->BeginsPage();
  }
}

MutableTable::MutableTable(PoolSlot& slot, const MutableTable& other, const PaginationCtx& context)
    : iMutableElement(slot),
      m_table(other.m_table),
      m_row(other.m_row.Clone(context)),
      m_has_begun(other.m_has_begun),
      m_begins_page(other.m_begins_page) {}

MutableTable& MutableTable::Clone(const PaginationCtx& context) const {
  return context.Make<MutableTable>(*this, context);
}

void MutableTable::Serialize(KeyValueSerializerBase& serializer) const { m_table.Serialize(serializer); }

bool MutableTable::LeavesPage(std::uint32_t row) const {
  // Rows up to the first one after the head are left out, since the constructor has turned their
  // wish into m_begins_page.
  return row > m_table.NumHeadRows() && m_table.Row(row)->BeginsPage();
}

void MutableTable::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  // The flag is cleared as it is read, so the table asks for a new page at most once and is placed
  // on the next call.
  if (std::exchange(m_begins_page, false) && !request.flags_along.vertical.Has(eForceFirst)) {
    result.SetPlaced(this, ConstNext());
    result.SetOverstackNext(*this);
    result.Flags().Set(ResultFlags(ePageBreak) | eNoContent);
    return;
  }
  const std::int32_t spacing = m_row.GetCellSpacing();
  Shape& shape = result.GetShape();
  // The space before belongs to the first part alone, as the space after belongs to the last.
  shape.margins.up = m_has_begun ? 0 : ToLayoutUnits(m_table.SpaceBefore());

  PaginationCtx inner = request.GetNested();
  for (const Direction d : {eRightDir, eDownDir}) inner.position[d] += BeginOffset(d, request.room, shape);
  // One spacing is held back for the strip below the last row, which is added to the extent at the
  // end.
  inner.room = {{0, 0, 0, RoomLeft(request.room, shape).y - spacing}, {}};

  // The last row waits, since cells that reach beyond it can make it higher when the page ends there.
  MutableTableRow::Placement last;
  std::int32_t top = spacing;
  bool has_rows = false, is_full = false, leaves_page = false;
  while (m_row.IsValid() && !is_full) {
    request.core->CheckCancelled();
    // The first row on a page never leaves it. Otherwise the row that caused the break would cause
    // it again on the next page, without end.
    leaves_page = has_rows && LeavesPage(m_row.GetIndex());
    if (leaves_page) {
      is_full = true;
      break;
    }
    MutableTableRow::Placement row;
    const bool fits =
        has_rows ? m_row.PlaceContent(inner, top, result, row) : PlaceFirstRow(inner, top, result, row);
    if (!fits) {
      is_full = true;
      break;
    }
    // In the first round there is no row before, and a Placement without cells adds nothing.
    MutableTableRow::FinishRow(inner, result, last);
    last = std::move(row);
    has_rows = true;
    is_full = last.is_split;
    // A split row is counted on the page where it ends.
    if (!is_full) result.CountTaken(1);
    // Rows without height leave the page as empty as before, so the next row may still be forced.
    if (last.bottom > top) inner.flags_along.vertical.Clear(eForceFirst);
    top = last.bottom + spacing;
  }
  if (is_full && !has_rows) {
    result.SetCannotPlace({0, 1});
    result.SetPlaced(this, this);
    return;
  }
  // Cells that span into rows of the next page show here what fits of them. This can raise
  // last.bottom, so it has to come before FinishRow and before the extents are taken.
  if (is_full) m_row.PlaceOpenCells(inner, result, last);
  MutableTableRow::FinishRow(inner, result, last);
  m_has_begun = true;

  shape.extents.right = m_row.GetRight() + spacing;
  shape.extents.down = last.bottom + spacing;
  if (spacing > 0) DrawOutline(result);
  result.SetPlaced(this, ConstNext());
  if (is_full) {
    result.SetOverstackNext(*this);
    // The break is marked as wanted only if a row asked for it, not if the room ran out.
    result.Flags().Set(ePageBreak, leaves_page);
  } else {
    shape.margins.down = ToLayoutUnits(m_table.SpaceAfter());
  }
}

bool MutableTable::PlaceFirstRow(const PaginationCtx& request, std::int32_t top, ResultBox& result,
                                 MutableTableRow::Placement& row) {
  if (m_has_begun && PlaceBelowHead(request, top, result, row)) return true;
  // The attempt below the head may have moved the open cells down, so their top is set again.
  m_row.BeginPage(top);
  return m_row.PlaceContent(request, top, result, row);
}

bool MutableTable::PlaceBelowHead(const PaginationCtx& request, std::int32_t top, ResultBox& result,
                                  MutableTableRow::Placement& row) {
  const std::uint32_t head_count = m_table.NumHeadRows();
  // While head rows are still being placed themselves, there is nothing to repeat.
  if (head_count == 0 || m_row.GetIndex() < head_count) return false;
  PaginationCtx head_request = request;
  // Nothing is forced here: if head and row don't fit together, PlaceFirstRow tries the row
  // without the head and with the original flags.
  head_request.flags_along.vertical.Clear(eForce);
  head_request.flags_along.vertical.Clear(eForceFirst);
  // A higher head would leave too little of each page.
  head_request.room.extents.down /= 2;

  // A fresh object starts at row 0, so the head is built anew for each page and m_row keeps its
  // place.
  MutableTableRow head(m_table);
  std::vector<MutableTableRow::Placement> head_rows(head_count);
  std::int32_t bottom = top;
  head.BeginPage(top);
  for (MutableTableRow::Placement& head_row : head_rows) {
    if (!head.PlaceContent(head_request, bottom, result, head_row) || head_row.is_split) return false;
    bottom = head_row.bottom + m_row.GetCellSpacing();
  }
  // Head cells that span into the body are cut off at the head's end, and must be finished by
  // then.
  if (!head.PlaceOpenCells(head_request, result, head_rows.back())) return false;
  bottom = head_rows.back().bottom + m_row.GetCellSpacing();

  head_request.room.extents.down = request.room.extents.down;
  m_row.BeginPage(bottom);
  if (!m_row.PlaceContent(head_request, bottom, result, row)) return false;
  // The head rows are finished only now that the row is known to fit, so an attempt that failed
  // adds none of them to the result.
  for (MutableTableRow::Placement& head_row : head_rows) {
    // It was counted on its first page.
    for (MutableTableRow::Placement::Cell& cell : head_row.cells) cell.content.ResetTaken();
    MutableTableRow::FinishRow(request, result, head_row);
  }
  return true;
}

// Without room between the cells, those at the edges have the table's borders.
void MutableTable::DrawOutline(ResultBox& result) const {
  const SimpleBoxBorder* const borders = m_table.GetBorders();
  if (!borders) return;
  PerSide<std::int32_t> extents = result.GetShape().extents;
  // The outline starts one spacing before the first column: with a spacing of 40 and a left of 240
  // the extent is -200, which puts the edge 200 to the right.
  extents.left = m_row.GetCellSpacing() - m_row.GetLeft();
  borders->Draw(extents, result.Block(), result.Block().GetBackground());
}

}  // namespace flx::Layout
