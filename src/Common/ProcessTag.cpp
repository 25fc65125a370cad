#include "Common/ProcessTag.h"

#include <ctime>

#include <unistd.h>

namespace flx::Common {

const ProcessTag& ProcessTag::Get() {
  static const ProcessTag tag = [] {
    ProcessTag made{static_cast<std::uint32_t>(getpid()), std::time(nullptr), {}};
    made.text = std::to_string(made.process_id) + "-" + std::to_string(made.start_time);
    return made;
  }();
  return tag;
}

}  // namespace flx::Common
