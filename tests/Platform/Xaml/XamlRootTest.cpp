/*
 * Checks how a root turns changes, input and calls from other threads into frames and events. Some
 * tests run a root by hand against a host that merely counts the requests for a frame; the others
 * use an offscreen host, where Advance runs the frames. Handlers write words into a shared string
 * or raise a counter, so that order and number can be compared after each frame.
 */
#include <folivex/Xaml/XamlRoot.h>

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include <folivex/Runtime/Dispatcher.h>

#include "Platform/Xaml/Picture.h"

namespace folivex::Xaml {
namespace {
using std::chrono::milliseconds;

// Stands in for a window: it counts the requests but runs no frame itself, so the test decides
// when one runs.
class CountingHost final : public IHost {
public:
  void RequestFrame() override { ++m_request_count; }
  void SetClipboardText(const String&) override {}
  int m_request_count = 0;
};

TEST(XamlRoot, AsksForAFrameOnlyWhenSomethingChanged) {
  const Ref<CountingHost> host = Make<CountingHost>();
  const Ref<XamlRoot> root = XamlRoot::New(host);
  std::vector<std::uint8_t> pixels(4 * 50 * 50);
  // The last number is the length of a row in bytes, 50 pixels of 4 bytes.
  const PixelBuffer buffer = {pixels.data(), 50, 50, 200};
  const Ref<Canvas> canvas = Canvas::New();
  const Ref<Rectangle> box = MakeBox(s_red, 10, 10, 5, 5);
  canvas->Append(box);
  root->SetSize(50, 50);
  root->SetContent(canvas);
  // Several changes before a frame lead to a single request.
  EXPECT_EQ(host->m_request_count, 1);
  EXPECT_EQ(root->RunFrame(buffer).damage, (PixelRect{0, 0, 50, 50}));
  EXPECT_EQ(host->m_request_count, 1);
  const FrameResult idle = root->RunFrame(buffer);
  EXPECT_TRUE(idle.damage.IsEmpty());
  EXPECT_FALSE(idle.next);

  box->SetCanvasLeft(12);
  box->SetCanvasTop(11);
  EXPECT_EQ(host->m_request_count, 2);
  // The damage covers the old place, 10 to 15 both ways, and the new one, 12 to 17 across and 11
  // to 16 down. The rectangle is given by its edges, not by a size.
  EXPECT_EQ(root->RunFrame(buffer).damage, (PixelRect{10, 10, 17, 16}));

  Dispatcher::GetForCurrentThread()->RunAsync(Dispatcher::Priority::e_normal, [] {});
  // A queued call needs a frame as well, even though nothing visible has changed.
  EXPECT_EQ(host->m_request_count, 3);
  root->RunFrame(buffer);
  EXPECT_EQ(host->m_request_count, 3);
}

TEST(XamlRoot, RaisesSizesAndLoadedOnceFromTheOutside) {
  const Ref<OffscreenHost> host = OffscreenHost::New(100, 100);
  std::string events;
  const Ref<Grid> outer = Grid::New(), inner = Grid::New();
  const auto watch = [&](const Ref<UIElement>& element, const std::string& name) {
    // The name is captured by value because the handler outlives this call and the string passed
    // to it.
    element->SizeChanged.Add([&, name](const SizeChangedEventArgs& args) {
      events += name + std::to_string(static_cast<int>(args.new_size.width)) + ' ';
    });
    element->Loaded.Add([&, name] { events += name + "! "; });
  };
  watch(outer, "outer");
  watch(inner, "inner");
  outer->Append(inner);
  inner->SetWidth(10);
  inner->SetWidth(20);
  host->GetRoot()->SetContent(outer);
  outer->UpdateLayout();
  // Layout alone raises nothing; the events wait for the frame.
  EXPECT_EQ(events, "");
  host->Advance(milliseconds(100));
  // The width of 10 was replaced before the frame, so only 20 is reported. Sizes come before the
  // loaded events, and the outer element before the inner in both.
  EXPECT_EQ(std::exchange(events, {}), "outer100 inner20 outer! inner! ");

  outer->Clear();
  outer->Append(inner);
  host->Advance(milliseconds(100));
  // Being put back counts as loading again, but the size is the same and isn't reported a second
  // time.
  EXPECT_EQ(std::exchange(events, {}), "inner! ");
  outer->Clear();
  inner->SetWidth(30);
  host->Advance(milliseconds(100));
  // An element outside the tree raises nothing, although its width has changed.
  EXPECT_EQ(events, "");
}

TEST(XamlRoot, LetsHandlersRebuildTheTree) {
  const Ref<OffscreenHost> host = OffscreenHost::New(100, 100);
  const Ref<Grid> outer = Grid::New();
  int count = 0;
  // Each new child is replaced as soon as it is loaded.
  std::function<void()> replace = [&] {
    // From the second call on, this removes the very element whose handler is running, and the
    // root has to cope with that.
    outer->Clear();
    const Ref<Grid> child = Grid::New();
    // The outer grid's handler makes the first child, and the first four children each cause the
    // next. The fifth has no handler, which ends the chain at a count of 5, all in one frame.
    if (++count < 5) child->Loaded.Add(replace);
    outer->Append(child);
  };
  outer->Loaded.Add(replace);
  host->GetRoot()->SetContent(outer);
  host->Advance({});
  EXPECT_EQ(count, 5);

  // One that never ends waits for the next frame.
  const Ref<Grid> restless = Grid::New();
  int size_count = 0;
  // Each report sets another width and so causes the next one. The frame gives up after eight
  // rounds, and the following frame goes on from there.
  restless->SizeChanged.Add([&](const SizeChangedEventArgs&) { restless->SetWidth(++size_count); });
  outer->Append(restless);
  host->Advance({});
  EXPECT_EQ(size_count, 8);
  host->Advance(milliseconds(16));
  EXPECT_GT(size_count, 8);
}

TEST(XamlRoot, GoesOnAfterAFailingHandler) {
  const Ref<OffscreenHost> host = OffscreenHost::New(20, 20);
  const Ref<Grid> grid = Grid::New();
  grid->SetBackground(SolidColorBrush::New(ToColor(s_red)));
  grid->Loaded.Add([] { throw Exception(E_FAIL, "Odd"); });
  host->GetRoot()->SetContent(grid);
  EXPECT_THROW(host->Advance({}), Exception);
  // The handler isn't called again, or this would throw as well. The root must be left in a state
  // from which the next frame can draw.
  host->Advance({});
  EXPECT_EQ(GetPixel(host->GetPixels(), 5, 5), s_red);
}

TEST(XamlRoot, BringsEventsUpToTheFirstThatHandlesThem) {
  const Ref<OffscreenHost> host = OffscreenHost::New(100, 100, 2);
  const Ref<Grid> outer = Grid::New();
  const Ref<Canvas> inner = Canvas::New();
  inner->SetMargin({10, 0, 0, 0});
  inner->SetBackground(SolidColorBrush::New({}));
  outer->Append(inner);
  std::string events;
  inner->PointerPressed.Add([&](PointerRoutedEventArgs& args) {
    events += "inner " + std::to_string(static_cast<int>(args.GetPosition(*inner).x)) + ' ';
    // This keeps the press from the outer grid's ordinary handler. The one for any press still
    // runs, and so does the tap.
    args.handled = true;
  });
  outer->PointerPressed.Add([&](PointerRoutedEventArgs&) { events += "outer "; });
  outer->AnyPointerPressed.Add([&](PointerRoutedEventArgs&) { events += "any "; });
  outer->Tapped.Add([&](TappedRoutedEventArgs&) { events += "tap "; });
  host->GetRoot()->SetContent(outer);
  host->Advance({});
  const auto press_and_release = [&](double x, double release_x) {
    host->GetRoot()->SendPointer(
        {PointerAction::e_pressed, PointerDeviceType::e_mouse, 0, PointerButton::e_left, x, 50});
    host->GetRoot()->SendPointer(
        {PointerAction::e_released, PointerDeviceType::e_mouse, 0, PointerButton::e_left, release_x, 50});
    return std::exchange(events, {});
  };
  // Input comes in pixels and the scale is 2: 60 pixels are 30 units, less the margin of 10 makes
  // 20. The release lies 16 pixels or 8 units away, which still counts as a tap, while 18 pixels
  // do not.
  EXPECT_EQ(press_and_release(60, 76), "inner 20 any tap ");
  EXPECT_EQ(press_and_release(60, 78), "inner 20 any ");
  // Nothing lies there, as the outer grid has no background.
  EXPECT_EQ(press_and_release(10, 10), "");
  inner->SetIsHitTestVisible(false);
  EXPECT_EQ(press_and_release(60, 60), "");
}

TEST(XamlRootThreads, WakesForOtherThreads) {
  const Ref<OffscreenHost> host = OffscreenHost::New(20, 20);
  const Ref<Grid> grid = Grid::New();
  host->GetRoot()->SetContent(grid);
  host->Advance({});
  const Ref<Dispatcher> dispatcher = grid->GetDispatcher();
  int count = 0;
  std::thread worker([&] {
    for (int i = 0; i < 100; ++i) dispatcher->RunAsync(Dispatcher::Priority::e_normal, [&] { ++count; });
  });
  // The worker only queues the calls. They run here, on the thread of the host, so the counter
  // needs no lock.
  EXPECT_TRUE(host->RunUntil([&] { return count == 100; }));
  worker.join();
  // With nothing left to do, the wait has to end by its timeout and report that the condition was
  // not met.
  EXPECT_FALSE(host->RunUntil([] { return false; }, milliseconds(20)));
}

}  // namespace
}  // namespace folivex::Xaml
