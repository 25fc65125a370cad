#pragma once
#include <cstdint>
#include <variant>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Xaml {

// Enumerations are their numbers.
using PropertyValue = std::variant<std::monostate, std::int32_t, double, String>;

// A further property that elements can have.
class DependencyProperty : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.DependencyProperty";
    virtual Ref<DependencyProperty> Register(const String& name, const PropertyValue& default_value) = 0;
  };
  static Ref<DependencyProperty> Register(const String& name, const PropertyValue& default_value) {
    return Factory<Statics>().Register(name, default_value);
  }

  virtual String GetName() = 0;
  // What an element answers that was given no value.
  virtual PropertyValue GetDefaultValue() = 0;
};

}  // namespace folivex::Xaml
