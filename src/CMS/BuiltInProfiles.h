#pragma once
#include <cstdint>
#include <span>

namespace flx::CMS {

// An ICC profile for coated paper. The build makes it: see profile/.
std::span<const std::uint8_t> GetBuiltInCMYKProfile();

}  // namespace flx::CMS
