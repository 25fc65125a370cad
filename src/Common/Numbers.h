#pragma once
#include <cfloat>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

// Numbers that come from a file may be anything, and C++ leaves casts of out-of-range doubles undefined.
namespace flx::Common {

// The value as an integer; none when it has a fraction, isn't a number or lies out of range.
template <class Integer>
std::optional<Integer> CheckedInteger(double value) {
  static_assert(std::is_integral_v<Integer>);
  // The upper limit as a double may be one above the largest integer, so it is excluded.
  const double upper = std::ldexp(1.0, std::numeric_limits<Integer>::digits);
  const double lower = std::is_signed_v<Integer> ? -upper : 0.0;
  if (!(value >= lower && value < upper) || value != std::trunc(value)) return std::nullopt;
  return static_cast<Integer>(value);
}

// The value truncated towards zero and cut to the integer's range; 0 when it isn't a number.
template <class Integer>
Integer SaturatedInteger(double value) {
  static_assert(std::is_integral_v<Integer>);
  const double upper = std::ldexp(1.0, std::numeric_limits<Integer>::digits);
  const double lower = std::is_signed_v<Integer> ? -upper : 0.0;
  if (value >= upper) return std::numeric_limits<Integer>::max();
  if (value <= lower) return std::numeric_limits<Integer>::min();
  return value == value ? static_cast<Integer>(value) : Integer{0};
}

// The value cut to the limits; the lower one when it isn't a number.
inline double Clip(double value, double low, double high) {
  if (!(value >= low)) return low;
  return value > high ? high : value;
}

// A colour value from 0 to 1 as a byte, truncated; values outside are cut.
inline std::uint8_t ToByte(double value) { return SaturatedInteger<std::uint8_t>(value * 255.0); }

// The same, rounded.
inline std::uint8_t ToRoundedByte(double value) {
  return static_cast<std::uint8_t>(Clip(value, 0, 1) * 255 + 0.5);
}

// The nearest integer, halves away from zero, cut to the range.
inline std::int32_t Round(double value) { return SaturatedInteger<std::int32_t>(std::round(value)); }

// The rounding error that a number of the larger magnitude may carry.
inline double RelativeTolerance(double a, double b) {
  int exponent = 0;
  std::frexp(std::fmax(std::fabs(a), std::fabs(b)), &exponent);
  return std::ldexp(DBL_EPSILON, exponent);
}

// Equal but for rounding errors. Only zero is almost equal to zero.
inline bool AlmostEqual(double a, double b) { return a == b || std::fabs(b - a) < RelativeTolerance(a, b); }

// Less by more than a rounding error.
inline bool DefinitelyLessThan(double a, double b) { return b - a > RelativeTolerance(a, b); }

}  // namespace flx::Common
