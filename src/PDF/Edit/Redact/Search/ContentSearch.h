#pragma once
#include <unordered_set>

#include "PDF/Edit/Redact/Search/SearchedSheet.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Element;
class ElementReader;
class Page;
class StructureTexts;

using StreamSet = std::unordered_set<const SDF::Obj*>;

// Both look into forms, patterns, soft masks and the glyphs of Type 3 fonts, whatever clips them, and add
// these to `drawn`. They throw for content that can't be read whole, or is too much to search.
ContentHits SearchPage(const Page& page, const StructureTexts& structure, const LetterMatcher& matcher,
                       StreamSet& drawn);
// Without resources of its own the stream has those of the page, which may be null.
bool IsInStream(SDF::Obj& stream, const SDF::Obj* page, const LetterMatcher& matcher, StreamSet& drawn);
// For a page or a stream that nobody sees: what is damaged is passed over. The resources may be null.
bool IsInUnseen(SDF::Obj& content, SDF::Obj* resources, const LetterMatcher& matcher);

// Has the reader begin with the page. Throws for one whose contents are something else.
void BeginWithAllText(ElementReader& reader, const Page& page);
// The next element. Passes over the names of forms, images and colours that the file doesn't have, and throws
// for all else that can't be read: viewers skip it, but one that reads more of it might show the text.
Element* NextWithAllText(ElementReader& reader);

// Whether a dictionary says something of content: /ActualText and the like.
bool IsInProperties(const SDF::Obj* properties, const LetterMatcher& matcher);

}  // namespace flx::PDF
