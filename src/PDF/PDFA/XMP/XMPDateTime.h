#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace flx::PDF {
class Date;
}

namespace flx::PDF::PDFA {

// A date and time as XMP metadata hold them. Universal time has no offset, and an offset always has a sign.
struct XMPDateTime {
  std::int32_t year = 0, month = 0, day = 0;
  std::int32_t hour = 0, minute = 0, second = 0;
  // 1 east of Greenwich, -1 west of it, 0 for universal time.
  std::int32_t zone_sign = 0;
  std::int32_t zone_hours = 0, zone_minutes = 0;
  std::int32_t nanoseconds = 0;

  bool operator==(const XMPDateTime&) const = default;
};

// A date without an offset counts as universal time.
XMPDateTime ConvertDateToXMP(const Date& date);
// Drops the nanoseconds.
Date ConvertXMPToDate(const XMPDateTime& date);

// As in "2024-02-29T13:05:00.25+01:00", which may end after any of its fields but the hour. Throws for other
// text. Without an offset it counts as universal time.
XMPDateTime ParseXMPDate(std::string_view text);
// To the second.
std::string FormatXMPDate(const XMPDateTime& date);
// Which of two instants is the earlier, whatever their offsets.
std::strong_ordering CompareInstants(const XMPDateTime& left, const XMPDateTime& right);

}  // namespace flx::PDF::PDFA
