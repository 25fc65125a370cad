#pragma once
#include <array>
#include <memory>
#include <type_traits>

#include "LumoraWinRT/Base/Holder.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class GState;
}
namespace folivex::PDF {
class GState;
}

namespace folivex::Internal {

// What the app put into a graphics state, by the sides of core::GState. The objects are the kit's own, so
// that the app may dispose its.
struct GStateObjects {
  // Keeps all documents that the state leads to until the current call ends. Fails when an object is gone;
  // the state's handles on fonts and colour spaces only turn empty.
  void Check(core::GState& state) const;
  void KeepResources(core::GState& state) const;

  Ref<PDF::Font> font;
  std::array<Ref<PDF::ColorSpace>, 2> spaces;
  std::array<Ref<SDF::Obj>, 2> patterns;
  Ref<SDF::Obj> soft_mask, transfer, black_gen, ucr, halftone;
};

// Where a graphics state that an app has gets its values: it asks in each call.
class GStateSource {
public:
  virtual ~GStateSource() = default;
  // Fails when the state can't be used any more.
  virtual core::GState& GetState() = 0;
  virtual GStateObjects& GetStateObjects() = 0;
  // Content that was read goes on naming the last pattern when others colours are in use.
  virtual bool HasStalePatterns() const { return false; }
};

bool IsPatternSpace(const core::ColorSpace& space);

Ref<PDF::GState> MakeGState(std::shared_ptr<GStateSource> source, const flx::SDF::Obj* watched = nullptr);
core::GState& Use(const Ref<PDF::GState>& state);

template <class T>
bool IsUsable(const Ref<T>& object) {
  try {
    if (object) Use(object);
    return object != nullptr;
  } catch (const Exception&) {
    return false;
  }
}

// The kit's own object for what an app's object stands for; null for null. It comes before the core gets the
// object, since it fails when another thread has closed the document.
template <class T>
Ref<T> MakeOwn(const Ref<T>& object) {
  if (!object) return nullptr;
  const auto use = [&] { return Use(object); };
  if constexpr (!std::is_same_v<T, SDF::Obj>) {
    // Device colour spaces and the like may come from the very state that keeps them, and mustn't keep that.
    const bool has_doc = Guard([&] {
      const flx::SDF::Obj* const obj = Use(object).GetSDFObj();
      return obj && obj->GetDoc();
    });
    if (!has_doc) return Guard(use);
  }
  return Guard(object, use);
}

// A result that belongs to the document of the object that it comes from, if the app gave that.
template <class T, class F>
auto WrapFrom(const Ref<T>& origin, F get) {
  using Result = decltype(Guard(origin, get));
  return origin ? Guard(origin, get) : Result(Wrap(get()));
}

}  // namespace folivex::Internal
