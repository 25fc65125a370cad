#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "PDF/Edit/Redact/RedactImage.h"
#include "PDF/Text/Search/LetterMatcher.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class DrawnObjects;
class PDFDoc;

// Decides which forms and images can be changed in place. In a search for a text, one that is drawn elsewhere
// too and has no hit in itself must stay as it is, such as the background of a hit: its copy is changed. But
// whatever lies in a region that a user has chosen may be the secret, and goes from all its places.
class SharedContent {
public:
  // Without matchers there was no search.
  SharedContent(const PDFDoc& doc, const LetterMatchers* sought);
  ~SharedContent();

  const LetterMatchers* GetSought() const { return mp_sought; }
  // Whether there was a search, and the form, pattern or group has what it sought in itself.
  bool HasHit(SDF::Obj& stream, const SDF::Obj& page);
  bool MustCopyForm(SDF::Obj& form, const SDF::Obj& page) {
    return mp_sought && IsDrawnElsewhere(form) && !HasHit(form, page);
  }
  bool MustCopyImage(SDF::Obj& image) { return mp_sought && IsDrawnElsewhere(image); }
  struct ImageRest {
    SDF::Obj* image;
    // It still has the areas, and is only to be drawn around them.
    bool must_be_clipped;
  };
  // For the image without these areas of its unit square. Pages may share it: a file with a copy for each of
  // them could grow to any size.
  ImageRest CopyImage(SDF::Obj& image, const ImageAreas& areas);

private:
  struct ImageCopy {
    ImageAreas areas;
    SDF::Obj* image;
  };

  bool IsDrawnElsewhere(SDF::Obj& object);

  const PDFDoc& m_doc;
  const LetterMatchers* const mp_sought;
  // From before the first change that asks for it.
  std::unique_ptr<DrawnObjects> mp_drawn;
  // By the objects as GetIdentity gives them.
  std::unordered_map<const SDF::Obj*, bool> m_has_hit;
  std::unordered_map<const SDF::Obj*, std::vector<ImageCopy>> m_image_copies;
};

// A new stream with the entries of the other one, but without its data.
SDF::Obj& CopyStreamEntries(const SDF::Obj& stream);

}  // namespace flx::PDF
