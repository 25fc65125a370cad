#include "Filters/Codecs/LZWDecode.h"

#include <utility>

namespace flx::Filters {
namespace {

constexpr int s_clear_code = 256;
constexpr int s_end_code = 257;
constexpr unsigned s_first_free_code = 258;
constexpr std::uint64_t s_lzw_buf_size = 16384;

}  // namespace

LZWDecode::LZWDecode(std::unique_ptr<Filter> attached, int early_change)
    : CodecFilter(std::move(attached), s_lzw_buf_size, true),
      m_early_change(static_cast<unsigned>(early_change)) {
  for (unsigned code = 0; code < 256; ++code) {
    const auto byte = static_cast<std::uint8_t>(code);
    m_entries[code] = {1, 0, byte, byte};
  }
  Clear();
}

std::uint64_t LZWDecode::Process() {
  std::uint8_t* output = mp_buf_begin;
  // No sequence is longer than the dictionary has entries.
  while (!m_finished && mp_buf_end - output >= std::ptrdiff_t{max_entries}) {
    int code = ReadCode();
    while (code == s_clear_code) {
      Clear();
      code = ReadCode();
    }
    if (m_next_code == max_entries) Clear();
    // The next free code stands for the previous sequence and its first byte. After a clear there is none.
    const unsigned highest_code = m_is_after_clear ? 255 : m_next_code;
    m_finished = code < 0 || code == s_end_code || static_cast<unsigned>(code) > highest_code;
    if (m_finished) break;

    const auto sequence = static_cast<unsigned>(code);
    if (!m_is_after_clear)
      AddEntry(m_entries[sequence == m_next_code ? m_previous_code : sequence].first_byte);
    m_is_after_clear = false;
    m_previous_code = sequence;

    output += m_entries[sequence].length;
    std::uint8_t* byte = output;
    for (unsigned rest = sequence, i = m_entries[sequence].length; i > 0;
         --i, rest = m_entries[rest].prefix) {
      *--byte = m_entries[rest].last_byte;
    }
  }
  return static_cast<std::uint64_t>(output - mp_buf_begin);
}

void LZWDecode::Clear() {
  m_next_code = s_first_free_code;
  m_code_width = 9;
  m_is_after_clear = true;
}

// The previous sequence and one more byte become the next sequence that a code can name.
void LZWDecode::AddEntry(std::uint8_t last_byte) {
  const Entry& previous = m_entries[m_previous_code];
  m_entries[m_next_code++] = {static_cast<std::uint16_t>(previous.length + 1),
                              static_cast<std::uint16_t>(m_previous_code), previous.first_byte, last_byte};
  switch (m_next_code + m_early_change) {
    case 512:
      m_code_width = 10;
      break;
    case 1024:
      m_code_width = 11;
      break;
    case 2048:
      m_code_width = 12;
      break;
    default:
      break;
  }
}

// -1 when the data end before a whole code.
int LZWDecode::ReadCode() {
  for (; m_bit_count < m_code_width; m_bit_count += 8) {
    const int byte = m_attached_stream.Get();
    if (byte < 0) return -1;
    m_bits = m_bits << 8 | static_cast<std::uint32_t>(byte);
  }
  m_bit_count -= m_code_width;
  return static_cast<int>(m_bits >> m_bit_count & ((1U << m_code_width) - 1));
}

}  // namespace flx::Filters
