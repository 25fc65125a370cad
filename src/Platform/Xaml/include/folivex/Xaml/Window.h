#pragma once
#include <folivex/Xaml/XamlRoot.h>

namespace folivex::Xaml {

// A window of the desktop around a tree.
class Window : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.Window";
    virtual Ref<Window> New(const String& title, int width, int height, double scale) = 0;
  };
  // The size is in DIPs. A scale of 0 takes that of the display. Fails where there is no display.
  static Ref<Window> New(const String& title, int width, int height, double scale = 0) {
    return Factory<Statics>().New(title, width, height, scale);
  }

  virtual Ref<XamlRoot> GetRoot() = 0;
  virtual void SetTitle(const String& title) = 0;
  // Shows the window until the user or the app closes it.
  virtual void Run() = 0;
  virtual void Close() = 0;

  // Keys that no element has used, by the character on them in lower case.
  Event<char32_t> KeyDown;
};

}  // namespace folivex::Xaml
