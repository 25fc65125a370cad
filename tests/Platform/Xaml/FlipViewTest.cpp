/*
 * Drives a flip view in an off-screen host by drags, wheel, keys and mouse, and checks selection,
 * offsets, pixels and the order of events. The fixture collects the events of the view, its inner
 * scroll viewer and its items in one string, which a test takes and empties between steps. The
 * tests let time pass with Advance, which also brings loading and the end of a motion. The last
 * test fades a rectangle with storyboards and uses no flip view.
 */
#include "Platform/Xaml/FlipView.h"

#include <gtest/gtest.h>

#include <string>

#include "Platform/Xaml/Picture.h"
#include "Platform/Xaml/ScrollBar.h"
#include "Platform/Xaml/Storyboard.h"

namespace folivex::Xaml {
namespace {
using std::chrono::milliseconds;

constexpr std::uint32_t s_colors[] = {s_red, s_green, s_blue};

// Searches depth first and returns null if neither the element nor a descendant has the name.
Ref<ScrollViewer> FindHost(const Ref<UIElement>& element) {
  if (element->GetName() == "ScrollingHost") return element.As<ScrollViewer>();
  for (int i = 0; i < element->GetVisualChildrenCount(); ++i)
    if (Ref<ScrollViewer> found = FindHost(element->GetVisualChild(i))) return found;
  return nullptr;
}

// 1,000 items in a view of 100 x 100, each a viewer over a canvas of one colour.
class Flipping : public testing::Test {
protected:
  Flipping() {
    m_view->SetItems(1000, [this](int index) {
      ++m_made_count;
      const Ref<ScrollViewer> item = ScrollViewer::New();
      item->SetVerticalScrollBarVisibility(ScrollBarVisibility::e_hidden);
      const Ref<Canvas> canvas = Canvas::New();
      canvas->SetWidth(100);
      canvas->SetHeight(100);
      // Neighbours differ in colour, so one pixel tells which item is shown: 700 % 3 = 1 is green.
      canvas->SetBackground(SolidColorBrush::New(ToColor(s_colors[index % 3])));
      item->SetContent(canvas);
      item->Loaded.Add([this, index] { m_events += "loaded " + std::to_string(index) + ", "; });
      return Ref<UIElement>(item);
    });
    m_view->SelectionChanged.Add(
        [this] { m_events += "selected " + std::to_string(m_view->GetSelectedIndex()) + ", "; });
    m_flip_host->ViewChanged.Add([this](const ScrollViewerViewChangedEventArgs& args) {
      if (!args.is_intermediate)
        m_events += "rests at " + std::to_string(static_cast<int>(m_flip_host->GetHorizontalOffset())) + ", ";
    });
    m_host->GetRoot()->SetContent(m_view);
    m_view->SetSelectedIndex(0);
    m_host->Advance(milliseconds(100));
    // Drops what the set-up has logged. The count of made items is kept and starts the tests at 2,
    // for item 0 and its neighbour.
    m_events.clear();
  }

  // The press is always at y = 50, and the move goes by way of the middle. A long pause before the
  // release lets the speed of the drag die away, while a pause of 0 flings the view.
  void Drag(double from, double to, milliseconds pause, double y = 50) {
    const auto send = [&](PointerAction action, double x, double place) {
      m_host->GetRoot()->SendPointer(
          {action, PointerDeviceType::e_touch, 1, PointerButton::e_none, x, place});
    };
    send(PointerAction::e_pressed, from, 50);
    m_host->Advance(milliseconds(16));
    send(PointerAction::e_moved, (from + to) / 2, (50 + y) / 2);
    m_host->Advance(milliseconds(16));
    send(PointerAction::e_moved, to, y);
    m_host->Advance(pause);
    send(PointerAction::e_released, to, y);
    m_host->Advance(milliseconds(400));
  }
  std::string TakeEvents() { return std::exchange(m_events, {}); }

  const Ref<OffscreenHost> m_host = OffscreenHost::New(100, 100);
  const Ref<FlipView> m_view = Make<FlipView>();
  // Searches m_view, so it must be declared after it.
  const Ref<ScrollViewer> m_flip_host = FindHost(Ref<UIElement>(m_view));
  int m_made_count = 0;
  std::string m_events;
};

TEST_F(Flipping, SelectsWithinTheCall) {
  EXPECT_EQ(m_made_count, 2);
  m_view->SetSelectedIndex(700);
  EXPECT_EQ(TakeEvents(), "selected 700, ");
  // The offset counts items, not DIPs, and item 0 rests at 2, so item 700 is at 702, even before a
  // frame has run.
  EXPECT_EQ(m_flip_host->GetHorizontalOffset(), 702);
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeEvents(), "loaded 700, rests at 702, ");
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 50, 50), s_colors[1]);
  // Items 699, 700 and 701 have joined the first two. Going back to 0 makes no more, so those two
  // must have been kept.
  EXPECT_EQ(m_made_count, 5);
  m_view->SetSelectedIndex(0);
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(TakeEvents(), "selected 0, loaded 0, rests at 2, ");
  EXPECT_EQ(m_made_count, 5);
  EXPECT_THROW(m_view->SetSelectedIndex(1000), Exception);
  EXPECT_THROW(m_view->GetItem(-1), Exception);
  m_view->SetItems(0, {});
  m_host->Advance(milliseconds(100));
  EXPECT_EQ(m_view->GetSelectedIndex(), -1);
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 50, 50), s_none);
}

TEST_F(Flipping, TurnsByDragging) {
  const struct {
    const char* name;
    double from, to;
    int pause;
    int selected;
    const char* events;
  } cases[] = {
      {"not far", 90, 50, 500, 0, "rests at 2, "},
      {"past half", 90, 30, 500, 1, "rests at 3, selected 1, loaded 1, "},
      {"flung", 90, 50, 0, 2, "rests at 4, selected 2, loaded 2, "},
      {"back", 10, 80, 500, 1, "rests at 3, selected 1, loaded 1, "},
  };
  // The cases build on each other, each starting at the item where the one before ended. A drag of
  // 40 in a view of 100 springs back after a pause but turns the page when flung, and one of 60
  // turns it even after the pause.
  for (const auto& c : cases) {
    Drag(c.from, c.to, milliseconds(c.pause));
    EXPECT_EQ(m_view->GetSelectedIndex(), c.selected) << c.name;
    EXPECT_EQ(TakeEvents(), c.events) << c.name;
  }
  // Mostly downwards.
  Drag(90, 30, milliseconds(500), 130);
  // 80 down outweighs 60 sideways, so the view does not move at all.
  EXPECT_EQ(TakeEvents(), "");
}

TEST_F(Flipping, ShowsBothItemsWhileOneIsDrawnIn) {
  const auto send = [&](PointerAction action, double x) {
    m_host->GetRoot()->SendPointer({action, PointerDeviceType::e_mouse, 0, PointerButton::e_left, x, 50});
  };
  send(PointerAction::e_pressed, 80);
  send(PointerAction::e_moved, 40);
  m_host->Advance({});
  // Drawn 40 to the left, item 0 ends at x = 60, and the offset is 2 + 40 / 100 = 2.4.
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 59, 50), s_red);
  EXPECT_EQ(GetPixel(m_host->GetPixels(), 60, 50), s_green);
  EXPECT_EQ(m_flip_host->GetHorizontalOffset(), 2.4);
}

TEST_F(Flipping, EndsADragThatCameBack) {
  const auto send = [&](PointerAction action, double x) {
    m_host->GetRoot()->SendPointer({action, PointerDeviceType::e_touch, 1, PointerButton::e_none, x, 50});
    m_host->Advance(milliseconds(16));
  };
  send(PointerAction::e_pressed, 80);
  send(PointerAction::e_moved, 40);
  send(PointerAction::e_moved, 80);
  EXPECT_EQ(m_flip_host->GetHorizontalOffset(), 2);
  // Although the offset is back at 2, the view does not count as resting while the finger is down.
  EXPECT_EQ(TakeEvents(), "");
  send(PointerAction::e_released, 80);
  m_host->Advance(milliseconds(400));
  EXPECT_EQ(TakeEvents(), "rests at 2, ");
}

TEST_F(Flipping, LeavesToItemsWhatTheyCanUse) {
  const Ref<ScrollViewer> item = m_view->GetItem(0).As<ScrollViewer>();
  // In a viewer of 100 x 100 this leaves the item 50 to scroll sideways and 100 downwards.
  item->GetContent()->SetWidth(150);
  item->GetContent()->SetHeight(200);
  m_host->Advance({});
  Drag(90, 60, milliseconds(500));
  EXPECT_EQ(item->GetHorizontalOffset(), 30);
  EXPECT_EQ(m_flip_host->GetHorizontalOffset(), 2);
  // 20 DIPs are left to the item.
  Drag(90, 10, milliseconds(500));
  EXPECT_EQ(item->GetHorizontalOffset(), 50);
  // The other 60 of the 80 went to the flip view, which is past half of its width.
  EXPECT_EQ(m_view->GetSelectedIndex(), 1);

  m_view->SetSelectedIndex(0);
  const auto turn_wheel = [&] {
    m_host->GetRoot()->SendWheel({50, 50, 0, 1, {}});
    m_host->Advance(milliseconds(200));
  };
  turn_wheel();
  EXPECT_EQ(item->GetVerticalOffset(), 100);
  // The item is at its lower end now, so this turn goes to the flip view.
  turn_wheel();
  EXPECT_EQ(m_view->GetSelectedIndex(), 1);
  m_view->SetManipulationMode(ManipulationModes::e_none);
  turn_wheel();
  EXPECT_EQ(m_view->GetSelectedIndex(), 1);
  m_view->SetManipulationMode(ManipulationModes::e_system);
  EXPECT_TRUE(m_host->GetRoot()->SendKey(Key::e_right, {}));
  EXPECT_EQ(m_view->GetSelectedIndex(), 2);
  EXPECT_TRUE(m_host->GetRoot()->SendKey(Key::e_end, {}));
  EXPECT_EQ(m_view->GetSelectedIndex(), 999);
  // At the last item the key is left unhandled.
  EXPECT_FALSE(m_host->GetRoot()->SendKey(Key::e_page_down, {}));
}

// As in a Hebrew book, whose first page is the item at the right.
TEST_F(Flipping, ReadsOnFromRightToLeft) {
  m_view->SetIsReadBackwards(true);
  const struct {
    Key key;
    bool shift;
    int selected;
  } cases[] = {{Key::e_page_down, false, 499}, {Key::e_page_up, false, 501}, {Key::e_space, false, 499},
               {Key::e_space, true, 501},      {Key::e_down, false, 499},    {Key::e_up, false, 501},
               {Key::e_left, false, 499},      {Key::e_right, false, 501},   {Key::e_home, false, 999},
               {Key::e_end, false, 0}};
  // Keys that read on lead to lower indices, and home to the highest, but left and right still
  // mean the sides of the screen.
  for (const auto& c : cases) {
    m_view->SetSelectedIndex(500);
    EXPECT_TRUE(m_host->GetRoot()->SendKey(c.key, {.shift = c.shift}));
    EXPECT_EQ(m_view->GetSelectedIndex(), c.selected) << static_cast<int>(c.key);
  }
  const std::pair<double, double> wheels[] = {{0, 1}, {-1, 0}};
  for (const auto& [sideways, down] : wheels) {
    m_view->SetSelectedIndex(500);
    m_host->GetRoot()->SendWheel({50, 50, sideways, down, {}});
    EXPECT_EQ(m_view->GetSelectedIndex(), 499);
  }
  // A drag is not reversed either: pulling leftwards shows the item at the right, 499 + 1.
  Drag(90, 30, milliseconds(500));
  EXPECT_EQ(m_view->GetSelectedIndex(), 500);
}

TEST_F(Flipping, IsBuiltAsControlsExpect) {
  const Ref<UIElement> border = m_view->GetVisualChild(0).As<Grid>()->GetChild(0);
  // The lines below go through border, so a wrong type must end the test here.
  ASSERT_TRUE(border.As<Border>());
  const Ref<Grid> grid = border->GetVisualChild(0).As<Grid>();
  int button_count = 0;
  for (int i = 0; i < grid->GetChildrenCount(); ++i) button_count += grid->GetChild(i).As<Button>() ? 1 : 0;
  EXPECT_EQ(button_count, 4);
  const Ref<ScrollBar> bar = Make<ScrollBar>();
  EXPECT_TRUE(bar->GetVisualChild(0).As<Grid>()->GetChild(0).As<Grid>()->GetChild(0).As<Rectangle>());
}

TEST_F(Flipping, HasArrowsUnderTheMouse) {
  const auto send = [&](PointerAction action, double x) {
    m_host->GetRoot()->SendPointer({action, PointerDeviceType::e_mouse, 0, PointerButton::e_left, x, 50});
    m_host->Advance({});
  };
  // The items are of one colour, so another colour at this height means an arrow.
  const auto has_arrow = [&](int x) {
    return GetPixel(m_host->GetPixels(), x, 25) != s_colors[m_view->GetSelectedIndex()];
  };
  EXPECT_FALSE(has_arrow(99));
  send(PointerAction::e_moved, 50);
  EXPECT_TRUE(has_arrow(99));
  // Nothing comes before item 0, hence no arrow at the left until the click has selected item 1.
  EXPECT_FALSE(has_arrow(0));
  send(PointerAction::e_pressed, 90);
  send(PointerAction::e_released, 90);
  EXPECT_EQ(m_view->GetSelectedIndex(), 1);
  EXPECT_TRUE(has_arrow(0));
  send(PointerAction::e_cancelled, 0);
  EXPECT_FALSE(has_arrow(0));
}

TEST(Storyboard, FadesAndHolds) {
  const Ref<OffscreenHost> host = OffscreenHost::New(10, 10);
  const Ref<RectangleImpl> box = Make<RectangleImpl>();
  box->SetFill(SolidColorBrush::New(ToColor(s_red)));
  host->GetRoot()->SetContent(box);
  const Ref<Storyboard> fade_out = Make<Storyboard>(box, 1, 0, milliseconds(300), EasingMode::e_out);
  const Ref<Storyboard> fade_in = Make<Storyboard>(box, 0, 1, milliseconds(300), EasingMode::e_in);
  fade_out->Begin();
  host->Advance(milliseconds(150));
  // Fits a quadratic easing: after half the time, easing out has gone 1 - 0.5 * 0.5 = 0.75 of the
  // way from 1 to 0. Easing in, further down, has gone 0.5 * 0.5 = 0.25 of the way from 0 to 1.
  EXPECT_NEAR(box->GetOpacity(), 0.25, 1e-9);
  host->Advance(milliseconds(1000));
  EXPECT_EQ(GetPixel(host->GetPixels(), 5, 5), s_none);
  fade_in->Begin();
  host->Advance(milliseconds(150));
  EXPECT_NEAR(box->GetOpacity(), 0.25, 1e-9);
  fade_out->Stop();
  // fade_in has taken over the opacity, so stopping the older storyboard changes nothing. Stopping
  // fade_in then gives back the opacity of the box itself.
  EXPECT_NEAR(box->GetOpacity(), 0.25, 1e-9);
  fade_in->Stop();
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 5, 5), s_red);
}

}  // namespace
}  // namespace folivex::Xaml
