#pragma once

namespace flx {
class UString;
namespace SDF {
class Obj;
class SDFDoc;
}  // namespace SDF
}  // namespace flx

// Optional content, which readers of PDF files call layers: groups that can be shown or hidden.
namespace flx::PDF::OCG {

// Which groups are on at first, and how they are listed. A handle that owns nothing.
class Config {
public:
  explicit Config(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  // An empty one. The default one is what readers start with.
  static Config Create(SDF::SDFDoc& doc, bool is_default);

  SDF::Obj* GetSDFObj() const { return mp_obj; }
  UString GetName() const;
  void SetName(const UString& name);
  UString GetCreator() const;
  void SetCreator(const UString& creator);

  // "ON", "OFF" or "Unchanged": the state of the groups that the following don't list.
  const char* GetInitBaseState() const;
  // Arrays of groups, or null.
  SDF::Obj* GetInitOnStates() const;
  SDF::Obj* GetInitOffStates() const;
  void SetInitBaseState(const char* state);
  void SetInitOnStates(SDF::Obj* groups);
  void SetInitOffStates(SDF::Obj* groups);

  // As they stand in the file, or null, which also erases them. The setters copy an object that already
  // stands elsewhere. An order that is no array is ignored.
  SDF::Obj* GetIntent() const;
  void SetIntent(SDF::Obj* intent);
  SDF::Obj* GetAutoState() const;
  SDF::Obj* GetOrder() const;
  void SetOrder(SDF::Obj* order);
  SDF::Obj* GetLockedOCGs() const;
  void SetLockedOCGs(SDF::Obj* groups);

private:
  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF::OCG
