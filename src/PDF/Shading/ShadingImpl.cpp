/*
 * Chooses the class for a shading dictionary by its /ShadingType and answers what the types have
 * in common. The colour space is set up once in the constructor, while the box, the background and
 * the anti-aliasing flag are looked up on each call. Operations that suit only some types throw
 * here, so a subclass overrides just those it supports.
 */
#include "PDF/Shading/ShadingImpl.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Shading/FunctionShadings.h"
#include "PDF/Shading/GouraudShading.h"
#include "PDF/Shading/PatchShading.h"
#include "SDF/Obj.h"

// The operation must be a string literal, as it's joined to the text after it. Functions with a
// result have no return after this, so the check must not come back.
#define REFUSE(operation) FLX_CHECK(false, operation "() can't be applied to this shading type")

namespace flx::PDF::Shd {

Shading::Type ShadingImpl::GetShadingType(const SDF::Obj* obj) {
  FLX_CHECK(obj, "NULL Shading");
  const int number = Common::SaturatedInteger<int>(obj->Get(SDF::e_ShadingType).Value()->GetNumber());
  // Type 7 becomes 6, which is e_tensor_shading; 0 or 8 becomes e_null, which Create() turns into
  // an exception.
  return number >= 1 && number <= 7 ? static_cast<Shading::Type>(number - 1) : Shading::e_null;
}

std::unique_ptr<ShadingImpl> ShadingImpl::Create(SDF::Obj* obj) {
  switch (GetShadingType(obj)) {
    case Shading::e_function_shading:
      return std::make_unique<FunctionShading>(obj);
    case Shading::e_axial_shading:
      return std::make_unique<AxialShading>(obj);
    case Shading::e_radial_shading:
      return std::make_unique<RadialShading>(obj);
    case Shading::e_free_gouraud_shading:
      // Types 4 and 5 share one class, and the flag tells it whether the mesh is a lattice.
      return std::make_unique<GouraudShading>(obj, false);
    case Shading::e_lattice_gouraud_shading:
      return std::make_unique<GouraudShading>(obj, true);
    case Shading::e_coons_shading:
      return std::make_unique<CoonsShading>(obj);
    case Shading::e_tensor_shading:
      return std::make_unique<TensorShading>(obj);
    default:
      FLX_CHECK(false, "Unknown shading type.");
  }
}

ShadingImpl::ShadingImpl(SDF::Obj* obj) : m_base_cs(obj->Get(SDF::e_ColorSpace).Value()), mp_obj(obj) {
  // A pattern space has no component values to blend between points, and later code sizes its
  // colours by the count, so it must be positive.
  FLX_CHECK(m_base_cs.GetType() != ColorSpace::e_pattern && m_base_cs.GetComponentNum() > 0, "Bad cs");
}

bool ShadingImpl::HasBBox() const { return mp_obj->FindObj(SDF::e_BBox) != nullptr; }
Rect ShadingImpl::GetBBox() const { return Rect(mp_obj->FindObj(SDF::e_BBox)); }
bool ShadingImpl::HasBackground() const { return mp_obj->FindObj(SDF::e_Background) != nullptr; }

ColorPt ShadingImpl::GetBackground() const {
  ColorPt color;
  const SDF::Obj* const background = mp_obj->FindObj(SDF::e_Background);
  // A missing background is no error and gives a default colour; HasBackground() tells the two
  // cases apart.
  if (!background) return color;
  const int num_components = static_cast<int>(background->Size());
  // The count must match exactly: four numbers in a space of three components throw, rather than
  // being cut.
  FLX_CHECK(num_components == m_base_cs.GetComponentNum(), "Invalid background color in shading dictionary");
  color.SetColorantNum(num_components);
  for (int i = 0; i < num_components; ++i) color[i] = background->GetAt(i)->GetNumber();
  return color;
}

bool ShadingImpl::GetAntialias() const {
  const SDF::Obj* const value = mp_obj->FindObj(SDF::e_AntiAlias);
  return value && value->GetBool();
}

double ShadingImpl::GetParamStart() const { REFUSE("GetParamStart"); }
double ShadingImpl::GetParamEnd() const { REFUSE("GetParamEnd"); }
bool ShadingImpl::IsExtendStart() const { REFUSE("IsExtendStart"); }
bool ShadingImpl::IsExtendEnd() const { REFUSE("IsExtendEnd"); }
void ShadingImpl::GetColor(double, double, ColorPt&) const { REFUSE("GetColor"); }
void ShadingImpl::GetColor(double, ColorPt&) const { REFUSE("GetColor"); }
void ShadingImpl::GetCoords(double&, double&, double&, double&, double&, double&) const {
  REFUSE("GetCoords");
}
void ShadingImpl::GetCoords(double&, double&, double&, double&) const { REFUSE("GetCoords"); }
void ShadingImpl::GetDomain(double&, double&, double&, double&) const { REFUSE("GetDomain"); }
Common::Matrix2D ShadingImpl::GetMatrix() const { REFUSE("GetMatrix"); }
// Patch shadings override only the plural form below, which takes a view, so asking one of them
// for a single mesh ends here.
GouraudMeshPtr ShadingImpl::GetGouraudMesh() const { REFUSE("GetGouraudMesh"); }
std::vector<GouraudMeshPtr> ShadingImpl::GetGouraudMeshes(const Common::Matrix2D&, const Rect&, double,
                                                          bool) const {
  REFUSE("GetGouraudMeshes");
}

}  // namespace flx::PDF::Shd
