/*
 * Checks how a child box hands its drawing, its counts and its flags to the page that opened it.
 * The fixture begins a recorded page and opens the root content, into which the tests put children
 * with AddChild. A child that was taken over is no longer valid.
 */
#include "Layout/Engine/ResultBox.h"

#include <gtest/gtest.h>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/TestElements.h"
#include "Layout/Style/SimpleBoxBorder.h"

namespace flx::Layout {
namespace {

class ResultBoxTest : public testing::Test {
protected:
  ResultBoxTest() {
    pages.recorder.BeginPage(1000, 1000);
    page.OpenRootContent();
  }

  TestPages pages{{1000, 1000}};
  ResultBox page{pages.core.GetStream()};
};

TEST_F(ResultBoxTest, DrawsTheBackgroundFirstAndReturnsThePen) {
  SimpleBoxBorder borders;
  borders.SetBackground(s_black);
  ResultBox child = page.OpenChild();
  child.GetShape().extents = {0, 0, 50, 20};
  child.SetDecoration(&borders);
  child.Block().LineBy(7, 7);
  child.Block().MoveBy(-7, -7);
  child.PlaceAt(eRightDir, 100);
  // So far only the horizontal place is known, so the page leaves the child valid. The second
  // call, after the vertical place is set, takes it over.
  page.AddChild(child);
  EXPECT_TRUE(child.IsValid()) << "its height isn't known yet";
  child.PlaceAt(eDownDir, 200);
  page.AddChild(child);
  EXPECT_FALSE(child.IsValid());
  page.Release();
  pages.recorder.EndPage();

  const auto& lines = pages.recorder.pages[0].lines;
  ASSERT_EQ(lines.size(), 5u);
  EXPECT_EQ(lines[0].from, (Point{100, 200}));
  EXPECT_EQ(lines[0].to, (Point{150, 200}));
  EXPECT_EQ(lines[4].to, (Point{107, 207}));
}

TEST_F(ResultBoxTest, CountsWhatIsKept) {
  const struct {
    const char* name;
    ResultFlags flags;
    std::uint64_t taken;
  } cases[] = {{"kept", {}, 3}, {"nothing to see", eNoContent, 3}, {"refused", eCannotPlace, 0}};
  for (const auto& c : cases) {
    ResultBox child = page.OpenChild();
    child.CountTaken(3);
    child.Flags() = c.flags;
    child.SetPreMove({0, 0});
    page.AddChild(child);
    // The cases share one page, so this must also put the count back to zero, or the refused child
    // would seem to have left something.
    EXPECT_EQ(page.ResetTaken(), c.taken) << c.name;
    EXPECT_FALSE(child.IsValid()) << c.name;
  }
}

TEST_F(ResultBoxTest, RefusesWrongUse) {
  ResultBox child = page.OpenChild();
  child.SetPreMove({10, 20});
  // Repeating the same move is allowed; only a different one is refused, in either form of the
  // call.
  child.SetPreMove({10, 20});
  EXPECT_THROW(child.SetPreMove({10, 21}), LayoutAssertException);
  EXPECT_THROW(child.SetPreMove(eDownDir, 21), LayoutAssertException);
  EXPECT_THROW(child.TakeOverstackNext(), LayoutAssertException);
  EXPECT_THROW(child.SetCannotPlace({0, 0}), LayoutAssertException);
  EXPECT_THROW(child.OpenContent(), LayoutAssertException);
  EXPECT_THROW(page.AddChildContent(child), LayoutAssertException) << "incomplete";
  ResultBox moved = std::move(child);
  EXPECT_FALSE(child.IsValid());
  EXPECT_TRUE(moved.IsValid());
  moved.DiscardContent();
  moved.DiscardContent();
  EXPECT_THROW(moved.Block(), LayoutAssertException);
}

}  // namespace
}  // namespace flx::Layout
