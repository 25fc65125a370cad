/*
 * Expands runs of literal or repeated bytes into the buffer; a run that doesn't fit goes on in the
 * next call of Process, through m_run_left.
 */
#include "Filters/Codecs/RunLengthDecode.h"

#include <algorithm>
#include <utility>

namespace flx::Filters {

RunLengthDecode::RunLengthDecode(std::unique_ptr<Filter> attached)
    : CodecFilter(std::move(attached), 4096, true) {}

std::uint64_t RunLengthDecode::Process() {
  std::uint8_t* output = mp_buf_begin;
  while (!m_finished && output != mp_buf_end) {
    if (m_run_left == 0) {
      const int length = m_attached_stream.Get();
      m_finished = length < 0 || length == 128;
      if (m_finished) break;
      m_is_repeating = length > 128;
      // A length of 2 announces 3 literal bytes, and 254 announces 3 copies of one byte.
      m_run_left = static_cast<std::size_t>(m_is_repeating ? 257 - length : length + 1);
      // At the end of the data Get returns a negative value, here -1, which the cast turns into
      // 255.
      if (m_is_repeating) m_repeated_byte = static_cast<std::uint8_t>(m_attached_stream.Get());
    }
    const std::size_t count = std::min(m_run_left, static_cast<std::size_t>(mp_buf_end - output));
    const std::size_t read = m_is_repeating ? 0 : m_attached_stream.Read({output, count});
    std::fill(output + read, output + count, m_is_repeating ? m_repeated_byte : std::uint8_t{255});
    m_run_left -= count;
    output += count;
  }
  return static_cast<std::uint64_t>(output - mp_buf_begin);
}

}  // namespace flx::Filters
