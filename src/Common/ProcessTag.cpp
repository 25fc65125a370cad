#include "Common/ProcessTag.h"

#include <ctime>

#include <pthread.h>
#include <unistd.h>

namespace flx::Common {
namespace {

ProcessTag MakeTag() {
  ProcessTag tag{static_cast<std::uint32_t>(getpid()), std::time(nullptr), {}};
  tag.text = std::to_string(tag.process_id) + "-" + std::to_string(tag.start_time);
  return tag;
}

}  // namespace

const ProcessTag& ProcessTag::Get() {
  static ProcessTag tag = MakeTag();
  // A child would otherwise take its parent's files for its own.
  [[maybe_unused]] static const int registered = pthread_atfork(nullptr, nullptr, [] { tag = MakeTag(); });
  return tag;
}

}  // namespace flx::Common
