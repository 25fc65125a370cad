#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace flx::Common {
class Matrix2D;
}
namespace flx::SDF {
class Name;
class Obj;
enum StdName : std::uint32_t;
}  // namespace flx::SDF

namespace flx::PDF {
class Annot;
class Rect;

// A page of a document: a handle on its dictionary, which owns nothing. The document must outlive it. The
// page may change through a constant handle too, such as that of an iterator.
class Page {
public:
  enum Box : std::uint32_t { e_media, e_crop, e_bleed, e_trim, e_art };
  // Clockwise.
  enum Rotate : std::uint32_t { e_0, e_90, e_180, e_270 };

  explicit Page(SDF::Obj* leaf_node = nullptr) : mp_leaf_node(leaf_node) {}

  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_leaf_node; }
  SDF::Obj* GetContents() const;
  SDF::Obj* GetResourceDict() const;
  // Counts from 1; 0 when the page isn't in its document's page tree.
  int GetIndex() const;

  // See IMPL_FLX_PageGetBox.
  Rect GetBox(Box type) const;
  void SetBox(Box type, const Rect& box) const;
  Rotate GetRotation() const;
  void SetRotation(Rotate rotation) const;

  std::size_t GetNumAnnots() const;
  // Null when there is no such annotation.
  SDF::Obj* GetAnnot(std::size_t index) const;
  void AnnotPushBack(const Annot& annot) const;
  // Throws unless the factor is above 0.
  void Scale(double scale) const;

private:
  friend class PageIterator;
  SDF::Obj* mp_leaf_node;
};

// The same and more for page dictionaries. The read operations accept null and whatever else is no page.

bool IMPL_FLX_PageIsValid(const SDF::Obj* page);
// The value in the page or the nearest node above that has one, or null.
SDF::Obj* IMPL_FLX_PageFindInheritedAttribute(const SDF::Obj* page, const SDF::Name& key);
// The same for any node, and the node that has it.
SDF::Obj* FindInheritedAttributeHolder(const SDF::Obj* node, const SDF::Name& key, SDF::Obj*& holder);
// A stream or an array of them, or null.
SDF::Obj* IMPL_FLX_PageGetContents(const SDF::Obj* page);
// Throws when there are none.
SDF::Obj* IMPL_FLX_PageGetResourceDict(const SDF::Obj* page);
// Null when there are none.
SDF::Obj* IMPL_FLX_PageGetAnnots(const SDF::Obj* page);
// An image stream or null.
SDF::Obj* IMPL_FLX_PageGetThumb(const SDF::Obj* page);

// Boxes are bound to the array they were read from. They may have their corners in any order.
SDF::StdName BoxTypeToName(Page::Box type);
// The crop box for an unknown name.
Page::Box BoxNameToType(std::string_view name);
// As it stands in the file.
Rect IMPL_FLX_PageGetMediaBox(const SDF::Obj* page);
// The box in effect: within the media box and never without area, but for bleed, trim and art boxes that lie
// wholly outside, which are all zero.
Rect IMPL_FLX_PageGetBox(const SDF::Obj* page, Page::Box type);
Rect IMPL_FLX_PageGetCropBox(const SDF::Obj* page);
// Around all that the page's content paints and doesn't clip away, within the crop box, and with the layers
// that are on by default. All zero when there is nothing. Reads the whole content; throws for what is no
// page.
Rect IMPL_FLX_PageGetVisibleContentBox(SDF::Obj* page);
void IMPL_FLX_PageSetBox(SDF::Obj* page, Page::Box type, const Rect& box);
Page::Rotate IMPL_FLX_PageGetRotation(const SDF::Obj* page);
// The size as displayed, that is rotated.
double IMPL_FLX_PageGetPageWidth(const SDF::Obj* page, Page::Box type);
double IMPL_FLX_PageGetPageHeight(const SDF::Obj* page, Page::Box type);
// From the page to a space whose origin is the corner of the displayed box, which must be normalised. The y
// axis points down when flipped.
Common::Matrix2D IMPL_FLX_PageGetDefaultMatrix(const SDF::Obj* page, bool flip_y, const Rect& box,
                                               Page::Rotate extra_rotation);
Common::Matrix2D IMPL_FLX_PageGetDefaultMatrixForBox(const SDF::Obj* page, bool flip_y, Page::Box type,
                                                     Page::Rotate extra_rotation);

// Puts the annotation before the one at this index, or at the end. Nothing happens with one that isn't valid.
void IMPL_FLX_PageAnnotInsert(SDF::Obj* page, std::size_t position, SDF::Obj* annot);
// Its popup goes too unless another annotation of the page shares it. The object is gone afterwards if it was
// a direct one.
void IMPL_FLX_PageAnnotRemove(SDF::Obj* page, SDF::Obj* annot);
// Enlarges or shrinks the contents, the boxes and the annotations' rectangles.
void IMPL_FLX_PageScale(SDF::Obj* page, double scale);

}  // namespace flx::PDF
