/*
 * Keeps the current colour engine of the process and, inside each engine, the device profiles and
 * the transforms between them. Transforms are made on first use from the current profiles and
 * cached in atomics, so later lookups take no lock. Setting a profile clears the caches that
 * depend on it, while the old objects stay in the engine's lists because callers may still hold
 * pointers to them. Each such change also raises the settings version.
 */
#include "CMS/CMSBase.h"

#include <utility>

namespace flx::CMS {

namespace {

std::atomic<std::uint64_t> s_settings_version = 0;

}  // namespace

std::atomic<CMSBase*> g_cms_engine = nullptr;

std::uint64_t GetSettingsVersion() { return s_settings_version; }

const ColorTransform* FindTransform(const ColorTransform* (CMSBase::*getter)()) {
  // Loaded once, so that the test and the call use the same engine even if Install runs in
  // between.
  CMSBase* const engine = g_cms_engine;
  return engine ? (engine->*getter)() : nullptr;
}

void CMSBase::Install(std::unique_ptr<CMSBase> engine) {
  static std::mutex mutex;
  // Never destroyed, so threads that still run at exit can go on using an engine.
  static auto& engines = *new std::vector<std::unique_ptr<CMSBase>>;
  const std::lock_guard lock(mutex);
  if (engine) {
    // Now rather than when the first page is drawn.
    engine->GetRGB2CMYKTransform();
    engine->GetCMYK2RGBTransform();
    engine->GetGray2RGBTransform();
    engine->GetGray2CMYKTransform();
    engines.push_back(std::move(engine));
    g_cms_engine = engines.back().get();
  } else {
    g_cms_engine = nullptr;
  }
  // Raised after the switch, so whoever sees the new number also finds the new engine.
  ++s_settings_version;
}

const ColorProfile* CMSBase::GetRGBProfile() {
  const std::lock_guard lock(m_profile_mutex);
  // Also reached after SetRGBProfile was given null, which thus brings back the default. A default
  // that couldn't be made is tried again at the next call.
  if (!mp_rgb_profile) mp_rgb_profile = m_profiles.emplace_back(CreateDefaultRGBProfile()).get();
  const bool is_rgb = mp_rgb_profile && mp_rgb_profile->GetColorSpaceType() == ColorProfile::e_rgb;
  return is_rgb ? mp_rgb_profile : nullptr;
}

const ColorProfile* CMSBase::GetCMYKProfile() {
  const std::lock_guard lock(m_profile_mutex);
  if (!mp_cmyk_profile) mp_cmyk_profile = m_profiles.emplace_back(CreateDefaultCMYKProfile()).get();
  const bool is_cmyk = mp_cmyk_profile && mp_cmyk_profile->GetColorSpaceType() == ColorProfile::e_cmyk;
  return is_cmyk ? mp_cmyk_profile : nullptr;
}

void CMSBase::SetRGBProfile(std::unique_ptr<ColorProfile> profile) {
  const std::scoped_lock lock(m_transform_mutex, m_profile_mutex);
  mp_rgb_profile = m_profiles.emplace_back(std::move(profile)).get();
  // Gray to CMYK doesn't involve the RGB profile and stays cached.
  mp_rgb2cmyk = mp_cmyk2rgb = mp_gray2rgb = nullptr;
  ++s_settings_version;
}

void CMSBase::SetCMYKProfile(std::unique_ptr<ColorProfile> profile) {
  const std::scoped_lock lock(m_transform_mutex, m_profile_mutex);
  mp_cmyk_profile = m_profiles.emplace_back(std::move(profile)).get();
  mp_rgb2cmyk = mp_cmyk2rgb = mp_gray2cmyk = nullptr;
  ++s_settings_version;
}

std::unique_ptr<ColorProfile> CMSBase::CreateLabProfile(double, double, double) { return nullptr; }

const ColorTransform* CMSBase::GetTransform(CachedTransform& cached, ProfileGetter from, ProfileGetter to) {
  if (const ColorTransform* const transform = cached) return transform;
  // Held until the result is stored. A profile can't be replaced meanwhile, so a transform from an
  // old profile never lands in a cache that was just cleared.
  const std::lock_guard lock(m_transform_mutex);
  // Another thread may have made it during the wait for the lock.
  if (cached) return cached;
  const ColorProfile *const source = (this->*from)(), *const destination = (this->*to)();
  if (!source || !destination) return nullptr;
  auto transform = CreateTransform(source, destination);
  // A failure isn't cached, so the next call tries again.
  if (transform) cached = m_transforms.emplace_back(std::move(transform)).get();
  return cached;
}

const ColorTransform* CMSBase::GetRGB2CMYKTransform() {
  return GetTransform(mp_rgb2cmyk, &CMSBase::GetRGBProfile, &CMSBase::GetCMYKProfile);
}
const ColorTransform* CMSBase::GetCMYK2RGBTransform() {
  return GetTransform(mp_cmyk2rgb, &CMSBase::GetCMYKProfile, &CMSBase::GetRGBProfile);
}
const ColorTransform* CMSBase::GetGray2RGBTransform() {
  return GetTransform(mp_gray2rgb, &CMSBase::GetGrayProfile, &CMSBase::GetRGBProfile);
}
const ColorTransform* CMSBase::GetGray2CMYKTransform() {
  return GetTransform(mp_gray2cmyk, &CMSBase::GetGrayProfile, &CMSBase::GetCMYKProfile);
}

}  // namespace flx::CMS
