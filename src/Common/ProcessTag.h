#pragma once
#include <cstdint>
#include <string>

namespace flx::Common {

// Tells the temporary files of this process from those of others.
struct ProcessTag {
  std::uint32_t process_id;
  std::int64_t start_time;  // In seconds since 1970.
  std::string text;         // Both numbers, with "-" between them.

  // Never changes, but a child process gets its own.
  static const ProcessTag& Get();
};

}  // namespace flx::Common
