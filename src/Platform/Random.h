#pragma once
#include <cstdint>
#include <span>

namespace flx::Platform {

// Fills the bytes with random data from the system, fit for keys, salts and identifiers.
void FillRandom(std::span<std::uint8_t> bytes);

}  // namespace flx::Platform
