/*
 * Puts the core's form fields, and an iterator over them, behind the app's PDF interfaces. Simple
 * methods hand a member of the core field to Call, and those with a lambda add a conversion or a
 * test for a missing dictionary. The text state is made on the first request and then shared by
 * the field and the GState objects that the app gets. MakeFieldIterator lists the document's
 * fields once, and the iterator walks that list through FieldPosition, which skips fields that
 * have gone since.
 */
#include "PDF/Forms/Field.h"

#include <folivex/PDF/Content/GState.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Content/GStateSource.h"
#include "LumoraWinRT/Forms/FieldPosition.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/Rect.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

using CoreField = core::Field;

// The state in which a field's text is drawn. It is read once.
class DefaultAppearance final : public GStateSource {
public:
  // The state is taken from the copy in m_field and not from the argument, which may be gone
  // sooner. Members are initialised in the order of their declaration, so m_field has to stand
  // above m_state.
  explicit DefaultAppearance(const CoreField& field)
      : m_field(field), m_state(*m_field.GetDefaultAppearance()) {}
  core::GState& GetState() override {
    m_objects.Check(m_state);
    return m_state;
  }
  GStateObjects& GetStateObjects() override { return m_objects; }

private:
  // Owns the state.
  CoreField m_field;
  core::GState& m_state;
  GStateObjects m_objects;
};

class FieldImpl final : public Holder<PDF::Field, CoreField> {
public:
  using Holder::Holder;

  // The appearance goes along with the field, since one read from the former field would no longer
  // fit. If the other field has none yet, this one is cleared too and reads it when next asked.
  // The cast throws if the other object isn't a FieldImpl.
  void Assign(const Ref<PDF::Field>& other) override {
    CopyFrom(other);
    m_appearance = dynamic_cast<const FieldImpl&>(*other).m_appearance;
  }
  PDF::FieldType GetType() override { return Call(&CoreField::GetType); }

  Ref<SDF::Obj> GetValue() override { return Call(&CoreField::GetValue); }
  bool GetValueAsBool() override { return Call(&CoreField::GetValueAsBool); }
  String GetValueAsString() override { return Call(&CoreField::GetValueAsString); }
  Ref<SDF::Obj> GetDefaultValue() override {
    return Call([](const CoreField& field) { return field.FindInheritedAttribute(flx::SDF::e_DV); });
  }
  String GetDefaultValueAsString() override { return Call(&CoreField::GetDefaultValueAsString); }
  void SetValue(const Ref<SDF::Obj>& value) override {
    Call([&](CoreField& field) {
      // A field that the iterator gave at its end has no dictionary, so that is checked by Require
      // before a value is made for it.
      field.SetValue(MakeStoredValue(flx::SDF::Require(field.GetSDFObj()), Use(value)).get());
    });
  }
  void SetValue(const String& value) override {
    Call([&](CoreField& field) { field.SetValue(Use(value)); });
  }
  void SetValue(bool value) override { Call(&CoreField::SetValueAsBool, value); }

  void RefreshAppearance() override { Call(&CoreField::RefreshAppearance); }
  void EraseAppearance() override { Call(&CoreField::EraseAppearance); }
  Ref<PDF::GState> GetDefaultAppearance() override {
    // The GState gets a share in the appearance, so it can still be used when this field object is
    // gone.
    return Call([this](const CoreField& field) {
      if (!m_appearance) m_appearance = std::make_shared<DefaultAppearance>(field);
      return MakeGState(m_appearance, field.GetSDFObj());
    });
  }
  Ref<PDF::Rect> GetUpdateRect() override { return Call(&CoreField::GetUpdateRect); }

  String GetName() override { return Call(&CoreField::GetName); }
  String GetPartialName() override { return Call(&CoreField::GetPartialName); }
  void Rename(const String& name) override { Call(&CoreField::Rename, name); }

  bool IsAnnot() override {
    // The dictionary is tested first, so the core isn't asked about a field without one. Such a
    // field is no annotation.
    return Call([](const CoreField& field) { return field.GetSDFObj() && field.IsMergedWithWidget(); });
  }
  bool IsValid() override { return Call(&CoreField::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&CoreField::GetSDFObj); }
  Ref<SDF::Obj> FindInheritedAttribute(const String& attrib) override {
    return Call([&](const CoreField& field) { return field.FindInheritedAttribute(ToAscii(attrib)); });
  }

  bool GetFlag(PDF::FieldFlag flag) override { return Call(&CoreField::GetFlag, flag); }
  void SetFlag(PDF::FieldFlag flag, bool value) override { Call(&CoreField::SetFlag, flag, value); }
  PDF::FieldJustification GetJustification() override { return Call(&CoreField::GetJustification); }
  void SetJustification(PDF::FieldJustification justification) override {
    Call(&CoreField::SetJustification, justification);
  }
  std::int32_t GetMaxLen() override { return Call(&CoreField::GetMaxLen); }
  void SetMaxLen(std::int32_t max_len) override { Call(&CoreField::SetMaxLen, max_len); }
  std::int32_t GetOptCount() override {
    // A field without options gives 0 and no error.
    return Call([](const CoreField& field) {
      const flx::SDF::Obj* const options = field.GetOptArray();
      return options ? static_cast<std::int32_t>(options->Size()) : 0;
    });
  }
  String GetOpt(std::int32_t index) override { return Call(&CoreField::GetOpt, index); }

  void Flatten(const Ref<PDF::Page>& page) override {
    // Treats the field's own dictionary as the annotation, so this is meant for fields where the
    // two are merged, as IsAnnot tells.
    Call([&](const CoreField& field) { core::Annot(field.GetSDFObj()).Flatten(Use(page)); });
  }
  Ref<SDF::Obj> UseSignatureHandler(std::uint64_t handler_id) override {
    return Call(&CoreField::UseSignatureHandler, handler_id);
  }

private:
  // Made when it is first asked for. All states that the app has of it share it, with what the app put there.
  std::shared_ptr<DefaultAppearance> m_appearance;
};

struct FieldStatics final : PDF::Field::Statics {
  Ref<PDF::Field> New(const Ref<SDF::Obj>& field_dict) override {
    return Guard(field_dict, [&] { return CoreField(Use(field_dict)); });
  }
};
Registration<FieldStatics> field_registration;

class FieldIteratorImpl final : public Holder<PDF::FieldIterator, FieldPosition> {
public:
  using Holder::Holder;
  // At the end this does nothing and raises no error, unlike the iterator over FDF fields.
  void Next() override { Call(&FieldPosition::Advance); }
  // Gives an object even at the end, made around a null dictionary. HasNext tells the two cases
  // apart beforehand.
  Ref<PDF::Field> Current() override {
    return Call([](FieldPosition& position) {
      const std::shared_ptr<const ListedField> found = position.Find();
      flx::SDF::Obj* const dict = found ? found->dict : nullptr;
      return Make<FieldImpl>(CoreField(dict), dict);
    });
  }
  bool HasNext() override {
    return Call([](FieldPosition& position) { return position.Find() != nullptr; });
  }
  // Iterators are equal if they stand at the same dictionary, even when their lists were made at
  // different times. Two at the end are equal too, as both give null.
  bool Equals(const Ref<Object>& other) override {
    return Call([&](FieldPosition& position) {
      const auto* const iterator = dynamic_cast<const FieldIteratorImpl*>(other.get());
      return iterator && GetDict(position) == GetDict(Of(*iterator));
    });
  }

private:
  // The position can't be const, because Find moves it past fields that are gone.
  static flx::SDF::Obj* GetDict(FieldPosition& position) {
    const std::shared_ptr<const ListedField> field = position.Find();
    return field ? field->dict : nullptr;
  }
};
Registration field_iterator_registration("folivex.PDF.FieldIterator");

}  // namespace

const core::Field& Use(const Ref<PDF::Field>& field) { return FieldImpl::Of(*field); }
Ref<PDF::Field> Wrap(const core::Field& field) {
  return field.GetSDFObj() ? Make<FieldImpl>(field, field.GetSDFObj()) : nullptr;
}
Ref<PDF::FieldIterator> MakeFieldIterator(const core::PDFDoc& doc) {
  auto fields = std::make_shared<FieldList>();
  // The core's iterator is at its end when its field has no dictionary. Every entry counts as a
  // leaf, as Find would pass over it otherwise, and has no parent, since names come from the core
  // field here. Fields that are added later don't appear in the list.
  for (core::FieldIterator field = doc.GetFieldIterator(); field->GetSDFObj(); ++field)
    fields->emplace_back(field->GetSDFObj(), nullptr, true);
  return Make<FieldIteratorImpl>(FieldPosition(std::move(fields)));
}

}  // namespace folivex::Internal
