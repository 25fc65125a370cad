/*
 * Moves a form field to another full name in the field tree of its document. Rename notes where
 * the node stands and checks the request; then the node either becomes a field of its own under
 * the new name or hands its widgets to the field that already has it. The old place is cleared
 * last, along with parents that this leaves empty. The checks come before the first change to the
 * tree.
 */
#include "Common/Exception.h"
#include "PDF/Forms/Field.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Dict.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Where a node stands among its siblings: at their end when it is missing.
struct Place {
  explicit Place(const Obj& node) : parent(SDF::FindDict(&node, SDF::e_Parent)) {
    siblings = parent ? SDF::FindArray(parent, SDF::e_Kids)
                      : SDF::FindArray(acroforms::GetAcroForm(*node.GetDoc()), SDF::e_Fields);
    while (index < CountSiblings() && !siblings->GetAt(index)->IsEqual(&node)) ++index;
  }
  std::size_t CountSiblings() const { return siblings ? siblings->Size() : 0; }

  Obj* parent;
  Obj* siblings;
  std::size_t index = 0;
};

// Fields that are left empty go too.
void Vacate(Place place) {
  // An index at the end, for a node that its siblings don't list, erases nothing. If c is the only
  // kid of b, and b the only kid of a, then c, b and a go in turn.
  while (place.index < place.CountSiblings()) {
    place.siblings->EraseAt(place.index);
    if (!place.parent || place.CountSiblings() > 0) return;
    place = Place(*place.parent);
  }
}

void Attach(Obj& node, const UString& name, Field::Type type) {
  bool split = false;
  acroforms::InteractiveFieldCreate(*node.GetDoc(), name, type, split, &node);
}

void BecomeField(const Field& field, const UString& name) {
  Obj& node = *field.GetSDFObj();
  // Cloned before Attach, because what the node inherits is found through its old parents.
  SDF::Dict kept;
  for (const char* const key : {"Ff", "AA", "DA", "Q", "Opt", "MaxLen", "I", "V", "DV"}) {
    if (const Obj* const value = field.FindInheritedAttribute(key)) kept.PutClone(key, value);
  }
  if (const Obj* const kids = node.FindObj(SDF::e_Kids)) kept.PutClone(SDF::e_Kids, kids);
  Attach(node, name, field.GetType());
  for (auto entry = kept.DictBegin(); entry != kept.DictEnd(); ++entry)
    node.PutClone(entry.Key(), entry.Value());
}

// Returns the first widget that has moved.
Obj* JoinField(const Field& field, const UString& name) {
  // Collected before the first one is attached, so that the walk doesn't run over a tree that is
  // changing.
  std::vector<Obj*> widgets;
  acroforms::FieldTreeWalk walk(field.GetSDFObj()->FindObj(SDF::e_Kids));
  while (walk.Next()) {
    if (!walk.Enter()) widgets.push_back(walk.MakeIndirect());
  }
  // Without kids, the node is field and widget in one.
  if (widgets.empty()) widgets.push_back(field.GetSDFObj());

  const Field::Type type = field.GetType();
  const Obj* const old_value = field.FindInheritedAttribute(SDF::e_V);
  // A copy, as the loop below erases keys from nodes that may hold the original.
  const SDF::OwnedValue value(old_value ? old_value->Clone() : nullptr);
  for (Obj* const widget : widgets) {
    Attach(*widget, name, type);
    for (const char* const key : acroforms::s_field_keys) widget->Erase(key);
  }
  Field joined(widgets[0]);
  const Obj* const joined_value = joined.FindInheritedAttribute(SDF::e_V);
  // A value that the existing field has wins over that of the field that joins it.
  joined.SetValue(joined_value ? joined_value : value.get());
  return widgets[0];
}

}  // namespace

void Field::Rename(const UString& name) {
  FLX_CHECK(mp_leaf_node && mp_leaf_node->IsIndirect(), "corrupt forms");
  const UString old_name = GetName();
  if (name == old_name) return;
  FLX_CHECK(!name.IsEmpty(), "A field needs a name");
  // Must precede the move, since Place finds the siblings through the node's present parent.
  const Place old_place(*mp_leaf_node);
  const std::size_t i = old_place.index, sz = old_place.CountSiblings();
  FLX_CHECK(i!=sz, "corrupt forms");

  UString remainder;
  const bool joins =
      acroforms::FindDeepestExistingNode(*mp_leaf_node->GetDoc(), name, remainder) && remainder.IsEmpty();
  // Renaming "a.b" to "a.b.c" would hang the field below itself.
  const bool is_below_itself = name.Units().starts_with(old_name.Units() + u'.');
  // A node with fields below it can't join, as only widgets are handed over.
  const bool is_conflict = is_below_itself || (joins && !acroforms::IsTerminalFieldNode(mp_leaf_node));
  FLX_CHECK(!is_conflict, "An existing field of the same type already has this name");

  if (joins) {
    *this = Field(JoinField(*this, name));
  } else {
    BecomeField(*this, name);
  }
  Vacate(old_place);
}

}  // namespace flx::PDF
