/*
 * Sends random input to a tree of viewers and a flip view, 400 steps for each of 40 seeds, while
 * their handlers change the same tree. After each seed the pointers are cancelled, time runs on
 * until nothing should move, and the picture built up by partial repaints is compared with a full
 * one. At the end the runtime is asked whether it could be unloaded.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <vector>

#include "Platform/Xaml/FlipView.h"
#include "Platform/Xaml/Picture.h"

namespace folivex::Xaml {
namespace {
using std::chrono::milliseconds;

// Shakes a tree of viewers and a flip view, whose handlers scroll, turn and rebuild it.
class Shaker {
public:
  explicit Shaker(int seed) : m_random(seed), m_host(OffscreenHost::New(200, 150, seed % 3 == 0 ? 1.25 : 1)) {
    m_host->GetRoot()->SetContent(m_grid);
    // Comes before the handler is added, so the first items cause no random turn.
    ResetItems();
    m_flip_view->SelectionChanged.Add([this] {
      // A turn can raise SelectionChanged again from within it. As only about one call in six
      // turns on, the chain soon ends.
      if (Pick(0, 5) == 0) Turn();
    });
  }

  void Step() {
    const Ref<XamlRoot> root = m_host->GetRoot();
    // Some points fall up to 5 outside the host of 200 x 150.
    const double x = Pick(-5, 205), y = Pick(-5, 155);
    const Modifiers modifiers = {Pick(0, 1) == 1, Pick(0, 1) == 1, false};
    const int id = Pick(0, 2);
    const auto device = id == 0 ? PointerDeviceType::e_mouse : PointerDeviceType::e_touch;
    switch (Pick(0, 11)) {
      case 0:
        if (m_grid->GetChildrenCount() < 6) m_grid->Append(MakeViewer());
        break;
      case 1:
        // Appending an element that already has a parent throws.
        if (!m_flip_view->GetParent()) m_grid->Append(m_flip_view);
        break;
      case 2:
        // With more than 3 children the indices 0 to 3 are all valid.
        if (m_grid->GetChildrenCount() > 3) m_grid->RemoveAt(Pick(0, 3));
        break;
      case 3:
        root->SendPointer({PointerAction::e_pressed, device, id, PointerButton::e_left, x, y});
        break;
      case 4:
      case 5:
        root->SendPointer({PointerAction::e_moved, device, id, PointerButton::e_left, x, y});
        break;
      case 6:
        root->SendPointer({PointerAction::e_released, device, id, PointerButton::e_left, x, y});
        break;
      case 7:
        root->SendWheel({x, y, Pick(-4, 4) / 2.0, Pick(-4, 4) / 2.0, modifiers});
        break;
      case 8:
        root->SendKey(static_cast<Key>(Pick(0, 11)), modifiers);
        break;
      case 9:
        m_host->Advance(milliseconds(Pick(0, 200)));
        break;
      case 10:
        Turn();
        break;
      default:
        if (Pick(0, 9) == 0) ResetItems();
        break;
    }
  }

  // The picture that grew by damages is the one that a whole frame gives.
  void ExpectSoundRest() {
    for (int id = 0; id < 3; ++id)
      m_host->GetRoot()->SendPointer({PointerAction::e_cancelled,
                                      id == 0 ? PointerDeviceType::e_mouse : PointerDeviceType::e_touch, id});
    m_host->Advance(std::chrono::seconds(10));
    const PixelBuffer picture = m_host->GetPixels();
    // A copy is needed, since RunFrame paints into the same memory.
    const std::vector<std::uint8_t> grown(picture.row0, picture.row0 + picture.stride * picture.height);
    m_host->GetRoot()->Invalidate();
    EXPECT_FALSE(m_host->GetRoot()->RunFrame(picture).next);
    EXPECT_TRUE(std::equal(grown.begin(), grown.end(), picture.row0));
  }

private:
  int Pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_random); }

  Ref<ScrollViewer> MakeViewer() {
    const Ref<ScrollViewer> viewer = ScrollViewer::New();
    viewer->SetZoomMode(ZoomMode::e_enabled);
    viewer->SetHorizontalScrollBarVisibility(static_cast<ScrollBarVisibility>(Pick(0, 3)));
    viewer->SetContent(MakeTwoHalves(Pick(10, 900), Pick(10, 3000)));
    // Captures a plain reference, since a Ref held by the viewer's own handler would keep the
    // viewer alive for ever.
    viewer->ViewChanged.Add([this, &viewer = *viewer](const ScrollViewerViewChangedEventArgs&) {
      if (Pick(0, 9) == 0) viewer.ChangeView({}, Pick(0, 2000), Pick(1, 40) / 10.0);
      if (Pick(0, 99) == 0) m_grid->Clear();
    });
    return viewer;
  }
  void ResetItems() {
    m_flip_view->SetItems(Pick(0, 30), [this](int) { return Ref<UIElement>(MakeViewer()); });
  }
  // For an empty view both bounds are -1.
  void Turn() { m_flip_view->SetSelectedIndex(Pick(-1, m_flip_view->GetItemCount() - 1)); }

  std::mt19937 m_random;
  const Ref<OffscreenHost> m_host;
  const Ref<Grid> m_grid = Grid::New();
  const Ref<FlipView> m_flip_view = Make<FlipView>();
};

TEST(RandomInputHostile, LeavesNoStalePixelAndNoObject) {
  for (int seed = 0; seed < 40; ++seed) {
    SCOPED_TRACE(seed);
    Shaker shaker(seed);
    for (int i = 0; i < 400; ++i) shaker.Step();
    shaker.ExpectSoundRest();
  }
  // Asked outside the loop, when the last shaker and its tree have been destroyed.
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

}  // namespace
}  // namespace folivex::Xaml
