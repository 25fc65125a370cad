#pragma once
#include <cstdint>

#include "PDF/Content/Element.h"

namespace flx::PDF {

// Numbers the bytes of a page's strings in the order of its content, forms included. Extracted characters,
// highlights and replacements find each other by these numbers, and users keep them in files. So every text
// element counts, whatever becomes of it.
class TextByteCounter {
public:
  // Passes the text element, and returns the position of its first byte.
  std::uint32_t Advance(const Element& text) {
    const std::uint32_t start = m_position;
    m_position += text.GetTextDataSize();
    return start;
  }
  std::uint32_t Get() const { return m_position; }

private:
  std::uint32_t m_position = 0;
};

}  // namespace flx::PDF
