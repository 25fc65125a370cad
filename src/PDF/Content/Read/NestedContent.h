#pragma once
#include <cstddef>
#include <functional>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Content/State/GState.h"

namespace flx::PDF {
class Element;
class IElementReader;
struct CharData;

// Content that an element draws besides itself. Valid as long as the element is the reader's current one.
class NestedContent {
public:
  enum Kind { e_form, e_soft_mask, e_pattern, e_glyph };

  Kind GetKind() const { return m_kind; }
  // The form, the mask's group, the tiling pattern or the glyph's procedure.
  SDF::Obj& GetStream() const { return *mp_stream; }
  // Tells uses of one stream apart: those with the same matrix draw the same in the same place.
  Common::Matrix2D GetMatrix() const;

  // Has the reader enter it, calls read, and has the reader leave it again, whatever read has thrown. Passes
  // over what can't be entered, since it draws nothing.
  void Read(const std::function<void()>& read) const;
  // Only has the reader enter it, which its End() undoes. Throws for what can't be entered.
  void Begin() const;

private:
  friend void ForEachNested(IElementReader& reader, const Element& element,
                            const std::function<void(const NestedContent&)>& visit);
  NestedContent(IElementReader& reader, const Element& element, Kind kind, SDF::Obj& stream)
      : m_reader(reader), m_element(element), m_kind(kind), mp_stream(&stream) {}

  IElementReader& m_reader;
  const Element& m_element;
  Kind m_kind;
  SDF::Obj* mp_stream;
  GState::Side m_side = GState::e_fill;
  const CharData* mp_glyph = nullptr;
};

// The one place that knows what an element can lead to: a form, its soft mask, the tiling patterns that it is
// painted with, and the glyphs of a Type 3 font, once for each character. The element is the reader's current
// one.
void ForEachNested(IElementReader& reader, const Element& element,
                   const std::function<void(const NestedContent&)>& visit);

// The pattern that the element fills or strokes with; null when there is none.
const PatternColor* FindPaintedPattern(const Element& element, GState::Side side);

// For those who read a stream each time that it is drawn. Files let content draw itself, or the same over and
// over.
class NestedAllowance {
public:
  // Before a page, which may be null.
  void Restart(const SDF::Obj* page) { m_allowance.Restart(page); }
  // Reads it, unless it is being read. Throws once that is more than any honest page draws.
  void Read(const NestedContent& content, const std::function<void()>& read);
  bool IsUsedUp() const { return m_allowance.IsUsedUp(); }

private:
  std::vector<const SDF::Obj*> m_open;
  ContentAllowance m_allowance;
};

}  // namespace flx::PDF
