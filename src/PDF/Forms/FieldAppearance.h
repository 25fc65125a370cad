#pragma once
#include <optional>

#include "PDF/Forms/Field.h"
#include "PDF/Forms/FieldStyles.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"

namespace flx::PDF::acroforms {

// Draws widgets of one document, and keeps the fonts that it has found on the way: use one for all fields of
// an operation, but not beyond the next save. Leaves that are no widgets, or have no type, are passed over. A
// widget that can't be drawn throws, and keeps the appearance it had.
class FieldRefresher {
public:
  // A check box or radio button gets both its states, unless only the active one is asked for.
  void RefreshWidget(const Field& widget, bool active_state_only = false);
  // Sets the value, which may be null, and draws only the widgets that don't show it: check boxes and radio
  // buttons keep their artwork. Push buttons and signatures stay as they are.
  void SetValue(Field field, const SDF::Obj* value);
  // Only a widget of a text or choice field that has no appearance.
  void DrawIfMissing(const Field& widget);

  // Otherwise the XFA form goes at the first change, since viewers would show its stale values.
  void KeepXFA() { m_keeps_xfa = true; }
  // Push buttons that have an appearance keep it. Others do so anyway, if viewers can place it.
  void KeepArtwork() { m_keeps_artwork = true; }

private:
  void RemoveXFA(const Field& field) const;
  // Else the field that lists a stray widget would keep its old value.
  void PassValueOn(const Field& widget);

  FieldStyles m_styles;
  // Found at the first value.
  std::optional<StrayWidgets> m_stray_widgets;
  bool m_keeps_xfa = false;
  bool m_keeps_artwork = false;
};

}  // namespace flx::PDF::acroforms
