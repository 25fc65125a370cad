#pragma once
#include <atomic>

namespace flx::PDF {
class Action;
struct PageSelection;

// A function of the app's, and the data that it gets back.
template <class Proc>
struct AppCallback {
  explicit operator bool() const { return proc != nullptr; }

  Proc proc = nullptr;
  void* data = nullptr;
};

using CurrentPageProc = void (*)(int current_page, int page_count, void* data);
using CurrentZoomProc = void (*)(double zoom, void* data);
using RenderBeginProc = void (*)(void* data);
using RenderFinishProc = void (*)(void* data, bool cancelled);
using PartDownloadedProc = void (*)(int type, int page_number, void* data);
using FindTextProc = void (*)(bool found, PageSelection match, void* data);
// True when the app has dealt with the action.
using ActionProc = bool (*)(const Action& action, void* data);

struct ViewCallbacks {
  AppCallback<CurrentPageProc> current_page;
  AppCallback<CurrentZoomProc> current_zoom;
  AppCallback<RenderBeginProc> render_begin;
  AppCallback<RenderFinishProc> render_finish;
  AppCallback<PartDownloadedProc> part_downloaded;
  AppCallback<FindTextProc> find_text;
  AppCallback<ActionProc> action;
};

// Tells the app of each change of the current page and of the zoom once. Safe from any thread.
class PositionReporter {
public:
  struct Position {
    int page, page_count;
    double zoom;
  };

  void Report(const ViewCallbacks& callbacks, const Position& position) {
    if (const auto& callback = callbacks.current_page;
        callback && m_page.exchange(position.page) != position.page)
      callback.proc(position.page, position.page_count, callback.data);
    if (const auto& callback = callbacks.current_zoom;
        callback && m_zoom.exchange(position.zoom) != position.zoom)
      callback.proc(position.zoom, callback.data);
  }
  // Page 1 of another document is another page.
  void ForgetPage() { m_page = -1; }

private:
  std::atomic<int> m_page = -1;
  std::atomic<double> m_zoom = -1;
};

}  // namespace flx::PDF
