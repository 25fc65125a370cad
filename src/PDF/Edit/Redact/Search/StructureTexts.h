#pragma once
#include <map>
#include <utility>

#include "Common/Text/UString.h"
#include "SDF/StdName.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class PDFDoc;

// What a structure element or the properties of marked content can say of content.
inline constexpr SDF::StdName s_told_texts[] = {SDF::e_ActualText, SDF::e_Alt, SDF::e_E, SDF::e_T};

// What structure elements tell in place of marked content: /ActualText, or the long form of an abbreviation.
class StructureTexts {
public:
  struct Entry {
    // More than one sequence of marked content may belong to it.
    const SDF::Obj* element;
    UString text;
  };

  explicit StructureTexts(const PDFDoc& doc);
  // Of an element, or of marked content itself. Null for none.
  static const SDF::Obj* FindText(const SDF::Obj& dict);

  // The container is the page's dictionary, or that of the form that the content is in. Null for none.
  const Entry* Find(const SDF::Obj& container, int mcid) const;

private:
  std::map<std::pair<const SDF::Obj*, int>, Entry> m_entries;
};

}  // namespace flx::PDF
