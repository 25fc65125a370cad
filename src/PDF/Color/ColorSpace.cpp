/*
 * Passes calls on a colour space to the ColorSpaceImpl behind the handle. A handle made from an
 * object gets its implementation through the resource shared by that object, Adopt and
 * CopyWithUnderlyingSpace make unregistered ones, and the device and pattern singletons wrap
 * implementations that live as long as the process. Forwarded calls go through Impl, which throws
 * for an empty handle, while GetSDFObj also accepts an empty one.
 */
#include "PDF/Color/ColorSpace.h"

#include <string>

#include "Common/Exception.h"
#include "PDF/Color/DeviceSpaces.h"
#include "PDF/Color/Pattern.h"
#include "PDF/Function/Function.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// The lambda tells the resource pointer how to build the implementation. Create either returns one
// or fails its check, so the lambda never hands back null.
SDF::SharedResourcePtr FindOrBuild(SDF::Obj* obj) {
  if (!obj) return {};
  return SDF::SharedResourcePtr(*obj, [](SDF::Obj& new_obj) -> std::unique_ptr<SDF::SharedResource> {
    return Color::ColorSpaceImpl::Create(&new_obj);
  });
}

}  // namespace

ColorSpace::ColorSpace(SDF::Obj* obj) : SDF::SharedResourcePtr(FindOrBuild(obj)) {
  if (!obj) return;
  // Empty when the colour space needs itself.
  FLX_CHECK(Get(), "Unknown color space.");
  // The resource comes typed only as SharedResource, so the cast makes sure that it is a colour
  // space. Impl relies on this when it uses static_cast.
  const auto* const v = dynamic_cast<const Color::ColorSpaceImpl*>(Get());
  FLX_CHECK(v, "Corrupt CS");
}

// The shared spaces are never destroyed, since static objects may use them while the process ends.
const ColorSpace& ColorSpace::CreateDeviceGray() {
  // A static reference has no destructor to run at exit, and C++ initialises it once even when
  // several threads arrive together. The three spaces below work the same way.
  static const auto& space =
      *new ColorSpace(MakeUnmanaged(*new Color::DeviceGray(new SDF::Name(SDF::e_DeviceGray))));
  return space;
}

const ColorSpace& ColorSpace::CreateDeviceRGB() {
  static const auto& space =
      *new ColorSpace(MakeUnmanaged(*new Color::DeviceRGB(new SDF::Name(SDF::e_DeviceRGB))));
  return space;
}

const ColorSpace& ColorSpace::CreateDeviceCMYK() {
  static const auto& space =
      *new ColorSpace(MakeUnmanaged(*new Color::DeviceCMYK(new SDF::Name(SDF::e_DeviceCMYK))));
  return space;
}

const ColorSpace& ColorSpace::CreatePattern() {
  static const auto& space =
      *new ColorSpace(MakeUnmanaged(*new Color::Pattern(new SDF::Name(SDF::e_Pattern))));
  return space;
}

// Only the full names match, so the short RGB or G of inline images gives null. The pointers lead
// to the singletons and stay valid until the process ends.
const ColorSpace* ColorSpace::FindDeviceSpace(std::string_view name) {
  if (name == "DeviceRGB") return &CreateDeviceRGB();
  if (name == "DeviceGray") return &CreateDeviceGray();
  if (name == "DeviceCMYK") return &CreateDeviceCMYK();
  return name == "Pattern" ? &CreatePattern() : nullptr;
}

ColorSpace ColorSpace::Adopt(std::shared_ptr<SDF::Obj> obj) {
  if (!obj) return {};
  // A name such as DeviceRGB gets the singleton and obj is let go, so GetSDFObj returns null for
  // the result. Other objects get an implementation of their own that keeps them alive.
  if (const ColorSpace* const shared = obj->IsName() ? FindDeviceSpace(obj->GetName()) : nullptr)
    return *shared;
  return ColorSpace(MakeUnregistered(Color::ColorSpaceImpl::CreateOwning(std::move(obj))));
}

// The default arguments in the declaration capture the name and line of the caller, so the
// exception names the method that was called on the empty handle. Call Impl directly in each
// method: a helper in between would put its own name there.
const Color::ColorSpaceImpl& ColorSpace::Impl(const char* method, int line) const {
  const auto* const impl = static_cast<const Color::ColorSpaceImpl*>(Get());
  if (impl) return *impl;
  const std::string function = std::string("flx::PDF::ColorSpace::") + method;
  throw Common::Exception("mp_impl", line, __FILE__, function.c_str(), "NULL ColorSpace");
}

SDF::Obj* ColorSpace::GetSDFObj() const {
  // Compares the implementations, not their types. A handle made from a DeviceRGB name in a
  // document has an implementation of its own, and so returns that name.
  for (const auto* const shared :
       {&CreateDeviceGray(), &CreateDeviceRGB(), &CreateDeviceCMYK(), &CreatePattern()}) {
    if (Get() == shared->Get()) return nullptr;
  }
  return Get() ? Get()->GetSDFObj() : nullptr;
}

const char* ColorSpace::GetDeviceName() const {
  constexpr const char* names[] = {"DeviceGray", "DeviceRGB", "DeviceCMYK"};
  const Type type = GetType();
  // The type serves as index, so the names have to keep the order of the enumeration:
  // e_device_cmyk is 2 and gives the third.
  if (type <= e_device_cmyk) return names[type];
  return type == e_pattern && !GetBaseColorSpace() ? "Pattern" : nullptr;
}

ColorSpace::Type ColorSpace::GetType() const { return Impl().GetType(); }
int ColorSpace::GetComponentNum() const { return Impl().GetComponentNum(); }
void ColorSpace::InitColor(ColorPt& color) const { Impl().InitColor(color); }
void ColorSpace::InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const {
  Impl().InitComponentRanges(low, range);
}

void ColorSpace::Convert2Gray(const ColorPt& in, ColorPt& out) const { Impl().Convert2Gray(in, out); }
void ColorSpace::Convert2RGB(const ColorPt& in, ColorPt& out) const { Impl().Convert2RGB(in, out); }
void ColorSpace::Convert2CMYK(const ColorPt& in, ColorPt& out) const { Impl().Convert2CMYK(in, out); }
void ColorSpace::Convert2Gray(const std::uint8_t* pixel, std::uint8_t* out) const {
  const Color::ColorSpaceImpl& impl = Impl();
  // The span covers exactly one pixel, such as 4 bytes for CMYK, which makes the row conversion
  // write a single gray byte.
  impl.Convert2Gray({pixel, static_cast<std::size_t>(impl.GetComponentNum())}, out);
}
void ColorSpace::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  Impl().Convert2RGB(pixels, out);
}
void ColorSpace::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  Impl().Convert2CMYK(pixels, out);
}

ColorSpace ColorSpace::GetAlternateColorSpace() const { return Impl().GetAlternateColorSpace(); }
void ColorSpace::SetAlternateColorSpace(const ColorSpace& alternate) const {
  // The const of this method covers only the handle. The implementation may be shared, and then
  // the other handles on it see the new alternate too.
  const_cast<Color::ColorSpaceImpl&>(Impl()).SetAlternateColorSpace(alternate);
}
ColorSpace ColorSpace::GetBaseColorSpace() const { return Impl().GetBaseColorSpace(); }
void ColorSpace::SetBaseColorSpace(const ColorSpace& base) const {
  const_cast<Color::ColorSpaceImpl&>(Impl()).SetBaseColorSpace(base);
}

ColorSpace ColorSpace::CopyWithUnderlyingSpace(const ColorSpace& underlying) const {
  // Rebuild starts afresh from the object, so the setters below touch nothing that is shared.
  // Indexed and Pattern have a base, the ICCBased, Separation and DeviceN spaces an alternate;
  // calling both setters avoids a switch on the type.
  std::unique_ptr<Color::ColorSpaceImpl> copy = Impl().Rebuild();
  copy->SetBaseColorSpace(underlying);
  copy->SetAlternateColorSpace(underlying);
  return ColorSpace(MakeUnregistered(std::move(copy)));
}

int ColorSpace::GetHighVal() const { return Impl().GetHighVal(); }
const std::uint8_t* ColorSpace::GetLookupTable() const { return Impl().GetLookupTable(); }
void ColorSpace::GetBaseColor(std::uint8_t index, ColorPt& out) const { Impl().GetBaseColor(index, out); }
int ColorSpace::GetBaseCompNum() const { return Impl().GetBaseCompNum(); }

Function ColorSpace::GetTintFunction() const { return Impl().GetTintFunction(); }
bool ColorSpace::IsAll() const { return Impl().IsAll(); }
bool ColorSpace::IsNone() const { return Impl().IsNone(); }
std::vector<std::string> ColorSpace::GetColorantNames() const { return Impl().GetColorantNames(); }
const std::int32_t* ColorSpace::GetCmykChannelMap() const { return Impl().GetCmykChannelMap(); }
const std::int32_t* ColorSpace::GetChannelCmykMap() const { return Impl().GetChannelCmykMap(); }

}  // namespace flx::PDF
