/*
 * Gives read access to a PDF shading: static functions hand its SDF object to the factory, and the
 * Shading they return tells its colour space, bounds, background and antialiasing.
 */
#pragma once
#include <folivex/Runtime/Activation.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class ColorPt;
class ColorSpace;
class Rect;

// In the order of PDF's ShadingType numbers, but from 0: an axial shading is 2 in a document and 1
// here.
enum class ShadingType {
  e_function_shading,
  e_axial_shading,
  e_radial_shading,
  e_free_gouraud_shading,
  e_lattice_gouraud_shading,
  e_coons_shading,
  e_tensor_shading,
  e_null
};

// A smooth transition between colours.
class Shading : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Shading";
    virtual Ref<Shading> New(const Ref<SDF::Obj>& shading) = 0;
    virtual ShadingType GetShadingType(const Ref<SDF::Obj>& shading) = 0;
  };
  // Whether the object is a shading shows at the first use.
  static Ref<Shading> New(const Ref<SDF::Obj>& shading) { return Factory<Statics>().New(shading); }
  static Ref<Shading> Create(const Ref<SDF::Obj>& shading) { return New(shading); }
  // Needs only the object, so callers can learn the type without making a Shading.
  static ShadingType GetShadingType(const Ref<SDF::Obj>& shading) {
    return Factory<Statics>().GetShadingType(shading);
  }

  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  virtual Ref<ColorSpace> GetColorSpace() = 0;
  virtual bool HasBBox() = 0;
  // All zero when there is none.
  virtual Ref<Rect> GetBBox() = 0;
  virtual bool HasBackground() = 0;
  // Its components are in the shading's own colour space, so read them with GetColorSpace.
  virtual Ref<ColorPt> GetBackground() = 0;
  virtual bool GetAntialias() = 0;
};

}  // namespace folivex::PDF
