#pragma once
#include <gtest/gtest.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "PDF/Render/DrawnPage.h"
#include "PDF/View/NumberedFile.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {

// BGRA pixels without padding.
struct Picture {
  Picture(int picture_width, int picture_height, const std::uint8_t* source = nullptr)
      : width(picture_width), height(picture_height), pixels(std::size_t{4} * width * height) {
    if (source) std::copy_n(source, pixels.size(), pixels.begin());
  }
  Surface GetSurface() { return {pixels.data(), 4 * width, width, height, 4}; }
  RGB At(int x, int y) const {
    const std::uint8_t* const pixel = &pixels.at(4 * (y * width + x));
    return {pixel[2], pixel[1], pixel[0]};
  }

  int width, height;
  std::vector<std::uint8_t> pixels;
};

// But for what rounding may cost.
inline testing::AssertionResult LookAlike(const Picture& first, const Picture& second) {
  if (first.width != second.width || first.height != second.height)
    return testing::AssertionFailure() << "the sizes differ";
  for (int y = 0; y < first.height; ++y) {
    for (int x = 0; x < first.width; ++x) {
      if (first.At(x, y) != second.At(x, y))
        return testing::AssertionFailure()
               << "at " << x << ", " << y << ": " << first.At(x, y) << " and " << second.At(x, y);
    }
  }
  return testing::AssertionSuccess();
}

// A box of canvas pixels in one pass, by a rasterizer of its own with the default options.
inline Picture DrawFresh(const Viewport& viewport, const IntBox& area, const CanvasStyle& style = {}) {
  Picture picture(area.Width(), area.Height());
  RenderJob job(viewport, area, style);
  job.target = picture.GetSurface();
  RenderThread thread;
  thread.Start(std::move(job));
  thread.Wait();
  return picture;
}

// Hears a view's render callbacks, and can keep a pass from drawing. It must outlive the view.
class PassLog {
public:
  void Listen(PDFViewImpl& view) {
    view.SetRenderBeginProc([](void* self) { static_cast<PassLog*>(self)->OnBegin(); }, this);
    view.SetRenderFinishProc(
        [](void* self, bool cancelled) { static_cast<PassLog*>(self)->OnFinish(cancelled); }, this);
  }
  // Runs the action, which starts a pass, and returns when that waits before its first page.
  void HoldPass(const std::function<void()>& start) {
    SetGate(e_closed);
    start();
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_gate == e_reached; });
  }
  void Release() { SetGate(e_open); }
  // Whether each pass since the last call was cancelled.
  std::vector<bool> TakePasses() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_passes, {});
  }

private:
  enum Gate { e_open, e_closed, e_reached };

  void SetGate(Gate gate) {
    const std::lock_guard lock(m_mutex);
    m_gate = gate;
    m_changed.notify_all();
  }
  void OnBegin() {
    std::unique_lock lock(m_mutex);
    if (m_gate == e_closed) m_gate = e_reached;
    m_changed.notify_all();
    m_changed.wait(lock, [this] { return m_gate != e_reached; });
  }
  void OnFinish(bool cancelled) {
    const std::lock_guard lock(m_mutex);
    m_passes.push_back(cancelled);
  }

  std::mutex m_mutex;
  std::condition_variable m_changed;
  Gate m_gate = e_open;
  std::vector<bool> m_passes;
};

// A document in a view that has finished its first pass. At the default size, pages of 200 units fit at
// zoom 1.
struct ShownDoc {
  explicit ShownDoc(PDFDoc shown_doc, int width = 224, int height = 400) : doc(std::move(shown_doc)) {
    log.Listen(view);
    view.SetDoc(doc);
    view.OnSize(width, height);
    view.WaitForRendering();
    log.TakePasses();
  }
  explicit ShownDoc(int page_count, const PageEntries& get_entries = {})
      : ShownDoc(PDFDoc(MakeNumberedFile(page_count, get_entries).Bytes())) {}

  // Waits for the running pass.
  Picture GetPicture() const {
    view.WaitForRendering();
    return {view.GetViewWidth(), view.GetViewHeight(), view.GetBuffer()};
  }
  testing::AssertionResult LooksFresh() const {
    return LookAlike(GetPicture(), DrawFresh(view.GetViewport(), view.GetViewport().GetVisiblePixels()));
  }

  PDFDoc doc;
  PassLog log;
  PDFViewImpl view;
};

}  // namespace flx::PDF
