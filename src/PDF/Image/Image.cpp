#include "PDF/Image/Image.h"

#include <cmath>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Raster/JPXDecode.h"
#include "PDF/Color/RenderingIntent.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

Image::CompressionKind GetImageFilterKind(std::string_view filter_name) {
  constexpr std::pair<std::string_view, Image::CompressionKind> kinds[] = {
      {"JBIG2Decode", Image::e_jbig2},
      {"CCITTFaxDecode", Image::e_ccitt},
      {"DCTDecode", Image::e_dct},
      {"JPXDecode", Image::e_jpx},
      {"FlateDecode", Image::e_flate},
      {"LZWDecode", Image::e_lzw},
      {"RunLengthDecode", Image::e_run_length}};
  for (const auto& [name, kind] : kinds) {
    if (name == filter_name) return kind;
  }
  return Image::e_other;
}

bool GetFlag(const SDF::Obj* dict, SDF::StdName key) {
  const SDF::Obj* const flag = dict->FindObj(key);
  return flag && flag->IsBool() && flag->GetBool();
}

}  // namespace

bool Image::IsValid() const {
  if (!SDF::Exists(mp_obj) || !mp_obj->IsStream()) return false;
  const SDF::Obj* const subtype = mp_obj->FindObj(SDF::e_Subtype);
  return subtype && subtype->IsName() && std::string_view(subtype->GetName()) == "Image";
}

Image::CompressionKind Image::GetCompressionKind() const {
  const SDF::Obj* const filter = mp_obj->FindObj(SDF::e_Filter);
  if (filter && filter->IsName()) return GetImageFilterKind(filter->GetName());
  CompressionKind kind = e_other;
  for (std::size_t i = 0; filter && filter->IsArray() && i < filter->Size(); ++i) {
    const SDF::Obj* const name = filter->GetAt(i);
    const CompressionKind next = name->IsName() ? GetImageFilterKind(name->GetName()) : e_other;
    if (next < e_flate) return next;
    if (next != e_other) kind = next;
  }
  return kind;
}

double Image::GetHRes() const { return mp_obj->Get(SDF::e_HRes).Value()->GetNumber(); }
double Image::GetVRes() const { return mp_obj->Get(SDF::e_VRes).Value()->GetNumber(); }

std::unique_ptr<Filters::Filter> Image::GetImageData() const { return mp_obj->GetDecodedStream(); }

std::uint32_t Image::GetImageDataSize() const {
  const double row_bits = static_cast<double>(GetImageWidth()) * GetComponentNum() * GetBitsPerComponent();
  return Common::SaturatedInteger<std::uint32_t>(std::floor((row_bits + 7) / 8) * GetImageHeight());
}

ColorSpace Image::GetImageColorSpace() const {
  const bool is_jpx = GetCompressionKind() == e_jpx;
  if (SDF::Obj* const obj = mp_obj->FindObj(SDF::e_ColorSpace)) {
    ColorSpace space(obj);
    // The decoder delivers such images as RGB.
    const bool becomes_rgb = space.GetComponentNum() >= 4 && is_jpx && !mp_obj->FindObj(SDF::e_Decode);
    return becomes_rgb ? ColorSpace::CreateDeviceRGB() : space;
  }
  if (is_jpx) {
    std::uint32_t width = 0, height = 0, component_count = 0, bit_depth = 0;
    const auto file = mp_obj->GetDecodedStream(true);
    Filters::JPXGetImageInfo(*file, width, height, component_count, bit_depth);
    return component_count == 1 ? ColorSpace::CreateDeviceGray() : ColorSpace::CreateDeviceRGB();
  }
  if (GetBitsPerComponent() == 1) return ColorSpace::CreateDeviceGray();
  FLX_CHECK(false, "Bad cs");
}

std::int32_t Image::GetImageWidth() const { return SDF::GetInteger(mp_obj->Get(SDF::e_Width).Value()); }
std::int32_t Image::GetImageHeight() const { return SDF::GetInteger(mp_obj->Get(SDF::e_Height).Value()); }

SDF::Obj* Image::GetDecodeArray() const {
  const bool is_ignored =
      GetCompressionKind() == e_jpx && !IsImageMask() && !mp_obj->FindObj(SDF::e_ColorSpace);
  return is_ignored ? nullptr : mp_obj->FindObj(SDF::e_Decode);
}

std::int32_t Image::GetBitsPerComponent() const {
  if (IsImageMask()) return 1;
  if (GetCompressionKind() == e_jpx) return 8;
  const SDF::Obj* const bits = mp_obj->FindObj(SDF::e_BitsPerComponent);
  return bits ? SDF::GetInteger(bits) : 1;
}

std::int32_t Image::GetComponentNum() const {
  const ColorSpace space = GetImageColorSpace();
  return space ? space.GetComponentNum() : 1;
}

bool Image::IsImageMask() const { return GetFlag(mp_obj, SDF::e_ImageMask); }
bool Image::IsImageInterpolate() const { return GetFlag(mp_obj, SDF::e_Interpolate); }
SDF::Obj* Image::GetMask() const { return mp_obj->FindObj(SDF::e_Mask); }
SDF::Obj* Image::GetSoftMask() const { return mp_obj->FindObj(SDF::e_SMask); }

std::int32_t Image::GetImageRenderingIntent() const {
  const SDF::Obj* const intent = mp_obj->FindObj(SDF::e_Intent);
  return intent ? RenderingIntentFromName(intent->GetName()) : e_relative_colorimetric;
}

}  // namespace flx::PDF
