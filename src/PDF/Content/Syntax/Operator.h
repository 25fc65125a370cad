#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace flx::PDF {

// clang-format off
// The operators of content streams (ISO 32000-1, annex A).
enum class Operator : std::uint8_t {
  unknown,
  // Graphics state.
  save, restore, concat, line_width, line_cap, line_join, miter_limit, dash, intent, flatness, ext_gstate,
  // Paths.
  move_to, line_to, curve_to, curve_to_v, curve_to_y, close_path, rect,
  stroke, close_stroke, fill, even_odd_fill, fill_stroke, even_odd_fill_stroke, close_fill_stroke,
  close_even_odd_fill_stroke, end_path, clip, even_odd_clip,
  // Text.
  text_begin, text_end, char_spacing, word_spacing, horizontal_scale, leading, font, render_mode, rise,
  move_line, move_line_set_leading, text_matrix, new_line, show_text, show_text_array, new_line_show_text,
  new_line_show_text_spaced, glyph_width, glyph_width_and_box,
  // Colour.
  stroke_gray, fill_gray, stroke_rgb, fill_rgb, stroke_cmyk, fill_cmyk, stroke_space, fill_space,
  stroke_color, fill_color, stroke_color_n, fill_color_n,
  // Objects.
  shading, xobject, image_begin, image_data, image_end, postscript,
  // Marked content and compatibility sections.
  marked_begin, marked_begin_props, marked_end, marked_point, marked_point_props, compatibility_begin,
  compatibility_end,
};
// clang-format on

constexpr bool IsColorOperator(Operator op) {
  return op >= Operator::stroke_gray && op <= Operator::fill_color_n;
}

constexpr bool BeginsMarkedContent(Operator op) {
  return op == Operator::marked_begin || op == Operator::marked_begin_props;
}
// Its EMC comes also when BMC is damaged.
constexpr bool BeginsMarkedContent(std::string_view unknown_keyword) {
  return unknown_keyword.starts_with("BM");
}

// Their count of operands is only the least.
constexpr bool TakesAllOperands(Operator op) {
  return op == Operator::image_data || (op >= Operator::stroke_color && op <= Operator::fill_color_n);
}

// What a keyword stands for.
struct OperatorInfo {
  // The keyword's bytes, the first one lowest. None has more than three.
  std::uint32_t code = 0;
  Operator op = Operator::unknown;
  std::uint8_t operand_count = 0;
};

constexpr std::uint32_t PackKeyword(std::string_view keyword) {
  std::uint32_t code = 0;
  for (std::size_t i = 0; i < keyword.size(); ++i)
    code |= std::uint32_t{static_cast<std::uint8_t>(keyword[i])} << (8 * i);
  return code;
}

// Each operator has a slot of its own.
inline constexpr int s_operator_slot_bits = 9;
constexpr std::size_t GetOperatorSlot(std::uint32_t code) {
  return (code * 0x8A9A021Fu) >> (32 - s_operator_slot_bits);
}
extern const std::array<OperatorInfo, 1 << s_operator_slot_bits> s_operator_slots;

inline OperatorInfo FindOperator(std::uint32_t code) {
  const OperatorInfo& info = s_operator_slots[GetOperatorSlot(code)];
  return info.code == code ? info : OperatorInfo();
}
OperatorInfo FindOperator(std::string_view keyword);

// Whether an unknown keyword starts in a way that fits only one operator, and so looks like a damaged one.
bool IsMisspeltOperator(std::string_view keyword);

}  // namespace flx::PDF
