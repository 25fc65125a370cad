#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

namespace folivex {

// What a call came to. Failures of the kit itself have codes from 0xA0BC0000 to 0xA0BCFFFF, which
// LumoraException explains.
using HResult = std::uint32_t;

inline constexpr HResult S_OK = 0;
inline constexpr HResult E_NOTIMPL = 0x80004001;
// Null where an object is needed.
inline constexpr HResult E_POINTER = 0x80004003;
inline constexpr HResult E_FAIL = 0x80004005;
inline constexpr HResult E_ACCESSDENIED = 0x80070005;
inline constexpr HResult E_OUTOFMEMORY = 0x8007000E;
inline constexpr HResult E_INVALIDARG = 0x80070057;
// The call belongs on a UI thread.
inline constexpr HResult RPC_E_WRONG_THREAD = 0x8001010E;
// The object was closed or disposed, or it pointed into a document that was closed, or at something that was
// erased from it.
inline constexpr HResult RO_E_CLOSED = 0x80000013;

// Every failure that an app can see. All texts are UTF-8.
class Exception : public std::runtime_error {
public:
  Exception(HResult result, const std::string& message) : Exception(result, message, message) {}
  Exception(HResult result, const std::string& message, const std::string& sentence)
      : std::runtime_error(message),
        m_result(result),
        m_sentence(std::make_shared<const std::string>(sentence)) {}

  HResult GetHResult() const noexcept { return m_result; }
  // What went wrong, for users. what() also tells developers where in the kit it did.
  const std::string& GetSentence() const noexcept { return *m_sentence; }

private:
  HResult m_result;
  std::shared_ptr<const std::string> m_sentence;  // copies of exceptions mustn't throw
};

// What all runtime classes have in common. Objects live as long as a Ref leads to them.
class Object : public std::enable_shared_from_this<Object> {
public:
  Object() = default;
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;
  virtual ~Object() = default;
};

// An object that can be given up before its last Ref goes. Its other members then fail with RO_E_CLOSED.
class IClosable : public virtual Object {
public:
  // Never fails, also when called again.
  virtual void Dispose() = 0;
};

// A counted reference to an object, or null. A std::weak_ptr made of one is the weak reference.
template <class T>
class Ref : public std::shared_ptr<T> {
public:
  // NOLINTBEGIN(google-explicit-constructor)
  Ref() noexcept = default;
  Ref(std::nullptr_t) noexcept {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ref(std::shared_ptr<U> other)
  noexcept : std::shared_ptr<T>(std::move(other)) {}
  // NOLINTEND(google-explicit-constructor)

  // These fail with E_POINTER on null.
  T& operator*() const {
    if (!this->get()) ThrowNull();
    return *this->get();
  }
  T* operator->() const { return &**this; }

  // Null when the object is of another class.
  template <class U>
  Ref<U> As() const noexcept {
    return std::dynamic_pointer_cast<U>(*this);
  }

private:
  [[noreturn, gnu::noinline, gnu::cold]] static void ThrowNull() {
    throw Exception(E_POINTER, "The reference is null");
  }
};

template <class T, class... Args>
Ref<T> Make(Args&&... args) {
  return std::make_shared<T>(std::forward<Args>(args)...);
}

// Another reference to an object that was made by Make. Not for use in its constructor.
template <class T>
Ref<T> RefTo(T* self) {
  return std::shared_ptr<T>(self->shared_from_this(), self);
}

}  // namespace folivex
