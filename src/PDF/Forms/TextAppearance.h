#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Field;

namespace acroforms {
class FieldStyles;

// The normal appearance of a text or choice field's widget. Null unless it is a stream.
SDF::Obj* FindTextAppearance(const SDF::Obj& widget);
// Gives such a widget a new one. Of an old one that still fits, only the marked content /Tx is replaced; else
// background and border are drawn as /MK asks. Does nothing without a rectangle.
void RefreshTextAppearance(const Field& field, FieldStyles& styles);
// Whether that shows all of the value.
bool FitsTextAppearance(const Field& field, FieldStyles& styles);

}  // namespace acroforms
}  // namespace flx::PDF
