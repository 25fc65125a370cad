/*
 * Turns text digits back into bytes, a buffer at a time, pulling characters one by one from the
 * attached filter. Both decoders skip white space between digits and remember the end of the data
 * in m_finished, after which Process returns 0.
 */
#include "Filters/Codecs/ASCIIDecode.h"

#include <utility>

namespace flx::Filters {
namespace {

constexpr std::uint64_t s_ascii_buf_size = 4096;

}  // namespace

ASCII85Decode::ASCII85Decode(std::unique_ptr<Filter> attached)
    : CodecFilter(std::move(attached), s_ascii_buf_size, true) {}

std::uint64_t ASCII85Decode::Process() {
  std::uint8_t* output = mp_buf_begin;
  // A group gives up to 4 bytes and can't be split between two calls, so it starts only where 4
  // fit.
  while (!m_finished && mp_buf_end - output >= 4) {
    int character = GetCharacter();
    std::uint32_t value = 0;
    int character_count = 0;
    if (character == 'z') {
      character_count = 5;
    } else {
      for (; character_count < 5 && character >= 0 && character != '~'; ++character_count) {
        value = value * 85 + static_cast<std::uint32_t>(character - '!');
        // After the fifth digit nothing is read, as the next character belongs to the next group.
        if (character_count < 4) character = GetCharacter();
      }
    }
    if (character_count < 5) {
      m_finished = true;
      if (character == '~' && m_attached_stream.Peek() == '>') m_attached_stream.Get();
      // A short group is completed with the highest digit.
      for (int i = character_count; i < 5; ++i) value = value * 85 + 84;
    }
    // A short group gives one byte less than it has digits: "/c" is 14 and 66, which three digits
    // of 84 complete to 771955124, and its top byte is 46. A single digit gives nothing.
    for (int i = 0; i < character_count - 1; ++i)
      *output++ = static_cast<std::uint8_t>(value >> (24 - 8 * i));
  }
  return static_cast<std::uint64_t>(output - mp_buf_begin);
}

// The next one that isn't white space; -1 at the end of the data.
int ASCII85Decode::GetCharacter() {
  while (true) {
    const int character = m_attached_stream.Get();
    switch (character) {
      case 0:
      case '\t':
      case '\n':
      case '\f':
      case '\r':
      case ' ':
        continue;
      default:
        return character;
    }
  }
}

ASCIIHexDecode::ASCIIHexDecode(std::unique_ptr<Filter> attached)
    : CodecFilter(std::move(attached), s_ascii_buf_size, true) {}

std::uint64_t ASCIIHexDecode::Process() {
  std::uint8_t* output = mp_buf_begin;
  while (!m_finished && output != mp_buf_end) {
    const int high = GetDigit();
    const int low = high < 0 ? -1 : GetDigit();
    // A missing first digit makes low negative too, so either gap ends the data.
    m_finished = low < 0;
    // An odd last digit counts as if a 0 followed.
    if (high >= 0) *output++ = static_cast<std::uint8_t>(high << 4 | (low < 0 ? 0 : low));
  }
  return static_cast<std::uint64_t>(output - mp_buf_begin);
}

// The value of the next digit; -1 when something else than white space comes first.
int ASCIIHexDecode::GetDigit() {
  while (true) {
    const int character = m_attached_stream.Get();
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'A' && character <= 'F') return character - 'A' + 10;
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    // Codes 8 to 13 and the space are skipped. The -1 at the end of the input also lands here.
    if (character != ' ' && (character < '\b' || character > '\r')) return -1;
  }
}

}  // namespace flx::Filters
