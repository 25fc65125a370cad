/*
 * Paginates small documents with drawn elements and checks where their lines and words land on the
 * recorded page. One test sets an element into a line of text, the other sets one directly into a
 * section and varies its margins. Pages are read after Paginate has succeeded, because that call
 * fills the recorder.
 */
#include "Layout/Floats/MutableFixedContentElement.h"

#include <gtest/gtest.h>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

TEST(FixedContent, TakesUpWhatItDraws) {
  SimpleFlowDocument document;
  SimpleParagraph& paragraph = document.AddParagraph();
  paragraph.AddTextRun("a");
  SimpleFixedContentElement& element = paragraph.AddFixedContentElement();
  // 20 points above the baseline, and the pen stays there.
  element.GetContentHandler().MoveBy(0, -800);
  // The pen ends 2000 units further right, and the text after the element goes on from there, back
  // on the baseline.
  element.GetContentHandler().LineBy(2000, 0);
  SimpleBox& box = element.AddBox();
  box.SetWidth(50);
  box.SetHeight(20);
  box.AddGroup().AddParagraph().AddTextRun("on it");
  paragraph.AddTextRun("b");
  PageRecorder recorder;
  RunInfo run_info;
  ASSERT_TRUE(document.Paginate(SimpleSectionDescription(), recorder, run_info));

  const PageRecorder::Page& page = recorder.pages.at(0);
  ASSERT_EQ(page.Text(), "a on it b");
  ASSERT_EQ(page.lines.size(), 1u);
  // The words are "a", "on", "it" and "b": 0 and 3 belong to the paragraph, 1 and 2 to the box.
  const Point start = page.lines[0].from, baseline = page.words[0].position;
  EXPECT_EQ(start.y, baseline.y - 800);
  EXPECT_EQ(page.words[3].position, Point({start.x + 2000, baseline.y}));
  EXPECT_EQ(page.words[1].position.x, start.x);
  // The box is 20 points high and starts at the pen, 800 units up, so its text hangs between the
  // drawn line and the baseline.
  EXPECT_LT(page.words[1].position.y, baseline.y);
  EXPECT_GT(page.words[1].position.y, start.y);
}

TEST(FixedContent, KeepsItsMargins) {
  const struct {
    PerSide<std::int32_t> margins;  // in points
    std::int32_t distance;
  } cases[] = {{{}, 0}, {{10, 5, 10, 5}, 10}, {{10, 0, 10, 0}, 0}};  // both sums must be set
  for (const auto& c : cases) {
    SimpleFlowDocument document;
    SimpleFixedContentElement& element = document.CurrentSection().AddFixedContentElement();
    for (const Direction side : s_all_sides) element.SetMargin(side, c.margins[side] * 40);
    element.GetContentHandler().LineBy(400, 0);
    PageRecorder recorder;
    RunInfo run_info;
    ASSERT_TRUE(document.Paginate(SimpleSectionDescription(), recorder, run_info));
    const PageRecorder::Page& page = recorder.pages.at(0);
    // The line begins at the element's left edge, so its x is the margin that took effect: 400
    // units in the second case, but 0 in the third, where top and bottom add up to nothing.
    EXPECT_EQ(page.lines.at(0).from.x, c.distance * 40);
  }
}

}  // namespace
}  // namespace flx::Layout
