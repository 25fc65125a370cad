#pragma once
#include <functional>

#include <folivex/Xaml/XamlRoot.h>

namespace folivex::Xaml {

// Shows a tree in memory, with a clock that stands still between calls: for tests and screenshots.
//   control->OnRenderFinished.Add([&] { is_drawn = true; });
//   host->RunUntil([&] { return is_drawn; });
//   Save(host->GetPixels());
class OffscreenHost : public virtual IHost {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.OffscreenHost";
    virtual Ref<OffscreenHost> New(int width, int height, double scale) = 0;
  };
  // In device pixels.
  static Ref<OffscreenHost> New(int width, int height, double scale = 1) {
    return Factory<Statics>().New(width, height, scale);
  }

  virtual Ref<XamlRoot> GetRoot() = 0;
  virtual void Resize(int width, int height) = 0;
  // Runs frames 16 ms apart, the first of them at once, until that time has passed.
  virtual void Advance(std::chrono::milliseconds time) = 0;
  // Runs frames until the condition holds, and meanwhile waits for other threads. False when real time is up.
  virtual bool RunUntil(const std::function<bool()>& condition,
                        std::chrono::milliseconds limit = std::chrono::seconds(30)) = 0;
  // The last frame, which stays in place until the next call.
  virtual PixelBuffer GetPixels() = 0;
  virtual String GetClipboardText() = 0;
};

}  // namespace folivex::Xaml
