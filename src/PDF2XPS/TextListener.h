#pragma once
#include <cstddef>

namespace flx::PDF {
class Element;
}

namespace flx::pdf2xps {

// Is told of all glyphs in the markup of a page, in their order there.
class TextListener {
public:
  virtual ~TextListener() = default;
  // The text has that many glyphs: one for each character, or none. Elements of annotations lie in a space of
  // their own, and are no page content.
  virtual void OnText(const PDF::Element& text, std::size_t glyph_count, bool is_page_content) = 0;
  // All text of the page so far is gone: a picture takes its place.
  virtual void OnDiscard() = 0;
};

}  // namespace flx::pdf2xps
