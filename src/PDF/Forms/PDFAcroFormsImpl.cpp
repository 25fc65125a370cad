/*
 * Searches and changes the tree of fields in the document itself: the pointers it hands out lead
 * to live nodes, not copies. Fields are found by climbing /Parent and widgets by walking /Kids,
 * where a name /T marks the border between one field and the next. To create a field, the deepest
 * node that already has the beginning of its name is looked up, in the tree or in a FieldNames
 * map. What is left of the name decides whether new levels are built or an existing field gets
 * another widget. A map learns of new nodes through Add.
 */
#include "PDF/Forms/PDFAcroFormsImpl.h"

#include <strings.h>

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "Filters/FilterReader.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Forms/FieldStyles.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Pages/Page.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::acroforms {

using SDF::Obj;
using SDF::SDFDoc;

// An /AcroForm that isn't a dictionary counts as none, so GetOrCreateFields puts a new form in its
// place.
Obj* GetAcroForm(const SDFDoc& doc) {
  Obj* const form = doc.GetRoot()->FindObj(SDF::e_AcroForm);
  return form && form->IsDict() ? form : nullptr;
}

bool HasDynamicXFA(const SDFDoc& doc) {
  const Obj* const form = GetAcroForm(doc);
  const Obj* const is_dynamic = doc.GetRoot()->FindObj("NeedsRendering");
  return form && form->FindObj(SDF::e_XFA) && is_dynamic && is_dynamic->IsBool() && is_dynamic->GetBool();
}

Obj* FindInForm(const Field& field, const SDF::Name& key) {
  const SDFDoc* const doc = SDF::Require(field.GetSDFObj()).GetDoc();
  const Obj* const form = doc ? GetAcroForm(*doc) : nullptr;
  return form ? form->FindObj(key) : nullptr;
}

Obj* FindInheritableAttribute(Obj*& node, const SDF::Name& key) {
  FLX_CHECK(node, "Field is not valid.");
  return FindInheritedAttributeHolder(node, key, node);
}

Obj* FindFieldNode(Obj* node) { return FindInheritableAttribute(node, SDF::e_T) ? node : nullptr; }

Obj* GetFieldNode(Obj* node) {
  if (Obj* const field = FindFieldNode(node)) return field;
  for (ParentChain chain(node); chain.GetNode(); chain.MoveUp()) node = chain.GetNode();
  // Throws for the key that is missing; where the way leads in a circle, that is the name.
  node->Get(SDF::e_Parent);
  return node->Get(SDF::e_T).Value();
}

// /FT is proof enough, whatever /Type says. Without it, a /Type other than Annot rules out fonts
// and pages, and /Count rules out a page tree node, which has /Kids as a field does.
bool IsFieldNode(const Obj& node) {
  if (!node.IsDict()) return false;
  if (node.FindObj(SDF::e_FT)) return true;
  const Obj* const type = node.FindObj(SDF::e_Type);
  return (!type || SDF::IsNamed(type, "Annot")) && !node.FindObj(SDF::e_Count) &&
         (node.FindObj(SDF::e_T) || node.FindObj(SDF::e_Kids) ||
          SDF::IsNamed(node.FindObj(SDF::e_Subtype), "Widget"));
}

bool HasNamedNode(const Obj* node) { return node->FindObj(SDF::e_T) || !IsTerminalFieldNode(node); }

bool IsTerminalFieldNode(const Obj* node) {
  FieldTreeWalk walk(node->FindObj(SDF::e_Kids));
  while (const Obj* const below = walk.Next()) {
    if (below->FindObj(SDF::e_T)) return false;
    walk.Enter();
  }
  return true;
}

StrayWidgets FindStrayWidgets(const SDFDoc& doc) {
  StrayWidgets found;
  const Obj* const form = GetAcroForm(doc);
  FieldTreeWalk walk(form ? form->FindObj(SDF::e_Fields) : nullptr);
  while (Obj* const node = walk.Next()) {
    const Obj* const name = node->FindObj(SDF::e_T);
    const Obj* const kids = name && Field(node).IsValid() ? SDF::FindArray(node, SDF::e_Kids) : nullptr;
    for (std::size_t i = 0; kids && i < kids->Size(); ++i) {
      const Obj* const kid = kids->GetAt(i);
      // The key is the widget's dictionary, not the reference in the list. A widget listed twice
      // stays with the first field, since emplace doesn't overwrite.
      if (kid->IsDict() && !kid->FindObj(SDF::e_Parent) && name->IsValueEqual(kid->FindObj(SDF::e_T)))
        found.emplace(kid->GetDirect(), node);
    }
    walk.Enter();
  }
  return found;
}

std::vector<Obj*> FindWidgets(Obj* node) {
  const Obj* const field = FindFieldNode(node);
  std::vector<Obj*> widgets;
  FieldTreeWalk walk((field ? field : node)->FindObj(SDF::e_Kids));
  while (Obj* const below = walk.Next()) {
    // A named node is a field of its own, so it is neither taken nor entered. An unnamed one is a
    // widget when there is nothing to enter.
    if (!below->FindObj(SDF::e_T) && !walk.Enter()) widgets.push_back(below);
  }
  // In damaged files a widget may be missing from the list of its parent.
  const bool is_unlisted =
      !node->FindObj(SDF::e_Kids) && std::count(widgets.begin(), widgets.end(), node) == 0;
  // If the field lists A and B, and C names that field as its /Parent, a call with C gives A, B
  // and C.
  if (widgets.empty() || is_unlisted) widgets.push_back(node);
  return widgets;
}

// --- Values and states

UString GetValueText(const Obj* value, std::size_t max_size) {
  if (!value || !value->IsStream()) return SDF::GetText(value);
  // The limit counts decoded bytes, so a small stream that unpacks to a great size gives no more
  // text than the caller asked for.
  const std::unique_ptr<Filters::Filter> data = value->GetDecodedStream();
  Filters::FilterReader reader(*data);
  std::string bytes;
  while (bytes.size() < max_size && reader.Peek() >= 0) bytes += static_cast<char>(reader.Get());
  return {bytes, UString::e_pdftext};
}

std::string_view GetStateName(const Obj* value) {
  if (value && value->IsString()) return {reinterpret_cast<const char*>(value->GetBuffer()), value->Size()};
  return value && value->IsName() ? value->GetName() : "";
}

bool IsOffStateName(const char* name) { return name && strcasecmp(name, "Off") == 0; }

const char* FindOnStateName(const Obj* widget) {
  const Obj* const states = SDF::FindDict(SDF::FindDict(widget, SDF::e_AP), SDF::e_N);
  if (!states) return nullptr;
  for (SDF::DictIterator state = states->DictBegin(); state != states->DictEnd(); ++state) {
    if (!IsOffStateName(state.Key().GetName())) return state.Key().GetName();
  }
  return nullptr;
}

// --- Finding fields by name

namespace {

bool HasPartialName(const Obj& node, const UString& part) {
  const Obj* const name = node.FindObj(SDF::e_T);
  return name && name->IsString() && SDF::GetText(name) == part;
}

// Others will refer to the node that is found, so it becomes an indirect object.
Obj* FindAmong(Obj* kids, const UString& part) {
  FieldTreeWalk walk(kids);
  while (const Obj* const node = walk.Next()) {
    if (HasPartialName(*node, part)) return walk.MakeIndirect();
    // A named node that doesn't match is skipped with all below it, whose names belong to a deeper
    // level. An unnamed one is no level of the name, so its kids are searched as if they were in
    // this list.
    if (!node->FindObj(SDF::e_T)) walk.Enter();
  }
  return nullptr;
}

// Each part of a name becomes a level of the tree, and the work on a field grows with their square.
void CheckPartCount(const UString& name) {
  constexpr std::ptrdiff_t max_parts = 256;
  FLX_CHECK(std::count(name.Units().begin(), name.Units().end(), u'.') < max_parts,
            "The name of the field has too many parts");
}

// Cuts the part before the first dot off.
UString TakePart(UString& name) {
  const std::u16string& units = name.Units();
  const std::size_t dot = units.find(u'.');
  // `units` refers to the text inside `name`, so the part must be copied before the next line
  // overwrites it. "a.b.c" gives "a" and leaves "b.c".
  UString part(units.substr(0, dot));
  name = UString(dot == std::u16string::npos ? std::u16string() : units.substr(dot + 1));
  return part;
}

}  // namespace

Obj* FindNodeByPartialName(Obj& node, const UString& part, bool skip_self) {
  if (!skip_self && node.FindObj(SDF::e_T)) return HasPartialName(node, part) ? &node : nullptr;
  return FindAmong(node.FindObj(SDF::e_Kids), part);
}

// If a.b exists and a.b.c is asked for, the result is b, with "c" as the remainder. When not even
// the first part exists the result is null, but the remainder has already lost that part, so the
// caller must go back to the full name.
Obj* FindDeepestExistingNode(const SDFDoc& doc, const UString& name, UString& remainder) {
  remainder = name;
  const UString head = TakePart(remainder);
  const Obj* const form = GetAcroForm(doc);
  if (!form) return nullptr;
  Obj* deepest = FindAmong(form->Get(SDF::e_Fields).Value(), head);
  while (deepest && !remainder.IsEmpty()) {
    UString rest = remainder;
    const UString part = TakePart(rest);
    Obj* const next = FindNodeByPartialName(*deepest, part, true);
    if (!next) break;
    deepest = next;
    remainder = rest;
  }
  return deepest;
}

FieldNames::FieldNames(const SDFDoc& doc) {
  const Obj* const form = GetAcroForm(doc);
  FieldTreeWalk walk(form ? form->FindObj(SDF::e_Fields) : nullptr);
  while (const Obj* const node = walk.Next()) {
    if (node->FindObj(SDF::e_T)) {
      Obj* const named = walk.MakeIndirect();
      m_nodes.emplace(Field(named).GetName().Units(), named);
    }
    walk.Enter();
  }
}

Obj* FieldNames::FindDeepest(const UString& name, UString& remainder) const {
  CheckPartCount(name);
  const std::u16string& units = name.Units();
  constexpr std::size_t npos = std::u16string::npos;
  std::size_t end = units.size();
  while (end != npos) {
    const auto found = m_nodes.find(units.substr(0, end));
    if (found != m_nodes.end()) {
      remainder = UString(end < units.size() ? units.substr(end + 1) : std::u16string());
      return found->second;
    }
    // `end` is the end of the name or the place of a dot, and the search for the next dot starts
    // one before it. For "a.b.c" it takes the values 5, 3 and 1, which look up "a.b.c", "a.b" and
    // "a". A find at 3 leaves "c".
    end = end > 0 ? units.rfind(u'.', end - 1) : npos;
  }
  return nullptr;
}

void FieldNames::Add(Obj* node) {
  for (ParentChain chain(node); chain.GetNode(); chain.MoveUp()) {
    // Overwrites an older entry: once a merged field has been split, its full name must lead to
    // the new node above the widget, not to the widget, which has lost its /T.
    if (chain.GetNode()->FindObj(SDF::e_T))
      m_nodes.insert_or_assign(Field(chain.GetNode()).GetName().Units(), chain.GetNode());
  }
}

bool FieldNames::IsTerminal(const Obj* node) {
  // Only a yes is stored. It takes a walk over all widgets, while a no ends at the first name
  // found.
  if (m_terminal_nodes.contains(node)) return true;
  if (!IsTerminalFieldNode(node)) return false;
  m_terminal_nodes.insert(node);
  return true;
}

// --- Creating fields

namespace {

const char* GetFieldTypeName(Field::Type type) {
  switch (type) {
    case Field::e_button:
    case Field::e_check:
    case Field::e_radio:
      return "Btn";
    case Field::e_text:
      return "Tx";
    case Field::e_choice:
      return "Ch";
    case Field::e_signature:
      return "Sig";
    case Field::e_unknown:
      break;
  }
  return nullptr;
}

Obj* CreateNode(Obj* parent, Obj& siblings, Obj* widget = nullptr) {
  Obj* const node = widget ? widget : siblings.GetDoc()->CreateIndirectDict();
  // A given widget may come from another field. Its old /Parent and /Kids would tie it to that
  // tree, and its old /FT or /V would hide those of its new field. Other entries, such as /DA,
  // stay.
  for (const SDF::StdName key : {SDF::e_Parent, SDF::e_Kids, SDF::e_T, SDF::e_FT, SDF::e_V, SDF::e_DV})
    node->Erase(key);
  if (parent) node->Put(SDF::e_Parent, SDF::GetReference(parent));
  siblings.PushBack(node);
  return node;
}

// The flags of a new button. Those above it are shared with other fields, so it gets its own.
void PutButtonFlags(Obj& node, Field::Type type) {
  if (type != Field::e_button && type != Field::e_check && type != Field::e_radio) return;
  constexpr std::uint32_t radio = 0x8000, s_pushbutton = 0x10000;
  // Needs the node's /Parent to be set already. If the nodes above give 0x8001, a check box gets
  // 0x1, a radio button 0x8001 and a push button 0x10001.
  const Obj* const inherited = Field(&node).FindInheritedAttribute(SDF::e_Ff);
  auto flags = static_cast<std::uint32_t>(inherited ? SDF::GetInteger(inherited) : 0);
  flags &= ~(radio | s_pushbutton);
  if (type == Field::e_button) flags |= s_pushbutton;
  if (type == Field::e_radio) flags |= radio;
  node.PutNumber(SDF::e_Ff, static_cast<std::int32_t>(flags));
}

// Fields with text need both. The operators go to the form or to a field, and the font always to the form.
void PutDefaultAppearance(Obj& form, Obj& owner) {
  // The operators call the font /Helv, so the form's resources must have an entry of that name;
  // one that exists is left as it is. Size 0 stands for automatic size.
  owner.PutString(SDF::e_DA, "/Helv 0 Tf 0 g");
  Obj& fonts = Annots::FindOrPutDict(Annots::FindOrPutDict(form, SDF::e_DR), SDF::e_Font);
  if (fonts.FindObj("Helv")) return;
  Obj* const font = form.GetDoc()->CreateIndirectDict();
  font->PutName(SDF::e_Type, SDF::e_Font);
  font->PutName(SDF::e_Subtype, SDF::e_Type1);
  font->PutName(SDF::e_BaseFont, SDF::e_Helvetica);
  font->PutName(SDF::e_Encoding, SDF::e_WinAnsiEncoding);
  fonts.Put("Helv", font);
}

Obj* GetOrCreateFields(SDFDoc& doc) {
  if (const Obj* const form = GetAcroForm(doc)) return form->Get(SDF::e_Fields).Value();
  Obj* const form = doc.CreateIndirectDict();
  Obj* const fields = doc.CreateIndirectArray();
  form->Put(SDF::e_Fields, fields);
  doc.GetRoot()->Put(SDF::e_AcroForm, form);
  return fields;
}

}  // namespace

Obj* CreateFieldNodes(Obj& root, const UString& name, Field::Type type, Obj* widget) {
  if (name.IsEmpty()) return &root;
  const char* const ft = GetFieldTypeName(type);
  FLX_CHECK(ft, "Unknown field type");
  CheckPartCount(name);
  Obj* node = root.IsArray() ? nullptr : &root;
  Obj* siblings = &root;
  UString rest = name;
  // For "a.b" the count goes from 1 to 0: the first round makes a, the second puts b among its
  // kids. The last level alone takes the widget, and after the loop the type.
  for (std::ptrdiff_t dots = std::count(name.Units().begin(), name.Units().end(), u'.'); dots >= 0; --dots) {
    if (node)
      siblings = node->FindObj(SDF::e_Kids) ? node->FindObj(SDF::e_Kids) : node->PutArray(SDF::e_Kids);
    node = CreateNode(node, *siblings, dots == 0 ? widget : nullptr);
    node->PutText(SDF::e_T, TakePart(rest));
  }
  node->PutName(SDF::e_FT, ft);
  PutButtonFlags(*node, type);
  return node;
}

Obj* SplitMergedFieldNode(Obj& merged, Obj& container) {
  const bool is_nested = container.IsDict();
  Obj& siblings = is_nested ? *container.Get(SDF::e_Kids).Value() : container;
  std::size_t place = 0;
  while (place < siblings.Size() && !siblings.GetAt(place)->IsEqual(&merged)) ++place;
  // The merged dictionary stays the widget and the field becomes a new object, so references to
  // the widget from elsewhere, such as a page's /Annots, still lead to it.
  Obj* const widget =
      place < siblings.Size() ? SDF::MakeElementIndirect(siblings, place) : SDF::GetReference(&merged);
  Obj* const field = merged.GetDoc()->CreateIndirectDict();
  if (is_nested) field->Put(SDF::e_Parent, SDF::GetReference(&container));
  if (place < siblings.Size()) {
    siblings.Replace(place, field);
  } else {
    siblings.PushBack(field);
  }
  field->PutArray(SDF::e_Kids)->PushBack(widget);
  widget->Put(SDF::e_Parent, field);
  // The value too, or the field would lose it to one of its widgets.
  for (const char* const key : s_field_keys) {
    // Copied before it is erased, as the widget holds the sole original. What isn't among the
    // keys, such as /Rect and /AP, stays with the widget.
    if (const Obj* const value = widget->FindObj(key)) field->PutClone(key, value);
    widget->Erase(key);
  }
  return field;
}

namespace {

// Adds a widget to a field that exists. None is made for a field without widgets, which can be one itself.
Obj* AddWidget(SDFDoc& doc, Obj* field, Obj* widget, bool& split) {
  // With /Kids, the widget just joins them. Without, a /Subtype means that the field is merged
  // with a widget and has to be split first. A field with neither takes a given widget into a new
  // /Kids; if none is given, the field itself is returned.
  if (!field->FindObj(SDF::e_Kids)) {
    if (field->FindObj(SDF::e_Subtype)) {
      Obj* const parent = field->FindObj(SDF::e_Parent);
      field = SplitMergedFieldNode(*field, parent ? *parent : *GetOrCreateFields(doc));
      split = true;
    } else if (widget) {
      field->PutArray(SDF::e_Kids);
    } else {
      return field;
    }
  }
  return CreateNode(field, *field->Get(SDF::e_Kids).Value(), widget);
}

}  // namespace

Field InteractiveFieldCreate(SDFDoc& doc, const UString& name, Field::Type type, bool& split, Obj* widget,
                             FieldNames* names) {
  split = false;
  UString remainder;
  Obj* const root =
      names ? names->FindDeepest(name, remainder) : FindDeepestExistingNode(doc, name, remainder);
  Obj* node;
  // Asked before GetOrCreateFields can make a form, because the choice of the default appearance
  // below depends on whether there was one.
  const bool has_form = GetAcroForm(doc) != nullptr;
  const auto is_terminal = [names](const Obj* field) {
    return names ? names->IsTerminal(field) : IsTerminalFieldNode(field);
  };
  if (!root) {
    node = CreateFieldNodes(*GetOrCreateFields(doc), name, type, widget);
  } else if (!remainder.IsEmpty()) {
    // What lies below a terminal field is widgets, so no a.b can be made while a is one. The check
    // further down is the reverse: a field with named nodes below takes no widget.
    FLX_CHECK(!is_terminal(root), "An existing field of the same type already has this name");
    node = CreateFieldNodes(*root, remainder, type, widget);
  } else {
    FLX_CHECK(is_terminal(root), "An existing field of the same type already has this name");
    const Field existing(root);
    FLX_CHECK(type == existing.GetType(), "An existing field with the same name has a differet type");
    node = AddWidget(doc, root, widget, split);
  }
  // An imported widget brings its own.
  const bool is_new = !root || !remainder.IsEmpty();
  // In a new form the operators go to the form, where later fields inherit them. In one that
  // existed they go to the new field, and only if it finds none, so other fields keep their look.
  if (!widget && !has_form) {
    PutDefaultAppearance(*GetAcroForm(doc), *GetAcroForm(doc));
  } else if (!widget && is_new && type != Field::e_signature && !FindDefaultAppearance(Field(node))) {
    PutDefaultAppearance(*GetAcroForm(doc), *node);
  }
  if (names) names->Add(node);
  return Field(node);
}

Field InteractiveFieldCreate(SDFDoc& doc, const UString& name, Field::Type type) {
  // For an empty name CreateFieldNodes returns its root, which would be the /Fields array and not
  // a field.
  FLX_CHECK(!name.IsEmpty(), "A field needs a name");
  bool split;
  return InteractiveFieldCreate(doc, name, type, split);
}

}  // namespace flx::PDF::acroforms
