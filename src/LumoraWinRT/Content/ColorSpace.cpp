/*
 * Lets an app read colour spaces, convert colours and create new spaces. A ColorSpaceResource
 * holds the core's colour space, or gets it again from its SDF object, and puts back a page's
 * default space that the object alone can't show. ColorSpaceImpl answers the app's calls through
 * it, and the statics create spaces within a Guard on the document that the result belongs to. Use
 * and Wrap at the end convert between the app's objects and the core's values.
 */
#include "PDF/Color/ColorSpace.h"

#include <algorithm>

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Function.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Content/ResourceHolder.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Content/State/DefaultColorSpaces.h"
#include "PDF/Function/Function.h"

namespace folivex::Internal {

namespace {

// A page can give a colour space a default in place of the device space that is its base or alternate. Its
// object doesn't tell.
class ColorSpaceResource : public Resource<core::ColorSpace> {
public:
  explicit ColorSpaceResource(flx::SDF::Obj* obj) : Resource(obj) {}
  explicit ColorSpaceResource(const core::ColorSpace& space) : Resource(space) {
    // Compares the space in use with what its object says. If the object gives a device space as
    // base or alternate, but the one in use has an SDF object of its own, a default has taken its
    // place and must be remembered. Wrap does the same for the underlying space in turn.
    const core::ColorSpace underlying = core::GetUnderlyingSpace(space);
    if (underlying && underlying.GetSDFObj() && GetSDFObj() &&
        IsDeviceSpace(core::GetUnderlyingSpace(core::ColorSpace(GetSDFObj()))))
      m_default = Wrap(underlying);
  }

  const core::ColorSpace& GetHandle() {
    // A renewed handle comes from the object and has lost the default, so it is put in again.
    // While Renew returns false, the handle is used as it is.
    if (Renew() && m_default) m_handle = m_handle.CopyWithUnderlyingSpace(Use(m_default));
    return m_handle;
  }

private:
  static bool IsDeviceSpace(const core::ColorSpace& space) {
    // Relies on the order of the enumeration, where the device types come first, up to
    // e_device_cmyk. An empty space isn't a device space.
    return space && space.GetType() <= core::ColorSpace::e_device_cmyk;
  }

  // Null when the object tells everything about the space.
  Ref<PDF::ColorSpace> m_default;
};

class ColorSpaceImpl final : public ResourceHolder<PDF::ColorSpace, core::ColorSpace, ColorSpaceResource> {
public:
  using ResourceHolder::ResourceHolder;

  Ref<SDF::Obj> GetSDFObj() override {
    // Uses the Call of the base, because the function needs the resource itself and not just the
    // colour space.
    return Base::Call([](Core& resource) {
      flx::SDF::Obj* const obj = resource.GetSDFObj();
      // An object within a document is given out as it is, so changes to it reach the document.
      // Otherwise the app gets a free object of its own: a clone, or a name for a device space.
      if (obj && obj->GetDoc()) return Wrap(obj);
      // An operand goes with the colour space, and a device space has none.
      return MakeFreeObj(flx::SDF::OwnedValue(
          obj ? obj->Clone() : new flx::SDF::Name(resource.GetHandle().GetDeviceName())));
    });
  }
  std::int32_t GetComponentNum() override { return Call(&core::ColorSpace::GetComponentNum); }
  PDF::ColorSpaceType GetType() override { return Call(&core::ColorSpace::GetType); }

  void InitColor(const Ref<PDF::ColorPt>& color) override {
    ChangeColor(color, [](const core::ColorSpace& space, core::ColorPt& result) { space.InitColor(result); });
  }
  void Convert2Gray(const Ref<PDF::ColorPt>& in, const Ref<PDF::ColorPt>& out) override {
    Convert(&core::ColorSpace::Convert2Gray, in, out);
  }
  void Convert2RGB(const Ref<PDF::ColorPt>& in, const Ref<PDF::ColorPt>& out) override {
    Convert(&core::ColorSpace::Convert2RGB, in, out);
  }
  void Convert2CMYK(const Ref<PDF::ColorPt>& in, const Ref<PDF::ColorPt>& out) override {
    Convert(&core::ColorSpace::Convert2CMYK, in, out);
  }

  Ref<PDF::ColorSpace> GetAlternateColorSpace() override {
    return Call(&core::ColorSpace::GetAlternateColorSpace);
  }
  Ref<PDF::ColorSpace> GetBaseColorSpace() override { return Call(&core::ColorSpace::GetBaseColorSpace); }
  std::int32_t GetHighVal() override { return Call(&core::ColorSpace::GetHighVal); }
  Ref<PDF::Function> GetTintFunction() override { return Call(&core::ColorSpace::GetTintFunction); }
  bool IsAll() override { return Call(&core::ColorSpace::IsAll); }
  bool IsNone() override { return Call(&core::ColorSpace::IsNone); }

private:
  // The core reads and writes as many components as the space has.
  static core::ColorPt MakeRoom(const core::ColorSpace& space, core::ColorPt color) {
    // Only ever grows the colour: for a space with 4 components, a colour with 1 gets 4, while one
    // with 5 keeps its 5.
    color.SetColorantNum(std::max(color.Count(), space.GetComponentNum()));
    return color;
  }
  // Works on a copy and assigns it at the end, so the app's colour stays as it was when the change
  // fails.
  template <class F>
  void ChangeColor(const Ref<PDF::ColorPt>& color, F change) {
    Call([&](const core::ColorSpace& space) {
      core::ColorPt result = MakeRoom(space, Use(color));
      change(space, result);
      color->Assign(Wrap(result));
    });
  }
  using Conversion = void (core::ColorSpace::*)(const core::ColorPt&, core::ColorPt&) const;
  // The input is copied as well, and the output is assigned last, so an app can pass the same
  // object for both.
  void Convert(Conversion convert, const Ref<PDF::ColorPt>& in, const Ref<PDF::ColorPt>& out) {
    ChangeColor(out, [&](const core::ColorSpace& space, core::ColorPt& result) {
      (space.*convert)(MakeRoom(space, Use(in)), result);
    });
  }
};

struct ColorSpaceStatics final : PDF::ColorSpace::Statics {
  Ref<PDF::ColorSpace> New(const Ref<SDF::Obj>& color_space) override {
    // The Guard is about the object, so the colour space belongs to its document and fails once
    // that is closed.
    return Guard(color_space, [&] { return Make<ColorSpaceImpl>(ColorSpaceResource(Use(color_space))); });
  }
  Ref<PDF::ColorSpace> Create(const Ref<SDF::Obj>& color_space) override {
    // Null is answered here, since the Guard in New dereferences its argument.
    return color_space ? New(color_space) : nullptr;
  }
  // These four belong to no document, so the Guard is given none. It wraps the core's result for
  // the app.
  Ref<PDF::ColorSpace> CreateDeviceGray() override { return Guard(core::ColorSpace::CreateDeviceGray); }
  Ref<PDF::ColorSpace> CreateDeviceRGB() override { return Guard(core::ColorSpace::CreateDeviceRGB); }
  Ref<PDF::ColorSpace> CreateDeviceCMYK() override { return Guard(core::ColorSpace::CreateDeviceCMYK); }
  Ref<PDF::ColorSpace> CreatePattern() override { return Guard(core::ColorSpace::CreatePattern); }
  Ref<PDF::ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, const String& path) override {
    return Guard(doc, [&] {
      // The path is added to a failure here, while it is still the core's exception.
      return NamingFile(path, [&] { return core::ColorSpace::CreateICC(Use(doc), Use(path)); });
    });
  }
  Ref<PDF::ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::IFilter>& profile) override {
    return Guard(doc, [&] {
      // Checked before TakeInput, so a filter of the wrong direction is refused while still
      // untouched.
      FLX_CHECK(Use(profile).IsInputFilter(), "Cannot read from an output filter.");
      // A statement of its own, because C++ doesn't fix the order in which arguments are
      // evaluated. The document is thus resolved before TakeInput runs.
      flx::SDF::SDFDoc& target = Use(doc);
      return core::ColorSpace::CreateICC(target, TakeInput(profile));
    });
  }
  Ref<PDF::ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc,
                                 std::span<const std::uint8_t> profile) override {
    return Guard(doc, [&] { return core::ColorSpace::CreateICC(Use(doc), profile); });
  }
  std::int32_t GetComponentNum(PDF::ColorSpaceType type, const Ref<SDF::Obj>& color_space) override {
    // The result is a plain number that belongs to no document, so the Guard needs no object. The
    // same goes for the type below.
    return Guard([&] { return core::Color::ColorSpaceImpl::GetComponentNum(Use(type), Use(color_space)); });
  }
  PDF::ColorSpaceType GetTypeOfObj(const Ref<SDF::Obj>& color_space) override {
    return Guard([&] { return core::Color::ColorSpaceImpl::GetTypeOfObj(Use(color_space)); });
  }
};
Registration<ColorSpaceStatics> color_space_registration;

}  // namespace

const core::ColorSpace& Use(const Ref<PDF::ColorSpace>& space) { return ColorSpaceImpl::GetHandle(*space); }
Ref<PDF::ColorSpace> Wrap(const core::ColorSpace& space) {
  // An empty space becomes null for the app. Others go through the constructor that takes a colour
  // space, not an object, so a default in use isn't lost.
  return space ? Make<ColorSpaceImpl>(ColorSpaceResource(space)) : nullptr;
}

}  // namespace folivex::Internal
