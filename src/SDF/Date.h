#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// A date and time as PDF writes them, tied to the string object that holds them.
class Date {
public:
  Date() = default;
  Date(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour = 0,
       std::uint8_t minute = 0, std::uint8_t second = 0);
  // Null gives the default date.
  explicit Date(SDF::Obj* obj) { Attach(obj); }

  // Reads the string, and writes to it from now on. What can't be read keeps its default, a string without a
  // year gives the current time, and null changes nothing.
  void Attach(SDF::Obj* obj);
  // Writes the date into the string, attaching it first when one is given. False when there is none.
  bool Update(SDF::Obj* obj = nullptr);
  void SetCurrentTime();
  // The string that it is tied to, or null.
  SDF::Obj* GetSDFObj() const { return mp_obj; }

  // As the string has them: values aren't checked.
  std::uint16_t m_year = 0;
  std::uint8_t m_month = 1;
  std::uint8_t m_day = 1;
  std::uint8_t m_hour = 0;
  std::uint8_t m_minute = 0;
  std::uint8_t m_second = 0;
  // '+', '-', 'Z', or 0 when the offset from universal time isn't known.
  char m_UT = 0;
  std::uint8_t m_UT_hour = 0;
  std::uint8_t m_UT_minutes = 0;

private:
  SDF::Obj* mp_obj = nullptr;
};

}  // namespace flx::PDF
