/*
 * Turns the texts of attributes into flags, numbers and bytes with std::from_chars, which pays no
 * heed to the locale and reports where it stopped. Two helpers do the scanning: ScanDouble hands
 * back what follows the number, so that ParseMeasure can look for a unit there, while
 * ParseUnsigned takes a text only as a whole. The number parsers built on them trim the text,
 * apply sign, unit and range, and give nullopt for what they can't read. ParseHexBinary scans by
 * itself and doesn't trim.
 */
#include "OOXML/Schema/ValueParsers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "Common/Numbers.h"

namespace flx::OOXML {
namespace {

template <class Number>
struct Scanned {
  Number value;
  std::string_view rest;
};

// A finite number at the start of the text. The C library's functions follow the app's locale.
std::optional<Scanned<double>> ScanDouble(std::string_view text) {
  // std::from_chars takes a minus sign but no plus sign.
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  // "inf" and "nan" are numbers to from_chars, so the error code alone doesn't keep them out.
  if (error != std::errc() || !std::isfinite(value)) return std::nullopt;
  return Scanned<double>{value, {stop, static_cast<std::size_t>(end - stop)}};
}

std::optional<std::uint64_t> ParseUnsigned(std::string_view text, int base) {
  std::uint64_t value = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value, base);
  // A number with too many digits counts as the largest one, which callers can cut to their range.
  // from_chars passes over all digits even when they overflow, so a letter behind them still shows
  // in stop.
  if (error == std::errc::result_out_of_range && stop == end)
    return std::numeric_limits<std::uint64_t>::max();
  if (error != std::errc() || stop != end) return std::nullopt;
  return value;
}

double PointsOf(std::string_view unit) {
  if (unit == "pt") return 1;
  if (unit == "in") return 72;
  if (unit == "cm") return 72 / 2.54;
  if (unit == "mm") return 72 / 25.4;
  if (unit == "pc" || unit == "pi") return 12;
  return 0;
}

}  // namespace

std::string_view Trim(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t begin = text.find_first_not_of(blanks);
  if (begin == std::string_view::npos) return {};
  return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

std::int32_t ParseOnOff(std::string_view text) {
  text = Trim(text);
  for (const std::string_view on : {"1", "true", "on", "True", "On"})
    if (text == on) return 1;
  for (const std::string_view off : {"0", "false", "off", "False", "Off"})
    if (text == off) return 0;
  return -1;
}

std::optional<std::int32_t> ParseDecimalNumber(std::string_view text) {
  text = Trim(text);
  if (text.empty()) return 0;
  const bool is_negative = text.front() == '-';
  if (is_negative || text.front() == '+') text.remove_prefix(1);
  const bool is_hex = text.starts_with("0x") || text.starts_with("0X");
  const auto magnitude = is_hex ? ParseUnsigned(text.substr(2), 16) : ParseUnsigned(text, 10);
  if (!magnitude) return std::nullopt;
  // The cut is at 2^31, one more than a positive result can hold: "-3000000000" becomes
  // -2147483648, and "3000000000" is cut once more below, to 2147483647.
  const auto value = static_cast<std::int64_t>(std::min<std::uint64_t>(*magnitude, 0x80000000));
  return static_cast<std::int32_t>(is_negative ? -value : std::min<std::int64_t>(value, 0x7FFFFFFF));
}

std::optional<double> ParseDouble(std::string_view text) {
  const auto number = ScanDouble(Trim(text));
  return number && number->rest.empty() ? std::optional(number->value) : std::nullopt;
}

std::optional<std::int64_t> ParseMeasure(std::string_view text, double units_per_point,
                                         double units_per_percent) {
  const auto number = ScanDouble(Trim(text));
  if (!number) return std::nullopt;
  if (number->rest.empty()) return Common::SaturatedInteger<std::int64_t>(number->value);
  const std::string_view unit = Trim(number->rest);
  // With 20 units per point, "1.5pt" gives 30 and "1 in" gives 72 * 20 = 1440. The factor is 0 for
  // an unknown unit as well as for one that the field doesn't take.
  const double factor = unit == "%" ? units_per_percent : PointsOf(unit) * units_per_point;
  if (factor == 0) return std::nullopt;
  return Common::SaturatedInteger<std::int64_t>(std::round(number->value * factor));
}

std::optional<std::uint32_t> ParseHexNumber(std::string_view text) {
  // "auto" starts with a hexadecimal digit, but the scan stops at the "u", and a partly read text
  // is refused.
  const auto value = ParseUnsigned(Trim(text), 16);
  return value ? std::optional(static_cast<std::uint32_t>(*value)) : std::nullopt;
}

bool ParseHexBinary(std::string_view text, std::uint8_t* bytes) {
  bool is_valid = !text.empty() && text.size() % 2 == 0;
  for (; !text.empty(); text.remove_prefix(std::min<std::size_t>(text.size(), 2))) {
    const std::string_view pair = text.substr(0, 2);
    unsigned value = 0;
    const char* const end = pair.data() + pair.size();
    // The scan stands before is_valid so that it also runs after a bad pair, and each byte gets
    // its value: "ABC" writes 0xAB and 0x0C and returns false.
    is_valid = std::from_chars(pair.data(), end, value, 16).ptr == end && is_valid;
    *bytes++ = static_cast<std::uint8_t>(value);
  }
  return is_valid;
}

}  // namespace flx::OOXML
