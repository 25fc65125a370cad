/*
 * Builds ICC colour spaces from profiles and converts their colours. The constructor takes the
 * component count, looks in the profile header for L*a*b* and picks an alternate space, in that
 * order, since the later steps use the earlier results. A conversion first asks for a transform to
 * its target; without one the alternate converts instead, whole rows at once if the component
 * counts agree. The profile itself is opened only when LoadProfile is called, and is then kept if
 * usable. ReadProfileHeader needs just the first 128 bytes and no colour management.
 */
#include "PDF/Color/ICC.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "CMS/BuiltInProfiles.h"
#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Base/ColorPt.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF {

using Color::ProfileHeader;
using Color::ReadProfileHeader;

namespace {

// Whether colours of a document may be given in the profile's colour space.
bool IsUsable(const CMS::ColorProfile& profile) {
  using CMS::ColorProfile;
  // Other classes, such as device links, describe no space that a colour can be given in.
  // ReadProfileHeader makes the same choice from the signatures in the header.
  const auto device_class = profile.GetDeviceClass();
  return profile.IsValid() && profile.GetColorSpaceType() != ColorProfile::e_other_space &&
         (device_class == ColorProfile::e_input || device_class == ColorProfile::e_display ||
          device_class == ColorProfile::e_output || device_class == ColorProfile::e_color_space);
}

int CountComponents(std::span<const std::uint8_t> bytes) {
  // An engine of its own, since colour management may be off.
  const auto engine = CMS::CMSBase::Create();
  const auto prof = engine->CreateProfile(std::make_unique<Filters::ExtBufInputFilter>(bytes), bytes.size());
  // Has to come first, as the next checks dereference the profile.
  FLX_CHECK(prof.get(), "Bad ICC profile");
  FLX_CHECK(prof->IsValid(), "PDF does not support this ICC profile");
  FLX_CHECK(IsUsable(*prof), "PDF does not support this ICC profile");
  return prof->GetComponentNum();
}

// None also when the stream is damaged.
std::optional<ProfileHeader> ReadHeader(const SDF::Obj& stream) {
  std::uint8_t bytes[128];
  try {
    const auto data = stream.GetDecodedStream();
    // Read may deliver fewer than 128 bytes. The span then is as short, and ReadProfileHeader
    // returns none.
    return ReadProfileHeader(std::span(bytes, Filters::FilterReader(*data).Read(bytes)));
  } catch (const Common::Exception&) {
    return std::nullopt;
  }
}

// Null for any other count, which ReadAlternate relies on to tell that an Alternate is required.
const ColorSpace* FindDeviceSpace(int component_num) {
  switch (component_num) {
    case 1:
      return &ColorSpace::CreateDeviceGray();
    case 3:
      return &ColorSpace::CreateDeviceRGB();
    case 4:
      return &ColorSpace::CreateDeviceCMYK();
    default:
      return nullptr;
  }
}

// For L*, a* and b*. The latter two span 255 steps, so that one byte holds each whole value,
// shifted by 128.
constexpr double s_lab_low[] = {0, -128, -128}, s_lab_high[] = {100, 127, 127};

// In the light that profiles are made for.
const ColorSpace& GetProfileLab() {
  // Built on first use and never freed, so references to it stay valid until the process ends.
  static const auto& space = *new ColorSpace([] {
    const auto definition = std::make_shared<SDF::Array>();
    definition->PushBackName(SDF::e_Lab);
    SDF::Obj* const entries = definition->PushBackDict();
    SDF::Obj* const white = entries->PutArray(SDF::e_WhitePoint);
    // D50, the white of the ICC profile connection space.
    for (const double value : {0.9642, 1.0, 0.8249}) white->PushBackNumber(value);
    SDF::Obj* const range = entries->PutArray(SDF::e_Range);
    // Range in a Lab dictionary covers only a* and b*, so L* at index 0 is left out. The result is
    // [-128 127 -128 127].
    for (const int i : {1, 2}) {
      range->PushBackNumber(s_lab_low[i]);
      range->PushBackNumber(s_lab_high[i]);
    }
    return ColorSpace::Adopt(definition);
  }());
  return space;
}

}  // namespace

ColorSpace ColorSpace::CreateICC(SDF::SDFDoc& doc, std::span<const std::uint8_t> bytes) {
  // Most documents need no other profile, and then the library that reads them isn't even loaded.
  const bool is_built_in = bytes.data() == CMS::GetBuiltInSRGBProfile().data();
  // The address is compared, not the content, so a copy of the built-in profile is opened and
  // counted like any other.
  const int component_num = is_built_in ? 3 : CountComponents(bytes);
  SDF::Obj* const stream = doc.CreateIndirectStream(bytes);
  // N goes in before the colour space is made from the array, because the component count comes
  // from the object.
  stream->PutNumber(SDF::e_N, component_num);
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_ICCBased);
  array->PushBack(stream);
  return ColorSpace(array);
}

ColorSpace ColorSpace::CreateICC(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> profile) {
  FLX_CHECK(profile, "Bad ICC profile");
  std::vector<std::uint8_t> bytes;
  // The bytes land in a buffer of this function, so the shortcut for the built-in profile doesn't
  // apply, even to the same content.
  Filters::FilterReader(*profile).ReadAll(bytes);
  return CreateICC(doc, bytes);
}

ColorSpace ColorSpace::CreateICC(SDF::SDFDoc& doc, const UString& profile_path) {
  return CreateICC(doc, std::make_unique<Filters::StdFile>(profile_path, Filters::StdFile::e_read_mode));
}

namespace Color {

std::optional<ProfileHeader> ReadProfileHeader(std::span<const std::uint8_t> profile) {
  // The offsets are those of the ICC header. The byte at 8 is the major version alone, such as 2
  // or 4. All four-byte comparisons end by offset 40, so the size test covers them.
  constexpr std::size_t size = 128, version = 8, device_class = 12, space = 16, magic = 36;
  if (profile.size() < size) return std::nullopt;
  const auto is_one_of = [&](std::size_t offset, std::initializer_list<const char*> signatures) {
    return std::any_of(signatures.begin(), signatures.end(), [&](const char* signature) {
      return std::memcmp(&profile[offset], signature, 4) == 0;
    });
  };
  if (!is_one_of(magic, {"acsp"}) || !is_one_of(device_class, {"scnr", "mntr", "prtr", "spac"}))
    return std::nullopt;
  // Signatures fill four bytes, with a space at the end if need be. Other colour spaces give none,
  // even those with three components.
  if (is_one_of(space, {"GRAY"})) return ProfileHeader{profile[version], 1};
  if (is_one_of(space, {"RGB "})) return ProfileHeader{profile[version], 3};
  if (is_one_of(space, {"Lab "})) return ProfileHeader{profile[version], 3, true};
  if (is_one_of(space, {"CMYK"})) return ProfileHeader{profile[version], 4};
  return std::nullopt;
}

// The initialisers run in the order in which the class declares the fields, and it matters:
// HasLabProfile reads the count, ReadAlternate reads the count and m_is_lab, and the last one
// needs the alternate.
ICC::ICC(SDF::Obj* obj)
    : ProfiledSpace(obj),
      m_component_num(ColorSpaceImpl::GetComponentNum(ColorSpace::e_icc, obj)),
      m_is_lab(HasLabProfile()),
      m_alternate(ReadAlternate()),
      m_alternate_fits(m_alternate.GetComponentNum() == m_component_num) {
  if (const SDF::Obj* const range = GetProfileStream().FindObj(SDF::e_Range)) {
    // Range holds pairs of low and high, so component 2 has its limits at 4 and 5. A Range in the
    // file also takes precedence for L*a*b* profiles.
    for (std::size_t i = 0; i < static_cast<std::size_t>(std::min(m_component_num, 4)); ++i) {
      m_low[i] = range->GetAt(2 * i)->GetNumber();
      m_high[i] = range->GetAt(2 * i + 1)->GetNumber();
    }
  } else if (m_is_lab) {
    // The standard's 0 to 1 can't be meant.
    std::copy_n(s_lab_low, 3, m_low);
    std::copy_n(s_lab_high, 3, m_high);
  }
  const SDF::SDFDoc* const doc = obj->GetDoc();
  if (doc && doc->GetImpl().GetPDFALevel() != 0) CheckForPDFA(doc->GetImpl());
}

ICC::~ICC() = default;

SDF::Obj& ICC::GetProfileStream() const {
  return GetSDFObj()->IsArray() ? *GetSDFObj()->GetAt(1) : *GetSDFObj();
}

bool ICC::HasLabProfile() const {
  // The count is tested first, so that profiles with another one needn't be decoded here.
  if (m_component_num != 3 || !GetProfileStream().IsStream()) return false;
  const std::optional<ProfileHeader> header = ReadHeader(GetProfileStream());
  return header && header->is_lab;
}

ColorSpace ICC::ReadAlternate() const {
  const ColorSpace* const device_space = FindDeviceSpace(m_component_num);
  SDF::Obj* const alternate_obj = GetProfileStream().FindObj(SDF::e_Alternate);
  // Counts of 1, 3 and 4 have a device space to fall back on. Others up to 32 need an Alternate: N
  // = 5 passes with one and throws without.
  const bool is_count_valid = m_component_num >= 1 && m_component_num <= 32;
  FLX_CHECK(is_count_valid && (alternate_obj || device_space), "N in ICC must be 1, 3, or 4");
  if (!alternate_obj) return m_is_lab ? GetProfileLab() : *device_space;
  ColorSpace alternate(alternate_obj);
  // In a device space, L* = 50 would be taken for a component far above 1, so only a Lab alternate
  // will do.
  if (m_is_lab && alternate.GetType() != ColorSpace::e_lab) return GetProfileLab();
  // An image has as many bytes a pixel as the profile has components, whatever the file says here.
  if (device_space && alternate.GetComponentNum() != m_component_num) return *device_space;
  // The counts can differ here only if N is not 1, 3 or 4. Then m_alternate_fits is false and
  // colours go through GetAlternateColor.
  return alternate;
}

void ICC::InitColor(ColorPt& color) const {
  // Makes room first, as there may be up to 32 components to fill.
  color.SetColorantNum(m_component_num);
  std::fill_n(color.Data(), m_component_num, 0.0);
}

void ICC::InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const {
  ColorSpaceImpl::InitComponentRanges(low, range);
  for (std::size_t i = 0; i < std::min<std::size_t>(low.size(), 4); ++i) {
    low[i] = m_low[i];
    // The second vector holds widths, not upper limits: -128 to 127 becomes low -128 and range
    // 255.
    range[i] = m_high[i] - m_low[i];
  }
}

// The header tells enough, so this works without colour management.
void ICC::CheckForPDFA(SDF::DocImpl& doc) const {
  if (!GetProfileStream().IsStream()) return;
  const std::optional<ProfileHeader> header = ReadHeader(GetProfileStream());
  const bool is_part_1 = doc.GetPDFALevel() < 3;
  // An unreadable header is an error at every level, a major version above 2 only at levels below
  // 3. The component count can be compared only when there is a header.
  if (!header || (is_part_1 && header->major_version > 2))
    doc.GetPDFAErrors().AddError(PDFA::e_bad_icc_profile, GetSDFObj());
  if (header && header->component_num != m_component_num)
    doc.GetPDFAErrors().AddError(PDFA::e_icc_component_count, GetSDFObj());
}

std::unique_ptr<CMS::ColorProfile> ICC::OpenProfile(CMS::CMSBase& engine) const {
  try {
    const SDF::Obj& stream = GetProfileStream();
    // The decoded size isn't known before decoding, so an estimate is passed: 1000 raw bytes count
    // as 1500.
    return engine.CreateProfile(stream.GetDecodedStream(), stream.GetRawStreamLength() / 2 * 3);
  } catch (const Common::Exception&) {
    // A profile that can't be decoded is as good as none.
    return nullptr;
  }
}

// The profile returned belongs to this object. Only a usable one is kept, so after a failure the
// next call tries again.
const CMS::ColorProfile* ICC::LoadProfile(CMS::CMSBase& engine) const {
  if (!mp_profile) {
    if (!GetProfileStream().IsStream()) return nullptr;
    auto profile = OpenProfile(engine);
    if (!profile || !IsUsable(*profile)) return nullptr;
    mp_profile = std::move(profile);
  }
  // A profile with another component count than N would read pixels at the wrong stride. It stays
  // loaded, but callers get null and use the alternate.
  return mp_profile->GetComponentNum() == m_component_num ? mp_profile.get() : nullptr;
}

// On false, out is untouched and the caller has to convert through the alternate.
bool ICC::Transform(Target target, const ColorPt& in, ColorPt& out) const {
  const CMS::ColorTransform* const transform = GetTransform(target);
  if (!transform) return false;
  if (m_is_lab) {
    // Brings each component to 0 to 1: L* 50 becomes 0.5, a* -128 becomes 0 and 127 becomes 1.
    const double lab[3] = {in[0] / 100, (in[1] + 128) / 255, (in[2] + 128) / 255};
    transform->Transform(lab, out.Data());
  } else {
    transform->Transform(in.Data(), out.Data());
  }
  return true;
}

ColorPt ICC::GetAlternateColor(const ColorPt& in) const {
  if (m_alternate_fits) return in;
  const int count = m_alternate.GetComponentNum();
  ColorPt color;
  color.SetColorantNum(count);
  // Copies no more than both sides have. With six components and an alternate of three, the last
  // three are dropped.
  std::copy_n(in.Data(), std::min(count, m_component_num), color.Data());
  return color;
}

void ICC::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  if (!Transform(e_gray, in, out)) m_alternate.Convert2Gray(GetAlternateColor(in), out);
}

void ICC::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (const CMS::ColorTransform* const transform = GetTransform(e_rgb)) {
    transform->TransformBuffer(pixels, out);
  } else if (m_alternate_fits) {
    m_alternate.Convert2RGB(pixels, out);
  } else {
    // The alternate would split the row into pixels of the wrong size, so each pixel is decoded
    // here and goes through the conversion of single colours, which adapts the count.
    ConvertPixels2RGB(pixels, out);
  }
}

void ICC::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  if (!Transform(e_rgb, in, out)) m_alternate.Convert2RGB(GetAlternateColor(in), out);
}

void ICC::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (const CMS::ColorTransform* const transform = GetTransform(e_cmyk)) {
    transform->TransformBuffer(pixels, out);
  } else if (m_alternate_fits) {
    m_alternate.Convert2CMYK(pixels, out);
  } else {
    // As for RGB, rows with another component count than the alternate's can't be handed over
    // whole.
    ConvertPixels2CMYK(pixels, out);
  }
}

void ICC::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  if (!Transform(e_cmyk, in, out)) m_alternate.Convert2CMYK(GetAlternateColor(in), out);
}

}  // namespace Color
}  // namespace flx::PDF
