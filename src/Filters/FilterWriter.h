#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "Filters/FilterRWBase.h"

namespace flx::Filters {
class FilterReader;

// Throws "Output stream is corrupt" when the filter accepts no more.
class FilterWriter : public FilterRWBase {
public:
  FilterWriter() = default;
  explicit FilterWriter(Filter& filter) : FilterRWBase(filter) {}

  void WriteUChar(std::uint8_t byte) {
    if (mp_cursor == mp_window_end) [[unlikely]]
      MakeRoom("flx::Filters::FilterWriter::WriteUChar");
    *mp_cursor++ = byte;
  }
  std::size_t WriteBuffer(std::span<const std::uint8_t> bytes);
  void WriteString(std::string_view text);
  // Ends the line with a carriage return only.
  void WriteLine(std::string_view text);
  void WriteHex(std::span<const std::uint8_t> bytes);

  void WriteInt(std::int32_t value);
  void WriteUShort(std::uint16_t value);
  void WriteUInt64(std::uint64_t value);
  // The number as PDF text.
  void WriteDouble(double value);
  void WriteUInt32LE(std::uint32_t value);
  void WriteUInt64LE(std::uint64_t value);

  // Copies all that the reader still delivers.
  void WriteFilter(FilterReader& reader);
  // Hands the window back and flushes the whole chain.
  void FlushAll();

private:
  void MakeRoom(const char* function);
};

}  // namespace flx::Filters
