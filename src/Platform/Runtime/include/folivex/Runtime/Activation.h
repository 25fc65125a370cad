#pragma once
#include <folivex/Runtime/Object.h>

namespace folivex {

// The constructors and static members of a runtime class. There is one for each class, which nobody owns.
struct IActivationFactory {
protected:
  ~IActivationFactory() = default;
};

}  // namespace folivex

// The only two functions that the library exports. Apps seldom call them: the classes do.
extern "C" {
// Knows every class by its full name, as in "folivex.PDF.Page". For other names the result is 0x80040111, and
// the factory null.
[[gnu::visibility("default")]] folivex::HResult DllGetActivationFactory(
    const char* name, folivex::IActivationFactory** factory);
// 0 when no object of the library is alive, otherwise 1.
[[gnu::visibility("default")]] folivex::HResult DllCanUnloadNow();
}

namespace folivex {

// For the static members of the classes.
template <class Statics>
Statics& Factory() {
  static Statics& statics = []() -> Statics& {
    IActivationFactory* factory = nullptr;
    const HResult result = DllGetActivationFactory(Statics::s_name, &factory);
    if (result != S_OK) throw Exception(result, std::string("The library has no class ") + Statics::s_name);
    return *static_cast<Statics*>(factory);
  }();
  return statics;
}

}  // namespace folivex
