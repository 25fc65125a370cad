/*
 * Shows an app the object, matrix and type of a pattern used as a colour. Holders keep a core
 * value, and the type can also be had from a bare object without making one.
 */
#include "PDF/Content/State/PatternColor.h"

#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/SDF/Obj.h>

#include "Common/Geometry/Matrix2D.h"
#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class PatternColorImpl final : public Holder<PDF::PatternColor, core::PatternColor> {
public:
  using Holder::Holder;
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  Ref<Common::Matrix2D> GetMatrix() override { return Call(&Core::GetMatrix); }
  PDF::PatternType GetType() override { return Call(&Core::GetType); }
};

struct PatternColorStatics final : PDF::PatternColor::Statics {
  Ref<PDF::PatternColor> New(const Ref<SDF::Obj>& pattern) override {
    return Guard(pattern, [&] { return core::PatternColor(Use(pattern)); });
  }
  PDF::PatternType GetTypeOfObj(const Ref<SDF::Obj>& pattern) override {
    // The result is a plain enumeration value that belongs to no document, so Guard gets no
    // origin.
    return Guard([&] { return core::PatternColor::GetTypeOfObj(*Use(pattern)); });
  }
};
Registration<PatternColorStatics> pattern_color_registration;

}  // namespace

const core::PatternColor& Use(const Ref<PDF::PatternColor>& pattern) {
  return PatternColorImpl::Of(*pattern);
}
Ref<PDF::PatternColor> Wrap(const core::PatternColor& pattern) {
  // Tests validity and not just the object, so holders made here start with a valid pattern and
  // others become null.
  return pattern.IsValid() ? Make<PatternColorImpl>(pattern, pattern.GetSDFObj()) : nullptr;
}

}  // namespace folivex::Internal
