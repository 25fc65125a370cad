#pragma once
#include <cstdint>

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

}  // namespace flx::PDF::PDFA
