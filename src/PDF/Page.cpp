/*
 * Reads a page's attributes from its dictionary and works out its boxes, rotation, size and
 * default matrix. Inheritable attributes are looked up from the page towards the root of the page
 * tree; contents, annotations and thumbnail are taken from the page itself. The sizes and matrices
 * build on IMPL_FLX_PageGetBox and IMPL_FLX_PageGetRotation, which replace missing values with
 * defaults. The methods of Page are mostly thin wrappers around these functions.
 */
#include "PDF/Page.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Matrix2D.h"
#include "Common/Numbers.h"
#include "PDF/ParentChain.h"
#include "PDF/Rect.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using SDF::Obj;

bool IMPL_FLX_PageIsValid(const Obj* page) {
  // The free check comes first, so a freed object isn't asked for its type.
  return page && !(page->IsIndirect() && page->IsFree()) && page->IsDict();
}

Obj* IMPL_FLX_PageFindInheritedAttribute(const Obj* page, const SDF::Name& key) {
  if (!IMPL_FLX_PageIsValid(page)) return nullptr;
  // The nearest value wins: a page without Rotate under a node with Rotate 90 gets 90, but its own
  // Rotate 0 would hide that.
  for (ParentChain chain(const_cast<Obj*>(page)); chain.GetNode(); chain.MoveUp()) {
    if (Obj* const value = chain.GetNode()->FindObj(key)) return value;
  }
  return nullptr;
}

Obj* IMPL_FLX_PageGetContents(const Obj* page) {
  return IMPL_FLX_PageIsValid(page) ? page->FindObj(SDF::e_Contents) : nullptr;
}

Obj* IMPL_FLX_PageGetResourceDict(const Obj* page) {
  Obj* const o = IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Resources);
  // Unlike missing contents, missing resources are an error. An invalid page ends here too, since
  // the lookup gives null for it.
  FLX_CHECK(o != 0, "Page resources not found.");
  return o;
}

Obj* IMPL_FLX_PageGetAnnots(const Obj* page) {
  return IMPL_FLX_PageIsValid(page) ? page->FindObj(SDF::e_Annots) : nullptr;
}

Obj* IMPL_FLX_PageGetThumb(const Obj* page) {
  return IMPL_FLX_PageIsValid(page) ? page->FindObj(SDF::e_Thumb) : nullptr;
}

SDF::StdName BoxTypeToName(Page::Box type) {
  switch (type) {
    case Page::e_media:
      return SDF::e_MediaBox;
    case Page::e_crop:
      return SDF::e_CropBox;
    case Page::e_bleed:
      return SDF::e_BleedBox;
    case Page::e_trim:
      return SDF::e_TrimBox;
    case Page::e_art:
      break;
  }
  // Also the answer for values outside the enum.
  return SDF::e_ArtBox;
}

Page::Box BoxNameToType(std::string_view name) {
  // Searches through BoxTypeToName, so the two directions can't disagree.
  for (const Page::Box type : {Page::e_media, Page::e_crop, Page::e_bleed, Page::e_trim, Page::e_art}) {
    if (name == SDF::StdNameTable::GetText(BoxTypeToName(type))) return type;
  }
  return Page::e_crop;
}

namespace {

// Null also for an array that is too short.
Obj* FindBoxArray(const Obj* page, SDF::StdName key) {
  Obj* const array = IMPL_FLX_PageFindInheritedAttribute(page, key);
  return array && array->Size() > 3 ? array : nullptr;
}

// Swapped corners still count as an area: 612 0 0 792 has one.
bool HasArea(const Rect& box) { return box.x1 != box.x2 && box.y1 != box.y2; }

// Gives a flat media box a tiny extent, so that its width and height aren't 0: 0 0 0 792 becomes 0
// 0 0.0001 792. A box that has an area is returned as stored, even with swapped corners.
Rect GetMediaBoxWithArea(const Obj* page) {
  constexpr double s_min_extent = 0.0001;
  Rect box = IMPL_FLX_PageGetMediaBox(page);
  if (HasArea(box)) return box;
  box.Normalize();
  if (box.x1 == box.x2) box.x2 += s_min_extent;
  if (box.y1 == box.y2) box.y2 += s_min_extent;
  return box;
}

}  // namespace

Rect IMPL_FLX_PageGetMediaBox(const Obj* page) {
  Obj* const array = FindBoxArray(page, SDF::e_MediaBox);
  // US Letter in points, for a page whose media box is missing or too short.
  return array ? Rect(array) : Rect(0, 0, 612, 792);
}

Rect IMPL_FLX_PageGetBox(const Obj* page, Page::Box type) {
  if (type == Page::e_media) return GetMediaBoxWithArea(page);
  const Rect media_box = IMPL_FLX_PageGetMediaBox(page);
  Rect crop_box = media_box;
  if (Obj* const array = FindBoxArray(page, SDF::e_CropBox)) {
    crop_box = Rect(array);
    // The crop box is cut to the media box: 100 100 700 700 on a Letter page becomes 100 100 612
    // 700. If that fails, the box is read again, because its variable was also the target of the
    // intersection, and used uncut as long as it has an area.
    if (!crop_box.IntersectRect(crop_box, media_box)) {
      crop_box = Rect(array);
      if (!HasArea(crop_box)) return GetMediaBoxWithArea(page);
    }
  }
  if (type != Page::e_bleed && type != Page::e_trim && type != Page::e_art) return crop_box;
  Obj* const array = IMPL_FLX_PageFindInheritedAttribute(page, BoxTypeToName(type));
  // A bleed, trim or art box that isn't given equals the crop box.
  if (!array) return crop_box;
  Rect box(array);
  // Cut to the media box and not to the crop box, so a trim box may reach beyond the crop box.
  box.IntersectRect(box, media_box);
  return box;
}

Rect IMPL_FLX_PageGetCropBox(const Obj* page) { return IMPL_FLX_PageGetBox(page, Page::e_crop); }

// Writes to the page itself, which hides an inherited box and leaves sibling pages alone.
void IMPL_FLX_PageSetBox(Obj* page, Page::Box type, const Rect& box) {
  page->PutRect(BoxTypeToName(type), box.x1, box.y1, box.x2, box.y2);
}

Page::Rotate IMPL_FLX_PageGetRotation(const Obj* page) {
  const Obj* const rotate = IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Rotate);
  if (!rotate || !rotate->IsNumber()) return Page::e_0;
  // fmod keeps the sign, so 360 is added before the second remainder: -90 becomes 270, and 450
  // becomes 90. Angles such as 45 count as no rotation.
  const int degrees = (Common::SaturatedInteger<int>(std::fmod(rotate->GetNumber(), 360)) + 360) % 360;
  return degrees % 90 == 0 ? static_cast<Page::Rotate>(degrees / 90) : Page::e_0;
}

namespace {

// Quarter turns are numbered from 0, so 90 and 270 degrees are the odd ones, 1 and 3.
bool IsTurnedSideways(const Obj* page) { return IMPL_FLX_PageGetRotation(page) % 2 == 1; }

}  // namespace

// A Letter page with Rotate 90 is 792 wide and 612 high. fabs covers boxes with swapped corners.
double IMPL_FLX_PageGetPageWidth(const Obj* page, Page::Box type) {
  const Rect box = IMPL_FLX_PageGetBox(page, type);
  return std::fabs(IsTurnedSideways(page) ? box.y2 - box.y1 : box.x2 - box.x1);
}

double IMPL_FLX_PageGetPageHeight(const Obj* page, Page::Box type) {
  const Rect box = IMPL_FLX_PageGetBox(page, type);
  return std::fabs(IsTurnedSideways(page) ? box.x2 - box.x1 : box.y2 - box.y1);
}

// Turns the page clockwise and moves the box's corner to the origin; with flip_y, y grows
// downwards from the top. At 90 degrees without flip_y, the lower left corner 0 0 of a Letter page
// goes to 0 612, the upper left. The box must be normalized, since x1 and y1 are taken as its
// lower left.
Common::Matrix2D IMPL_FLX_PageGetDefaultMatrix(const Obj* page, bool flip_y, const Rect& box,
                                               Page::Rotate extra_rotation) {
  std::uint32_t rotation = IMPL_FLX_PageGetRotation(page);
  // Quarter turns add up modulo 4: 270 plus 180 gives (3 + 2) % 4 = 1, which is 90. An extra
  // rotation outside the enum is ignored.
  if (extra_rotation <= Page::e_270) rotation = (rotation + extra_rotation) % 4;
  switch (rotation) {
    case Page::e_90:
      return flip_y ? Common::Matrix2D(0, 1, 1, 0, -box.y1, -box.x1)
                    : Common::Matrix2D(0, -1, 1, 0, -box.y1, box.x2);
    case Page::e_180:
      return flip_y ? Common::Matrix2D(-1, 0, 0, 1, box.x2, -box.y1)
                    : Common::Matrix2D(-1, 0, 0, -1, box.x2, box.y2);
    case Page::e_270:
      return flip_y ? Common::Matrix2D(0, -1, -1, 0, box.y2, box.x2)
                    : Common::Matrix2D(0, 1, -1, 0, box.y2, -box.x1);
    default:
      return flip_y ? Common::Matrix2D(1, 0, 0, -1, -box.x1, box.y2)
                    : Common::Matrix2D(1, 0, 0, 1, -box.x1, -box.y1);
  }
}

Common::Matrix2D IMPL_FLX_PageGetDefaultMatrixForBox(const Obj* page, bool flip_y, Page::Box type,
                                                     Page::Rotate extra_rotation) {
  Rect box = IMPL_FLX_PageGetBox(page, type);
  box.Normalize();
  return IMPL_FLX_PageGetDefaultMatrix(page, flip_y, box, extra_rotation);
}

bool Page::IsValid() const { return IMPL_FLX_PageIsValid(mp_leaf_node); }
Obj* Page::GetContents() const { return IMPL_FLX_PageGetContents(mp_leaf_node); }
Obj* Page::GetResourceDict() const { return IMPL_FLX_PageGetResourceDict(mp_leaf_node); }

int Page::GetIndex() const {
  const SDF::SDFDoc* const doc = mp_leaf_node ? mp_leaf_node->GetDoc() : nullptr;
  // Page numbers start at 1, so 0 means that there is no document to count in.
  return doc ? doc->GetImpl().GetPageNum(*mp_leaf_node) : 0;
}

void Page::SetRotation(Rotate rotation) {
  // 0 is written too, because erasing the key would let an inherited rotation through. Values
  // above e_180 become 270.
  mp_leaf_node->PutNumber(SDF::e_Rotate, rotation <= e_180 ? 90 * static_cast<int>(rotation) : 270);
}

std::size_t Page::GetNumAnnots() const {
  const Obj* const annots = IMPL_FLX_PageGetAnnots(mp_leaf_node);
  return annots ? annots->Size() : 0;
}

Obj* Page::GetAnnot(std::size_t index) const {
  const Obj* const annots = IMPL_FLX_PageGetAnnots(mp_leaf_node);
  // Annotations count from 0, unlike pages.
  return annots && index < annots->Size() ? annots->GetAt(index) : nullptr;
}

}  // namespace flx::PDF
