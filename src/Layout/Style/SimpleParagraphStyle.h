#pragma once
#include <span>
#include <string>
#include <vector>

#include "Layout/Style/SimpleBoxBorder.h"
#include "Layout/Style/SimpleTextStyle.h"

namespace flx::Layout {

// Which part of the text after a tab stands at the stop.
enum TabAlignment : std::uint32_t { eTabNone, eTabLeft, eTabRight, eTabCenter, eTabDecimal };

struct Tab {
  void Serialize(KeyValueSerializerBase& serializer) const;

  // In layout units, from the paragraph's start.
  std::int32_t position = 0;
  TabAlignment alignment = eTabLeft;
  // Repeated up to the stop.
  std::string fill_string;
  // What a decimal stop aligns.
  std::string alignment_string = ".";
};

enum LineHeightMode : std::uint32_t { eLineHeightMultiplier = 1, eLineHeightAtLeast, eLineHeightExact };

// The formatting of a paragraph, with that of its text. Lengths are in points.
class SimpleParagraphStyle {
public:
  const SimpleTextStyle& TextStyle() const { return m_text_style; }
  SimpleTextStyle& TextStyle() { return m_text_style; }

  double GetStartIndent() const { return m_start_indent; }
  SimpleParagraphStyle& SetStartIndent(double points) { return m_start_indent = points, *this; }
  // Of the first line, added to the start indent. Negative when the first line hangs out.
  double GetTextIndent() const { return m_text_indent; }
  SimpleParagraphStyle& SetTextIndent(double points) { return m_text_indent = points, *this; }
  double GetEndIndent() const { return m_end_indent; }
  SimpleParagraphStyle& SetEndIndent(double points) { return m_end_indent = points, *this; }
  double GetSpaceBefore() const { return m_space_before; }
  SimpleParagraphStyle& SetSpaceBefore(double points) { return m_space_before = points, *this; }
  double GetSpaceAfter() const { return m_space_after; }
  SimpleParagraphStyle& SetSpaceAfter(double points) { return m_space_after = points, *this; }
  // Whether the space after it and that before the next one add up. Otherwise the larger one counts.
  bool AddsUpSpaces() const { return m_adds_up_spaces; }
  SimpleParagraphStyle& SetAddsUpSpaces(bool on) { return m_adds_up_spaces = on, *this; }
  // Whether it begins a page, unless it is the first on one already.
  bool BeginsPage() const { return m_begins_page; }
  SimpleParagraphStyle& SetBeginsPage(bool on) { return m_begins_page = on, *this; }

  ARGB GetBackgroundColor() const { return m_background_color; }
  SimpleParagraphStyle& SetBackgroundColor(ARGB color) { return m_background_color = color, *this; }
  const SimpleBoxBorder& GetBorders() const { return m_borders; }
  SimpleBoxBorder& MutableBorders() { return m_borders; }
  SimpleParagraphStyle& SetBorders(const SimpleBoxBorder& borders) { return m_borders = borders, *this; }

  TextJustification GetJustificationMode() const { return m_justification; }
  SimpleParagraphStyle& SetJustificationMode(TextJustification mode) { return m_justification = mode, *this; }
  // 3 is for source code.
  std::uint32_t GetLineBreakingRule() const { return m_line_breaking_rule; }
  SimpleParagraphStyle& SetLineBreakingRule(std::uint32_t rule) { return m_line_breaking_rule = rule, *this; }
  // Its text runs from right to left even if its first letter doesn't, and its first line is indented there.
  bool IsRightToLeft() const { return m_is_right_to_left; }
  SimpleParagraphStyle& SetRightToLeft(bool on) { return m_is_right_to_left = on, *this; }
  // In which the text runs, and in which the lines follow each other.
  Direction GetFlowDirection() const { return m_flow_direction; }
  SimpleParagraphStyle& SetFlowDirection(Direction d) { return m_flow_direction = d, *this; }
  Direction GetStackingDirection() const { return m_stacking_direction; }
  SimpleParagraphStyle& SetStackingDirection(Direction d) { return m_stacking_direction = d, *this; }

  // A line is as high as its font asks for, times a factor, or as the height says. Setting a height sets the
  // mode too; setting the factor doesn't.
  LineHeightMode GetLineHeightMode() const { return m_line_height_mode; }
  SimpleParagraphStyle& SetLineHeightMode(LineHeightMode mode) { return m_line_height_mode = mode, *this; }
  double GetLineHeightMultiplier() const { return m_line_height_multiplier; }
  SimpleParagraphStyle& SetLineHeightMultiplier(double factor) {
    return m_line_height_multiplier = factor, *this;
  }
  // One height serves both modes.
  double GetLineHeightValue() const { return ToPoints(m_line_height); }
  double GetLineHeightExact() const { return GetLineHeightValue(); }
  SimpleParagraphStyle& SetLineHeightExact(double points);
  double GetLineHeightAtLeast() const { return GetLineHeightValue(); }
  SimpleParagraphStyle& SetLineHeightAtLeast(double points);

  // Makes each line as high as a multiple of this, in points, but for exact heights. 0 for no grid.
  double GetLinePitch() const { return ToPoints(m_line_pitch); }
  SimpleParagraphStyle& SetLinePitch(double points) { return m_line_pitch = ToLayoutUnits(points), *this; }

  // Sorted by their positions.
  std::span<const Tab> GetTabStops() const { return m_tab_stops; }
  void SetTabStops(std::span<const Tab> tab_stops);
  // Where there is a stop already, only its alignment changes.
  void AddTabStop(const Tab& tab_stop);
  // The first stop behind the position. Behind the last one they stand at regular distances.
  Tab NextTabStop(std::int32_t position) const;
  double GetDefaultTabStop() const { return ToPoints(m_default_tab_stop); }
  SimpleParagraphStyle& SetDefaultTabStop(double points) {
    return m_default_tab_stop = ToLayoutUnits(points), *this;
  }
  // If it isn't 0, the distance is that of so many spaces.
  std::uint32_t GetSpacesPerTab() const { return m_spaces_per_tab; }
  SimpleParagraphStyle& SetSpacesPerTab(std::uint32_t count) { return m_spaces_per_tab = count, *this; }

  // All but the indents at both sides, the space before and after, and the tab stops.
  void CopyBaseFrom(const SimpleParagraphStyle& other);

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  SimpleTextStyle m_text_style;
  SimpleBoxBorder m_borders;
  std::vector<Tab> m_tab_stops;
  double m_start_indent = 0, m_end_indent = 0, m_text_indent = 0;
  double m_space_before = 0, m_space_after = 0;
  double m_line_height_multiplier = 1;
  std::int32_t m_line_height = 0;
  std::int32_t m_line_pitch = 0;
  std::int32_t m_default_tab_stop = 1440;
  std::uint32_t m_spaces_per_tab = 0;
  std::uint32_t m_line_breaking_rule = 1;
  ARGB m_background_color = 0;
  TextJustification m_justification = TextJustifyLeft;
  Direction m_stacking_direction = eDownDir, m_flow_direction = eRightDir;
  LineHeightMode m_line_height_mode = eLineHeightMultiplier;
  bool m_is_right_to_left = false;
  bool m_begins_page = false;
  bool m_adds_up_spaces = false;
};

}  // namespace flx::Layout
