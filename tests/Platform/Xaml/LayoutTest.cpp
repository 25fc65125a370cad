/*
 * Lays out small trees in an off-screen host and checks single pixels close to the expected
 * borders. A change to a tree is looked at only after Advance has run a frame. The test of
 * impossible trees needs no host, since it is about the links between panels.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Platform/Xaml/Picture.h"

namespace folivex::Xaml {
namespace {

TEST(Layout, SharesTheRoomOfAGrid) {
  const Ref<OffscreenHost> host = OffscreenHost::New(100, 80);
  const Ref<Grid> grid = Grid::New();
  grid->SetColumns({{1, GridLength::Unit::e_star}, {0, GridLength::Unit::e_auto}});
  grid->SetRows({{1, GridLength::Unit::e_star}, {3, GridLength::Unit::e_star}});
  // NAN leaves a side unset, so the box fills its cell. The automatic column takes the 12 of side
  // and leaves 88, and the rows share 80 as 1 to 3, that is 20 and 60.
  const Ref<Rectangle> side = MakeBox(s_red, 0, 0, 12, NAN), corner = MakeBox(s_blue, 0, 0, NAN, NAN);
  side->SetGridColumn(1);
  side->SetGridRowSpan(2);
  corner->SetGridRow(1);
  grid->Append(side);
  grid->Append(corner);
  host->GetRoot()->SetContent(grid);
  host->Advance({});
  const PixelBuffer picture = host->GetPixels();
  EXPECT_EQ(GetPixel(picture, 88, 0), s_red);
  EXPECT_EQ(GetPixel(picture, 99, 79), s_red);
  EXPECT_EQ(GetPixel(picture, 87, 20), s_blue);
  EXPECT_EQ(GetPixel(picture, 0, 79), s_blue);
  EXPECT_EQ(GetPixel(picture, 0, 19), s_none);
  EXPECT_EQ(corner->GetActualWidth(), 88);
  EXPECT_EQ(corner->GetActualHeight(), 60);
}

TEST(Layout, StacksACanvasByIndexAndDoesNotClip) {
  const Ref<OffscreenHost> host = OffscreenHost::New(60, 40, 2);
  const Ref<Canvas> canvas = Canvas::New(), inner = Canvas::New();
  inner->SetWidth(1);
  inner->SetHeight(1);
  const Ref<Rectangle> red = MakeBox(s_red, 5, 5, 10, 10);
  inner->Append(red);
  inner->Append(MakeBox(s_green, 10, 5, 10, 10));
  canvas->Append(inner);
  host->GetRoot()->SetContent(canvas);
  host->Advance({});
  // At scale 2 red covers the pixels 10 to 29 and green 20 to 39, both beyond the inner canvas of
  // 1 x 1. At x = 25 they overlap, and the later child wins until red gets a higher index.
  EXPECT_EQ(GetPixel(host->GetPixels(), 19, 20), s_red);
  EXPECT_EQ(GetPixel(host->GetPixels(), 25, 20), s_green);
  red->SetCanvasZIndex(1);
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 25, 20), s_red);
  red->SetVisibility(Visibility::e_collapsed);
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 19, 20), s_none);
}

TEST(Layout, RefusesImpossibleTrees) {
  const Ref<Grid> outer = Grid::New(), inner = Grid::New(), other = Grid::New();
  outer->Append(inner);
  EXPECT_THROW(other->Append(inner), Exception);
  EXPECT_THROW(inner->Append(outer), Exception);
  EXPECT_THROW(outer->Append(outer), Exception);
  EXPECT_THROW(outer->Append(nullptr), Exception);
  EXPECT_THROW(outer->InsertAt(2, other), Exception);
  EXPECT_THROW(outer->RemoveAt(1), Exception);
  // None of the refused calls has changed a tree.
  EXPECT_EQ(outer->GetChildrenCount(), 1);
  EXPECT_EQ(other->GetChildrenCount(), 0);
  outer->Clear();
  // A panel can join another parent only once it has left its own.
  EXPECT_FALSE(inner->GetParent());
  other->Append(inner);
}

TEST(Layout, ShowsATurnedBitmap) {
  const Ref<OffscreenHost> host = OffscreenHost::New(20, 20);
  const Ref<Canvas> canvas = Canvas::New();
  const Ref<Image> image = Image::New();
  std::vector<std::uint8_t> pixels(4 * 20 * 10, 255);
  const std::uint32_t red = s_red;
  std::memcpy(pixels.data(), &red, 4);
  const Ref<WriteableBitmap> bitmap = WriteableBitmap::New(20, 10, std::move(pixels));
  image->SetSource(bitmap);
  // A quarter turn about the corner puts the bitmap at x from -10 to 0, and the shift by 10 brings
  // it back into view, now 10 wide and 20 high.
  image->SetRenderTransform({1, 10, 0});
  canvas->Append(image);
  host->GetRoot()->SetContent(canvas);
  host->Advance({});
  // The upper left pixel has gone to the upper right.
  EXPECT_EQ(GetPixel(host->GetPixels(), 9, 0), s_red);
  EXPECT_EQ(GetPixel(host->GetPixels(), 0, 19), 0xFFFFFFFF);
  EXPECT_EQ(GetPixel(host->GetPixels(), 10, 0), s_none);

  // Without its pixels the bitmap draws nothing until they are given back.
  std::vector<std::uint8_t> taken = bitmap->TakePixels();
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 9, 0), s_none);
  // 20 x 10 pixels need 800 bytes.
  EXPECT_THROW(bitmap->SetPixels(std::vector<std::uint8_t>(3)), Exception);
  bitmap->SetPixels(std::move(taken));
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 9, 0), s_red);
}

}  // namespace
}  // namespace folivex::Xaml
