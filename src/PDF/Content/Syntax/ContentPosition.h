#pragma once
#include <cstdint>

namespace flx::PDF {

// A place in the content of a page or a stream, between two operators.
struct ContentPosition {
  // In the page's /Contents; 0 for a single stream.
  std::uint32_t stream_index = 0;
  // In the decoded data of that stream.
  std::uint64_t offset = 0;
};

}  // namespace flx::PDF
