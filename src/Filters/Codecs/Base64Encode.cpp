/*
 * Collects written bytes in the buffer, regroups them by three and writes four characters for each
 * group. A group may span two buffers, so its bytes wait in m_group; Flush pads the last one and
 * ends the text for good.
 */
#include "Filters/Codecs/Base64Encode.h"

#include <algorithm>
#include <utility>

namespace flx::Filters {

Base64Encode::Base64Encode(std::unique_ptr<Filter> attached, int line_length, std::uint64_t buf_size)
    : CodecFilter(std::move(attached), std::max<std::uint64_t>(buf_size, 1), false),
      m_line_length(line_length) {}

std::uint64_t Base64Encode::Process() {
  if (m_finished) return 0;
  EncodeBuffer();
  return BufSize();
}

void Base64Encode::Flush() {
  if (!m_finished) {
    EncodeBuffer();
    if (m_group_size > 0) WriteGroup();
    m_finished = true;
    m_available = 0;
  }
  CodecFilter::Flush();
}

void Base64Encode::EncodeBuffer() {
  // The buffer counts as empty from here on, while end keeps how far it was filled.
  const std::uint8_t* const end = std::exchange(mp_position, mp_buf_begin);
  bool is_carried = m_group_size > 0;
  for (const std::uint8_t* byte = mp_buf_begin; byte != end;) {
    m_group[m_group_size++] = *byte++;
    if (m_group_size < 3) continue;
    WriteGroup();
    // A group begun in the last buffer leaves the end of its line to the next one, should any follow.
    if (IsLineFull() && (!is_carried || byte != end)) EndLine();
    is_carried = false;
  }
}

void Base64Encode::WriteGroup() {
  static constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  // Lines break only between groups, so a length of 10 gives lines of 12 characters, and 0 gives
  // one group per line.
  if (IsLineFull()) EndLine();
  // Missing bytes count as zero: a lone 77 gives the digits 19 and 16, thus "TQ==".
  std::fill(m_group + m_group_size, m_group + 3, std::uint8_t{0});
  const unsigned bits = m_group[0] << 16 | m_group[1] << 8 | m_group[2];
  const char text[] = {digits[bits >> 18], digits[bits >> 12 & 63],
                       m_group_size > 1 ? digits[bits >> 6 & 63] : '=',
                       m_group_size > 2 ? digits[bits & 63] : '='};
  m_attached_stream.WriteString({text, 4});
  m_line_size += 4;
  m_group_size = 0;
}

void Base64Encode::EndLine() {
  m_attached_stream.WriteUChar('\n');
  m_line_size = 0;
}

}  // namespace flx::Filters
