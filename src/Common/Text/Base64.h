#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Common {

// RFC 4648, padded and on one line.
std::string Base64Encode(std::span<const std::uint8_t> bytes);
// White space may stand anywhere, and the padding be missing. Throws for other characters.
std::vector<std::uint8_t> Base64Decode(std::string_view text);

}  // namespace flx::Common
