#pragma once
#include <memory>
#include <string>
#include <unordered_map>

#include "CMS/CMSBase.h"

namespace flx::xps {

// The colour profiles of a package, each opened at its first use. They work whether or not the process has
// colour management.
class ColorProfiles {
public:
  struct Profile {
    std::unique_ptr<CMS::ColorProfile> profile;
    std::unique_ptr<CMS::ColorTransform> to_srgb;
  };

  CMS::CMSBase& GetEngine();
  // Null when it can't be made.
  const CMS::ColorProfile* GetSRGBProfile();
  // Null when it wasn't opened yet.
  const Profile* Find(const std::string& part_name) const;
  const Profile& Add(const std::string& part_name, Profile profile);

private:
  std::unique_ptr<CMS::CMSBase> mp_engine;
  std::unique_ptr<CMS::ColorProfile> mp_srgb;
  std::unordered_map<std::string, Profile> m_profiles;
};

}  // namespace flx::xps
