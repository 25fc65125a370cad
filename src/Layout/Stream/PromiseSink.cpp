/*
 * Records blocks of content whose place may become known only after the content itself, and hands
 * them on in the right order. A block gathers a header and its content in pooled buffers; once its
 * first move is known and its limit allows it, they go to the parent's buffer or to the base
 * stream. While a child is attached, what the parent adds waits in a post buffer, so that it
 * follows the child. State changes run through TransitionState, which picks the step that fits the
 * current state.
 */
#include "Layout/Stream/PromiseSink.h"

#include <algorithm>
#include <utility>

#include "Layout/Base/LayoutException.h"

namespace flx::Layout {
namespace {

// Where the elements of a block's header keep what is filled in later.
constexpr std::size_t MoveIndex() { return 1; }
// TransInit records a move of two units, a reference position of three and a nesting of one. So
// unit 1 holds the move, unit 2 the reference type and units 3 and 4 the rectangle. These indexes
// and that order must change together.
constexpr std::size_t RefTypeIndex() { return 2; }
constexpr std::size_t RefRectIndex() { return 3; }

}  // namespace

ContentBlock::ContentBlock(PromiseStream& stream, BlockIndex handle)
    : m_promise_stream(&stream), mp_base_stream(&stream), m_handle(handle) {}

void ContentBlock::Open(std::uint32_t sequence_number) {
  m_sequence_number = sequence_number;
  // A reused block may still point at the stream that UpdateBaseStream found for it last time.
  mp_base_stream = m_promise_stream;
  TransitionState(eInit);
}

void ContentBlock::SetPreMove(Point pos) {
  // The same move may be set again, but not another one, since the header may have been handed on
  // with the first.
  if (m_pre_move.IsKnown()) {
    FLX_LAYOUT_CHECK(pos == m_pre_move.m_value);
    return;
  }
  m_pre_move = {pos, {true, true}};
  CheckPreMove();
}

void ContentBlock::SetPreMove(Direction d, std::int32_t pos) {
  if (m_pre_move.m_known[d]) {
    FLX_LAYOUT_CHECK(pos == m_pre_move.m_value[d]);
    return;
  }
  // The directions may come apart: x = 100 alone changes no state, and y = 40 later completes the
  // move and starts the transition.
  m_pre_move.m_value[d] = pos;
  m_pre_move.m_known[d] = true;
  CheckPreMove();
}

void ContentBlock::CheckPreMove() {
  FLX_LAYOUT_CHECK(m_state == eWaitingOnChild || m_state == eWaitingOnPreMove);
  if (m_pre_move.IsKnown()) TransitionState(ePreMoveKnown);
}

// Starts no transition. The last value counts, as TransComplete is the first to use it.
void ContentBlock::SetPostMove(Direction d, std::int32_t distance) {
  m_post_move.m_value[d] = distance;
  m_post_move.m_known[d] = true;
}

void ContentBlock::SetReferenceEnum(InternalRefPos reference_type) {
  // The header goes when the block's content is handed on, so the type has to be set before that.
  FLX_LAYOUT_CHECK(m_block_header.IsValid());
  std::int32_t& type =
      m_promise_stream->GetBuffer(m_block_header).GetStream()[RefTypeIndex()].m_op_and_int.m_int;
  FLX_CHECK_WITH_TEXT(
      LayoutAssertException, type == static_cast<std::int32_t>(InternalRefPos::eUnspecified),
      "(pre_sink.m_stream[RefTypeIndex()].m_op_and_int.m_int == InternalRefPos::eUnspecified)",
      "The reference type of a content block is set already");
  type = static_cast<std::int32_t>(reference_type);
}

iContentHandler& ContentBlock::GetBackground() {
  // As long as there is a header, what is added to it comes before the block's content and is
  // painted beneath it. Later it simply joins the content.
  if (!m_block_header.IsValid()) return *this;
  return m_promise_stream->GetBuffer(m_block_header);
}

void ContentBlock::AttachDependent(BlockIndex handle) {
  FLX_LAYOUT_CHECK(handle != m_handle);
  // A block waits for one child at a time. The next can come once this one is complete, detached
  // or discarded.
  FLX_LAYOUT_CHECK(!m_child.IsValid());
  FLX_LAYOUT_CHECK(m_state != eWaitingOnChild && m_state < eComplete);
  ContentBlock& child = m_promise_stream->GetBlock(handle);
  child.AttachToParent(m_handle);
  // A child that was complete beforehand has handed its content on in AttachToParent, so there is
  // nothing to wait for.
  if (child.m_state >= eComplete) {
    child.m_parent = {};
    return;
  }
  m_child = handle;
  TransitionState(eChildAttached);
  FLX_LAYOUT_CHECK(m_state == eWaitingOnChild);
}

void ContentBlock::AttachToParent(BlockIndex parent) {
  FLX_LAYOUT_CHECK(!m_parent.IsValid());
  // Blocks that NewBlock made without a parent have eBaseStream here and can't be attached.
  FLX_LAYOUT_CHECK(m_max_base_target == ePreBuffer);
  m_parent = parent;
  m_max_base_target = eBaseStream;
  TransitionState(eAttachToParent);
}

void ContentBlock::DetachFromParent() {
  // Refused once the child's content has left its own buffers. After a detachment the block can be
  // attached again.
  SetMaxTarget(ePreBuffer);
  TellParent();
  m_parent = {};
}

// That it needn't wait for this block any longer.
void ContentBlock::TellParent() {
  // TellParent needs the link, so callers cut m_parent afterwards.
  if (!m_parent.IsValid() || Parent().m_child != m_handle) return;
  Parent().m_child = {};
  Parent().TransitionState(eChildComplete);
}

// The order matters: a flush does nothing while the block waits for its move, and the move can't
// settle a child that is still attached.
void ContentBlock::FinalizeContent() {
  if (m_state == eWaitingOnChild) {
    FLX_LAYOUT_CHECK(m_child.IsValid());
    m_promise_stream->GetBlock(m_child).DetachFromParent();
    FLX_LAYOUT_CHECK(m_state != eWaitingOnChild);
  }
  if (m_state == eWaitingOnPreMove) {
    // A direction that was never set counts with the value it has, 0 from the start.
    m_pre_move.m_known = {true, true};
    TransitionState(ePreMoveKnown);
  }
  if (m_state < eComplete) {
    m_post_move.m_known = {true, true};
    TransitionState(eFlush);
  }
}

void ContentBlock::Release() {
  FinalizeContent();
  // A vacant block gets through here as well and is left as it is.
  FLX_LAYOUT_CHECK(m_state >= eComplete);
  if (m_state == eComplete) TransitionState(eRelease);
  FLX_LAYOUT_CHECK(m_state == eVacant);
}

void ContentBlock::Discard() {
  if (m_state == eVacant) return;
  // The parent goes on first and passes on what it held back. Content still in this block's
  // buffers is then lost.
  TellParent();
  TransitionState(eDiscard);
}

void ContentBlock::SetMaxTarget(Target target) {
  // Content that was handed on can't be called back, so the limit may not fall below the target in
  // use.
  FLX_LAYOUT_CHECK(m_base_target <= target);
  m_max_base_target = target;
}

void ContentBlock::SetSelfTarget(Target target) {
  FLX_LAYOUT_CHECK(target == ePostBuffer || m_base_target >= target);
  m_self_target = target;
}

iContentHandler& ContentBlock::GetBaseTarget() {
  return m_parent.IsValid() ? Parent().GetBaseTarget() : *mp_base_stream;
}

ContentBlock& ContentBlock::Parent() {
  FLX_LAYOUT_CHECK(m_parent.IsValid());
  return m_promise_stream->GetBlock(m_parent);
}

iContentHandler& ContentBlock::ChooseStream(Target target) {
  switch (target) {
    case ePreBuffer:
      FLX_LAYOUT_CHECK(m_pre_buffer.IsValid());
      return m_promise_stream->GetBuffer(m_pre_buffer);
    case ePostBuffer:
      FLX_LAYOUT_CHECK(m_post_buffer.IsValid());
      return m_promise_stream->GetBuffer(m_post_buffer);
    case eParentTarget:
      // The parent's base target, not its self target: that one is the post buffer while it waits,
      // and the child's content has to come before it.
      return Parent().ChooseStream(Parent().m_base_target);
    case eBaseStream:
      return *mp_base_stream;
    default:
      // A negated string is false, so this check fails and shows the text.
      FLX_LAYOUT_CHECK(!"Bad base target value");
      return *mp_base_stream;
  }
}

void ContentBlock::TransitionState(Transition trans) {
  if (trans == eDiscard) {
    m_state = TransClear();
    return;
  }
  switch (m_state) {
    case eWaitingOnPreMove:
      if (trans == ePreMoveKnown) {
        m_state = TransPreMoveKnown();
      } else if (trans == eChildAttached) {
        m_state = TransCreatePostBuffer();
      } else {
        FLX_LAYOUT_CHECK(trans == eUnspecified || trans == eAttachToParent || trans == eFlush);
      }
      break;
    case eWaitingOnChild:
      if (trans == eChildComplete) {
        m_state = TransChildComplete();
      } else if (trans == ePreMoveKnown) {
        m_state = TransPreMoveKnown();
      } else {
        FLX_LAYOUT_CHECK(trans == eUnspecified);
      }
      break;
    case eWaitingOnFlush:
      if (trans == eChildAttached) m_state = TransCreatePostBuffer();
      // What is there already comes before what the parent adds from now on.
      if (trans == eAttachToParent) m_state = TransFlushPreStream();
      // Without a known post move the flush changes nothing, which is why FinalizeContent marks it
      // as known first.
      if (trans == eFlush && m_post_move.IsKnown()) m_state = TransComplete();
      break;
    case eComplete:
      if (trans == eAttachToParent) {
        m_state = TransFlushPreStream();
      } else if (trans == eRelease) {
        m_state = TransClear();
        // Leaves early, so that vacancy isn't taken for the highest state reached.
        return;
      } else {
        FLX_LAYOUT_CHECK(trans == eFlush || trans == eUnspecified);
      }
      break;
    case eVacant:
      if (trans == eInit) {
        m_state = TransCreatePreBuffer();
      } else {
        FLX_LAYOUT_CHECK(trans == eUnspecified);
      }
      return;
  }
  m_highest_state = std::max(m_highest_state, m_state);
}

ContentBlock::State ContentBlock::TransCreatePreBuffer() {
  FLX_LAYOUT_CHECK(!m_pre_buffer.IsValid());
  FLX_LAYOUT_CHECK(!m_block_header.IsValid());
  m_block_header = m_promise_stream->GetNewBuffer();
  m_pre_buffer = m_promise_stream->GetNewBuffer();
  return TransInit();
}

ContentBlock::State ContentBlock::TransInit() {
  FLX_LAYOUT_CHECK(m_state == eVacant);
  m_max_base_target = m_self_target = m_base_target = ePreBuffer;
  m_highest_state = eWaitingOnPreMove;
  ContentBufferSink& header = m_promise_stream->GetBuffer(m_block_header);
  // Placeholders, filled in through the indexes above. They count from the start, so the buffer
  // must be empty.
  header.MoveBy(0, 0);
  header.AddRefPosition(InternalRefPos::eUnspecified, {});
  header.ChangeNesting(1);
  return eWaitingOnPreMove;
}

ContentBlock::State ContentBlock::TransCreatePostBuffer() {
  FLX_LAYOUT_CHECK(!m_post_buffer.IsValid());
  m_post_buffer = m_promise_stream->GetNewBuffer();
  SetSelfTarget(ePostBuffer);
  return eWaitingOnChild;
}

ContentBlock::State ContentBlock::TransPreMoveKnown() {
  FLX_LAYOUT_CHECK(m_block_header.IsValid());
  m_promise_stream->GetBuffer(m_block_header).GetStream()[MoveIndex()].m_point = m_pre_move.m_value;
  return TransFlushPreStream();
}

ContentBlock::State ContentBlock::TransFlushPreStream() {
  UpdateBaseStream();
  // Happens once for each opening, because AcceptChildBuffer makes the header's index invalid. A
  // block that may not write further yet keeps everything until a later call.
  if (m_base_target > ePreBuffer && m_block_header.IsValid()) {
    const PerSide<std::int32_t>& extents = m_shape.extents;
    StreamUnit* const rect = &m_promise_stream->GetBuffer(m_block_header).GetStream()[RefRectIndex()];
    // Extents are measured outwards from the block's origin: 10 to the left and 20 up put the
    // corner at (-10, -20).
    rect[0].m_point = {-extents.left, -extents.up};
    rect[1].m_point = {m_shape.Width(), m_shape.Height()};
    // The header goes first, since it moves the pen and opens the level that the content belongs
    // to.
    AcceptChildBuffer(m_block_header);
    AcceptChildBuffer(m_pre_buffer);
  }
  if (!m_post_buffer.IsValid()) {
    SetSelfTarget(m_base_target);
    return HasReachedCompletion() ? eComplete : eWaitingOnFlush;
  }
  FLX_LAYOUT_CHECK(!HasReachedCompletion());
  m_self_target = ePostBuffer;
  return eWaitingOnChild;
}

ContentBlock::State ContentBlock::TransChildComplete() {
  // The child's content is in place by now, so what was held back can follow it. This frees the
  // post buffer for the next child.
  AcceptChildBuffer(m_post_buffer);
  SetSelfTarget(m_base_target);
  return m_pre_move.IsKnown() ? eWaitingOnFlush : eWaitingOnPreMove;
}

ContentBlock::State ContentBlock::TransComplete() {
  if (!HasReachedCompletion()) {
    // Closes the level that the header opened. This has to come before TellParent, which makes the
    // parent pass on what follows this block.
    ChangeNesting(-1);
    MoveBy(m_post_move.m_value.x, m_post_move.m_value.y);
  }
  TellParent();
  m_parent = {};
  return eComplete;
}

ContentBlock::State ContentBlock::TransClear() {
  // The child outlives this block, so its link to a handle that may be reused is cut.
  if (m_child.IsValid()) m_promise_stream->GetBlock(m_child).m_parent = {};
  FreeBuffer(m_post_buffer);
  FreeBuffer(m_pre_buffer);
  FreeBuffer(m_block_header);
  m_shape = {};
  m_pre_move = m_post_move = {};
  m_self_target = m_base_target = m_max_base_target = eNoTarget;
  m_parent = m_child = {};
  m_promise_stream->MarkBlockAsFree(m_handle);
  return eVacant;
}

void ContentBlock::UpdateBaseStream() {
  FLX_LAYOUT_CHECK(m_base_target <= m_max_base_target);
  if (m_base_target == ePreBuffer) {
    // The move is part of the header, so nothing may leave before it is known.
    if (m_max_base_target < eParentTarget || !m_pre_move.IsKnown()) return;
    m_base_target = eParentTarget;
  }
  if (m_base_target == eParentTarget && m_max_base_target != eParentTarget &&
      (!m_parent.IsValid() || Parent().m_base_target >= eBaseStream)) {
    // A block without a parent keeps its own stream. A child takes the one its topmost ancestor
    // uses and can then write without going through the parents.
    mp_base_stream = &GetBaseTarget();
    m_base_target = eBaseStream;
  }
  if (m_base_target == eParentTarget) FLX_LAYOUT_CHECK(m_parent.IsValid());
}

// Hands one of the block's own buffers on to where its content goes now. The parents' buffers take the units
// over, so that deep and dense pages need few buffers.
void ContentBlock::AcceptChildBuffer(BufferIndex& buffer) {
  FLX_LAYOUT_CHECK(buffer.IsValid());
  ContentBlock* receiver = this;
  while (receiver->m_base_target == eParentTarget) receiver = &receiver->Parent();
  std::vector<StreamUnit>& units = m_promise_stream->GetBuffer(buffer).GetStream();
  if (receiver->m_base_target == eBaseStream) {
    receiver->mp_base_stream->AddElements(units);
  } else {
    FLX_LAYOUT_CHECK(receiver->m_pre_buffer.IsValid());
    ContentBufferSink& target = m_promise_stream->GetBuffer(receiver->m_pre_buffer);
    if (target.GetStream().empty()) {
      // Swapping spares the copy when the receiver is empty. The old, empty vector goes back to
      // the pool.
      target.GetStream().swap(units);
    } else {
      target.AddElements(units);
    }
  }
  FreeBuffer(buffer);
}

void ContentBlock::FreeBuffer(BufferIndex& buffer) {
  if (!buffer.IsValid()) return;
  m_promise_stream->GetBuffer(buffer).GetStream().clear();
  // The exchange also makes the caller's index invalid, so a buffer isn't freed twice.
  m_promise_stream->MarkBufferAsFree(std::exchange(buffer, {}));
}

BlockIndex PromiseStream::OpenBlock() {
  BlockIndex index{static_cast<std::uint32_t>(m_blocks.size())};
  if (m_free_blocks.empty()) {
    m_blocks.emplace_back(*this, index);
  } else {
    index = m_free_blocks.back();
    m_free_blocks.pop_back();
  }
  // The number rises with each opening, even when a handle is reused.
  GetBlock(index).Open(++m_sequence_number);
  return index;
}

BlockIndex PromiseStream::NewBlock(BlockIndex parent) {
  const BlockIndex index = OpenBlock();
  if (parent.IsValid()) {
    // The parent waits from here on and may not be waiting for another child already.
    GetBlock(parent).AttachDependent(index);
  } else {
    GetBlock(index).SetMaxTarget(ContentBlock::eBaseStream);
  }
  return index;
}

BufferIndex PromiseStream::GetNewBuffer() {
  if (!m_free_buffers.empty()) {
    const BufferIndex index = m_free_buffers.back();
    m_free_buffers.pop_back();
    return index;
  }
  // More at once means that the layout has run wild.
  FLX_LAYOUT_CHECK(m_buffer_pool.size() < 100000);
  m_buffer_pool.emplace_back();
  return {static_cast<std::uint32_t>(m_buffer_pool.size() - 1)};
}

void PromiseStream::MarkBufferAsFree(BufferIndex block) {
  if (!block.IsValid()) return;
  // GetNewBuffer hands buffers out without clearing them, so they must come back empty.
  FLX_LAYOUT_CHECK(m_buffer_pool[block.m_val].GetStream().size() == 0);
  m_free_buffers.push_back(block);
}

// Appends copies and leaves the block as it is. Returns how many units were added; content that
// the block has handed on already isn't among them.
std::size_t CollectBlockUnits(PromiseStream& stream, BlockIndex block, std::vector<StreamUnit>& units) {
  const std::size_t old_size = units.size();
  for (const BufferIndex buffer : stream.GetBlock(block).GetBuffers()) {
    if (!buffer.IsValid()) continue;
    const std::vector<StreamUnit>& content = stream.GetBuffer(buffer).GetStream();
    units.insert(units.end(), content.begin(), content.end());
  }
  return units.size() - old_size;
}

void AddObstructingBlock(iContentHandler& handler, std::uint64_t id, PromiseStream& stream,
                         BlockIndex block) {
  std::vector<StreamUnit> units;
  // Without a valid block the handler still gets the id, with no units. The units live until this
  // call ends, so a handler that needs them longer must copy them.
  if (block.IsValid()) CollectBlockUnits(stream, block, units);
  handler.AddObstructingElements(id, units);
}

}  // namespace flx::Layout
