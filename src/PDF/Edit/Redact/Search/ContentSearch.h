#pragma once
#include "PDF/Edit/Redact/Search/SearchedSheet.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Page;

// Both look into forms, patterns and soft masks, whatever clips them. They throw for content that can't be
// read whole, or is too much to search.
ContentHits SearchPage(const Page& page, const LetterMatcher& matcher);
// Without resources of its own the stream has those of the page, which may be null.
bool IsInStream(SDF::Obj& stream, const SDF::Obj* page, const LetterMatcher& matcher);

// Whether a dictionary says something of content: /ActualText and the like.
bool IsInProperties(const SDF::Obj* properties, const LetterMatcher& matcher);

}  // namespace flx::PDF
