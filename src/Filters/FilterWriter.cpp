/*
 * Stores text, numbers and raw bytes directly in the filter's window. The number writers format
 * into a small local array and pass it to WriteBuffer, directly or through WriteString, and
 * WriteBuffer spreads it over as many windows as it takes. The filter learns of the bytes when the
 * window is replaced or handed back, so a writer must be flushed before it is dropped.
 */
#include "Filters/FilterWriter.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/NumberText.h"

namespace flx::Filters {

namespace {

template <class Integer>
void WriteDecimal(FilterWriter& writer, Integer value) {
  // The longest 64-bit values, such as -9223372036854775808, take 20 characters, so to_chars can't
  // run out of room.
  char text[24];
  const char* const end = std::to_chars(text, text + sizeof text, value).ptr;
  writer.WriteString({text, static_cast<std::size_t>(end - text)});
}

template <class Integer>
void WriteLittleEndian(FilterWriter& writer, Integer value) {
  std::uint8_t bytes[sizeof value];
  // The lowest byte goes first whatever the machine's byte order: 0x12345678 is written as 78 56
  // 34 12.
  for (std::uint8_t& byte : bytes) {
    byte = static_cast<std::uint8_t>(value);
    value >>= 8;
  }
  writer.WriteBuffer(bytes);
}

}  // namespace

void FilterWriter::MakeRoom(const char* function) {
  if (NextBuffer() == 0) {
    throw Common::Exception("false", __LINE__, __FILE__, function, "Output stream is corrupt");
  }
}

std::size_t FilterWriter::WriteBuffer(std::span<const std::uint8_t> bytes) {
  std::size_t done = 0;
  while (done < bytes.size()) {
    if (mp_cursor == mp_window_end) MakeRoom("flx::Filters::FilterWriter::WriteBuffer");
    const std::size_t count = std::min<std::size_t>(WindowRest(), bytes.size() - done);
    std::memcpy(mp_cursor, bytes.data() + done, count);
    mp_cursor += count;
    done += count;
  }
  return done;
}

void FilterWriter::WriteString(std::string_view text) {
  WriteBuffer({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

void FilterWriter::WriteLine(std::string_view text) {
  WriteString(text);
  WriteUChar('\r');
}

void FilterWriter::WriteHex(std::span<const std::uint8_t> bytes) {
  constexpr char digits[] = "0123456789ABCDEF";
  for (const std::uint8_t byte : bytes) {
    if (mp_cursor == mp_window_end) MakeRoom("flx::Filters::FilterWriter::WriteHex");
    *mp_cursor++ = static_cast<std::uint8_t>(digits[byte >> 4]);
    // 0x3F gives '3', then 'F'. The first digit may have filled the window, so the second checks
    // for room again.
    WriteUChar(static_cast<std::uint8_t>(digits[byte & 15]));
  }
}

void FilterWriter::WriteInt(std::int32_t value) { WriteDecimal(*this, value); }
void FilterWriter::WriteUShort(std::uint16_t value) { WriteDecimal(*this, value); }
void FilterWriter::WriteUInt64(std::uint64_t value) { WriteDecimal(*this, value); }

void FilterWriter::WriteDouble(double value) {
  char buffer[64];
  const char* const text = NumberToText(value, buffer, sizeof buffer);
  WriteString(text ? text : "0");
}

void FilterWriter::WriteUInt32LE(std::uint32_t value) { WriteLittleEndian(*this, value); }
void FilterWriter::WriteUInt64LE(std::uint64_t value) { WriteLittleEndian(*this, value); }

void FilterWriter::WriteFilter(FilterReader& reader) {
  for (;;) {
    if (mp_cursor == mp_window_end) MakeRoom("flx::Filters::FilterWriter::WriteFilter");
    const std::size_t count = reader.Read({mp_cursor, WindowRest()});
    // The window has room at this point, so a count of 0 can only mean that the reader's data have
    // ended.
    if (count == 0) return;
    mp_cursor += count;
  }
}

void FilterWriter::FlushAll() {
  if (!mp_filter) return;
  // Must come before the chain is flushed, or the bytes written last would miss it.
  ConsumeWindow();
  FlushFilterChain(*mp_filter);
}

}  // namespace flx::Filters
