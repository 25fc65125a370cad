/*
 * Arranges three kinds of shading in layers: the root holds the functions, the middle layer adds
 * the single parameter t with its limits and extension, and the final classes add their type and
 * geometry. The functions are built once with the object, while domain, matrix, coordinates and
 * extension are looked up in the dictionary whenever they are asked for.
 */
#pragma once
#include "PDF/Shading/ShadingFunctions.h"
#include "PDF/Shading/ShadingImpl.h"

namespace flx::PDF::Shd {

// The shadings whose colours all come from functions.
class ShadingByFunctions : public ShadingImpl {
protected:
  explicit ShadingByFunctions(SDF::Obj* obj);

  // Set only by the constructor; the GetColor overrides below evaluate it.
  const ShadingFunctions m_functs;
};

class FunctionShading final : public ShadingByFunctions {
public:
  explicit FunctionShading(SDF::Obj* obj) : ShadingByFunctions(obj) {}
  Shading::Type GetType() const override { return Shading::e_function_shading; }
  using ShadingImpl::GetColor;
  // Without the using-declaration above, this override would hide the base's GetColor overload
  // that takes a single parameter.
  void GetColor(double x, double y, ColorPt& color) const override;
  std::size_t CountColorSteps() const override { return m_functs.CountSteps(); }
  void GetDomain(double& x0, double& x1, double& y0, double& y1) const override;
  Common::Matrix2D GetMatrix() const override;
};

// The colour runs with one parameter, between two lines or two circles.
class GradientShading : public ShadingByFunctions {
public:
  double GetParamStart() const override;
  double GetParamEnd() const override;
  // The argument is the position in the Extend array: 0 for the side of GetParamStart, 1 for that
  // of GetParamEnd.
  bool IsExtendStart() const override { return IsExtended(0); }
  bool IsExtendEnd() const override { return IsExtended(1); }
  using ShadingImpl::GetColor;
  void GetColor(double t, ColorPt& color) const override;

protected:
  using ShadingByFunctions::ShadingByFunctions;

private:
  bool IsExtended(std::size_t end) const;
};

class AxialShading final : public GradientShading {
public:
  explicit AxialShading(SDF::Obj* obj) : GradientShading(obj) {}
  Shading::Type GetType() const override { return Shading::e_axial_shading; }
  using ShadingImpl::GetCoords;
  void GetCoords(double& x0, double& y0, double& x1, double& y1) const override;
};

class RadialShading final : public GradientShading {
public:
  explicit RadialShading(SDF::Obj* obj) : GradientShading(obj) {}
  Shading::Type GetType() const override { return Shading::e_radial_shading; }
  using ShadingImpl::GetCoords;
  void GetCoords(double& x0, double& y0, double& r0, double& x1, double& y1, double& r1) const override;
};

}  // namespace flx::PDF::Shd
