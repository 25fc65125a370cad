#pragma once
#include <string_view>

#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF {
class ElementBuilder;
class ElementWriter;
class Field;

namespace acroforms {
class FieldStyles;

// Where the text of a widget goes, as its reader sees it.
struct FieldBox {
  double width, height;
  // What the border style claims on each side, and how much of that is painted.
  double border, painted_border;
  // To the space of the content that is being written.
  Common::Matrix2D transform;
};

// Writes the value of a text field or a combo box, or the options of a list box, between "q" and "Q". Nothing
// when there is no text.
void WriteFieldContent(const Field& field, const FieldBox& box, FieldStyles& styles, ElementBuilder& builder,
                       ElementWriter& writer);

// Whether the box shows all of the value. That of a password field and the options of a list count as shown.
bool ShowsWholeValue(const Field& field, const FieldBox& box, FieldStyles& styles);

}  // namespace acroforms
}  // namespace flx::PDF
