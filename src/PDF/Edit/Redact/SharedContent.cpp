/*
 * Tells whether a form or image that several places may draw can be changed where it is, and makes
 * the copies of images that can't. Each answer is worked out on the first request and then kept:
 * the objects drawn in the document, the streams with hits, and the copies made of each image. The
 * last two are looked up by the identity of the object, so every page that draws the same one gets
 * the same result.
 */
#include "PDF/Edit/Redact/SharedContent.h"

#include <algorithm>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Edit/Redact/DrawnObjects.h"
#include "PDF/Edit/Redact/Search/ContentSearch.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Bounding boxes stand in for the quads, so slanted ones may count as overlapping without
// touching. In CopyImage this only turns the choice away from the original image.
bool Overlap(const std::vector<QuadPoint>& some, const std::vector<QuadPoint>& others) {
  return std::any_of(some.begin(), some.end(), [&](const QuadPoint& one) {
    const Rect box = GetQuadBBox(one);
    return std::any_of(others.begin(), others.end(),
                       [&](const QuadPoint& other) { return Rect().IntersectRect(box, GetQuadBBox(other)); });
  });
}

}  // namespace

SharedContent::SharedContent(const PDFDoc& doc, const LetterMatchers* sought)
    : m_doc(doc), mp_sought(sought) {}
SharedContent::~SharedContent() = default;

bool SharedContent::IsDrawnElsewhere(Obj& object) {
  // The document is gone through once, so later answers don't reflect changes made since.
  if (!mp_drawn) {
    mp_drawn = std::make_unique<DrawnObjects>();
    mp_drawn->AddDocument(m_doc);
  }
  return mp_drawn->IsRepeated(object);
}

bool SharedContent::HasHit(Obj& stream, const Obj& page) {
  if (!mp_sought) return false;
  const auto [known, is_new] = m_has_hit.try_emplace(GetIdentity(&stream), false);
  StreamSet drawn;
  if (is_new) {
    const ContentHits hits = SearchStream(stream, &page, *mp_sought, drawn);
    known->second = hits.count > 0 || hits.must_rewrite;
  }
  return known->second;
}

SharedContent::ImageRest SharedContent::CopyImage(Obj& image, const ImageAreas& areas) {
  constexpr std::size_t max_copies = 5;
  std::vector<ImageCopy>& copies = m_image_copies[GetIdentity(&image)];
  // Equal areas get the same copy and use up none of the allowed number.
  for (const ImageCopy& copy : copies)
    if (copy.areas == areas) return {copy.image, false};
  if (copies.size() < max_copies) {
    copies.push_back({areas, &RedactImage(Image(&image), areas, *image.GetDoc())});
    return {copies.back().image, false};
  }
  // The file must have no part that no page shows any more. What a copy has is shown with that copy, and when
  // that includes the areas, the image itself may stay.
  const auto has_all = [&](const ImageCopy& copy) { return !Overlap(copy.areas.quads, areas.quads); };
  // The original is returned only if some copy still shows all of these areas. Otherwise the first
  // copy serves, clipped as well.
  const bool are_shown = std::any_of(copies.begin(), copies.end(), has_all);
  return {are_shown ? &image : copies.front().image, true};
}

Obj& CopyStreamEntries(const Obj& stream) {
  Obj& copy = *stream.GetDoc()->CreateIndirectStream({}, nullptr);
  for (auto entry = stream.DictBegin(); entry != stream.DictEnd(); ++entry) {
    const std::string_view key = entry.Key().GetName();
    // These entries tell how the old data is encoded, or which outside file holds it. They would
    // be wrong for the data that the copy gets.
    if (key != "Length" && key != "Filter" && key != "DecodeParms" && key != "F" && key != "FFilter" &&
        key != "FDecodeParms")
      PutReferenceOrCopy(copy, entry.Key(), *entry.Value());
  }
  return copy;
}

}  // namespace flx::PDF
