/*
 * Pairs the number of each tool mode with the text shown for it, in a table that is built at
 * compile time and handed out as a view.
 */
#include "PDF/View/Interaction/ToolMode.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::ToolMode>() {
  using enum PDF::ToolMode;
  // Static, because the span that is returned doesn't own the entries and would dangle if they
  // went with the call. The compiler doesn't notice a mode that has no entry, so a new enumerator
  // needs a line here by hand.
  static constexpr EnumName names[] = {
      {int(e_custom), "Custom tool"},
      {int(e_pan), "Pan"},
      {int(e_text_rect_select), "Text Select by Rectangle"},
      {int(e_text_struct_select), "Text Select by Structure"},
      {int(e_zoom_in), "Zoom In"},
      {int(e_zoom_out), "Zoom Out"},
      {int(e_annot_edit), "Annotation Edit"},
      {int(e_line), "Line"},
      {int(e_arrow), "Arrow"},
      {int(e_rectangle), "Rectangle"},
      {int(e_oval), "Oval"},
      {int(e_freehand), "Freehand Drawing"},
      {int(e_note), "Note"},
      {int(e_stamp), "Stamp"},
      {int(e_highlight), "Highlight"},
      {int(e_underline), "Underline"},
      {int(e_cross_out), "Cross out"},
      {int(e_squiggly), "Squiggly Underline"},
      {int(e_text_box), "Text Box"},
      {int(e_callout), "Callout Text Box"},
      {int(e_polygon), "Polygon"},
      {int(e_polyline), "Polyline"},
      {int(e_file_attachment), "File Attachment"},
      {int(e_sound), "Sound"},
      {int(e_movie), "Movie"},
      {int(e_caret), "Caret"},
      {int(e_redaction), "Redaction"},
      {int(e_text_field), "Text Field"},
      {int(e_check_box), "Check Box"},
      {int(e_radio_button), "Radio Button"},
      {int(e_list_box), "List Box"},
      {int(e_combo_box), "Combo Box"},
      {int(e_button), "Button"},
      {int(e_link), "Link"},
      {int(e_typewriter), "Typewriter"},
  };
  return names;
}
