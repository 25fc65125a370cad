#pragma once
#include <cstddef>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Edit/Redact/Search/TextMatcher.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Page;

// What content shows, hides or says of itself, on a page or in a stream.
struct ContentHits {
  std::size_t count = 0;
  // Where the hits lie, in the space of the content. The pieces of a hit are about as large as its glyphs
  // where it is slanted.
  std::vector<Rect> regions;
};

// Both look into forms, patterns and soft masks, whatever clips them. They throw for content that can't be
// read whole, or is too much to search.
ContentHits SearchPage(const Page& page, const TextMatcher& matcher);
// Without resources of its own the stream has those of the page, which may be null.
bool IsInStream(SDF::Obj& stream, const SDF::Obj* page, const TextMatcher& matcher);

// Whether a dictionary says something of content: /ActualText and the like.
bool IsInProperties(const SDF::Obj* properties, const TextMatcher& matcher);

}  // namespace flx::PDF
