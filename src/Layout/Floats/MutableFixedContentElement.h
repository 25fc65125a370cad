#pragma once
#include <span>

#include "Layout/Engine/MutableElement.h"

namespace flx::Layout {
union StreamUnit;

// The working copy of a drawing. Its origin is where the drawing starts, and so is that of the text on it.
class MutableFixedContentElement final : public iMutableElement {
public:
  // The text may be null.
  MutableFixedContentElement(PoolSlot& slot, std::span<const StreamUnit> drawing, iMutableElement* text);
  MutableFixedContentElement(PoolSlot& slot, const MutableFixedContentElement& other, iMutableElement* text)
      : iMutableElement(slot),
        m_drawing(other.m_drawing),
        m_shape(other.m_shape),
        m_return_move(other.m_return_move),
        mp_text(text) {}

  const PerSide<std::int32_t>& GetExtents() const { return m_shape.extents; }

  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  MutableFixedContentElement& Clone(const PaginationCtx& context) const override;
  void KeepAlive() override { KeepChainAlive(mp_text); }

private:
  const std::span<const StreamUnit> m_drawing;
  Shape m_shape;
  // From where the drawing leaves the pen.
  Point m_return_move;
  iMutableElement* mp_text;
};

}  // namespace flx::Layout
