/*
 * Runs a tree of elements without a window, on a clock that moves only when asked. Advance and
 * RunUntil push the clock forward and after each step run a frame if one was requested or has come
 * due, which paints into the host's own pixels. The dispatcher reads the same clock. RequestFrame
 * may come from other threads, so it only sets a flag under the mutex and wakes RunUntil.
 */
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

#include <folivex/Runtime/Dispatcher.h>
#include <folivex/Xaml/OffscreenHost.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Xaml {

namespace {

constexpr std::chrono::milliseconds s_frame_time{16};

class OffscreenHostImpl final : public OffscreenHost, private folivex::Internal::LiveObject {
public:
  using Time = std::chrono::steady_clock::time_point;

  OffscreenHostImpl() {
    // Shares the time instead of pointing at the host, so the clock can be read as long as the
    // dispatcher has it.
    m_dispatcher->SetClock([time = mp_time] { return *time; });
  }
  ~OffscreenHostImpl() override {
    // First, since other threads may still ask for a frame.
    m_root = nullptr;
    m_dispatcher->SetClock({});
  }

  // Not in the constructor: the root refers to its host.
  void MakeRoot(int width, int height, double scale) {
    m_root = XamlRoot::New(Ref<IHost>(RefTo(this)), scale);
    Resize(width, height);
  }

  void RequestFrame() override {
    {
      const std::lock_guard lock(m_mutex);
      m_is_requested = true;
    }
    m_woken.notify_all();
  }
  void SetClipboardText(const String& text) override { m_clipboard_text = text; }
  String GetClipboardText() override { return m_clipboard_text; }
  Ref<XamlRoot> GetRoot() override { return m_root; }

  void Resize(int width, int height) override {
    constexpr int limit = 1 << 14;
    if (width < 1 || height < 1 || width > limit || height > limit)
      throw Exception(E_INVALIDARG, "A host can't have this size");
    // The limit keeps this to 4 * 16384 * 16384 bytes, which is 1 GiB. Buffers that GetPixels gave
    // out before are void afterwards.
    m_pixels.assign(std::size_t{4} * width * height, 0);
    m_width = width;
    m_height = height;
    m_root->SetSize(width, height);
  }
  PixelBuffer GetPixels() override { return {m_pixels.data(), m_width, m_height, 4 * m_width}; }

  void Advance(std::chrono::milliseconds time) override {
    const Time end = *mp_time + time;
    RunDueFrame();
    // The last step is cut short: 40 ms stop at 16, 32 and 40, and each stop runs a frame only if
    // it is due.
    while (*mp_time < end) {
      *mp_time = std::min<Time>(*mp_time + s_frame_time, end);
      RunDueFrame();
    }
  }

  // The limit counts real time, while the host's clock moves 16 ms a round. The condition is asked
  // at least once, and outside the lock, as it may lead to RequestFrame.
  bool RunUntil(const std::function<bool()>& condition, std::chrono::milliseconds limit) override {
    const Time end = std::chrono::steady_clock::now() + limit;
    while (true) {
      RunDueFrame();
      if (condition()) return true;
      if (std::chrono::steady_clock::now() >= end) return false;
      // Nothing moves by itself, so real time has to pass for others.
      std::unique_lock lock(m_mutex);
      if (m_next != *mp_time) m_woken.wait_for(lock, s_frame_time, [this] { return m_is_requested; });
      *mp_time += s_frame_time;
    }
  }

private:
  void RunDueFrame() {
    {
      const std::lock_guard lock(m_mutex);
      if (!m_is_requested && !(m_next && *m_next <= *mp_time)) return;
      // Cleared before the frame, so that a request made during it leads to another. The lock has
      // to be gone by then, since RequestFrame takes it.
      m_is_requested = false;
    }
    m_next.reset();
    const FrameResult result = m_root->RunFrame(GetPixels());
    if (result.next) m_next = *mp_time + *result.next;
  }

  const Ref<Dispatcher> m_dispatcher = Dispatcher::New();
  const std::shared_ptr<Time> mp_time = std::make_shared<Time>(std::chrono::steady_clock::now());
  Ref<XamlRoot> m_root;
  int m_width = 0, m_height = 0;
  std::vector<std::uint8_t> m_pixels;
  String m_clipboard_text;
  std::optional<Time> m_next;
  std::mutex m_mutex;
  std::condition_variable m_woken;
  bool m_is_requested = false;
};

struct OffscreenHostStatics final : OffscreenHost::Statics {
  Ref<OffscreenHost> New(int width, int height, double scale) override {
    Ref<OffscreenHostImpl> host = Make<OffscreenHostImpl>();
    host->MakeRoot(width, height, scale);
    return host;
  }
};
folivex::Internal::Registration<OffscreenHostStatics> offscreen_host_registration;

}  // namespace

}  // namespace folivex::Xaml
