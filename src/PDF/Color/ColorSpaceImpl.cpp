/*
 * Recognises which colour space a PDF object describes, builds the implementation for it and holds
 * what the implementations have in common. GetTypeOfObj turns the name in the object into a type,
 * Create switches on that type, and CreateOwning and Rebuild rest on Create. The row conversions
 * here end in ConvertPixels, which decodes a pixel, calls the virtual conversion for single
 * colours and turns the result into bytes. Getters that make sense for a few types only fail here
 * unless a subclass overrides them.
 */
#include "PDF/Color/ColorSpaceImpl.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/SimpleEnumMapper.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Color/CalSpaces.h"
#include "PDF/Color/DeviceN.h"
#include "PDF/Color/DeviceSpaces.h"
#include "PDF/Color/ICC.h"
#include "PDF/Color/Indexed.h"
#include "PDF/Color/Lab.h"
#include "PDF/Color/Pattern.h"
#include "PDF/Color/PixelCache.h"
#include "PDF/Color/Separation.h"
#include "PDF/Function/Function.h"
#include "SDF/Obj.h"

namespace flx {

// GetTypeOfObj finds types through this table, so a new colour space needs an entry here as well
// as a case in Create and in GetComponentNum.
template <>
std::span<const EnumName> EnumNames<PDF::ColorSpace::Type>() {
  using PDF::ColorSpace;
  // The short names are those of inline images.
  static constexpr EnumName names[] = {{ColorSpace::e_device_rgb, "DeviceRGB"},
                                       {ColorSpace::e_device_rgb, "RGB"},
                                       {ColorSpace::e_device_gray, "DeviceGray"},
                                       {ColorSpace::e_device_gray, "G"},
                                       {ColorSpace::e_device_cmyk, "DeviceCMYK"},
                                       {ColorSpace::e_device_cmyk, "CMYK"},
                                       {ColorSpace::e_icc, "ICCBased"},
                                       {ColorSpace::e_indexed, "Indexed"},
                                       {ColorSpace::e_indexed, "I"},
                                       {ColorSpace::e_cal_gray, "CalGray"},
                                       {ColorSpace::e_cal_rgb, "CalRGB"},
                                       {ColorSpace::e_lab, "Lab"},
                                       {ColorSpace::e_separation, "Separation"},
                                       {ColorSpace::e_device_n, "DeviceN"},
                                       {ColorSpace::e_pattern, "Pattern"},
                                       {ColorSpace::e_null, "Unknown"}};
  return names;
}

}  // namespace flx

namespace flx::PDF::Color {

namespace {

// An ICCBased array holds the profile at index 1. A bare stream, which GetTypeOfObj accepts too,
// is itself the profile.
const SDF::Obj& GetProfileStream(const SDF::Obj& obj) { return obj.IsArray() ? *obj.GetAt(1) : obj; }

}  // namespace

ColorSpace::Type ColorSpaceImpl::GetTypeOfObj(const SDF::Obj* obj) {
  if (!obj) return ColorSpace::e_null;
  // Some producers leave the array around the profile out.
  if (obj->IsStream() && obj->FindObj(SDF::e_N)) return ColorSpace::e_icc;
  // A name alone and an array that starts with it give the same type, as with /DeviceRGB and
  // [/DeviceRGB]. Anything that is neither fails the test for a name below and ends as e_null.
  const SDF::Obj* const name = obj->IsArray() ? obj->GetAt(0) : obj;
  if (!name->IsName()) return ColorSpace::e_null;
  return SimpleEnumMapper<ColorSpace::Type>::GetType(name->GetName());
}

std::unique_ptr<ColorSpaceImpl> ColorSpaceImpl::Create(SDF::Obj* obj) {
  switch (GetTypeOfObj(obj)) {
    case ColorSpace::e_device_gray:
      return std::make_unique<DeviceGray>(obj);
    case ColorSpace::e_device_rgb:
      return std::make_unique<DeviceRGB>(obj);
    case ColorSpace::e_device_cmyk:
      return std::make_unique<DeviceCMYK>(obj);
    case ColorSpace::e_cal_gray:
      return std::make_unique<CalGray>(obj);
    case ColorSpace::e_cal_rgb:
      return std::make_unique<CalRGB>(obj);
    case ColorSpace::e_lab:
      return std::make_unique<Lab>(obj);
    case ColorSpace::e_icc:
      return std::make_unique<ICC>(obj);
    case ColorSpace::e_indexed:
      return std::make_unique<Indexed>(obj);
    case ColorSpace::e_pattern:
      return std::make_unique<Pattern>(obj);
    case ColorSpace::e_separation:
      return std::make_unique<Separation>(obj);
    case ColorSpace::e_device_n:
      return std::make_unique<DeviceN>(obj);
    // Null and unrecognised objects leave the switch here and fail the check below. There is no
    // default case, so a compiler can warn when a new type is missing.
    case ColorSpace::e_null:
      break;
  }
  FLX_CHECK(false, "Unknown color space.");
}

std::unique_ptr<ColorSpaceImpl> ColorSpaceImpl::CreateOwning(std::shared_ptr<SDF::Obj> obj) {
  std::unique_ptr<ColorSpaceImpl> impl = Create(obj.get());
  // The implementation refers to the object by a plain pointer, which stays valid because the
  // shared one is stored beside it. The move comes after Create, since it empties obj.
  impl->mp_owned_obj = std::move(obj);
  return impl;
}

std::unique_ptr<ColorSpaceImpl> ColorSpaceImpl::Rebuild() const {
  // An owned object is then shared by both implementations, so the copy may outlive this one.
  // Otherwise the object belongs to someone else and has to outlive the copy as well.
  return mp_owned_obj ? CreateOwning(mp_owned_obj) : Create(mp_obj);
}

// Works from the object alone, without building an implementation. Only ICCBased, Pattern and
// DeviceN look at obj; for the other types it may be null.
int ColorSpaceImpl::GetComponentNum(ColorSpace::Type type, const SDF::Obj* obj) {
  switch (type) {
    case ColorSpace::e_device_gray:
    case ColorSpace::e_cal_gray:
    case ColorSpace::e_indexed:
    case ColorSpace::e_separation:
      return 1;
    case ColorSpace::e_device_rgb:
    case ColorSpace::e_cal_rgb:
    case ColorSpace::e_lab:
      return 3;
    case ColorSpace::e_device_cmyk:
      return 4;
    case ColorSpace::e_icc:
      // Saturating keeps a huge /N from overflowing the conversion to int.
      return Common::SaturatedInteger<int>(GetProfileStream(*obj).Get(SDF::e_N).Value()->GetNumber());
    case ColorSpace::e_pattern: {
      // A bare /Pattern has no base and so no components, while [/Pattern /DeviceCMYK] has the 4
      // of its base.
      if (!obj->IsArray()) return 0;
      const SDF::Obj* const base = obj->GetAt(1);
      const ColorSpace::Type base_cs_type = GetTypeOfObj(base);
      // Refusing a pattern as the base also limits the recursion below to one level.
      FLX_CHECK(base_cs_type != ColorSpace::e_pattern, "Invalid base color space for the Pattern.");
      return GetComponentNum(base_cs_type, base);
    }
    case ColorSpace::e_device_n:
      // Element 1 is the array of colorant names, so two names make two components.
      return static_cast<int>(obj->GetAt(1)->Size());
    case ColorSpace::e_null:
      break;
  }
  return 0;
}

void ColorSpaceImpl::InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const {
  const auto count = static_cast<std::size_t>(GetComponentNum());
  // Using assign discards whatever the vectors held before. Three components give three lows of 0
  // and three ranges of 1, where a range is a width and not an upper end.
  low.assign(count, 0.0);
  range.assign(count, 1.0);
}

void ColorSpaceImpl::DecodePixel(const std::uint8_t* pixel, ColorPt& color) const {
  const int count = GetComponentNum();
  // Byte 255 becomes 1 and byte 51 becomes 0.2, in line with the default ranges above.
  for (int i = 0; i < count; ++i) color[i] = pixel[i] / 255.0;
}

void ColorSpaceImpl::ConvertPixels(std::span<const std::uint8_t> pixels, std::uint8_t* out, int out_size,
                                   const Converter& convert) const {
  const auto pixel_size = static_cast<std::size_t>(GetComponentNum());
  // A pattern without base has no components. The loop below would then advance by nothing and
  // never end.
  if (pixel_size == 0) return;
  ColorPt color, result;
  color.SetColorantNum(static_cast<int>(pixel_size));
  PixelCache cache(pixel_size, static_cast<std::size_t>(out_size));
  // The condition drops an unfinished last pixel: 8 bytes of RGB make two pixels and leave 2 bytes
  // unread.
  for (; pixels.size() >= pixel_size; pixels = pixels.subspan(pixel_size), out += out_size) {
    // On a miss, converted is the place in the cache to fill, so the bytes written below serve
    // later pixels of the same value without another conversion.
    const auto [converted, is_known] = cache.Find(pixels.data());
    if (!is_known) {
      DecodePixel(pixels.data(), color);
      convert(color, result);
      for (int i = 0; i < out_size; ++i) converted[i] = Common::ToByte(result[i]);
    }
    // Written only after the pixel has been read, so out may be the input when out_size is no
    // larger than a pixel. From CMYK to RGB, the second pixel writes bytes 3 to 5 while the next
    // read starts at byte 8.
    std::copy_n(converted, out_size, out);
  }
}

void ColorSpaceImpl::Convert2Gray(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  // The arguments select the overload for single colours. It is virtual, so the formula of the
  // actual type runs for each pixel that isn't in the cache.
  ConvertPixels(pixels, out, 1, [this](const ColorPt& in, ColorPt& gray) { Convert2Gray(in, gray); });
}

// For subclasses without a quicker way for rows, such as CalGray. The lambda has to call the
// overload for ColorPt, as the one for rows would lead back here.
void ColorSpaceImpl::ConvertPixels2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels(pixels, out, 3, [this](const ColorPt& in, ColorPt& rgb) { Convert2RGB(in, rgb); });
}

void ColorSpaceImpl::ConvertPixels2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels(pixels, out, 4, [this](const ColorPt& in, ColorPt& cmyk) { Convert2CMYK(in, cmyk); });
}

// This getter and those below fail on purpose, so that asking the wrong type raises an error
// instead of yielding a made-up value. The failed check doesn't come back, hence no return
// statement.
int ColorSpaceImpl::GetHighVal() const {
  FLX_CHECK(false, "GetHighVal() can't be applied to this type of color space.");
}
const std::uint8_t* ColorSpaceImpl::GetLookupTable() const {
  FLX_CHECK(false, "GetLookupTable() can't be applied to this type of color space.");
}
void ColorSpaceImpl::GetBaseColor(std::uint8_t, ColorPt&) const {
  FLX_CHECK(false, "GetBaseColor() can't be applied to this type of color space.");
}
int ColorSpaceImpl::GetBaseCompNum() const {
  FLX_CHECK(false, "GetBaseCompNum() can't be applied to this type of color space.");
}
Function ColorSpaceImpl::GetTintFunction() const {
  FLX_CHECK(false, "GetTintFunction() can't be applied to this type of color space.");
}
bool ColorSpaceImpl::IsAll() const {
  FLX_CHECK(false, "IsAll() can't be applied to this type of color space.");
}
bool ColorSpaceImpl::IsNone() const {
  FLX_CHECK(false, "IsNone() can't be applied to this type of color space.");
}
std::vector<std::string> ColorSpaceImpl::GetColorantNames() const {
  FLX_CHECK(false, "GetColorantNames() can't be applied to this type of color space.");
}

}  // namespace flx::PDF::Color
