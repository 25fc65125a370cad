/*
 * Implements the small mutable boxes through which WinRT methods hand back numbers, strings and
 * bytes. One template serves the number and string boxes, which hold their values directly. The
 * byte box holds a shared buffer instead, so boxes made from one another can see each other's
 * changes.
 */
#include <folivex/Common/Boxes.h>

#include <algorithm>
#include <memory>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

// Value is what the box holds and Argument is how it is passed in: numbers by value, strings by
// const reference.
template <class Interface, class Value, class Argument>
class Box final : public Holder<Interface, Value, Kind::e_value> {
public:
  using Box::Holder::Holder;
  Value GetValue() override {
    return this->Call([](const Value& held) { return held; });
  }
  void SetValue(Argument value) override {
    this->Call([&](Value& held) { held = value; });
  }
};

template <class Interface, class Value, class Argument>
struct BoxStatics final : Interface::Statics {
  using Impl = Box<Interface, Value, Argument>;
  Ref<Interface> New(Argument value) override { return Make<Impl>(value); }
  // Goes through GetValue, so the new box starts with the same value but is independent of the
  // other.
  Ref<Interface> New(const Ref<Interface>& other) override { return Make<Impl>(other->GetValue()); }
};
Registration<BoxStatics<Common::Int32Ref, std::int32_t, std::int32_t>> int32_ref_registration;
Registration<BoxStatics<Common::DoubleRef, double, double>> double_ref_registration;
Registration<BoxStatics<Common::StringRef, String, const String&>> string_ref_registration;

using SharedBytes = std::shared_ptr<std::vector<std::uint8_t>>;

class ByteArrayRefImpl final : public Holder<Common::ByteArrayRef, SharedBytes, Kind::e_value> {
public:
  using Holder::Holder;
  std::vector<std::uint8_t> GetValue() override {
    return Call([](const SharedBytes& bytes) { return *bytes; });
  }
  void SetValue(std::span<const std::uint8_t> value) override {
    Call([&](SharedBytes& bytes) {
      // Copies of the box see only values of the same length.
      if (bytes->size() == value.size()) {
        // Written in place to keep the buffer shared. If two boxes share 4 bytes, setting 4 new
        // bytes in one shows in both, while setting 5 gives that one a buffer of its own.
        std::copy(value.begin(), value.end(), bytes->begin());
      } else {
        bytes = std::make_shared<std::vector<std::uint8_t>>(value.begin(), value.end());
      }
    });
  }
};

struct ByteArrayRefStatics final : Common::ByteArrayRef::Statics {
  Ref<Common::ByteArrayRef> New(std::span<const std::uint8_t> value) override {
    return Guard([&] {
      return Make<ByteArrayRefImpl>(std::make_shared<std::vector<std::uint8_t>>(value.begin(), value.end()));
    });
  }
  Ref<Common::ByteArrayRef> New(std::uint32_t size) override {
    // The vector constructor fills the new buffer with size zero bytes.
    return Guard([&] { return Make<ByteArrayRefImpl>(std::make_shared<std::vector<std::uint8_t>>(size)); });
  }
  Ref<Common::ByteArrayRef> New(const Ref<Common::ByteArrayRef>& other) override {
    // Copies the shared pointer, not the bytes, so both boxes refer to one buffer.
    return Guard([&] { return Make<ByteArrayRefImpl>(ByteArrayRefImpl::Of(*other)); });
  }
};
Registration<ByteArrayRefStatics> byte_array_ref_registration;

}  // namespace

// A writable view of the buffer itself. Setting a value of another length can free that buffer, so
// don't keep the span across such a call.
std::span<std::uint8_t> Use(const Ref<Common::ByteArrayRef>& bytes) { return *ByteArrayRefImpl::Of(*bytes); }

}  // namespace folivex::Internal
