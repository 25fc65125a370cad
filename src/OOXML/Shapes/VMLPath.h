#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "OOXML/Shapes/VMLFormulas.h"

namespace flx::OOXML {
class OutlinePen;

// The outline of a shape as its file describes it, with formulas for numbers that differ from shape to shape.
class VMLPath {
public:
  VMLPath() = default;
  explicit VMLPath(std::string_view text);

  bool IsEmpty() const { return m_commands.empty(); }
  void Draw(const VMLFormulaValues& values, OutlinePen& pen) const;

private:
  enum Kind : std::uint8_t {
    e_move,
    e_relative_move,
    e_line,
    e_relative_line,
    e_curve,
    e_relative_curve,
    e_quadratic,
    e_quadrant_x,
    e_quadrant_y,
    e_angle_ellipse_to,
    e_angle_ellipse,
    e_arc_to,
    e_arc,
    e_clockwise_arc_to,
    e_clockwise_arc,
    e_close,
    e_end,
    e_no_fill,
    e_no_stroke,
  };
  struct Symbol {
    std::string_view letters;
    Kind kind;
    // That each repetition takes.
    std::size_t number_count;
  };
  // A letter, and all repetitions of what follows it.
  struct Command {
    const Symbol* mp_symbol;
    std::size_t number_count;
  };
  static const Symbol s_symbols[];

  static const Symbol* FindSymbol(std::string_view letters);
  static void DrawOnce(Kind kind, const double* numbers, std::size_t repetition, OutlinePen& pen);

  std::vector<Command> m_commands;
  std::vector<VMLScalar> m_numbers;
};

// Takes the next number of a path or a rectangle off the text. Commas and blanks separate numbers, and
// between two commas stands a 0. False at the end.
bool TakeScalar(std::string_view& text, VMLScalar& scalar);

}  // namespace flx::OOXML
