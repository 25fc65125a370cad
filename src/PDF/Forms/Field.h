#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Common/SimpleEnumMapper.h"
#include "Common/Text/UString.h"

namespace flx::SDF {
class Name;
class Obj;
}  // namespace flx::SDF

namespace flx::PDF {
class ElementBuilder;
class GState;
class Rect;

// A field of a document's interactive form: a handle that owns nothing. The document must outlive it.
//
// It is made for one dictionary of the form's tree, mostly a widget, so a field with two widgets has two
// handles. Attributes that this dictionary lacks come from those above it.
class Field {
public:
  enum Type : std::uint32_t { e_button, e_check, e_radio, e_text, e_choice, e_signature, e_unknown };
  enum Flag : std::int32_t {
    e_read_only,
    e_required,
    e_no_export,
    e_pushbutton_flag,
    e_radio_flag,
    e_toggle_to_off,
    e_radios_in_unison,
    e_multiline,
    e_password,
    e_file_select,
    e_no_spellcheck,
    e_no_scroll,
    e_comb,
    e_rich_text,
    e_combo,
    e_edit,
    e_sort,
    e_multiselect,
    e_commit_on_sel_change
  };
  enum Justification : std::int32_t { e_left_justified, e_centered, e_right_justified };

  explicit Field(SDF::Obj* leaf_node = nullptr) : mp_leaf_node(leaf_node) {}

  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_leaf_node; }
  // Throws when nothing says what kind of field this is.
  Type GetType() const;
  // The names of all fields from the top down to this one, with dots between them.
  UString GetName() const;
  UString GetPartialName() const;
  // Moves the dictionary to the place in the tree that the full name stands for; one of several widgets moves
  // alone. If a field of the same type has that name, it gets the widgets, and keeps its value if it has one.
  void Rename(const UString& name);
  // Null when there is none.
  SDF::Obj* FindInheritedAttribute(const SDF::Name& key) const;

  // --- Widgets

  bool IsMergedWithWidget() const;
  // All dictionaries that show this field.
  std::set<SDF::Obj*> CollectWidgets() const;
  // Draws them all anew for the present value. Buttons lose the artwork that they came with.
  void RefreshAppearance();
  void EraseAppearance();
  // What the widgets cover.
  Rect GetUpdateRect() const;

  // --- Value

  // The default value when there is no other. Null when there is neither.
  SDF::Obj* GetValue() const;
  UString GetValueAsString() const;
  UString GetDefaultValueAsString() const;
  UString ValueAsString(const SDF::Obj* value) const;
  bool GetValueAsBool() const;
  // Turns widgets of check boxes and radio buttons on or off. Other appearances stay as they are.
  void SetValue(const UString& text);
  void SetValue(std::span<const std::uint8_t> bytes);
  // Stores a copy. Null removes the value, so that the default one holds.
  void SetValue(const SDF::Obj* value);
  // A button's own state or "Off", and "Yes" or "Off" for the fields that take a text.
  void SetValueAsBool(bool value);
  // What the field would store for a text string: for a button the name of a state. Null if it takes no text.
  std::unique_ptr<SDF::Obj> MakeValue(std::span<const std::uint8_t> bytes) const;
  // What a reset returns to.
  void SetDefaultValue(const UString& text);
  void SetDefaultValue(const SDF::Obj* value);
  // Lets a handler of the document sign this field at the next save. Returns the signature's dictionary, or
  // null for an unknown handler.
  SDF::Obj* UseSignatureHandler(std::uint64_t handler_id);

  // --- Behaviour and looks

  bool GetFlag(Flag flag) const;
  // Where the flags are inherited, all fields that share them change.
  void SetFlag(Flag flag, bool value);
  Justification GetJustification() const;
  void SetJustification(Justification justification);
  // The font and the colours of the text, read at the first call. The handle and its copies own the state.
  GState* GetDefaultAppearance();
  // -1 for no limit.
  std::int32_t GetMaxLen() const;
  void SetMaxLen(std::int32_t max_len);

  // --- Options of choice fields, each with a text to display and a value to export

  // Null when there are none.
  SDF::Obj* GetOptArray() const;
  // The text to display; empty when there is no such option.
  UString GetOpt(std::int32_t index) const;
  std::vector<UString> GetOptTexts() const;
  // Empty when the displayed text is the value.
  UString GetOptExportValue(const UString& text) const;
  // One for each string of the value, in its order; -1 for one that is no option.
  std::vector<std::int32_t> GetSelectedOptionIndices() const;
  std::vector<std::int32_t> FindOptIndices(const SDF::Obj& value) const;
  // The option that exports this string, or else displays it, or -1.
  static std::int32_t FindOptIndex(const SDF::Obj* value, const SDF::Obj* options);
  // What is displayed for this export value.
  static UString GetOptDisplayText(const SDF::Obj* value, const SDF::Obj* options);

  // The name of the state that a check box or radio button shows when it is on.
  static const char* GetOnStateName(const SDF::Obj* widget);

private:
  void SetOnFieldNode(const SDF::Name& key, double value);
  void StoreSelection(SDF::Obj& field) const;

  SDF::Obj* mp_leaf_node;
  std::shared_ptr<ElementBuilder> mp_default_appearance;
};

}  // namespace flx::PDF

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Field::Type>();
