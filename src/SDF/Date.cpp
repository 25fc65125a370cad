/*
 * Converts between the text of a PDF date string and the fields of a date. Attach() ties the date
 * to a string object and reads from left to right until something is missing, so that the fields
 * after that point stay at their defaults. Update() turns the fields back into text and stores it
 * in the object given, or else in the attached one.
 */
#include "SDF/Date.h"

#include <cstdio>
#include <ctime>
#include <span>
#include <stdexcept>

#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

bool IsDigit(std::uint8_t byte) { return byte >= '0' && byte <= '9'; }

// Takes two digits off the front. Only the first is checked, and only when asked to.
bool TakePair(std::span<const std::uint8_t>& text, std::uint8_t& value, bool check) {
  if (text.size() < 2 || (check && !IsDigit(text[0]))) return false;
  value = static_cast<std::uint8_t>(10 * (text[0] - '0') + (text[1] - '0'));
  text = text.subspan(2);
  return true;
}

}  // namespace

Date::Date(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour, std::uint8_t minute,
           std::uint8_t second)
    : m_year(year), m_month(month), m_day(day), m_hour(hour), m_minute(minute), m_second(second) {}

void Date::Attach(SDF::Obj* obj) {
  if (!obj) return;
  std::span<const std::uint8_t> text(obj->GetBuffer(), obj->Size());
  *this = Date();
  // Set after the reset, which clears it, and before the first return, so that a date that falls
  // back to the current time can still be written with Update().
  mp_obj = obj;
  if (text.size() < 4) return SetCurrentTime();
  if (text[0] == 'D' || text[0] == 'd') text = text.subspan(text[1] == ':' ? 2 : 1);
  if (text.size() < 4 || !IsDigit(text[0])) return SetCurrentTime();
  m_year = static_cast<std::uint16_t>(((text[0] - '0') * 10 + (text[1] - '0')) * 100 + (text[2] - '0') * 10 +
                                      (text[3] - '0'));
  text = text.subspan(4);

  // "D:20240315" ends here with 3 and 15: no digits are left for the hour, which stays 0 like the
  // fields after it.
  if (!TakePair(text, m_month, true) || !TakePair(text, m_day, true) || !TakePair(text, m_hour, false) ||
      !TakePair(text, m_minute, false) || !TakePair(text, m_second, false) || text.empty()) {
    return;
  }
  const char sign = static_cast<char>(text[0]);
  if (sign != '+' && sign != '-' && sign != 'Z' && sign != 'z') return;
  m_UT = sign == 'z' ? 'Z' : sign;
  text = text.subspan(1);
  // Two digits and the apostrophe. "+05'30'" gives 5 and 30, while "+05'" leaves the minutes at 0.
  if (text.size() < 3) return;
  TakePair(text, m_UT_hour, false);
  text = text.subspan(1);  // the apostrophe
  TakePair(text, m_UT_minutes, false);
}

bool Date::Update(SDF::Obj* obj) {
  if (!obj) obj = mp_obj;
  if (!obj) return false;
  // Large enough for any field values: with five digits for the year and three for each other
  // number, the text has 31 characters.
  char text[64];
  int length = std::snprintf(text, sizeof text, "D:%04d%02d%02d%02d%02d%02d", m_year, m_month, m_day, m_hour,
                             m_minute, m_second);
  if (m_UT == '+' || m_UT == '-' || m_UT == 'Z') {
    length +=
        std::snprintf(text + length, sizeof text - length, "%c%02d'%02d'", m_UT, m_UT_hour, m_UT_minutes);
  } else {
    text[length++] = 'Z';
  }
  obj->SetString({reinterpret_cast<const std::uint8_t*>(text), static_cast<std::size_t>(length)});
  mp_obj = obj;
  return true;
}

void Date::SetCurrentTime() {
  const std::time_t now = std::time(nullptr);
  std::tm utc{};
  if (!gmtime_r(&now, &utc)) throw std::runtime_error("could not convert calendar time to UTC time");
  // The library counts years from 1900 and months from 0.
  m_year = static_cast<std::uint16_t>(utc.tm_year + 1900);
  m_month = static_cast<std::uint8_t>(utc.tm_mon + 1);
  m_day = static_cast<std::uint8_t>(utc.tm_mday);
  m_hour = static_cast<std::uint8_t>(utc.tm_hour);
  m_minute = static_cast<std::uint8_t>(utc.tm_min);
  m_second = static_cast<std::uint8_t>(utc.tm_sec);
  m_UT = 'Z';
  m_UT_hour = 0;
  m_UT_minutes = 0;
}

}  // namespace flx::PDF
