/*
 * Carries one element's content from an open block to its parent. A box is opened, filled and
 * given its place, then AddChild finalizes the block, attaches it to the parent's and releases it.
 * The box owns its block through the index: a valid index means that the destructor still has
 * something to discard, so Release and DiscardContent both clear it. What the element took from
 * the document travels up along the same path.
 */
#include "Layout/Engine/ResultBox.h"

#include <utility>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/MutableElement.h"
#include "Layout/Style/SimpleBoxBorder.h"

namespace flx::Layout {

ResultBox::ResultBox(ResultBox&& other) noexcept { *this = std::move(other); }

ResultBox& ResultBox::operator=(ResultBox&& other) noexcept {
  if (this == &other) return *this;
  // The other box discards the old content through its own stream, so a box with content may only
  // be assigned from one on the same stream.
  std::swap(m_content, other.m_content);  // the other one discards it
  m_stream = other.m_stream;
  m_pre_move = other.m_pre_move;
  m_second_pass_acceptor = other.m_second_pass_acceptor;
  mp_prev = other.mp_prev;
  mp_next = other.mp_next;
  // Moved and not copied, so that only one box can hand out the working copy.
  m_overstack_element = std::exchange(other.m_overstack_element, nullptr);
  mp_decoration = other.mp_decoration;
  m_shortfall = other.m_shortfall;
  m_taken = other.m_taken;
  m_flags = other.m_flags;
  return *this;
}

ResultBox::~ResultBox() {
  if (!m_content.IsValid()) return;
  try {
    m_stream->GetBlock(m_content).Discard();
  } catch (...) {
    // Only a layout that has failed already gets here, and the first failure is the one to tell.
  }
}

// Resets everything but the stream, so flags, place, count and sizers have to be set after
// opening. The box may not hold content any more.
void ResultBox::InitBase() {
  FLX_LAYOUT_CHECK(!m_content.IsValid());
  FLX_LAYOUT_CHECK(m_stream);
  *this = ResultBox(*m_stream);
}

void ResultBox::OpenContent() {
  InitBase();
  m_content = m_stream->OpenBlock();
}

void ResultBox::OpenRootContent() {
  InitBase();
  m_content = m_stream->NewBlock();
  // Both the box and its block get a known place at once, so the box counts as placed and
  // FinalizeContent doesn't set the block's move again.
  SetPreMove(Point());
  Block().SetPreMove(Point());
}

ResultBox ResultBox::OpenChild() {
  ResultBox child(*m_stream);
  child.OpenContent();
  if (IsValid()) child.Block().SetBaseStream(Block().GetBaseTarget());
  return child;
}

bool ResultBox::IsValid() const {
  // An index alone isn't enough, since the block behind it can be vacant already.
  return m_stream && m_content.IsValid() && m_stream->GetBlock(m_content).GetState() != ContentBlock::eVacant;
}

ContentBlock& ResultBox::Block() const {
  FLX_LAYOUT_CHECK(m_content.IsValid());
  return m_stream->GetBlock(m_content);
}

void ResultBox::SetPreMove(Point pos) {
  FLX_CHECK_WITH_TEXT(LayoutAssertException, !m_pre_move.IsKnown() || pos == m_pre_move.m_value,
                      "((pos == IntVec2(block.m_pre_move.m_value.XY())).All())",
                      "(pos == IntVec2(block.m_pre_move.m_value.XY())).All()");
  m_pre_move = {pos, {true, true}};
}

// Setting the same value twice is allowed: an axis known as 10 accepts 10 again and fails on 11.
void ResultBox::SetPreMove(Direction d, std::int32_t pos) {
  FLX_CHECK_WITH_TEXT(LayoutAssertException, !m_pre_move.m_known[d] || pos == m_pre_move.m_value[d],
                      "(pos == block.m_pre_move.m_value[d])", "pos == block.m_pre_move.m_value[d]");
  m_pre_move.m_value[d] = pos;
  m_pre_move.m_known[d] = true;
}

// The two moves cancel out. Along a direction with sign -1, a distance of 30 gives -30 before the
// content and 30 after it. The content must be open, since the second move goes straight to the
// block.
void ResultBox::PlaceAt(Direction d, std::int32_t distance) {
  SetPreMove(d, distance * Sign(d));
  Block().SetPostMove(d, -distance * Sign(d));
}

void ResultBox::SetOverstackNext(iMutableElement& element) {
  m_overstack_element = &element;
  m_flags.Set(eContinues);
}

// The box gives up its copy, so a second call fails, but eContinues stays set.
iMutableElement* ResultBox::TakeOverstackNext() {
  FLX_LAYOUT_CHECK(m_overstack_element);
  return std::exchange(m_overstack_element, nullptr);
}

void ResultBox::SetCannotPlace(Point shortfall) {
  FLX_CHECK_WITH_TEXT(LayoutAssertException, shortfall.x > 0 || shortfall.y > 0,
                      "((shortfall[eRightDir] >0 || shortfall[eDownDir] > 0))",
                      "(shortfall[eRightDir] >0 || shortfall[eDownDir] > 0)");
  // Replaces all flags, including an eContinues set before, so further flags such as
  // eTakesParagraph have to be set after this call.
  m_flags = eCannotPlace;
  if (IsValid()) GetShape().extents = {};
  m_shortfall = shortfall;
}

void ResultBox::DoPostResize(Direction d, const PaginationCtx& request) {
  FLX_LAYOUT_CHECK(IsValid() && m_content.IsValid());
  FLX_LAYOUT_CHECK(m_second_pass_acceptor[d] != 0);
  // The sizer is cleared before it runs, so it can register again from within PostResize, and
  // otherwise the axis counts as done.
  std::exchange(m_second_pass_acceptor[d], nullptr)->PostResize(d, request, *this);
}

void ResultBox::AddChild(ResultBox& child) {
  // What can't be placed is tried again elsewhere, so its count is dropped from the sum here. With
  // eNoContent alone the element had its turn and is counted. A child whose place is still open
  // keeps its content, and the caller must hold on to it and add it later.
  if (child.m_flags.HasAny(ResultFlags(eNoContent) | eCannotPlace)) {
    if (!child.m_flags.Has(eCannotPlace)) CountTaken(child.ResetTaken());
    child.DiscardContent();
  } else if (child.IsPlaced()) {
    // The order matters: only a complete block can be attached, and releasing it clears the index,
    // so that the child's destructor discards nothing.
    child.FinalizeContent(true);
    AddChildContent(child);
    child.Release();
  }
}

void ResultBox::AddChildContent(ResultBox& child) {
  FLX_LAYOUT_CHECK(m_content.IsValid());
  FLX_LAYOUT_CHECK(child.IsValid());
  FLX_CHECK_WITH_TEXT(LayoutAssertException, !Block().GetChild().IsValid(), "(!Block().m_child.IsValid())",
                      "!Block().m_child.IsValid()");
  FLX_CHECK_WITH_TEXT(LayoutAssertException, child.Block().GetState() == ContentBlock::eComplete,
                      "(child.Block().m_state == eComplete)", "child.Block().m_state == eComplete");
  Block().AttachDependent(child.m_content);
  // Resetting keeps a child from counting twice: a parent at 5 and a child at 3 become 8 and 0.
  CountTaken(child.ResetTaken());
}

void ResultBox::FinalizeContent(bool report) {
  ContentBlock& block = Block();
  const Shape& shape = block.GetShape();
  if (report) {
    if (!m_flags.Has(eNoBoundingBox)) {
      // The extents are distances from the origin, so 10 to the left and 20 upwards put the corner
      // at -10, -20.
      block.AddBoundingBox({-shape.extents.left, -shape.extents.up, shape.Width(), shape.Height()});
    }
    // Taken out of the box, so it is drawn once at most. This has to happen while the block is
    // still open.
    if (const iDrawableBox* const decoration = std::exchange(mp_decoration, nullptr)) {
      decoration->Draw(shape.extents, block, block.GetBackground());
    }
  }
  // The last chance to tell the block its place. One that knows it already, like a root block,
  // keeps its own.
  if (!block.GetPreMove().IsKnown()) block.SetPreMove(m_pre_move.m_value);
  block.FinalizeContent();
  FLX_CHECK_WITH_TEXT(LayoutAssertException, block.GetState() == ContentBlock::eComplete,
                      "(block.m_state == eComplete)", "block.m_state == eComplete");
}

void ResultBox::Release() {
  if (!m_content.IsValid()) return;
  Block().Release();
  m_content = {};
}

void ResultBox::DiscardContent() {
  if (!m_content.IsValid()) return;
  ContentBlock& block = Block();
  block.Discard();
  FLX_CHECK_WITH_TEXT(LayoutAssertException, block.GetState() == ContentBlock::eVacant,
                      "(block.m_state == eVacant)", "block.m_state == eVacant");
  m_content = {};
}

}  // namespace flx::Layout
