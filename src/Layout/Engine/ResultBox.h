#pragma once
#include <cstdint>
#include <utility>

#include "Layout/Base/FlagSet.h"
#include "Layout/Stream/PromiseSink.h"

namespace flx::Layout {
class PaginationCtx;
class ResultBox;
class iConstElement;
class iDrawableBox;
class iMutableElement;

// What an element answers about its placement. Not to be mixed up with the flags of a request.
enum ResultFlag : std::uint32_t {
  // There is no content to keep, but the element has had its turn.
  eNoContent = 0x1,
  // The element didn't fit, see GetShortfall. It is to be tried again elsewhere.
  eCannotPlace = 0x2,
  // Takes up nothing, as a float does: the next sibling still counts as the first.
  eInvisible = 0x4,
  // What follows belongs to the next column or page: the overstack element, or without one the next element.
  eContinues = 0x10,
  // Floats mind the lines of a paragraph, not the box around them.
  eNoBoundingBox = 0x80,
  // With eContinues: not even another column of the page will do.
  ePageBreak = 0x200,
  // With eCannotPlace: the paragraph around the element goes elsewhere too, with all its lines.
  eTakesParagraph = 0x400,
};
using ResultFlags = FlagSet<ResultFlag>;

// Gives an element its final size along one axis, when its neighbours are known.
class iPostSizer {
public:
  virtual void PostResize(Direction d, const PaginationCtx& request, ResultBox& result) = 0;

protected:
  ~iPostSizer() = default;
};

// Where an element puts what it has laid out, and how layout goes on after it. The content is a block of the
// promise stream, which waits there until its place is known.
//
// A box that ends with content discards it, so whoever keeps a child calls AddChild.
class ResultBox {
public:
  // Without stream and content.
  ResultBox() = default;
  explicit ResultBox(PromiseStream& stream) : m_stream(&stream) {}
  ResultBox(ResultBox&& other) noexcept;
  ResultBox& operator=(ResultBox&& other) noexcept;
  ~ResultBox();

  // Opens a block that keeps its content until it is added to another.
  void OpenContent();
  // Opens a block whose content goes out to the stream at once, from where the pen is.
  void OpenRootContent();
  // An open box on the same stream for a child of this one.
  ResultBox OpenChild();

  bool IsValid() const;
  ContentBlock& Block() const;
  // Of the block.
  Shape& GetShape() const { return Block().GetShape(); }

  // From where the pen is in the parent to the origin of this box. The block hears of it when its content is
  // finalized, since the decoration comes before that. An axis that is known can't change.
  void SetPreMove(Point pos);
  void SetPreMove(Direction d, std::int32_t pos);
  // The same, counted towards `d`, and the pen returns to its place after the content.
  void PlaceAt(Direction d, std::int32_t distance);
  bool IsPlaced() const { return m_pre_move.IsKnown(); }

  // The element that was placed, and what stands after it. In a line the latter can be the same element,
  // which then goes on.
  iMutableElement* Prev() const { return mp_prev; }
  const iConstElement* Next() const { return mp_next; }
  void SetPlaced(iMutableElement* element, const iConstElement* next) { mp_prev = element, mp_next = next; }

  // The working copy with which the next column or page begins; what follows there are its successors. Sets
  // eContinues.
  void SetOverstackNext(iMutableElement& element);
  bool HasOverstackNext() const { return m_overstack_element != nullptr; }
  iMutableElement* TakeOverstackNext();

  // The element needs so much more to the right or downwards; one of them is above 0.
  void SetCannotPlace(Point shortfall);
  Point GetShortfall() const { return m_shortfall; }

  ResultFlags& Flags() { return m_flags; }
  const ResultFlags& Flags() const { return m_flags; }

  // What the result takes from the document: bytes of text, breaks, pictures, finished elements. It counts
  // for the page when the result is added to its parent, and a page that took nothing is a step towards
  // giving up.
  void CountTaken(std::uint64_t count) { m_taken += count; }
  std::uint64_t GetTaken() const { return m_taken; }
  // Returns the count, which then starts anew.
  std::uint64_t ResetTaken() { return std::exchange(m_taken, 0); }

  // Drawn around the final extents. Not owned; lives as long as the element.
  void SetDecoration(const iDrawableBox* decoration) { mp_decoration = decoration; }

  // Who sizes the element along the axis of `d` in the second pass.
  void SetPostSizer(Direction d, iPostSizer* sizer) { m_second_pass_acceptor[d] = sizer; }
  bool NeedsPostResize(Direction d) const { return m_second_pass_acceptor[d] != nullptr; }
  void DoPostResize(Direction d, const PaginationCtx& request);

  // Takes over a child whose place is known on both axes, or drops it as its flags say. Nothing happens while
  // the place is open.
  void AddChild(ResultBox& child);
  // The content of a complete child comes next.
  void AddChildContent(ResultBox& child);
  // Ends the content. With `report` it declares the area that it covers, and draws the decoration.
  void FinalizeContent(bool report);

  // Hands on what isn't out yet and gives the block back.
  void Release();
  void DiscardContent();

private:
  void InitBase();

  PromiseStream* m_stream = nullptr;
  BlockIndex m_content;
  PromisedMove m_pre_move;
  PerAxis<iPostSizer*> m_second_pass_acceptor;
  iMutableElement* mp_prev = nullptr;
  const iConstElement* mp_next = nullptr;
  iMutableElement* m_overstack_element = nullptr;
  const iDrawableBox* mp_decoration = nullptr;
  Point m_shortfall;
  std::uint64_t m_taken = 0;
  ResultFlags m_flags;
};

}  // namespace flx::Layout
