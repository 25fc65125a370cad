/*
 * Reads and writes XMP dates, converts them to and from the library's Date, and orders them as
 * instants. The parser eats its text from the front: the Take functions remove what they have
 * read, and ParseXMPDate accepts a text when nothing is left. An offset of zero becomes a
 * zone_sign of 0 in both the parser and the conversion from Date, so "+00:00" and "Z" give equal
 * values.
 */
#include "PDF/PDFA/XMP/XMPDateTime.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "Common/Exception.h"
#include "SDF/Date.h"

namespace flx::PDF::PDFA {
namespace {

bool StartsWithDigit(std::string_view text) { return !text.empty() && text[0] >= '0' && text[0] <= '9'; }

bool Take(std::string_view& text, char expected) {
  if (!text.starts_with(expected)) return false;
  text.remove_prefix(1);
  return true;
}

std::int32_t TakeField(std::string_view& text, std::int32_t lowest, std::int32_t highest) {
  FLX_CHECK(StartsWithDigit(text), "Invalid date in XMP");
  std::int32_t value = 0;
  // Stopping once the value exceeds the highest keeps it from overflowing: for a year, "20245678"
  // ends at 20245 and is refused. The number of digits is free, so "7" is a month like "07".
  for (; StartsWithDigit(text) && value <= highest; text.remove_prefix(1)) value = value * 10 + text[0] - '0';
  FLX_CHECK(value >= lowest && value <= highest, "Invalid date in XMP");
  return value;
}

std::int32_t TakeNanoseconds(std::string_view& text) {
  FLX_CHECK(StartsWithDigit(text), "Invalid date in XMP");
  std::int32_t value = 0;
  // For ".25" this gives 2 * 100,000,000 + 5 * 10,000,000 = 250,000,000. After nine digits the
  // unit is 0, so the rest is consumed without effect.
  for (std::int32_t unit = 100'000'000; StartsWithDigit(text); unit /= 10, text.remove_prefix(1))
    value += (text[0] - '0') * unit;
  return value;
}

void TakeTime(std::string_view& text, XMPDateTime& date) {
  date.hour = TakeField(text, 0, 23);
  FLX_CHECK(Take(text, ':'), "Invalid date in XMP");
  date.minute = TakeField(text, 0, 59);
  if (Take(text, ':')) {
    date.second = TakeField(text, 0, 59);
    if (Take(text, '.')) date.nanoseconds = TakeNanoseconds(text);
  }
  if (text.empty() || Take(text, 'Z')) return;
  const bool is_east = Take(text, '+');
  FLX_CHECK(is_east || Take(text, '-'), "Invalid date in XMP");
  date.zone_hours = TakeField(text, 0, 23);
  FLX_CHECK(Take(text, ':'), "Invalid date in XMP");
  date.zone_minutes = TakeField(text, 0, 59);
  if (date.zone_hours != 0 || date.zone_minutes != 0) date.zone_sign = is_east ? 1 : -1;
}

// Fields beyond their range carry over.
std::chrono::sys_seconds ToUniversalTime(const XMPDateTime& date) {
  using namespace std::chrono;  // NOLINT(google-build-using-namespace)
  // Counting months from January and days from the first lets month 13 become the next January,
  // and month 0 the December before.
  const sys_days month_start = (year(date.year) / January + months(date.month - 1)) / 1;
  const minutes offset = date.zone_sign * (hours(date.zone_hours) + minutes(date.zone_minutes));
  return month_start + days(date.day - 1) + hours(date.hour) + minutes(date.minute) + seconds(date.second) -
         offset;
}

}  // namespace

XMPDateTime ConvertDateToXMP(const Date& date) {
  // A byte of 255 means -1 here, which ToUniversalTime can carry over.
  const auto as_signed = [](std::uint8_t field) -> std::int32_t { return field < 128 ? field : field - 256; };
  XMPDateTime result{date.m_year,
                     as_signed(date.m_month),
                     as_signed(date.m_day),
                     as_signed(date.m_hour),
                     as_signed(date.m_minute),
                     as_signed(date.m_second)};
  if (date.m_UT != '+' && date.m_UT != '-') return result;
  result.zone_hours = std::clamp(as_signed(date.m_UT_hour), 0, 23);
  result.zone_minutes = std::clamp(as_signed(date.m_UT_minutes), 0, 59);
  if (result.zone_hours != 0 || result.zone_minutes != 0) result.zone_sign = date.m_UT == '+' ? 1 : -1;
  return result;
}

Date ConvertXMPToDate(const XMPDateTime& date) {
  Date result(date.year, date.month, date.day, date.hour, date.minute, date.second);
  // Needs a zone_sign from -1 to 1: -1 picks '-', 0 'Z' and 1 '+'.
  result.m_UT = "-Z+"[date.zone_sign + 1];
  result.m_UT_hour = date.zone_hours;
  result.m_UT_minutes = date.zone_minutes;
  return result;
}

XMPDateTime ParseXMPDate(std::string_view text) {
  // Month and day start at 1, so "2024" alone is midnight on January 1.
  XMPDateTime date{.year = TakeField(text, 0, 9999), .month = 1, .day = 1};
  if (Take(text, '-')) {
    date.month = TakeField(text, 1, 12);
    if (Take(text, '-')) {
      date.day = TakeField(text, 1, 31);
      if (Take(text, 'T')) TakeTime(text, date);
    }
  }
  FLX_CHECK(text.empty(), "Invalid date in XMP");
  return date;
}

std::string FormatXMPDate(const XMPDateTime& date) {
  // Six ints of up to 11 characters, five separators and the final zero take 72 at most, and a
  // zone takes 25.
  char time[80], zone[32] = "Z";
  std::snprintf(time, sizeof time, "%04d-%02d-%02dT%02d:%02d:%02d", date.year, date.month, date.day,
                date.hour, date.minute, date.second);
  if (date.zone_sign != 0)
    std::snprintf(zone, sizeof zone, "%c%02d:%02d", date.zone_sign > 0 ? '+' : '-', date.zone_hours,
                  date.zone_minutes);
  return std::string(time) + zone;
}

std::strong_ordering CompareInstants(const XMPDateTime& left, const XMPDateTime& right) {
  // On the same day, 13:05+01:00 and 12:05Z are equal here, though operator== tells them apart.
  const std::strong_ordering order = ToUniversalTime(left) <=> ToUniversalTime(right);
  return order != 0 ? order : left.nanoseconds <=> right.nanoseconds;
}

}  // namespace flx::PDF::PDFA
