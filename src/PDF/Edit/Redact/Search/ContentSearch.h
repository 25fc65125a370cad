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
// these to `drawn`. They throw for text that can't be read, and for content that is too much to search.
ContentHits SearchPage(const Page& page, const StructureTexts& structure, LetterMatchers matchers,
                       StreamSet& drawn);
// Without resources of its own the stream has those of the page, which may be null.
ContentHits SearchStream(SDF::Obj& stream, const SDF::Obj* page, LetterMatchers matchers, StreamSet& drawn);
// For a page or a stream that nobody sees: what is damaged is passed over. The resources may be null.
bool IsInUnseen(SDF::Obj& content, SDF::Obj* resources, LetterMatchers matchers);

// Has the reader begin with the page. Throws for one whose contents are something else.
void BeginWithAllText(ElementReader& reader, const Page& page);
// The next element. Passes over what can't be read, as viewers do. But one that reads more of it might show
// the text: then `is_damaged` becomes true, and the content must be written anew. A name of a form, an image
// or a colour that the file doesn't have is no such damage.
Element* NextWithAllText(ElementReader& reader, bool& is_damaged);

// Whether a text is in a name that content has for a font, an image and so on. Takes null.
bool IsInResourceNames(const SDF::Obj* resources, LetterMatchers matchers);
// The same for the name of marked content, but for those of the standard.
bool IsInTag(const Element& content, LetterMatchers matchers);
// Whether a dictionary says something of content: /ActualText and the like.
bool IsInProperties(const SDF::Obj* properties, LetterMatchers matchers);

}  // namespace flx::PDF
