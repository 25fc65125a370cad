#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class ContentReplacer;
class Element;
class Page;
class ShadowElement;

// What a ContentReplacer changes on one page. Characters go by their TextByteCounter, and elements by their
// index in the order of reading, with those of a form right after the form.
struct ReplacementPlan {
  struct CharEdit {
    bool operator==(const CharEdit&) const = default;
    bool is_erased = false;
    // For the first character of a marker.
    const UString* replacement = nullptr;
    // On the page, against the direction of the text.
    double shift = 0;
  };
  // What an element holds: for a form and for the start of marked content, all that lies within.
  struct Extent {
    std::uint32_t first_position, end_position;
    std::size_t end_element;
  };

  bool Changes(std::size_t element) const;
  // Whether it loses characters, and not only moves them.
  bool ErasesText(std::size_t element) const;

  std::map<std::uint32_t, CharEdit> characters;
  std::map<std::size_t, SDF::Obj*> images;
  // One for each element.
  std::vector<Extent> extents;
  // Of lines that grow over other text or the edge of the page.
  std::size_t overfull_line_count = 0;
};

// Also gives the replacer's text regions the styles that they lack. The plan refers to the replacer's texts.
ReplacementPlan PlanReplacements(ContentReplacer& replacer, const Page& page);

// Gives a piece of a run another text, in an installed font like its own.
void SetReplacementText(ShadowElement& run, const UString& text);
// How long a unit along the text is on the page.
double GetTextScale(const Element& text);

}  // namespace flx::PDF
