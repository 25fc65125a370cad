#pragma once
#include <vector>

#include "Layout/Engine/ChildPlacement.h"

namespace flx::Layout {

// Places a series of children. Along each axis they follow each other or are aligned: a column of paragraphs,
// or a row of cells. Its origin is where the first child begins.
//
// A column ends at the first child that continues elsewhere or doesn't fit, and goes on there with that
// child. A row tries all its children, and those that aren't finished make the next row.
class MutableElementGroup : public ContainerElement {
public:
  struct Series {
    PerAxis<SeriesAlignment> alignment = {SeriesPlacementStart, SeriesPlacementNextTo};
    Direction inline_direction = eRightDir;
    Direction block_direction = eDownDir;
  };

  // The first child brings its successors along. The drawable one draws the group's own borders.
  MutableElementGroup(PoolSlot& slot, const Series& series, const iConstElement* first_child,
                      const iDrawableBox* drawable = nullptr);

  // Behind all children that are still to be placed. Only the element itself, without its successors.
  void AddChild(iMutableElement* el);
  // Null when everything is placed.
  const iConstElement* GetFirstChild() override { return m_current_head; }

  // Whether children can be placed along the axis of `d` when the group's size is known.
  bool CanPostPosition(Direction d) const;

  const iDrawableBox* GetDrawableBox() const override { return mp_drawable; }
  void KeepAlive() override { KeepChainAlive(m_current_head); }
  MutableElementGroup& Clone(const PaginationCtx& context) const override;

protected:
  void BeginPlacement() override;
  Shape GetInitialShape(const PaginationCtx&) override { return {}; }
  void PrepareChildRequest(const PaginationCtx& request, const ResultBox& result,
                           PaginationCtx& child_request) override;
  const iConstElement* HandleNonPlacement(const PaginationCtx& request, ResultBox& result,
                                          ResultBox& child) override;
  const iConstElement* HandleOOBContent(const PaginationCtx& request, ResultBox& result,
                                        ResultBox& child) override;
  void KeepChild(PaginationCtx& child_request, ResultBox& result, ResultBox& child) override;
  void EndPlacement(const PaginationCtx& request, ResultBox& result) override;
  std::span<ResultBox> GetSavedChildren() override { return m_saved_children; }
  void PositionBoxForDirection(Direction d, const PaginationCtx& child_request, ResultBox& child) override;

private:
  bool IsRow() const;
  const iConstElement* Postpone(const iConstElement* rest, const iConstElement* next);

  const Series m_series;
  const iDrawableBox* const mp_drawable;
  // What is still to be placed.
  const iConstElement* m_current_head;

  // Of this placement.
  std::vector<ResultBox> m_saved_children;
  // What goes on in the next column or page. In a row these are single children.
  std::vector<const iConstElement*> m_postponed;
  PerAxis<std::int32_t> m_advance;
  bool m_has_content = false;
};

}  // namespace flx::Layout
