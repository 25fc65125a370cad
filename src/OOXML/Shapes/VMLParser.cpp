/*
 * Reads the attribute values of shapes: lengths, angles, colours, fractions, and lists of them.
 * Lengths are split into number and unit and brought to twips, with the caller saying what a
 * number without a unit means. ForEachItem cuts up the lists whose items may be parted by blanks
 * as well as commas. Nothing here reports an error: what can't be read becomes the caller's
 * default, a fixed number or an empty entry.
 */
#include "OOXML/Shapes/VMLParser.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <utility>

#include "Common/Numbers.h"
#include "OOXML/Schema/ValueParsers.h"

namespace flx::OOXML::VMLParser {
namespace {

constexpr double s_twips_per_inch = 1440;
constexpr double s_twips_per_pixel = s_twips_per_inch / 96;
constexpr double s_twips_per_emu = s_twips_per_inch / 914400;
// Larger than any page in any unit, and small enough to calculate with.
constexpr double s_max_length = 1e9;

char ToLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
std::string ToLower(std::string_view text) {
  std::string lower(text);
  // The lambda picks the overload for a single character, which the bare name would leave open.
  std::transform(lower.begin(), lower.end(), lower.begin(), [](char c) { return ToLower(c); });
  return lower;
}
bool IsLetter(char c) { return ToLower(c) >= 'a' && ToLower(c) <= 'z'; }
bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

struct NumberWithUnit {
  std::optional<double> number;
  std::string unit;
};

// Takes the letters at the end as the unit, in lower case: "12 PT" gives 12 and "pt". A text of
// letters alone, such as "auto", has no number.
NumberWithUnit SplitUnit(std::string_view text) {
  text = Trim(text);
  std::size_t end = text.size();
  while (end > 0 && IsLetter(text[end - 1])) --end;
  const std::string_view number = Trim(text.substr(0, end));
  return {number.empty() ? std::nullopt : ParseDouble(number), ToLower(text.substr(end))};
}

// Expects the unit in lower case. Points, and units that aren't known, come to 20 twips.
double TwipsPerUnit(std::string_view unit, BareNumber bare) {
  if (unit.empty()) return bare == BareNumber::e_pixel ? s_twips_per_pixel : 1;
  if (unit == "in") return s_twips_per_inch;
  if (unit == "cm") return s_twips_per_inch / 2.54;
  if (unit == "mm") return s_twips_per_inch / 25.4;
  if (unit == "px") return s_twips_per_pixel;
  if (unit == "pc" || unit == "pi") return 240;
  if (unit == "emu") return s_twips_per_emu;
  return 20;
}

std::optional<double> ReadLength(std::string_view text, BareNumber bare) {
  const NumberWithUnit length = SplitUnit(text);
  if (!length.number) return std::nullopt;
  // Clipped on both sides, so that absurd numbers in a file stay usable in later calculations.
  return Common::Clip(*length.number * TwipsPerUnit(length.unit, bare), -s_max_length, s_max_length);
}

std::optional<std::uint32_t> FindColorName(std::string_view name) {
  // The names of HTML 4.01, and those that the system's windows are drawn in.
  constexpr std::pair<std::string_view, std::uint32_t> colors[] = {
      {"aqua", 0x00FFFF},   {"black", 0x000000},     {"blue", 0x0000FF},   {"fuchsia", 0xFF00FF},
      {"gray", 0x808080},   {"green", 0x008000},     {"lime", 0x00FF00},   {"maroon", 0x800000},
      {"navy", 0x000080},   {"olive", 0x808000},     {"purple", 0x800080}, {"red", 0xFF0000},
      {"silver", 0xC0C0C0}, {"teal", 0x008080},      {"white", 0xFFFFFF},  {"yellow", 0xFFFF00},
      {"window", 0xFFFFFF}, {"windowtext", 0x000000}};
  for (const auto& [known, color] : colors)
    if (known == name) return color;
  return std::nullopt;
}

// Gives 16 for what is no hexadecimal digit, one more than the highest real value.
std::uint32_t DigitValue(char digit) {
  if (digit >= '0' && digit <= '9') return static_cast<std::uint32_t>(digit - '0');
  return ToLower(digit) >= 'a' && ToLower(digit) <= 'f'
             ? static_cast<std::uint32_t>(ToLower(digit) - 'a') + 10
             : 16;
}

std::optional<std::uint32_t> ReadColorWord(std::string_view word) {
  if (!word.starts_with('#')) return FindColorName(ToLower(word));
  word.remove_prefix(1);
  std::uint32_t color = 0;
  if (word.size() == 3) {
    // Times 17 doubles a digit, so "f80" becomes FF8800. The remainder turns a wrong character
    // into 0.
    for (const char digit : word) color = color << 8 | DigitValue(digit) % 16 * 17;
    return color;
  }
  if (word.size() < 6) return std::nullopt;
  // Of longer ones, the last six digits in a row count.
  std::size_t begin = word.size(), end = begin;
  if (word.size() == 6) begin = 0;
  // Walks back from the end and starts anew before each wrong character: "FF123456" gives 123456,
  // "112233zz" gives 112233. If no six stand together, the digits at the front are what remains,
  // perhaps none, which gives black.
  while (begin > 0 && end - begin < 6)
    if (DigitValue(word[--begin]) == 16) end = begin;
  for (const char digit : word.substr(begin, end - begin)) {
    // Matters only for words of exactly six characters, which skip the search above: "12zz34"
    // gives 000012.
    if (DigitValue(digit) == 16) break;
    color = color << 4 | DigitValue(digit);
  }
  return color;
}

// Calls visit(item) for what stands between commas, blanks or both. It is empty between two commas.
template <class Visitor>
void ForEachItem(std::string_view text, Visitor visit) {
  const auto skip_blanks = [&] {
    while (!text.empty() && IsBlank(text.front())) text.remove_prefix(1);
  };
  // Each round removes an item or a comma, so the loop ends. "1 , 2" has two items, "1,,2" has
  // three with an empty one in the middle, and a comma at the very end adds none.
  for (skip_blanks(); !text.empty(); skip_blanks()) {
    const std::size_t length = std::min(text.find_first_of(", \t\r\n"), text.size());
    const std::string_view item = text.substr(0, length);
    text.remove_prefix(length);
    skip_blanks();
    if (!text.empty() && text.front() == ',') text.remove_prefix(1);
    visit(item);
  }
}

}  // namespace

double ParseLength(std::string_view text, BareNumber bare, double otherwise) {
  return ReadLength(text, bare).value_or(otherwise);
}

// The result is in points and not negative. A bare number below 100 is in pixels: "1" gives 15
// twips, or 0.75 points, while "12700" is taken for metric units and gives 1 point.
double ParseStrokeWeight(std::string_view text, double otherwise) {
  const NumberWithUnit weight = SplitUnit(text);
  if (!weight.number) return otherwise;
  // Some programs write English metric units and don't say so.
  const double scale = weight.unit.empty() && *weight.number >= 100
                           ? s_twips_per_emu
                           : TwipsPerUnit(weight.unit, BareNumber::e_pixel);
  return Common::Clip(*weight.number * scale, 0, s_max_length) / 20;
}

double ParseAngle(std::string_view text) {
  const NumberWithUnit angle = SplitUnit(text);
  const double degrees = angle.number.value_or(0) / (angle.unit == "fd" ? 65536 : 1);
  // Keeps the sign, so -450 becomes -90. Units other than "fd" count as degrees, and a text
  // without a number gives 0.
  return std::fmod(degrees, 360);
}

std::uint32_t ParseColor(std::string_view text, std::uint32_t otherwise) {
  // A place in a palette follows in brackets.
  text = text.substr(0, text.find('['));
  std::optional<std::uint32_t> color;
  // Tries word after word until one is a colour, so unknown words in front do no harm.
  while (!color && !(text = Trim(text)).empty()) {
    const std::size_t length = std::min(text.find_first_of(" \t\r\n"), text.size());
    color = ReadColorWord(text.substr(0, length));
    text.remove_prefix(length);
  }
  return color.value_or(otherwise);
}

// "0.5", "32768f" and "50%" all give 0.5. What follows the unit is ignored, and the result isn't
// limited to 1.
double ParseFraction(std::string_view text, double otherwise) {
  const std::size_t unit = text.find_first_of("f%");
  const std::string_view number = Trim(text.substr(0, unit));
  const std::optional<double> value = number.empty() ? std::nullopt : ParseDouble(number);
  if (!value) return otherwise;
  return *value / (unit == std::string_view::npos ? 1 : text[unit] == 'f' ? 65536 : 100);
}

// Only commas separate here, and each entry keeps its place: "10,,20" gives three, the middle one
// without a value. A blank text gives an empty list.
std::vector<std::optional<double>> ParseLengthList(std::string_view text, BareNumber bare) {
  std::vector<std::optional<double>> lengths;
  if (Trim(text).empty()) return lengths;
  for (;;) {
    const std::size_t comma = text.find(',');
    lengths.push_back(ReadLength(text.substr(0, comma), bare));
    if (comma == std::string_view::npos) return lengths;
    text.remove_prefix(comma + 1);
  }
}

std::vector<Common::Point> ParsePoints(std::string_view text, BareNumber bare) {
  std::vector<Common::Point> points;
  double x = 0;
  bool has_x = false;
  ForEachItem(text, [&](std::string_view item) {
    const double value = ParseLength(item, bare, 0);
    // The value before was x and this one is y. A last x without its y is dropped: "0,0 10,5 7"
    // gives two points.
    if (has_x) points.push_back({x, value});
    x = value;
    has_x = !has_x;
  });
  return points;
}

// The default is used only for a blank text. Otherwise "200" gives 200 and 1000, and ",5" gives 0
// and 5.
Common::Point ParseSizePair(std::string_view text, Common::Point otherwise) {
  if (Trim(text).empty()) return otherwise;
  // What is missing or no number.
  constexpr double unknown = 1000;
  std::array<double, 2> pair{unknown, unknown};
  std::size_t count = 0;
  ForEachItem(text, [&](std::string_view item) {
    // Items after the second are counted but not stored, as the array has no room for them.
    if (count < pair.size())
      pair[count] = item.empty() ? 0 : ParseLength(item, BareNumber::e_coordinate, unknown);
    ++count;
  });
  return {pair[0], pair[1]};
}

}  // namespace flx::OOXML::VMLParser
