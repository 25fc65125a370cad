#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::FDF {

// A field of an FDF document: a name and a value. Unlike the fields of a form it has no type, and inherits
// nothing.
class FDFField : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.FDF.FDFField";
    virtual Ref<FDFField> New(const Ref<SDF::Obj>& field_dict, const Ref<SDF::Obj>& fields_root) = 0;
  };
  // The root is the /Fields array that leads to the dictionary.
  static Ref<FDFField> New(const Ref<SDF::Obj>& field_dict, const Ref<SDF::Obj>& fields_root) {
    return Factory<Statics>().New(field_dict, fields_root);
  }

  // Becomes another handle on the other one's dictionary.
  virtual void Assign(const Ref<FDFField>& other) = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetValue() = 0;
  // Stores a reference to an indirect object, and a copy of any other.
  virtual void SetValue(const Ref<SDF::Obj>& value) = 0;
  // With the names of the levels above, and dots between them.
  virtual String GetName() = 0;
  virtual String GetPartialName() = 0;
  // Null when the dictionary has no such entry.
  virtual Ref<SDF::Obj> FindAttribute(const String& attrib) = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

// Walks through the fields of an FDF document that have no others below them:
//   for (auto position = data->GetFieldIterator(); position->HasNext(); position->Next()) {
//     Show(position->Current()->GetName());
//   }
class FDFFieldIterator : public virtual IClosable {
public:
  // Fails at the end.
  virtual void Next() = 0;
  // At the end a field over nothing.
  virtual Ref<FDFField> Current() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
  // Whether the other is an iterator at the same field.
  virtual bool Equals(const Ref<Object>& other) = 0;
};

}  // namespace folivex::FDF
