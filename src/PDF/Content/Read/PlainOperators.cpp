/*
 * Turns one content operator and its operands into calls on the element builder or its graphics
 * state. ApplyPlainOperator picks the call in a single switch, and the helpers above it unpack the
 * operands as numbers, a matrix, an enum, a string or a dash array. They fetch what a call needs
 * before making it, so a bad operand throws while the builder is still as it was. Operators that
 * the switch doesn't list are left to the caller.
 */
#include "PDF/Content/Read/PlainOperators.h"

#include <tuple>
#include <vector>

#include "Common/Numbers.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Syntax/Operands.h"

namespace flx::PDF {

namespace {

// Calls the member with as many numbers as it takes, after the given arguments.
template <class... Parameters, class... Fixed>
void CallWithNumbers(ElementBuilderImpl& element, void (ElementBuilderImpl::*member)(Parameters...),
                     const Operands& operands, Fixed... fixed) {
  // The member's signature decides how many numbers are fetched: four parameters with one fixed
  // argument leave 4 - 1 = 3. Adding a parameter to a builder method thus changes what its
  // operator reads.
  std::apply([&](auto... numbers) { (element.*member)(fixed..., numbers...); },
             operands.GetNumbers<sizeof...(Parameters) - sizeof...(Fixed)>());
}

Common::Matrix2D GetMatrix(const Operands& operands) {
  // The operands keep their order: 1 0 0 1 50 20 becomes Matrix2D(1, 0, 0, 1, 50, 20), a shift by
  // 50 and 20.
  return std::make_from_tuple<Common::Matrix2D>(operands.GetNumbers<6>());
}

template <class Enum>
Enum GetEnum(const Operands& operands) {
  // Saturating comes first because converting a double beyond the range of int, such as 1e20, is
  // undefined in C++.
  return static_cast<Enum>(Common::SaturatedInteger<int>(operands.GetNumber(0)));
}

std::span<const std::uint8_t> GetString(Operands& operands, std::size_t index) {
  const SDF::Obj& string = operands.GetObj(index);
  // The span points at the operand's own bytes, so it must not outlive the operands. Its length
  // comes from Size, so zero bytes inside the string don't end it.
  return {string.GetBuffer(), string.Size()};
}

// Reads the whole array before it touches the state. [3 2] 1 gives the dashes 3 and 2 with phase
// 1, and an empty array gives an empty pattern.
void SetDashPattern(GStateImpl& state, Operands& operands) {
  const SDF::Obj& array = operands.GetObj(0);
  std::vector<double> dashes(array.Size());
  for (std::size_t i = 0; i < dashes.size(); ++i) dashes[i] = array.GetAt(i)->GetNumber();
  state.SetDashPattern(dashes, operands.GetNumber(1));
}

}  // namespace

bool ApplyPlainOperator(Operator op, Operands& operands, ElementBuilderImpl& element) {
  using Builder = ElementBuilderImpl;
  using enum Operator;
  GStateImpl& state = element.GetState();
  // Deferred, since many operators have no operand 0 to read.
  const auto number = [&] { return operands.GetNumber(0); };
  const auto call = [&](auto member, auto... fixed) { CallWithNumbers(element, member, operands, fixed...); };
  // clang-format off
  switch (op) {
    case restore: element.GroupEnd(); break;
    case concat: state.Concat(GetMatrix(operands)); break;
    case line_width: state.SetLineWidth(number()); break;
    case line_cap: state.SetLineCap(GetEnum<GState::LineCap>(operands)); break;
    case line_join: state.SetLineJoin(GetEnum<GState::LineJoin>(operands)); break;
    case miter_limit: state.SetMiterLimit(number()); break;
    case dash: SetDashPattern(state, operands); break;
    case flatness: state.SetFlatness(number()); break;

    case move_to: call(&Builder::MoveTo); break;
    case line_to: call(&Builder::LineTo); break;
    case curve_to: call(&Builder::CurveTo); break;
    case curve_to_v: call(&Builder::CurveToV); break;
    case curve_to_y: call(&Builder::CurveToY); break;
    case close_path: element.ClosePath(); break;
    case rect: call(&Builder::Rect); break;
    case close_stroke: element.ClosePath(); [[fallthrough]];
    case stroke: element.StrokePath(); break;
    // The first flag chooses the nonzero winding rule over even-odd, the second adds the stroke.
    // The closing variants above and below fall through, so the path is closed before it is
    // painted.
    case fill: element.FillPath(true, false); break;
    case even_odd_fill: element.FillPath(false, false); break;
    case close_fill_stroke: element.ClosePath(); [[fallthrough]];
    case fill_stroke: element.FillPath(true, true); break;
    case close_even_odd_fill_stroke: element.ClosePath(); [[fallthrough]];
    case even_odd_fill_stroke: element.FillPath(false, true); break;
    case end_path: element.DiscardPath(); break;
    case clip: element.ClipPath(true); break;
    case even_odd_clip: element.ClipPath(false); break;

    case text_begin: element.TextBegin(); break;
    case text_end: element.TextEnd(); break;
    case char_spacing: state.SetCharSpacing(number()); break;
    case word_spacing: state.SetWordSpacing(number()); break;
    case horizontal_scale: state.SetHorizontalScale(number()); break;
    case leading: state.SetLeading(number()); break;
    case render_mode: state.SetTextRenderMode(GetEnum<GState::TextRenderingMode>(operands)); break;
    case rise: state.SetTextRise(number()); break;
    case move_line: call(&Builder::MoveTextLine); break;
    case move_line_set_leading: call(&Builder::MoveTextLineSetLeading); break;
    case text_matrix: element.SetTextAndLineMatrix(GetMatrix(operands)); break;
    case new_line: element.TextNewLine(); break;
    case show_text: element.SetTextString(GetString(operands, 0)); break;
    case show_text_array: element.ShowTextArray(operands.GetObj(0)); break;
    case new_line_show_text: element.NextLineShowText(GetString(operands, 0)); break;
    // The operands are word spacing, character spacing and string, but the builder wants the
    // string first: 2 0.5 (Hi) passes Hi, 2, 0.5.
    case new_line_show_text_spaced:
      element.NextLineShowTextSpaced(GetString(operands, 2), number(), operands.GetNumber(1));
      break;
    case glyph_width: call(&Builder::SetType3GlyphWidth); break;

    case stroke_gray: call(&Builder::SetColorGray, GState::e_stroke); break;
    case fill_gray: call(&Builder::SetColorGray, GState::e_fill); break;
    case stroke_rgb: call(&Builder::SetColorRGB, GState::e_stroke); break;
    case fill_rgb: call(&Builder::SetColorRGB, GState::e_fill); break;
    case stroke_cmyk: call(&Builder::SetColorCMYK, GState::e_stroke); break;
    case fill_cmyk: call(&Builder::SetColorCMYK, GState::e_fill); break;

    // Take hands the operand over to the element, where the other cases only read theirs in place.
    case marked_point: element.MarkedContentPoint(operands.Take(0)); break;
    // Nothing to do, but they must return true, or the caller would take them for operators left
    // to it.
    case image_begin: case image_end: break;
    default: return false;
  }
  // clang-format on
  return true;
}

}  // namespace flx::PDF
