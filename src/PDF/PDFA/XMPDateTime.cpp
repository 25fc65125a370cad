#include "PDF/PDFA/XMPDateTime.h"

#include <algorithm>

#include "SDF/Date.h"

namespace flx::PDF::PDFA {

XMPDateTime ConvertDateToXMP(const Date& date) {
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

}  // namespace flx::PDF::PDFA
