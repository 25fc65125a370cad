#pragma once
#include "Common/SimpleEnumMapper.h"

namespace flx::PDF {

// What the pointer does in a viewer. SimpleEnumMapper gives the names that users see.
enum class ToolMode : int {
  e_custom,
  e_pan,
  e_text_rect_select,
  e_text_struct_select,
  e_zoom_in,
  e_zoom_out,
  e_annot_edit,
  e_line,
  e_arrow,
  e_rectangle,
  e_oval,
  e_freehand,
  e_note,
  e_stamp,
  e_highlight,
  e_underline,
  e_cross_out,
  e_squiggly,
  e_text_box,
  e_callout,
  e_polygon,
  e_polyline,
  e_file_attachment,
  e_sound,
  e_movie,
  e_caret,
  e_redaction,
  e_text_field,
  e_check_box,
  e_radio_button,
  e_list_box,
  e_combo_box,
  e_button,
  e_link,
  e_typewriter,
};

}  // namespace flx::PDF

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::ToolMode>();
