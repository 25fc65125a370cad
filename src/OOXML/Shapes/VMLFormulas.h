#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "Common/Geometry/Geometry.h"

namespace flx::OOXML {

// What the formulas of a shape may ask for by name.
enum class VMLGuide : std::uint8_t {
  e_unknown,
  e_zero,
  e_width,
  e_height,
  e_x_center,
  e_y_center,
  e_has_stroke,
  e_has_fill,
  e_pixel_line_width,
  e_pixel_width,
  e_pixel_height,
  e_emu_width,
  e_emu_height,
  e_emu_width_2,
  e_emu_height_2,
};

// Formulas and adjustments beyond this can't be named.
inline constexpr std::size_t s_max_formula_reference = 128;

// A number in a path or formula, or where to find it.
struct VMLScalar {
  enum Kind : std::uint8_t { e_number, e_formula, e_adjustment, e_guide };

  Kind kind = e_number;
  VMLGuide guide = VMLGuide::e_unknown;
  std::uint16_t index = 0;
  double number = 0;
};

enum class VMLOperation : std::uint8_t {
  // Formulas that can't be read have a value all the same.
  e_unreadable,
  e_unknown,
  e_val,
  e_sum,
  e_product,
  e_mid,
  e_abs,
  e_min,
  e_max,
  e_if,
  e_mod,
  e_atan2,
  e_sin,
  e_cos,
  e_tan,
  e_cosatan2,
  e_sinatan2,
  e_sqrt,
  e_sumangle,
  e_ellipse,
};

struct VMLFormula {
  VMLOperation operation = VMLOperation::e_unknown;
  // What is missing is 0.
  std::array<VMLScalar, 3> arguments;
};

// Only formulas before this one may be named.
VMLFormula ParseFormula(std::string_view text, std::size_t index);

// What the formulas of one shape are calculated from. Lengths are in twips.
struct VMLFormulaInput {
  Common::Point coordinate_origin, coordinate_size;
  Common::Point size;
  double line_width = 0;
  bool has_stroke = true, has_fill = true;
  std::vector<double> adjustments;
};

// The values of all formulas of one shape.
class VMLFormulaValues {
public:
  // The input outlives the values.
  VMLFormulaValues(const std::vector<VMLFormula>& formulas, const VMLFormulaInput& input);
  double Get(const VMLScalar& scalar) const;

private:
  double Evaluate(const VMLFormula& formula) const;

  const VMLFormulaInput& m_input;
  std::vector<double> m_values;
};

}  // namespace flx::OOXML
