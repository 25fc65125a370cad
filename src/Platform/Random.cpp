/*
 * Fills a span from getrandom, going on with the rest when a call gives fewer bytes than asked,
 * and again when a signal interrupts it.
 */
#include "Platform/Random.h"

#include <cerrno>

#include <sys/random.h>

#include "Common/Exception.h"

namespace flx::Platform {

void FillRandom(std::span<std::uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t count = getrandom(bytes.data(), bytes.size(), 0);
    if (count < 0 && errno == EINTR) continue;
    FLX_CHECK(count > 0, "The system has no random numbers.");
    bytes = bytes.subspan(static_cast<std::size_t>(count));
  }
}

}  // namespace flx::Platform
