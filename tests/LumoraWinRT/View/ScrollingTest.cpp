// What users do to the view, by hand and at random.
#include <array>
#include <cmath>
#include <cstdlib>
#include <random>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/View/ShownControl.h"

namespace folivex::PDF {

namespace {

using std::chrono::milliseconds;
using Xaml::Key;
using Xaml::PointerAction;
using Xaml::PointerDeviceType;

// Sends wheel, key, touch and mouse input to a control off screen and checks that it ends with the
// picture, position and zoom it should have. A test builds a ShownControl, sends input through
// User or calls the control directly, and moves the host's clock, since motion and drawing go on
// only as that clock advances. LooksFresh then lets the view come to rest and compares it with a
// picture drawn in one pass. The random test replays from its seed, while the others pin down
// single rules such as sleeping, refreshing and staying in place.
struct ViewScrollingTest : LibraryTest {};
using ViewScrollingHostile = ViewScrollingTest;

// Hands on a control.
class User {
public:
  // Keeps a reference, so the ShownControl must outlive the User. A temporary User(shown) is
  // enough for one call.
  explicit User(const ShownControl& shown) : m_shown(shown) {}

  // Positive notches scroll down, by 100 units each. With control held, a notch divides the zoom
  // by 1.2, so -2 notches magnify by 1.44.
  void Wheel(double notches, bool control = false, double x = 150, double y = 120) const {
    Root().SendWheel({x, y, 0, notches, {.control = control}});
  }
  void Press(Key key) const { Root().SendKey(key, {}); }
  void Point(PointerAction action, double x, double y, std::int64_t finger = 0,
             PointerDeviceType device = PointerDeviceType::e_touch) const {
    Root().SendPointer({action, device, finger, Xaml::PointerButton::e_left, x, y});
  }
  void Drag(double x1, double y1, double x2, double y2,
            PointerDeviceType device = PointerDeviceType::e_touch) const {
    // Press, moves and release share finger 0, so they count as one gesture. A drag from y 250 to
    // 50 moves first to 216.7, and the sixth move already reaches the end, so the release adds no
    // motion. With equal ends it is a click held for 96 ms.
    Point(PointerAction::e_pressed, x1, y1, 0, device);
    constexpr int steps = 6;
    for (int i = 1; i <= steps; ++i) {
      Point(PointerAction::e_moved, x1 + (x2 - x1) * i / steps, y1 + (y2 - y1) * i / steps, 0, device);
      m_shown.host->Advance(milliseconds(16));
    }
    Point(PointerAction::e_released, x2, y2, 0, device);
  }
  // Two fingers around a place, at that distance from it.
  void Pinch(double x, double y, double from, double to) const {
    // Both fingers are down before either moves, with numbers of their own that differ from the 0
    // of Drag.
    Point(PointerAction::e_pressed, x - from, y, 1);
    Point(PointerAction::e_pressed, x + from, y, 2);
    constexpr int steps = 5;
    for (int i = 1; i <= steps; ++i) {
      // From 20 to 50 the distances are 26, 32, 38, 44 and 50. The clock advances only after both
      // fingers have moved, so a frame finds them at equal distances from the middle.
      const double distance = from + (to - from) * i / steps;
      Point(PointerAction::e_moved, x - distance, y, 1);
      Point(PointerAction::e_moved, x + distance, y, 2);
      m_shown.host->Advance(milliseconds(16));
    }
    Point(PointerAction::e_released, x - to, y, 1);
    Point(PointerAction::e_released, x + to, y, 2);
  }
  // The mouse leaves, and with it the arrows of the flip view.
  void Leave() const { Point(PointerAction::e_cancelled, 0, 0, 0, PointerDeviceType::e_mouse); }

private:
  Xaml::XamlRoot& Root() const { return *m_shown.host->GetRoot(); }

  const ShownControl& m_shown;
};

// One thing that a user or an app does, without waiting for what came before.
std::string DoSomething(const ShownControl& shown, std::mt19937& random) {
  // Both ends can come up: pick(-5, 5) takes the remainder by 11 and subtracts 5. low must not
  // exceed high. A draw added anywhere shifts all later ones, so a known seed then stands for
  // other steps.
  const auto pick = [&](int low, int high) {
    return low + static_cast<int>(random() % static_cast<unsigned>(high - low + 1));
  };
  const User user(shown);
  PDFViewCtrl& control = *shown.control;
  const int x = pick(60, 300), y = pick(40, 250);
  // Wheel, zoom, drag, pinch and key presses come first in the list, and the first four own two of
  // the 15 numbers each, so they are twice as likely as the rest. Gestures may start outside the
  // view, as x goes up to 300 while a resize can leave a width of 200.
  switch (const int kind = pick(0, 14)) {
    case 0:
    case 1:
      user.Wheel(pick(-5, 5), false, x, y);
      return "wheel";
    case 2:
    case 3: {
      const int notches = pick(-4, 4);
      user.Wheel(notches, true, x, y);
      return "zoom by " + std::to_string(notches);
    }
    case 4:
      user.Wheel(pick(-30, 30) / 7.0, pick(0, 1) == 1, x, y);
      return "touch pad";
    case 5:
    case 6:
      user.Drag(x, y, pick(0, 390), pick(0, 290),
                kind == 5 ? PointerDeviceType::e_touch : PointerDeviceType::e_mouse);
      return "drag";
    case 7:
    case 8:
      user.Pinch(x, y, pick(10, 60), pick(10, 60));
      return "pinch";
    case 9: {
      constexpr Key keys[] = {Key::e_home, Key::e_end,  Key::e_page_down, Key::e_page_up, Key::e_space,
                              Key::e_left, Key::e_down, Key::e_up,        Key::e_right};
      user.Press(keys[pick(0, std::size(keys) - 1)]);
      return "key";
    }
    case 10: {
      // The count is asked anew, because an earlier step may have brought a document with as few
      // as one page.
      const int page = pick(1, control.GetPageCount());
      control.SetCurrentPage(page);
      return "page " + std::to_string(page);
    }
    case 11: {
      const int width = pick(200, 500), height = pick(150, 400);
      shown.host->Resize(width, height);
      return "size " + std::to_string(width) + " x " + std::to_string(height);
    }
    case 12: {
      const int mode = pick(PDFViewCtrl::e_single_page, PDFViewCtrl::e_facing_continuous_cover);
      control.SetPagePresentationMode(mode);
      return "mode " + std::to_string(mode);
    }
    case 13: {
      const int mode = pick(PDFViewCtrl::e_fit_page, PDFViewCtrl::e_fit_height);
      control.SetPageViewMode(mode);
      return "view mode " + std::to_string(mode);
    }
    default:
      // Only 14 gets here. Two times in three it sets a position, otherwise it replaces the
      // document while the old one may still be drawn.
      if (pick(0, 2) > 0) {
        control.SetVScrollPosition(pick(0, 3000));
        return "position";
      }
      control.SetDoc(ShownControl::MakeDoc(pick(1, 12), flx::PDF::GetOddEntries));
      return "document";
  }
}

// VIEW_TEST_SEED and VIEW_TEST_ROUNDS make it search longer than the build does.
unsigned GetSetting(const char* name, unsigned otherwise) {
  const char* const text = std::getenv(name);
  return text ? static_cast<unsigned>(std::atoi(text)) : otherwise;
}

TEST_F(ViewScrollingTest, ShowsTheEnginesPictureWhateverWasDone) {
  const unsigned first_seed = GetSetting("VIEW_TEST_SEED", 1), rounds = GetSetting("VIEW_TEST_ROUNDS", 6);
  for (unsigned seed = first_seed; seed < first_seed + rounds; ++seed) {
    std::mt19937 random(seed);
    const double scale = std::array{1.0, 1.25, 2.0}[seed % 3];
    // Collects the whole story of the seed for the failure message. The last "(fresh)" in it shows
    // after which step the picture was still right.
    std::string done = "seed " + std::to_string(seed) + " at scale " + std::to_string(scale);
    const ShownControl shown(ShownControl::MakeDoc(9, flx::PDF::GetOddEntries), 400, 300, scale);
    shown.control->SetPagePresentationMode(1 + static_cast<int>(seed % 6));
    for (int check = 0; check < 8; ++check) {
      for (int step = 0; step < 5; ++step) {
        done += "\n  " + DoSomething(shown, random);
        // About a third of the steps get no time at all, so the next one meets work that has only
        // just begun. The others get up to 249 ms.
        shown.host->Advance(milliseconds(random() % 3 == 0 ? 0 : random() % 250));
      }
      User(shown).Leave();
      ASSERT_TRUE(shown.LooksFresh()) << done << "\n  in mode " << shown.control->GetPagePresentationMode();
      done += "\n  (fresh)";
    }
  }
}

// Nothing is left to wait for, whatever was done.
TEST_F(ViewScrollingTest, SleepsWhenAllIsDone) {
  const struct {
    const char* name;
    std::function<void(const ShownControl&)> act;
  } cases[] = {
      {"nothing", [](const ShownControl&) {}},
      {"a zoom", [](const ShownControl& shown) { User(shown).Wheel(-2, true); }},
      {"a drag", [](const ShownControl& shown) { User(shown).Drag(300, 200, 80, 50); }},
      {"a pinch", [](const ShownControl& shown) { User(shown).Pinch(150, 150, 20, 50); }},
      {"another mode",
       [](const ShownControl& shown) {
         // The scrolling is still under way when the mode changes, so its motion has to end with
         // the old mode.
         User(shown).Wheel(1);
         shown.control->SetPagePresentationMode(PDFViewCtrl::e_facing);
       }},
      {"a closed document",
       [](const ShownControl& shown) {
         // With refreshing on, a later refresh may be due when the document goes. It must not keep
         // waking the view.
         shown.control->SetRenderRefreshEnabled(true);
         shown.control->CloseDoc();
       }},
      {"a detached document",
       [](const ShownControl& shown) {
         shown.control->SetRenderRefreshEnabled(true);
         shown.control->DetachDocument();
       }},
  };
  for (const int mode : {PDFViewCtrl::e_single_page, PDFViewCtrl::e_single_continuous}) {
    for (const auto& [name, act] : cases) {
      SCOPED_TRACE(std::string(name) + " in mode " + std::to_string(mode));
      const ShownControl shown(ShownControl::MakeDoc(9));
      shown.control->SetPagePresentationMode(mode);
      ASSERT_TRUE(shown.Rest());
      act(shown);
      ASSERT_TRUE(shown.Rest());
      // Work that was put off for up to four seconds comes due here, before the last frame is
      // asked what it waits for.
      shown.host->Advance(std::chrono::seconds(4));
      // next is the time until another frame is wanted. Empty means that the view sleeps until
      // something happens.
      EXPECT_FALSE(shown.host->GetRoot()->RunFrame(shown.host->GetPixels()).next);
    }
  }
}

// A refresh waits while the user moves the view, and for the double time after a request.
TEST_F(ViewScrollingTest, RefreshesAgainWhenADragIsCutShort) {
  constexpr milliseconds interval(100);
  const ShownControl shown(ShownControl::MakeDoc(9));
  shown.control->SetPagePresentationMode(PDFViewCtrl::e_single_page);
  ASSERT_TRUE(shown.Rest());
  shown.control->SetZoom(2 * shown.control->GetZoom());
  shown.control->SetRenderRefreshInterval(interval);
  shown.control->SetRenderRefreshEnabled(true);
  ASSERT_TRUE(shown.Rest());
  const User user(shown);
  user.Point(PointerAction::e_pressed, 200, 250);
  user.Point(PointerAction::e_moved, 200, 150);
  shown.host->Advance(milliseconds(16));
  // Comes between the move and the release, so the drag loses its page while the finger is still
  // down. The release must still end the state in which refreshes wait.
  shown.control->SetCurrentPage(5);
  user.Point(PointerAction::e_released, 200, 150);
  ASSERT_TRUE(shown.Rest());
  for (int frame = 0; frame < 20; ++frame) {
    shown.host->Advance(milliseconds(16));
    const auto next = shown.host->GetRoot()->RunFrame(shown.host->GetPixels()).next;
    // No next frame counts as the longest time and fails too, so a refresh that never starts again
    // is noticed. The 20 frames span 320 ms, more than three intervals.
    EXPECT_LE(next.value_or(milliseconds::max()), interval);
  }
}

// How far the second picture is moved against the first, in pixels along an axis, by what differs least.
int FindShift(const Picture& first, const Picture& second, bool is_horizontal) {
  constexpr int reach = 4;
  const auto get_difference = [&](int shift) {
    std::int64_t sum = 0;
    // The margins keep the shifted place inside the picture: with a height of 300, y runs from 4
    // to 291 and y + shift from 0 to 295. Both pictures must have the same size, as the first
    // one's width serves for both.
    for (int y = reach; y < first.height - 2 * reach; ++y) {
      for (int x = reach; x < first.width - 2 * reach; ++x) {
        const std::size_t place = std::size_t{4} * (y * first.width + x);
        // In bytes and signed: one row up in a picture 400 wide is -1600. The loop below leaves
        // out the fourth byte of each pixel.
        const std::ptrdiff_t step = std::ptrdiff_t{4} * shift * (is_horizontal ? 1 : first.width);
        for (int i = 0; i < 3; ++i)
          sum += std::abs(first.pixels[place + i] - second.pixels[place + step + i]);
      }
    }
    return sum;
  };
  // Starting from 0 and asking for strictly less means that a tie with 0 counts as no shift, as in
  // a picture of one colour.
  int best = 0;
  for (int shift = -reach; shift <= reach; ++shift)
    if (get_difference(shift) < get_difference(best)) best = shift;
  return best;
}

TEST_F(ViewScrollingTest, StaysInPlaceWhenTheZoomIsDrawnAnew) {
  for (const int mode : {PDFViewCtrl::e_single_page, PDFViewCtrl::e_single_continuous,
                         PDFViewCtrl::e_facing_continuous_cover}) {
    const ShownControl shown(ShownControl::MakeDoc(30), 400, 300, 1.25);
    const User user(shown);
    shown.control->SetPagePresentationMode(mode);
    EXPECT_TRUE(shown.Rest());
    shown.control->SetCurrentPage(21);
    // Pages narrower than the view would be centred again.
    user.Wheel(-4, true);
    EXPECT_TRUE(shown.Rest());
    // First 1.44 times larger, then 1.2 times smaller, so the zoom stays above the one reached
    // before the loop and the pages stay wide.
    for (const int notches : {-2, 1}) {
      const double zoom = shown.control->GetZoom();
      user.Wheel(notches, true, 180, 130);
      // Arrived, but not drawn.
      shown.host->Advance(milliseconds(160));
      const Picture magnified = shown.GetPicture();
      // The control still reports the old zoom, which shows that the picture above was taken
      // before the new one was drawn.
      EXPECT_EQ(shown.control->GetZoom(), zoom);
      EXPECT_TRUE(shown.Rest());
      EXPECT_NEAR(shown.control->GetZoom(), zoom * std::pow(1.2, -notches), 1e-6);
      for (const bool is_horizontal : {true, false})
        EXPECT_LE(std::abs(FindShift(magnified, shown.GetPicture(), is_horizontal)), 1)
            << "mode " << mode << ", " << notches << " notches";
    }
  }
}

// The canvas shows a part of it, which slides along.
TEST_F(ViewScrollingTest, ReachesAllOfATallDocument) {
  constexpr int page_count = 8000;
  const ShownControl shown(ShownControl::MakeDoc(page_count), 400, 300, 1.25);
  PDFViewCtrl& control = *shown.control;
  const User user(shown);
  control.SetPageViewMode(PDFViewCtrl::e_fit_width);
  // Holds only until the zoom changes in the loop below. The space between pages is part of it.
  const double page_height = control.GetCanvasHeight() / page_count;
  ASSERT_GT(control.GetCanvasHeight(), 3'000'000);
  const Internal::ContentTree& tree = shown.GetImpl().GetTree();
  const auto get_place = [&] { return control.GetVScrollPosition() / page_height; };

  user.Press(Key::e_end);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetCurrentPage(), page_count);
  EXPECT_LE(tree.GetCurrent().content->GetHeight(), 2'000'000);
  // On the scroll bar, above the thumb, and then with the thumb.
  user.Drag(395, 20, 395, 20, PointerDeviceType::e_mouse);
  EXPECT_TRUE(shown.LooksFresh());
  // The view is 300 / 1.25 = 240 units high. The end lies at the canvas height less 240, and a
  // click above the thumb goes back by 0.9 of a view, 216 units, which makes 1.9 * 240 in all.
  EXPECT_NEAR(control.GetVScrollPosition(), control.GetCanvasHeight() - 1.9 * 240, 2);
  // Pixel 150 of 300 is the middle of the bar, so about page 4000 should show, give or take 400.
  user.Drag(395, 280, 395, 150, PointerDeviceType::e_mouse);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_NEAR(get_place(), page_count / 2.0, page_count / 20.0);

  // Across the places where the window slides.
  for (const double place : {1'600'000.0, 2'600'000.0, 400'000.0}) {
    control.SetVScrollPosition(place);
    // Goes 1200 units down and 1800 up, so a border near the start is crossed both ways. The
    // position must not jump when the window slides.
    for (const int notches : {6, 6, -6, -6, -6}) {
      const double start = control.GetVScrollPosition();
      user.Wheel(notches);
      shown.host->Advance(milliseconds(200));
      EXPECT_NEAR(control.GetVScrollPosition(), start + 100 * notches, 1);
    }
    EXPECT_TRUE(shown.LooksFresh());
    user.Drag(100, 250, 100, 50);
    user.Wheel(-2, true);
    EXPECT_TRUE(shown.LooksFresh());
  }
  user.Press(Key::e_home);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetVScrollPosition(), 0);
}

// The view goes, or gets another document, while a finger or the wheel moves it.
TEST_F(ViewScrollingHostile, EndsInTheMiddleOfAGesture) {
  const std::function<void(PDFViewCtrl&)> ends[] = {
      [](PDFViewCtrl& control) { control.Close(); },
      [](PDFViewCtrl& control) { control.ReleaseViewEngine(); },
      [](PDFViewCtrl& control) { control.CloseDoc(); },
      [](PDFViewCtrl& control) { control.GetDoc()->Close(); },
      [](PDFViewCtrl& control) { control.SetDoc(ShownControl::MakeDoc(2)); },
      [](PDFViewCtrl& control) { control.SetPagePresentationMode(PDFViewCtrl::e_facing); },
  };
  for (const auto& end : ends) {
    for (const int mode : {PDFViewCtrl::e_single_page, PDFViewCtrl::e_single_continuous}) {
      // In an event, or so many milliseconds after the zoom.
      for (const int time : {-2, -1, 130, 240}) {
        const ShownControl shown(ShownControl::MakeDoc(9));
        const User user(shown);
        shown.control->SetPagePresentationMode(mode);
        EXPECT_TRUE(shown.Rest());
        bool has_ended = false;
        const auto end_once = [&] {
          // The flag is set before the call, because ending can itself raise the event that led
          // here, and OnViewChanged may come many times.
          if (!std::exchange(has_ended, true)) end(*shown.control);
        };
        if (time == -2) shown.control->OnScale.Add(end_once);
        if (time == -1) shown.control->OnViewChanged.Add([&](const auto&, const auto&) { end_once(); });
        user.Wheel(-2, true);
        shown.host->Advance(milliseconds(std::max(time, 0)));
        if (time >= 0) end_once();
        // The gestures go on after the end and reach a control that is closed, empty or newly
        // filled. Nothing is compared here: the test passes if all of this runs through.
        user.Pinch(150, 150, 20, 40);
        user.Drag(300, 150, 50, 150);
        shown.host->Advance(std::chrono::seconds(3));
      }
    }
  }
}

}  // namespace

}  // namespace folivex::PDF
