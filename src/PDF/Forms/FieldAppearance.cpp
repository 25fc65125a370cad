/*
 * Redraws the widgets of form fields and stores new values, with the field's type deciding which
 * drawing routine runs. Setting a value first notes what each widget holds, then stores the value,
 * hands it on to a field that lists a stray widget, and redraws where the notes differ or a button
 * has no on state. The two functions at the end each make their own refresher, so what it finds is
 * shared within one call only.
 */
#include "PDF/Forms/FieldAppearance.h"

#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Forms/ButtonAppearance.h"
#include "PDF/Forms/TextAppearance.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {
namespace acroforms {

using SDF::Obj;

namespace {

bool IsWidget(const Field& field) { return field.IsValid() && field.IsMergedWithWidget(); }
bool ShowsText(Field::Type type) { return type == Field::e_text || type == Field::e_choice; }
bool HasStates(Field::Type type) { return type == Field::e_check || type == Field::e_radio; }

// The same for all ways to store one value.
std::vector<UString> DescribeValue(const Obj* value) {
  if (value && value->IsName()) return {UString(value->GetName(), -1, UString::e_bytes)};
  if (!value || !value->IsArray()) return {GetValueText(value)};
  std::vector<UString> texts;
  for (std::size_t i = 0; i < value->Size(); ++i) texts.push_back(SDF::GetText(value->GetAt(i)));
  return texts;
}

}  // namespace

void FieldRefresher::RefreshWidget(const Field& widget, bool active_state_only) {
  if (!IsWidget(widget)) return;
  const Field::Type type = widget.GetType();
  const bool keeps_artwork = m_keeps_artwork && widget.GetSDFObj()->FindObj(SDF::e_AP);
  if (type == Field::e_button && !keeps_artwork) RefreshPushButtonAppearance(widget, m_styles);
  if (ShowsText(type)) RefreshTextAppearance(widget, m_styles);
  if (HasStates(type)) {
    RefreshCheckAppearance(widget, active_state_only);
    UpdateCheckState(widget);
  }
  // Reached only if drawing didn't throw, so a failed widget leaves the XFA entry alone. Types
  // that draw nothing, such as signatures, get here too.
  RemoveXFA(widget);
}

void FieldRefresher::SetValue(Field field, const Obj* value) {
  const Field::Type type = field.IsValid() ? field.GetType() : Field::e_unknown;
  if (!ShowsText(type) && !HasStates(type)) return;
  // Widgets may have values of their own until now.
  std::vector<std::pair<Field, std::vector<UString>>> old_values;
  // Must come before the value is stored: a widget that inherits its value would otherwise report
  // the new one, and no change would be found.
  for (Obj* const widget : FindWidgets(field.GetSDFObj()))
    old_values.emplace_back(widget, DescribeValue(Field(widget).GetValue()));
  field.SetValue(value);
  PassValueOn(field);

  // Read back instead of using the argument, since null lets the default value hold: with old
  // value A and default B, null gives B and the widgets are redrawn.
  const std::vector<UString> new_value = DescribeValue(field.GetValue());
  for (const auto& [widget, old_value] : old_values) {
    const bool has_changed = old_value != new_value;
    if (has_changed) RemoveXFA(widget);
    if (HasStates(type) ? !FindOnStateName(widget.GetSDFObj()) : has_changed) RefreshWidget(widget);
    DrawIfMissing(widget);
  }
}

void FieldRefresher::PassValueOn(const Field& widget) {
  const Obj& node = *widget.GetSDFObj();
  if (!m_stray_widgets) m_stray_widgets = FindStrayWidgets(*node.GetDoc());
  const auto found = m_stray_widgets->find(node.GetDirect());
  if (found == m_stray_widgets->end()) return;
  const Obj* const value = node.FindObj(SDF::e_V);
  const Obj* const old_value = found->second->FindObj(SDF::e_V);
  // Null on both sides counts as equal. If only the listed field has a value, null is passed on
  // and removes it.
  if (value ? !value->IsValueEqual(old_value) : old_value != nullptr) Field(found->second).SetValue(value);
}

void FieldRefresher::DrawIfMissing(const Field& widget) {
  if (IsWidget(widget) && ShowsText(widget.GetType()) && !FindTextAppearance(*widget.GetSDFObj()))
    RefreshWidget(widget);
}

void FieldRefresher::RemoveXFA(const Field& field) const {
  const SDF::SDFDoc& doc = *field.GetSDFObj()->GetDoc();
  Obj* const form = GetAcroForm(doc);
  if (!m_keeps_xfa && form && !HasDynamicXFA(doc)) form->Erase(SDF::e_XFA);
}

}  // namespace acroforms

void Field::RefreshAppearance() {
  if (!IsValid()) return;
  acroforms::FieldRefresher refresher;
  for (SDF::Obj* const widget : acroforms::FindWidgets(mp_leaf_node)) refresher.RefreshWidget(Field(widget));
}

void Annots::Widget::RefreshAppearanceImpl() {
  acroforms::FieldRefresher().RefreshWidget(GetField(), m_current_state_only);
}

}  // namespace flx::PDF
