#pragma once

namespace flx::PDF {
class Field;

// The normal appearances of buttons, drawn from the /MK of their widgets.
namespace acroforms {
class FieldStyles;

// A button without colours and caption keeps what it has, and so does one that shows an icon.
void RefreshPushButtonAppearance(const Field& field, FieldStyles& styles);
// Of a check box or radio button.
void RefreshCheckAppearance(const Field& field, bool active_state_only);
// Lets the widget show the field's value, unless it is in a state that it has, or off.
void UpdateCheckState(const Field& field);

}  // namespace acroforms
}  // namespace flx::PDF
