#pragma once
#include <atomic>
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::Internal {

// Runs once, before the first class is handed out. Set it while the library is loaded.
void SetStartUp(void (*start)()) noexcept;

// A class that DllGetActivationFactory knows. Nodes of a list that is complete once the library is loaded.
class ClassName {
public:
  ClassName(const char* name, IActivationFactory& factory);
  static IActivationFactory* Find(const char* name);

private:
  const char* const mp_name;
  IActivationFactory& m_factory;
  const ClassName* const mp_next;
};

// Makes a class known, as a variable in its source file. Classes without constructors and static members have
// no Statics, and are known by name alone.
template <class Statics = void>
class Registration {
public:
  Registration() : m_name(Statics::s_name, m_statics) {}

private:
  Statics m_statics;
  ClassName m_name;
};

template <>
class Registration<void> {
public:
  explicit Registration(const char* name) : m_name(name, m_statics) {}

private:
  struct NoStatics : IActivationFactory {};
  NoStatics m_statics;
  ClassName m_name;
};
Registration(const char*)->Registration<void>;

// The library can't be unloaded while there are such objects. A base or member of all objects that it makes.
class LiveObject {
public:
  LiveObject() noexcept { s_count.fetch_add(1, std::memory_order_relaxed); }
  LiveObject(const LiveObject&) noexcept : LiveObject() {}
  LiveObject& operator=(const LiveObject&) = default;
  static std::int64_t GetCount() noexcept { return s_count.load(std::memory_order_relaxed); }

protected:
  ~LiveObject() { s_count.fetch_sub(1, std::memory_order_relaxed); }

private:
  static std::atomic<std::int64_t> s_count;
};

}  // namespace folivex::Internal
