#pragma once
#include <span>
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

// Lines are put together from left to right, but Hebrew and Arabic are read from the right.
namespace flx::PDF {

struct PlacedCharacter {
  // Null for a blank.
  const TRun* run = nullptr;
  // Several when one glyph stands for more than a letter.
  std::span<const GlyphRec> units;
  // The bracket that the text has in its place, or 0.
  char16_t mirrored = 0;
};

// Whether the unit is a letter of these scripts.
bool IsReadFromRight(char16_t unit);

// Turns text around, but for the halves of surrogate pairs.
void ReverseKeepingPairs(std::span<GlyphRec> glyphs);

// Takes the characters of a line as they stand from left to right. Numbers and foreign words keep their
// order.
void PutInLogicalOrder(std::vector<PlacedCharacter>& line, bool starts_on_right);

}  // namespace flx::PDF
