/*
 * Converts numbers to text without exponents, and back. Both ways of writing take their scale from
 * DecimalExponent, which searches a table of powers of ten built at compile time. NumberToText
 * then produces six digits itself, while NumberToPreciseText has std::to_chars write a matching
 * number of decimals. TextToNumber works digit by digit and doesn't use the table.
 */
#include "Filters/NumberText.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>

namespace flx::Filters {

namespace {

constexpr int s_lowest_exponent = -304, s_highest_exponent = 303;

constexpr double ComputePow10(int exponent) {
  constexpr double hundreds[] = {1, 1e100, 1e200, 1e300};
  constexpr double tens[] = {1, 1e10, 1e20, 1e30, 1e40, 1e50, 1e60, 1e70, 1e80, 1e90};
  constexpr double units[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9};
  // The table of hundreds ends at index 3, so larger exponents stop here.
  if (exponent >= 400) return 1e304;
  if (exponent <= -400) return 1e-304;
  const int size = exponent < 0 ? -exponent : exponent;
  const double factors[] = {hundreds[size / 100], tens[size / 10 % 10], units[size % 10]};
  // Divides step by step because the product of the factors could overflow: for -310, 1e300 * 1e10
  // would be infinite and the result 0.
  if (exponent < 0) return 1.0 / factors[0] / factors[1] / factors[2];
  return factors[0] * factors[1] * factors[2];
}

// One more at the top, which only the search for the exponent looks at.
constexpr auto s_powers = [] {
  std::array<double, s_highest_exponent - s_lowest_exponent + 2> powers{};
  for (int i = 0; i < static_cast<int>(powers.size()); ++i) powers[i] = ComputePow10(s_lowest_exponent + i);
  return powers;
}();

constexpr double KnownPow10(int exponent) { return s_powers[exponent - s_lowest_exponent]; }

const char* WholeNumberToText(std::int64_t value, char* buffer, int length) {
  char text[24];
  const auto size = std::to_chars(text, text + sizeof text, value).ptr - text;
  if (size >= length) return nullptr;
  // Aligned to the end of the buffer, so the text rarely starts at its beginning: "42" in 10 bytes
  // starts at byte 7, with the terminator in byte 9.
  char* const start = buffer + length - 1 - size;
  std::memcpy(start, text, size);
  start[size] = 0;
  return start;
}

}  // namespace

double Pow10(int exponent) { return ComputePow10(exponent); }

int DecimalExponent(double value) {
  // The negated comparison also catches NaN, besides zero and negative values.
  if (!(value >= KnownPow10(s_lowest_exponent))) return s_lowest_exponent;
  if (value >= KnownPow10(s_highest_exponent)) return s_highest_exponent;
  // The binary exponent gives the decimal one or its neighbour.
  int exponent = static_cast<int>(std::floor(std::ilogb(value) * 0.30102999566398120));
  // Keeps the searches below inside the table. For 1000, ilogb gives 9, the estimate is 2, and the
  // second loop moves it to 3.
  exponent = std::clamp(exponent, s_lowest_exponent, s_highest_exponent);
  while (value < KnownPow10(exponent)) --exponent;
  while (value >= KnownPow10(exponent + 1)) ++exponent;
  return exponent;
}

const char* NumberToText(double x, char* buffer, int length) {
  constexpr double limit = 2251799813685248;  // 2^51
  // Negative zero passes too and becomes "0". Infinity and NaN don't.
  if (x >= -limit && x < limit - 1 && x == std::floor(x)) {
    return WholeNumberToText(static_cast<std::int64_t>(x), buffer, length);
  }

  const int sign = x < 0 ? 1 : 0;
  const double size = std::fabs(x);
  int exponent = DecimalExponent(size);
  // Adds half a unit of the sixth digit, since the digits are cut off below. This can reach ten:
  // 9.999996 becomes 10.000001, then 1.0000001 with the next exponent.
  double mantissa = size / KnownPow10(exponent) + 0.000005;
  if (mantissa >= 10) {
    mantissa /= 10;
    ++exponent;
  }
  // Infinity and NaN end here as well.
  if (exponent > 40 || exponent < -38) {
    if (length < 4) return nullptr;
    std::memcpy(buffer, "0.0", 4);
    return buffer;
  }

  constexpr int digit_count = 6;
  char digits[digit_count];
  int significant = 0;
  for (int i = 0; i < digit_count; ++i) {
    const int digit = static_cast<int>(mantissa);
    mantissa = (mantissa - digit) * 10;
    digits[i] = static_cast<char>('0' + digit);
    if (digit != 0) significant = i + 1;
  }

  const int whole = exponent + 1;  // Digits before the decimal point.
  char* out = buffer;
  // Places beyond the six digits are filled with zeros: 1234567.5 gives "1234570.0".
  if (whole >= digit_count) {
    if (whole + 2 + sign >= length) return nullptr;
    if (sign) *out++ = '-';
    out = std::copy_n(digits, digit_count, out);
    out = std::fill_n(out, whole - digit_count, '0');
    *out++ = '.';
    *out++ = '0';
  } else if (whole > 0) {
    // Drops trailing zeros but keeps one decimal: 2.000001 gives "2.0".
    const int shown = std::max(significant, whole + 1);
    if (shown + 1 + sign >= length) return nullptr;
    if (sign) *out++ = '-';
    out = std::copy_n(digits, whole, out);
    *out++ = '.';
    out = std::copy_n(digits + whole, shown - whole, out);
  } else {
    // A negative whole counts the zeros after the point: 0.05 has exponent -2, so whole is -1 and
    // one zero precedes the 5.
    if (sign + 2 - whole + significant >= length) return nullptr;
    if (sign) *out++ = '-';
    *out++ = '0';
    *out++ = '.';
    out = std::fill_n(out, -whole, '0');
    out = std::copy_n(digits, significant, out);
  }
  *out = 0;
  return buffer;
}

std::string NumberToText(double x) {
  // Room for all digits of the largest and the smallest double.
  char buffer[400];
  const char* const text = NumberToText(x, buffer, sizeof buffer);
  return text ? text : "0";
}

std::string NumberToPreciseText(double x) {
  // Further digits would show how reading rounded.
  constexpr int digit_count = 15;
  char buffer[400];
  // For 0.1 the exponent is -1, which gives 15 decimals, trimmed below to "0.1". Zero counts as
  // exponent -304 and gets 318 decimals, which still fit the buffer.
  const int decimals = std::max(digit_count - 1 - DecimalExponent(std::fabs(x)), 1);
  char* end = std::to_chars(buffer, buffer + sizeof buffer, x, std::chars_format::fixed, decimals).ptr;
  while (end[-1] == '0' && end[-2] != '.') --end;
  return {buffer, end};
}

bool TextToNumber(const char* text, double& value) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  const bool negative = *text == '-';
  while (*text == '+' || *text == '-') ++text;

  const char* const digits = text;
  std::uint32_t first_digits = 0;
  // Nine digits always fit 32 bits; further ones are added in floating point.
  for (; text - digits < 9 && is_digit(*text); ++text) first_digits = first_digits * 10 + (*text - '0');
  value = first_digits;
  for (; is_digit(*text); ++text) {
    // A 39th digit before the point ends the reading, and the value holds the first 38.
    if (text - digits == 38) return false;
    value = value * 10 + (*text - '0');
  }

  if (*text == '.') {
    ++text;
    if (*text == '+' || *text == '-') ++text;
    for (double place = 0.1; is_digit(*text); ++text, place *= 0.1) value += (*text - '0') * place;
  }
  if (negative) value = -value;
  return *text == 0;
}

}  // namespace flx::Filters
