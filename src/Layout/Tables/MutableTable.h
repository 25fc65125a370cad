#pragma once
#include <cstdint>

#include "Layout/Engine/MutableElement.h"
#include "Layout/Tables/MutableTableRow.h"

namespace flx::Layout {

// The working copy of a table. It places as many rows as fit, also a part of the last one.
class MutableTable final : public iMutableElement {
public:
  MutableTable(PoolSlot& slot, const SimpleTable& table);
  // Goes on where another one stands.
  MutableTable(PoolSlot& slot, const MutableTable& other, const PaginationCtx& context);

  void Serialize(KeyValueSerializerBase& serializer) const override;
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  void KeepAlive() override { m_row.KeepAlive(); }
  MutableTable& Clone(const PaginationCtx& context) const override;

private:
  // Whether the row is to leave the rows above it behind.
  bool LeavesPage(std::uint32_t row) const;
  // The first row of a page. On further pages it stands below the table's head, where both fit.
  bool PlaceFirstRow(const PaginationCtx& request, std::int32_t top, ResultBox& result,
                     MutableTableRow::Placement& row);
  bool PlaceBelowHead(const PaginationCtx& request, std::int32_t top, ResultBox& result,
                      MutableTableRow::Placement& row);
  void DrawOutline(ResultBox& result) const;

  const SimpleTable& m_table;
  MutableTableRow m_row;
  bool m_has_begun = false;
  // Whether the table is still to go to another page as a whole.
  bool m_begins_page;
};

}  // namespace flx::Layout
