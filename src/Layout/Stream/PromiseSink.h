#pragma once
#include <array>
#include <deque>
#include <vector>

#include "Layout/Stream/ContentBufferSink.h"
#include "Layout/Stream/PassThroughContentHandler.h"

namespace flx::Layout {
class ContentBlock;
class PromiseStream;

// Names a block or a buffer of a promise stream.
template <class T>
struct PoolIndex {
  std::uint32_t m_val = ~0u;

  bool IsValid() const { return m_val != ~0u; }
  bool operator==(const PoolIndex&) const = default;
};
using BlockIndex = PoolIndex<ContentBlock>;
using BufferIndex = PoolIndex<ContentBufferSink>;

// A displacement whose axes become known one by one.
struct PromisedMove {
  Point m_value;
  PerAxis<bool> m_known;

  bool IsKnown() const { return m_known.horizontal && m_known.vertical; }
};

// The content of one box, held back until the box's place is known and its children are complete. Draw into
// it as into any handler. What comes out is: a move to the box's place, its reference rectangle, the content,
// with that of the children where they were attached, and the post-move.
class ContentBlock final : public PassThroughContentHandler {
public:
  enum State { eWaitingOnPreMove, eWaitingOnChild, eWaitingOnFlush, eComplete, eVacant };
  // Where content goes: into a buffer of the block, to whatever its parent's base target names, or to the
  // base stream.
  enum Target { eNoTarget, ePreBuffer, ePostBuffer, eParentTarget, eBaseStream };

  // For the stream, which keeps its blocks and uses them again.
  ContentBlock(PromiseStream& stream, BlockIndex handle);

  State GetState() const { return m_state; }
  BlockIndex GetHandle() const { return m_handle; }
  BlockIndex GetParent() const { return m_parent; }
  // The child that the block waits for.
  BlockIndex GetChild() const { return m_child; }
  std::uint32_t GetSequenceNumber() const { return m_sequence_number; }

  // What the box takes up. The extents also become the reference rectangle when the place is known.
  Shape& GetShape() { return m_shape; }
  const Shape& GetShape() const { return m_shape; }

  // From where the pen is when the content goes out to the box's origin. Can't change once both axes are
  // known, since the content may be out by then; the same value again is fine.
  const PromisedMove& GetPreMove() const { return m_pre_move; }
  void SetPreMove(Point move);
  void SetPreMove(Direction d, std::int32_t distance);
  // Away from where the content leaves the pen. (0, 0) unless set.
  const PromisedMove& GetPostMove() const { return m_post_move; }
  void SetPostMove(Direction d, std::int32_t distance);

  // For floats and borders that refer to this box. Once for a block, and before its place is known.
  void SetReferenceEnum(InternalRefPos reference_type);
  // What is drawn here lies below the content, also below that which is there already. Only until the place
  // is known; afterwards it is the block itself. Leave the pen where it was.
  iContentHandler& GetBackground();

  // Those with content that the block still holds, in its order; some aren't valid.
  std::array<BufferIndex, 3> GetBuffers() const { return {m_block_header, m_pre_buffer, m_post_buffer}; }

  // Attaches a child, whose content comes next. While it isn't complete, the block waits for it.
  void AttachDependent(BlockIndex child);
  // Completes the block. What isn't known yet is 0, and an incomplete child is detached.
  void FinalizeContent();
  // Completes the block and gives it back to the stream.
  void Release();
  // Gives the block back to the stream with all content that it still holds.
  void Discard();

  // How far the block may hand on its content by itself.
  void SetMaxTarget(Target target);
  // The stream that the content is on its way to: the promise stream, unless another handler takes its place.
  // Children go where their parent goes.
  iContentHandler& GetBaseTarget();
  void SetBaseStream(iContentHandler& stream) { mp_base_stream = &stream; }

  iContentHandler& GetTarget() override { return ChooseStream(m_self_target); }

private:
  friend class PromiseStream;
  enum Transition {
    eUnspecified,
    eInit,
    ePreMoveKnown,
    eChildAttached,
    eChildComplete,
    eAttachToParent = 6,
    eFlush,
    eRelease,
    eDiscard
  };

  void Open(std::uint32_t sequence_number);
  void CheckPreMove();
  void AttachToParent(BlockIndex parent);
  void DetachFromParent();
  void TellParent();
  void TransitionState(Transition trans);
  // Each of these returns the state that follows.
  State TransInit();
  State TransCreatePreBuffer();
  State TransCreatePostBuffer();
  State TransPreMoveKnown();
  State TransFlushPreStream();
  State TransChildComplete();
  State TransComplete();
  State TransClear();
  void UpdateBaseStream();
  void AcceptChildBuffer(BufferIndex& buffer);
  void FreeBuffer(BufferIndex& buffer);
  void SetSelfTarget(Target target);
  bool HasReachedCompletion() const { return m_highest_state >= eComplete; }
  iContentHandler& ChooseStream(Target target);
  ContentBlock& Parent();

  PromiseStream* m_promise_stream;
  iContentHandler* mp_base_stream;
  // In the order of their content. The header comes first, and can be changed until it goes out.
  BufferIndex m_block_header, m_pre_buffer, m_post_buffer;
  Shape m_shape;
  PromisedMove m_pre_move, m_post_move;
  BlockIndex m_parent, m_handle, m_child;
  State m_state = eVacant;
  State m_highest_state = eWaitingOnPreMove;
  Target m_self_target = eNoTarget;
  Target m_base_target = eNoTarget;
  Target m_max_base_target = eNoTarget;
  std::uint32_t m_sequence_number = 0;
};

// The content stream of one pagination: hands everything on to the caller's handler, and owns the blocks.
class PromiseStream final : public PassThroughContentHandler {
public:
  using PassThroughContentHandler::PassThroughContentHandler;
  PromiseStream(const PromiseStream&) = delete;
  PromiseStream& operator=(const PromiseStream&) = delete;

  // A block that keeps its content until it is attached to another one.
  BlockIndex OpenBlock();
  // A block that is attached to the parent, or whose content goes out as soon as its place is known.
  BlockIndex NewBlock(BlockIndex parent = {});
  // Stays where it is until the stream ends.
  ContentBlock& GetBlock(BlockIndex block) { return m_blocks[block.m_val]; }

  // An empty buffer, to be emptied again before it is given back.
  BufferIndex GetNewBuffer();
  void MarkBufferAsFree(BufferIndex buffer);
  ContentBufferSink& GetBuffer(BufferIndex buffer) { return m_buffer_pool[buffer.m_val]; }

private:
  friend class ContentBlock;
  void MarkBlockAsFree(BlockIndex block) { m_free_blocks.push_back(block); }

  // They never move, since callers and blocks hold references.
  std::deque<ContentBlock> m_blocks;
  std::deque<ContentBufferSink> m_buffer_pool;
  std::vector<BufferIndex> m_free_buffers;
  std::vector<BlockIndex> m_free_blocks;
  std::uint32_t m_sequence_number = 0;
};

// Appends the content that the block still holds, and returns its length.
std::size_t CollectBlockUnits(PromiseStream& stream, BlockIndex block, std::vector<StreamUnit>& units);
// Hands the content of a float to the handler as an obstacle. Without a block it is empty.
void AddObstructingBlock(iContentHandler& handler, std::uint64_t id, PromiseStream& stream, BlockIndex block);

}  // namespace flx::Layout
