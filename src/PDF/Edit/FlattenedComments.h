#pragma once
#include <cstddef>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {

// The texts of comments that viewers show only in pop-ups, and which a document loses when it is flattened:
//
//   const FlattenedComments comments(doc);
//   IMPL_FLX_PDFDocFlattenAnnotations(doc, false);
//   if (comments.CountLost() > 0) …
class FlattenedComments {
public:
  // The document has to outlive this.
  explicit FlattenedComments(const SDF::SDFDoc& doc);
  // Those that were taken off their pages, unless their text stands there, as that of a stamp or of the words
  // that a highlight copied.
  std::size_t CountLost() const;

private:
  struct Comment {
    const SDF::Obj* annotation;
    Rect rect;
    // Lines break elsewhere on the page, so there are no blanks.
    std::u16string letters;
  };

  const SDF::SDFDoc& m_doc;
  // For each page.
  std::vector<std::vector<Comment>> m_comments;
};

}  // namespace flx::PDF
