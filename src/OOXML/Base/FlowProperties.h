#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "FontSupport/EastAsianLanguage.h"
#include "Layout/Base/Units.h"
#include "OOXML/Schema/SchemaIds.h"

// What the layers of a document say about a paragraph, its text and its numbering: defaults, table style,
// paragraph style, list level, character style and direct formatting. A field that no layer gives isn't set,
// and a later layer overrides only what it gives. Lengths are in twips, 1/20 point, unless they are doubles,
// which are points.
namespace flx::OOXML {

// A colour is 0xRRGGBB, or this for one that follows from its background.
inline constexpr std::uint32_t s_auto_color = 0xFFFFFFFF;

// One side of a border. The sides of a paragraph or cell are Layout::Direction, and these.
inline constexpr std::uint32_t s_between = 4;            // Between equal paragraphs.
inline constexpr std::uint32_t s_inside_horizontal = 4;  // Between the cells of a table.
inline constexpr std::uint32_t s_inside_vertical = 5;

struct FlowBorder {
  std::optional<double> thickness;  // 0 for a side that says it has none.
  std::optional<std::uint32_t> color;
  // From the text to the middle of the line.
  std::optional<double> offset;

  bool operator==(const FlowBorder&) const = default;
};
using FlowBorders = std::map<std::uint32_t, FlowBorder>;  // By side.

struct FlowTabStop {
  enum Kind : std::int32_t { e_clear, e_left, e_right, e_center, e_decimal };

  Kind kind = e_left;
  std::string leader;  // In UTF-8, repeated up to the stop.

  bool operator==(const FlowTabStop&) const = default;
};

// The frame that a paragraph stands in.
struct FlowFrameProperties {
  std::optional<std::int32_t> h, w, x, y, hSpace, vSpace;
  std::optional<Token> wrap, hRule, xAlign, yAlign, hAnchor, vAnchor;

  bool operator==(const FlowFrameProperties&) const = default;
};

struct FlowRunProperties {
  void Reset() { *this = {}; }
  bool operator==(const FlowRunProperties&) const = default;

  std::optional<double> m_size;
  std::optional<std::int32_t> m_spacing;
  // How far it is raised, in points.
  std::optional<double> m_rise;
  std::optional<bool> m_italic, m_bold, m_underline, m_strike, m_caps, m_small_caps;
  std::optional<bool> m_contextual_alternates, m_outline;
  std::optional<Token> m_ligatures;
  // From this size on, in points; 0 is never.
  std::optional<double> m_kerning;
  std::optional<std::int32_t> m_vert_align;  // 1 is superscript, -1 subscript and 0 neither.
  std::optional<std::string> m_font_face;
  std::optional<FontSupport::EastAsianLanguage> m_east_asian_language;
  std::optional<bool> m_east_asian_serifs;
  std::optional<std::uint32_t> m_color;
  std::optional<Layout::ARGB> m_highlight;  // The background: 0 for none.
  std::optional<FlowBorder> m_border;
  std::optional<bool> m_hidden;
  // Whether these stand in for the size, weight and slant, as in Hebrew and Arabic text.
  std::optional<bool> m_is_complex_script;
  std::optional<double> m_complex_size;
  std::optional<bool> m_complex_bold, m_complex_italic;
};

struct FlowParagraphProperties {
  void Reset() { *this = {}; }
  bool operator==(const FlowParagraphProperties&) const = default;

  // The list and the level in it. They are inherited apart from each other, and the list 0 is none.
  std::optional<std::int32_t> m_num_id, m_ilvl;
  // By position. A layer adds to the stops of those before it, or clears some.
  std::map<std::int32_t, FlowTabStop> m_tabs;
  std::optional<std::int32_t> m_space_before, m_space_after;
  // The space between paragraphs of a web page stands in for these.
  std::optional<bool> m_auto_space_before, m_auto_space_after;
  std::optional<bool> m_contextual_spacing;
  // "auto" counts by the factor, "exact" and "atLeast" by the height.
  std::optional<Token> m_line_rule;
  std::optional<std::int32_t> m_line;
  std::optional<double> m_line_multiplier;
  FlowBorders m_borders;
  std::optional<std::int32_t> m_start_indent, m_end_indent;
  // Of the first line, added to the start indent: positive as an indent, negative when it hangs out.
  std::optional<std::int32_t> m_text_indent;
  std::optional<Layout::TextJustification> m_justification;
  // It runs from right to left, and that is where it starts.
  std::optional<bool> m_bidi;
  std::optional<bool> m_page_break_before;
  // Its lines keep to the grid of the section.
  std::optional<bool> m_snap_to_grid;
  std::optional<Layout::ARGB> m_shading;  // 0 for none.
  std::optional<FlowFrameProperties> m_frame_props;
  FlowRunProperties m_run_props;
};

// What a level of a list says about its items.
struct FlowListLevelProperties {
  std::int32_t m_start = 1;
  Token m_number_format = Token::e_decimal;
  // The numbers of other levels are shown in digits, whatever their own format.
  bool m_is_legal = false;
  std::string m_level_text;  // Each "%" with a digit stands for the number of that level.
  std::string m_suffix = "\t";
  // Of the number before the place where it begins.
  Layout::TextJustification m_justification = Layout::TextJustifyStart;
  // The number starts again after an item of this level or a higher one. 0 is never; by default each higher
  // level does it.
  std::optional<std::int32_t> m_restart_level;
  FlowRunProperties m_run_props;  // Of the number.
  FlowParagraphProperties m_para_props;
};

// Put a later layer over an earlier one.
void MergeBorder(FlowBorder& into, const FlowBorder& layer);
void MergeBorders(FlowBorders& into, const FlowBorders& layer);
void MergeFrameProperties(std::optional<FlowFrameProperties>& into,
                          const std::optional<FlowFrameProperties>& layer);
void MergeRunProperties(FlowRunProperties& into, const FlowRunProperties& layer);
void MergeParagraphProperties(FlowParagraphProperties& into, const FlowParagraphProperties& layer);

}  // namespace flx::OOXML
