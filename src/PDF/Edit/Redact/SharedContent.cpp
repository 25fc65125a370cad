#include "PDF/Edit/Redact/SharedContent.h"

#include <algorithm>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Edit/Redact/DrawnObjects.h"
#include "PDF/Edit/Redact/RedactImage.h"
#include "PDF/Edit/Redact/Search/ContentSearch.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using SDF::Obj;

SharedContent::SharedContent(const PDFDoc& doc, const LetterMatcher* sought)
    : m_doc(doc), mp_sought(sought) {}
SharedContent::~SharedContent() = default;

bool SharedContent::IsDrawnElsewhere(Obj& object) {
  if (!mp_drawn) {
    mp_drawn = std::make_unique<DrawnObjects>();
    mp_drawn->AddDocument(m_doc);
  }
  return mp_drawn->IsRepeated(object);
}

bool SharedContent::MustCopyForm(Obj& form, const Obj& page) {
  if (!mp_sought || !IsDrawnElsewhere(form)) return false;
  const auto [known, is_new] = m_has_hit.try_emplace(GetIdentity(&form), false);
  StreamSet drawn;
  if (is_new) known->second = IsInStream(form, &page, *mp_sought, drawn);
  return !known->second;
}

Obj* SharedContent::CopyImage(Obj& image, const std::vector<QuadPoint>& areas) {
  constexpr std::size_t max_copies = 50;
  std::vector<ImageCopy>& copies = m_image_copies[GetIdentity(&image)];
  const auto known =
      std::find_if(copies.begin(), copies.end(), [&](const ImageCopy& copy) { return copy.areas == areas; });
  if (known != copies.end()) return known->image;
  if (copies.size() == max_copies) return nullptr;
  return copies.emplace_back(ImageCopy{areas, &RedactImage(Image(&image), areas, *image.GetDoc())}).image;
}

Obj& SharedContent::GetLastCopy(Obj& image) const {
  return *m_image_copies.at(GetIdentity(&image)).back().image;
}

Obj& CopyStreamEntries(const Obj& stream) {
  Obj& copy = *stream.GetDoc()->CreateIndirectStream({}, nullptr);
  for (auto entry = stream.DictBegin(); entry != stream.DictEnd(); ++entry) {
    const std::string_view key = entry.Key().GetName();
    if (key != "Length" && key != "Filter" && key != "DecodeParms" && key != "F" && key != "FFilter" &&
        key != "FDecodeParms")
      PutReferenceOrCopy(copy, entry.Key(), *entry.Value());
  }
  return copy;
}

}  // namespace flx::PDF
