#pragma once
#include <span>

#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Edit/Redact/Search/ObjectSearch.h"

namespace flx::PDF {

// A letter that lies across others, and the number of its page.
struct LetterHit {
  int page;
  QuadPoint quad;
};

// As Redactor::Redact, but what others draw too, and has no hit in itself, changes only where the hits are,
// and annotations stay that merely lie over them. The regions are in the space of the pages' content. An
// empty one has its page written anew: what is said of no content needs no more.
void RedactHits(PDFDoc& doc, std::span<const Redactor::Redaction> regions, std::span<const LetterHit> letters,
                const Redactor::Appearance& appearance, std::span<SDF::Obj* const> annotations,
                std::span<const AppearanceHit> annotation_looks, LetterMatchers sought);

}  // namespace flx::PDF
