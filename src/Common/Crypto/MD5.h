#pragma once
#include <cstdint>

namespace flx::Common {

// The RFC 1321 digest, 16 bytes, which may overwrite the data. A negative length does nothing.
void MD5Digest(const std::uint8_t* data, std::int32_t length, std::uint8_t* digest);

}  // namespace flx::Common
