/*
 * Shows a tree of elements in a desktop window through SDL, which is loaded at run time. Run
 * sleeps until there is an event, a request or a due frame, passes input on to the root in pixels,
 * and paints no faster than the display refreshes. RunFrame lets the root paint into the window's
 * surface, or into a buffer that Present converts, and then the damaged part is shown. Other
 * threads reach the loop through atomic flags and an event that wakes it.
 */
#include <SDL.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <utility>
#include <vector>

#include <folivex/Xaml/Window.h>

#include "Platform/Runtime/Registration.h"
#include "Platform/SharedLibrary.h"

namespace folivex::Xaml {

namespace {

struct Sdl {
  flx::Platform::SharedLibrary library{"libSDL2-2.0.so.0"};
  FLX_LIBRARY_FUNCTION(library, SDL_InitSubSystem);
  FLX_LIBRARY_FUNCTION(library, SDL_QuitSubSystem);
  FLX_LIBRARY_FUNCTION(library, SDL_SetHint);
  FLX_LIBRARY_FUNCTION(library, SDL_GetError);
  FLX_LIBRARY_FUNCTION(library, SDL_GetCurrentVideoDriver);
  FLX_LIBRARY_FUNCTION(library, SDL_CreateWindow);
  FLX_LIBRARY_FUNCTION(library, SDL_DestroyWindow);
  FLX_LIBRARY_FUNCTION(library, SDL_ShowWindow);
  FLX_LIBRARY_FUNCTION(library, SDL_HideWindow);
  FLX_LIBRARY_FUNCTION(library, SDL_SetWindowTitle);
  FLX_LIBRARY_FUNCTION(library, SDL_GetWindowID);
  FLX_LIBRARY_FUNCTION(library, SDL_GetWindowSize);
  FLX_LIBRARY_FUNCTION(library, SDL_GetWindowSizeInPixels);
  FLX_LIBRARY_FUNCTION(library, SDL_GetWindowDisplayIndex);
  FLX_LIBRARY_FUNCTION(library, SDL_GetCurrentDisplayMode);
  FLX_LIBRARY_FUNCTION(library, SDL_GetWindowSurface);
  FLX_LIBRARY_FUNCTION(library, SDL_UpdateWindowSurfaceRects);
  FLX_LIBRARY_FUNCTION(library, SDL_ConvertPixels);
  FLX_LIBRARY_FUNCTION(library, SDL_SetClipboardText);
  FLX_LIBRARY_FUNCTION(library, SDL_PushEvent);
  FLX_LIBRARY_FUNCTION(library, SDL_PollEvent);
  FLX_LIBRARY_FUNCTION(library, SDL_WaitEventTimeout);

  // Loaded on the first call. When that throws, the static stays unmade and the next call tries
  // again, so WindowStatics::New can report the failure each time.
  static const Sdl& Get() {
    static const Sdl sdl;
    return sdl;
  }
};

// Holds SDL's video part for one window. SDL counts the starts, so the last session to go shuts it
// down. A copy would quit once too often, hence there are none.
class VideoSession {
public:
  VideoSession() {
    // The hints come before the start, where SDL looks at them. It then leaves signals to the
    // program, doesn't repeat touches as mouse events, lets the screen saver run and doesn't ask
    // the window manager to stop compositing.
    m_sdl.SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    m_sdl.SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
    m_sdl.SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    m_sdl.SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    // Otherwise it would look for Wayland where there is none, whose library then complains to the terminal.
    if (!std::getenv("WAYLAND_DISPLAY")) m_sdl.SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11");
    // Alone, as joysticks would have to be polled.
    if (m_sdl.SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
      throw Exception(E_FAIL, std::string("There is no display for a window: ") + m_sdl.SDL_GetError());
    const char* driver = m_sdl.SDL_GetCurrentVideoDriver();
    // Without a display it starts all the same, with windows that nobody sees.
    if (!driver || std::strcmp(driver, "offscreen") == 0 || std::strcmp(driver, "dummy") == 0) {
      // The destructor doesn't run after a constructor that throws, so the start is undone here.
      m_sdl.SDL_QuitSubSystem(SDL_INIT_VIDEO);
      throw Exception(E_FAIL, "There is no display for a window");
    }
    // A detour over the graphics card only costs time where the surface can be shown as it is.
    if (std::strcmp(driver, "x11") == 0) m_sdl.SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  }
  VideoSession(const VideoSession&) = delete;
  VideoSession& operator=(const VideoSession&) = delete;
  ~VideoSession() { m_sdl.SDL_QuitSubSystem(SDL_INIT_VIDEO); }

private:
  const Sdl& m_sdl = Sdl::Get();
};

Key ToKey(SDL_Keycode code) {
  switch (code) {
    case SDLK_LEFT:
      return Key::e_left;
    case SDLK_RIGHT:
      return Key::e_right;
    case SDLK_UP:
      return Key::e_up;
    case SDLK_DOWN:
      return Key::e_down;
    case SDLK_PAGEUP:
      return Key::e_page_up;
    case SDLK_PAGEDOWN:
      return Key::e_page_down;
    case SDLK_HOME:
      return Key::e_home;
    case SDLK_END:
      return Key::e_end;
    case SDLK_SPACE:
      return Key::e_space;
    // The plus shares its key with the equals sign on many keyboards.
    case SDLK_PLUS:
    case SDLK_EQUALS:
    case SDLK_KP_PLUS:
      return Key::e_plus;
    case SDLK_MINUS:
    case SDLK_KP_MINUS:
      return Key::e_minus;
    default:
      return Key::e_other;
  }
}

class WindowImpl final : public Window, public IHost, private folivex::Internal::LiveObject {
public:
  using Clock = std::chrono::steady_clock;

  // With scale 0 the size is taken as it is, and MakeRoot finds the scale. At scale 1.25 a width
  // of 800 asks for 1000. The window stays hidden until Run.
  WindowImpl(const String& title, int width, int height, double scale) {
    const double unit_scale = scale > 0 ? scale : 1;
    mp_window = m_sdl.SDL_CreateWindow(
        title.ToUtf8().c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
        static_cast<int>(std::lround(width * unit_scale)), static_cast<int>(std::lround(height * unit_scale)),
        SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
    if (!mp_window) throw Exception(E_FAIL, std::string("The window can't be made: ") + m_sdl.SDL_GetError());
    m_id = m_sdl.SDL_GetWindowID(mp_window);
  }
  ~WindowImpl() override {
    // First, since other threads may still ask for a frame.
    m_root = nullptr;
    m_sdl.SDL_DestroyWindow(mp_window);
  }

  // Not in the constructor: the root refers to its host.
  void MakeRoot(double scale) {
    m_root = XamlRoot::New(Ref<IHost>(RefTo(this)), scale > 0 ? scale : GetPixelsPerUnit());
    int width = 0, height = 0;
    m_sdl.SDL_GetWindowSizeInPixels(mp_window, &width, &height);
    m_root->SetSize(width, height);
  }

  Ref<XamlRoot> GetRoot() override { return m_root; }
  void SetTitle(const String& title) override { m_sdl.SDL_SetWindowTitle(mp_window, title.ToUtf8().c_str()); }
  void Close() override {
    m_is_closed = true;
    Wake();
  }
  void Run() override;

  void RequestFrame() override {
    m_is_requested = true;
    Wake();
  }
  void SetClipboardText(const String& text) override { m_sdl.SDL_SetClipboardText(text.ToUtf8().c_str()); }

private:
  // Handle ignores this event; its arrival alone ends the wait. SDL takes events from any thread.
  void Wake() {
    SDL_Event event = {};
    event.type = SDL_USEREVENT;
    m_sdl.SDL_PushEvent(&event);
  }
  // 2 when a window of 800 units has 1600 pixels, and 1 as long as either is unknown.
  double GetPixelsPerUnit() const {
    int units = 0, pixels = 0, height = 0;
    m_sdl.SDL_GetWindowSize(mp_window, &units, &height);
    m_sdl.SDL_GetWindowSizeInPixels(mp_window, &pixels, &height);
    return units > 0 && pixels > 0 ? static_cast<double>(pixels) / units : 1;
  }
  // 60 Hz give 16666 microseconds. A rate under 30, such as the 0 that SDL gives for an unknown
  // one, counts as 60.
  Clock::duration GetRefreshTime() const {
    SDL_DisplayMode mode = {};
    const int display = m_sdl.SDL_GetWindowDisplayIndex(mp_window);
    const bool is_known = display >= 0 && m_sdl.SDL_GetCurrentDisplayMode(display, &mode) == 0;
    return std::chrono::microseconds(1'000'000 /
                                     (is_known && mode.refresh_rate >= 30 ? mode.refresh_rate : 60));
  }

  void WaitForWork();
  void Handle(const SDL_Event& event);
  void HandleWindowEvent(const SDL_WindowEvent& event);
  void HandleKey(const SDL_KeyboardEvent& event);
  void SendMouse(PointerAction action, PointerButton button, int x, int y);
  void SendFinger(PointerAction action, const SDL_TouchFingerEvent& event);
  void RunFrame();
  void Present(SDL_Surface& surface, const PixelRect& damage);

  // First among the members, so it goes last, after the window is destroyed. It is also ended when
  // the constructor throws.
  const VideoSession m_session;
  const Sdl& m_sdl = Sdl::Get();
  SDL_Window* mp_window = nullptr;
  std::uint32_t m_id = 0;
  Ref<XamlRoot> m_root;
  std::atomic<bool> m_is_requested = false, m_is_closed = false;
  // When the next frame is due without a request.
  std::optional<Clock::time_point> m_next;
  // Zero like the refresh time, so the first frame needn't wait.
  Clock::time_point m_last_frame;
  Clock::duration m_refresh_time{0};
  Modifiers m_modifiers;
  int m_button_count = 0;
  // The surface of the last frame.
  const void* mp_pixels = nullptr;
  int m_width = 0, m_height = 0;
  bool m_is_exposed = true;
  // For displays with other pixels than ours.
  std::vector<std::uint8_t> m_own_pixels;
};

void WindowImpl::Run() {
  // A handler may let go of the last other reference while the loop still runs.
  const Ref<WindowImpl> self = RefTo(this);
  m_is_closed = false;
  m_sdl.SDL_ShowWindow(mp_window);
  while (!m_is_closed) {
    WaitForWork();
    SDL_Event event;
    while (!m_is_closed && m_sdl.SDL_PollEvent(&event)) Handle(event);
    // Taken after the events, whose handlers may last. A frame that comes too early stays due, and
    // WaitForWork sleeps for the rest.
    const Clock::time_point now = Clock::now();
    const bool is_due = m_is_requested || m_is_exposed || (m_next && *m_next <= now);
    // Input may have come before the screen can show another frame.
    if (!m_is_closed && is_due && now >= m_last_frame + m_refresh_time) RunFrame();
  }
  m_sdl.SDL_HideWindow(mp_window);
}

void WindowImpl::WaitForWork() {
  const Clock::time_point now = Clock::now();
  // Faster than the screen is wasted.
  const Clock::time_point earliest = m_last_frame + m_refresh_time;
  // A request is due at the earliest moment, a timed frame at the later of that and its own time:
  // with a refresh time of 16 ms and m_next 10 ms after the last frame, it comes after 16.
  const bool has_request = m_is_requested || m_is_exposed;
  if (!has_request && !m_next) {
    // Nothing is due, so only an event ends this wait. Given no event to fill, SDL leaves what
    // came in the queue for Run to fetch.
    m_sdl.SDL_WaitEventTimeout(nullptr, -1);
  } else if (const Clock::time_point due = has_request ? earliest : std::max(earliest, *m_next); due > now) {
    // Rounded up: 5.2 ms become 6, as rounding down would wake the loop too early and make it
    // spin. The cap of an hour fits an int, and after it the loop just looks again.
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(due - now).count();
    m_sdl.SDL_WaitEventTimeout(nullptr, static_cast<int>(std::min<std::int64_t>(rest, 3'600'000)));
  }
}

void WindowImpl::SendMouse(PointerAction action, PointerButton button, int x, int y) {
  const double scale = GetPixelsPerUnit();
  m_root->SendPointer({action, PointerDeviceType::e_mouse, 0, button, x * scale, y * scale});
}

// SDL gives finger positions as shares of the window, from 0 to 1: 0.25 at a width of 1600 is
// pixel 400. The finger's id keeps several touches apart.
void WindowImpl::SendFinger(PointerAction action, const SDL_TouchFingerEvent& event) {
  if (event.windowID != m_id) return;
  m_root->SendPointer({action, PointerDeviceType::e_touch, event.fingerId, PointerButton::e_none,
                       event.x * double{1} * m_width, event.y * double{1} * m_height});
}

void WindowImpl::HandleWindowEvent(const SDL_WindowEvent& event) {
  switch (event.event) {
    case SDL_WINDOWEVENT_CLOSE:
      m_is_closed = true;
      break;
    case SDL_WINDOWEVENT_EXPOSED:
    case SDL_WINDOWEVENT_SIZE_CHANGED:
      // A new size needs no more than this: RunFrame finds it on the surface.
      m_is_exposed = true;
      break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
      // Their release goes to another window.
      m_modifiers = {};
      break;
    case SDL_WINDOWEVENT_LEAVE:
      // With a button down a drag may go on outside, so only a hovering pointer is cancelled.
      if (m_button_count == 0) SendMouse(PointerAction::e_cancelled, PointerButton::e_none, 0, 0);
      break;
    default:
      break;
  }
}

// Follows the modifiers on press and release, before the root gets the key with them. A pressed
// key that the root has no use for is raised as KeyDown if it is a character: 'a' is 97 and
// passes, while F1 carries the scancode mask and is left out.
void WindowImpl::HandleKey(const SDL_KeyboardEvent& event) {
  const bool is_down = event.type == SDL_KEYDOWN;
  const SDL_Keycode code = event.keysym.sym;
  // The state that comes with the events misses keys that other programs press for the user.
  if (code == SDLK_LCTRL || code == SDLK_RCTRL) m_modifiers.control = is_down;
  if (code == SDLK_LSHIFT || code == SDLK_RSHIFT) m_modifiers.shift = is_down;
  if (code == SDLK_LALT || code == SDLK_RALT) m_modifiers.alt = is_down;
  if (!is_down || m_root->SendKey(ToKey(code), m_modifiers)) return;
  const bool is_character = code > 0 && !(code & SDLK_SCANCODE_MASK);
  if (is_character) KeyDown.Raise(static_cast<char32_t>(code));
}

void WindowImpl::Handle(const SDL_Event& event) {
  switch (event.type) {
    case SDL_QUIT:
      m_is_closed = true;
      break;
    case SDL_WINDOWEVENT:
      if (event.window.windowID == m_id) HandleWindowEvent(event.window);
      break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
      if (event.key.windowID == m_id) HandleKey(event.key);
      break;
    case SDL_MOUSEMOTION:
      if (event.motion.windowID == m_id)
        SendMouse(PointerAction::e_moved, PointerButton::e_none, event.motion.x, event.motion.y);
      break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: {
      if (event.button.windowID != m_id) break;
      const bool is_down = event.type == SDL_MOUSEBUTTONDOWN;
      // A button pressed elsewhere may be released here, which mustn't bring the count below 0.
      m_button_count = std::max(0, m_button_count + (is_down ? 1 : -1));
      const PointerButton button = event.button.button == SDL_BUTTON_LEFT     ? PointerButton::e_left
                                   : event.button.button == SDL_BUTTON_MIDDLE ? PointerButton::e_middle
                                                                              : PointerButton::e_right;
      SendMouse(is_down ? PointerAction::e_pressed : PointerAction::e_released, button, event.button.x,
                event.button.y);
      break;
    }
    case SDL_MOUSEWHEEL: {
      if (event.wheel.windowID != m_id) break;
      const double scale = GetPixelsPerUnit();
      // SDL counts notches away from the user as positive, the root counts them downwards.
      m_root->SendWheel({event.wheel.mouseX * scale, event.wheel.mouseY * scale, event.wheel.preciseX,
                         -event.wheel.preciseY, m_modifiers});
      break;
    }
    case SDL_FINGERDOWN:
      SendFinger(PointerAction::e_pressed, event.tfinger);
      break;
    case SDL_FINGERMOTION:
      SendFinger(PointerAction::e_moved, event.tfinger);
      break;
    case SDL_FINGERUP:
      SendFinger(PointerAction::e_released, event.tfinger);
      break;
    default:
      break;
  }
}

void WindowImpl::RunFrame() {
  m_last_frame = Clock::now();
  m_refresh_time = GetRefreshTime();
  // Cleared before the root runs, so that a request made during the frame isn't lost.
  m_is_requested = false;
  m_next.reset();
  // Asked for anew each time, since a change of size makes the old surface invalid.
  SDL_Surface* surface = m_sdl.SDL_GetWindowSurface(mp_window);
  if (!surface) throw Exception(E_FAIL, std::string("The window can't be painted: ") + m_sdl.SDL_GetError());
  // Both formats keep red, green and blue in the same bits; the second merely ignores the top
  // byte.
  const bool is_ours = surface->format->format == SDL_PIXELFORMAT_ARGB8888 ||
                       surface->format->format == SDL_PIXELFORMAT_RGB888;
  PixelBuffer buffer = {static_cast<std::uint8_t*>(surface->pixels), surface->w, surface->h, surface->pitch};
  if (!is_ours) {
    m_own_pixels.resize(std::size_t{4} * surface->w * surface->h);
    buffer = {m_own_pixels.data(), surface->w, surface->h, 4 * surface->w};
  }
  if (std::exchange(m_width, surface->w) != surface->w || std::exchange(m_height, surface->h) != surface->h)
    m_root->SetSize(surface->w, surface->h);
  // Another buffer holds nothing of the last frame, so the root has to paint it all.
  if (std::exchange(mp_pixels, surface->pixels) != surface->pixels) m_root->Invalidate();

  const FrameResult result = m_root->RunFrame(buffer);
  if (result.next) m_next = Clock::now() + *result.next;
  // An exposed window has lost its picture and gets all of it, even if the root changed nothing.
  // The flag falls before Present, which may raise it again.
  const PixelRect damage =
      std::exchange(m_is_exposed, false) ? PixelRect{0, 0, surface->w, surface->h} : result.damage;
  if (!damage.IsEmpty()) Present(*surface, damage);
}

void WindowImpl::Present(SDL_Surface& surface, const PixelRect& damage) {
  if (!m_own_pixels.empty()) {
    // Whole rows are converted, from the top of the damage on. At top 10 and width 800 they start
    // 32000 bytes in, while the surface counts by its own pitch.
    const std::ptrdiff_t row = std::ptrdiff_t{damage.top} * surface.w * 4;
    m_sdl.SDL_ConvertPixels(
        surface.w, damage.GetHeight(), SDL_PIXELFORMAT_ARGB8888, m_own_pixels.data() + row, 4 * surface.w,
        surface.format->format,
        static_cast<std::uint8_t*>(surface.pixels) + std::ptrdiff_t{damage.top} * surface.pitch,
        surface.pitch);
  }
  const SDL_Rect box = {damage.left, damage.top, damage.GetWidth(), damage.GetHeight()};
  // Fails when the window has just changed its size. Then another frame follows.
  if (m_sdl.SDL_UpdateWindowSurfaceRects(mp_window, &box, 1) != 0) m_is_exposed = true;
}

struct WindowStatics final : Window::Statics {
  Ref<Window> New(const String& title, int width, int height, double scale) override {
    // Written this way, the test refuses NaN too. 0 is allowed and leaves the scale to the
    // display.
    if (width < 1 || height < 1 || !(scale >= 0))
      throw Exception(E_INVALIDARG, "A window can't have this size");
    try {
      Sdl::Get();
    } catch (const std::exception& failure) {
      throw Exception(E_FAIL, std::string("A window needs the SDL library: ") + failure.what());
    }
    Ref<WindowImpl> window = Make<WindowImpl>(title, width, height, scale);
    window->MakeRoot(scale);
    return window;
  }
};
folivex::Internal::Registration<WindowStatics> window_registration;

}  // namespace

}  // namespace folivex::Xaml
