#include "Platform/Memory.h"

#include <sys/mman.h>

namespace flx::Platform {

void* MapMemory(std::uint64_t num_bytes) noexcept {
  void* address = mmap(nullptr, num_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return address == MAP_FAILED ? nullptr : address;
}

void UnmapMemory(void* address, std::uint64_t num_bytes) noexcept { munmap(address, num_bytes); }

}  // namespace flx::Platform
