/*
 * Reads and changes page dictionaries. The free functions do the work, and the methods of Page
 * hand their node to them. Resources, boxes and rotation are looked up in the page and then in the
 * nodes above it, whereas contents and annotations come from the page itself. Sizes and default
 * matrices are derived from the box in effect and the rotation. Boxes and rotation are written to
 * the page's own dictionary, so a value that other pages inherit stays as it is.
 */
#include "PDF/Pages/Page.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "Filters/NumberText.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Base/Rect.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

bool IMPL_FLX_PageIsValid(const Obj* page) { return SDF::Exists(page) && page->IsDict(); }

Obj* FindInheritedAttributeHolder(const Obj* node, const SDF::Name& key, Obj*& holder) {
  // The chain starts at the node itself, so its own value wins over those above. The holder is set
  // only when a value is found; callers mustn't read it after a null result.
  for (ParentChain chain(const_cast<Obj*>(node)); chain.GetNode(); chain.MoveUp()) {
    if (Obj* const value = chain.GetNode()->FindObj(key)) {
      holder = chain.GetNode();
      return value;
    }
  }
  return nullptr;
}

// The node that lists the page, for one whose /Parent leads elsewhere. Null for a sound page, and for one
// that isn't in the tree.
static Obj* FindLostParent(const Obj& page) {
  const Obj* const parent = SDF::FindUnloaded(page, SDF::e_Parent);
  // A parent that has a /Kids array is taken at its word; whether the array lists this page isn't
  // checked. This keeps the search of the page tree below for damaged pages.
  if (!parent || SDF::FindArray(SDF::FindDict(&page, SDF::e_Parent), SDF::e_Kids)) return nullptr;
  const SDF::SDFDoc* const doc = page.GetDoc();
  const int number = doc ? doc->GetImpl().GetPageNum(page) : 0;
  if (number == 0) return nullptr;
  // The last step of the path is the node whose /Kids holds the page. The path is empty when the
  // root of the tree is itself the page, and then there is nothing to inherit from.
  const PageIterator place(IMPL_FLX_PDFDocGetPageTreeRoot(*doc), static_cast<std::uint32_t>(number));
  return place.GetPath().empty() ? nullptr : place.GetPath().back().node;
}

Obj* IMPL_FLX_PageFindInheritedAttribute(const Obj* page, const SDF::Name& key) {
  if (!IMPL_FLX_PageIsValid(page)) return nullptr;
  Obj* holder;
  // The way up through /Parent is tried first, as finding a lost parent means finding the page's
  // number in the whole document.
  if (Obj* const value = FindInheritedAttributeHolder(page, key, holder)) return value;
  Obj* const parent = FindLostParent(*page);
  return parent ? FindInheritedAttributeHolder(parent, key, holder) : nullptr;
}

Obj* IMPL_FLX_PageGetContents(const Obj* page) {
  return IMPL_FLX_PageIsValid(page) ? page->FindObj(SDF::e_Contents) : nullptr;
}

Obj* IMPL_FLX_PageGetResourceDict(const Obj* page) {
  Obj* const o = IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Resources);
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(o != 0, "Page resources not found.");
  return o;
}

Obj* IMPL_FLX_PageGetAnnots(const Obj* page) {
  return IMPL_FLX_PageIsValid(page) ? page->FindObj(SDF::e_Annots) : nullptr;
}

Obj* IMPL_FLX_PageGetThumb(const Obj* page) {
  if (!IMPL_FLX_PageIsValid(page)) return nullptr;
  if (Obj* const thumbnail = page->FindObj(SDF::e_Thumb)) return thumbnail;
  SDF::DocImpl* const doc = page->GetDoc() ? &page->GetDoc()->GetImpl() : nullptr;
  // A document that is being downloaded can supply a thumbnail that the page dictionary doesn't
  // have. For other inputs the cast gives null, and so does the function.
  auto* const download = doc ? dynamic_cast<SDF::IDownload*>(doc->GetInput()) : nullptr;
  return download ? download->GetPageThumbnail(static_cast<std::uint32_t>(doc->GetPageNum(*page))) : nullptr;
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
    // Leaves the switch for the return below, which an unknown value reaches too.
    case Page::e_art:
      break;
  }
  return SDF::e_ArtBox;
}

Page::Box BoxNameToType(std::string_view name) {
  // Goes through BoxTypeToName instead of a second table, so the two directions can't disagree.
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

// Corners may come in any order, so only equal coordinates mean that there is no area; a negative
// width is fine.
bool HasArea(const Rect& box) { return box.x1 != box.x2 && box.y1 != box.y2; }

Rect GetMediaBoxWithArea(const Obj* page) {
  constexpr double min_extent = 0.0001;
  Rect box = IMPL_FLX_PageGetMediaBox(page);
  if (HasArea(box)) return box;
  // Only a box without area is changed. Once the corners are in order, the flat side is widened: 0
  // 0 0 792 becomes 0 0 0.0001 792, so that callers can divide by the width.
  box.Normalize();
  if (box.x1 == box.x2) box.x2 += min_extent;
  if (box.y1 == box.y2) box.y2 += min_extent;
  return box;
}

}  // namespace

Rect IMPL_FLX_PageGetMediaBox(const Obj* page) {
  Obj* const array = FindBoxArray(page, SDF::e_MediaBox);
  return array ? Rect(array) : Rect(0, 0, 612, 792);
}

Rect IMPL_FLX_PageGetBox(const Obj* page, Page::Box type) {
  if (type == Page::e_media) return GetMediaBoxWithArea(page);
  const Rect media_box = IMPL_FLX_PageGetMediaBox(page);
  Rect crop_box = media_box;
  if (Obj* const array = FindBoxArray(page, SDF::e_CropBox)) {
    crop_box = Rect(array);
    if (!crop_box.IntersectRect(crop_box, media_box)) {
      // The crop box lies wholly outside the media box. It is read again, because the failed
      // intersection may have changed it, and is then used unclipped. Only a crop box without area
      // gives way to the media box.
      crop_box = Rect(array);
      if (!HasArea(crop_box)) return GetMediaBoxWithArea(page);
    }
  }
  // Unknown types are treated as the crop box.
  if (type != Page::e_bleed && type != Page::e_trim && type != Page::e_art) return crop_box;
  Obj* const array = IMPL_FLX_PageFindInheritedAttribute(page, BoxTypeToName(type));
  // A missing bleed, trim or art box defaults to the crop box, but one that is there is clipped to
  // the media box and may thus reach beyond the crop box.
  if (!array) return crop_box;
  Rect box(array);
  box.IntersectRect(box, media_box);
  return box;
}

Rect IMPL_FLX_PageGetCropBox(const Obj* page) { return IMPL_FLX_PageGetBox(page, Page::e_crop); }

void IMPL_FLX_PageSetBox(Obj* page, Page::Box type, const Rect& box) {
  SDF::Require(page).PutRect(BoxTypeToName(type), box.x1, box.y1, box.x2, box.y2);
}

Page::Rotate IMPL_FLX_PageGetRotation(const Obj* page) {
  const Obj* const rotate = IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Rotate);
  if (!rotate || !rotate->IsNumber()) return Page::e_0;
  // The remainder is taken before the conversion, so huge values fit into an int. Adding 360
  // brings negative angles into range: -90 becomes 270 and gives e_270, while 450 becomes 90 and
  // gives e_90. What is no multiple of 90, such as 45, counts as unrotated.
  const int degrees = (Common::SaturatedInteger<int>(std::fmod(rotate->GetNumber(), 360)) + 360) % 360;
  return degrees % 90 == 0 ? static_cast<Page::Rotate>(degrees / 90) : Page::e_0;
}

namespace {

// The odd values are e_90 and e_270, for which width and height change places.
bool IsTurnedSideways(const Obj* page) { return IMPL_FLX_PageGetRotation(page) % 2 == 1; }

}  // namespace

double IMPL_FLX_PageGetPageWidth(const Obj* page, Page::Box type) {
  const Rect box = IMPL_FLX_PageGetBox(page, type);
  return std::fabs(IsTurnedSideways(page) ? box.y2 - box.y1 : box.x2 - box.x1);
}

double IMPL_FLX_PageGetPageHeight(const Obj* page, Page::Box type) {
  const Rect box = IMPL_FLX_PageGetBox(page, type);
  return std::fabs(IsTurnedSideways(page) ? box.x2 - box.x1 : box.y2 - box.y1);
}

Common::Matrix2D IMPL_FLX_PageGetDefaultMatrix(const Obj* page, bool flip_y, const Rect& box,
                                               Page::Rotate extra_rotation) {
  std::uint32_t rotation = IMPL_FLX_PageGetRotation(page);
  // The turns add up modulo 4: a page at e_270 with an extra e_180 gives (3 + 2) % 4 = 1, that is
  // e_90. An extra rotation out of range is ignored.
  if (extra_rotation <= Page::e_270) rotation = (rotation + extra_rotation) % 4;
  switch (rotation) {
    // Each matrix turns the page and then moves the box back to the origin. For a box of 0 0 612
    // 792 turned by 90 degrees without flipping, the corner (612, 0) lands on (0, 0), and (0, 0)
    // on (0, 612).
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
  // The matrices take x1 and y1 for the lower and x2 and y2 for the upper bounds. With swapped
  // corners they would move the page away from the origin.
  box.Normalize();
  return IMPL_FLX_PageGetDefaultMatrix(page, flip_y, box, extra_rotation);
}

namespace {

bool IsAnnot(const Obj* obj) { return SDF::Exists(obj) && obj->IsDict(); }

}  // namespace

void IMPL_FLX_PageAnnotInsert(Obj* page, std::size_t position, Obj* annot) {
  if (!IsAnnot(annot)) return;
  Obj* annots = SDF::Require(page).FindObj(SDF::e_Annots);
  if (!annots) {
    // The array is created only once there is a valid annotation to put in, so a rejected one
    // leaves the page unchanged.
    annots = page->GetDoc()->CreateIndirectArray();
    page->Put(SDF::e_Annots, annots);
  }
  // What the array holds afterwards may be another object than the one passed in, so /P is set on
  // the result.
  Obj* const stored = SDF::InsertValue(*annots, position, annot);
  if (Obj* const reference = SDF::GetReference(page)) {
    stored->Put(SDF::e_P, reference);
  } else {
    // A page that can't be referred to leaves no /P, since an old one could point to the page that
    // the annotation came from.
    stored->Erase(SDF::e_P);
  }
}

void IMPL_FLX_PageAnnotRemove(Obj* page, Obj* annot) {
  Obj* const annots = IMPL_FLX_PageGetAnnots(page);
  if (!annot || !annots) return;
  // A direct popup goes with its annotation.
  Obj* popup = SDF::GetReference(annot->FindObj(SDF::e_Popup));
  std::optional<std::size_t> found;
  // The loop goes on after the annotation is found, because one further on may share the popup.
  // Sharing clears the popup, which then stays on the page.
  for (std::size_t i = 0; i < annots->Size(); ++i) {
    Obj* const other = annots->GetAt(i);
    if (other->IsEqual(annot)) {
      found = i;
    } else if (popup && IsAnnot(other) && popup->IsEqual(other->FindObj(SDF::e_Popup))) {
      popup = nullptr;
    }
  }
  if (found) {
    // This must come before the removal from the array, which destroys a direct annotation. From
    // there on the annotation isn't touched; the popup was fetched above.
    annot->Erase(SDF::e_P);
    annots->EraseAt(*found);
  }
  // Only a popup without a /Popup of its own is removed, so the call goes no deeper than one
  // level, even if two annotations name each other.
  if (popup && popup->IsDict() && !popup->FindObj(SDF::e_Popup)) IMPL_FLX_PageAnnotRemove(page, popup);
}

namespace {

// Marks the stream in front of a page's contents that scales them.
constexpr char s_scale_key[] = "__folivex_xform";

// What the contents are scaled by already; 0 when they aren't.
double GetContentScale(const Obj& contents) {
  // A scaled page has an array with the scaling stream first and at least one stream of contents
  // after it.
  if (!contents.IsArray() || contents.Size() < 2 || !contents.GetAt(0)->IsStream()) return 0;
  const Obj* const scale = contents.GetAt(0)->FindObj(s_scale_key);
  return scale && scale->IsNumber() ? std::max(scale->GetNumber(), 0.0) : 0;
}

Obj* CreateScalingStream(SDF::SDFDoc& doc, double scale) {
  char buffer[64];
  const std::string number = Filters::NumberToText(scale, buffer, sizeof buffer);
  // Both axes get the same factor, so a scale of 2 gives a matrix of 2 0 0 2 0 0. The space at the
  // end keeps the operator apart from what follows.
  const std::string text = number + " 0 0 " + number + " 0 0 cm ";
  Obj* const stream =
      doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  // With the factor on record, the next scaling can replace this stream instead of putting another
  // in front.
  stream->PutNumber(s_scale_key, scale);
  return stream;
}

// Other pages may share the contents, so the page gets an array of its own.
void ScaleContents(Obj& page, Obj& contents, double scale) {
  const double old_scale = GetContentScale(contents);
  auto scaled = std::make_unique<SDF::Array>();
  // Factors multiply: contents scaled by 2 and now by 3 get one stream with 6. The old scaling
  // stream at index 0 is then left out of the copy below, or it would apply twice.
  scaled->PushBack(CreateScalingStream(*page.GetDoc(), old_scale > 0 ? scale * old_scale : scale));
  if (contents.IsArray()) {
    for (std::size_t i = old_scale > 0 ? 1 : 0; i < contents.Size(); ++i)
      SDF::InsertValue(*scaled, scaled->Size(), contents.GetAt(i));
  } else {
    SDF::InsertValue(*scaled, 1, &contents);
  }
  // The array is released only after the page has taken it, so it isn't lost if this throws.
  page.Put(SDF::e_Contents, scaled.get());
  (void)scaled.release();
}

Rect Scaled(const Rect& rect, double scale) {
  return {rect.x1 * scale, rect.y1 * scale, rect.x2 * scale, rect.y2 * scale};
}

}  // namespace

void IMPL_FLX_PageScale(Obj* page, double scale) {
  FLX_CHECK(scale>0, "Scale factor must be positive");
  // A page without contents is left as it is, boxes and annotations included.
  Obj* const contents = IMPL_FLX_PageGetContents(page);
  if (!contents) return;

  // What can't be read must show before anything changes.
  std::vector<std::pair<Page::Box, Rect>> boxes;
  // These are the boxes in effect, which depend on each other: a crop box is clipped to the media
  // box. All must be read before one is written, or a later one would be clipped to a scaled box.
  // Inherited and default boxes become entries of the page itself, so afterwards it has all five.
  for (const Page::Box type : {Page::e_crop, Page::e_media, Page::e_bleed, Page::e_trim, Page::e_art})
    boxes.emplace_back(type, Scaled(IMPL_FLX_PageGetBox(page, type), scale));
  std::vector<std::pair<Obj*, Rect>> annots;
  for (std::size_t i = 0; i < Page(page).GetNumAnnots(); ++i) {
    Obj* const annot = Page(page).GetAnnot(i);
    Obj* const rect = IsAnnot(annot) ? SDF::FindArray(annot, SDF::e_Rect) : nullptr;
    if (rect && rect->Size() == 4) annots.emplace_back(annot, Scaled(Rect(rect), scale));
  }

  ScaleContents(*page, *contents, scale);
  for (const auto& [type, box] : boxes) IMPL_FLX_PageSetBox(page, type, box);
  for (auto& [annot, rect] : annots) {
    // Annotation rectangles are written with the lower left corner first, whatever their order
    // was.
    rect.Normalize();
    annot->PutRect(SDF::e_Rect, rect.x1, rect.y1, rect.x2, rect.y2);
  }
}

bool Page::IsValid() const { return IMPL_FLX_PageIsValid(mp_leaf_node); }
Obj* Page::GetContents() const { return IMPL_FLX_PageGetContents(mp_leaf_node); }
Obj* Page::GetResourceDict() const { return IMPL_FLX_PageGetResourceDict(mp_leaf_node); }

int Page::GetIndex() const {
  const SDF::SDFDoc* const doc = mp_leaf_node ? mp_leaf_node->GetDoc() : nullptr;
  return doc ? doc->GetImpl().GetPageNum(*mp_leaf_node) : 0;
}

Rect Page::GetBox(Box type) const { return IMPL_FLX_PageGetBox(mp_leaf_node, type); }
void Page::SetBox(Box type, const Rect& box) const { IMPL_FLX_PageSetBox(mp_leaf_node, type, box); }
Page::Rotate Page::GetRotation() const { return IMPL_FLX_PageGetRotation(mp_leaf_node); }

void Page::SetRotation(Rotate rotation) const {
  // The enumerators count quarter turns, so e_90 gives 90 * 1. Values above e_180 all give 270,
  // which covers e_270 and those out of range.
  SDF::Require(mp_leaf_node)
      .PutNumber(SDF::e_Rotate, rotation <= e_180 ? 90 * static_cast<int>(rotation) : 270);
}

std::size_t Page::GetNumAnnots() const {
  const Obj* const annots = IMPL_FLX_PageGetAnnots(mp_leaf_node);
  return annots ? annots->Size() : 0;
}

Obj* Page::GetAnnot(std::size_t index) const {
  const Obj* const annots = IMPL_FLX_PageGetAnnots(mp_leaf_node);
  return annots && index < annots->Size() ? annots->GetAt(index) : nullptr;
}

void Page::Scale(double scale) const { IMPL_FLX_PageScale(mp_leaf_node, scale); }

}  // namespace flx::PDF
