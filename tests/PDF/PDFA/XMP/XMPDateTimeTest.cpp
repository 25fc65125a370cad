/*
 * Runs a table of zone marks and offsets through ConvertDateToXMP and compares each whole result
 * with the expected XMPDateTime.
 */
#include "PDF/PDFA/XMP/XMPDateTime.h"

#include <gtest/gtest.h>

#include "SDF/Date.h"

namespace flx::PDF::PDFA {
namespace {

TEST(XMPDateTime, HasASignExactlyWhenItHasAnOffset) {
  const struct {
    char mark;
    std::uint8_t hours, minutes;
    // Hours and minutes are limited separately: '-' 25:70 becomes -23:59, while '+' 200:01 becomes
    // +0:01. A '+' with 0:00 loses its sign.
    int zone_sign, zone_hours, zone_minutes;
  } cases[] = {
      {'+', 5, 30, 1, 5, 30}, {'-', 5, 30, -1, 5, 30},   {'Z', 5, 30, 0, 0, 0},  {0, 5, 30, 0, 0, 0},
      {'+', 0, 0, 0, 0, 0},   {'-', 25, 70, -1, 23, 59}, {'+', 200, 1, 1, 0, 1},
  };
  for (const auto& c : cases) {
    Date date(2024, 1, 2, 3, 4, 5);
    date.m_UT = c.mark;
    date.m_UT_hour = c.hours;
    date.m_UT_minutes = c.minutes;
    const XMPDateTime expected{2024, 1, 2, 3, 4, 5, c.zone_sign, c.zone_hours, c.zone_minutes, 0};
    EXPECT_EQ(ConvertDateToXMP(date), expected) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace flx::PDF::PDFA
