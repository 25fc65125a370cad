/*
 * Converts between the text of XPS attributes and numbers, points, rectangles, matrices and named
 * choices. The parsers of numbers rest on NumberScanner, which takes blanks and commas alike as
 * separators; most of them put up with missing or odd text rather than fail. The writers rest on
 * WriteNumber, which rounds to a number of decimals, and on WriteGeneral, which keeps eight digits
 * of whatever size. Named choices use the same tables both ways.
 */
#include "XPS/Values.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <utility>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Numbers.h"
#include "Common/Text/UString.h"
#include "Common/Text/XMLEscape.h"
#include "Filters/FilterWriter.h"

namespace flx::xps {
namespace {

// The position of a name is the value of its enumerator, so these lists must keep the order of the
// enums. The first name also stands for missing or unknown text.
constexpr std::string_view s_line_caps[] = {"Flat", "Round", "Square", "Triangle"};
constexpr std::string_view s_tile_modes[] = {"None", "Tile", "FlipX", "FlipY", "FlipXY"};
constexpr std::string_view s_spread_methods[] = {"Pad", "Reflect", "Repeat"};

// 0 for an unknown name.
template <class Enum, std::size_t count>
Enum ParseName(const std::string_view (&names)[count], const char* text) {
  const auto* const found = text ? std::find(std::begin(names), std::end(names), text) : std::end(names);
  return static_cast<Enum>(found == std::end(names) ? 0 : found - names);
}

// Value 0 is left out, because ParseName returns 0 for a missing attribute. Values outside the
// list are left out as well.
template <std::size_t count>
void WriteName(Filters::FilterWriter& output, std::string_view attribute,
               const std::string_view (&names)[count], int value) {
  if (value > 0 && value < static_cast<int>(count)) WriteAttribute(output, attribute, names[value]);
}

constexpr bool IsWhiteSpace(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

constexpr int s_most_digits = 8;

// Eight digits, with an exponent where that is shorter.
void WriteGeneral(Filters::FilterWriter& output, double value) {
  // The longest result has 15 characters, such as -1.2345678e-308, so to_chars can't run out of
  // room and its error needn't be checked.
  char buffer[32];
  const auto result =
      std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, s_most_digits);
  output.WriteString({buffer, static_cast<std::size_t>(result.ptr - buffer)});
}

}  // namespace

void NumberScanner::SkipSeparators() {
  while (m_position != m_end && (IsWhiteSpace(*m_position) || *m_position == ',')) ++m_position;
}

// On failure the value is unchanged and the position is at the character that doesn't fit, past
// the separators. A number ends where the next can't belong to it, so "1-2" holds 1 and -2, and
// "1.5.2" holds 1.5 and .2.
bool NumberScanner::ReadNumber(double& value) {
  SkipSeparators();
  const char* start = m_position;
  // from_chars takes a minus but no plus, so the plus is stepped over here.
  if (start != m_end && *start == '+') ++start;
  // Without this, "inf" and "nan" were numbers, and so was "+-1".
  const char* digits = start;
  if (start == m_position && digits != m_end && *digits == '-') ++digits;
  if (digits == m_end || !((*digits >= '0' && *digits <= '9') || *digits == '.')) return false;

  double number = 0;
  const auto [end, error] = std::from_chars(start, m_end, number);
  if (error == std::errc::invalid_argument) return false;
  // A number out of range, such as 1e999, still counts as read but becomes 0, so those after it
  // keep their places.
  value = error == std::errc() && std::isfinite(number) ? number : 0;
  m_position = end;
  return true;
}

// Passes over what isn't a number. When none is left, the value stays as it was, which lets
// callers set defaults beforehand.
bool NumberScanner::FindNumber(double& value) {
  while (!ReadNumber(value)) {
    if (AtEnd()) return false;
    Skip();
  }
  return true;
}

// Only null gives the absent value. Text that doesn't start with a number gives 0, so an empty
// opacity is 0 while a missing one is 1.
double ParseNumber(const char* text, double absent) {
  if (!text) return absent;
  double value = 0;
  NumberScanner(text).ReadNumber(value);
  return value;
}

double ParseOpacity(const char* text) { return Common::Clip(ParseNumber(text, 1), 0, 1); }

void ParsePoint(Point& point, const char* text) {
  if (!text) return;
  NumberScanner scanner(text);
  // A single number sets x and leaves y as the caller had it.
  if (scanner.FindNumber(point.x)) scanner.FindNumber(point.y);
}

void ParseRect(PDF::Rect& rect, const char* text) {
  if (!text || !*text) return;
  // The text holds a corner and a size, but the result holds two corners: "10,20,30,40" becomes
  // 10, 20, 40, 60. A missing size counts as 1.
  double x = 0, y = 0, width = 1, height = 1;
  NumberScanner scanner(text);
  for (double* const number : {&x, &y, &width, &height}) scanner.FindNumber(*number);
  rect = PDF::Rect(x, y, x + width, y + height);
}

void ParseMatrix(Common::Matrix2D& matrix, const char* text) {
  if (!text) return;
  // Numbers that are missing keep the values of a new matrix, not those the caller had. Only null
  // leaves the caller's matrix alone.
  matrix = Common::Matrix2D();
  NumberScanner scanner(text);
  for (double* const number : {&matrix.m_a, &matrix.m_b, &matrix.m_c, &matrix.m_d, &matrix.m_h, &matrix.m_v})
    scanner.FindNumber(*number);
}

LineCap ParseLineCap(const char* text) { return ParseName<LineCap>(s_line_caps, text); }
TileMode ParseTileMode(const char* text) { return ParseName<TileMode>(s_tile_modes, text); }
SpreadMethod ParseSpreadMethod(const char* text) { return ParseName<SpreadMethod>(s_spread_methods, text); }

// Gives "b1" for "{StaticResource b1}", and an empty view for null or for text that isn't such a
// reference. The result points into the text, so it must not outlive it.
std::string_view GetStaticResourceKey(const char* text) {
  constexpr std::string_view extension = "StaticResource";
  std::string_view key = text ? text : "";
  const auto trim = [&key] {
    while (!key.empty() && IsWhiteSpace(key.front())) key.remove_prefix(1);
    while (!key.empty() && IsWhiteSpace(key.back())) key.remove_suffix(1);
  };
  trim();
  if (key.size() < 2 || key.front() != '{' || key.back() != '}') return {};
  key = key.substr(1, key.size() - 2);
  trim();
  if (key.substr(0, extension.size()) != extension) return {};
  key.remove_prefix(extension.size());
  // White space must follow, or "{StaticResourceX b1}" would pass as well.
  if (key.empty() || !IsWhiteSpace(key.front())) return {};
  trim();
  return key;
}

// Adds to the tokens that are already there. Empty tokens don't arise, as runs of white space
// count as one gap.
void SplitOnSpaces(std::string_view text, std::vector<std::string>& tokens) {
  for (;;) {
    const auto* const start = std::find_if_not(text.begin(), text.end(), IsWhiteSpace);
    const auto* const end = std::find_if(start, text.end(), IsWhiteSpace);
    if (start == end) return;
    tokens.emplace_back(start, end);
    text.remove_prefix(end - text.begin());
  }
}

// The decimals must be from 0 to 8, as they index the table of factors unchecked. With 4 decimals,
// 12.5 is scaled to 125000, loses three zeros to become 125 with one place, and is written as
// 12.5.
void WriteNumber(Filters::FilterWriter& output, double value, int decimals) {
  static constexpr double factors[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  constexpr double largest_exact = 1e15;
  const double factor = factors[decimals];
  const double scaled = std::isfinite(value) ? std::floor(value * factor + 0.5) : 0;
  // Written as a negation so that a product that overflowed to infinity also goes this way. Below
  // the limit, the cast to an integer is exact.
  if (!(std::fabs(scaled) < largest_exact)) return WriteGeneral(output, value);

  auto digits = static_cast<std::uint64_t>(std::fabs(scaled));
  const bool needs_exponent = digits != 0 && static_cast<double>(digits) < 1e-4 * factor;
  int places = decimals;
  for (; places > 0 && digits % 10 == 0; --places) digits /= 10;
  // More than eight digits are left to WriteGeneral, so both ways keep the same precision:
  // 123456.789 becomes 123456.79. Values below 0.0001 go there too, and come out with an exponent.
  if (digits >= 100'000'000 || needs_exponent) return WriteGeneral(output, scaled / factor);

  char buffer[24];
  char* const end = buffer + sizeof buffer;
  char* start = end;
  // Digits are made from the last to the first. Going on until i has passed the places gives 0.05
  // its zeros, and gives 0 its one digit.
  for (int i = 0; i <= places || digits != 0; ++i, digits /= 10) {
    if (i == places && places > 0) *--start = '.';
    *--start = static_cast<char>('0' + digits % 10);
  }
  // Asks the rounded value, so a tiny negative number becomes 0 and not -0.
  if (scaled < 0) *--start = '-';
  output.WriteString({start, static_cast<std::size_t>(end - start)});
}

void WriteEscaped(Filters::FilterWriter& output, std::string_view text) {
  // Bytes from 0x80 on fail this whether char is signed or not, so text beyond ASCII takes the
  // longer way. An apostrophe passes, so the result belongs between double quotes.
  const auto is_plain = [](char c) {
    return c >= ' ' && c < 0x7F && c != '"' && c != '&' && c != '<' && c != '>';
  };
  if (std::all_of(text.begin(), text.end(), is_plain)) {
    output.WriteString(text);
    return;
  }
  // Readers make blanks of the white space in attributes, but not of references to it.
  for (const char c : Common::XMLEscapeUString(UString(std::string(text), UString::e_utf8))) {
    switch (c) {
      case '\t':
        output.WriteString("&#x9;");
        break;
      case '\n':
        output.WriteString("&#xA;");
        break;
      case '\r':
        output.WriteString("&#xD;");
        break;
      default:
        output.WriteUChar(static_cast<std::uint8_t>(c));
    }
  }
}

void WriteAttribute(Filters::FilterWriter& output, std::string_view name, std::string_view value,
                    bool even_empty) {
  // An empty value drops the whole attribute unless the caller asks for it.
  if (value.empty() && !even_empty) return;
  output.WriteUChar(' ');
  output.WriteString(name);
  output.WriteString("=\"");
  WriteEscaped(output, value);
  output.WriteUChar('"');
}

void WriteNumberAttribute(Filters::FilterWriter& output, std::string_view name, double value) {
  output.WriteUChar(' ');
  output.WriteString(name);
  output.WriteString("=\"");
  WriteNumber(output, value);
  output.WriteUChar('"');
}

void WriteLineCap(Filters::FilterWriter& output, std::string_view name, LineCap cap) {
  WriteName(output, name, s_line_caps, cap);
}

void WriteTileMode(Filters::FilterWriter& output, TileMode mode) {
  WriteName(output, "TileMode", s_tile_modes, mode);
}

void WriteSpreadMethod(Filters::FilterWriter& output, SpreadMethod method) {
  WriteName(output, "SpreadMethod", s_spread_methods, method);
}

void WritePoint(Filters::FilterWriter& output, const Point& point) {
  output.WriteUChar('"');
  WriteNumber(output, point.x);
  output.WriteUChar(',');
  WriteNumber(output, point.y);
  output.WriteUChar('"');
}

void WriteRect(Filters::FilterWriter& output, const PDF::Rect& rect) {
  output.WriteUChar('"');
  WriteNumber(output, rect.x1);
  // Turns the corners back into a corner and a size, as ParseRect expects them.
  for (const double number : {rect.y1, std::fabs(rect.x2 - rect.x1), std::fabs(rect.y2 - rect.y1)}) {
    output.WriteUChar(',');
    WriteNumber(output, number);
  }
  output.WriteUChar('"');
}

void WriteMatrix(Filters::FilterWriter& output, const Common::Matrix2D& matrix) {
  char separator = '"';
  for (const double number : {matrix.m_a, matrix.m_b, matrix.m_c, matrix.m_d, matrix.m_h, matrix.m_v}) {
    // The first round writes the opening quote and the later ones a comma, since exchange returns
    // the old separator.
    output.WriteUChar(std::exchange(separator, ','));
    // Small factors matter, so no decimals are cut off.
    WriteGeneral(output, std::isfinite(number) ? number : 0);
  }
  output.WriteUChar('"');
}

}  // namespace flx::xps
