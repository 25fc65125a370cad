/*
 * Implements the colour engine with Little CMS. Profile data are read from a filter into memory,
 * opened by the library and wrapped in an LCMSColorProfile, which owns the handle. CreateTransform
 * takes the handles of two such profiles and wraps the result in an LCMSTransform, which works on
 * 8-bit components. Library calls go through LCMS(), and a profile or transform that the library
 * can't make becomes null instead of an exception.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "CMS/BuiltInProfiles.h"
#include "CMS/CMSBase.h"
#include "CMS/LittleCMSLibrary.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"

namespace flx::CMS {

namespace {

constexpr std::size_t s_max_profile_size = 64 << 20;
constexpr std::size_t s_max_chunk_size = 1 << 20;

struct ToneCurveDeleter {
  void operator()(cmsToneCurve* curve) const { LCMS().cmsFreeToneCurve(curve); }
};

class LCMSColorProfile final : public ColorProfile {
public:
  // Null when there is no profile to own.
  static std::unique_ptr<ColorProfile> Take(cmsHPROFILE profile) {
    if (!profile) return nullptr;
    return std::unique_ptr<ColorProfile>(new LCMSColorProfile(profile));
  }
  cmsHPROFILE GetHandle() const { return mp_profile.get(); }

  bool IsValid() const override { return true; }
  int GetComponentNum() const override {
    return static_cast<int>(LCMS().cmsChannelsOf(LCMS().cmsGetColorSpace(GetHandle())));
  }
  int GetVersion(std::uint8_t& major, std::uint8_t& minor) const override {
    const cmsUInt32Number version = LCMS().cmsGetEncodedICCversion(GetHandle());
    // The version is encoded from the top byte down: 0x04200000 gives major 4 and minor 0x20,
    // which is 4.2.0.
    major = static_cast<std::uint8_t>(version >> 24);
    minor = static_cast<std::uint8_t>(version >> 16);
    return major;
  }
  DeviceClass GetDeviceClass() const override {
    switch (LCMS().cmsGetDeviceClass(GetHandle())) {
      case cmsSigInputClass:
        return e_input;
      case cmsSigDisplayClass:
        return e_display;
      case cmsSigOutputClass:
        return e_output;
      case cmsSigColorSpaceClass:
        return e_color_space;
      case cmsSigLinkClass:
        return e_link;
      case cmsSigAbstractClass:
        return e_abstract;
      case cmsSigNamedColorClass:
        return e_named_color;
      default:
        return e_other_class;
    }
  }
  SpaceType GetColorSpaceType() const override {
    switch (LCMS().cmsGetColorSpace(GetHandle())) {
      case cmsSigGrayData:
        return e_gray;
      case cmsSigRgbData:
        return e_rgb;
      case cmsSigCmykData:
        return e_cmyk;
      case cmsSigLabData:
        return e_lab;
      default:
        return e_other_space;
    }
  }

private:
  explicit LCMSColorProfile(cmsHPROFILE profile) : mp_profile(profile) {}
  std::unique_ptr<void, ProfileCloser> mp_profile;
};

class LCMSTransform final : public ColorTransform {
public:
  LCMSTransform(cmsHTRANSFORM transform, cmsUInt32Number in_channels, cmsUInt32Number out_channels)
      : mp_transform(transform), m_in_channels(in_channels), m_out_channels(out_channels) {}

  void Transform(const double* in, double* out) const override {
    // The transform was created for bytes, so single colours are rounded to 256 steps as well. An
    // output byte of 51 comes back as 0.2.
    std::uint8_t in_bytes[cmsMAXCHANNELS], out_bytes[cmsMAXCHANNELS];
    std::transform(in, in + m_in_channels, in_bytes, Common::ToByte);
    LCMS().cmsDoTransform(mp_transform.get(), in_bytes, out_bytes, 1);
    for (std::size_t i = 0; i < m_out_channels; ++i) out[i] = out_bytes[i] / 255.0;
  }
  void TransformBuffer(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override {
    // The library counts pixels in 32 bits.
    constexpr std::size_t max_count = 1 << 24;
    for (std::size_t left = pixels.size() / m_in_channels; left > 0;) {
      // For 20000000 RGB pixels going to CMYK, the first round converts 16777216 and moves the
      // output on by 67108864 bytes; the second converts the other 3222784.
      const std::size_t count = std::min(left, max_count);
      LCMS().cmsDoTransform(mp_transform.get(), pixels.data(), out, static_cast<cmsUInt32Number>(count));
      pixels = pixels.subspan(count * m_in_channels);
      out += count * m_out_channels;
      left -= count;
    }
  }

private:
  std::unique_ptr<void, TransformDeleter> mp_transform;
  std::size_t m_in_channels, m_out_channels;
};

// The size that the profile itself claims; all it may have when its start is missing.
std::size_t GetClaimedSize(const std::vector<std::uint8_t>& start) {
  if (start.size() < 4) return s_max_profile_size;
  // An ICC profile starts with its size, high byte first: 00 00 0C 48 means 3144 bytes.
  return std::size_t{start[0]} << 24 | std::size_t{start[1]} << 16 | std::size_t{start[2]} << 8 | start[3];
}

// Empty when the data are too long for a profile.
std::vector<std::uint8_t> ReadProfile(Filters::Filter& data, std::size_t size_hint) {
  // The limits keep a hint of 0 from stopping the loop before it reads, and a huge one from
  // allocating too much at once. At 128 bytes or more, a full first chunk also includes the size
  // field.
  const std::size_t chunk_size = std::clamp(size_hint, std::size_t{128}, s_max_chunk_size);
  Filters::FilterReader reader(data);
  std::vector<std::uint8_t> bytes;
  // Ends at a short read, taken as the end of the data, or once the claimed size is reached. With
  // a hint of 3000 and a profile of 3144 bytes, the first round reads 3000 and the second the last
  // 144. With a hint of 3144, one round is enough. Bytes after the claimed size may be included,
  // since whole chunks are requested.
  for (std::size_t read = chunk_size; read == chunk_size && bytes.size() < GetClaimedSize(bytes);) {
    const std::size_t old_size = bytes.size();
    bytes.resize(old_size + chunk_size);
    read = reader.Read(std::span(bytes).subspan(old_size));
    bytes.resize(old_size + read);
    // Tested in each round, since the claimed size can be close to 4 GB. At most one chunk is held
    // beyond the limit.
    if (bytes.size() > s_max_profile_size) return {};
  }
  return bytes;
}

class LittleCMS final : public CMSBase {
public:
  const ColorProfile* GetGrayProfile() override {
    // The base class must not hold this mutex when it calls here, since it isn't recursive.
    // GetTransform holds only the transform mutex.
    const std::lock_guard lock(m_profile_mutex);
    // Once made, this profile is never replaced, so it needs no place in the base class's list to
    // keep earlier pointers valid.
    if (!mp_gray_profile) {
      cmsCIExyY white;
      LCMS().cmsXYZ2xyY(&white, LCMS().cmsD50_XYZ());
      // Freed on return, which is fine because the profile keeps its own copy of the curve.
      const std::unique_ptr<cmsToneCurve, ToneCurveDeleter> curve(LCMS().cmsBuildGamma(nullptr, 2.2));
      mp_gray_profile = LCMSColorProfile::Take(LCMS().cmsCreateGrayProfile(&white, curve.get()));
    }
    return mp_gray_profile.get();
  }

  std::unique_ptr<ColorProfile> CreateProfile(std::unique_ptr<Filters::Filter> data,
                                              std::size_t size_hint) override {
    return OpenProfile(ReadProfile(*data, size_hint));
  }

  std::unique_ptr<ColorTransform> CreateTransform(const ColorProfile* from, const ColorProfile* to) override {
    // Both profiles must come from this engine, since the casts aren't checked.
    const cmsHPROFILE source = static_cast<const LCMSColorProfile*>(from)->GetHandle();
    const cmsHPROFILE destination = static_cast<const LCMSColorProfile*>(to)->GetHandle();
    // Asks for one byte per component, not floating point, which is the layout that LCMSTransform
    // passes in. The channel counts are later taken from these same formats, so the buffer steps
    // match what the library reads and writes.
    const cmsUInt32Number in_format = LCMS().cmsFormatterForColorspaceOfProfile(source, 1, false);
    const cmsUInt32Number out_format = LCMS().cmsFormatterForColorspaceOfProfile(destination, 1, false);
    const cmsHTRANSFORM transform =
        LCMS().cmsCreateTransform(source, in_format, destination, out_format, INTENT_PERCEPTUAL, 0);
    if (!transform) return nullptr;
    return std::make_unique<LCMSTransform>(transform, T_CHANNELS(in_format), T_CHANNELS(out_format));
  }

  std::unique_ptr<ColorProfile> CreateLabProfile(double x, double y, double z) override {
    // Turns XYZ into the xyY that the library expects. For 0.9642, 1, 0.8249 the sum is 2.7891,
    // which gives x = 0.3457, y = 0.3585 and Y = 1. A sum of 0 is replaced by 1 to avoid dividing
    // by it.
    const double sum = std::isfinite(x + y + z) && x + y + z > 0 ? x + y + z : 1;
    const cmsCIExyY white = {x / sum, y / sum, y};
    return LCMSColorProfile::Take(LCMS().cmsCreateLab2Profile(&white));
  }

protected:
  std::unique_ptr<ColorProfile> CreateDefaultRGBProfile() override {
    return LCMSColorProfile::Take(LCMS().cmsCreate_sRGBProfile());
  }
  std::unique_ptr<ColorProfile> CreateDefaultCMYKProfile() override {
    return OpenProfile(GetBuiltInCMYKProfile());
  }

private:
  static std::unique_ptr<ColorProfile> OpenProfile(std::span<const std::uint8_t> bytes) {
    // The library copies the bytes, so the vector from ReadProfile may go away after the call. The
    // empty one, for data that were too long, gives no profile.
    return LCMSColorProfile::Take(
        LCMS().cmsOpenProfileFromMem(bytes.data(), static_cast<cmsUInt32Number>(bytes.size())));
  }

  std::unique_ptr<ColorProfile> mp_gray_profile;
};

}  // namespace

std::unique_ptr<CMSBase> CMSBase::Create() { return std::make_unique<LittleCMS>(); }

}  // namespace flx::CMS
