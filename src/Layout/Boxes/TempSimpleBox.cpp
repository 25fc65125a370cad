/*
 * Lays out a box around a single child. GetInitialShape sizes the box, PrepareChildRequest turns
 * that size, less the padding, into room for the child, and KeepChild places the child at once or
 * saves it if an axis can still grow. A saved child gets its place once the size is known, through
 * GetSavedChildRoom and PositionBoxForDirection. When the child continues, its rest goes into
 * mp_child and the same box object becomes its own remainder.
 */
#include "Layout/Boxes/TempSimpleBox.h"

#include <algorithm>

#include "Layout/Base/LayoutException.h"

namespace flx::Layout {

// The children go in as they are; PlaceChildren asks for their working copies one at a time, when
// their turn comes.
iMutableElement* SimpleBox::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  return &MakeWorkingCopy<TempSimpleBox>(*this, prev, context, m_properties, GetBorders(), Children());
}

TempSimpleBox& TempSimpleBox::Clone(const PaginationCtx& context) const {
  return context.Make<TempSimpleBox>(m_properties, &m_borders, CloneList(mp_child, context));
}

// With size.up 20 and size.down 30, a height of 100 becomes 20 above and 80 below the origin. With
// size.down 0, all 100 stand above it.
std::int32_t TempSimpleBox::GetGrownTop(std::int32_t height) const {
  return m_properties.size.down > 0 ? m_properties.size.up : height;
}

// Sets both extents of one axis so that they add up to `length`. Margins and the other axis keep
// their values.
void TempSimpleBox::SetLength(Shape& shape, Direction d, std::int32_t length) const {
  PerSide<std::int32_t>& extents = shape.extents;
  if (IsHorizontal(d)) {
    extents.left = 0;
    extents.right = length;
  } else {
    extents.up = GetGrownTop(length);
    extents.down = length - extents.up;
  }
}

Shape TempSimpleBox::GetInitialShape(const PaginationCtx& request) {
  Shape shape = {m_properties.size, m_properties.margins};
  const Point room = RoomLeft(request.room, {{}, m_properties.margins});
  for (const Direction d : {eRightDir, eDownDir}) {
    if (!CanGrow(d)) continue;
    // A filling box claims its room at once, but no less than 0. One that follows its content
    // starts with its given size, which KeepChild can only raise.
    const bool fills = m_properties.scalability[d] == BoxExpandToFill;
    SetLength(shape, d, fills ? std::max(room[d], 0) : shape.Distance(d));
  }
  return shape;
}

void TempSimpleBox::PrepareChildRequest(const PaginationCtx& request, const ResultBox& result,
                                        PaginationCtx& child_request) {
  const Shape& shape = result.GetShape();
  const Point room = RoomLeft(request.room, {{}, shape.margins});
  for (const Direction d : {eRightDir, eDownDir}) {
    // A growing box offers all it could take.
    const Direction o = Opposite(d);
    const std::int32_t length = CanGrow(d) ? std::max(room[d], 0) : shape.Distance(d);
    // Room counts from the box's origin, so padding can make a side negative: a fixed width of 200
    // with padding 10 on both sides gives -10 to the left and 190 to the right, 180 in all.
    child_request.room.extents[o] = shape.extents[o] - m_properties.inner_padding[o];
    child_request.room.extents[d] = length - shape.extents[o] - m_properties.inner_padding[d];
    // Under eForceFirst a child that is too large for a fixed axis is still taken, since the box
    // would be no larger on another page.
    child_request.flags_along[d].Set(CanGrow(d) ? eSizeOpen : eForceFirst);
  }
  child_request.flags_along.vertical.Clear(eGoesOn);
  if (!CanGrow(eDownDir)) {
    // What overflows a fixed height is cut, not carried on. eForce would let everything in, while
    // eForceFirst ends in a group once a child has used up room.
    child_request.flags_along.vertical.Set(eCutOverflow);
    child_request.flags_along.vertical.Clear(eForce);
  }
}

const iConstElement* TempSimpleBox::HandleNonPlacement(const PaginationCtx&, ResultBox& result,
                                                       ResultBox& child) {
  // Keeps the child's working copy and names the box itself as the next element, in place of the
  // successor that FitsRequest had entered, so the box is tried again as a whole.
  mp_child = child.Prev();
  result.SetCannotPlace(child.GetShortfall());
  result.SetPlaced(this, this);
  return nullptr;
}

const iConstElement* TempSimpleBox::HandleOOBContent(const PaginationCtx&, ResultBox& result,
                                                     ResultBox& child) {
  const iConstElement* const rest = child.HasOverstackNext() ? child.TakeOverstackNext() : nullptr;
  // The rest has been taken from the child by now, so a box of fixed height drops it and doesn't
  // continue.
  if (!CanGrow(eDownDir)) return nullptr;
  result.Flags().Set(eContinues);
  result.Flags().Set(ePageBreak, child.Flags().Has(ePageBreak));
  // A child that is finished but still has eContinues passes on its flags only; the box has no
  // remainder.
  if (!rest) return nullptr;
  mp_child = rest;
  // What was asked for is the height of the whole box.
  m_properties.size.up = m_properties.size.down = 0;
  result.SetOverstackNext(*this);
  if (child.Flags().Has(eNoContent)) result.Flags().Set(eNoContent);
  return nullptr;
}

void TempSimpleBox::KeepChild(PaginationCtx& child_request, ResultBox& result, ResultBox& child) {
  if (child.Flags().Has(eNoContent)) {
    result.AddChild(child);
    return;
  }
  const Shape& child_shape = child.GetShape();
  const PerSide<std::int32_t>& padding = m_properties.inner_padding;
  bool is_final = true;
  for (const Direction d : {eRightDir, eDownDir}) {
    if (!CanGrow(d)) {
      // The size along this axis is settled, so the child gets its place here and not in
      // PostPositionSavedChildren.
      PositionBoxForDirection(d, child_request, child);
      continue;
    }
    // A filling box waits too: its length stays as it is here, but GetFinalShape may still change
    // it.
    is_final = false;
    // What is too wide for the room hangs over on both sides when it is centred, and at the beginning when it
    // stands at the end.
    if (m_properties.scalability[d] == BoxExpandToFill) continue;
    const Direction o = Opposite(d);
    // Content of 80 with margins of 5 and padding of 10 on each side needs 110. A box of 100 grows
    // to that, one of 150 stays.
    const std::int32_t length = child_shape.extents[d] + child_shape.extents[o] + child_shape.margins[d] +
                                child_shape.margins[o] + padding[d] + padding[o];
    SetLength(result.GetShape(), d, std::max(result.GetShape().Distance(d), length));
  }
  if (is_final) {
    result.AddChild(child);
  } else {
    // The count goes to the result now, since the child itself may wait until the second pass.
    result.CountTaken(child.ResetTaken());
    m_saved_child = std::move(child);
  }
}

Shape TempSimpleBox::GetFinalShape(const PaginationCtx& request, const ResultBox& result) {
  Shape shape = result.GetShape();
  const Point room = RoomLeft(request.room, {{}, shape.margins});
  for (const Direction d : {eRightDir, eDownDir}) {
    // Every axis that can grow takes all the room here, even if the box only followed its content
    // before.
    if (CanGrow(d)) SetLength(shape, d, std::max(room[d], 0));
  }
  return shape;
}

// Mirrors the room of PrepareChildRequest for a known size. With a height of 100, size.down 0 and
// padding 10 above and below, the room is 90 up and -10 down, 80 in all.
Shape TempSimpleBox::GetSavedChildRoom(Point size) const {
  const auto& [left, up, right, down] = m_properties.inner_padding;
  const std::int32_t top = GetGrownTop(size.y);
  return {{-left, top - up, size.x - right, size.y - top - down}, {}};
}

void TempSimpleBox::PositionBoxForDirection(Direction d, const PaginationCtx& child_request,
                                            ResultBox& child) {
  const Shape& room = child_request.room;
  switch (child_request.ResolveAlignment(m_properties.justification[d])) {
    case AlignmentBegin:
      return child.PlaceAt(d, BeginOffset(d, room, child.GetShape()));
    case AlignmentMiddle: {
      // The space behind the last paragraph is centred too, as that before the first one is.
      const std::int32_t rest = RoomLeft(room, child.GetShape())[d];
      // With room for 100 and a child of 60, rest is 40 and the child starts 20 past the
      // beginning.
      return child.PlaceAt(d, rest < 0 ? CentredOffset(d, room, child.GetShape())
                                       : BeginOffset(d, room, child.GetShape()) + rest / 2);
    }
    case AlignmentEnd:
      return child.PlaceAt(d, EndOffset(d, room, child.GetShape()));
    default:
      FLX_LAYOUT_CHECK(!"unhandled case");
  }
}

}  // namespace flx::Layout
