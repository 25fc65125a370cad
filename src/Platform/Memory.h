#pragma once
#include <cstdint>

namespace flx::Platform {

// Mappings start at multiples of this.
std::uint64_t GetPageSize() noexcept;
// Zeroed pages straight from the system, which get memory as they are first written. Null when refused.
void* MapMemory(std::uint64_t num_bytes) noexcept;
// The same for memory that is about to be written whole: in large pages where the system has them.
void* MapDenseMemory(std::uint64_t num_bytes) noexcept;
// The same for memory of the heap that hasn't been used yet.
void ExpectDenseUse(void* address, std::uint64_t num_bytes) noexcept;
void UnmapMemory(void* address, std::uint64_t num_bytes) noexcept;

}  // namespace flx::Platform
