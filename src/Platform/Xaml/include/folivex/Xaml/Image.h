#pragma once
#include <folivex/Xaml/UIElement.h>
#include <folivex/Xaml/WriteableBitmap.h>

namespace folivex::Xaml {

// Turns an element about its upper left corner, and then moves it.
struct QuarterTurns {
  // Clockwise.
  int count = 0;
  double translate_x = 0, translate_y = 0;
};

// Stretches its bitmap over its size; without one of its own, it has a DIP for each pixel.
class Image : public virtual UIElement {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.Image";
    virtual Ref<Image> New() = 0;
  };
  static Ref<Image> New() { return Factory<Statics>().New(); }

  virtual Ref<WriteableBitmap> GetSource() = 0;
  virtual void SetSource(const Ref<WriteableBitmap>& source) = 0;
  virtual QuarterTurns GetRenderTransform() = 0;
  virtual void SetRenderTransform(const QuarterTurns& transform) = 0;
};

}  // namespace folivex::Xaml
