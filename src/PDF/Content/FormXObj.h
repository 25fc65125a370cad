#pragma once
#include "PDF/Base/Rect.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {

// What a form XObject says about its place and its transparency. The document owns the form.
class FormXObj {
public:
  FormXObj() = default;
  explicit FormXObj(SDF::Obj* form) : mp_form(form) {}

  // True only for an array of exactly four items.
  bool GetBBox(Rect& box) const;
  // A flag that the group doesn't state keeps its value.
  bool IsTransparencyGroup(bool& isolated, bool& knockout) const;
  // DeviceCMYK when the group names none.
  ColorSpace GetGroupColorSpace() const;
  // The bytes of a pixel to blend the group in, with alpha: 4 for DeviceRGB, 5 for DeviceCMYK, else the
  // default.
  int GetGroupColorSpaceType(int default_pixel_size) const;
  Common::Matrix2D GetMatrix() const;

private:
  SDF::Obj* FindGroupColorSpace() const;

  SDF::Obj* mp_form = nullptr;
};

}  // namespace flx::PDF
