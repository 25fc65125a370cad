/*
 * Puts one layer of formatting over another, field by field: what the later layer gives replaces
 * the earlier value, and what it leaves unset keeps it. Layers must therefore be merged from the
 * lowest to the highest. MergeParagraphProperties hands borders, frame and text to the other
 * merges, so one call covers a whole paragraph.
 */
#include "OOXML/Base/FlowProperties.h"

namespace flx::OOXML {
namespace {

// Takes over those of the fields that the layer gives.
template <class Record, class... Values>
void Overlay(Record& into, const Record& layer, std::optional<Values> Record::*... fields) {
  ((layer.*fields ? static_cast<void>(into.*fields = layer.*fields) : void()), ...);
}

}  // namespace

void MergeBorder(FlowBorder& into, const FlowBorder& layer) {
  Overlay(into, layer, &FlowBorder::thickness, &FlowBorder::color, &FlowBorder::offset);
}

// A side that the target lacks is created empty by into[side] and then filled. Sides missing from
// the layer stay as they are.
void MergeBorders(FlowBorders& into, const FlowBorders& layer) {
  for (const auto& [side, border] : layer) MergeBorder(into[side], border);
}

void MergeFrameProperties(std::optional<FlowFrameProperties>& into,
                          const std::optional<FlowFrameProperties>& layer) {
  if (!layer) return;
  // Even a layer whose frame has no field set makes a frame here.
  if (!into) into.emplace();
  using Frame = FlowFrameProperties;
  Overlay(*into, *layer, &Frame::h, &Frame::w, &Frame::x, &Frame::y, &Frame::hSpace, &Frame::vSpace,
          &Frame::wrap, &Frame::hRule, &Frame::xAlign, &Frame::yAlign, &Frame::hAnchor, &Frame::vAnchor);
}

void MergeRunProperties(FlowRunProperties& into, const FlowRunProperties& layer) {
  using Run = FlowRunProperties;
  // A field left out of this list would never be inherited. m_border is replaced whole: a layer
  // that gives just its thickness drops the earlier colour and offset.
  Overlay(into, layer, &Run::m_size, &Run::m_spacing, &Run::m_rise, &Run::m_italic, &Run::m_bold,
          &Run::m_underline, &Run::m_strike, &Run::m_caps, &Run::m_small_caps, &Run::m_contextual_alternates,
          &Run::m_outline, &Run::m_ligatures, &Run::m_kerning, &Run::m_vert_align, &Run::m_font_face,
          &Run::m_east_asian_language, &Run::m_east_asian_serifs, &Run::m_color, &Run::m_highlight,
          &Run::m_border, &Run::m_hidden, &Run::m_is_complex_script, &Run::m_complex_size,
          &Run::m_complex_bold, &Run::m_complex_italic);
}

void MergeParagraphProperties(FlowParagraphProperties& into, const FlowParagraphProperties& layer) {
  using Paragraph = FlowParagraphProperties;
  Overlay(into, layer, &Paragraph::m_num_id, &Paragraph::m_ilvl, &Paragraph::m_space_before,
          &Paragraph::m_space_after, &Paragraph::m_auto_space_before, &Paragraph::m_auto_space_after,
          &Paragraph::m_contextual_spacing, &Paragraph::m_line_rule, &Paragraph::m_line,
          &Paragraph::m_line_multiplier, &Paragraph::m_start_indent, &Paragraph::m_end_indent,
          &Paragraph::m_text_indent, &Paragraph::m_justification, &Paragraph::m_bidi,
          &Paragraph::m_page_break_before, &Paragraph::m_snap_to_grid, &Paragraph::m_shading);
  // A stop at the same position is replaced whole. Clearing doesn't erase: a left stop at 720
  // followed by e_clear at 720 leaves one entry, e_clear.
  for (const auto& [position, tab_stop] : layer.m_tabs) into.m_tabs[position] = tab_stop;
  MergeBorders(into.m_borders, layer.m_borders);
  MergeFrameProperties(into.m_frame_props, layer.m_frame_props);
  MergeRunProperties(into.m_run_props, layer.m_run_props);
}

}  // namespace flx::OOXML
