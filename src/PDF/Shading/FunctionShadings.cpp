/*
 * Answers questions about function-based, axial and radial shadings by reading their dictionary
 * entries at each call, and passes colour requests on to the functions that the constructor has
 * set up. Missing Domain and Extend entries have defaults here; Function and Coords have none.
 */
#include "PDF/Shading/FunctionShadings.h"

#include <initializer_list>

#include "PDF/Base/Rect.h"
#include "SDF/Obj.h"

namespace flx::PDF::Shd {

namespace {

// The order of the pointers is that of the array's elements: for a radial shading, element 2 goes
// to r0 and element 3 to x1.
void ReadNumbers(const SDF::Obj* array, std::initializer_list<double*> results) {
  std::size_t index = 0;
  for (double* result : results) *result = array->GetAt(index++)->GetNumber();
}

// Each input runs from 0 to 1 unless the shading says otherwise.
double DomainLimit(const SDF::Obj* shading, std::size_t index) {
  const SDF::Obj* const domain = shading->FindObj(SDF::e_Domain);
  // Even positions are lower limits and odd ones upper limits, so without a Domain index 2 gives 0
  // and index 3 gives 1.
  return domain ? domain->GetAt(index)->GetNumber() : static_cast<double>(index % 2);
}

}  // namespace

// The base is constructed first, so GetColorSpace() can already tell how many components the
// functions must yield.
ShadingByFunctions::ShadingByFunctions(SDF::Obj* obj)
    : ShadingImpl(obj), m_functs(obj->Get(SDF::e_Function).Value(), GetColorSpace().GetComponentNum()) {}

void FunctionShading::GetColor(double x, double y, ColorPt& color) const {
  const double point[] = {x, y};
  m_functs.Eval(point, color);
}

void FunctionShading::GetDomain(double& x0, double& x1, double& y0, double& y1) const {
  x0 = DomainLimit(GetSDFObj(), 0);
  x1 = DomainLimit(GetSDFObj(), 1);
  y0 = DomainLimit(GetSDFObj(), 2);
  y1 = DomainLimit(GetSDFObj(), 3);
}

Common::Matrix2D FunctionShading::GetMatrix() const {
  return ReadMatrixFromArray(GetSDFObj()->FindObj(SDF::e_Matrix));
}

double GradientShading::GetParamStart() const { return DomainLimit(GetSDFObj(), 0); }
double GradientShading::GetParamEnd() const { return DomainLimit(GetSDFObj(), 1); }
void GradientShading::GetColor(double t, ColorPt& color) const { m_functs.Eval({&t, 1}, color); }

// A damaged entry shouldn't cost the whole gradient.
bool GradientShading::IsExtended(std::size_t end) const {
  const SDF::Obj* const extend = GetSDFObj()->FindObj(SDF::e_Extend);
  // A missing entry, one that is no array and one too short for this end all mean that the
  // gradient stops there.
  if (!extend || !extend->IsArray() || end >= extend->Size()) return false;
  const SDF::Obj* const value = extend->GetAt(end);
  return value->IsBool() && value->GetBool();
}

void AxialShading::GetCoords(double& x0, double& y0, double& x1, double& y1) const {
  ReadNumbers(GetSDFObj()->Get(SDF::e_Coords).Value(), {&x0, &y0, &x1, &y1});
}

void RadialShading::GetCoords(double& x0, double& y0, double& r0, double& x1, double& y1, double& r1) const {
  ReadNumbers(GetSDFObj()->Get(SDF::e_Coords).Value(), {&x0, &y0, &r0, &x1, &y1, &r1});
}

}  // namespace flx::PDF::Shd
