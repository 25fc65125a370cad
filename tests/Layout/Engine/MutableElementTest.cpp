#include "Layout/Engine/MutableElement.h"

#include <gtest/gtest.h>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/TestElements.h"

namespace flx::Layout {
namespace {

class MutableElementTest : public testing::Test {
protected:
  NullElement& Make() { return context.Make<NullElement>(); }
  std::size_t NumUsed() { return pages.core.GetPools().GetPool<NullElement>().NumUsed(); }
  std::string GetFailure(void (*fail)(NullElement&, NullElement&)) {
    try {
      fail(Make(), Make());
    } catch (const LayoutAssertException& e) {
      return e.GetCondition();
    }
    return "none";
  }

  TestPages pages{{1000, 1000}};
  PaginationCtx context{pages.core};
};

TEST_F(MutableElementTest, WorkingCopiesShareTheRestOfTheDocument) {
  const TestText last({"c"}, 10), second({"b"}, 10);
  NullElement& a = Make();
  NullElement& b = Make();
  a.SetSibling(&b);
  b.SetSibling(&last);

  const iMutableElement& copy = a.CloneMutablePart(context);
  EXPECT_NE(copy.ConstNext(), &b);
  EXPECT_EQ(copy.ConstNext()->ConstNext(), &last);
  EXPECT_TRUE(iMutableElement::CheckChain(&copy));
  EXPECT_EQ(a.ConstNext(), &b);
  EXPECT_EQ(iMutableElement::CloneList(&last, context), &last);
  EXPECT_EQ(iMutableElement::CloneList(nullptr, context), nullptr);
}

TEST_F(MutableElementTest, RefusesTangledChains) {
  EXPECT_EQ(GetFailure([](NullElement& a, NullElement&) { a.SetSibling(&a); }), "(sibling != this)");
  EXPECT_EQ(GetFailure([](NullElement& a, NullElement& b) {
              a.SetSibling(&b);
              b.SetSibling(&a);
            }),
            "(!sibling->FindInChain(this))");
  NullElement& first = Make();
  NullElement& second = Make();
  first.SetSibling(&second);
  EXPECT_THROW(Make().SetSibling(&second), LayoutAssertException);
  EXPECT_THROW(iMutableElement::CloneList(&second, context), LayoutAssertException);
  auto& signal = context.Make<MutableSignal>(MutableSignal::SignalTab);
  second.SetSibling(&signal);
  EXPECT_EQ(signal.AsMutable(&second, context), &signal);
  EXPECT_THROW(signal.AsMutable(&first, context), LayoutAssertException);
}

TEST_F(MutableElementTest, SweepKeepsOnlyWhatTheChainNeeds) {
  NullElement& garbage = Make();
  NullElement& head = Make();
  garbage.SetSibling(&head);
  NullElement& inner = Make();
  auto& isolation = context.Make<FlowIsolationElement>(&inner);
  head.SetSibling(&isolation);
  for (int i = 0; i < 100; ++i) Make();

  EXPECT_EQ(pages.core.GetPools().CollectGarbage(&head), 101 * sizeof(NullElement));
  EXPECT_EQ(NumUsed(), 2u);
  EXPECT_EQ(head.ConstPrev(), nullptr);
  EXPECT_TRUE(inner.IsValid());
  const std::size_t memory = pages.core.GetPools().GetMemoryUse();
  for (int i = 0; i < 100; ++i) Make();
  EXPECT_EQ(pages.core.GetPools().GetMemoryUse(), memory);
  pages.core.GetPools().CollectGarbage(nullptr);
  EXPECT_EQ(pages.core.GetPools().NumUsed(), 0u);
}

TEST_F(MutableElementTest, SignalsAreNotPlaced) {
  ResultBox result(pages.core.GetStream());
  try {
    context.Make<MutableSignal>(MutableSignal::SignalTab).PlaceContent(context, result);
    FAIL();
  } catch (const LayoutAssertException& e) {
    EXPECT_EQ(e.GetMessage(), "Signal cannot be placed!");
  }
}

TEST_F(MutableElementTest, RequestsKnowTheirPage) {
  pages.core.SetDisplayedPageNum(3);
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
