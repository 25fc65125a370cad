#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

#include <folivex/Xaml/UIElement.h>

namespace folivex::Xaml {

// The place in which a tree is shown: a window, or part of one. An app implements it to show elements in a
// window of its own.
class IHost : public virtual Object {
public:
  // Asks for one call of XamlRoot::RunFrame on the UI thread, soon but not from here. Comes from any thread,
  // until the root is gone: a host lets go of that first when it is destroyed.
  virtual void RequestFrame() = 0;
  virtual void SetClipboardText(const String& text) = 0;
  // For developers.
  virtual void Trace(const char* /*message*/) {}
};

// Premultiplied blue, green, red and alpha.
struct PixelBuffer {
  std::uint8_t* row0 = nullptr;
  int width = 0, height = 0;
  // Bytes from one row to the next.
  int stride = 0;
};

struct FrameResult {
  // What was painted anew.
  PixelRect damage;
  // When to run the next frame at the latest: 0 while something moves, and empty when only RequestFrame
  // tells.
  std::optional<std::chrono::milliseconds> next;
};

// A tree of elements, for the thread that makes it. Make it before the elements that ask for the display's
// scale.
class XamlRoot : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.XamlRoot";
    virtual Ref<XamlRoot> New(const Ref<IHost>& host, double scale) = 0;
  };
  // The scale is the number of device pixels in a DIP. The root doesn't keep its host alive.
  static Ref<XamlRoot> New(const Ref<IHost>& host, double scale = 1) {
    return Factory<Statics>().New(host, scale);
  }

  virtual double GetScale() = 0;
  virtual Ref<UIElement> GetContent() = 0;
  // Null for none.
  virtual void SetContent(const Ref<UIElement>& content) = 0;
  virtual void SetSize(int width, int height) = 0;

  virtual void SendPointer(const PointerInput& input) = 0;
  virtual void SendWheel(const WheelInput& input) = 0;
  // False when nobody used the key.
  virtual bool SendKey(Key key, const Modifiers& modifiers) = 0;

  // The buffer has lost its content, or another one follows.
  virtual void Invalidate() = 0;
  // Runs what is due on the thread's dispatcher, raises the events of the layout, and paints what has changed
  // into the buffer, which still holds the last frame. What a handler throws comes out here; the next frame
  // goes on.
  virtual FrameResult RunFrame(const PixelBuffer& buffer) = 0;
};

}  // namespace folivex::Xaml
