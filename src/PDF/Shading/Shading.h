#pragma once
#include "PDF/Color/ColorSpace.h"
#include "SDF/SharedResource.h"

namespace flx::Common {
class Matrix2D;
}

namespace flx::PDF {
class ColorPt;
class Rect;
namespace Shd {
class ShadingImpl;
}

// A handle on the shading of a PDF object, shared by all who use that object. Copy it freely; an empty one
// throws "NULL Shading", and so does an operation that the type of the shading lacks, with its own message.
// Threads may read one shading at once.
//
// All but the colours is read from the dictionary on each call: ask once, not for each pixel.
class Shading : public SDF::SharedResourcePtr {
public:
  // /ShadingType less one.
  enum Type : int {
    e_function_shading,
    e_axial_shading,
    e_radial_shading,
    e_free_gouraud_shading,
    e_lattice_gouraud_shading,
    e_coons_shading,
    e_tensor_shading,
    e_null
  };

  Shading() = default;
  // Empty when there is no object. Throws when the object is no shading.
  explicit Shading(SDF::Obj* obj);
  // The same shading with its colours read in another space of as many components, such as a default colour
  // space of the page. Other handles aren't affected.
  Shading WithColorSpace(const ColorSpace& space) const;

  // Null for an empty handle.
  SDF::Obj* GetSDFObj() const;
  Type GetType() const;
  ColorSpace GetColorSpace() const;
  bool HasBBox() const;
  // All zero when there is none.
  Rect GetBBox() const;
  bool HasBackground() const;
  ColorPt GetBackground() const;
  bool GetAntialias() const;

  // Axial and radial shadings. `GetColor` applies neither the domain nor the extension.
  double GetParamStart() const;
  double GetParamEnd() const;
  bool IsExtendStart() const;
  bool IsExtendEnd() const;
  void GetColor(double t, ColorPt& color) const;
  void GetCoords(double& x0, double& y0, double& x1, double& y1) const;
  void GetCoords(double& x0, double& y0, double& r0, double& x1, double& y1, double& r1) const;

  // Function-based shadings.
  void GetColor(double x, double y, ColorPt& color) const;
  void GetDomain(double& x0, double& x1, double& y0, double& y1) const;
  Common::Matrix2D GetMatrix() const;

  // For whoever asks for colours in a loop, or for meshes.
  const Shd::ShadingImpl& Impl(const char* method = __builtin_FUNCTION(), int line = __builtin_LINE()) const;

private:
  ColorSpace m_replaced_cs;
};

}  // namespace flx::PDF
