/*
 * Drives a viewer on an offscreen host of 100 x 100 and compares its offsets, zoom factor, events
 * and pixels with worked numbers. Drags and direct calls show in the offsets at once, while the
 * events wait until Advance runs a frame. The events collect as letters in a string that a test
 * empties as it reads, so each check covers only what came since the one before. The tile test
 * stands apart: it builds its own hosts at several scales and compares every pixel of the view.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <string>

#include <folivex/Xaml/ScrollViewer.h>

#include "Platform/Xaml/Picture.h"

namespace folivex::Xaml {
namespace {
using std::chrono::milliseconds;

// A viewer of 100 x 100 over content of 300 x 1000, with a letter for each event: i is intermediate, f final.
class Scrolling : public testing::Test {
protected:
  Scrolling() {
    m_viewer->SetContent(MakeTwoHalves(300, 1000));
    m_viewer->SetHorizontalScrollBarVisibility(ScrollBarVisibility::e_hidden);
    m_viewer->SetVerticalScrollBarVisibility(ScrollBarVisibility::e_hidden);
    m_viewer->SetZoomMode(ZoomMode::e_enabled);
    // Once set this stays set, so a test can ask at its end whether any part of the movement was
    // inertial.
    m_viewer->ViewChanging.Add([this](const auto& args) { m_was_inertial |= args.is_inertial; });
    m_viewer->ViewChanged.Add([this](const auto& args) { m_events += args.is_intermediate ? 'i' : 'f'; });
    m_root->SetContent(m_viewer);
    // Runs a first frame so that the tests start from a viewer that is laid out; the first test
    // checks that this leaves no event behind.
    m_host->Advance({});
  }

  void Send(PointerAction action, double x, double y, PointerDeviceType device = PointerDeviceType::e_mouse,
            int id = 0) {
    m_root->SendPointer({action, device, id, PointerButton::e_left, x, y});
  }
  // Hands over the letters and leaves the string empty for the next check.
  std::string TakeEvents() { return std::exchange(m_events, {}); }
  // Without what lies between the first and the last event.
  std::string TakeOutline() {
    std::string events = TakeEvents();
    // Neighbours that are equal shrink to one, so iiif becomes if. Tests that use this don't
    // depend on how many frames reported a movement.
    events.erase(std::unique(events.begin(), events.end()), events.end());
    return events;
  }

  // Members are built in the order of their declaration, and the root is taken from the host, so
  // the host must come first.
  const Ref<OffscreenHost> m_host = OffscreenHost::New(100, 100);
  const Ref<XamlRoot> m_root = m_host->GetRoot();
  const Ref<ScrollViewer> m_viewer = ScrollViewer::New();
  std::string m_events;
  bool m_was_inertial = false;
};

TEST_F(Scrolling, CallsTakeEffectAtOnceAndReportLater) {
  EXPECT_EQ(TakeEvents(), "");
  m_viewer->ScrollToVerticalOffset(450);
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 450);
  m_viewer->ScrollToHorizontalOffset(5000);
  // The offset stops at content less view, 300 - 100 = 200.
  EXPECT_EQ(m_viewer->GetHorizontalOffset(), 200);
  EXPECT_EQ(TakeEvents(), "");
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeEvents(), "f");
  // At offset 450, row 49 of the view is row 499 of the content, the last of the upper half, and
  // row 50 is the first of the lower half.
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 50, 49), s_red);
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 50, 50), s_green);

  // Nothing moves, so nothing is reported.
  m_viewer->ScrollToVerticalOffset(450);
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeEvents(), "");

  // Less content pulls the view along.
  m_viewer->GetContent()->SetHeight(300);
  // The new limit is 300 - 100 = 200, and the getter gives it before a frame has run. The event
  // still waits for the frame.
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 200);
  m_host->Advance({});
  EXPECT_EQ(TakeEvents(), "f");

  // The limits are for the user alone.
  m_viewer->SetMaxZoomFactor(2);
  m_viewer->ChangeView({}, {}, 4.0);
  EXPECT_EQ(m_viewer->GetZoomFactor(), 4);
  // The extent counts in zoomed units: 300 x 4 = 1200.
  EXPECT_EQ(m_viewer->GetExtentWidth(), 1200);
  EXPECT_THROW(m_viewer->ZoomToFactor(0), Exception);
  EXPECT_THROW(m_viewer->ScrollToVerticalOffset(NAN), Exception);
}

TEST_F(Scrolling, CentresSmallContent) {
  // The content shrinks to 30 x 100. It fills the height exactly, with the halves meeting at row
  // 50, and leaves (100 - 30) / 2 = 35 columns free on each side, so it covers columns 35 to 64.
  m_viewer->ZoomToFactor(0.1);
  m_host->Advance({});
  const PixelBuffer picture = m_host->GetPixels();
  EXPECT_EQ(GetPixel(picture, 34, 50), s_none);
  EXPECT_EQ(GetPixel(picture, 35, 49), s_red);
  EXPECT_EQ(GetPixel(picture, 64, 50), s_green);
  EXPECT_EQ(GetPixel(picture, 65, 50), s_none);
}

// The cases build on each other: each starts from the offsets and the factor that the one before
// expects, so their order matters and a new one shifts those after it.
TEST_F(Scrolling, UsesKeysAndWheel) {
  const struct {
    const char* name;
    std::function<void()> act;
    double x, y, factor;
  } cases[] = {
      {"wheel",
       [&] {
         // A whole notch moves by 100, so two reach 200.
         m_root->SendWheel({50, 50, 0, 2, {}});
       },
       0, 200, 1},
      {"wheel again",
       [&] {
         m_root->SendWheel({50, 50, 0, -1, {}});
       },
       0, 100, 1},
      {"wheel to the side",
       [&] {
         // Shift turns the vertical notch into a horizontal one, and the vertical offset stays at
         // 100.
         m_root->SendWheel({50, 50, 0, 1, {.shift = true}});
       },
       100, 100, 1},
      {"touch pad",
       [&] {
         // Fractions of a notch scale the same way: 100 - 25 = 75 and 100 + 50 = 150. They are
         // reported with a final event alone.
         m_root->SendWheel({50, 50, -0.25, 0.5, {}});
       },
       75, 150, 1},
      {"down", [&] { m_root->SendKey(Key::e_down, {}); }, 75, 190, 1},
      {"page", [&] { m_root->SendKey(Key::e_page_down, {}); }, 75, 280, 1},
      {"space back", [&] { m_root->SendKey(Key::e_space, {.shift = true}); }, 75, 190, 1},
      {"end", [&] { m_root->SendKey(Key::e_end, {}); }, 75, 900, 1},
      {"home", [&] { m_root->SendKey(Key::e_home, {}); }, 75, 0, 1},
      {"left", [&] { m_root->SendKey(Key::e_left, {}); }, 35, 0, 1},
      // The point (45, 10) of the content stays under the pointer at (10, 10).
      {"zoom",
       [&] {
         // A notch towards the negative zooms in by 1.2. The point (45, 10) moves to (54, 12), and
         // taking off the pointer's (10, 10) leaves (44, 2). The key in the next case zooms back
         // about the middle of the view: (44 + 50) / 1.2 - 50 = 28.333, while the vertical result
         // would be negative and stops at 0.
         m_root->SendWheel({10, 10, 0, -1, {.control = true}});
       },
       44, 2, 1.2},
      {"zoom by key", [&] { m_root->SendKey(Key::e_minus, {.control = true}); }, 28.333, 0, 1},
      {"touch pad zooms",
       [&] {
         // Half a notch gives the square root of 1.2, which is 1.0954451. The pointer is at the
         // corner, so the offset simply grows by that factor: 28.333 x 1.0954451 = 31.037.
         m_root->SendWheel({0, 0, 0, -0.5, {.control = true}});
       },
       31.037, 0, 1.0954451},
  };
  for (const auto& c : cases) {
    c.act();
    // Long enough for a wheel or key movement to reach its end, so the offsets can be compared
    // with their targets.
    m_host->Advance(milliseconds(200));
    EXPECT_NEAR(m_viewer->GetHorizontalOffset(), c.x, 0.01) << c.name;
    EXPECT_NEAR(m_viewer->GetVerticalOffset(), c.y, 0.01) << c.name;
    EXPECT_NEAR(m_viewer->GetZoomFactor(), c.factor, 1e-7) << c.name;
    const std::string events = TakeOutline();
    // The prefix matches both touch pad cases. The others pass through at least one intermediate
    // event before the final one.
    EXPECT_EQ(events, std::string(c.name).starts_with("touch pad") ? "f" : "if") << c.name;
  }
  // The view is at the top already, so the key has nothing to move and is reported as unhandled,
  // just like a key that the viewer doesn't know.
  EXPECT_FALSE(m_root->SendKey(Key::e_home, {}));
  EXPECT_FALSE(m_root->SendKey(Key::e_other, {}));
  m_viewer->SetIsTabStop(false);
  // End would have room to move here, so it is the lost tab stop that makes the viewer ignore it.
  EXPECT_FALSE(m_root->SendKey(Key::e_end, {}));
}

TEST_F(Scrolling, FollowsADragAndRunsOut) {
  Send(PointerAction::e_pressed, 50, 90);
  Send(PointerAction::e_moved, 50, 85);
  m_host->Advance(milliseconds(16));
  // Five units are too few to count as a drag, so the view stays where it is.
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 0);
  for (int y = 80; y >= 40; y -= 10) {
    Send(PointerAction::e_moved, 50, y);
    m_host->Advance(milliseconds(16));
  }
  // Once the drag has begun, the whole way from the press counts, including the part before the
  // threshold: 90 - 40 = 50.
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 50);
  // The view is shifted below the pointer, which moves on from there.
  m_viewer->ScrollToVerticalOffset(m_viewer->GetVerticalOffset() + 300);
  Send(PointerAction::e_moved, 50, 30);
  // The pointer's last step of 10 is added to the shifted offset, 350 + 10, instead of being
  // measured again from the press, which would undo the shift.
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 360);
  m_host->Advance({});
  EXPECT_EQ(TakeOutline(), "i");
  Send(PointerAction::e_released, 50, 30);
  m_host->Advance(milliseconds(3000));
  // After the release the view runs on by itself and then ends with one final event. The offset
  // must pass 450, well beyond the 360 of the drag.
  EXPECT_EQ(TakeOutline(), "if");
  EXPECT_TRUE(m_was_inertial);
  EXPECT_GT(m_viewer->GetVerticalOffset(), 450);
}

TEST_F(Scrolling, EndsEachGestureOnce) {
  const struct {
    const char* name;
    PointerAction end;
    double y;
    std::string events;
  } cases[] = {
      {"back where it began", PointerAction::e_released, 90, "if"},
      {"cancelled", PointerAction::e_cancelled, 40, "if"},
  };
  for (const auto& c : cases) {
    Send(PointerAction::e_pressed, 50, 90);
    Send(PointerAction::e_moved, 50, 60);
    m_host->Advance(milliseconds(16));
    // In the first case this returns the offset to where the gesture found it. The gesture has
    // still moved the view, so its end must be reported.
    Send(PointerAction::e_moved, 50, c.y);
    // At rest, so that nothing runs out.
    m_host->Advance(milliseconds(500));
    Send(c.end, 50, c.y);
    m_host->Advance(milliseconds(500));
    EXPECT_EQ(TakeOutline(), c.events) << c.name;
  }
  // Within a single frame.
  Send(PointerAction::e_pressed, 50, 50);
  Send(PointerAction::e_moved, 50, 90);
  Send(PointerAction::e_moved, 50, 50);
  Send(PointerAction::e_released, 50, 50);
  m_host->Advance(milliseconds(500));
  // The intermediate states are gone before a frame could report them, but the final event still
  // comes, although the offset is the same as before.
  EXPECT_EQ(TakeEvents(), "f");
}

TEST_F(Scrolling, ZoomsByTwoFingers) {
  const auto touch = [&](PointerAction action, int id, double x, double y) {
    Send(action, x, y, PointerDeviceType::e_touch, id);
  };
  m_viewer->SetMaxZoomFactor(3);
  touch(PointerAction::e_pressed, 1, 40, 50);
  touch(PointerAction::e_pressed, 2, 60, 50);
  touch(PointerAction::e_moved, 1, 30, 50);
  touch(PointerAction::e_moved, 2, 70, 50);
  // The distance between the fingers grows from 20 to 40, so the factor doubles. Their middle
  // stays at (50, 50), and the content point there moves to 100, which gives an offset of 100 - 50
  // = 50.
  EXPECT_NEAR(m_viewer->GetZoomFactor(), 2, 1e-9);
  m_host->Advance({});
  EXPECT_NEAR(m_viewer->GetHorizontalOffset(), 50, 1e-6);
  EXPECT_NEAR(m_viewer->GetVerticalOffset(), 50, 1e-6);
  touch(PointerAction::e_moved, 1, 0, 50);
  touch(PointerAction::e_moved, 2, 99, 50);
  // A distance of 99 would ask for 99 / 20 = 4.95, but the user is held to the maximum of 3.
  EXPECT_EQ(m_viewer->GetZoomFactor(), 3);
  touch(PointerAction::e_released, 1, 0, 50);
  m_host->Advance({});
  // One finger is still down, so the gesture goes on and no final event may appear yet.
  EXPECT_EQ(TakeOutline(), "i");
  touch(PointerAction::e_released, 2, 99, 50);
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeOutline(), "f");
}

TEST_F(Scrolling, LeavesInputToThoseWhoWantIt) {
  const Ref<Panel> content = m_viewer->GetContent().As<Panel>();
  const Ref<UIElement> tool = content->GetChild(0);
  tool->SetManipulationMode(ManipulationModes::e_none);
  const auto drag = [&] {
    Send(PointerAction::e_pressed, 50, 90);
    Send(PointerAction::e_moved, 50, 20);
    // The pause lets the pointer come to rest, so the release adds no run-out and the last check
    // can expect exactly 90 - 20 = 70.
    m_host->Advance(milliseconds(500));
    Send(PointerAction::e_released, 50, 20);
    m_host->Advance(milliseconds(50));
  };
  drag();
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 0);
  tool->SetManipulationMode(ManipulationModes::e_system);
  m_viewer->SetVerticalScrollMode(ScrollMode::e_disabled);
  drag();
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 0);
  m_viewer->SetVerticalScrollMode(ScrollMode::e_enabled);
  drag();
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 70);
}

// Pixels of a large picture, cut into tiles, come back as they were, wherever the view is.
TEST(Tiles, ShowEachPixelAtItsPlace) {
  constexpr int tile_size = 70, tile_count = 8, view_size = 150;
  constexpr double shift = 1'000'000;  // Of a canvas that starts far down in its document.
  // Gives each pixel of the picture its own opaque value. Coordinates stay below 70 x 8 = 560, so
  // y fits in the low 10 bits and x above it never reaches the alpha byte.
  const auto get_pixel = [](int x, int y) { return 0xFF000000U | x << 10 | y; };
  for (const double scale : {1.0, 1.25, 1.4, 1.5, 2.25}) {
    const Ref<OffscreenHost> host = OffscreenHost::New(view_size, view_size, scale);
    const Ref<Canvas> canvas = Canvas::New();
    // Sizes are divided by the scale so that a tile takes exactly 70 pixels of the host, whatever
    // the scale.
    canvas->SetWidth(tile_size * tile_count / scale);
    canvas->SetHeight(tile_size * tile_count / scale);
    for (int i = 0; i < tile_count * tile_count; ++i) {
      const int left = i % tile_count * tile_size, top = i / tile_count * tile_size;
      std::vector<std::uint8_t> bytes;
      for (int k = 0; k < tile_size * tile_size; ++k) {
        const std::uint32_t pixel = get_pixel(left + k % tile_size, top + k / tile_size);
        // The bytes go in from the lowest to the highest, so alpha comes last.
        for (int bit = 0; bit < 32; bit += 8) bytes.push_back(pixel >> bit & 0xFF);
      }
      const Ref<Image> tile = Image::New();
      tile->SetSource(WriteableBitmap::New(tile_size, tile_size, std::move(bytes)));
      tile->SetWidth(tile_size / scale);
      tile->SetHeight(tile_size / scale);
      tile->SetCanvasLeft(left / scale);
      // Mathematically this is top / scale. The detour over a large number leaves a tiny rounding
      // error, and the tiles must still meet without a gap or a blend.
      tile->SetCanvasTop((top + shift * scale) / scale - shift);
      canvas->Append(tile);
    }
    const Ref<ScrollViewer> viewer = ScrollViewer::New();
    viewer->SetVerticalScrollBarVisibility(ScrollBarVisibility::e_hidden);
    viewer->SetContent(canvas);
    host->GetRoot()->SetContent(viewer);
    host->Advance({});
    // The places lie on and beside tile edges; the last one shows the far edge of the picture, as
    // 410 + 150 = 560.
    for (const int place : {0, 33, 69, 256, 410}) {
      // The halving is done in whole numbers, 33 to 16, so that the view starts on a whole pixel
      // in both directions.
      viewer->ChangeView(place / scale, (place / 2) / scale, {});
      host->Advance({});
      int wrong_count = 0;
      for (int y = 0; y < view_size; ++y)
        for (int x = 0; x < view_size; ++x)
          wrong_count += GetPixel(host->GetPixels(), x, y) != get_pixel(x + place, y + place / 2);
      EXPECT_EQ(wrong_count, 0) << "scale " << scale << ", place " << place;
    }
  }
}

TEST_F(Scrolling, GoesOnInAViewerThatTakesThePlace) {
  const Ref<Grid> grid = Grid::New();
  m_root->SetContent(grid);
  grid->Append(m_viewer);
  const Ref<ScrollViewer> other = ScrollViewer::New();
  other->SetContent(MakeTwoHalves(300, 1000));
  Send(PointerAction::e_pressed, 50, 90);
  Send(PointerAction::e_moved, 50, 70);
  // The new viewer shares the cell and lies on top, so the pointer, still pressed, now moves over
  // it.
  grid->Append(other);
  Send(PointerAction::e_moved, 50, 60);
  EXPECT_EQ(m_viewer->GetVerticalOffset(), 20);
  // The other viewer takes only the way since it appeared, 70 - 60 = 10, and the first one keeps
  // its 20. The first also reports a final event, as its part of the gesture is over.
  EXPECT_EQ(other->GetVerticalOffset(), 10);
  m_host->Advance({});
  EXPECT_EQ(TakeEvents(), "f");
  Send(PointerAction::e_released, 50, 60);
}

TEST_F(Scrolling, ShowsBarsThatCanBeDragged) {
  m_viewer->SetVerticalScrollBarVisibility(ScrollBarVisibility::e_auto);
  m_host->Advance({});
  // The thumb takes 24 of 100 DIPs, as a tenth would be too short.
  const std::uint32_t thumb = GetPixel(m_host->GetPixels(), 95, 23),
                      track = GetPixel(m_host->GetPixels(), 95, 24);
  EXPECT_NE(thumb, track);
  Send(PointerAction::e_pressed, 95, 10);
  Send(PointerAction::e_moved, 95, 48);
  m_host->Advance({});
  // The thumb can travel 100 - 24 = 76, so 38 is half the way, and half of the range of 900 is
  // 450.
  EXPECT_NEAR(m_viewer->GetVerticalOffset(), 450, 1e-6);
  EXPECT_EQ(TakeEvents(), "i");
  Send(PointerAction::e_released, 95, 48);
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeEvents(), "f");
  Send(PointerAction::e_pressed, 95, 99);
  Send(PointerAction::e_released, 95, 99);
  // A press on the track below the thumb moves by a page of 90, the same step as the page key: 450
  // + 90 = 540.
  EXPECT_NEAR(m_viewer->GetVerticalOffset(), 540, 1e-6);
  m_viewer->GetContent()->SetHeight(80);
  m_host->Advance({});
  // Content of 80 fits into the view, so the automatic bar goes away and the content shows in its
  // place.
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 95, 50), s_red);
}

}  // namespace
}  // namespace folivex::Xaml
