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

// What has the text in an annotation or a field, and can lose it by itself.
struct ValueHit {
  // The name of a field, or of a button's state, must stay the only one of its kind.
  enum Kind { e_text, e_markup, e_script, e_field_name, e_state, e_signature };

  Kind kind;
  // The value may be in an array there. It is null for a key that is a state's name.
  SDF::Obj* dict;
  std::string key;
  SDF::Obj* value;
};

struct AppearanceHit {
  SDF::Obj *stream, *page;
  // As ContentHits has them.
  std::vector<Rect> regions;
};

// An annotation or a field with the text.
struct HolderHit {
  SDF::Obj* holder;
  // The one of ObjectHits::annotations that this is, or is part of.
  SDF::Obj* whole = nullptr;
  // It says nothing else, such as a link.
  bool must_go = false;
  std::vector<ValueHit> values = {};
};

// What a document says outside the content of its pages. Everything that a save would write is searched, so a
// comment that is on no page any more counts too.
struct ObjectHits {
  bool IsEmpty() const { return annotations.empty() && entries.empty() && unseen.empty(); }

  // Annotations and fields, none of which belongs to another one here.
  std::vector<SDF::Obj*> annotations;
  // The same with all parts.
  std::vector<HolderHit> holders;
  std::vector<AppearanceHit> appearances;
  // Entries that can go by themselves: the dictionary and the key.
  std::vector<std::pair<SDF::Obj*, std::string>> entries;
  // Pages that left the document but are still led to, and forms and glyphs that nothing draws.
  std::vector<SDF::Obj*> unseen;
  // What redaction doesn't reach, by its name.
  std::set<std::string> others;
  // Attachments that aren't plain text, by their names. Only what they say openly was searched.
  std::set<std::string> unread_attachments;
};

// Takes what the pages draw.
ObjectHits SearchObjects(const PDFDoc& doc, LetterMatchers matchers, StreamSet drawn);

}  // namespace flx::PDF
