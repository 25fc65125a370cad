#pragma once
#include "PDF/Base/Rect.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {

// The /SMask dictionary of a graphics state. Copy it freely; the document owns the objects.
class SoftMask {
public:
  SoftMask() = default;
  // Not valid for null, and for anything but a mask with a subtype and a transparency group.
  explicit SoftMask(SDF::Obj* mask);

  bool IsValid() const { return mp_mask != nullptr; }
  // Null when the mask isn't valid.
  SDF::Obj* GetSDFObj() const { return mp_mask; }

  // The rest throws when the mask isn't valid.
  // The form that draws the mask.
  SDF::Obj* GetGroupForm() const;
  // Empty when the group names none.
  ColorSpace GetColorSpace() const;
  // False, and all zero, when the form has none.
  bool GetBBox(Rect& box) const;
  Common::Matrix2D GetMatrix() const;
  // Null when there is none.
  SDF::Obj* GetTransferFunction() const;
  // Otherwise the group's luminosity is the mask.
  bool IsAlpha() const;
  // In the group's colour space; all zero when the count of components is wrong. False when there is none.
  bool GetBackdropColor(ColorPt& color) const;

private:
  SDF::Obj* mp_mask = nullptr;
};

}  // namespace flx::PDF
