/*
 * Forwards the queries on a shading handle to the shared ShadingImpl behind it. The constructor
 * finds or builds that object, and the forwarding calls reach it through Impl(), which throws when
 * the handle is empty. The colour space is what a handle can replace for itself, so two handles on
 * one shading may report different spaces.
 */
#include "PDF/Shading/Shading.h"

#include <string>

#include "Common/Exception.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Shading/ShadingImpl.h"

namespace flx::PDF {

namespace {

SDF::SharedResourcePtr FindOrBuild(SDF::Obj* obj) {
  if (!obj) return {};
  return SDF::SharedResourcePtr(*obj, [](SDF::Obj& new_obj) -> std::unique_ptr<SDF::SharedResource> {
    return Shd::ShadingImpl::Create(&new_obj);
  });
}

}  // namespace

Shading::Shading(SDF::Obj* obj) : SDF::SharedResourcePtr(FindOrBuild(obj)) {
  if (!obj) return;
  // The resource attached to the object could be of another kind. Checking it here is what allows
  // the cheaper static_cast in Impl().
  const auto* const v = dynamic_cast<const Shd::ShadingImpl*>(Get());
  FLX_CHECK(v, "Corrupt SH");
}

Shading Shading::WithColorSpace(const ColorSpace& space) const {
  Shading result = *this;
  // An empty space or one with another component count is ignored: four components offered to a
  // shading of three leave the copy as it was.
  if (space && space.GetComponentNum() == GetColorSpace().GetComponentNum()) result.m_replaced_cs = space;
  return result;
}

// The default arguments are evaluated at the call, so the exception names the caller, such as
// flx::PDF::Shading::GetBBox, and its line.
const Shd::ShadingImpl& Shading::Impl(const char* method, int line) const {
  const auto* const impl = static_cast<const Shd::ShadingImpl*>(Get());
  if (impl) return *impl;
  const std::string function = std::string("flx::PDF::Shading::") + method;
  throw Common::Exception("mp_impl", line, __FILE__, function.c_str(), "NULL Shading");
}

SDF::Obj* Shading::GetSDFObj() const { return Get() ? Get()->GetSDFObj() : nullptr; }
Shading::Type Shading::GetType() const { return Impl().GetType(); }
// Replacing the space converts nothing: GetBackground and GetColor still return the
// implementation's component values, to be read in this space.
ColorSpace Shading::GetColorSpace() const { return m_replaced_cs ? m_replaced_cs : Impl().GetColorSpace(); }
bool Shading::HasBBox() const { return Impl().HasBBox(); }
Rect Shading::GetBBox() const { return Impl().GetBBox(); }
bool Shading::HasBackground() const { return Impl().HasBackground(); }
ColorPt Shading::GetBackground() const { return Impl().GetBackground(); }
bool Shading::GetAntialias() const { return Impl().GetAntialias(); }

double Shading::GetParamStart() const { return Impl().GetParamStart(); }
double Shading::GetParamEnd() const { return Impl().GetParamEnd(); }
bool Shading::IsExtendStart() const { return Impl().IsExtendStart(); }
bool Shading::IsExtendEnd() const { return Impl().IsExtendEnd(); }
void Shading::GetColor(double t, ColorPt& color) const { Impl().GetColor(t, color); }

void Shading::GetCoords(double& x0, double& y0, double& x1, double& y1) const {
  Impl().GetCoords(x0, y0, x1, y1);
}

void Shading::GetCoords(double& x0, double& y0, double& r0, double& x1, double& y1, double& r1) const {
  Impl().GetCoords(x0, y0, r0, x1, y1, r1);
}

void Shading::GetColor(double x, double y, ColorPt& color) const { Impl().GetColor(x, y, color); }

void Shading::GetDomain(double& x0, double& x1, double& y0, double& y1) const {
  Impl().GetDomain(x0, x1, y0, y1);
}

Common::Matrix2D Shading::GetMatrix() const { return Impl().GetMatrix(); }

}  // namespace flx::PDF
