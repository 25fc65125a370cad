// Frames of a viewer of 1920 by 1080 over a long canvas of pages. Each has a small preview beneath its tiles.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include <folivex/Xaml/Image.h>
#include <folivex/Xaml/OffscreenHost.h>
#include <folivex/Xaml/ScrollViewer.h>

namespace folivex::Xaml {
namespace {

// The bitmap is a square of opaque white with four bytes a pixel. Its side in pixels is separate
// from the size at which it is shown, so a small bitmap can be stretched over a page.
Ref<Image> MakeImage(int pixels, double left, double top, double size) {
  const Ref<Image> image = Image::New();
  image->SetSource(
      WriteableBitmap::New(pixels, pixels, std::vector<std::uint8_t>(std::size_t{4} * pixels * pixels, 255)));
  image->SetCanvasLeft(left);
  image->SetCanvasTop(top);
  image->SetWidth(size);
  image->SetHeight(size);
  return image;
}

Ref<ScrollViewer> MakePages(bool has_tiles) {
  constexpr int page_size = 1920, page_count = 10, tile_size = 240;
  const Ref<Canvas> canvas = Canvas::New();
  canvas->SetWidth(page_size);
  canvas->SetHeight(page_size * page_count);
  for (int page = 0; page < page_count; ++page)
    canvas->Append(MakeImage(300, 0, page * page_size, page_size));
  // Tiles of 240 make 8 columns and 80 rows, 640 images in all. They are appended after the
  // previews and so lie above them.
  for (int y = 0; has_tiles && y < page_size * page_count; y += tile_size)
    for (int x = 0; x < page_size; x += tile_size) canvas->Append(MakeImage(tile_size, x, y, tile_size));
  const Ref<ScrollViewer> viewer = ScrollViewer::New();
  viewer->SetContent(canvas);
  return viewer;
}

// The step moves or zooms the viewer before the clock starts, so the samples hold only the time of
// Advance.
template <class Step>
void RunFrames(benchmark::State& state, bool has_tiles, Step step) {
  using Clock = std::chrono::steady_clock;
  const Ref<OffscreenHost> host = OffscreenHost::New(1920, 1080);
  const Ref<ScrollViewer> viewer = MakePages(has_tiles);
  host->GetRoot()->SetContent(viewer);
  // One frame runs before the loop, which keeps the first pass over the new content out of the
  // samples.
  host->Advance({});
  std::vector<double> times;
  int frame = 0;
  for (auto _ : state) {
    step(*viewer, ++frame);
    const Clock::time_point start = Clock::now();
    host->Advance({});
    times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  }
  std::sort(times.begin(), times.end());
  state.counters["median_ms"] = times[times.size() / 2];
  // With 1000 samples this is index 990. The index stays below the size for any count above zero,
  // even for a single sample.
  state.counters["p99_ms"] = times[times.size() * 99 / 100];
}

// Frame 405 is at 14985 and frame 406 wraps round to 22. The offset stays below 15000, within the
// 18120 that a canvas of 19200 allows a window of 1080.
void Scroll(ScrollViewer& viewer, int frame) { viewer.ScrollToVerticalOffset(frame * 37 % 15000); }
// The factor climbs from 1.01 to 1.99 in steps of 0.02 and falls back at every fiftieth frame, so
// it is never exactly 1.
void Zoom(ScrollViewer& viewer, int frame) { viewer.ZoomToFactor(1 + frame % 50 * 0.02 + 0.01); }

void ScrollTiles(benchmark::State& state) { RunFrames(state, true, Scroll); }
void ZoomTiles(benchmark::State& state) { RunFrames(state, true, Zoom); }
void ScrollPreviews(benchmark::State& state) { RunFrames(state, false, Scroll); }

BENCHMARK(ScrollTiles)->Unit(benchmark::kMillisecond);
BENCHMARK(ZoomTiles)->Unit(benchmark::kMillisecond);
BENCHMARK(ScrollPreviews)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace folivex::Xaml
