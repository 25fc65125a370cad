#pragma once
#include <span>
#include <vector>

#include "Common/Text/Uni.h"
#include "PDF/Text/CharClasses.h"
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

// Whether the unit is a letter of these scripts, or of those that are written less often. Hebrew letters may
// come with their points.
constexpr bool IsReadFromRight(char16_t unit) {
  constexpr char16_t first = 0x0590, byte_order_mark = 0xFEFF;
  if (unit < first) return false;
  return (Common::IsRightToLeftChar(unit) && unit != byte_order_mark) || (unit >= 0x0700 && unit <= 0x08FF) ||
         (unit >= 0xFB1D && unit <= 0xFB4F);
}

// The same without the Arabic digits.
constexpr bool IsLetterFromRight(char16_t unit) { return IsReadFromRight(unit) && !IsArabicDigit(unit); }

// Whether it is another letter. Numbers and marks stand in both kinds of text.
constexpr bool IsReadFromLeft(char16_t unit) {
  return unit > u' ' && !IsReadFromRight(unit) && !IsDigit(unit) && !IsPunctuation(unit);
}

// Turns text around, but for the halves of surrogate pairs.
void ReverseKeepingPairs(std::span<GlyphRec> glyphs);

// Takes the characters of a line as they stand from left to right. Numbers and foreign words keep their
// order.
void PutInLogicalOrder(std::vector<PlacedCharacter>& line, bool starts_on_right);

}  // namespace flx::PDF
