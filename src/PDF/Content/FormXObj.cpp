/*
 * Reads a form's box, matrix and transparency group from its dictionary at each call; only the
 * pointer to the form is kept, so changes to the dictionary show at once.
 */
#include "PDF/Content/FormXObj.h"

#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// Leaves the flag alone when the entry is missing or isn't a boolean, so callers must set their
// defaults beforehand.
void ReadFlag(const SDF::Obj* value, bool& flag) {
  if (value && value->IsBool()) flag = value->GetBool();
}

}  // namespace

bool FormXObj::GetBBox(Rect& box) const {
  SDF::Obj* const array = SDF::Require(mp_form).FindObj(SDF::e_BBox);
  const std::size_t size = array && array->IsArray() ? array->Size() : 0;
  // With five items the box is attached to the array although the answer is false; with three it
  // is attached to nothing.
  box.Attach(size >= 4 ? array : nullptr);
  return size == 4;
}

bool FormXObj::IsTransparencyGroup(bool& isolated, bool& knockout) const {
  const SDF::Obj* const group = SDF::Require(mp_form).FindObj(SDF::e_Group);
  if (!group || !SDF::IsNamed(group->FindObj(SDF::e_S), "Transparency")) return false;
  ReadFlag(group->FindObj(SDF::e_I), isolated);
  ReadFlag(group->FindObj(SDF::e_K), knockout);
  return true;
}

ColorSpace FormXObj::GetGroupColorSpace() const {
  SDF::Obj* const space = FindGroupColorSpace();
  return space ? ColorSpace(space) : ColorSpace::CreateDeviceCMYK();
}

int FormXObj::GetGroupColorSpaceType(int default_pixel_size) const {
  // May be empty, in which case the type counts as e_null and the default is returned.
  const ColorSpace space(FindGroupColorSpace());
  const ColorSpace::Type type = space ? space.GetType() : ColorSpace::e_null;
  if (type == ColorSpace::e_device_rgb) return 4;
  return type == ColorSpace::e_device_cmyk ? 5 : default_pixel_size;
}

Common::Matrix2D FormXObj::GetMatrix() const {
  return ReadMatrixFromArray(SDF::Require(mp_form).FindObj(SDF::e_Matrix));
}

SDF::Obj* FormXObj::FindGroupColorSpace() const {
  const SDF::Obj* const group = SDF::Require(mp_form).FindObj(SDF::e_Group);
  // Unlike IsTransparencyGroup, this doesn't ask for the group's /S.
  return group && group->IsDict() ? group->FindObj(SDF::e_CS) : nullptr;
}

}  // namespace flx::PDF
