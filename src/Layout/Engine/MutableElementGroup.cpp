/*
 * Lays out a series of children, either one behind the other as a column or side by side as a row.
 * Along each axis the children are either stacked, with m_advance as the running position, or
 * aligned within the group, for which most have to wait for its final size. KeepChild handles
 * both, and EndPlacement places those that waited. Children that don't fit, and the rests of those
 * that continue, gather in m_postponed and become the new child list of the same group object,
 * which is then its own remainder.
 */
#include "Layout/Engine/MutableElementGroup.h"

#include "Layout/Base/LayoutException.h"
#include "Layout/Model/SimpleGroup.h"

namespace flx::Layout {

iMutableElement* SimpleGroup::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  const MutableElementGroup::Series series = {m_placement, m_horizontal_direction, m_vertical_direction};
  return &MakeWorkingCopy<MutableElementGroup>(*this, prev, context, series, Children(), GetDrawableBox());
}

MutableElementGroup::MutableElementGroup(PoolSlot& slot, const Series& series,
                                         const iConstElement* first_child, const iDrawableBox* drawable)
    : ContainerElement(slot), m_series(series), mp_drawable(drawable), m_current_head(first_child) {}

// Appends one element without its successors: its link forward is cut first, so nothing that stood
// behind it comes along.
void MutableElementGroup::AddChild(iMutableElement* el) {
  FLX_LAYOUT_CHECK(el);
  el->SetSibling(nullptr);
  if (!m_current_head) {
    m_current_head = el;
    return;
  }
  iMutableElement* last = m_current_head->TryMutable();
  FLX_CHECK_AS(LayoutAssertException, last, "Children of the document can't be followed by others");
  while (last->ConstNext()) last = last->ConstNext()->TryMutable();
  last->SetSibling(el);
}

// Tells aligned axes from stacked ones. The range test relies on the order of the enumerators,
// with SeriesPlacementStart first and SeriesPlacementEnd last; outside of it only
// SeriesPlacementNextTo is accepted.
bool MutableElementGroup::CanPostPosition(Direction d) const {
  const PerAxis<SeriesAlignment>& m_align = m_series.alignment;
  if (m_align[d] >= SeriesPlacementStart && m_align[d] <= SeriesPlacementEnd) return true;
  FLX_CHECK_WITH_TEXT(LayoutAssertException, m_align[d] == SeriesPlacementNextTo,
                      "(m_align[d] == eSeriesPlacementNextTo)", "m_align[d] == eSeriesPlacementNextTo");
  return false;
}

// In a row the children are aligned, not stacked, along the block direction, so each can continue
// independently of the others.
bool MutableElementGroup::IsRow() const { return CanPostPosition(m_series.block_direction); }

// Saved and postponed children are not copied, so a clone starts with the current list of children
// and nothing placed.
MutableElementGroup& MutableElementGroup::Clone(const PaginationCtx& context) const {
  return context.Make<MutableElementGroup>(m_series, CloneList(m_current_head, context), mp_drawable);
}

// The group object is used again for its own rest, so the state of the last placement has to go.
// m_current_head stays, as it holds what is left to place.
void MutableElementGroup::BeginPlacement() {
  m_saved_children.clear();
  m_postponed.clear();
  m_advance = {};
  m_has_content = false;
}

void MutableElementGroup::PrepareChildRequest(const PaginationCtx& request, const ResultBox& result,
                                              PaginationCtx& child_request) {
  const Point room = RoomLeft(request.room, result.GetShape());
  // The sides are left, up, right and down: the room begins at the group's origin and reaches to
  // the right and down.
  child_request.room.extents = {0, 0, room.x, room.y};
  child_request.inline_direction = m_series.inline_direction;
  child_request.block_direction = m_series.block_direction;
  for (const Direction d : {eRightDir, eDownDir}) {
    // Along a stacked axis a child must know its size at once, because the next one is placed
    // behind it. KeepChild checks this.
    child_request.flags_along[d].Set(eSizeOpen, CanPostPosition(d));
  }
}

// Returns what to go on with now. A column leaves all its other children for later.
const iConstElement* MutableElementGroup::Postpone(const iConstElement* rest, const iConstElement* next) {
  if (rest) m_postponed.push_back(rest);
  // A row goes on with its other children. In a column nothing may overtake the postponed child,
  // so the loop ends.
  return IsRow() ? next : nullptr;
}

const iConstElement* MutableElementGroup::HandleNonPlacement(const PaginationCtx&, ResultBox&,
                                                             ResultBox& child) {
  // The child that didn't fit is postponed whole, and a row tries its successor in the same room.
  return Postpone(child.Prev(), child.Prev()->ConstNext());
}

const iConstElement* MutableElementGroup::HandleOOBContent(const PaginationCtx&, ResultBox& result,
                                                           ResultBox& child) {
  result.Flags().Set(eContinues);
  // A page break from an earlier child of a row has to survive a later child that has none.
  result.Flags().Set(ePageBreak, child.Flags().Has(ePageBreak) || result.Flags().Has(ePageBreak));
  // The child is finished but wants what follows to go elsewhere. A row has nothing to postpone
  // for it; a column keeps its successors for later.
  if (!child.HasOverstackNext()) return IsRow() ? child.Next() : Postpone(child.Next(), nullptr);
  const iMutableElement* const rest = child.TakeOverstackNext();
  // The rest stands in the chain in front of the remaining children, so a column postpones them
  // along with it.
  return Postpone(rest, rest->ConstNext());
}

void MutableElementGroup::KeepChild(PaginationCtx& child_request, ResultBox& result, ResultBox& child) {
  const bool has_taken = child.GetTaken() > 0;
  if (child.Flags().Has(eNoContent)) {
    // A child without content neither moves the series on nor counts for m_has_content.
    result.AddChild(child);
    return;
  }
  m_has_content = true;

  const Shape child_shape = child.GetShape();
  Shape& shape = result.GetShape();
  // Once one child waits, all that follow wait too, which keeps them in their order.
  bool is_final = m_saved_children.empty();
  for (const Direction d : {m_series.inline_direction, m_series.block_direction}) {
    if (CanPostPosition(d)) {
      const Direction o = Opposite(d);
      const std::int32_t size =
          child_shape.extents[d] + child_shape.extents[o] + child_shape.margins[d] + child_shape.margins[o];
      // Along an aligned axis the group is as large as its largest child, margins included.
      shape.extents[d] = std::max(shape.extents[d], size);
      // Only a child at the start of a series to the right or down is independent of the final
      // size, and only if its own size is settled.
      is_final = is_final && Sign(d) > 0 && m_series.alignment[d] == SeriesPlacementStart &&
                 !child.NeedsPostResize(d);
      continue;
    }
    FLX_LAYOUT_CHECK(!child.NeedsPostResize(d));
    const std::int32_t lead = BeginOffset(d, child_request.room, child_shape);
    child.PlaceAt(d, m_advance[d] + lead);
    // An invisible child gets a place but uses up no room, so the next one stands at the same
    // advance.
    if (child.Flags().Has(eInvisible)) continue;
    // A series to the left or upwards begins at the far end.
    std::int32_t& start = shape.extents[Opposite(d)];
    start = std::max(start, child_request.room.extents[Opposite(d)]);
    const std::int32_t length = lead + child_request.AdvancePast(d, child_shape, lead);
    // With a lead of 5 and 40 from AdvancePast, m_advance goes from 0 to 45, and the next child
    // stands at 45 plus its own lead.
    m_advance[d] += length;
    shape.extents[d] = m_advance[d];
    // The last visible child's margin on the far side becomes that of the group, so each child
    // replaces the value of the one before.
    shape.margins[d] = child_shape.margins[d];
    if (length > 0) child_request.flags_along[d].Clear(eGoesOn);
    // After starved pages, using up room isn't enough: the force lasts until a child has also
    // taken something, or the group could stop again without getting any further.
    if (length > 0 && (has_taken || child_request.core->GetStarvedPages() == 0)) {
      child_request.flags_along[d].Clear(eForceFirst);
    }
  }

  // Nothing has to wait where the final size makes no difference.
  if (is_final) {
    for (const Direction d : {m_series.inline_direction, m_series.block_direction}) {
      // An empty room will do, as the beginning doesn't depend on how far the room reaches.
      if (CanPostPosition(d)) child.PlaceAt(d, BeginOffset(d, {}, child_shape));
    }
    result.AddChild(child);
  } else {
    // Counted now, as the child is only added in EndPlacement.
    result.CountTaken(child.ResetTaken());
    m_saved_children.push_back(std::move(child));
  }
}

// The callers pass right or down. For a series to the left, right turns into left here, so
// SeriesPlacementStart means the right edge.
void MutableElementGroup::PositionBoxForDirection(Direction d, const PaginationCtx& child_request,
                                                  ResultBox& child) {
  // The group's own direction along the axis.
  if (d != m_series.inline_direction && d != m_series.block_direction) d = Opposite(d);
  const Shape& room = child_request.room;
  const Shape& shape = child.GetShape();
  switch (m_series.alignment[d]) {
    case SeriesPlacementStart:
      return child.PlaceAt(d, BeginOffset(d, room, shape));
    case SeriesPlacementCentered:
      return child.PlaceAt(d, CentredOffset(d, room, shape));
    case SeriesPlacementEnd:
      return child.PlaceAt(d, EndOffset(d, room, shape));
    case SeriesPlacementBaseline:
      return child.PlaceAt(d, 0);
    default:
      return;  // stands behind its neighbour already
  }
}

// Places the saved children on all aligned axes at once, whether or not the request has eSizeOpen,
// and then prepares the rest of the group.
void MutableElementGroup::EndPlacement(const PaginationCtx& request, ResultBox& result) {
  const Shape& shape = result.GetShape();
  // A child that is too wide for the room doesn't move those that stand in its middle or at its end.
  const std::int32_t width =
      std::min(shape.extents.left + shape.extents.right + shape.margins.left + shape.margins.right,
               std::max(request.room.extents.left + request.room.extents.right, 0));
  // The width is capped by the room, the height is not: in a room 300 wide, a child of 340 leaves
  // the others aligned within 300.
  const Point size = {width, shape.extents.up + shape.extents.down + shape.margins.up + shape.margins.down};
  for (const Direction d : {eRightDir, eDownDir}) {
    if (CanPostPosition(d)) PostPositionSavedChildren(d, request, result, size);
  }

  // The old list has to go before AddChild runs, or the postponed children would be appended to
  // those already dealt with.
  m_current_head = nullptr;
  if (request.flags_along.vertical.Has(eCutOverflow)) {
    // Where overflow is cut, the postponed children are dropped and the parent must not see the
    // group as unfinished.
    result.Flags().Clear(ResultFlags(eContinues) | ePageBreak);
    return;
  }
  if (m_postponed.empty()) return;
  if (IsRow()) {
    for (const iConstElement* child : m_postponed) {
      // A row's postponed children may come from anywhere in the chain. If the first and third of
      // three are left over, they are cut out and linked to each other, without the second.
      child->TryMutable()->BreakBonds();
      AddChild(child->TryMutable());
    }
  } else {
    // A column has postponed just one entry, whose successors still hang on it, so cutting it off
    // from what came before is enough.
    DetachFromPrev(m_postponed.front());
    m_current_head = m_postponed.front();
  }
  result.SetOverstackNext(*this);
  // Tells the parent that this part of the group holds nothing, since all its content has moved
  // on.
  if (!m_has_content) result.Flags().Set(eNoContent);
}

}  // namespace flx::Layout
