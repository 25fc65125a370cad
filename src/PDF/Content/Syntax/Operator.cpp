/*
 * Maps the keywords of content streams to operators and their operand counts. A table lists the
 * pairs, and at compile time a hash of the packed keyword bytes spreads it over a larger array, so
 * that a lookup takes one probe and one comparison. Compilation fails if two keywords fall into
 * the same slot. At run time the table itself serves only to judge whether an unknown keyword
 * resembles a known one.
 */
#include "PDF/Content/Syntax/Operator.h"

#include <algorithm>

namespace flx::PDF {

namespace {

// Two keywords may share an operator, as "f" and "F" do, but each text may stand here only once: a
// second row would take the slot of the first.
constexpr struct Keyword {
  std::string_view text;
  Operator op;
  std::uint8_t operand_count;
} s_keywords[] = {
    {"q", Operator::save, 0},
    {"Q", Operator::restore, 0},
    {"cm", Operator::concat, 6},
    {"w", Operator::line_width, 1},
    {"J", Operator::line_cap, 1},
    {"j", Operator::line_join, 1},
    {"M", Operator::miter_limit, 1},
    {"d", Operator::dash, 2},
    {"ri", Operator::intent, 1},
    {"i", Operator::flatness, 1},
    {"gs", Operator::ext_gstate, 1},
    {"m", Operator::move_to, 2},
    {"l", Operator::line_to, 2},
    {"c", Operator::curve_to, 6},
    {"v", Operator::curve_to_v, 4},
    {"y", Operator::curve_to_y, 4},
    {"h", Operator::close_path, 0},
    {"re", Operator::rect, 4},
    {"S", Operator::stroke, 0},
    {"s", Operator::close_stroke, 0},
    {"f", Operator::fill, 0},
    {"F", Operator::fill, 0},
    {"f*", Operator::even_odd_fill, 0},
    {"B", Operator::fill_stroke, 0},
    {"B*", Operator::even_odd_fill_stroke, 0},
    {"b", Operator::close_fill_stroke, 0},
    {"b*", Operator::close_even_odd_fill_stroke, 0},
    {"n", Operator::end_path, 0},
    {"W", Operator::clip, 0},
    {"W*", Operator::even_odd_clip, 0},
    {"BT", Operator::text_begin, 0},
    {"ET", Operator::text_end, 0},
    {"Tc", Operator::char_spacing, 1},
    {"Tw", Operator::word_spacing, 1},
    {"Tz", Operator::horizontal_scale, 1},
    {"TL", Operator::leading, 1},
    {"Tf", Operator::font, 2},
    {"Tr", Operator::render_mode, 1},
    {"Ts", Operator::rise, 1},
    {"Td", Operator::move_line, 2},
    {"TD", Operator::move_line_set_leading, 2},
    {"Tm", Operator::text_matrix, 6},
    {"T*", Operator::new_line, 0},
    {"Tj", Operator::show_text, 1},
    {"TJ", Operator::show_text_array, 1},
    {"'", Operator::new_line_show_text, 1},
    {"\"", Operator::new_line_show_text_spaced, 3},
    {"d0", Operator::glyph_width, 2},
    {"d1", Operator::glyph_width_and_box, 6},
    {"G", Operator::stroke_gray, 1},
    {"g", Operator::fill_gray, 1},
    {"RG", Operator::stroke_rgb, 3},
    {"rg", Operator::fill_rgb, 3},
    {"K", Operator::stroke_cmyk, 4},
    {"k", Operator::fill_cmyk, 4},
    {"CS", Operator::stroke_space, 1},
    {"cs", Operator::fill_space, 1},
    {"SC", Operator::stroke_color, 1},
    {"sc", Operator::fill_color, 1},
    {"SCN", Operator::stroke_color_n, 1},
    {"scn", Operator::fill_color_n, 1},
    {"sh", Operator::shading, 1},
    {"Do", Operator::xobject, 1},
    {"BI", Operator::image_begin, 0},
    {"ID", Operator::image_data, 0},
    {"EI", Operator::image_end, 0},
    {"PS", Operator::postscript, 1},
    {"BMC", Operator::marked_begin, 1},
    {"BDC", Operator::marked_begin_props, 2},
    {"EMC", Operator::marked_end, 0},
    {"MP", Operator::marked_point, 1},
    {"DP", Operator::marked_point_props, 2},
    {"BX", Operator::compatibility_begin, 0},
    {"EX", Operator::compatibility_end, 0},
};

}  // namespace

constexpr std::array<OperatorInfo, 1 << s_operator_slot_bits> s_operator_slots = [] {
  std::array<OperatorInfo, 1 << s_operator_slot_bits> slots{};
  for (const Keyword& keyword : s_keywords) {
    const std::uint32_t code = PackKeyword(keyword.text);
    // "cm" has the code 0x6D63, with 'c' (0x63) in the lowest byte. The code is kept in the slot
    // because unknown keywords hash to it too, and FindOperator tells them apart by it.
    slots[GetOperatorSlot(code)] = {code, keyword.op, keyword.operand_count};
  }
  return slots;
}();

// A collision overwrites the earlier entry, so fewer slots than keywords would be filled.
static_assert(std::count_if(s_operator_slots.begin(), s_operator_slots.end(),
                            [](const OperatorInfo& info) { return info.code != 0; }) ==
                  std::ssize(s_keywords),
              "Two operators share a slot: GetOperatorSlot needs another factor");

OperatorInfo FindOperator(std::string_view keyword) {
  // From the fifth byte on, PackKeyword would shift by 32 bits or more, which is undefined. An
  // empty keyword packs to 0 and comes out as unknown.
  return keyword.size() <= 3 ? FindOperator(PackKeyword(keyword)) : OperatorInfo();
}

// Lengthens the prefix until at most one known keyword fits. For "BMX", "B" fits several and "BM"
// only "BMC", so the result is true; for "Tq", "T" fits several and "Tq" none, so it is false.
bool IsMisspeltOperator(std::string_view keyword) {
  for (std::size_t length = 1; length <= keyword.size(); ++length) {
    const auto count = std::count_if(std::begin(s_keywords), std::end(s_keywords), [&](const Keyword& known) {
      return known.text.starts_with(keyword.substr(0, length));
    });
    if (count <= 1) return count == 1;
  }
  // Either the keyword is empty, or all of it still fits several operators.
  return false;
}

}  // namespace flx::PDF
