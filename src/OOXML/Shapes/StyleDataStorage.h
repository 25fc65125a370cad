#pragma once
#include <optional>
#include <string_view>

#include "OOXML/Shapes/VMLParser.h"

namespace flx::OOXML {

// The style of a shape: where it lies, how large it is, and how text goes round it. Lengths are in twips, but
// those of a group's member are coordinates of the group. The words are part of the text that was read.
struct StyleDataStorage {
  StyleDataStorage() = default;
  StyleDataStorage(std::string_view style, VMLParser::BareNumber bare) { ReadStyle(style, bare); }
  // Keeps what the style doesn't tell.
  void ReadStyle(std::string_view style, VMLParser::BareNumber bare);

  bool IsHidden() const { return visibility == "hidden"; }
  // In the line, like a large letter.
  bool IsInline() const { return position.empty() || position == "static" || position == "relative"; }

  std::optional<double> width, height;
  // Of the page or another area, in tenths of a percent; 0 for a size that isn't relative.
  double width_percent = 0, height_percent = 0;
  std::string_view width_relative = "page", height_relative = "page";

  // Used in place of the lengths below, and in the same unit as the sizes above.
  std::optional<double> left_percent, top_percent;

  double left = 0, top = 0;
  double margin_left = 0, margin_top = 0, margin_right = 0, margin_bottom = 0;
  double wrap_distance_left = 180, wrap_distance_top = 0, wrap_distance_right = 180, wrap_distance_bottom = 0;
  // In degrees, clockwise.
  double rotation = 0;
  std::string_view flip;  // "x", "y" or both.

  std::string_view position = "static", visibility = "inherit", z_index = "0";
  std::string_view position_horizontal = "absolute", position_horizontal_relative = "text";
  std::string_view position_vertical = "absolute", position_vertical_relative = "text";
  std::string_view wrap_style = "square", text_anchor = "top";
  bool is_fit_to_text = false;  // Of a text box: it grows with its text.
};

}  // namespace flx::OOXML
