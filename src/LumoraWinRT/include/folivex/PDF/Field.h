#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class GState;
class Page;
class Rect;

enum class FieldType { e_button, e_check, e_radio, e_text, e_choice, e_signature, e_unknown };
enum class FieldFlag {
  e_read_only,
  e_required,
  e_no_export,
  e_pushbutton_flag,
  e_radio_flag,
  // Whether a click on the chosen radio button leaves none chosen.
  e_toggle_to_off,
  // Whether buttons of the same state go on and off together.
  e_radios_in_unison,
  e_multiline,
  e_password,
  e_file_select,
  e_no_spellcheck,
  e_no_scroll,
  // Each character has a cell of its own.
  e_comb,
  e_rich_text,
  // A choice in one line, with a list that opens; with the next one, users may also type.
  e_combo,
  e_edit,
  e_sort,
  e_multiselect,
  e_commit_on_sel_change
};
enum class FieldJustification { e_left_justified, e_centered, e_right_justified };

// A field of a document's interactive form. It stands for one dictionary of the form, mostly a widget: a
// field that shows in two places has two of them, which share value, flags and all else but their looks.
//
// No member but RefreshAppearance draws anything: until it is called, viewers may show the old value.
//
// A new choice field offers nothing yet. This gives it its texts:
//   const auto size = doc->FieldCreate("size", FieldType::e_choice, "small");
//   const auto options = size->GetSDFObj()->PutArray("Opt");
//   for (const char* const text : {"small", "medium", "large"}) options->PushBackText(text);
// The buttons of a radio group share one name. Each stands for the answer that it was created with. Write
// "Yes" like this: "yes", "on" and "true" stand for any button that is on.
//   for (const char* const answer : {"Yes", "No"}) {
//     const auto button = doc->FieldCreate("agreed", FieldType::e_radio, answer);
//     page->AnnotPushBack(Widget::Create(doc->GetSDFDoc(), box, button));
//   }
//   doc->GetField("agreed")->SetValue("Yes");  // until then the last one is chosen
class Field : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Field";
    virtual Ref<Field> New(const Ref<SDF::Obj>& field_dict) = 0;
  };
  static Ref<Field> New(const Ref<SDF::Obj>& field_dict) { return Factory<Statics>().New(field_dict); }

  // Becomes another handle on the other one's dictionary.
  virtual void Assign(const Ref<Field>& other) = 0;
  // Fails when nothing says what kind of field this is.
  virtual FieldType GetType() = 0;

  // The default value when there is no other. Null when there is neither.
  virtual Ref<SDF::Obj> GetValue() = 0;
  virtual bool GetValueAsBool() = 0;
  virtual String GetValueAsString() = 0;
  virtual Ref<SDF::Obj> GetDefaultValue() = 0;
  virtual String GetDefaultValueAsString() = 0;
  // These turn check boxes and radio buttons on and off. A copy of the object is stored.
  virtual void SetValue(const Ref<SDF::Obj>& value) = 0;
  virtual void SetValue(const String& value) = 0;
  // "Yes" or "Off" for a field without states. Push buttons and signatures have no value.
  virtual void SetValue(bool value) = 0;
  void SetValue(const char* value) { SetValue(String(value)); }
  void SetValue(const char16_t* value) { SetValue(String(value)); }
  // Numbers and texts such as u8"a" and L"a" would pass for true. Give them as a String.
  void SetValue(int value) = delete;
  void SetValue(double value) = delete;
  void SetValue(const void* value) = delete;

  // Draws all widgets of the field anew, for its present value.
  virtual void RefreshAppearance() = 0;
  virtual void EraseAppearance() = 0;
  // The font, its size and the colours of the field's text. Changes reach no document.
  virtual Ref<GState> GetDefaultAppearance() = 0;
  // What the field's widgets cover on their pages.
  virtual Ref<Rect> GetUpdateRect() = 0;

  // The names of all fields from the top of the form down to this one, with dots between them.
  virtual String GetName() = 0;
  virtual String GetPartialName() = 0;
  // Takes the full name. Of a field with several widgets, only this one moves, and the others keep the old
  // name. If there is a field of the new name, it gets the widget.
  virtual void Rename(const String& name) = 0;

  // Whether the dictionary is an annotation too.
  virtual bool IsAnnot() = 0;
  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // The value in the dictionary or the nearest one above that has it, or null.
  virtual Ref<SDF::Obj> FindInheritedAttribute(const String& attrib) = 0;

  virtual bool GetFlag(FieldFlag flag) = 0;
  virtual void SetFlag(FieldFlag flag, bool value) = 0;
  virtual FieldJustification GetJustification() = 0;
  virtual void SetJustification(FieldJustification justification) = 0;
  // In characters; -1 for no limit.
  virtual std::int32_t GetMaxLen() = 0;
  virtual void SetMaxLen(std::int32_t max_len) = 0;
  // The texts that a choice field offers. Empty when there is no such option.
  virtual std::int32_t GetOptCount() = 0;
  virtual String GetOpt(std::int32_t index) = 0;

  // Makes this one widget part of the page, as it looks now. The field stays in the form.
  virtual void Flatten(const Ref<Page>& page) = 0;
  // Lets a handler of the document sign this field at the next save. Returns the signature's dictionary, or
  // null for an unknown handler.
  virtual Ref<SDF::Obj> UseSignatureHandler(std::uint64_t handler_id) = 0;
};

// Walks through the fields of a form, widget by widget:
//   for (auto position = doc->GetFieldIterator(); position->HasNext(); position->Next()) {
//     Show(position->Current()->GetName());
//   }
// Fields that are created on the way don't come up, and those that are deleted are passed over.
class FieldIterator : public virtual IClosable {
public:
  virtual void Next() = 0;
  // At the end a field that isn't valid.
  virtual Ref<Field> Current() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
  // Whether the other is an iterator at the same field.
  virtual bool Equals(const Ref<Object>& other) = 0;
};

}  // namespace folivex::PDF
