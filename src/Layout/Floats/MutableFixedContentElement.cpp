/*
 * Turns a drawing from the model, with optional text on it, into a working copy that can be
 * placed. The constructor measures the drawing once, and PlaceContent then puts out its units,
 * brings the pen back and lays the text over the same origin. Margins or an alignment other than
 * the beginning are left to a box around the copy.
 */
#include "Layout/Floats/MutableFixedContentElement.h"

#include <cstdlib>
#include <utility>

#include "Layout/Boxes/TempSimpleBox.h"
#include "Layout/Engine/ChildPlacement.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Stream/BBoxFindingStream.h"

namespace flx::Layout {

iMutableElement* SimpleFixedContentElement::AsMutable(iMutableElement* prev,
                                                      const PaginationCtx& context) const {
  iMutableElement* const text = Children() ? Children()->AsMutable(nullptr, context) : nullptr;
  const std::vector<StreamUnit>& drawing = m_content.GetStream();
  const bool has_margins = m_margins.up + m_margins.down != 0 && m_margins.left + m_margins.right != 0;
  if (!has_margins && m_justification == PerAxis<ContentAlignment>{AlignmentBegin, AlignmentBegin}) {
    return &MakeWorkingCopy<MutableFixedContentElement>(*this, prev, context, drawing, text);
  }

  // The element is made before its box, which takes its size from the measured extents.
  auto& element = context.Make<MutableFixedContentElement>(drawing, text);
  BoxProperties box;
  box.margins = m_margins;
  box.size = element.GetExtents();
  box.justification.horizontal = m_justification.horizontal;
  if (m_justification.vertical != AlignmentBegin) {
    // Puts the whole height above the origin: 300 up and 100 down become 400 and 0.
    box.size.up = std::abs(box.size.up + box.size.down);
    box.size.down = 0;
  }
  return &MakeWorkingCopy<TempSimpleBox>(*this, prev, context, box, nullptr, &element);
}

MutableFixedContentElement::MutableFixedContentElement(PoolSlot& slot, std::span<const StreamUnit> drawing,
                                                       iMutableElement* text)
    : iMutableElement(slot), m_drawing(drawing), mp_text(text) {
  BBoxFindingStream finder;
  finder.AddElements(drawing);
  const Rect& box = finder.GetBox();
  // Extents count outwards from the origin, so one is negative if the drawing begins beyond it: x
  // 100 with width 200 gives left -100 and right 300.
  m_shape.extents = {-box.x, -box.y, box.x + box.width, box.y + box.height};
  m_return_move = -finder.GetPosition();
}

MutableFixedContentElement& MutableFixedContentElement::Clone(const PaginationCtx& context) const {
  // Only the text is cloned. The new element refers to the same drawing units and takes over the
  // measurements.
  iMutableElement* const text = mp_text ? &mp_text->CloneMutablePart(context) : nullptr;
  return context.Make<MutableFixedContentElement>(*this, text);
}

void MutableFixedContentElement::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  // If the leaf gets no place, neither drawing nor text may go into the result.
  if (!PlaceLeaf(*this, m_shape, request, result)) return;
  result.Block().AddElements(m_drawing);
  // Undoes the drawing's own pen movement, or what follows would be shifted by it.
  result.Block().MoveBy(m_return_move.x, m_return_move.y);
  if (!mp_text) return;

  // Text boxes have a size of their own. What is too much for one hangs out of it.
  PaginationCtx text_request = request.GetNested();
  // Flags of the outer request don't apply inside, so they are cleared before the text gets its
  // own.
  text_request.flags_along = {};
  text_request.SetFlags(RequestFlags(eForce) | eCutOverflow | eIgnoreFloats);
  ResultBox text = result.OpenChild();
  mp_text->PlaceContent(text_request, text);
  for (const Direction d : {eRightDir, eDownDir}) text.PlaceAt(d, 0);
  result.AddChild(text);
}

}  // namespace flx::Layout
