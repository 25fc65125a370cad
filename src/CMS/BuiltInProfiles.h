#pragma once
#include <cstdint>
#include <span>

namespace flx::CMS {

// An ICC profile for coated paper. The build makes it: see profile/.
std::span<const std::uint8_t> GetBuiltInCMYKProfile();
// An sRGB profile of ICC version 2, the latest that PDF/A-1 allows.
std::span<const std::uint8_t> GetBuiltInSRGBProfile();

}  // namespace flx::CMS
