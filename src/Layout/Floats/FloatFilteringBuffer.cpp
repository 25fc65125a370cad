/*
 * Passes a layout on to its recording and, on the way, turns boxes and reference rectangles from
 * pen positions into page positions for the float manager and the core.
 */
#include "Layout/Floats/FloatFilteringBuffer.h"

#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Floats/FloatManager.h"
#include "Layout/Floats/MutableFloatingBox.h"

namespace flx::Layout {

void FloatFilteringBuffer::Finish() {
  const Point position = GetPosition();
  MoveBy(-position.x, -position.y);
  // The move back has to reach the recording before the tracked position is reset.
  FlushMove();
  ResetPosition();
}

void FloatFilteringBuffer::AddBoundingBox(const Rect& box) {
  if (m_content == e_text) m_core.GetFloats().AddContentRect(box.MovedBy(GetPosition()));
}

void FloatFilteringBuffer::AddRefPosition(InternalRefPos reference_type, const Rect& rect) {
  if (reference_type == InternalRefPos::eUnspecified) return;
  m_core.SetRefPosition(reference_type, rect.MovedBy(GetPosition()));
}

void FloatFilteringBuffer::AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) {
  const Point position = GetPosition();
  // Set before the float is inserted, so its placement can refer to the anchor.
  m_core.SetRefPosition(InternalRefPos::eParentBox, {position.x, position.y, 0, 0});
  InsertFloatingContent(MutableFloatingBox::FromStreamId(id), m_core, units);
}

}  // namespace flx::Layout
