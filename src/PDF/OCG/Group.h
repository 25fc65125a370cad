#pragma once
#include <cstddef>

namespace flx {
class UString;
namespace SDF {
class Obj;
class SDFDoc;
}  // namespace SDF
}  // namespace flx

namespace flx::PDF::OCG {
class Config;
class Context;

// Content that is shown or hidden together. A handle that owns nothing.
class Group {
public:
  explicit Group(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  // Joins the document's groups, but no configuration: it is on wherever groups are on unless told otherwise.
  static Group Create(SDF::SDFDoc& doc, const UString& name);

  // Whether the document lists it as one of its groups.
  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  UString GetName() const;
  void SetName(const UString& name);
  // A name or an array of them, or null, which also erases it.
  SDF::Obj* GetIntent() const;
  void SetIntent(SDF::Obj* intent);
  // What the document says about the kind of content, such as /Print or /Language. Null for a group that
  // isn't valid, or where there is nothing.
  SDF::Obj* GetUsage() const;

  // While content is read.
  bool GetCurrentState(const Context& context) const;
  void SetCurrentState(Context& context, bool is_on) const;
  // At first, under a configuration.
  bool GetInitialState(const Config& config) const;
  void SetInitialState(const Config& config, bool is_on) const;
  // Whether users may not change the state.
  bool IsLocked(const Config& config) const;
  void SetLocked(const Config& config, bool is_locked) const;

private:
  SDF::Obj* mp_obj;
};

// What tells groups apart: the indirect object, by whichever way one came to the dictionary.
const SDF::Obj* GetGroupIdentity(const SDF::Obj& group);
// The index of the group in an array, which may be null; its size when the group isn't there.
std::size_t FindGroup(const SDF::Obj* array, const SDF::Obj& group);

}  // namespace flx::PDF::OCG
