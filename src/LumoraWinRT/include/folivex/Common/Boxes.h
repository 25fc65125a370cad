#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

// Objects that hold one value, for members that hand values back through their arguments.
namespace folivex::Common {

class Int32Ref : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.Int32Ref";
    virtual Ref<Int32Ref> New(std::int32_t value = 0) = 0;
    virtual Ref<Int32Ref> New(const Ref<Int32Ref>& other) = 0;
  };
  static Ref<Int32Ref> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual std::int32_t GetValue() = 0;
  virtual void SetValue(std::int32_t value) = 0;
};

class DoubleRef : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.DoubleRef";
    virtual Ref<DoubleRef> New(double value = 0) = 0;
    virtual Ref<DoubleRef> New(const Ref<DoubleRef>& other) = 0;
  };
  static Ref<DoubleRef> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual double GetValue() = 0;
  virtual void SetValue(double value) = 0;
};

class StringRef : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.StringRef";
    virtual Ref<StringRef> New(const String& value = {}) = 0;
    virtual Ref<StringRef> New(const Ref<StringRef>& other) = 0;
  };
  static Ref<StringRef> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual String GetValue() = 0;
  virtual void SetValue(const String& value) = 0;
};

class ByteArrayRef : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.ByteArrayRef";
    virtual Ref<ByteArrayRef> New(std::span<const std::uint8_t> value) = 0;
    // That many zeros.
    virtual Ref<ByteArrayRef> New(std::uint32_t size = 0) = 0;
    // Both share the bytes, until one of them gets a value of another length.
    virtual Ref<ByteArrayRef> New(const Ref<ByteArrayRef>& other) = 0;
  };
  static Ref<ByteArrayRef> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual std::vector<std::uint8_t> GetValue() = 0;
  virtual void SetValue(std::span<const std::uint8_t> value) = 0;
};

}  // namespace folivex::Common
