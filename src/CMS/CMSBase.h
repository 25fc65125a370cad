#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace flx::Filters {
class Filter;
}

// Colour management: colours are converted through ICC profiles instead of fixed formulas.
namespace flx::CMS {

class ColorProfile {
public:
  enum DeviceClass : int {
    e_input = 0,
    e_display = 1,
    e_output = 2,
    e_color_space = 3,
    e_link = 4,
    e_abstract = 5,
    e_named_color = 6,
    e_other_class = 7
  };
  enum SpaceType : int { e_gray = 0, e_rgb = 1, e_cmyk = 2, e_lab = 3, e_other_space = 4 };

  virtual ~ColorProfile() = default;
  virtual bool IsValid() const = 0;
  virtual int GetComponentNum() const = 0;
  // Returns the major version. The minor one also holds the digit of the bug-fix release.
  virtual int GetVersion(std::uint8_t& major, std::uint8_t& minor) const = 0;
  virtual DeviceClass GetDeviceClass() const = 0;
  virtual SpaceType GetColorSpaceType() const = 0;
};

// Many threads may use one transform at once.
class ColorTransform {
public:
  virtual ~ColorTransform() = default;
  // One colour, with components from 0 to 1.
  virtual void Transform(const double* in, double* out) const = 0;
  // Pixels of one byte for each component. Ignores an unfinished last one.
  virtual void TransformBuffer(std::span<const std::uint8_t> pixels, std::uint8_t* out) const = 0;
};

// An engine with the profiles that stand for the device colour spaces. What can't be made is null, and
// callers then convert without it. What an engine returned stays valid as long as the engine, also when other
// profiles take over.
class CMSBase {
public:
  static std::unique_ptr<CMSBase> Create();
  // Makes the engine the one of the process; null turns colour management off. The earlier engine stays
  // alive, since other threads may be using it.
  static void Install(std::unique_ptr<CMSBase> engine);

  virtual ~CMSBase() = default;

  virtual const ColorProfile* GetGrayProfile() = 0;
  // Null when the profile set isn't one for these colours.
  virtual const ColorProfile* GetRGBProfile();
  virtual const ColorProfile* GetCMYKProfile();
  void SetRGBProfile(std::unique_ptr<ColorProfile> profile);
  void SetCMYKProfile(std::unique_ptr<ColorProfile> profile);

  // Reads the profile's data from the filter. The size hint needn't be right.
  virtual std::unique_ptr<ColorProfile> CreateProfile(std::unique_ptr<Filters::Filter> data,
                                                      std::size_t size_hint) = 0;
  virtual std::unique_ptr<ColorTransform> CreateTransform(const ColorProfile* from,
                                                          const ColorProfile* to) = 0;
  // For L*a*b* colours relative to this white point.
  virtual std::unique_ptr<ColorProfile> CreateLabProfile(double x, double y, double z);

  const ColorTransform* GetRGB2CMYKTransform();
  const ColorTransform* GetCMYK2RGBTransform();
  const ColorTransform* GetGray2RGBTransform();
  const ColorTransform* GetGray2CMYKTransform();

protected:
  virtual std::unique_ptr<ColorProfile> CreateDefaultRGBProfile() = 0;
  virtual std::unique_ptr<ColorProfile> CreateDefaultCMYKProfile() = 0;

  // Taken after the transform mutex when both are needed.
  std::mutex m_profile_mutex;

private:
  using CachedTransform = std::atomic<const ColorTransform*>;
  using ProfileGetter = const ColorProfile* (CMSBase::*)();
  const ColorTransform* GetTransform(CachedTransform& cached, ProfileGetter from, ProfileGetter to);

  std::mutex m_transform_mutex;
  CachedTransform mp_rgb2cmyk = nullptr, mp_cmyk2rgb = nullptr, mp_gray2rgb = nullptr, mp_gray2cmyk = nullptr;
  const ColorProfile *mp_rgb_profile = nullptr, *mp_cmyk_profile = nullptr;
  // All that were ever handed out.
  std::vector<std::unique_ptr<ColorProfile>> m_profiles;
  std::vector<std::unique_ptr<ColorTransform>> m_transforms;
};

// The engine of the process; null while colour management is off.
extern std::atomic<CMSBase*> g_cms_engine;

// Another number after each change of the engine or of its profiles, for those who keep converted colours.
std::uint64_t GetSettingsVersion();

// A transform of that engine, as in FindTransform(&CMSBase::GetRGB2CMYKTransform). Null without an engine.
const ColorTransform* FindTransform(const ColorTransform* (CMSBase::*getter)());

}  // namespace flx::CMS
