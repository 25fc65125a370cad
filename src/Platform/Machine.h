#pragma once
#include <cstdint>

namespace flx::Platform {

// All the memory that the machine has, in bytes.
std::uint64_t GetPhysicalMemory();

}  // namespace flx::Platform
