#pragma once
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "LumoraWinRT/Base/Conversions.h"
#include "LumoraWinRT/Base/Frame.h"

namespace folivex {
// <folivex/Runtime/Async.h> has the definition, for those whose members are asynchronous.
template <class F>
auto RunAsync(F function);
template <class F>
auto RunAsync(F function, std::function<void()> on_wait);
}  // namespace folivex

namespace folivex::Internal {

// Every member that calls the core does so in a guard. It refuses objects that can't be used any more, keeps
// the documents that take part, and turns failures into what an app may see.
template <class Start, class Body>
auto GuardIn(const Start& start, Body& body) {
  try {
    [[maybe_unused]] const Frame frame(start);
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
    } else {
      return Wrap(body());
    }
  } catch (...) {
    RethrowTranslated();
  }
}
template <class Body>
auto Guard(const HolderBase* self, Body body) {
  return GuardIn(self, body);
}
// For static members whose results belong to the document of an argument. Its header must be included.
template <class T, class Body>
auto Guard(const Ref<T>& about, Body body) {
  return GuardIn(&HolderBase::Of(*about), body);
}
template <class Body>
auto Guard(Body body) {
  return GuardIn(static_cast<const HolderBase*>(nullptr), body);
}
// On another thread. The function captures by value. The objects that it needs are named too, so that a close
// can't come in between.
template <class Body, class... Needed>
auto GuardAsync(Body body, const Ref<Needed>&... needed) {
  auto pins =
      std::make_shared<const HeldPins>(std::initializer_list<const HolderBase*>{&HolderBase::Of(*needed)...});
  return RunAsync(
      [pins = std::move(pins), body = std::move(body)]() mutable { return GuardIn(*pins, body); });
}

// Calls a member of the core value or of what it points to, or a function whose first parameter is the core
// value, what it points to, or its SDF object.
template <class F, class Core, class... Args>
decltype(auto) Invoke(F& function, Core& core, Args&&... args) {
  if constexpr (std::is_member_function_pointer_v<F> && std::is_pointer_v<Core>) {
    return (core->*function)(std::forward<Args>(args)...);
  } else if constexpr (std::is_member_function_pointer_v<F>) {
    return (core.*function)(std::forward<Args>(args)...);
  } else if constexpr (std::is_invocable_v<F&, Core&, Args...>) {
    return function(core, std::forward<Args>(args)...);
  } else if constexpr (std::is_pointer_v<Core>) {
    return function(*core, std::forward<Args>(args)...);
  } else {
    return function(core.GetSDFObj(), std::forward<Args>(args)...);
  }
}

// The base of the classes that implement the runtime classes.
template <class Interface, class CoreType, Kind kind = Kind::e_handle>
class Holder : public virtual Interface, public HolderBase {
public:
  using Core = CoreType;

  // Belongs to what the current call is about, see Guard. Once the watched object is erased, calls fail.
  explicit Holder(Core core, const flx::SDF::Obj* watched = nullptr)
      : HolderBase(kind, watched), m_core(std::move(core)) {}
  // Owns the core object, which needs the others as long as it exists: closing one of them closes this.
  template <class Owned, class... Needed>
  explicit Holder(std::unique_ptr<Owned> core, const Ref<Needed>&... needed)
      : Holder{core.get(), MakeLifetime(std::move(core), {HolderBase::Of(*needed).GetLifetime()...})} {}
  // Has a part in the Lifetime of a core object, and may end it.
  Holder(Core core, LifetimePtr lifetime) : HolderBase(std::move(lifetime)), m_core(std::move(core)) {}

  void Dispose() override { DisposeHolder(); }

  // The core value of an argument, which stays usable until the current call ends.
  static Core& Of(const Interface& object) {
    const auto* const holder = dynamic_cast<const Holder*>(&object);
    if (!holder) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
    Frame::GetCurrent().Pin(*holder);
    return holder->m_core;
  }

protected:
  template <class F, class... Args>
  auto Call(F function, const Args&... args) {
    return Guard(this, [&]() -> decltype(auto) { return Invoke(function, m_core, Use(args)...); });
  }

  // The same on another thread. The function captures by value. What it needs beside this object is named
  // too, so that a close can't come in between.
  template <class F, class... Needed>
  auto CallAsync(F function, const Ref<Needed>&... needed) {
    auto pins = std::make_shared<const HeldPins>(
        std::initializer_list<const HolderBase*>{this, &HolderBase::Of(*needed)...});
    auto on_wait = [waited = std::weak_ptr(pins)] {
      if (const auto held = waited.lock()) held->OnWait();
    };
    return RunAsync(
        [pins = std::move(pins), core = m_core, function = std::move(function)]() mutable {
          const auto body = [&]() -> decltype(auto) { return Invoke(function, core); };
          return GuardIn(*pins, body);
        },
        std::move(on_wait));
  }

  // For Assign: becomes a copy, and belongs to the document of the other object.
  void CopyFrom(const Ref<Interface>& other) {
    Guard(other, [&] {
      CheckNotDisposed();
      const auto& source = dynamic_cast<const Holder&>(*other);
      Core core = source.m_core;
      MoveTo(source, source.GetWatched());
      m_core = std::move(core);
    });
  }
  // For Attach and its like: becomes what the function makes of an object, and belongs to its document. When
  // it fails, nothing changes.
  template <class T, class F>
  void AttachTo(const Ref<T>& object, F make_core) {
    Guard(object, [&] {
      CheckNotDisposed();
      flx::SDF::Obj* const target = Use(object);
      Core core = make_core(target);
      MoveTo(HolderBase::Of(*object), target);
      m_core = std::move(core);
    });
  }

  // For classes that are used again and again, each time with a new core object. What belongs to the old one
  // can't be used any more.
  template <class Owned, class... Needed>
  void Renew(std::unique_ptr<Owned> core, const Ref<Needed>&... needed) {
    Renew(std::move(core), {HolderBase::Of(*needed).GetLifetime()...});
  }
  template <class Owned>
  void Renew(std::unique_ptr<Owned> core, std::initializer_list<LifetimePtr> parents) {
    CheckNotDisposed();
    Core new_core = core.get();
    LifetimePtr lifetime = MakeLifetime(std::move(core), parents);
    if (GetLifetime()) GetLifetime()->Close();
    SetLifetime(std::move(lifetime));
    m_core = new_core;
  }

private:
  mutable Core m_core;
};

}  // namespace folivex::Internal
