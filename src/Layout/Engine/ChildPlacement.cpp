/*
 * Runs the layout of an element that has children and decides whether an element fits its request.
 * PlaceContent takes the initial shape, tests it with FitsRequest and then feeds the children one
 * by one to the hooks, each with the room that the former ones left. Children whose place depends
 * on the final size are saved and placed by PostPositionSavedChildren. That happens in
 * EndPlacement, or in PostResize if the request left the size open.
 */
#include "Layout/Engine/ChildPlacement.h"

#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"

namespace flx::Layout {

namespace {

// Expects a shortfall above 0. Without force, a size of 200 may lack 19 but not 20, as the limit
// is size / 10 and itself excluded.
bool MayOverflow(Direction d, std::int32_t shortfall, const PaginationCtx& request, const Shape& shape) {
  const RequestFlags flags = request.flags_along[d];
  if (flags.HasAny(RequestFlags(eForce) | eForceFirst)) return true;
  if (IsHorizontal(d) && !flags.Has(eInLine)) return true;
  const Direction o = Opposite(d);
  // The leading 0.0 makes the whole sum a double, so large extents can't overflow an integer.
  const double size = 0.0 + shape.extents[d] + shape.extents[o] + shape.margins[d] + shape.margins[o];
  return shortfall < size / 10;
}

// Whether the child fits nowhere: not even a page of its own, on which everything is forced, has taken it.
bool IsHopeless(const PaginationCtx& request, const ResultBox& child) {
  return child.Flags().Has(eCannotPlace) && request.core->GetStarvedPages() > 0 &&
         request.flags_along.vertical.HasAny(RequestFlags(eForce) | eForceFirst);
}

}  // namespace

bool FitsRequest(iMutableElement& element, const PaginationCtx& request, ResultBox& result) {
  const Shape& shape = result.GetShape();
  const Point shortfall = -RoomLeft(request.room, shape);
  for (const Direction d : {eRightDir, eDownDir}) {
    if (shortfall[d] <= 0 || MayOverflow(d, shortfall[d], request, shape)) continue;
    result.SetCannotPlace(shortfall);
    // With itself as the next element, the caller finds the refused element again through
    // child.Prev().
    result.SetPlaced(&element, &element);
    return false;
  }
  // The successor is only a first answer: hooks that run later may replace it.
  result.SetPlaced(&element, element.ConstNext());
  result.SetDecoration(element.GetDrawableBox());
  return true;
}

bool PlaceLeaf(iMutableElement& element, const Shape& shape, const PaginationCtx& request,
               ResultBox& result) {
  result.GetShape() = shape;
  return FitsRequest(element, request, result);
}

void ContainerElement::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  BeginPlacement();
  result.GetShape() = GetInitialShape(request);
  // A shape that is refused ends the layout before any child is touched, so the children are still
  // whole for the next attempt.
  if (!FitsRequest(*this, request, result)) return;
  for (const Direction d : {eRightDir, eDownDir}) {
    // Registers the element for PostResize. EndPlacement leaves out exactly these axes, so each
    // growing axis is settled by one of the two.
    if (request.flags_along[d].Has(eSizeOpen) && CanGrow(d)) result.SetPostSizer(d, this);
  }
  PlaceChildren(request, result);
}

// From the element's origin.
PaginationCtx ContainerElement::GetInnerRequest(const PaginationCtx& request, const ResultBox& result) const {
  PaginationCtx inner = request.GetNested();
  for (const Direction d : {eRightDir, eDownDir}) {
    inner.position[d] += BeginOffset(d, request.room, result.GetShape());
  }
  // The hook or the caller has to fill in the room; until then there is none.
  inner.room = {};
  return inner;
}

void ContainerElement::PlaceChildren(const PaginationCtx& request, ResultBox& result) {
  const iConstElement* next = GetFirstChild();
  if (!next) return;
  PaginationCtx child_request = GetInnerRequest(request, result);
  // Whether children may wait for a size is for this element to decide, so its own flag must not
  // reach them by inheritance.
  child_request.SetFlags(eSizeOpen, false);
  PrepareChildRequest(request, result, child_request);

  iMutableElement* prev = nullptr;
  while (next) {
    request.core->CheckCancelled();
    ResultBox child = result.OpenChild();
    iMutableElement& element = *next->AsMutable(prev, child_request);
    element.PlaceContent(child_request, child);
    prev = child.Prev();
    if (IsHopeless(child_request, child)) {
      request.core->GetRunInfo().GetSink().AddMessage(
          "Skipping element, as the next isthe same as the previous at the top level", 3, __LINE__, __FILE__);
      // The skipped child counts as taken though it gets no place. It stays in the chain, as the
      // neighbour of the next one.
      result.CountTaken(1);
      prev = &element;
      next = element.ConstNext();
      continue;
    }
    if (child.Flags().Has(eCannotPlace)) {
      next = HandleNonPlacement(request, result, child);
      continue;
    }
    // A child counts once, when its last part is placed. This has to come before HandleOOBContent,
    // which may take the rest out of the child.
    if (!child.HasOverstackNext()) child.CountTaken(1);
    // The next element is read before KeepChild, which may move the child's contents away.
    next = child.Flags().Has(eContinues) ? HandleOOBContent(request, result, child) : child.Next();
    KeepChild(child_request, result, child);
    FLX_LAYOUT_CHECK(next != &element);  // or the page would never end
  }
  EndPlacement(request, result);
}

void ContainerElement::EndPlacement(const PaginationCtx& request, ResultBox& result) {
  const Point size = {result.GetShape().Width(), result.GetShape().Height()};
  for (const Direction d : {eRightDir, eDownDir}) {
    // With eSizeOpen the axis waits for PostResize, since its neighbours decide the size.
    if (CanGrow(d) && !request.flags_along[d].Has(eSizeOpen)) {
      PostPositionSavedChildren(d, request, result, size);
    }
  }
}

void ContainerElement::PostResize(Direction d, const PaginationCtx& request, ResultBox& result) {
  FLX_LAYOUT_CHECK(d == eDownDir || d == eRightDir);
  const Shape final_shape = GetFinalShape(request, result);
  Shape& shape = result.GetShape();
  // Only the axis of `d` changes; the other one may have been settled already or still be waiting.
  for (const Direction side : {d, Opposite(d)}) {
    shape.extents[side] = final_shape.extents[side];
    shape.margins[side] = final_shape.margins[side];
  }
  PostPositionSavedChildren(d, request, result, {shape.Width(), shape.Height()});
}

void ContainerElement::PostPositionSavedChildren(Direction d, const PaginationCtx& request, ResultBox& result,
                                                 Point size) {
  PaginationCtx child_request = GetInnerRequest(request, result);
  child_request.room = GetSavedChildRoom(size);
  for (ResultBox& child : GetSavedChildren()) {
    if (!child.IsValid()) continue;  // added already
    // The child gets its size first, because its position is worked out from its shape.
    if (child.NeedsPostResize(d)) child.DoPostResize(d, child_request);
    PositionBoxForDirection(d, child_request, child);
    result.AddChild(child);
  }
}

}  // namespace flx::Layout
