#pragma once
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "PDF/Edit/Redact/Search/ContentSearch.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class PDFDoc;

// What a document says outside the content of its pages. Everything that a save would write is searched, so a
// comment that is on no page any more counts too.
struct ObjectHits {
  // Annotations and fields, none of which belongs to another one here.
  std::vector<SDF::Obj*> annotations;
  // Entries that can go by themselves: the dictionary and the key.
  std::vector<std::pair<SDF::Obj*, std::string>> entries;
  // Pages that left the document but are still led to, and forms and glyphs that nothing draws.
  std::vector<SDF::Obj*> unseen;
  // What redaction doesn't reach, by its name.
  std::set<std::string> others;
};

// Takes what the pages draw.
ObjectHits SearchObjects(const PDFDoc& doc, const LetterMatcher& matcher, StreamSet drawn);

}  // namespace flx::PDF
