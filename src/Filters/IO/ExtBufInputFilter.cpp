/*
 * Offers the caller's whole span at once, so there is nothing to refill, and the offset is simply
 * the distance of mp_position from the first byte.
 */
#include "Filters/IO/ExtBufInputFilter.h"

#include <algorithm>
#include <limits>

#include "Common/Exception.h"
#include "Filters/SeekTarget.h"

namespace flx::Filters {

// An input filter never writes to its buffer, so the bytes stay as they are.
ExtBufInputFilter::ExtBufInputFilter(std::span<const std::uint8_t> bytes)
    : BufFilter(nullptr, bytes.size(), true, const_cast<std::uint8_t*>(bytes.data())),
      m_limit(std::numeric_limits<std::uint64_t>::max()) {
  mp_position = mp_buf_begin;
  m_available = BufSize();
}

std::uint64_t ExtBufInputFilter::SetStreamLength(std::uint64_t length) {
  m_limit = length;
  // With 1000 bytes and the position at 900, a length of 300 makes 100 available.
  m_available = std::min(m_limit, BufSize() - Tell());
  return m_available;
}

void ExtBufInputFilter::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t target = SeekTarget(offset, origin, Tell(), BufSize());
  // A target equal to the size is allowed and leaves nothing to read.
  if (target < 0 || static_cast<std::uint64_t>(target) > BufSize()) {
    throw Common::Exception("new_pos<=mp_buf_end && mp_buf_begin<=new_pos", __LINE__, __FILE__,
                            "flx::Filters::ExtBufInputFilter::Seek", "File seek failed");
  }
  mp_position = mp_buf_begin + target;
  m_count = 0;
  // The limit isn't counted down by reading, so it applies in full from the new position.
  m_available = std::min(m_limit, BufSize() - Tell());
}

std::uint64_t ExtBufInputFilter::Tell() const {
  return static_cast<std::uint64_t>(mp_position - mp_buf_begin);
}

std::unique_ptr<Filter> ExtBufInputFilter::CreateInputIterator() {
  FLX_CHECK(CanSeek() && IsInputFilter(), "");
  // The iterator starts at offset 0 without a limit, over the same memory.
  return std::make_unique<ExtBufInputFilter>(
      std::span<const std::uint8_t>(mp_buf_begin, static_cast<std::size_t>(BufSize())));
}

}  // namespace flx::Filters
