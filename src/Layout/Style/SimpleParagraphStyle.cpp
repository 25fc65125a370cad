/*
 * Keeps a paragraph's tab stops sorted by position, and writes the style to a serializer. Setting
 * and adding stops both preserve the order, on which the binary searches rely. Behind the last
 * stop, a lookup falls back to multiples of the default distance.
 */
#include "Layout/Style/SimpleParagraphStyle.h"

#include <algorithm>

#include "Layout/Base/Dump.h"

namespace flx::Layout {
namespace {

bool IsBefore(const Tab& a, const Tab& b) { return a.position < b.position; }

}  // namespace

void Tab::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "Tab")
      .PutString("FillString", fill_string)
      .PutString("AlignmentString", alignment_string)
      .PutInt("Position", position)
      .PutUInt("Alignment", alignment);
}

// The height is shared with the at-least mode, so the later call decides both value and mode.
SimpleParagraphStyle& SimpleParagraphStyle::SetLineHeightExact(double points) {
  m_line_height = ToLayoutUnits(points);
  return SetLineHeightMode(eLineHeightExact);
}

SimpleParagraphStyle& SimpleParagraphStyle::SetLineHeightAtLeast(double points) {
  m_line_height = ToLayoutUnits(points);
  return SetLineHeightMode(eLineHeightAtLeast);
}

void SimpleParagraphStyle::SetTabStops(std::span<const Tab> tab_stops) {
  // Sorting a copy lets the span view the present stops. Those at equal positions all stay, in the
  // order given.
  std::vector<Tab> sorted(tab_stops.begin(), tab_stops.end());
  std::stable_sort(sorted.begin(), sorted.end(), IsBefore);
  m_tab_stops = std::move(sorted);
}

void SimpleParagraphStyle::AddTabStop(const Tab& tab_stop) {
  const auto place = std::lower_bound(m_tab_stops.begin(), m_tab_stops.end(), tab_stop, IsBefore);
  if (place != m_tab_stops.end() && place->position == tab_stop.position) {
    // The existing stop keeps its fill and alignment strings.
    place->alignment = tab_stop.alignment;
  } else {
    m_tab_stops.insert(place, tab_stop);
  }
}

Tab SimpleParagraphStyle::NextTabStop(std::int32_t position) const {
  const auto next = std::upper_bound(m_tab_stops.begin(), m_tab_stops.end(), position,
                                     [](std::int32_t p, const Tab& stop) { return p < stop.position; });
  if (next != m_tab_stops.end()) return *next;
  Tab stop;
  // Without a positive default distance this is the result, so the stop isn't always ahead of the
  // position.
  stop.position = position;
  if (const std::int32_t d = m_default_tab_stop; d > 0) {
    // Positions left of the start are negative, and there a division rounds up.
    const std::int32_t passed = position / d - (position % d < 0 ? 1 : 0);
    // With d = 1440, position 1440 has passed 1 and gets 2880, while -100 has passed -1 and gets
    // 0. The sum and product are taken in 64 bits, as they can exceed 32.
    stop.position = CutLength((passed + std::int64_t{1}) * d);
  }
  return stop;
}

void SimpleParagraphStyle::CopyBaseFrom(const SimpleParagraphStyle& other) {
  *this = other;
  // These lose their former values too, as do the tab stops. The text indent stays as copied.
  m_start_indent = m_end_indent = m_space_before = m_space_after = 0;
  m_tab_stops.clear();
}

void SimpleParagraphStyle::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iParagraphStyle")
      .PutDouble("StartIndent", m_start_indent)
      .PutDouble("TextIndent", m_text_indent)
      .PutDouble("EndIndent", m_end_indent)
      .PutDouble("SpaceBefore", m_space_before);
  PutColor(serializer, "BackgroundColor", m_background_color);
  serializer.PutDouble("SpaceAfter", m_space_after)
      .PutUInt("LineBreakingRule", m_line_breaking_rule)
      .PutCString("JustificationMode", GetName(m_justification));
  PutEmptyObject(serializer, "Borders");
  // Both line heights come from one field and are equal; LineHeightMode tells whether either
  // applies.
  serializer.PutDouble("DefaultTabStop", GetDefaultTabStop())
      .PutUInt("SpacesPerTab", m_spaces_per_tab)
      // Only the axes.
      .PutInt("FlowDirection", IsHorizontal(m_flow_direction) ? 0 : 1)
      .PutInt("StackingDirection", IsHorizontal(m_stacking_direction) ? 0 : 1)
      .PutDouble("LineHeightMultiplier", m_line_height_multiplier)
      .PutDouble("LineHeightExact", GetLineHeightExact())
      .PutDouble("LineHeightAtLeast", GetLineHeightAtLeast())
      .PutUInt("LineHeightMode", m_line_height_mode);
  PutObjects(serializer, "TabStops", m_tab_stops);
  m_text_style.Serialize(serializer);
}

}  // namespace flx::Layout
