#include "PDF/Base/PolygonClipper.h"

#include <cstddef>
#include <memory>

#include "Platform/SharedLibrary.h"

namespace flx::PDF {

namespace {

using ClipperLib::Clipper;
using ClipperLib::ClipperBase;
using ClipperLib::ClipType;
using ClipperLib::Paths;
using ClipperLib::PolyFillType;
using ClipperLib::PolyType;

// Few runs redact, and the library would bring a second C++ runtime into every program that has one built in.
// It has no interface for C: these are members under their names in the platform's ABI, with `this` in front.
struct ClipperLibrary {
  Platform::SharedLibrary library{"libpolyclipping.so.22"};
  void (*const construct)(void*, int) = library.GetFunction<void(void*, int)>("_ZN10ClipperLib7ClipperC1Ei");
  void (*const destroy)(Clipper*) = library.GetFunction<void(Clipper*)>("_ZN10ClipperLib7ClipperD1Ev");

  using AddPaths = bool(ClipperBase*, const Paths&, PolyType, bool closed);
  AddPaths* const add_paths = library.GetFunction<AddPaths>(
      "_ZN10ClipperLib11ClipperBase8AddPathsERKSt6vectorIS1_INS_8IntPointESaIS2_EESaIS4_EENS_8PolyTypeEb");

  using Execute = bool(Clipper*, ClipType, Paths& result, PolyFillType subject_rule, PolyFillType clip_rule);
  Execute* const execute = library.GetFunction<Execute>(
      "_ZN10ClipperLib7Clipper7ExecuteENS_8ClipTypeERSt6vectorIS2_INS_8IntPointESaIS3_EESaIS5_EENS_"
      "12PolyFillTypeES9_");
};

// The sanitizer's check of this cast would need the library at link time.
__attribute__((no_sanitize("vptr"))) ClipperBase* ToBase(Clipper* clipper) { return clipper; }

}  // namespace

std::optional<Paths> CombinePolygons(ClipType operation, const Paths& subject, PolyFillType subject_rule,
                                     const Paths& clip) {
  static const ClipperLibrary library;
  alignas(Clipper) std::byte memory[sizeof(Clipper)];
  library.construct(memory, 0);
  const std::unique_ptr<Clipper, void (*)(Clipper*)> clipper(reinterpret_cast<Clipper*>(memory),
                                                             library.destroy);
  Paths result;
  // The library takes it for a failure when nothing has an area.
  if (!library.add_paths(ToBase(clipper.get()), subject, ClipperLib::ptSubject, true)) return result;
  library.add_paths(ToBase(clipper.get()), clip, ClipperLib::ptClip, true);
  if (!library.execute(clipper.get(), operation, result, subject_rule, ClipperLib::pftNonZero))
    return std::nullopt;
  return result;
}

}  // namespace flx::PDF
