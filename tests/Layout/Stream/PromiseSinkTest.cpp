/*
 * Checks that blocks of drawing, placed and filled at different times, come out as one stream in
 * which the move of a block precedes its content. A block holds its content back until its move is
 * known in both directions and, if it is a child, until its parent is placed too. A Log at the end
 * of the stream turns the calls into text. The last test draws random trees of blocks and builds
 * the text that should result alongside.
 */
#include "Layout/Stream/PromiseSink.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "Common/Exception.h"

namespace flx::Layout {
namespace {

// Writes the calls down.
class Log : public NullContentStream {
public:
  std::string text;

  void MoveBy(std::int32_t dx, std::int32_t dy) override {
    text += "(" + std::to_string(dx) + "," + std::to_string(dy) + ")";
  }
  void AddComment(std::string_view comment) override { text += comment; }
  void ChangeNesting(std::int32_t change) override { text += change > 0 ? "[" : "]"; }
  void AddRefPosition(InternalRefPos type, const Rect& rect) override {
    if (type != InternalRefPos::eUnspecified) text += "ref" + std::to_string(static_cast<int>(type));
    if (rect.width != 0) text += "w" + std::to_string(rect.width);
  }
};

// Gives the text of the failed condition, or an empty string if nothing was thrown.
std::string ConditionOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const Common::Exception& e) {
    return e.GetCondition();
  }
  return "";
}

TEST(PromiseStream, WritesARootBlockStraightThrough) {
  Log log;
  PromiseStream stream(log);
  ContentBlock& block = stream.GetBlock(stream.NewBlock());
  block.AddComment("early ");
  block.SetReferenceEnum(InternalRefPos::eParagraph);
  block.GetShape().extents = {10, 5, 30, 5};
  // Added after the text and yet written ahead of it, since a background has to lie below.
  block.GetBackground().AddComment("below ");
  EXPECT_EQ(log.text, "");
  // One direction isn't enough: the move is written as a single pair, so the block waits for the
  // other.
  block.SetPreMove(eLeftDir, 10);
  EXPECT_EQ(log.text, "");
  block.SetPreMove(eDownDir, 20);
  EXPECT_EQ(log.text, "(10,20)ref6w40[below early ");
  block.AddComment("late");
  block.SetPostMove(eUpDir, -20);
  block.Release();
  EXPECT_EQ(log.text, "(10,20)ref6w40[below early late](0,-20)");
}

TEST(PromiseStream, HoldsBackTheChildUntilTheParentIsPlaced) {
  Log log;
  PromiseStream stream(log);
  ContentBlock& parent = stream.GetBlock(stream.NewBlock());
  parent.AddComment("a");
  ContentBlock& child = stream.GetBlock(stream.NewBlock(parent.GetHandle()));
  child.AddComment("b");
  // Comes after the child's content, though the child isn't complete.
  parent.AddComment("d");
  child.SetPreMove({1, 2});
  child.AddComment("c");
  EXPECT_EQ(log.text, "");
  // The child has its move already, so placing the parent lets both out. Only "d" stays back, as
  // it belongs behind the end of the child, which is still open.
  parent.SetPreMove({3, 4});
  EXPECT_EQ(log.text, "(3,4)[a(1,2)[bc");
  child.Release();
  parent.AddComment("e");
  parent.Release();
  EXPECT_EQ(log.text, "(3,4)[a(1,2)[bc](0,0)de](0,0)");
}

TEST(PromiseStream, SendsChildrenWhereTheirParentGoes) {
  Log log, other;
  PromiseStream stream(log);
  ContentBlock& parent = stream.GetBlock(stream.OpenBlock());
  parent.SetBaseStream(other);
  parent.SetMaxTarget(ContentBlock::eBaseStream);
  parent.SetPreMove({0, 0});
  ContentBlock& child = stream.GetBlock(stream.OpenBlock());
  child.SetPreMove({0, 0});
  child.FinalizeContent();
  // The child learns only here where to go, though its content is finished. It follows the parent
  // to the other stream, and the log given to the constructor gets nothing.
  parent.AttachDependent(child.GetHandle());
  EXPECT_EQ(other.text, "(0,0)[(0,0)[](0,0)");
  EXPECT_EQ(log.text, "");
}

TEST(PromiseStream, RefusesMisuse) {
  NullContentStream target;
  PromiseStream stream(target);
  const BlockIndex index = stream.NewBlock();
  ContentBlock& block = stream.GetBlock(index);
  EXPECT_EQ(ConditionOf([&] { block.AttachDependent(index); }), "(handle != m_handle)");
  const BlockIndex child = stream.NewBlock(index);
  EXPECT_EQ(ConditionOf([&] { stream.NewBlock(index); }), "(!m_child.IsValid())");
  block.SetReferenceEnum(InternalRefPos::eParagraph);
  EXPECT_NE(ConditionOf([&] { block.SetReferenceEnum(InternalRefPos::eParagraph); }), "");

  // Whatever is missing is 0 at the release, and the child is on its own again.
  block.Release();
  EXPECT_EQ(block.GetState(), ContentBlock::eVacant);
  EXPECT_FALSE(stream.GetBlock(child).GetParent().IsValid());
  stream.GetBlock(child).Discard();
  EXPECT_EQ(stream.GetBlock(child).GetState(), ContentBlock::eVacant);
}

TEST(PromiseStreamHostile, EndsWhenLayoutRunsWild) {
  PromiseStream stream;
  // This many buffers must still be granted. The next one is refused, which ends a layout that
  // never stops asking.
  for (int i = 0; i < 100000; ++i) stream.GetNewBuffer();
  EXPECT_THROW(stream.GetNewBuffer(), Common::Exception);
}

// Blocks are placed early or late, and attached while they are drawn or afterwards. The output must be that
// of somebody who knew everything in time.
class RandomTree {
public:
  explicit RandomTree(unsigned seed) : m_random(seed), m_stream(m_actual) {}

  void Check() {
    const std::string expected = Draw(m_stream.NewBlock(), 0);
    ASSERT_EQ(m_actual.text, expected);
  }

private:
  int Pick(int count) { return static_cast<int>(m_random() % static_cast<unsigned>(count)); }

  // Returns what should come out. Completes the block, and releases it unless the caller still attaches it.
  std::string Draw(BlockIndex index, int depth, bool keep = false) {
    // The reference is used again after the recursion has made further blocks, so it relies on
    // blocks staying where they are.
    ContentBlock& block = m_stream.GetBlock(index);
    const Point place{Pick(100), Pick(100)};
    const std::string header = "(" + std::to_string(place.x) + "," + std::to_string(place.y) + ")[";
    std::string content;
    const int step_count = Pick(6);
    // From 0 to 7, against at most 5 steps, so a block is often placed only after its content.
    // With 3 steps, a value of 5 places it behind the loop.
    const int placing_step = Pick(8);
    for (int i = 0; i < step_count; ++i) {
      if (i == placing_step) block.SetPreMove(place);
      content += AddWord(block);
      // Half of the steps make a child. At 2.5 steps on average that is 1.25 children per block,
      // so it takes the depth limit to end the recursion.
      if (depth == 6 || Pick(2)) continue;
      if (Pick(2)) {
        // While the block waits, its own content still comes behind.
        const BlockIndex child = m_stream.NewBlock(index);
        const std::string word = AddWord(block);
        // The word was written before the child was drawn, but is expected behind it. Draw also
        // releases the child, without which the parent couldn't have another one.
        content += Draw(child, depth + 1) + word;
      } else {
        const BlockIndex child = m_stream.OpenBlock();
        // Kept, because the child has to be complete but not yet released when it is attached. Its
        // release follows right after.
        content += Draw(child, depth + 1, true);
        block.AttachDependent(child);
        m_stream.GetBlock(child).Release();
      }
    }
    if (placing_step >= step_count) block.SetPreMove(place);
    keep ? block.FinalizeContent() : block.Release();
    return header + content + "](0,0)";
  }

  std::string AddWord(ContentBlock& block) {
    const std::string word = std::to_string(++m_word_count) + " ";
    block.AddComment(word);
    return word;
  }

  // The log is declared before the stream that writes to it, so it is constructed first and
  // destroyed last.
  std::mt19937 m_random;
  Log m_actual;
  PromiseStream m_stream;
  int m_word_count = 0;
};

TEST(PromiseStream, KeepsRandomTreesInOrder) {
  for (unsigned seed = 0; seed < 500 && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    RandomTree(seed).Check();
  }
}

}  // namespace
}  // namespace flx::Layout
