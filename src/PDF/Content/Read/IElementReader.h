#pragma once
#include <atomic>
#include <cstdint>
#include <functional>

#include "Common/Geometry/Matrix2D.h"

namespace flx::Common {
class Exception;
}
namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class CachedImageHandle;
struct CachedImageRequest;
class Element;
class GSChangesIterator;
class GState;
class Page;
struct CharData;
namespace OCG {
class Context;
}

// How many levels of content may be open at once: a page, and the forms, masks, patterns and glyphs in it.
inline constexpr int s_max_content_levels = 64;

// Delivers content element by element. Forms, soft masks, tiling patterns and Type 3 glyphs aren't flattened:
// the caller enters those it cares for, reads them with Next, and leaves each with one End.
//
// A begin that throws has changed nothing and needs no End. A reader serves one thread at a time.
class IElementReader {
public:
  virtual ~IElementReader() = default;

  // The next element of the innermost level; null when that has ended. The reader owns the element and
  // changes it at the next call on the same level. Damaged content throws, and reading may go on afterwards.
  virtual Element* Next() = 0;
  // What Next returned last on the innermost level.
  virtual Element* Current() = 0;

  // Enters the current form element. Clipping to its /BBox is up to the caller.
  virtual void FormBegin() = 0;
  // Enters the group of the current element's soft mask. With `identity` it is read in its own space.
  virtual void SoftMaskBegin(bool identity = false) = 0;
  // Enters the cell of the state's tiling pattern. With `reset` it is read in pattern space.
  virtual void PatternBegin(const GState* gs, bool fill, bool reset = false) = 0;
  // Enters a glyph of the current text element. The resources serve a font that has none.
  virtual void Type3FontBegin(const CharData* glyph, SDF::Obj* resources = nullptr) = 0;
  // FormBegin for a transparency group: its content starts opaque, unmasked and blended as Normal.
  virtual void GroupFormBegin() = 0;
  // Leaves the innermost level, also before its end. True when no level remains.
  virtual bool End() = 0;
  // Whether the current element is a form without content.
  virtual bool IsFormEmpty() = 0;

  // These serve readers of a display cache: stop early and let go of the page, and share decoded images.
  virtual void EndAll() {}
  virtual bool UseCachedImages() { return false; }
  virtual void ReservedOp1() {}
  virtual void ReservedOp2() {}
  virtual CachedImageHandle GetCachedImage(Element& image, const CachedImageRequest& request);
  virtual CachedImageHandle GetCachedChildMask(Element& image, const CachedImageRequest& request);

  // The default space of the content that selected the state's pattern; the pattern's /Matrix maps into it.
  virtual Common::Matrix2D GetPatternMatrix(const GState* gs, bool fill) = 0;
  // A reader that waits for its content stops waiting when the flag is set. May be null.
  virtual void SetInterruptFlag(const std::atomic<bool>* /*flag*/) {}
};

// A reader that starts at a page or a content stream. Each Begin drops what the reader held before; the
// context, which may be null, decides about optional content and must last until the last End.
class IPDFElementReader : public IElementReader {
public:
  // The stream's own /Resources come before the given ones.
  virtual void Begin(SDF::Obj* content_stream, SDF::Obj* resources = nullptr, OCG::Context* context = nullptr,
                     bool ignore_matrix = false) = 0;
  virtual void Begin(const Page& page, OCG::Context* context = nullptr) = 0;

  // The attributes of the graphics state that were set since ClearChangeList, the latest first.
  virtual GSChangesIterator ChangesBegin() = 0;
  virtual GSChangesIterator ChangesEnd() = 0;
  virtual bool IsChanged(int attribute) = 0;
  virtual void ClearChangeList() = 0;
  virtual void* ReservedQuery() { return nullptr; }
};

using ContentErrorHandler = std::function<void(const Common::Exception&)>;

// Next for code that only looks at content: what is damaged goes to the handler, if there is one, and is
// passed over. Null also after 1,000 failures in a row. Running out of memory still throws.
Element* NextSkippingErrors(IElementReader& reader, const ContentErrorHandler& on_error = {});

}  // namespace flx::PDF
