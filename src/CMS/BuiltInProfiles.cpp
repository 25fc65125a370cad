/*
 * Compiles two ICC profiles into the program as constant arrays and returns views of them, which
 * stay valid until the process ends.
 */
#include "CMS/BuiltInProfiles.h"

namespace flx::CMS {

namespace {

constexpr std::uint8_t s_cmyk_profile[] = {
#include "CMYKProfile.inc"
};
constexpr std::uint8_t s_srgb_profile[] = {
#include "SRGBProfile.inc"
};

}  // namespace

std::span<const std::uint8_t> GetBuiltInCMYKProfile() { return s_cmyk_profile; }
std::span<const std::uint8_t> GetBuiltInSRGBProfile() { return s_srgb_profile; }

}  // namespace flx::CMS
