#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Content/CharIterator.h"

// What all implementations of Element share. It works through the interface alone, so the values that an
// overlay holds take part.
namespace flx::PDF {
class Element;
class GState;

// Where the characters of a string go, in the space of the text matrix.
struct TextLayout {
  void Clear() {
    positions.clear();
    code_lengths.clear();
    length = 0;
  }
  CharIterator GetCharIterator(std::span<const std::uint8_t> text) const {
    return {positions, code_lengths.empty() ? nullptr : code_lengths.data(), text};
  }

  // Pairs of x and y.
  std::vector<double> positions;
  // In bytes; empty for simple fonts.
  std::vector<std::uint32_t> code_lengths;
  // The text position after the string.
  Common::Point end;
  // The sum of the advances.
  double length = 0;
};

// Lays the element's string out, from `start` less the element's position adjustment. The layout's memory is
// used again. Throws "Bad font" without a font.
void LayoutTextRun(const Element& element, Common::Point start, TextLayout& layout);

// How far a 1 in a TJ array moves the text position back: along x or along y, by the font's writing mode.
Common::Point GetAdjustmentScale(const GState& state);
inline void ApplyPosAdjustment(Common::Point& position, double adjustment, Common::Point scale) {
  position.x -= adjustment * scale.x;
  position.y -= adjustment * scale.y;
}

// Whether the element narrows the clip, and whether it puts marks on the page.
bool IsClippingElement(const Element& element);
bool IsPaintingElement(const Element& element);

}  // namespace flx::PDF
