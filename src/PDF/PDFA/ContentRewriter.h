#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::PDFA {

// Where a piece of content stands.
struct ContentSource {
  enum class Kind { page, stream, glyph };

  Kind kind;
  // The page, the stream or the glyph procedure.
  SDF::Obj* content;
  // What may have the /Resources: the same, but the font of a glyph.
  SDF::Obj* owner;
  // Those of the content around it. May be null.
  SDF::Obj* outer_resources = nullptr;
  // The serial number of the font that a form starts with; 0 for none.
  std::uint64_t outer_font = 0;
};

// Writes content again as it is read, and so without unknown operators, and without the filters and the
// interpolation of its inline images. No reader may have it open. The old resources stay in the document.
void RewriteContent(const ContentSource& source);

}  // namespace flx::PDF::PDFA
