#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF::OCG {
class Context;

// A membership dictionary: content that is shown depending on several groups. A handle that owns nothing.
class OCMD {
public:
  // Which states of the groups show the content.
  enum VisibilityPolicy : std::uint32_t { e_AllOn, e_AnyOn, e_AnyOff, e_AllOff };

  explicit OCMD(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  // For a group or an array of them.
  static OCMD Create(SDF::SDFDoc& doc, SDF::Obj* groups, VisibilityPolicy policy);
  static bool IsValid(const SDF::Obj* obj);

  SDF::Obj* GetSDFObj() const { return mp_obj; }
  // Null where there are none.
  SDF::Obj* GetOCGs() const;
  SDF::Obj* GetVisibilityExpression() const;
  VisibilityPolicy GetVisibilityPolicy() const;
  void SetVisibilityPolicy(VisibilityPolicy policy);

  // The expression decides, and the policy when there is none or it makes no sense.
  bool IsCurrentlyVisible(const Context& context) const;

private:
  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF::OCG
