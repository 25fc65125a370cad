#pragma once
#include <span>

#include "Layout/Engine/MutableElement.h"
#include "Layout/Engine/ResultBox.h"

namespace flx::Layout {

// Whether the element, whose shape stands in the result, may be placed there; the answer is in the result
// too. In height it may be too large by a tenth of itself. Too much width moves content on only inside a
// line, since no other page is wider.
bool FitsRequest(iMutableElement& element, const PaginationCtx& request, ResultBox& result);

// For elements without children: gives the result its shape. Draw the element if the answer is true.
bool PlaceLeaf(iMutableElement& element, const Shape& shape, const PaginationCtx& request, ResultBox& result);

// A working copy that places children. The steps are the same for boxes, groups and tables; the hooks stand
// in the order in which they are called.
//
// Places are found with BeginOffset and its like, from the room of a child's request and the child's shape,
// and count from this element's origin.
class ContainerElement : public iMutableElement, public iPostSizer {
public:
  using iMutableElement::iMutableElement;

  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  // The second pass: the element takes its final size along the axis of `d`, and places its saved children.
  void PostResize(Direction d, const PaginationCtx& request, ResultBox& result) override;

protected:
  // A new column or page.
  virtual void BeginPlacement() {}
  // What the element takes up before it has any children, with its margins.
  virtual Shape GetInitialShape(const PaginationCtx& request) = 0;
  // Whether the element's size along the axis depends on its neighbours, if the request leaves it open.
  virtual bool CanGrow(Direction) const { return false; }
  // Null when there is nothing to place.
  virtual const iConstElement* GetFirstChild() = 0;

  // Gives the request for the children its room. It is a copy of the element's own, but without margins and
  // without eSizeOpen; set that along each axis where children can be placed later.
  virtual void PrepareChildRequest(const PaginationCtx& request, const ResultBox& result,
                                   PaginationCtx& child_request) = 0;
  // A child didn't fit: child.Prev(), which has lost nothing. Returns the next child to place, null to stop.
  virtual const iConstElement* HandleNonPlacement(const PaginationCtx& request, ResultBox& result,
                                                  ResultBox& child) = 0;
  // A child has eContinues. Returns the next child to place, null to stop. KeepChild gets what is here
  // already.
  virtual const iConstElement* HandleOOBContent(const PaginationCtx& request, ResultBox& result,
                                                ResultBox& child) = 0;
  // Places the child and adds it to the result, or saves it for later. The request changes to what is left
  // for the next child, and loses eForceFirst when room was taken up.
  virtual void KeepChild(PaginationCtx& child_request, ResultBox& result, ResultBox& child) = 0;
  // After the last child. Places saved children, unless they wait for PostResize.
  virtual void EndPlacement(const PaginationCtx& request, ResultBox& result);

  // The size after the second pass. The request's room is the final one of the neighbours.
  virtual Shape GetFinalShape(const PaginationCtx&, const ResultBox& result) { return result.GetShape(); }
  virtual std::span<ResultBox> GetSavedChildren() { return {}; }
  // The room for saved children in an element of this size.
  virtual Shape GetSavedChildRoom(Point size) const { return {{0, 0, size.x, size.y}, {}}; }
  // Places a saved child along the axis of `d`, which is to the right or down.
  virtual void PositionBoxForDirection(Direction, const PaginationCtx& /*child_request*/,
                                       ResultBox& /*child*/) {}

  // Sizes the saved children that wait for it along the axis of `d`, places them, and adds those to the
  // result that are placed on both axes.
  void PostPositionSavedChildren(Direction d, const PaginationCtx& request, ResultBox& result, Point size);

private:
  PaginationCtx GetInnerRequest(const PaginationCtx& request, const ResultBox& result) const;
  void PlaceChildren(const PaginationCtx& request, ResultBox& result);
};

}  // namespace flx::Layout
