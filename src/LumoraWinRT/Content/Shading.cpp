/*
 * Shows an app the colour space, bounds, background and smoothing flag of a shading. The holder
 * keeps a Resource, so each getter and Use reach the core through a handle that is renewed after a
 * save.
 */
#include "PDF/Shading/Shading.h"

#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Shading.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Content/ResourceHolder.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Shading/ShadingImpl.h"

namespace folivex::Internal {

namespace {

class ShadingImpl final : public ResourceHolder<PDF::Shading, core::Shading> {
public:
  using ResourceHolder::ResourceHolder;
  Ref<PDF::ColorSpace> GetColorSpace() override { return Call(&core::Shading::GetColorSpace); }
  bool HasBBox() override { return Call(&core::Shading::HasBBox); }
  Ref<PDF::Rect> GetBBox() override { return Call(&core::Shading::GetBBox); }
  bool HasBackground() override { return Call(&core::Shading::HasBackground); }
  Ref<PDF::ColorPt> GetBackground() override { return Call(&core::Shading::GetBackground); }
  bool GetAntialias() override { return Call(&core::Shading::GetAntialias); }
};

struct ShadingStatics final : PDF::Shading::Statics {
  Ref<PDF::Shading> New(const Ref<SDF::Obj>& shading) override {
    // Only the object is stored. The core's handle is made by the first getter or Use, so a
    // failure to make it shows up there and not in New.
    return Guard(shading, [&] { return Make<ShadingImpl>(Resource<core::Shading>(Use(shading))); });
  }
  PDF::ShadingType GetShadingType(const Ref<SDF::Obj>& shading) override {
    // Works on the object alone, without a Resource.
    return Guard([&] { return core::Shd::ShadingImpl::GetShadingType(Use(shading)); });
  }
};
Registration<ShadingStatics> shading_registration;

}  // namespace

// The reference is to the handle inside the holder, which a later call may replace after a save,
// so don't keep it.
const core::Shading& Use(const Ref<PDF::Shading>& shading) { return ShadingImpl::GetHandle(*shading); }
Ref<PDF::Shading> Wrap(const core::Shading& shading) {
  return shading ? Make<ShadingImpl>(Resource<core::Shading>(shading)) : nullptr;
}

}  // namespace folivex::Internal
