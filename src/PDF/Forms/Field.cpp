/*
 * Reads and changes a form field through one node of its tree, which may be the field's own
 * dictionary or a widget below it. Lookups begin at that node and go up through its parents. Most
 * writes go to the field's node, and several also erase copies in the unnamed nodes below, which
 * would hide the new entry. The text and bool setters turn their input into an object and end in
 * SetValue(const Obj*), which also updates signatures, rich text, widget states and the selection.
 * Rename moves the node, or its widgets, to another place in the tree.
 */
#include "PDF/Forms/Field.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <unordered_map>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Base/Rect.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/SignatureHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Values.h"

namespace flx {

template <>
std::span<const EnumName> EnumNames<PDF::Field::Type>() {
  using PDF::Field;
  static constexpr EnumName names[] = {
      {Field::e_button, "Button"},   {Field::e_check, "CheckBox"}, {Field::e_radio, "RadioButton"},
      {Field::e_text, "TextField"},  {Field::e_choice, "Choice"},  {Field::e_signature, "Signature"},
      {Field::e_unknown, "Unknown"},
  };
  return names;
}

}  // namespace flx

namespace flx::PDF {

using acroforms::FieldTreeWalk;
using acroforms::FindInheritableAttribute;
using acroforms::GetFieldNode;
using SDF::Obj;

namespace {

std::vector<std::uint8_t> ToPDFText(const UString& text) {
  std::vector<std::uint8_t> bytes(text.ConvertToPDFText(nullptr, 0));
  text.ConvertToPDFText(bytes.data(), bytes.size());
  return bytes;
}

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [lower](char x, char y) { return lower(x) == lower(y); });
}

bool IsOff(const Obj& name) { return acroforms::IsOffStateName(name.GetName()); }

// The unnamed nodes below the field, and those on the way up from a leaf that it may fail to list.
template <class Action>
void ForEachUnnamedNode(Obj* leaf, const Obj* field, const Action& action) {
  // The field has to be the leaf or a node above it. The action may meet a node twice, on the way
  // up and again in the walk, so it has to bear repetition, as erasing does. It must leave /Parent
  // alone, which is read after it.
  for (; leaf != field; leaf = leaf->Get(SDF::e_Parent).Value()) action(*leaf);
  FieldTreeWalk walk(field->FindObj(SDF::e_Kids));
  while (Obj* const node = walk.Next()) {
    // A named node is a field of its own: it is neither changed nor entered. The comparison with
    // the field itself stops a walk that leads back to it.
    if (node->FindObj(SDF::e_T) || node->IsEqual(field)) continue;
    action(*node);
    walk.Enter();
  }
}

// An option is a string, or a pair of the string it exports and the one it displays. Null for other objects.
const Obj* GetOptionString(const Obj& option, std::size_t index) {
  // An array with fewer than two elements is no pair; it stands for itself and, not being a
  // string, gives null.
  const Obj* const text = option.IsArray() && option.Size() > 1 ? option.GetAt(index) : &option;
  return text->IsString() ? text : nullptr;
}
const Obj* GetExportString(const Obj& option) { return GetOptionString(option, 0); }
const Obj* GetDisplayString(const Obj& option) { return GetOptionString(option, 1); }

// Finds the options that values stand for.
class OptionIndex {
public:
  explicit OptionIndex(const Obj* options) : mp_options(options) {
    if (!options || !options->IsArray()) return;
    // Exported strings go in before displayed ones, and try_emplace keeps the first index of a
    // text. With the options [(1)(One)] and [(2)(1)], the text 1 finds index 0, although it is the
    // second option that displays it.
    for (const auto get_string : {GetExportString, GetDisplayString}) {
      for (std::size_t i = 0; i < options->Size(); ++i) {
        if (const Obj* const text = get_string(*options->GetAt(i)))
          m_indices.try_emplace(SDF::GetText(text).Units(), static_cast<std::int32_t>(i));
      }
    }
  }

  std::int32_t Find(const Obj* value) const {
    if (!value || !value->IsString()) return -1;
    const auto found = m_indices.find(SDF::GetText(value).Units());
    return found == m_indices.end() ? -1 : found->second;
  }
  UString GetDisplayText(const Obj* value) const {
    const std::int32_t index = Find(value);
    // A value that isn't among the options displays as its own text.
    const Obj* const text = index < 0 ? nullptr : GetDisplayString(*mp_options->GetAt(index));
    return SDF::GetText(text ? text : value);
  }

private:
  const Obj* mp_options;
  std::unordered_map<std::u16string, std::int32_t> m_indices;
};

}  // namespace

Obj* Field::FindInheritedAttribute(const SDF::Name& key) const {
  Obj* node = mp_leaf_node;
  return FindInheritableAttribute(node, key);
}

bool Field::IsValid() const { return SDF::Exists(mp_leaf_node) && FindInheritedAttribute(SDF::e_FT); }

Field::Type Field::GetType() const {
  const Obj* const o = FindInheritedAttribute(SDF::e_FT);
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(o != NULL, "Required field attribute (/FT) not found");
  const std::string_view type = o->GetName();
  if (type == "Btn") {
    constexpr std::int32_t radio = 0x8000, s_pushbutton = 0x10000;
    const Obj* const ff = FindInheritedAttribute(SDF::e_Ff);
    const auto flags = ff ? SDF::GetInteger(ff) : 0;
    // Tested first, so a field with both bits set counts as a push button.
    if (flags & s_pushbutton) return e_button;
    return flags & radio ? e_radio : e_check;
  }
  if (type == "Tx") return e_text;
  if (type == "Ch") return e_choice;
  if (type == "Sig") return e_signature;
  return e_unknown;
}

// Collects the partial names from the leaf up and joins them from the root down: a widget without
// /T, under b, under a, gives "a.b".
UString Field::GetName() const {
  if (!FindInheritedAttribute(SDF::e_T)) return {};
  std::vector<UString> parts;
  for (ParentChain chain(mp_leaf_node); chain.GetNode(); chain.MoveUp()) {
    if (const Obj* const part = chain.GetNode()->FindObj(SDF::e_T)) parts.push_back(SDF::GetText(part));
  }
  std::u16string name;
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    if (part != parts.rbegin()) name += u'.';
    name += part->Units();
  }
  return UString(std::move(name));
}

// The nearest /T, so an unnamed widget answers with the name of its field.
UString Field::GetPartialName() const { return SDF::GetText(FindInheritedAttribute(SDF::e_T)); }

// --- Widgets

bool Field::IsMergedWithWidget() const {
  return SDF::IsNamed(SDF::Require(mp_leaf_node).FindObj(SDF::e_Subtype), "Widget");
}

std::set<Obj*> Field::CollectWidgets() const {
  // An invalid field has no widgets here, where GetType would throw. The set sorts by address, so
  // the order of the vector is lost.
  if (!IsValid()) return {};
  const std::vector<Obj*> widgets = acroforms::FindWidgets(mp_leaf_node);
  return {widgets.begin(), widgets.end()};
}

void Field::EraseAppearance() {
  for (Obj* const widget : CollectWidgets()) widget->Erase(SDF::e_AP);
}

Rect Field::GetUpdateRect() const {
  const auto get_rect = [](const Obj& widget) {
    Rect rect(widget.FindObj(SDF::e_Rect));
    rect.Normalize();
    return rect;
  };
  const Rect own = get_rect(SDF::Require(mp_leaf_node));
  Rect all(own.x1, own.y1, own.x2, own.y2);
  // Starts at the field, not at the leaf, so that a widget also gets the rectangles of its
  // siblings.
  FieldTreeWalk walk(GetFieldNode(mp_leaf_node)->FindObj(SDF::e_Kids));
  while (const Obj* const node = walk.Next()) {
    if (!walk.Enter()) all.Unite(get_rect(*node));
  }
  return all;
}

// --- Value

Obj* Field::GetValue() const {
  // A /V from far up the tree beats a /DV in the leaf itself.
  Obj* const value = FindInheritedAttribute(SDF::e_V);
  return value ? value : FindInheritedAttribute(SDF::e_DV);
}

UString Field::GetValueAsString() const { return ValueAsString(GetValue()); }
UString Field::GetDefaultValueAsString() const { return ValueAsString(FindInheritedAttribute(SDF::e_DV)); }

UString Field::ValueAsString(const Obj* value) const {
  // Asked before the test for null, so a field without /FT throws even when it has no value.
  const Type type = GetType();
  if (!value) return {};
  if (type == e_check || type == e_radio)
    return UString(value->IsName() ? value->GetName() : "Off", -1, UString::e_bytes);
  if (type == e_text) return acroforms::GetValueText(value);
  if (type != e_choice) return {};
  const OptionIndex options(GetOptArray());
  if (!value->IsArray()) return options.GetDisplayText(value);
  std::u16string text;
  for (std::size_t i = 0; i < value->Size(); ++i) {
    if (i > 0) text += u'\n';
    text += options.GetDisplayText(value->GetAt(i)).Units();
  }
  return UString(std::move(text));
}

bool Field::GetValueAsBool() const {
  const Type type = GetType();
  const bool has_states = type == e_check || type == e_radio;
  // Taken from the leaf alone: each widget of a group has a state of its own, while they share the
  // value.
  const Obj* const state = has_states ? mp_leaf_node->FindObj(SDF::e_AS) : nullptr;
  const Obj* const value = state ? state : GetValue();
  if (!value) return false;
  if (has_states) return value->IsName() && !IsOff(*value);
  if (value->IsName()) return !IsOff(*value) && !EqualsIgnoringCase(value->GetName(), "False");
  if (!value->IsString()) return true;
  const std::string_view text = acroforms::GetStateName(value);
  // Also "F" and the like.
  const auto begins = [text](std::string_view word) {
    return EqualsIgnoringCase(word.substr(0, text.size()), text);
  };
  // The lambda compares as much of the word as the text has: F, fal and an empty text count as
  // false, while On and Falsehood count as true.
  return !begins("False") && !begins("Off");
}

namespace {

// The state of a check box or radio button that a text string stands for.
std::string ChooseState(Obj* leaf, const Obj* options, std::span<const std::uint8_t> bytes) {
  const std::string text(bytes.begin(), bytes.end());
  // Names are mostly in UTF-8.
  const UString decoded(text, UString::e_pdftext);
  const std::string utf8 = decoded.ConvertToUtf8();
  const std::vector<Obj*> widgets = acroforms::FindWidgets(leaf);
  // Names of states win over options, and options over words such as Yes. With a single widget
  // whose state is A and no options, "A" matches by name, "yes" gives A as a word, and an unknown
  // "B" stays B, which later turns the widget off.
  for (const Obj* const widget : widgets) {
    const char* const state = acroforms::FindOnStateName(widget);
    if (state && (state == text || state == utf8)) return state;
  }
  // The options are what the widgets export, in their order.
  for (std::size_t i = 0; options && i < std::min(options->Size(), widgets.size()); ++i) {
    const char* const state = acroforms::FindOnStateName(widgets[i]);
    if (state && options->GetAt(i)->IsString() && SDF::GetText(options->GetAt(i)) == decoded) return state;
  }
  for (const char* const word : {"True", "Yes", "On"}) {
    if (EqualsIgnoringCase(text, word))
      return Field::GetOnStateName(leaf->FindObj(SDF::e_Kids) ? widgets[0] : leaf);
  }
  return text.empty() || acroforms::IsOffStateName(text.c_str()) ? "Off" : text;
}

}  // namespace

// What the text stands for in a field of this type. Null for those that take no text.
std::unique_ptr<Obj> Field::MakeValue(std::span<const std::uint8_t> bytes) const {
  const Type type = GetType();
  if (type == e_text || type == e_choice) return std::make_unique<SDF::Str>(bytes);
  if (type != e_check && type != e_radio) return nullptr;
  return std::make_unique<SDF::Name>(ChooseState(mp_leaf_node, GetOptArray(), bytes));
}

void Field::SetValue(const UString& text) { SetValue(std::span<const std::uint8_t>(ToPDFText(text))); }

void Field::SetValue(std::span<const std::uint8_t> bytes) {
  // For push buttons and signatures MakeValue returns null, and the call changes nothing.
  if (const std::unique_ptr<Obj> value = MakeValue(bytes)) SetValue(value.get());
}

// Goes through the text overload, so a text field gets the word Yes or Off, and a push button
// stays as it is. A group is turned on by the state of its first widget.
void Field::SetValueAsBool(bool value) {
  const Type type = GetType();
  std::string_view state = value ? "Yes" : "Off";
  if (value && (type == e_check || type == e_radio))
    state = GetOnStateName(mp_leaf_node->FindObj(SDF::e_Kids) ? acroforms::FindWidgets(mp_leaf_node)[0]
                                                              : mp_leaf_node);
  SetValue(Common::AsBytes(state));
}

void Field::SetDefaultValue(const UString& text) {
  const std::unique_ptr<Obj> value = MakeValue(ToPDFText(text));
  if (value) SetDefaultValue(value.get());
}

// Unlike SetValue, this leaves the unnamed nodes and the states of the widgets alone.
void Field::SetDefaultValue(const Obj* value) { GetFieldNode(mp_leaf_node)->PutClone(SDF::e_DV, value); }

namespace {

// So that each widget shows whether it stands for the value.
void SetWidgetStates(Obj& field, std::string_view state) {
  const auto set_state = [&state](Obj& widget) {
    // In a group with the states A and B, the value A puts A into the first widget and Off into
    // the second.
    const char* const on_state = Field::GetOnStateName(&widget);
    widget.PutName(SDF::e_AS, state == on_state ? on_state : "Off");
  };
  FieldTreeWalk walk(field.FindObj(SDF::e_Kids));
  bool has_widgets = false;
  while (Obj* const node = walk.Next()) {
    has_widgets = true;
    // A state belongs to a widget, so inner nodes lose theirs. The field loses its own too, unless
    // it has no kids and is the widget itself.
    if (walk.Enter()) {
      node->Erase(SDF::e_AS);
    } else {
      set_state(*node);
    }
  }
  has_widgets ? field.Erase(SDF::e_AS) : set_state(field);
}

}  // namespace

void Field::SetValue(const Obj* value) {
  const Type type = GetType();
  Obj* const field = GetFieldNode(mp_leaf_node);
  SDF::SignatureRegistry& signatures = field->GetDoc()->GetImpl().GetSignatureRegistry();
  // Captures value by reference: when this is called, value is already the stored copy, so an old
  // signature that equals it stays registered.
  const auto forget_signature = [&](const Obj* old_value) {
    if (type == e_signature && old_value && !old_value->IsEqual(value))
      signatures.RemoveSignatureDict(old_value);
  };
  const UString old_text = type == e_text ? GetValueAsString() : UString();
  // First, since the new value may be refused, or be one of those that go.
  const Obj* const old_value = SDF::GetReference(field->FindObj(SDF::e_V));
  // Null means no value: the entry goes, and lookups fall back to a /V further up or to /DV.
  if (value) {
    value = field->PutClone(SDF::e_V, value);
  } else {
    field->Erase(SDF::e_V);
  }
  forget_signature(old_value);
  // A /V left in an unnamed node would hide the new one, as lookups begin at the leaf.
  ForEachUnnamedNode(mp_leaf_node, field, [&](Obj& node) {
    forget_signature(node.FindObj(SDF::e_V));
    node.Erase(SDF::e_V);
  });

  // Viewers would go on showing the old text with its styles.
  if (type == e_text && GetValueAsString() != old_text) {
    field->Erase("RV");
    ForEachUnnamedNode(mp_leaf_node, field, [](Obj& node) { node.Erase("RV"); });
  }
  // Asks for the value again, so that after erasing it the widgets show the default one.
  if (type == e_check || type == e_radio) SetWidgetStates(*field, acroforms::GetStateName(GetValue()));
  if (type == e_choice) StoreSelection(*field);
}

void Field::StoreSelection(Obj& field) const {
  ForEachUnnamedNode(mp_leaf_node, &field, [](Obj& node) { node.Erase(SDF::e_I); });
  // Erased first, so that a value outside the options leaves no stale selection.
  field.Erase(SDF::e_I);
  const std::vector<std::int32_t> found = GetSelectedOptionIndices();
  // The set sorts the indices and drops duplicates. With the options a, b and c, the value
  // [(c)(a)(x)] gives 2, 0 and -1, which is stored as [0 2].
  std::set<std::int32_t> selected(found.begin(), found.end());
  selected.erase(-1);
  if (selected.empty()) return;
  Obj* const indices = field.PutArray(SDF::e_I);
  for (const std::int32_t index : selected) indices->PushBackNumber(index);
}

Obj* Field::UseSignatureHandler(std::uint64_t handler_id) {
  FLX_CHECK(GetType() == e_signature, "Cannot assign a siganture handler to a non-signature type Field.");
  SDF::SDFDoc& doc = *mp_leaf_node->GetDoc();
  SDF::SignatureRegistry& registry = doc.GetImpl().GetSignatureRegistry();
  const SDF::SignatureHandler* const handler = registry.GetSignatureHandler(handler_id);
  if (!handler) return nullptr;
  Obj* signature = mp_leaf_node->FindObj(SDF::e_V);
  // An existing dictionary is kept and just gets the handler. A new one is filled before SetValue
  // makes it the field's value.
  if (!signature) {
    signature = doc.CreateIndirectDict();
    signature->PutName(SDF::e_Type, SDF::e_Sig);
    signature->PutName(SDF::e_Filter, handler->GetName().ConvertToAscii());
    signature->PutArray(SDF::e_ByteRange);
    signature->PutString(SDF::e_Contents, "0000");
    if (handler->GetSubFilterType() == SDF::SignatureHandler::s_pkcs7_detached)
      signature->PutName(SDF::e_SubFilter, "adbe.pkcs7.detached");
    SetValue(signature);
  }
  registry.AssignHandler(signature, handler_id);
  return signature;
}

// --- Behaviour and looks

namespace {

struct FlagBit {
  std::uint32_t mask;
  bool is_inverted;
};

// Indexed by the value of Field::Flag, so the rows have to keep the order of that enum. An
// inverted flag is true when its bit is clear. Two rows share 0x2000000, since PDF gives that bit
// one meaning for radio buttons and another for text fields.
constexpr FlagBit s_flag_bits[] = {
    {0x1, false},      {0x2, false},       {0x4, false},       {0x10000, false},   {0x8000, false},
    {0x4000, true},    {0x2000000, false}, {0x1000, false},    {0x2000, false},    {0x100000, false},
    {0x400000, false}, {0x800000, false},  {0x1000000, false}, {0x2000000, false}, {0x20000, false},
    {0x40000, false},  {0x80000, false},   {0x200000, false},  {0x4000000, false},
};

const FlagBit* FindFlagBit(Field::Flag flag) {
  const auto index = static_cast<std::size_t>(flag);
  return index < std::size(s_flag_bits) ? &s_flag_bits[index] : nullptr;
}

std::uint32_t GetFlagWord(const Obj& number) { return static_cast<std::uint32_t>(SDF::GetInteger(&number)); }

}  // namespace

bool Field::GetFlag(Flag flag) const {
  const Obj* const word = FindInheritedAttribute(SDF::e_Ff);
  const FlagBit* const bit = FindFlagBit(flag);
  // With the inverted bit 0x4000, a word of 0x8000 gives true and one of 0x4000 gives false.
  // Without a word every flag is false, the inverted one too.
  return word && bit && ((GetFlagWord(*word) & bit->mask) != 0) != bit->is_inverted;
}

void Field::SetFlag(Flag flag, bool value) {
  Obj* const word = FindInheritedAttribute(SDF::e_Ff);
  const FlagBit* const bit = FindFlagBit(flag);
  if (!bit) return;
  const std::uint32_t old_flags = word ? GetFlagWord(*word) : 0;
  // Setting an inverted flag clears its bit: 0xC000 becomes 0x8000.
  const std::uint32_t flags = value != bit->is_inverted ? old_flags | bit->mask : old_flags & ~bit->mask;
  // The cast to a signed number matters for the top bit: a word that has it is stored as a
  // negative integer.
  const double number = static_cast<std::int32_t>(flags);
  if (word) {
    word->SetNumber(number);
  } else {
    GetFieldNode(mp_leaf_node)->PutNumber(SDF::e_Ff, number);
  }
}

void Field::SetOnFieldNode(const SDF::Name& key, double value) {
  Obj* const field = GetFieldNode(mp_leaf_node);
  // Copies nearer to the leaf would win over the field's entry.
  ForEachUnnamedNode(mp_leaf_node, field, [&key](Obj& node) { node.Erase(key); });
  field->PutNumber(key, value);
}

Field::Justification Field::GetJustification() const {
  const Obj* const number = FindInheritedAttribute(SDF::e_Q);
  const auto value = number && number->IsNumber() ? SDF::GetInteger(number) : 0;
  // Numbers outside the range and entries that aren't numbers read as left-justified, while the
  // setter takes unknown values for right-justified.
  return value >= 0 && value <= e_right_justified ? static_cast<Justification>(value) : e_left_justified;
}

void Field::SetJustification(Justification justification) {
  const bool is_known = justification == e_left_justified || justification == e_centered;
  SetOnFieldNode(SDF::e_Q, is_known ? justification : e_right_justified);
}

std::int32_t Field::GetMaxLen() const {
  const Obj* const number = FindInheritedAttribute(SDF::e_MaxLen);
  return number && number->IsNumber() ? SDF::GetInteger(number) : -1;
}

void Field::SetMaxLen(std::int32_t max_len) {
  // Runs for a negative length as well, because it also clears the copies in unnamed nodes.
  SetOnFieldNode(SDF::e_MaxLen, max_len);
  // No limit is no entry.
  if (max_len < 0) GetFieldNode(mp_leaf_node)->Erase(SDF::e_MaxLen);
}

// --- Options

Obj* Field::GetOptArray() const {
  Obj* options = SDF::FindArray(acroforms::FindFieldNode(mp_leaf_node), SDF::e_Opt);
  // Some programs put them into the widget.
  if (!options) options = FindInheritedAttribute(SDF::e_Opt);
  return options && options->IsArray() ? options : nullptr;
}

UString Field::GetOpt(std::int32_t index) const {
  const Obj* const options = GetOptArray();
  if (!options || index < 0 || static_cast<std::size_t>(index) >= options->Size()) return {};
  return SDF::GetText(GetDisplayString(*options->GetAt(index)));
}

std::vector<UString> Field::GetOptTexts() const {
  std::vector<UString> texts;
  const Obj* const options = GetOptArray();
  for (std::size_t i = 0; options && i < options->Size(); ++i) {
    // Options without a display string are skipped, so positions here can differ from the indices
    // that GetOpt takes.
    if (const Obj* const text = GetDisplayString(*options->GetAt(i))) texts.push_back(SDF::GetText(text));
  }
  return texts;
}

UString Field::GetOptExportValue(const UString& text) const {
  const Obj* const options = GetOptArray();
  for (std::size_t i = 0; options && i < options->Size(); ++i) {
    const Obj& option = *options->GetAt(i);
    const Obj* const display = GetDisplayString(option);
    // An option that is a plain string has no separate export value and gives an empty text, just
    // like a text that isn't found.
    if (display && SDF::GetText(display) == text)
      return option.IsArray() ? SDF::GetText(option.GetAt(0)) : UString();
  }
  return {};
}

std::vector<std::int32_t> Field::GetSelectedOptionIndices() const {
  const Obj* const value = IsValid() ? GetValue() : nullptr;
  return value && GetOptArray() ? FindOptIndices(*value) : std::vector<std::int32_t>();
}

std::vector<std::int32_t> Field::FindOptIndices(const Obj& value) const {
  const OptionIndex options(GetOptArray());
  // One entry for each value, in order, with -1 for a value that isn't an option. StoreSelection
  // drops those.
  if (value.IsString()) return {options.Find(&value)};
  std::vector<std::int32_t> indices;
  for (std::size_t i = 0; value.IsArray() && i < value.Size(); ++i)
    indices.push_back(options.Find(value.GetAt(i)));
  return indices;
}

std::int32_t Field::FindOptIndex(const Obj* value, const Obj* options) {
  return OptionIndex(options).Find(value);
}

UString Field::GetOptDisplayText(const Obj* value, const Obj* options) {
  return OptionIndex(options).GetDisplayText(value);
}

const char* Field::GetOnStateName(const Obj* widget) {
  const char* const state = acroforms::FindOnStateName(widget);
  return state ? state : "Yes";
}

// --- Renaming

namespace {

// Where a node stands among its siblings: at their end when it is missing.
struct Place {
  // A node without /Parent is looked up among the form's top-level /Fields.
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
  // Climbs as long as lists run empty: if c was the only kid of b, and b of a, then c, b and a all
  // go. A parent with other kids stays. A missing node ends the loop at once.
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
  // Filled before Attach, since afterwards inherited entries would come from the new parents. What
  // the old parents supplied ends up in the node itself.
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
  std::vector<Obj*> widgets;
  acroforms::FieldTreeWalk walk(field.GetSDFObj()->FindObj(SDF::e_Kids));
  // All widgets are gathered before the first one moves, as moving changes the tree that is
  // walked. They become indirect, so that another field's /Kids can refer to them.
  while (walk.Next()) {
    if (!walk.Enter()) widgets.push_back(walk.MakeIndirect());
  }
  if (widgets.empty()) widgets.push_back(field.GetSDFObj());

  const Field::Type type = field.GetType();
  const Obj* const old_value = field.FindInheritedAttribute(SDF::e_V);
  // Cloned because the loop erases the field's keys from the widgets, and one of these may hold
  // the value.
  const SDF::OwnedValue value(old_value ? old_value->Clone() : nullptr);
  for (Obj* const widget : widgets) {
    Attach(*widget, name, type);
    for (const char* const key : acroforms::s_field_keys) widget->Erase(key);
  }
  Field joined(widgets[0]);
  // The value of the field that was there wins; the moved one counts if that has none. Setting it
  // again also brings the new widgets to the right state.
  const Obj* const joined_value = joined.FindInheritedAttribute(SDF::e_V);
  joined.SetValue(joined_value ? joined_value : value.get());
  return widgets[0];
}

}  // namespace

void Field::Rename(const UString& name) {
  FLX_CHECK(mp_leaf_node && mp_leaf_node->IsIndirect(), "corrupt forms");
  const UString old_name = GetName();
  if (name == old_name) return;
  FLX_CHECK(!name.IsEmpty(), "A field needs a name");
  // Noted before the move, since the node's place in the tree changes with it.
  const Place old_place(*mp_leaf_node);
  const std::size_t i = old_place.index, sz = old_place.CountSiblings();
  FLX_CHECK(i!=sz, "corrupt forms");

  UString remainder;
  // An empty remainder means that a node has the whole name already, so the widgets join it.
  const bool joins =
      acroforms::FindDeepestExistingNode(*mp_leaf_node->GetDoc(), name, remainder) && remainder.IsEmpty();
  // The dot matters: a can't become a.b, which would lie below itself, but it may become ab.
  const bool is_below_itself = name.Units().starts_with(old_name.Units() + u'.');
  const bool is_conflict = is_below_itself || (joins && !acroforms::IsTerminalFieldNode(mp_leaf_node));
  FLX_CHECK(!is_conflict, "An existing field of the same type already has this name");

  if (joins) {
    *this = Field(JoinField(*this, name));
  } else {
    BecomeField(*this, name);
  }
  // Has to come last. When a.x, the only kid of a, becomes a.y, clearing its old place first would
  // leave a empty and remove it as well.
  Vacate(old_place);
}

}  // namespace flx::PDF
