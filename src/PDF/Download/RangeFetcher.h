#pragma once
#include <cstdint>
#include <stop_token>
#include <string>

namespace flx::PDF::Download {

// A length of 0 stands for no range.
struct ByteRange {
  bool operator==(const ByteRange&) const = default;
  std::uint64_t offset = 0;
  std::uint64_t length = 0;
};

// Where a download gets its bytes. Up to five threads call it at once.
class IRangeFetcher {
public:
  static constexpr const char* s_missing_bytes = "HTTPDownloadThread: Failed to read required bytes";

  virtual ~IRangeFetcher() = default;
  // Waits for the bytes, but no longer after a cancel. Throws when they can't be had.
  virtual std::string Fetch(ByteRange range, const std::stop_token& cancel) = 0;
};

}  // namespace flx::PDF::Download
