/*
 * Checks a soft mask dictionary once, when it is wrapped, and reads its entries on demand. A mask
 * that fails IsWellFormed() is kept as null, the same as none. The getters fetch the mask through
 * SDF::Require(), and those about the group start from GetGroupForm().
 */
#include "PDF/Content/State/SoftMask.h"

#include "PDF/Base/ColorPt.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

bool IsWellFormed(const SDF::Obj* mask) {
  if (!mask || !(mask->IsDict() || mask->IsStream())) return false;
  const SDF::Obj* const subtype = mask->FindObj(SDF::e_S);
  const SDF::Obj* const form = mask->FindObj(SDF::e_G);
  if (!subtype || !subtype->IsName() || !form || !form->IsStream()) return false;
  // GetColorSpace() reads the group without a check of its own, so a form without one is refused
  // here.
  const SDF::Obj* const group = form->FindObj(SDF::e_Group);
  return group && group->IsDict();
}

}  // namespace

SoftMask::SoftMask(SDF::Obj* mask) : mp_mask(IsWellFormed(mask) ? mask : nullptr) {}

SDF::Obj* SoftMask::GetGroupForm() const { return SDF::Require(mp_mask).Get(SDF::e_G).Value(); }

ColorSpace SoftMask::GetColorSpace() const {
  return ColorSpace(GetGroupForm()->Get(SDF::e_Group).Value()->FindObj(SDF::e_CS));
}

bool SoftMask::GetBBox(Rect& box) const {
  SDF::Obj* const array = GetGroupForm()->FindObj(SDF::e_BBox);
  box.Attach(array);
  return array != nullptr;
}

Common::Matrix2D SoftMask::GetMatrix() const {
  return ReadMatrixFromArray(GetGroupForm()->FindObj(SDF::e_Matrix));
}

SDF::Obj* SoftMask::GetTransferFunction() const { return SDF::Require(mp_mask).FindObj(SDF::e_TR); }

bool SoftMask::IsAlpha() const { return SDF::IsNamed(SDF::Require(mp_mask).FindObj(SDF::e_S), "Alpha"); }

bool SoftMask::GetBackdropColor(ColorPt& color) const {
  const SDF::Obj* const backdrop = SDF::Require(mp_mask).FindObj(SDF::e_BC);
  if (!backdrop || !backdrop->IsArray()) return false;
  const int count = GetColorSpace().GetComponentNum();
  const bool fits = backdrop->Size() == static_cast<std::size_t>(count);
  color.SetColorantNum(count);
  // An array of the wrong length gives zeros throughout: 3 numbers for a group of 1 component set
  // a single 0, and the answer is still true.
  for (int i = 0; i < count; ++i) color[i] = fits ? backdrop->GetAt(i)->GetNumber() : 0;
  return true;
}

}  // namespace flx::PDF
