#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Geometry.h"
#include "PDF/Content/CharIterator.h"

// What all implementations of Element share. It works through the interface alone, so the values that an
// overlay holds take part.
namespace flx::PDF {
class Element;

// Where the characters of a string go, in the space of the text matrix.
struct TextLayout {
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

// Moves a text position by a number of a TJ array. The scale is the font size, in horizontal writing times
// the horizontal scale as a fraction.
inline void ApplyPosAdjustment(Common::Point& position, double adjustment, double scale, bool is_horizontal) {
  (is_horizontal ? position.x : position.y) -= adjustment * scale * 0.001;
}

// Each unit as a code of two bytes, the high one first.
std::vector<std::uint8_t> Utf16ToCodes(std::span<const char16_t> units);

// Whether the element narrows the clip, and whether it puts marks on the page.
bool IsClippingElement(const Element& element);
bool IsPaintingElement(const Element& element);

}  // namespace flx::PDF
