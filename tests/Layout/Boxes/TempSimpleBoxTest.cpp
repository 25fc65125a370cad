/*
 * Lays out boxes and pictures on pages of 400 by 400 points without margins. In most tests another
 * picture follows, and its place shows how much room the content before it took up. Tests with a
 * table of cases share one document, so each round ends by emptying the section; otherwise the
 * next round would start below the old content.
 */
#include "Layout/Boxes/TempSimpleBox.h"

#include <gtest/gtest.h>

#include <numbers>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

using TempSimpleBoxTest = PicturePages;

TEST_F(TempSimpleBoxTest, PlacesItsContent) {
  const struct {
    const char* name;
    BoxScalability scalability;
    ContentAlignment alignment;
    Point content, next;
  } cases[] = {
      {"begin", BoxSizeFixed, AlignmentBegin, {5, 7}, {0, 100}},
      {"middle", BoxSizeFixed, AlignmentMiddle, {47, 43}, {0, 100}},
      {"end", BoxSizeFixed, AlignmentEnd, {90, 80}, {0, 100}},
      {"inside on an odd page", BoxSizeFixed, AlignmentInside, {5, 7}, {0, 100}},
      {"the whole page", BoxExpandToFill, AlignmentEnd, {390, 380}, {}},
      {"contents smaller than the box", BoxExpandToContents, AlignmentEnd, {90, 80}, {0, 100}},
  };
  DocumentSection& section = m_document.CurrentSection();
  for (const auto& c : cases) {
    SimpleBox& box = section.AddBox();
    box.SetWidth(100);
    box.SetHeight(100);
    // The padding leaves 95 by 93 points for a picture of 10 by 20. In the middle it lands at 5 +
    // 85 / 2 = 47.5 and 7 + 73 / 2 = 43.5, which the integer division below cuts to 47 and 43.
    box.SetInnerPaddingLeft(5);
    box.SetInnerPaddingTop(7);
    box.SetHorizontalScalability(c.scalability);
    box.SetVerticalScalability(c.scalability);
    box.SetHorizontalJustification(c.alignment);
    box.SetVerticalJustification(c.alignment);
    AddImage(box, 20);
    AddImage(section, 10);

    const PageRecorder recorder = Paginate();
    // A box that fills the page leaves no room below it, so the picture after it needs a second
    // page.
    ASSERT_EQ(recorder.pages.size(), c.scalability == BoxExpandToFill ? 2u : 1u) << c.name;
    const Rect& content = recorder.pages[0].images.at(0);
    EXPECT_EQ((Point{content.x / 40, content.y / 40}), c.content) << c.name;
    EXPECT_EQ(recorder.pages.back().images.back().Origin(), c.next * 40) << c.name;
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

TEST_F(TempSimpleBoxTest, GrowsAndGoesOnWithItsContent) {
  SimpleBox& box = m_document.CurrentSection().AddBox();
  box.SetHeight(300);
  box.SetVerticalScalability(BoxExpandToContents);
  SimpleGroup& group = box.AddGroup();
  // A page holds one picture of 250, so the box goes on over three pages.
  for (int i = 0; i < 3; ++i) AddImage(group, 250);
  AddImage(m_document.CurrentSection(), 10);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 3u);
  // Its own height isn't asked for again.
  EXPECT_EQ(recorder.pages[2].images.at(1).y, 250 * 40);
}

TEST_F(TempSimpleBoxTest, GrowsDownWhenItHangsFromItsPlace) {
  SimpleGroup& group = m_document.CurrentSection().AddGroup();
  group.SetHorizontalPlacement(SeriesPlacementBaseline);
  group.SetVerticalPlacement(SeriesPlacementBaseline);
  for (const BoxScalability scalability : {BoxSizeFixed, BoxExpandToContents}) {
    SimpleBox& box = group.AddBox();
    // A reach of -20 upwards puts the top edge 20 below the box's place. With the bottom edge at
    // 50, the box is 30 high.
    box.SetSize(eUpDir, -20);
    box.SetSize(eDownDir, 50);
    box.SetVerticalScalability(scalability);
    // 80 is more than the 30 that the box has. If it grew upwards, its picture would begin higher
    // than the one in the fixed box.
    AddImage(box, scalability == BoxSizeFixed ? 10 : 80);
  }
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.at(0).images.size(), 2u);
  EXPECT_EQ(recorder.pages[0].images[0].y, recorder.pages[0].images[1].y);
}

TEST_F(TempSimpleBoxTest, CutsOffWhatAFixedHeightDoesntHold) {
  SimpleBox& box = m_document.CurrentSection().AddBox();
  box.SetHeight(100);
  SimpleGroup& group = box.AddGroup();
  for (int i = 0; i < 3; ++i) AddImage(group, 80);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 1u);
  // The second picture would end at 160, so it is dropped, not moved to another page.
  EXPECT_EQ(recorder.pages[0].images.size(), 1u);
}

TEST_F(TempSimpleBoxTest, TurnsPicturesAboutTheirMiddle) {
  const struct {
    const char* name;
    // In radians and clockwise: a quarter turn takes the top left corner to the top right of a
    // space 20 wide and 40 high.
    double rotation;
    // Mirrored across and turned by half, a picture is flipped from top to bottom and begins at
    // the bottom left, 0,20.
    PerAxis<bool> is_mirrored;
    // Of the corner with which the picture begins.
    Point corner;
    std::int32_t height;
  } cases[] = {
      {"upright", 0, {}, {0, 0}, 20},
      {"mirrored", 0, {true, false}, {40, 0}, 20},
      {"mirrored and upside down", std::numbers::pi, {true, false}, {0, 20}, 20},
      {"on its side", std::numbers::pi / 2, {}, {20, 0}, 40},
  };
  DocumentSection& section = m_document.CurrentSection();
  for (const auto& c : cases) {
    SimpleImage& image = section.AddImage();
    image.SetImageWidth(40);
    image.SetImageHeight(20);
    image.SetTurn(c.rotation, c.is_mirrored);
    AddImage(section, 10);
    const PageRecorder recorder = Paginate();
    EXPECT_EQ(recorder.pages.at(0).images.at(0).Origin(), c.corner * 40) << c.name;
    EXPECT_EQ(recorder.pages[0].images.at(1).y, c.height * 40) << c.name;
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

TEST_F(TempSimpleBoxTest, PictureSizesAreTwips) {
  AddImage(m_document.CurrentSection(), 0, 100.03);
  AddImage(m_document.CurrentSection(), 10);
  const PageRecorder recorder = Paginate();
  // 100.03 * 20 rounds to 2001 twips, which are 4002 units; rounding straight to units would give
  // 4001. A picture without height is still painted.
  EXPECT_EQ(recorder.pages.at(0).images.at(0), (Rect{0, 0, 4002, 0}));
}

}  // namespace
}  // namespace flx::Layout
