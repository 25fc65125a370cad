/*
 * Turns the formulas of a shape from text into operations with up to three arguments, and
 * calculates them from the shape's size, coordinates, stroke, fill and adjustments. Parsing only
 * notes where each argument is to be found; the numbers are looked up when VMLFormulaValues is
 * constructed. It calculates the formulas in order and keeps each result, so that later ones can
 * read it through Get. Formulas must therefore stand in the vector at the index they were parsed
 * with. What can't be read ends as a fixed value, not as an error.
 */
#include "OOXML/Shapes/VMLFormulas.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <iterator>
#include <numbers>
#include <optional>
#include <string>

#include "OOXML/Schema/ValueParsers.h"

namespace flx::OOXML {
namespace {

// Stands for what a file asks for but doesn't have.
constexpr double s_missing_value = 1000;

struct OperationName {
  std::string_view name;
  VMLOperation operation;
};
// The names are compared as they are, so an operation in capitals is not found, unlike a guide.
constexpr OperationName s_operations[] = {{"val", VMLOperation::e_val},
                                          {"sum", VMLOperation::e_sum},
                                          {"prod", VMLOperation::e_product},
                                          {"product", VMLOperation::e_product},
                                          {"mid", VMLOperation::e_mid},
                                          {"abs", VMLOperation::e_abs},
                                          {"min", VMLOperation::e_min},
                                          {"max", VMLOperation::e_max},
                                          {"if", VMLOperation::e_if},
                                          {"mod", VMLOperation::e_mod},
                                          {"atan2", VMLOperation::e_atan2},
                                          {"sin", VMLOperation::e_sin},
                                          {"cos", VMLOperation::e_cos},
                                          {"tan", VMLOperation::e_tan},
                                          {"cosatan2", VMLOperation::e_cosatan2},
                                          {"sinatan2", VMLOperation::e_sinatan2},
                                          {"sqrt", VMLOperation::e_sqrt},
                                          {"sumangle", VMLOperation::e_sumangle},
                                          {"ellipse", VMLOperation::e_ellipse}};

struct GuideName {
  std::string_view name;
  VMLGuide guide;
};
// Names must be in lower case here, since ReadArgument lowers the word before it compares.
constexpr GuideName s_guides[] = {{"width", VMLGuide::e_width},
                                  {"height", VMLGuide::e_height},
                                  {"xcenter", VMLGuide::e_x_center},
                                  {"ycenter", VMLGuide::e_y_center},
                                  {"xlimo", VMLGuide::e_zero},
                                  {"ylimo", VMLGuide::e_zero},
                                  {"hasstroke", VMLGuide::e_has_stroke},
                                  {"linedrawn", VMLGuide::e_has_stroke},
                                  {"hasfill", VMLGuide::e_has_fill},
                                  {"pixellinewidth", VMLGuide::e_pixel_line_width},
                                  {"pixelwidth", VMLGuide::e_pixel_width},
                                  {"pixelheight", VMLGuide::e_pixel_height},
                                  {"emuwidth", VMLGuide::e_emu_width},
                                  {"emuheight", VMLGuide::e_emu_height},
                                  {"emuwidth2", VMLGuide::e_emu_width_2},
                                  {"emuheight2", VMLGuide::e_emu_height_2}};

// Cuts the next word off the front of the text, so repeated calls walk through a formula. The word
// is a view into the same characters, and is empty once nothing is left.
std::string_view TakeWord(std::string_view& text) {
  text = Trim(text);
  const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
  text.remove_prefix(word.size());
  return word;
}

// An empty text is 0.
std::optional<std::size_t> ReadReference(std::string_view digits) {
  // Stays 0 if there are no digits, as from_chars doesn't touch it on failure. The limit checked
  // at the end also makes the number fit the 16 bits of VMLScalar::index.
  std::size_t reference = 0;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), reference);
  if (!digits.empty() && (result.ec != std::errc() || result.ptr != digits.data() + digits.size())) return {};
  return reference <= s_max_formula_reference ? std::optional(reference) : std::nullopt;
}

// The word must not be empty, as its first character decides the kind: "#2" is an adjustment, "@2"
// a formula, a letter starts a guide, and the rest has to be a number. Nothing is returned for a
// bad reference or number.
std::optional<VMLScalar> ReadArgument(std::string_view word, std::size_t formula_index) {
  VMLScalar scalar;
  if (word.front() == '#' || word.front() == '@') {
    const std::optional<std::size_t> reference = ReadReference(word.substr(1));
    if (!reference) return std::nullopt;
    scalar.kind = word.front() == '#' ? VMLScalar::e_adjustment : VMLScalar::e_formula;
    // A formula may only use earlier ones, whose values exist by the time it is calculated. This
    // also rules out circles: in formula 3, "@2" is accepted and "@3" is not.
    if (scalar.kind == VMLScalar::e_formula && *reference >= formula_index) return std::nullopt;
    scalar.index = static_cast<std::uint16_t>(*reference);
    return scalar;
  }
  // The cast keeps bytes above 127 from becoming negative, which isalpha and tolower don't allow.
  if (std::isalpha(static_cast<unsigned char>(word.front()))) {
    std::string name(word);
    for (char& c : name) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    scalar.kind = VMLScalar::e_guide;
    // An unknown name leaves the guide at e_unknown, which doesn't spoil the formula: "sum foo 1
    // 0" gives 1000 + 1 - 0 = 1001.
    for (const GuideName& guide : s_guides)
      if (guide.name == name) scalar.guide = guide.guide;
    return scalar;
  }
  const std::optional<double> number = ParseDouble(word);
  if (!number) return std::nullopt;
  scalar.number = *number;
  return scalar;
}

}  // namespace

VMLFormula ParseFormula(std::string_view text, std::size_t index) {
  VMLFormula formula;
  const std::string_view name = TakeWord(text);
  const auto* const operation = std::find_if(std::begin(s_operations), std::end(s_operations),
                                             [&](const OperationName& known) { return known.name == name; });
  // An unknown operation or an empty text leaves e_unknown, which is later calculated as 1.
  if (operation == std::end(s_operations)) return formula;
  formula.operation = operation->operation;
  for (VMLScalar& argument : formula.arguments) {
    const std::string_view word = TakeWord(text);
    // The remaining arguments keep their default, the number 0. Words after the third argument are
    // ignored.
    if (word.empty()) break;
    const std::optional<VMLScalar> scalar = ReadArgument(word, index);
    // One bad argument gives up the whole formula, whose value is then s_missing_value and not the
    // 1 of an unknown operation.
    if (!scalar) return {VMLOperation::e_unreadable, {}};
    argument = *scalar;
  }
  return formula;
}

VMLFormulaValues::VMLFormulaValues(const std::vector<VMLFormula>& formulas, const VMLFormulaInput& input)
    : m_input(input) {
  m_values.reserve(formulas.size());
  for (const VMLFormula& formula : formulas) {
    const double value = Evaluate(formula);
    // Division by zero and roots of negative numbers end here as 0, so later formulas never read
    // an infinite value from an earlier one. The value is added even then, to keep the indices in
    // step.
    m_values.push_back(std::isfinite(value) ? value : 0);
  }
}

// Looks up a number for paths and formulas alike. An index without a value gives s_missing_value;
// while the constructor runs, that goes for formulas not yet calculated too.
double VMLFormulaValues::Get(const VMLScalar& scalar) const {
  // A twip is 1/15 pixel or 635 English metric units, so a width of 1440 twips gives 96 or 914400.
  constexpr double pixels_per_twip = 96.0 / 1440, emus_per_twip = 914400.0 / 1440;
  const Common::Point& origin = m_input.coordinate_origin;
  const Common::Point& coordinate_size = m_input.coordinate_size;
  switch (scalar.kind) {
    case VMLScalar::e_number:
      return scalar.number;
    case VMLScalar::e_formula:
      return scalar.index < m_values.size() ? m_values[scalar.index] : s_missing_value;
    case VMLScalar::e_adjustment:
      return scalar.index < m_input.adjustments.size() ? m_input.adjustments[scalar.index] : s_missing_value;
    case VMLScalar::e_guide:
      break;
  }
  switch (scalar.guide) {
    case VMLGuide::e_unknown:
      return s_missing_value;
    case VMLGuide::e_zero:
      return 0;
    case VMLGuide::e_width:
      // Width, height and centres are in the shape's own coordinates, while the pixel and metric
      // guides below start from its real size in twips.
      return coordinate_size.x;
    case VMLGuide::e_height:
      return coordinate_size.y;
    case VMLGuide::e_x_center:
      return origin.x + coordinate_size.x / 2;
    case VMLGuide::e_y_center:
      return origin.y + coordinate_size.y / 2;
    case VMLGuide::e_has_stroke:
      return m_input.has_stroke ? 1 : 0;
    case VMLGuide::e_has_fill:
      return m_input.has_fill ? 1 : 0;
    case VMLGuide::e_pixel_line_width:
      return m_input.line_width * pixels_per_twip;
    case VMLGuide::e_pixel_width:
      return m_input.size.x * pixels_per_twip;
    case VMLGuide::e_pixel_height:
      return m_input.size.y * pixels_per_twip;
    case VMLGuide::e_emu_width:
      return m_input.size.x * emus_per_twip;
    case VMLGuide::e_emu_height:
      return m_input.size.y * emus_per_twip;
    case VMLGuide::e_emu_width_2:
      return m_input.size.x / 2 * emus_per_twip;
    case VMLGuide::e_emu_height_2:
      return m_input.size.y / 2 * emus_per_twip;
  }
  return s_missing_value;
}

double VMLFormulaValues::Evaluate(const VMLFormula& formula) const {
  // Angles are in 1/65536 degree.
  constexpr double radians = std::numbers::pi / 180 / 65536;
  // All three are fetched whatever the operation needs; missing ones are 0.
  const double a = Get(formula.arguments[0]), b = Get(formula.arguments[1]), c = Get(formula.arguments[2]);
  switch (formula.operation) {
    case VMLOperation::e_unreadable:
      return s_missing_value;
    case VMLOperation::e_unknown:
      return 1;
    case VMLOperation::e_val:
      return a;
    case VMLOperation::e_sum:
      return a + b - c;
    case VMLOperation::e_product:
      // Rounds up: 3 * 1 / 2 gives 2. Without a third argument this divides by 0, and the
      // constructor stores 0.
      return std::ceil(a * b / c);
    case VMLOperation::e_mid:
      // Rounds towards zero: 3 and 4 give 3, -3 and -4 give -3.
      return std::trunc((a + b) / 2);
    case VMLOperation::e_abs:
      return std::fabs(a);
    case VMLOperation::e_min:
      return std::min(a, b);
    case VMLOperation::e_max:
      return std::max(a, b);
    case VMLOperation::e_if:
      // Zero counts as false, like negative numbers.
      return a > 0 ? b : c;
    case VMLOperation::e_mod:
      // The length of a vector, not a remainder: 2, 3 and 6 give 7.
      return std::sqrt(a * a + b * b + c * c);
    case VMLOperation::e_atan2:
      // The first argument is x and the second y. 1 and 1 give 45 degrees, that is 2949120.
      return std::atan2(b, a) / radians;
    case VMLOperation::e_sin:
      return a * std::sin(b * radians);
    case VMLOperation::e_cos:
      return a * std::cos(b * radians);
    case VMLOperation::e_tan:
      return a * std::tan(b * radians);
    case VMLOperation::e_cosatan2:
      // The angle comes from x in b and y in c, without units: 10, 3 and 4 give 6 here and 8 for
      // the sine.
      return a * std::cos(std::atan2(c, b));
    case VMLOperation::e_sinatan2:
      return a * std::sin(std::atan2(c, b));
    case VMLOperation::e_sqrt:
      return std::trunc(std::sqrt(a));
    case VMLOperation::e_sumangle:
      // Here b and c are whole degrees, while a and the result are in 1/65536 degree.
      return a + (b - c) * 65536;
    case VMLOperation::e_ellipse:
      // The height of an ellipse at a, with half axes b and c: 3, 5 and 10 give 8. Beyond the half
      // axis the root has no value, and the constructor stores 0.
      return c * std::sqrt(1 - a / b * (a / b));
  }
  return 1;
}

}  // namespace flx::OOXML
