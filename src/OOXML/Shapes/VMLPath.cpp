/*
 * Splits the text of a path into commands and plays them to a pen. The constructor looks each
 * letter up in a fixed table and puts the numbers of all commands, in order, into one flat list,
 * where a reference to a formula stays unresolved. Draw walks commands and list in step and
 * resolves the references with the values of one shape, so one parsed path can serve many shapes.
 * This relies on whole repetitions being stored for each command, which the constructor ensures by
 * adding zeros.
 */
#include "OOXML/Shapes/VMLPath.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <iterator>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Shapes/OutlinePen.h"

namespace flx::OOXML {
namespace {
using Common::Point;

bool IsPathLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
void SkipBlanks(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}
std::size_t CountDigits(std::string_view text) {
  return static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
}

// LibreOffice writes formulas that only it knows as numbers from the smallest of 32 bits on.
bool IsForeignReference(const VMLScalar& scalar) {
  // Anything under -2147418112 counts, so -2147483647 is one, while -40000 is a plain number.
  constexpr double end = -2147483648. + 65536;
  return scalar.kind == VMLScalar::e_number && scalar.number < end;
}

// From one direction to the other, the short or the long way.
double FindSweep(double from, double to, bool is_clockwise) {
  // Angles grow clockwise, so the clockwise sweep is above 0 and the other below. From 350 to 10
  // degrees the difference is -340, which gives 20 clockwise and stays -340 the other way. Equal
  // directions give a full turn, not an empty arc.
  constexpr double full_turn = 2 * std::numbers::pi;
  const double sweep = std::fmod(to - from, full_turn);
  if (is_clockwise) return sweep <= 0 ? sweep + full_turn : sweep;
  return sweep >= 0 ? sweep - full_turn : sweep;
}

}  // namespace

// Each call that returns true takes at least one character off, which is what ends the loops over
// it. From "1,,2" come 1, 0 and 2; "10-5" is 10 and -5, and a comma at the very end adds nothing.
bool TakeScalar(std::string_view& text, VMLScalar& scalar) {
  scalar = {};
  SkipBlanks(text);
  if (text.empty()) return false;
  std::size_t length = 1;
  if (text.front() == '@') {
    length += CountDigits(text.substr(1));
    std::uint16_t index = 0;
    // A value too big for 16 bits leaves the index at 0, so without the check of the error it
    // would pass for formula 0. An @ without digits does mean formula 0.
    const auto result = std::from_chars(text.data() + 1, text.data() + length, index);
    if (result.ec != std::errc::result_out_of_range && index <= s_max_formula_reference) {
      scalar.kind = VMLScalar::e_formula;
      scalar.index = index;
    }
  } else if (text.front() != ',') {
    const std::size_t sign = text.front() == '-' ? 1 : 0;
    length = sign + CountDigits(text.substr(sign));
    if (length < text.size() && text[length] == '.') length += 1 + CountDigits(text.substr(length + 1));
    // A character that begins no number is taken as one, or the text would never get shorter.
    length = std::max<std::size_t>(length, 1);
    scalar.number = ParseDouble(text.substr(0, length)).value_or(0);
  } else {
    // The item was left out. Its comma is taken off below, and the scalar stays as it was reset.
    length = 0;
  }
  text.remove_prefix(length);
  SkipBlanks(text);
  if (!text.empty() && text.front() == ',') text.remove_prefix(1);
  return true;
}

// The last column is what one repetition takes. Draw has room for 8, and the commands keep
// pointers to these entries.
const VMLPath::Symbol VMLPath::s_symbols[] = {{"m", e_move, 2},
                                              {"t", e_relative_move, 2},
                                              {"l", e_line, 2},
                                              {"r", e_relative_line, 2},
                                              {"c", e_curve, 6},
                                              {"v", e_relative_curve, 6},
                                              {"qb", e_quadratic, 4},
                                              {"qx", e_quadrant_x, 2},
                                              {"qy", e_quadrant_y, 2},
                                              {"ae", e_angle_ellipse_to, 6},
                                              {"al", e_angle_ellipse, 6},
                                              {"at", e_arc_to, 8},
                                              {"ar", e_arc, 8},
                                              {"wa", e_clockwise_arc_to, 8},
                                              {"wr", e_clockwise_arc, 8},
                                              {"x", e_close, 0},
                                              {"e", e_end, 0},
                                              {"nf", e_no_fill, 0},
                                              {"ns", e_no_stroke, 0}};

const VMLPath::Symbol* VMLPath::FindSymbol(std::string_view letters) {
  const Symbol* const symbol = std::find_if(std::begin(s_symbols), std::end(s_symbols),
                                            [&](const Symbol& known) { return known.letters == letters; });
  return symbol == std::end(s_symbols) ? nullptr : symbol;
}

VMLPath::VMLPath(std::string_view text) {
  for (;;) {
    text.remove_prefix(
        static_cast<std::size_t>(std::find_if(text.begin(), text.end(), IsPathLetter) - text.begin()));
    if (text.empty()) return;
    // Those that begin with an h are for editing.
    std::size_t length = text.size() > 1 && text[0] == 'h' && text[1] >= 'a' && text[1] <= 'i' ? 2 : 1;
    // An h and its second letter are skipped together, or the c of "hc" would pass for a curve and
    // the e of "he" for an end.
    const Symbol* symbol = FindSymbol(text.substr(0, 2));
    if (symbol) {
      length = symbol->letters.size();
    } else if (length == 1) {
      symbol = FindSymbol(text.substr(0, 1));
    }
    text.remove_prefix(length);
    const auto* const end = std::find_if(text.begin(), text.end(), IsPathLetter);
    std::string_view numbers = text.substr(0, static_cast<std::size_t>(end - text.begin()));
    text.remove_prefix(numbers.size());
    if (!symbol) continue;

    const std::size_t first = m_numbers.size();
    // After c, 7 numbers become 12, which is two curves. An l without numbers still gets one
    // point, 0,0. Where a command takes none, what follows it is dropped.
    if (symbol->number_count > 0) {
      for (VMLScalar scalar; TakeScalar(numbers, scalar);) {
        if (IsForeignReference(scalar)) {
          // One such reference makes the whole path empty, so that GetShapeCommands takes the
          // outline of the type. The numbers may stay, as Draw goes by the commands.
          m_commands.clear();
          return;
        }
        m_numbers.push_back(scalar);
      }
      // Paths leave out zeros at the end.
      while (m_numbers.size() == first || (m_numbers.size() - first) % symbol->number_count != 0)
        m_numbers.emplace_back();
    }
    m_commands.push_back({symbol, m_numbers.size() - first});
  }
}

void VMLPath::Draw(const VMLFormulaValues& values, OutlinePen& pen) const {
  auto scalar = m_numbers.begin();
  for (const Command& command : m_commands) {
    const std::size_t number_count = command.mp_symbol->number_count;
    // The division leaves no rest, thanks to the added zeros.
    const std::size_t repetitions = number_count == 0 ? 1 : command.number_count / number_count;
    for (std::size_t repetition = 0; repetition < repetitions; ++repetition) {
      std::array<double, 8> numbers;
      for (std::size_t i = 0; i < number_count; ++i) numbers[i] = values.Get(*scalar++);
      DrawOnce(command.mp_symbol->kind, numbers.data(), repetition, pen);
    }
  }
}

void VMLPath::DrawOnce(Kind kind, const double* numbers, std::size_t repetition, OutlinePen& pen) {
  const auto point = [&](std::size_t index) { return Point{numbers[index * 2], numbers[index * 2 + 1]}; };
  // Asked anew for each repetition, so a repeated r goes on from where the last line ended. The
  // three points of v all count from the start of their curve, not from one another.
  const Point from = pen.GetPosition();
  switch (kind) {
    case e_move:
      return pen.MoveTo(point(0));
    case e_relative_move:
      return pen.MoveTo(from + point(0));
    case e_line:
      return pen.LineTo(point(0));
    case e_relative_line:
      return pen.LineTo(from + point(0));
    case e_curve:
      return pen.CurveTo(point(0), point(1), point(2));
    case e_relative_curve:
      return pen.CurveTo(from + point(0), from + point(1), from + point(2));
    case e_quadratic:
      return pen.QuadraticTo(point(0), point(1));
    case e_quadrant_x:
    case e_quadrant_y:
      // They take turns, so that the outline stays smooth.
      return pen.QuadrantTo(point(0), (kind == e_quadrant_x) == (repetition % 2 == 0));
    case e_angle_ellipse_to:
    case e_angle_ellipse: {
      // In 1/65536 degree, counterclockwise.
      constexpr double radians = std::numbers::pi / 180 / 65536;
      const double start = numbers[4] * radians, last = numbers[5] * radians;
      const double sweep = kind == e_angle_ellipse ? last : last - start;
      // The signs change because the pen's angles grow clockwise: 5898240 is 90 degrees and
      // becomes a start of -90.
      return pen.Arc(point(0), point(1), -start, -sweep,
                     kind == e_angle_ellipse ? OutlinePen::e_move : OutlinePen::e_line);
    }
    case e_arc_to:
    case e_arc:
    case e_clockwise_arc_to:
    case e_clockwise_arc: {
      // The first two points are corners of the box around the whole ellipse; the other two only
      // give directions from its center. With 0,0,200,200,200,100,100,0 the center is 100,100, the
      // start 0 and the end -90 degrees, a sweep of -90 for "at" and 270 for "wa".
      const Point radii = (point(1) - point(0)) * 0.5, center = point(0) + radii;
      const Point first = point(2) - center, last = point(3) - center;
      const double start = std::atan2(first.y, first.x);
      const bool is_clockwise = kind == e_clockwise_arc_to || kind == e_clockwise_arc;
      // Only the first arc of an ar or wr moves the pen; its repetitions go on with a line.
      const bool starts_anew = repetition == 0 && (kind == e_arc || kind == e_clockwise_arc);
      return pen.Arc(center, radii, start, FindSweep(start, std::atan2(last.y, last.x), is_clockwise),
                     starts_anew ? OutlinePen::e_move : OutlinePen::e_line);
    }
    case e_close:
      return pen.Close();
    case e_end:
      return pen.Add(ShapeCommands::e_end);
    case e_no_fill:
      return pen.Add(ShapeCommands::e_no_fill);
    case e_no_stroke:
      return pen.Add(ShapeCommands::e_no_stroke);
  }
}

}  // namespace flx::OOXML
