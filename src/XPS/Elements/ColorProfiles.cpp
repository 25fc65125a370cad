/*
 * Creates the colour engine and the sRGB profile on first demand and keeps opened profiles by part
 * name.
 */
#include "XPS/Elements/ColorProfiles.h"

#include <algorithm>
#include <utility>

#include "CMS/BuiltInProfiles.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::xps {

CMS::CMSBase& ColorProfiles::GetEngine() {
  if (!mp_engine) mp_engine = CMS::CMSBase::Create();
  return *mp_engine;
}

const CMS::ColorProfile* ColorProfiles::GetSRGBProfile() {
  // After a failure the pointer is still null, so a later call tries again.
  if (!mp_srgb) {
    const auto bytes = CMS::GetBuiltInSRGBProfile();
    auto data = std::make_unique<Filters::MemoryFilter>(bytes.size(), true);
    std::copy(bytes.begin(), bytes.end(), data->Begin());
    mp_srgb = GetEngine().CreateProfile(std::move(data), bytes.size());
  }
  return mp_srgb.get();
}

const ColorProfiles::Profile* ColorProfiles::Find(const std::string& part_name) const {
  const auto found = m_profiles.find(part_name);
  return found == m_profiles.end() ? nullptr : &found->second;
}

const ColorProfiles::Profile& ColorProfiles::Add(const std::string& part_name, Profile profile) {
  // A name that is there already keeps its old entry. References stay valid when the map grows.
  return m_profiles.emplace(part_name, std::move(profile)).first->second;
}

}  // namespace flx::xps
