#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::PDF {

// The components of a colour. What they mean is for its colour space to say. There are at least four.
class ColorPt : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ColorPt";
    virtual Ref<ColorPt> New(double x = 0, double y = 0, double z = 0, double w = 0) = 0;
  };
  static Ref<ColorPt> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual void Assign(const Ref<ColorPt>& other) = 0;
  // Sets the first four, and leaves any others.
  virtual void Set(double x, double y = 0, double z = 0, double w = 0) = 0;
  // These fail with E_INVALIDARG for a component that isn't there.
  virtual void SetComponent(std::int32_t index, double value) = 0;
  virtual double GetComponent(std::int32_t index) = 0;
  // Makes room for up to 65,535 components, and keeps the values.
  virtual void SetColorantNum(std::int32_t count) = 0;
};

}  // namespace folivex::PDF
