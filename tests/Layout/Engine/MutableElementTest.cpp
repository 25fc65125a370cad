/*
 * Checks how working copies of elements are chained, cloned and swept, and what the pagination
 * context resolves or refuses. The fixture takes elements from the pools behind one context, and
 * the tests join them with SetSibling. The pools own them, so a reference holds only until a sweep
 * that doesn't reach its element.
 */
#include "Layout/Engine/MutableElement.h"

#include <gtest/gtest.h>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/TestElements.h"

namespace flx::Layout {
namespace {

class MutableElementTest : public testing::Test {
protected:
  iMutableElement& Make() { return context.Make<MutableTestText>(text, 0); }
  // A lambda without captures turns into the plain function pointer wanted here. The answer is the
  // text of the failed condition, so rewording an assertion breaks the comparisons below.
  std::string GetFailure(void (*fail)(iMutableElement&, iMutableElement&)) {
    try {
      fail(Make(), Make());
    } catch (const LayoutAssertException& e) {
      return e.GetCondition();
    }
    return "none";
  }

  // Declared before the pools and the context, as elements keep a reference to it and members are
  // destroyed in reverse order.
  const TestText text{{"word"}, 10};
  TestPages pages{{1000, 1000}};
  PaginationCtx context{pages.core};
};

TEST_F(MutableElementTest, WorkingCopiesShareTheRestOfTheDocument) {
  // Working copies look at the document until they are gone.
  static const TestText last({"c"}, 10);
  iMutableElement& a = Make();
  iMutableElement& b = Make();
  a.SetSibling(&b);
  b.SetSibling(&last);

  // Copies a and b, but not last: that one belongs to the document, so both chains end in it.
  const iMutableElement& copy = a.CloneMutablePart(context);
  EXPECT_NE(copy.ConstNext(), &b);
  EXPECT_EQ(copy.ConstNext()->ConstNext(), &last);
  EXPECT_EQ(copy.ConstNext()->TryMutable()->ConstPrev(), &copy);
  EXPECT_EQ(a.ConstNext(), &b);
  EXPECT_EQ(iMutableElement::CloneList(&last, context), &last);
  EXPECT_EQ(iMutableElement::CloneList(nullptr, context), nullptr);
}

TEST_F(MutableElementTest, RefusesTangledChains) {
  EXPECT_EQ(GetFailure([](iMutableElement& a, iMutableElement&) { a.SetSibling(&a); }), "(sibling != this)");
  // With b already behind a, putting a behind b would close a ring.
  EXPECT_EQ(GetFailure([](iMutableElement& a, iMutableElement& b) {
              a.SetSibling(&b);
              b.SetSibling(&a);
            }),
            "(!sibling->FindInChain(this))");
  iMutableElement& first = Make();
  iMutableElement& second = Make();
  first.SetSibling(&second);
  // An element can follow only one other, and second already follows first.
  EXPECT_THROW(Make().SetSibling(&second), LayoutAssertException);
  EXPECT_THROW(iMutableElement::CloneList(&second, context), LayoutAssertException);
  EXPECT_THROW(second.AsMutable(&Make(), context), LayoutAssertException);
  EXPECT_EQ(second.AsMutable(&first, context), &second);
}

TEST_F(MutableElementTest, SweepKeepsOnlyWhatTheChainNeeds) {
  iMutableElement& garbage = Make();
  iMutableElement& head = Make();
  garbage.SetSibling(&head);
  iMutableElement& inner = Make();
  auto& group = context.Make<MutableElementGroup>(MutableElementGroup::Series(), &inner);
  head.SetSibling(&group);
  for (int i = 0; i < 100; ++i) Make();

  // The 101 are garbage and the 100 loose elements. What stays is head, the group behind it and
  // inner, which is reached through the group alone.
  EXPECT_EQ(pages.core.GetPools().CollectGarbage(&head), 101 * sizeof(MutableTestText));
  EXPECT_EQ(pages.core.GetPools().NumUsed(), 3u);
  EXPECT_EQ(head.ConstPrev(), nullptr);
  EXPECT_TRUE(inner.IsValid());
  const std::size_t memory = pages.core.GetPools().GetMemoryUse();
  for (int i = 0; i < 100; ++i) Make();
  // The 100 new elements fit into the 101 slots just freed, so the pools needn't grow.
  EXPECT_EQ(pages.core.GetPools().GetMemoryUse(), memory);
  pages.core.GetPools().CollectGarbage(nullptr);
  EXPECT_EQ(pages.core.GetPools().NumUsed(), 0u);
}

TEST_F(MutableElementTest, RequestsKnowTheirPage) {
  pages.core.SetDisplayedPageNum(3);
  // Page 3 is odd and has its inside at the beginning of the line; page 4 has it at the end.
  EXPECT_EQ(context.ResolveAlignment(AlignmentInside), AlignmentBegin);
  EXPECT_EQ(context.ResolveAlignment(AlignmentOutside), AlignmentEnd);
  pages.core.SetDisplayedPageNum(4);
  EXPECT_EQ(context.ResolveAlignment(AlignmentInside), AlignmentEnd);
  EXPECT_EQ(context.ResolveAlignment(AlignmentMiddle), AlignmentMiddle);
  EXPECT_THROW(context.ResolveAlignment(eContentAlignmentInvalid), LayoutAssertException);
  EXPECT_THROW(pages.core.RefPosition(InternalRefPos::eNumValues), LayoutAssertException);
  while (context.depth < PaginationCtx::s_max_depth) context = context.GetNested();
  EXPECT_THROW(context.GetNested(), LayoutException);
}

}  // namespace
}  // namespace flx::Layout
