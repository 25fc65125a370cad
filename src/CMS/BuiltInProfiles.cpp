#include "CMS/BuiltInProfiles.h"

namespace flx::CMS {

namespace {

constexpr std::uint8_t s_cmyk_profile[] = {
#include "CMYKProfile.inc"
};

}  // namespace

std::span<const std::uint8_t> GetBuiltInCMYKProfile() { return s_cmyk_profile; }

}  // namespace flx::CMS
