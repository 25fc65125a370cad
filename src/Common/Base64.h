#pragma once
#include <cstdint>
#include <span>
#include <string>

namespace flx::Common {

// RFC 4648, padded and on one line.
std::string Base64Encode(std::span<const std::uint8_t> bytes);

}  // namespace flx::Common
