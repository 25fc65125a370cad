#pragma once
#include "Layout/Engine/ChildPlacement.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Model/SimpleBox.h"

namespace flx::Layout {

// The working copy of a box. It also gives margins, borders or a place to other content. Its origin is at the
// bottom left.
class TempSimpleBox final : public ContainerElement {
public:
  static constexpr ElementType s_type = eMutableBox;

  // A box places one child, without the successors. When that continues elsewhere, so does the box, with the
  // rest.
  TempSimpleBox(PoolSlot& slot, const BoxProperties& properties, const SimpleBoxBorder* borders,
                const iConstElement* child)
      : ContainerElement(slot), m_properties(properties), mp_child(child) {
    if (borders) m_borders = *borders;
  }

  BoxProperties& Properties() { return m_properties; }
  SimpleBoxBorder& Borders() { return m_borders; }
  // Null when there is nothing to place, or nothing left.
  const iConstElement* GetFirstChild() override { return mp_child; }
  void SetChild(const iConstElement* child) { mp_child = child; }

  ElementType GetType() const override { return s_type; }
  const iDrawableBox* GetDrawableBox() const override { return &m_borders; }
  void KeepAlive() override { KeepChainAlive(mp_child); }
  TempSimpleBox& Clone(const PaginationCtx& context) const override;

protected:
  void BeginPlacement() override { m_saved_child = {}; }
  Shape GetInitialShape(const PaginationCtx& request) override;
  bool CanGrow(Direction d) const override { return m_properties.scalability[d] > BoxSizeFixed; }
  void PrepareChildRequest(const PaginationCtx& request, const ResultBox& result,
                           PaginationCtx& child_request) override;
  const iConstElement* HandleNonPlacement(const PaginationCtx& request, ResultBox& result,
                                          ResultBox& child) override;
  const iConstElement* HandleOOBContent(const PaginationCtx& request, ResultBox& result,
                                        ResultBox& child) override;
  void KeepChild(PaginationCtx& child_request, ResultBox& result, ResultBox& child) override;
  Shape GetFinalShape(const PaginationCtx& request, const ResultBox& result) override;
  std::span<ResultBox> GetSavedChildren() override { return {&m_saved_child, 1}; }
  Shape GetSavedChildRoom(Point size) const override;
  void PositionBoxForDirection(Direction d, const PaginationCtx& child_request, ResultBox& child) override;

private:
  // How far a growing box of that height reaches above its origin. One that hangs from there grows down.
  std::int32_t GetGrownTop(std::int32_t height) const;
  void SetLength(Shape& shape, Direction d, std::int32_t length) const;

  BoxProperties m_properties;
  SimpleBoxBorder m_borders;
  const iConstElement* mp_child;
  // Waits for the final size of the box.
  ResultBox m_saved_child;
};

}  // namespace flx::Layout
