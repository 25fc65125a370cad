#pragma once
#include <cstddef>
#include <functional>

#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/IElementReader.h"

namespace flx::PDF {

// Reads content with every form, soft mask, pattern and glyph in it.
class ContentWalk {
public:
  // Gets null at the end of each level.
  using ElementHandler = std::function<void(const Element*)>;

  // Nested content multiplies, so the walk ends after this many elements.
  ContentWalk(IElementReader& reader, std::size_t max_elements, ContentErrorHandler on_error,
              ElementHandler on_element = {})
      : m_reader(reader),
        m_elements_left(max_elements),
        m_on_error(std::move(on_error)),
        m_on_element(std::move(on_element)) {}

  // Reads the rest of the reader's level, and ends it.
  void ReadLevel() {
    while (m_elements_left > 0) {
      Element* const element = NextSkippingErrors(m_reader, m_on_error);
      if (m_on_element) m_on_element(element);
      if (!element) break;
      --m_elements_left;
      try {
        Visit(*element);
      } catch (const Common::Exception& error) {
        m_on_error(error);
      }
    }
    m_reader.End();
  }

private:
  void Visit(Element& element) {
    Rect box;
    const bool may_hold_content =
        element.GetType() == Element::e_form || element.GetType() == Element::e_text;
    if (!element.GetBBox(box) && !may_hold_content) return;
    const GState& gs = *element.GetGState();
    if (gs.GetSoftMask()) {
      m_reader.SoftMaskBegin();
      ReadLevel();
    }
    for (const GState::Side side : {GState::e_fill, GState::e_stroke}) {
      if (gs.GetColorSpace(side).GetType() != ColorSpace::e_pattern || !gs.GetPattern(side).IsTiling())
        continue;
      m_reader.PatternBegin(&gs, side == GState::e_fill);
      ReadLevel();
    }
    if (element.GetType() == Element::e_form) {
      m_reader.FormBegin();
      ReadLevel();
    } else if (element.GetType() == Element::e_text && gs.GetFont().GetType() == Font::e_Type3) {
      for (CharIterator glyph = element.GetCharIterator(); glyph.HasNext(); ++glyph) {
        m_reader.Type3FontBegin(&*glyph);
        ReadLevel();
      }
    }
  }

  IElementReader& m_reader;
  std::size_t m_elements_left;
  ContentErrorHandler m_on_error;
  ElementHandler m_on_element;
};

}  // namespace flx::PDF
