/*
 * Multiplies the system's count of physical pages by the size of one.
 */
#include "Platform/Machine.h"

#include <unistd.h>

namespace flx::Platform {

std::uint64_t GetPhysicalMemory() {
  return static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
         static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

}  // namespace flx::Platform
